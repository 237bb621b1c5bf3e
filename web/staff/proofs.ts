import type { AnomalyType, StockOperationType } from '../../shared/staff/config.ts'
import type { Client, SheetListener } from '../client/client.ts'
import { t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { fill, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { QUANTITY_OPTIONS } from '../ui/number-field.ts'
import { staffButton } from './markup.ts'
import { typeName } from './type-words.ts'
import { policyOf, withoutPlus } from './words.ts'

/** The proof of a report: its photos, what was wrong with a delivery, and what each kind of loss asks for. */

/** By the place in the sheet that they belong to: its own, or one problem of a delivery. */
export type PhotoBuckets = Record<string, string[]>
export const MAIN = 'main'
const ofProblem = (id: string) => `anomaly:${id}`
const MAX_PHOTOS = 10

export interface TypedProblem {
  id: string
  type: string
  quantity: string
  note: string
  photos: string[]
}

interface ProofsDeps {
  document: Document
  takePhoto(): Promise<string | null>
  /** Those of the open sheet; null once it is closed. */
  buckets(): PhotoBuckets | null
  changed(): void
  /** A photo is worth a write of its own. */
  saveNow(): Promise<void>
}

const USUAL_PROBLEMS = ['missing', 'surplus', 'damaged', 'wrong_item', 'expiry', 'price_mismatch', 'other']

export function createProofs(client: Pick<Client, 'state' | 'mediaSrc' | 'uid'>, deps: ProofsDeps) {
  const { document, changed } = deps
  const form = () => document.querySelector<HTMLFormElement>('#modal-form')

  // ---------- photos ----------

  function previews(bucket: string): Markup {
    const photos = deps.buckets()?.[bucket] ?? []
    const one = (photo: string, index: number) => {
      const attrs = { 'aria-label': t('staff.removePhoto', { n: index + 1 }), 'data-index': index }
      return html`<span class="proof"><img src="${client.mediaSrc(photo)}" alt="${t('staff.photoAlt', { n: index + 1 })}">${staffButton('', uiIcon('close'), 'remove-photo', { id: bucket, attrs })}</span>`
    }
    return html`${photos.map(one)}`
  }

  const heading = (title: string, required: boolean) =>
    html`${title}${required && html` <small>${t('common.required')}</small>`}`

  function photosBlock(bucket: string, title: string, required = false): Markup {
    return html`<section class="proofs" data-photos="${bucket}" data-title="${title}"><h3>${heading(title, required)}</h3><div class="proof-strip wrap"><span class="proof-photos">${previews(bucket)}</span>${staffButton('ghost', t('staff.takePhoto'), 'add-photo', { id: bucket, icon: 'camera' })}</div></section>`
  }

  const blockOf = (bucket: string) =>
    document.querySelector<HTMLElement>(`#modal-root [data-photos="${CSS.escape(bucket)}"]`)

  function redraw(bucket: string): void {
    const place = blockOf(bucket)?.querySelector('.proof-photos')
    if (place) fill(place, previews(bucket))
    const count = deps.buckets()?.[MAIN]?.length ?? 0
    const camera = document.querySelector('#modal-root .foot-camera')
    if (camera) fill(camera, footCamera(count))
  }

  const footCamera = (count: number): Markup =>
    html`${uiIcon('camera')}${count > 0 && html`<b class="badge-count">${count}</b>`}`

  async function addPhoto({ dataset }: HTMLElement): Promise<void> {
    const bucket = dataset.id || MAIN
    const before = deps.buckets()
    const photo = await deps.takePhoto()
    if (!photo || !before || deps.buckets() !== before) return
    const photos = before[bucket] ?? []
    if (photos.includes(photo)) return
    if (photos.length >= MAX_PHOTOS) throw new Error(t('staff.err.maxPhotos'))
    before[bucket] = [...photos, photo]
    redraw(bucket)
    await deps.saveNow()
  }

  function removePhoto({ dataset }: HTMLElement): void {
    const buckets = deps.buckets()
    const bucket = dataset.id ?? MAIN
    if (!buckets) return
    buckets[bucket] = (buckets[bucket] ?? []).filter((_photo, index) => index !== Number(dataset.index))
    redraw(bucket)
    changed()
  }

  // ---------- problems of a delivery ----------

  function problemTypes(): readonly AnomalyType[] {
    const own = client.state.staffConfig?.anomalyTypes
    return own?.length ? own : USUAL_PROBLEMS.map((code) => ({ code, label: code, photo: 'required' }))
  }

  /** A kind that the shop no longer knows is proved like any other. */
  const problemPolicy = (type: string) => {
    const known = problemTypes().find(({ code }) => code === type)
    return known?.photo === undefined ? 'required' : policyOf(known.photo)
  }

  function anomalyRow({ id, type, quantity, note }: TypedProblem): Markup {
    const options = problemTypes().map((one) => ({ id: one.code, name: typeName(one) }))
    const policy = problemPolicy(type)
    return html`<section class="issue stack" data-problem="${id}">
      ${field(`anomalyType-${id}`, t('staff.issueType'), type, 'select', { options })}
      ${field(`anomalyQuantity-${id}`, t('staff.issueQty'), quantity, 'number', { min: 0, ...QUANTITY_OPTIONS })}
      ${field(`anomalyNote-${id}`, t('staff.issueDetails'), note, 'textarea')}
      ${policy !== 'hidden' && photosBlock(ofProblem(id), t('staff.issuePhoto'), policy === 'required')}
      ${staffButton('text-button danger small', t('staff.removeIssue'), 'remove-anomaly', { id })}</section>`
  }

  const problemsBlock = (problems: readonly TypedProblem[]): Markup =>
    html`<div class="issues stack loose">${problems.map(anomalyRow)}</div>${staffButton('ghost', withoutPlus(t('staff.reportIssue')), 'add-anomaly', { icon: 'warning' })}`

  function addProblem(): void {
    const place = document.querySelector('#modal-root .issues')
    const type = problemTypes()[0]?.code ?? 'other'
    const problem = { id: client.uid(), type, quantity: '', note: '', photos: [] }
    const added = document.createElement('div')
    fill(added, anomalyRow(problem))
    const panel = added.firstElementChild
    if (!place || !panel) return
    place.append(panel)
    panel.scrollIntoView({ block: 'nearest' })
    changed()
  }

  function removeProblem({ dataset }: HTMLElement): void {
    const id = dataset.id ?? ''
    document.querySelector(`#modal-root [data-problem="${CSS.escape(id)}"]`)?.remove()
    const buckets = deps.buckets()
    if (buckets) delete buckets[ofProblem(id)]
    changed()
  }

  /** As they were typed. */
  function currentAnomalies(root: ParentNode, buckets: PhotoBuckets): TypedProblem[] {
    return [...root.querySelectorAll<HTMLElement>('[data-problem]')].map((panel) => {
      const id = panel.dataset.problem ?? ''
      const value = (name: string) => panel.querySelector<HTMLInputElement>(`[name^="${name}-"]`)?.value ?? ''
      const photos = buckets[ofProblem(id)] ?? []
      return { id, type: value('anomalyType'), quantity: value('anomalyQuantity'), note: value('anomalyNote'), photos }
    })
  }

  function problemChosen(select: HTMLInputElement): void {
    const id = select.closest<HTMLElement>('[data-problem]')?.dataset.problem ?? ''
    const title = blockOf(ofProblem(id))?.querySelector('h3')
    if (title) fill(title, heading(t('staff.issuePhoto'), problemPolicy(select.value) === 'required'))
  }

  // ---------- what each kind of loss asks for ----------

  const stockOpTypes = (): readonly StockOperationType[] => {
    const own = client.state.staffConfig?.stockOpsTypes
    const breakage = { code: 'breakage', label: '', photo: 'required', reason: 'optional', note: 'optional' } as const
    return own?.length ? own : [breakage]
  }
  const stockOpRule = (code: string) => client.state.staffConfig?.stockOpsTypes?.find((type) => type.code === code)

  function reasonField(code: string, value = ''): Markup | '' {
    const policy = policyOf(stockOpRule(code)?.reason)
    if (policy === 'hidden') return ''
    const required = policy === 'required'
    const label = `${t('common.reason')}${required ? ` ${t('common.required')}` : ''}`
    const reasons = client.state.staffConfig?.stockOpsReasons?.[code] ?? []
    if (!reasons.length) return field('reason', label, value, 'text', { required })
    const known = reasons.includes(value) ? value : ''
    const options = [...(required ? [] : [{ id: '', name: t('staff.notSpecified') }]), ...reasons]
    return field('reason', label, known || (required ? reasons[0] : ''), 'select', { options, required })
  }

  /** Asks for the proof of the chosen kind; what was typed or taken for another one stays. */
  function updatePolicy(given?: string): void {
    const sheet = form()
    const code = sheet?.querySelector<HTMLSelectElement>('[name="opType"]')?.value
    const place = sheet?.querySelector('.reason-place')
    if (!sheet || code === undefined || !place) return
    const before = given ?? place.querySelector<HTMLInputElement>('[name="reason"]')?.value ?? ''
    fill(place, html`${reasonField(code, before)}`)
    const rule = stockOpRule(code)
    const [notePolicy, photoPolicy] = [policyOf(rule?.note), policyOf(rule?.photo)]
    const note = sheet.querySelector<HTMLTextAreaElement>('[name="note"]')
    const fold = note?.closest('details')
    if (note && fold) {
      fold.hidden = notePolicy === 'hidden'
      note.required = notePolicy === 'required'
      if (note.required) fold.open = true
      const label = fold.querySelector('label')
      if (label) label.textContent = t(note.required ? 'staff.noteRequired' : 'common.note')
    }
    const photos = blockOf(MAIN)
    const title = photos?.querySelector('h3')
    if (photos) photos.hidden = photoPolicy === 'hidden'
    if (title) fill(title, heading(t('staff.photosProof'), photoPolicy === 'required'))
  }

  return {
    photosBlock,
    footCamera,
    problemsBlock,
    currentAnomalies,
    problemPolicy,
    stockOpTypes,
    stockOpRule,
    reasonField,
    updatePolicy,
    actions: {
      'add-photo': addPhoto,
      'remove-photo': removePhoto,
      'add-anomaly': addProblem,
      'remove-anomaly': removeProblem,
    },
    change: [
      { on: '[name="opType"]', run: () => updatePolicy() },
      { on: '[name^="anomalyType-"]', run: problemChosen },
    ] satisfies SheetListener[],
  }
}

export type Proofs = ReturnType<typeof createProofs>
