/*
 * Runs one staff sheet at a time, from opening through drafts to sending. `open` prepares the
 * content, merges a stored draft into it and shows the form; listeners then call `scheduleSave`,
 * which leads to `flush`. `submitForm` checks the form, may ask about empty lines, and sends one
 * or more commands, the last of which clears the draft. These steps share `sheet` and `timer`, so
 * code that waits keeps its own reference to the sheet it started with.
 */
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
import { staffAction, staffButton } from './markup.ts'
import { createProofs, MAIN_BUCKET, type PhotoBuckets, type TypedProblem } from './proofs.ts'
import { actualLines, checkLines, isReceiving, sheetCommand, splitCount } from './sheet-command.ts'
import { createSheetKinds, type KindsDeps, type SheetMeta, type SheetStart } from './sheet-kinds.ts'
import { createSheetLines, keyOf, type LinesDeps, type SheetLine } from './sheet-lines.ts'
import { lineLabel, type SheetKind } from './words.ts'

/** The sheet in which staff count, receive, report or move goods. It saves a draft while they type. */

const SAVE_DELAY_MS = 150
const TIME_FORMAT = { hour: '2-digit', minute: '2-digit' } as const

/**
 * What is stored per sheet key under `staffDrafts` in the envelope. Fields, lines and problems are
 * kept apart because each is read and restored in its own way.
 */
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
  /** True while the sheet's command is being stored: a draft written now would outlive it. */
  inFlight: boolean
  /** True if something changed since the last draft. A sheet that was only opened leaves none. */
  unsaved: boolean
  fixed: boolean
  /** Identifies the lines that a new sheet has. None in a fixed list, whose drafts have only filled lines. */
  startKeys: string
  /** The user confirmed that some lines stay empty. */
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
  // Stays set after the modal closes, so that `flush` can still read the last keystrokes from the
  // detached form. It is cleared after a successful send or by `saveAndForget`, and replaced by
  // the next `open`.
  let sheet: OpenSheet | null = null
  let timer: ReturnType<typeof setTimeout> | undefined
  /** Photos are drawn with the sheet, before it has a form. */
  let isDrawing = false
  // For code that needs a visible sheet. Saving uses `sheet` directly instead, since it must also
  // work just after closing.
  const currentSheet = () => (sheet && (isDrawing || isFormOpen(sheet.form)) ? sheet : null)

  const lines = createSheetLines(client, { ...deps, onChange: scheduleSave })
  const proofs = createProofs(client, {
    ...deps,
    // A function, because the photos belong to whichever sheet is open at the time of the call.
    buckets: () => currentSheet()?.photos ?? null,
    onChange: scheduleSave,
    // Goes through `scheduleSave` first because that marks the sheet as unsaved; `flush` alone
    // would find nothing to do. `flush` then cancels the timer that was just set.
    saveNow() {
      scheduleSave()
      return flush()
    },
  })
  const kinds = createSheetKinds(client, { ...deps, proofs })

  // ---------- drafts ----------

  const hasDraft = (key: string) => client.envelope?.staffDrafts?.[key] !== undefined

  function readFields(form: HTMLFormElement): Record<string, string> {
    // Line inputs such as `staffQuantity`, and the anomaly fields, are read by `lines` and
    // `proofs` instead. Values that aren't strings are dropped in the next step.
    const typed = Object.entries(formValues(form)).filter(([name]) => !/^(staff|anomaly)/.test(name))
    return Object.fromEntries(typed.flatMap(([name, value]) => (typeof value === 'string' ? [[name, value]] : [])))
  }

  /**
   * Reads a draft from the form, also just after the sheet was closed. Returns null if nothing changed, while the sheet
   * is being sent, and if it shows quantities that others may not see.
   */
  function readDraft(): Snapshot | null {
    if (!sheet?.unsaved || sheet.inFlight || sheet.meta.revealed) return null
    const { form, photos } = sheet
    const typedLines = lines.readLines(form)
    return {
      fields: readFields(form),
      // The other lines of a fixed list are there again when the sheet opens.
      lines: sheet.fixed ? typedLines.filter(({ actual }) => actual) : typedLines,
      photos: structuredClone(photos),
      anomalies: proofs.currentAnomalies(form, photos),
      savedAt: client.now(),
    }
  }

  /** True if nothing is entered any more, such as after a mistake was deleted. */
  function isBlank({ form, photos, startKeys }: OpenSheet, { lines, anomalies }: Snapshot): boolean {
    // Hidden values aren't typed by the user, and a search isn't part of the report, so neither
    // may keep a draft alive.
    const inputs = form.querySelectorAll<HTMLInputElement>('textarea, input:not([type="hidden"], [type="search"])')
    const hasText = [...inputs].some(({ value }) => value.trim())
    const hasPhotos = Object.values(photos).some(({ length }) => length)
    // The keys must match the starting lines in number and order, so removing one of two starting
    // lines is a change worth keeping. In a fixed list both sides are empty once no line is
    // filled.
    return !hasText && !hasPhotos && !anomalies.length && lines.map(keyOf).join() === startKeys
  }

  /** Saves the draft now if it has unsaved changes. Deletes it if the sheet is blank. */
  async function flush(): Promise<void> {
    clearTimeout(timer)
    timer = undefined
    // Another sheet may be opened during the write below, so the flags must be changed on this
    // one.
    const openSheet = sheet
    const draft = readDraft()
    if (!draft || !openSheet) return
    const { key } = openSheet
    // Cleared before the write: an edit made while it runs sets the flag again and gets its own
    // save.
    openSheet.unsaved = false
    // Both are read before the write, which changes the answer of `hasDraft`. Equal values mean
    // that the number of drafts changes: false and false is a first draft, true and true a
    // deletion. True and false is an update, which needs no redraw of the page.
    const [isKept, isDeleted] = [hasDraft(key), isBlank(openSheet, draft)]
    try {
      // Works on the envelope passed in, so drafts of other sheets stored meanwhile are kept.
      await client.persist((envelope) => {
        const { [key]: _previous, ...others } = envelope.staffDrafts ?? {}
        return { ...envelope, staffDrafts: isDeleted ? others : { ...others, [key]: draft } }
      })
    } catch (error) {
      // Leaves the draft due, so the next `flush` tries again.
      openSheet.unsaved = true
      throw error
    }
    // The page below shows the number of drafts.
    if (isKept === isDeleted) client.render()
  }

  // Each call restarts the delay, so a burst of typing leads to one write after the last change.
  function scheduleSave(): void {
    clearTimeout(timer)
    if (!sheet || sheet.inFlight) return
    sheet.unsaved = true
    timer = setTimeout(async () => {
      try {
        await flush()
        // Looked up again, as the sheet may have been closed or replaced during the write. The
        // saved text is emptied when the write deleted the draft.
        const { form, key = '' } = currentSheet() ?? {}
        const savedText = t('staff.draftSaved', { time: formatDate(client.now(), TIME_FORMAT) })
        setText(form?.querySelector('.staff-draft'), hasDraft(key) ? savedText : '')
      } catch (error) {
        // Nobody awaits a timer callback, so a failed save has to be reported here.
        client.showError(error)
      }
    }, SAVE_DELAY_MS)
  }

  // ---------- drawing ----------

  function introText(kind: SheetKind): string {
    if (kind === 'count') return t('staff.intro.count')
    if (isReceiving(kind)) return t('staff.intro.receiving')
    return t(kind === 'transfer-approve' ? 'staff.intro.approve' : 'staff.intro.default')
  }

  // A task shows its note at once. Elsewhere it is folded away, and `restoreFields` unfolds it if
  // a draft has text in it.
  function noteField(kind: SheetKind): Markup {
    const text = field('note', t('common.note'), '', 'textarea')
    if (kind === 'task') return text
    return html`<details class="fold"><summary>${uiIcon('plus')}${t('staff.addNote')}</summary>${text}</details>`
  }

  function proofSection(kind: SheetKind, problems: readonly TypedProblem[]): Content {
    if (kind === 'transfer-approve') return false
    if (!isReceiving(kind)) return proofs.photosBlock(MAIN_BUCKET, t('staff.photosProof'))
    // Photos are required unless the setting is exactly false, so a missing configuration also
    // requires them. `open` uses the same test for the camera button in the footer.
    const required = client.state.staffConfig?.receptionPhotoRequired !== false
    return [proofs.photosBlock(MAIN_BUCKET, t('staff.receptionPhotos'), required), proofs.problemsBlock(problems)]
  }

  // No list at all if the kind has no lines, and names without inputs if quantities are hidden.
  function lineSection(kind: SheetKind, start: SheetStart, shownLines: readonly SheetLine[]): Content {
    if (!start.lines) return false
    if (!start.meta.hidden) return lines.lineList({ kind, lines: shownLines, fixed: start.fixed === true })
    return html`<ul class="count-lines hidden-lines">${start.lines.map((line) => html`<li>${lineLabel(client.state, line)}</li>`)}</ul>`
  }

  function sheetContent(
    kind: SheetKind,
    start: SheetStart,
    shownLines: readonly SheetLine[],
    draft: Snapshot | undefined,
  ): Markup {
    return html`<div class="count-sheet${isReceiving(kind) && ' is-delivery'}${!start.lines && ' is-plain'}">
      <p class="muted count-intro">${introText(kind)}\u00a0<span class="staff-draft"></span></p>
      <div class="count-about stack">${start.header}${noteField(kind)}</div>
      ${lineSection(kind, start, shownLines)}
      <div class="count-photos stack tight">${proofSection(kind, draft?.anomalies ?? [])}</div>
    </div>`
  }

  // ---------- opening ----------

  /**
   * Merges a draft into the lines that the sheet starts with. A fixed list keeps its current lines, and takes only
   * quantities from the draft.
   */
  function mergeDraft({ lines: startLines, fixed }: SheetStart, draft: Snapshot | undefined): readonly SheetLine[] {
    if (!startLines || !draft) return startLines ?? []
    // The base decides which lines exist, and the other side fills in details. With starting lines
    // A and B and a draft of A and C, a fixed list gives A and B, a free one A and C.
    const [baseLines, detailLines] = fixed ? [startLines, draft.lines] : [draft.lines, startLines]
    const detailsByKey = new Map(detailLines.map((line) => [keyOf(line), line]))
    return baseLines.map((line) => {
      const details = detailsByKey.get(keyOf(line))
      const { actual, countedAt } = (fixed ? details : line) ?? {}
      // Properties of the base line win over the details. In a fixed list the typed quantity and
      // its time are then put back from the draft, so they survive while everything else stays
      // current. A line that the draft lacks keeps its own values.
      return { ...details, ...line, ...(actual !== undefined && { actual }), ...(countedAt && { countedAt }) }
    })
  }

  function restoreFields(form: HTMLFormElement, { fields }: Snapshot): void {
    for (const [name, value] of Object.entries(fields)) {
      const input = form.querySelector<HTMLInputElement>(`[name="${CSS.escape(name)}"]`)
      // A saved name may have no field in today's sheet. A checkbox is skipped because its value
      // doesn't say whether it is ticked.
      if (!input || !value || input.type === 'checkbox') continue
      input.value = value
      if (name === 'note') input.closest('details')?.setAttribute('open', '')
    }
  }

  // The order matters: the previous draft is written, the new sheet is prepared, and only then is
  // the stored draft read. The form exists only after `showModal`, so fields are restored last.
  async function open(requestedKind: SheetKind, requestedId = ''): Promise<void> {
    const { kind, id } = kinds.resolveTask(requestedKind, requestedId)
    // The same sheet may have been closed a moment ago: its last keystroke must be in the draft.
    await flush()
    const start = await kinds.prepareSheet(kind, id)
    const { meta, title } = start
    // Drafts are separate per person, store, kind and id. For `ana` in store `main`, a count
    // without an id has the key `ana:main:count:free`.
    const key = [deps.actorId(), client.page.activeStore, kind, id || 'free'].join(':')
    // Sheets with revealed quantities never save a draft, so none is loaded either.
    const draft = meta.revealed ? undefined : (client.envelope?.staffDrafts?.[key] as Snapshot | undefined)
    // The sheet changes its own copy; the envelope changes only through `flush`.
    const photos = structuredClone(draft?.photos ?? {})
    const fields = {
      key,
      kind,
      meta,
      photos,
      fixed: start.fixed === true,
      startKeys: start.fixed ? '' : (start.lines ?? []).map(keyOf).join(),
      unsaved: false,
      inFlight: false,
      confirmed: false,
    }
    sheet = { ...fields, form: document.createElement('form') }
    isDrawing = true
    const content = sheetContent(kind, start, mergeDraft(start, draft), draft)
    isDrawing = false
    const hasLines = start.lines !== null && !meta.hidden
    const photoCount = photos[MAIN_BUCKET]?.length ?? 0
    const needsPhoto = isReceiving(kind) && client.state.staffConfig?.receptionPhotoRequired !== false
    const camera = html`<button type="button" class="ghost foot-camera" aria-label="${t('staff.takePhoto')}" ${staffAction('add-photo', MAIN_BUCKET)}>${proofs.cameraWithCount(photoCount)}</button>`
    // Only with a mouse: on a phone the keyboard would cover the lines, and a scanner needs no field.
    const hasMouse = document.defaultView?.matchMedia('(pointer: fine)').matches
    const submitTexts = { 'transfer-approve': t('staff.approve'), 'transfer-ship': t('staff.confirmShipment') } as const
    client.showModal(title, content, submitForm, {
      name: 'staff-editor',
      wide: true,
      cta: true,
      safeToLeave: true,
      scan: lines.scan,
      ...listeners,
      submit: submitTexts[kind as keyof typeof submitTexts] ?? t('staff.sendReport'),
      footerContent: html`${hasLines && html`<p class="sheet-totals" aria-live="polite"><b class="amount"></b><span class="amount"></span></p>`}${needsPhoto && camera}`,
      ...(hasLines && hasMouse && { autofocus: '.count-bar input' }),
    })
    const form = document.querySelector<HTMLFormElement>('#modal-form')
    if (!form) return
    Object.assign(form.dataset, { staffDraftKey: key, staffKind: kind })
    // From here on, drafts are read from the form on screen.
    sheet = { ...fields, form }
    if (draft) restoreFields(form, draft)
    // The policy has to follow the restored reason, which is undefined without a draft.
    if (kind === 'stockop') proofs.updatePolicy(draft?.fields.reason)
    lines.initialize(form)
  }

  // ---------- sending ----------

  function askToSend(form: HTMLFormElement, filledCount: number, total: number): void {
    // Pressing send twice must not leave two questions in the footer.
    form.querySelector('.send-question')?.remove()
    const text = t(sheet?.kind === 'count' ? 'staff.partial.count' : 'staff.partial.lines', {
      done: filledCount,
      total,
    })
    const question = document.createElement('div')
    question.className = 'send-question'
    question.setAttribute('role', 'alert')
    fill(
      question,
      html`<p>${text}</p>${staffButton('primary', t('staff.partial.send'), 'send-confirm')}${staffButton('ghost', t('staff.partial.back'), 'send-back')}`,
    )
    form.querySelector('.modal-footer')?.prepend(question)
    // Focus goes to the button that leads back, so pressing Enter again doesn't send an incomplete
    // report.
    question.querySelector<HTMLElement>('.ghost')?.focus()
  }

  // Also runs whenever a quantity is typed: an earlier confirmation doesn't cover changed lines.
  function removeQuestion(): void {
    document.querySelector('#modal-root .send-question')?.remove()
    if (sheet) sheet.confirmed = false
  }

  function returnToLines(): void {
    removeQuestion()
    // Rows hidden at the moment are left out, since they couldn't take the focus.
    const rows = [...document.querySelectorAll<HTMLElement>('#modal-root .count-line:not([hidden])')]
    const fields = rows.flatMap((row) => row.querySelector<HTMLInputElement>('[name="staffQuantity"]') ?? [])
    fields.find(({ value }) => !value.trim())?.focus()
  }

  function sendConfirmed(): void {
    removeQuestion()
    const openSheet = currentSheet()
    if (!openSheet) return
    // Must follow `removeQuestion`, which resets this flag. The new submit then repeats all checks
    // on the current form and passes the question.
    openSheet.confirmed = true
    openSheet.form.requestSubmit()
  }

  function successText(type: string, serverApplied: boolean): string {
    if (serverApplied) return t('staff.toast.approvalSent')
    return t(type === 'staff.transfer.approve' ? 'staff.toast.transferApproved' : 'staff.toast.reportSaved')
  }

  // Problems are thrown before anything is sent, so the sheet stays open with its entries. Only
  // when all commands are stored is the sheet forgotten and finished.
  async function submitForm(form: HTMLFormElement): Promise<void> {
    const openSheet = sheet
    if (!openSheet || openSheet.form !== form) return
    const { kind, meta, photos, key } = openSheet
    const typedLines = lines.readLines(form)
    // Trimmed for the command only; drafts keep the text exactly as typed.
    const fields = Object.fromEntries(Object.entries(readFields(form)).map(([name, value]) => [name, value.trim()]))
    const filledSheet = {
      kind,
      meta,
      photos,
      fields,
      storeId: client.page.activeStore,
      lines: actualLines(kind, typedLines, client.now()),
      problems: proofs.currentAnomalies(form, photos),
    }
    checkLines(filledSheet)
    // An order may have left the size open: the person who counts chooses it.
    const lineWithoutVariant = filledSheet.lines.find(
      ({ itemId, variantId }) => !variantId && findById(client.state.items, itemId)?.variants?.length,
    )
    if (lineWithoutVariant)
      throw new Error(t('scan.pickVariant', { name: lineLabel(client.state, lineWithoutVariant) }))
    // With 5 lines, 3 filled ones lead to the question, while 0 or 5 don't. Tasks and transfer
    // approvals never ask.
    const filledCount = filledSheet.lines.length
    const isPartial =
      filledCount > 0 && filledCount < typedLines.length && kind !== 'task' && kind !== 'transfer-approve'
    if (isPartial && !openSheet.confirmed) {
      askToSend(form, filledCount, typedLines.length)
      return
    }
    // A confirmation holds for one attempt. If sending fails, the next attempt asks again.
    openSheet.confirmed = false
    const sheetData = sheetCommand(filledSheet, client.state, proofs)
    const { type } = sheetData
    // Keeps the latest entries in case sending fails. It has to run before `inFlight` is set,
    // because `readDraft` returns null from then on. The timer is cleared afterwards, since an
    // edit during this write may have started a new one.
    await flush()
    openSheet.inFlight = true
    clearTimeout(timer)
    const serverApplied = Boolean(meta.hidden || meta.revealed)
    try {
      const parts = splitCount(sheetData)
      for (const part of parts) {
        // Parts go out one after another, and only the last clears the draft. If part 2 of 3
        // fails, the draft is still there.
        const isLast = part === parts.at(-1)
        await client.command(type, part, {
          ...(isLast && { clearStaffDraft: key }),
          ...(serverApplied && { serverApplied }),
        })
      }
    } catch (error) {
      // Allows drafts again, since the sheet stays open.
      openSheet.inFlight = false
      throw error
    }
    // Cleared before finishing, so that no later `flush` can write a draft of the sent report.
    sheet = null
    finishSheet(client, successText(type, serverApplied))
  }

  // Typing a quantity withdraws an open question before the save is scheduled. Selects report
  // through `change`, and search fields never cause a save.
  const listeners: SheetListeners = {
    input: [
      ...lines.input,
      { on: '[name="staffQuantity"]', run: removeQuestion },
      { on: 'input:not([type="search"]), textarea', run: scheduleSave },
    ],
    change: [...proofs.change, { on: 'select, input:not([type="search"])', run: scheduleSave }],
    enter: lines.enter,
  }

  return {
    open,
    flush,
    lines,
    /** Saves the draft before another form replaces the sheet. */
    async saveAndForget(): Promise<void> {
      // If this fails, the sheet isn't forgotten and its changes can still be saved.
      await flush()
      sheet = null
    },
    /** Shows an error in the sheet that contains the element. Returns false if there is none. */
    showError(element: HTMLElement, error: unknown): boolean {
      const form = element.closest<HTMLFormElement>('#modal-form')
      if (form) showFormError(form, error, client)
      return form !== null
    },
    actions: { ...lines.actions, ...proofs.actions, 'send-back': returnToLines, 'send-confirm': sendConfirmed },
  }
}

export type LineSheet = ReturnType<typeof createLineSheet>
