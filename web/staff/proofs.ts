/*
 * Draws the photo, problem and reason parts of a staff report form and handles the clicks and
 * changes inside them. Photos live in the bucket object that deps.buckets() hands out, while typed
 * problems are read back from their panels in the page and joined with their buckets by id.
 * Configured policies decide which fields show and which are required. Handlers patch small parts
 * of the open sheet instead of redrawing it, so typed text survives, and then announce the change
 * or save through deps.
 */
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

/** The proof of a report: photos, problems of a delivery, and what each type of loss requires. */

/** Photos by the part of the sheet that they belong to: the report itself, or one problem of a delivery. */
export type PhotoBuckets = Record<string, string[]>
export const MAIN_BUCKET = 'main'
/**
 * The prefix keeps problem keys apart from the report's own bucket: id "a1" gives "anomaly:a1".
 */
const problemBucket = (id: string) => `anomaly:${id}`
/**
 * Applies to each bucket, not to the whole report: a delivery with two problems can hold 10 + 10 +
 * 10 = 30 photos.
 */
const MAX_PHOTOS = 10

/**
 * The quantity is the raw text of its field, so it can be blank and must be parsed before any
 * arithmetic.
 */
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
  /** Photos of the open sheet, or null after it is closed. */
  buckets(): PhotoBuckets | null
  /**
   * Called after a photo is removed and after a problem is added or removed. Adding a photo calls
   * saveNow instead.
   */
  onChange(): void
  /** Photos are saved at once, since they are hard to take again. */
  saveNow(): Promise<void>
}

/**
 * Used when no types are configured. The first entry is also the type that a new problem starts
 * with.
 */
const DEFAULT_PROBLEMS = ['missing', 'surplus', 'damaged', 'wrong_item', 'expiry', 'price_mismatch', 'other']

