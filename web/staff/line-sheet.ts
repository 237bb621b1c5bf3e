import { findById } from '../../shared/core/validate.ts'
import type { Client, OpensSheets, SheetListeners } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { formatDate, t } from '../i18n.ts'
import { showFormError } from '../shell/form-check.ts'
import { field } from '../ui/fields.ts'
import { formValues, isFormOpen } from '../ui/forms.ts'
import { type Content, fill, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { setText } from '../ui/set-text.ts'
import { staffButton, staffDoes } from './markup.ts'
import { createProofs, MAIN, type PhotoBuckets, type TypedProblem } from './proofs.ts'
import { actualLines, checkLines, inParts, isReceiving, sheetCommand } from './sending.ts'
import { createSheetKinds, type KindsDeps, type SheetMeta, type SheetStart } from './sheet-kinds.ts'
import { createSheetLines, keyOf, type LinesDeps, type SheetLine } from './sheet-lines.ts'
import { lineLabel, type SheetKind } from './words.ts'

/** The sheet in which somebody counts, receives, reports or moves goods. What is typed there is kept all the time. */

const SAVE_DELAY_MS = 150
const TIME = { hour: '2-digit', minute: '2-digit' } as const

interface Snapshot {
  fields: Record<string, string>
  lines: SheetLine[]
  photos: PhotoBuckets
  anomalies: TypedProblem[]
  savedAt: string
}

interface OpenSheet {
  key: string
  kind: SheetKind
  meta: SheetMeta
  photos: PhotoBuckets
  form: HTMLFormElement
  /** The sheet's command is being stored: a draft written now would outlive it. */
  inFlight: boolean
  /** Something changed since the last draft: a sheet that was only looked at leaves none. */
  unsaved: boolean
  fixed: boolean
  /** Some lines are empty on purpose. */
  confirmed: boolean
}

export interface LineSheetDeps
  extends Pick<LinesDeps, 'document' | 'cameraScan'>,
    Pick<KindsDeps, 'actorId' | 'reviewTransfer'> {
  takePhoto(): Promise<string | null>
}

type SheetClient = Pick<
  Client,
  | 'state'
  | 'page'
  | 'envelope'
  | 'command'
  | 'persist'
  | 'showError'
  | 'errorText'
  | 'mediaSrc'
  | 'uid'
  | 'now'
  | OpensSheets
>

export function createLineSheet(client: SheetClient, deps: LineSheetDeps) {
  const { document } = deps
  let sheet: OpenSheet | null = null
  let timer: ReturnType<typeof setTimeout> | undefined
  /** Photos are drawn with the sheet, before it has a form. */
  let drawing = false
  const current = () => (sheet && (drawing || isFormOpen(sheet.form)) ? sheet : null)

  const lines = createSheetLines(client, { ...deps, changed: schedule })
  const proofs = createProofs(client, {
    ...deps,
    buckets: () => current()?.photos ?? null,
    changed: schedule,
    saveNow() {
      schedule()
      return flush()
    },
  })
  const kinds = createSheetKinds(client, { ...deps, proofs })

  // ---------- drafts ----------

  function fieldsOf(form: HTMLFormElement): Record<string, string> {
    const typed = Object.entries(formValues(form)).filter(([name]) => !/^(staff|anomaly)/.test(name))
    return Object.fromEntries(typed.flatMap(([name, value]) => (typeof value === 'string' ? [[name, value]] : [])))
  }

  /** What is typed, also just after the sheet was left; nothing while it is being sent, or where it holds what others may not see. */
  function capture(): Snapshot | null {
    if (!sheet?.unsaved || sheet.inFlight || sheet.meta.revealed) return null
    const { form, photos } = sheet
    const typed = lines.readLines(form)
    return {
      fields: fieldsOf(form),
      // A given list comes back by itself, however long it is.
      lines: sheet.fixed ? typed.filter(({ actual }) => actual) : typed,
      photos: structuredClone(photos),
      anomalies: proofs.currentAnomalies(form, photos),
      savedAt: client.now(),
    }
  }

  /** Writes what is typed now, if anything waits to be written. */
  async function flush(): Promise<void> {
    clearTimeout(timer)
    timer = undefined
    const open = sheet
    const draft = capture()
    if (!draft || !open) return
    const { key } = open
    open.unsaved = false
    const isFirst = !client.envelope?.staffDrafts?.[key]
    try {
      await client.persist((envelope) => ({ ...envelope, staffDrafts: { ...envelope.staffDrafts, [key]: draft } }))
    } catch (error) {
      open.unsaved = true
      throw error
    }
    // The page below says how many drafts there are.
    if (isFirst) client.render()
  }

  function schedule(): void {
    clearTimeout(timer)
    if (!sheet || sheet.inFlight) return
    sheet.unsaved = true
    timer = setTimeout(async () => {
      try {
        await flush()
        const place = current()?.form.querySelector('.staff-draft')
        setText(place, t('staff.draftSaved', { time: formatDate(client.now(), TIME) }))
      } catch (error) {
        client.showError(error)
      }
    }, SAVE_DELAY_MS)
  }

  // ---------- drawing ----------

  function intro(kind: SheetKind): string {
    if (kind === 'count') return t('staff.intro.count')
    if (isReceiving(kind)) return t('staff.intro.receiving')
    return t(kind === 'transfer-approve' ? 'staff.intro.approve' : 'staff.intro.default')
  }

  function note(kind: SheetKind): Markup {
    const text = field('note', t('common.note'), '', 'textarea')
    if (kind === 'task') return text
    return html`<details class="fold"><summary>${uiIcon('plus')}${t('staff.addNote')}</summary>${text}</details>`
  }

  function proofOf(kind: SheetKind, problems: readonly TypedProblem[]): Content {
    if (kind === 'transfer-approve') return false
    if (!isReceiving(kind)) return proofs.photosBlock(MAIN, t('staff.photosProof'))
    const required = client.state.staffConfig?.receptionPhotoRequired !== false
    return [proofs.photosBlock(MAIN, t('staff.receptionPhotos'), required), proofs.problemsBlock(problems)]
  }

  function linesOf(kind: SheetKind, start: SheetStart, shown: readonly SheetLine[]): Content {
    if (!start.lines) return false
    if (!start.meta.hidden) return lines.lineList({ kind, lines: shown, fixed: start.fixed === true })
    return html`<ul class="count-lines hidden-lines">${start.lines.map((line) => html`<li>${lineLabel(client.state, line)}</li>`)}</ul>`
  }

  function body(kind: SheetKind, start: SheetStart, shown: readonly SheetLine[], draft: Snapshot | undefined): Markup {
    return html`<div class="count-sheet${isReceiving(kind) && ' is-delivery'}${!start.lines && ' is-plain'}">
      <p class="muted count-intro">${intro(kind)}\u00a0<span class="staff-draft"></span></p>
      <div class="count-about stack">${start.header}${note(kind)}</div>
      ${linesOf(kind, start, shown)}
      <div class="count-photos stack tight">${proofOf(kind, draft?.anomalies ?? [])}</div>
    </div>`
  }

  // ---------- opening ----------

  /** What was typed before lies over what the sheet starts with; a given list stays as it is today. */
  function restored({ lines: given, fixed }: SheetStart, draft: Snapshot | undefined): readonly SheetLine[] {
    if (!given || !draft) return given ?? []
    const [first, over] = fixed ? [given, draft.lines] : [draft.lines, given]
    const others = new Map(over.map((line) => [keyOf(line), line]))
    return first.map((line) => {
      const other = others.get(keyOf(line))
      const { actual, countedAt } = (fixed ? other : line) ?? {}
      return { ...other, ...line, ...(actual !== undefined && { actual }), ...(countedAt && { countedAt }) }
    })
  }

  function restoreFields(form: HTMLFormElement, { fields }: Snapshot): void {
    for (const [name, value] of Object.entries(fields)) {
      const input = form.querySelector<HTMLInputElement>(`[name="${CSS.escape(name)}"]`)
      if (!input || !value || input.type === 'checkbox') continue
      input.value = value
      if (name === 'note') input.closest('details')?.setAttribute('open', '')
    }
  }

  async function open(asked: SheetKind, askedId = ''): Promise<void> {
    const { kind, id } = kinds.meant(asked, askedId)
    // The same sheet, left a moment ago, comes back with its last key.
    await flush()
    const start = await kinds.start(kind, id)
    const { meta, title } = start
    const key = [deps.actorId(), client.page.activeStore, kind, id || 'free'].join(':')
    const draft = meta.revealed ? undefined : (client.envelope?.staffDrafts?.[key] as Snapshot | undefined)
    const photos = structuredClone(draft?.photos ?? {})
    const place = {
      key,
      kind,
      meta,
      photos,
      fixed: start.fixed === true,
      unsaved: false,
      inFlight: false,
      confirmed: false,
    }
    sheet = { ...place, form: document.createElement('form') }
    drawing = true
    const drawn = body(kind, start, restored(start, draft), draft)
    drawing = false
    const hasLines = start.lines !== null && !meta.hidden
    const count = photos[MAIN]?.length ?? 0
    const asks = isReceiving(kind) && client.state.staffConfig?.receptionPhotoRequired !== false
    const camera = html`<button type="button" class="ghost foot-camera" aria-label="${t('staff.takePhoto')}" ${staffDoes('add-photo', MAIN)}>${proofs.footCamera(count)}</button>`
    // On a phone the keyboard would cover the shelf, and a scanner needs no field.
    const types = document.defaultView?.matchMedia('(pointer: fine)').matches
    const submit = { 'transfer-approve': t('staff.approve'), 'transfer-ship': t('staff.confirmShipment') } as const
    client.showModal(title, drawn, submitForm, {
      name: 'staff-editor',
      wide: true,
      cta: true,
      safeToLeave: true,
      scan: lines.scan,
      ...listeners,
      submit: submit[kind as keyof typeof submit] ?? t('staff.sendReport'),
      footerContent: html`${hasLines && html`<p class="sheet-totals" aria-live="polite"><b class="amount"></b><span class="amount"></span></p>`}${asks && camera}`,
      ...(hasLines && types && { autofocus: '.count-bar input' }),
    })
    const form = document.querySelector<HTMLFormElement>('#modal-form')
    if (!form) return
    Object.assign(form.dataset, { staffDraftKey: key, staffKind: kind })
    sheet = { ...place, form }
    if (draft) restoreFields(form, draft)
    if (kind === 'stockop') proofs.updatePolicy(draft?.fields.reason)
    lines.ready(form)
  }

  // ---------- sending ----------

  function askToSend(form: HTMLFormElement, done: number, total: number): void {
    form.querySelector('.send-question')?.remove()
    const text = t(sheet?.kind === 'count' ? 'staff.partial.count' : 'staff.partial.lines', { done, total })
    const place = document.createElement('div')
    place.className = 'send-question'
    place.setAttribute('role', 'alert')
    fill(
      place,
      html`<p>${text}</p>${staffButton('primary', t('staff.partial.send'), 'send-confirm')}${staffButton('ghost', t('staff.partial.back'), 'send-back')}`,
    )
    form.querySelector('.modal-footer')?.prepend(place)
    place.querySelector<HTMLElement>('.ghost')?.focus()
  }

  function dropQuestion(): void {
    document.querySelector('#modal-root .send-question')?.remove()
    if (sheet) sheet.confirmed = false
  }

  function sendBack(): void {
    dropQuestion()
    const rows = [...document.querySelectorAll<HTMLElement>('#modal-root .count-line:not([hidden])')]
    const fields = rows.flatMap((row) => row.querySelector<HTMLInputElement>('[name="staffQuantity"]') ?? [])
    fields.find(({ value }) => !value.trim())?.focus()
  }

  function sendConfirmed(): void {
    dropQuestion()
    const open = current()
    if (!open) return
    open.confirmed = true
    open.form.requestSubmit()
  }

  function doneText(type: string, serverApplied: boolean): string {
    if (serverApplied) return t('staff.toast.approvalSent')
    return t(type === 'staff.transfer.approve' ? 'staff.toast.transferApproved' : 'staff.toast.reportSaved')
  }

  async function submitForm(form: HTMLFormElement): Promise<void> {
    const open = sheet
    if (!open || open.form !== form) return
    const { kind, meta, photos, key } = open
    const typed = lines.readLines(form)
    const fields = Object.fromEntries(Object.entries(fieldsOf(form)).map(([name, value]) => [name, value.trim()]))
    const filled = {
      kind,
      meta,
      photos,
      fields,
      storeId: client.page.activeStore,
      lines: actualLines(kind, typed, client.now()),
      problems: proofs.currentAnomalies(form, photos),
    }
    checkLines(filled)
    // An order may have left the size open; whoever counts it sees which one came.
    const sizeless = filled.lines.find(
      ({ itemId, variantId }) => !variantId && findById(client.state.items, itemId)?.variants?.length,
    )
    if (sizeless) throw new Error(t('scan.pickVariant', { name: lineLabel(client.state, sizeless) }))
    const done = filled.lines.length
    const isPartial = done > 0 && done < typed.length && kind !== 'task' && kind !== 'transfer-approve'
    if (isPartial && !open.confirmed) {
      askToSend(form, done, typed.length)
      return
    }
    open.confirmed = false
    const sending = sheetCommand(filled, client.state, proofs)
    const { type } = sending
    await flush()
    open.inFlight = true
    clearTimeout(timer)
    const serverApplied = Boolean(meta.hidden || meta.revealed)
    try {
      const parts = inParts(sending)
      for (const part of parts) {
        const isLast = part === parts.at(-1)
        await client.command(type, part, {
          ...(isLast && { clearStaffDraft: key }),
          ...(serverApplied && { serverApplied }),
        })
      }
    } catch (error) {
      open.inFlight = false
      throw error
    }
    sheet = null
    finishSheet(client, doneText(type, serverApplied))
  }

  const listeners: SheetListeners = {
    input: [
      ...lines.input,
      { on: '[name="staffQuantity"]', run: dropQuestion },
      { on: 'input:not([type="search"]), textarea', run: schedule },
    ],
    change: [...proofs.change, { on: 'select, input:not([type="search"])', run: schedule }],
    enter: lines.enter,
  }

  return {
    open,
    flush,
    lines,
    /** Another form takes the sheet's place. */
    async forget(): Promise<void> {
      await flush()
      sheet = null
    },
    /** A failure inside a sheet is told there. */
    refused(element: HTMLElement, error: unknown): boolean {
      const form = element.closest<HTMLFormElement>('#modal-form')
      if (form) showFormError(form, error, client)
      return form !== null
    },
    actions: { ...lines.actions, ...proofs.actions, 'send-back': sendBack, 'send-confirm': sendConfirmed },
  }
}

export type LineSheet = ReturnType<typeof createLineSheet>