export function createProofs(client: Pick<Client, 'state' | 'mediaSrc' | 'uid'>, deps: ProofsDeps) {
  const { document, onChange } = deps
  const findForm = () => document.querySelector<HTMLFormElement>('#modal-form')

  // ---------- photos ----------

  function photoPreviews(bucket: string): Markup {
    const photos = deps.buckets()?.[bucket] ?? []
    const preview = (photo: string, index: number) => {
      // The label counts from 1 for people, but data-index counts from 0, because removePhoto
      // compares it with array positions.
      const attrs = { 'aria-label': t('staff.removePhoto', { n: index + 1 }), 'data-index': index }
      return html`<span class="proof"><img src="${client.mediaSrc(photo)}" alt="${t('staff.photoAlt', { n: index + 1 })}">${staffButton('', uiIcon('close'), 'remove-photo', { id: bucket, attrs })}</span>`
    }
    return html`${photos.map(preview)}`
  }

  const proofHeading = (title: string, required: boolean) =>
    html`${title}${required && html` <small>${t('common.required')}</small>`}`

  function photosBlock(bucket: string, title: string, required = false): Markup {
    // Only the inner .proof-photos span is refilled later, so the camera button beside it stays in
    // place. The data-photos value is what findPhotosBlock searches for.
    return html`<section class="proofs" data-photos="${bucket}"><h3>${proofHeading(title, required)}</h3><div class="proof-strip wrap"><span class="proof-photos">${photoPreviews(bucket)}</span>${staffButton('ghost', t('staff.takePhoto'), 'add-photo', { id: bucket, icon: 'camera' })}</div></section>`
  }

  const findPhotosBlock = (bucket: string) =>
    document.querySelector<HTMLElement>(`#modal-root [data-photos="${CSS.escape(bucket)}"]`)

  function redrawPhotos(bucket: string): void {
    const previewList = findPhotosBlock(bucket)?.querySelector('.proof-photos')
    if (previewList) fill(previewList, photoPreviews(bucket))
    // The badge shows the report's own photos, even when the bucket being redrawn belongs to a
    // problem.
    const photoCount = deps.buckets()?.[MAIN_BUCKET]?.length ?? 0
    const camera = document.querySelector('#modal-root .foot-camera')
    if (camera) fill(camera, cameraWithCount(photoCount))
  }

  const cameraWithCount = (count: number): Markup =>
    html`${uiIcon('camera')}${count > 0 && html`<b class="badge-count">${count}</b>`}`

  async function addPhoto({ dataset }: HTMLElement): Promise<void> {
    const bucket = dataset.id || MAIN_BUCKET
    // Taken before the camera opens and compared afterwards. If the sheet was closed or replaced
    // meanwhile, the object differs and the photo is dropped instead of landing in another report.
    // This needs buckets() to return the same object for as long as a sheet is open.
    const buckets = deps.buckets()
    const photo = await deps.takePhoto()
    if (!photo || !buckets || deps.buckets() !== buckets) return
    const photos = buckets[bucket] ?? []
    // Checked before the limit, so a photo that is already in a full bucket is ignored without an
    // error.
    if (photos.includes(photo)) return
    if (photos.length >= MAX_PHOTOS) throw new Error(t('staff.err.maxPhotos'))
    buckets[bucket] = [...photos, photo]
    redrawPhotos(bucket)
    await deps.saveNow()
  }

  function removePhoto({ dataset }: HTMLElement): void {
    const buckets = deps.buckets()
    const bucket = dataset.id ?? MAIN_BUCKET
    if (!buckets) return
    // Removal goes by position: index 1 of [a, b, c] leaves [a, c]. The redraw below must follow,
    // since it gives c its new index 1; with the old index, the next click would miss it.
    buckets[bucket] = (buckets[bucket] ?? []).filter((_photo, index) => index !== Number(dataset.index))
    redrawPhotos(bucket)
    onChange()
  }

  // ---------- problems of a delivery ----------

  function problemTypes(): readonly AnomalyType[] {
    const configured = client.state.staffConfig?.anomalyTypes
    return configured?.length ? configured : DEFAULT_PROBLEMS.map((code) => ({ code, label: code, photo: 'required' }))
  }

  /** A type that is no longer configured requires a photo. */
  const problemPolicy = (type: string) => {
    const configured = problemTypes().find(({ code }) => code === type)
    // A configured type that names no photo policy also counts as requiring one.
    return configured?.photo === undefined ? 'required' : policyOf(configured.photo)
  }

  function anomalyRow({ id, type, quantity, note }: TypedProblem): Markup {
    // Field names end in the problem's id, so several panels can share one form. currentAnomalies
    // finds them by the part before the id.
    const options = problemTypes().map((problemType) => ({ id: problemType.code, name: typeName(problemType) }))
    const policy = problemPolicy(type)
    return html`<section class="issue stack" data-problem="${id}">
      ${field(`anomalyType-${id}`, t('staff.issueType'), type, 'select', { options })}
      ${field(`anomalyQuantity-${id}`, t('staff.issueQty'), quantity, 'number', { min: 0, ...QUANTITY_OPTIONS })}
      ${field(`anomalyNote-${id}`, t('staff.issueDetails'), note, 'textarea')}
      ${policy !== 'hidden' && photosBlock(problemBucket(id), t('staff.issuePhoto'), policy === 'required')}
      ${staffButton('text-button danger small', t('staff.removeIssue'), 'remove-anomaly', { id })}</section>`
  }

  // The .issues wrapper is written even for an empty list, because addProblem appends to it and
  // does nothing without it.
  const problemsBlock = (problems: readonly TypedProblem[]): Markup =>
    html`<div class="issues stack loose">${problems.map(anomalyRow)}</div>${staffButton('ghost', withoutPlus(t('staff.reportIssue')), 'add-anomaly', { icon: 'warning' })}`

  function addProblem(): void {
    const list = document.querySelector('#modal-root .issues')
    const type = problemTypes()[0]?.code ?? 'other'
    const problem = { id: client.uid(), type, quantity: '', note: '', photos: [] }
    // The detached div turns the markup into an element. Appending that one panel leaves text
    // typed in the other problems untouched.
    const container = document.createElement('div')
    fill(container, anomalyRow(problem))
    const panel = container.firstElementChild
    if (!list || !panel) return
    list.append(panel)
    panel.scrollIntoView({ block: 'nearest' })
    onChange()
  }

  function removeProblem({ dataset }: HTMLElement): void {
    const id = dataset.id ?? ''
    document.querySelector(`#modal-root [data-problem="${CSS.escape(id)}"]`)?.remove()
    const buckets = deps.buckets()
    // The photos go together with the panel; otherwise they would stay in the buckets under a
    // problem that no longer exists.
    if (buckets) delete buckets[problemBucket(id)]
    onChange()
  }

  /** Reads the problems from the form, as typed. */
  function currentAnomalies(root: ParentNode, buckets: PhotoBuckets): TypedProblem[] {
    // The panels in the page decide which problems exist and in what order.
    return [...root.querySelectorAll<HTMLElement>('[data-problem]')].map((panel) => {
      const id = panel.dataset.problem ?? ''
      // Matches the start of the name including the hyphen, so "anomalyNote-" finds
      // "anomalyNote-a1". A field that isn't there reads as an empty string.
      const fieldValue = (name: string) => panel.querySelector<HTMLInputElement>(`[name^="${name}-"]`)?.value ?? ''
      const photos = buckets[problemBucket(id)] ?? []
      return {
        id,
        type: fieldValue('anomalyType'),
        quantity: fieldValue('anomalyQuantity'),
        note: fieldValue('anomalyNote'),
        photos,
      }
    })
  }

  /** Says whether the type that was chosen for a problem requires a photo. */
  function updatePhotoHeading(select: HTMLInputElement): void {
    const id = select.closest<HTMLElement>('[data-problem]')?.dataset.problem ?? ''
    const title = findPhotosBlock(problemBucket(id))?.querySelector('h3')
    if (title) fill(title, proofHeading(t('staff.issuePhoto'), problemPolicy(select.value) === 'required'))
  }

  // ---------- what each kind of loss asks for ----------

  const stockOpTypes = (): readonly StockOperationType[] => {
    const configured = client.state.staffConfig?.stockOpsTypes
    const breakage = { code: 'breakage', label: '', photo: 'required', reason: 'optional', note: 'optional' } as const
    return configured?.length ? configured : [breakage]
  }
  // Searches the configuration alone, so the built-in breakage type has no rule here and its
  // policies come from policyOf(undefined).
  const stockOpRule = (code: string) => client.state.staffConfig?.stockOpsTypes?.find((type) => type.code === code)

  function reasonField(code: string, value = ''): Markup | '' {
    const policy = policyOf(stockOpRule(code)?.reason)
    if (policy === 'hidden') return ''
    const required = policy === 'required'
    const label = `${t('common.reason')}${required ? ` ${t('common.required')}` : ''}`
    const reasons = client.state.staffConfig?.stockOpsReasons?.[code] ?? []
    if (!reasons.length) return field('reason', label, value, 'text', { required })
    // A reason from another type is dropped if this type doesn't list it. With reasons [Broken,
    // Expired] and the value Lost, a required field falls back to Broken and an optional one to
    // the empty choice.
    const listedReason = reasons.includes(value) ? value : ''
    const options = [...(required ? [] : [{ id: '', name: t('staff.notSpecified') }]), ...reasons]
    return field('reason', label, listedReason || (required ? reasons[0] : ''), 'select', { options, required })
  }

  /** Shows the proof fields of the chosen type. Texts and photos entered for another type are kept. */
  function updatePolicy(draftReason?: string): void {
    const sheet = findForm()
    const code = sheet?.querySelector<HTMLSelectElement>('[name="opType"]')?.value
    const reasonPlace = sheet?.querySelector('.reason-place')
    if (!sheet || code === undefined || !reasonPlace) return
    // Must be read before the fill below replaces the field. A draft reason wins even when it is
    // empty, since ?? passes over null and undefined only.
    const reason = draftReason ?? reasonPlace.querySelector<HTMLInputElement>('[name="reason"]')?.value ?? ''
    fill(reasonPlace, html`${reasonField(code, reason)}`)
    const rule = stockOpRule(code)
    const [notePolicy, photoPolicy] = [policyOf(rule?.note), policyOf(rule?.photo)]
    const note = sheet.querySelector<HTMLTextAreaElement>('[name="note"]')
    const fold = note?.closest('details')
    if (note && fold) {
      fold.hidden = notePolicy === 'hidden'
      note.required = notePolicy === 'required'
      // A required field inside a closed fold would block sending the form while the user can't
      // see why.
      if (note.required) fold.open = true
      const label = fold.querySelector('label')
      if (label) label.textContent = t(note.required ? 'staff.noteRequired' : 'common.note')
    }
    const photos = findPhotosBlock(MAIN_BUCKET)
    const title = photos?.querySelector('h3')
    // Hides the block without touching its bucket, so the photos reappear when a type that shows
    // them is chosen again.
    if (photos) photos.hidden = photoPolicy === 'hidden'
    if (title) fill(title, proofHeading(t('staff.photosProof'), photoPolicy === 'required'))
  }

  // Action names must match those given to staffButton above. The opType listener wraps
  // updatePolicy so that the changed element isn't passed as draftReason.
  return {
    photosBlock,
    cameraWithCount,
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
      { on: '[name^="anomalyType-"]', run: updatePhotoHeading },
    ] satisfies SheetListener[],
  }
}

export type Proofs = ReturnType<typeof createProofs>
