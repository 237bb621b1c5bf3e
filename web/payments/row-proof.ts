import { findById } from '../../shared/core/validate.ts'
import { PROOF_LABEL_MAX, proofRequiredOf, storeProofTags } from '../../shared/payments/proofs.ts'
import { PROOF_ROW_PHOTOS, proofEligible } from '../../shared/sale/payment-rules.ts'
import type { PaymentInput } from '../../shared/sale/rows.ts'
import { isReadyToSubmit } from '../checkout/pay-amounts.ts'
import {
  extraNote,
  findProvider,
  isManualQris,
  isReceived,
  type OpenSheet,
  type PayExtra,
  type PayRow,
  type PaySession,
  rowMethod,
} from '../checkout/pay-session.ts'
import type { Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { field } from '../ui/fields.ts'
import { html } from '../ui/html.ts'
import { ghost } from '../ui/kit.ts'
import { tag } from '../ui/states.ts'
import { proofTagChips, proofThumbsHTML, toggleTag } from './proof-markup.ts'

/** The proof taken with a payment: photos, a label and the shop's tags. */

const proofOf = extraNote('proof', () => ({ photos: [] as string[], label: '', tags: [] as string[] }))

/** The proof to send with a payment, if it has any. Leaves out tags that the shop has removed meanwhile. */
export function proofInput(row: PayRow, storeTags: readonly string[]): Pick<PaymentInput, 'proof'> {
  const { photos, label, tags: chosen } = proofOf(row)
  const tags = chosen.filter((name) => storeTags.includes(name))
  const hasProof = photos.length > 0 || tags.length > 0 || label.trim() !== ''
  return hasProof ? { proof: { photos, label: label.trim() || null, tags } } : {}
}

interface RowProofDeps {
  sheet: OpenSheet
  /** Stores the proof with money that was already received, since the cashier may leave the payment. */
  updateNotes(row: PayRow): void
  takePhoto(): Promise<string | null>
  showPhoto(photo: string, n: number): void
}

export function createRowProof(
  client: Pick<Client, 'state' | 'page' | 't'>,
  { sheet, updateNotes, takePhoto, showPhoto }: RowProofDeps,
): PayExtra & Screen {
  const { t, page } = client
  /** Both the order's settings and the current ones must require it. */
  const isRequired = (session: PaySession, row: PayRow): boolean =>
    proofRequiredOf(rowMethod(session, row)) && proofRequiredOf(findById(client.state.paymentMethods, row.methodId))

  const isByProvider = (session: PaySession, row: PayRow): boolean => {
    const method = rowMethod(session, row)
    return method !== undefined && findProvider(session.extras, method) !== undefined
  }

  /** Cash and provider payments take a proof only if their method requires one. */
  function takesProof(session: PaySession, row: PayRow): boolean {
    const method = rowMethod(session, row)
    const provesItself = method?.type === 'cash' || isByProvider(session, row)
    return isRequired(session, row) || (proofEligible(method) && !provesItself)
  }

  function missing(row: PayRow, session: PaySession): string | null {
    if (!(row.amount > 0) || proofOf(row).photos.length || !isRequired(session, row)) return null
    return t('proof.requiredBlock', { method: rowMethod(session, row)?.name ?? row.methodId })
  }

  type Proof = ReturnType<typeof proofOf>
  function updateProof(id: string | undefined, update: (proof: Proof) => Partial<Proof>): void {
    const row = sheet.row(id)
    if (!row) return
    Object.assign(proofOf(row), update(proofOf(row)))
    updateNotes(row)
    sheet.paint()
  }

  return {
    name: 'proof',
    rowFields(row, session) {
      if (!takesProof(session, row)) return html``
      const { id } = row
      const { photos, label, tags } = proofOf(row)
      const isNeeded = isRequired(session, row)
      const addPhoto =
        photos.length < PROOF_ROW_PHOTOS &&
        ghost(t('proof.photo'), 'pay-proof-photo', { id, icon: 'camera', small: !isNeeded || photos.length > 0 })
      const thumbs = proofThumbsHTML({
        photos,
        src: (photo) => photo,
        remove: 'pay-proof-remove',
        attrs: { 'data-id': id },
      })
      // Cards and QRIS have a reference number.
      const hasNumber = ['card', 'qris'].includes(rowMethod(session, row)?.type ?? '')
      const details =
        (photos.length > 0 || !hasNumber) &&
        html`${proofTagChips(storeProofTags(client.state, page.activeStore), tags, 'pay-proof-tag', { 'data-id': id })}${field(
          `proofLabel${id}`,
          t('proof.label'),
          label,
          'text',
          {
            help: t('proof.labelHint'),
            autocomplete: 'off',
            attrs: { maxlength: PROOF_LABEL_MAX, 'data-proof-label': id },
          },
        )}`
      return html`<div class="pay-proof wrap">${addPhoto}${isNeeded && !photos.length && tag(t('proof.required'), 'orange')}${thumbs}${details}</div>`
    },
    missing,
    blockedBy(session) {
      // Payments by code or terminal can't be photographed before they arrive.
      const isReceivedLater = (row: PayRow) => isManualQris(rowMethod(session, row)) || isByProvider(session, row)
      const row = session.rows.find((each) => missing(each, session) && (isReceived(each) || !isReceivedLater(each)))
      return row && missing(row, session)
    },
    paymentData: (row, session) =>
      takesProof(session, row) ? proofInput(row, storeProofTags(client.state, page.activeStore)) : {},
    actions: {
      'pay-proof-photo': async ({ dataset }) => {
        const row = sheet.row(dataset.id)
        const photo = row && (await takePhoto())
        // The sheet may have been closed meanwhile.
        if (!photo || !sheet.session()?.rows.includes(row)) return
        const proof = proofOf(row)
        if (proof.photos.length >= PROOF_ROW_PHOTOS) throw new Error(t('proof.photoMax'))
        if (!proof.photos.includes(photo)) proof.photos = [...proof.photos, photo]
        updateNotes(row)
        sheet.paint()
        // Others are still to pay: book this share now that its photo is there.
        const session = sheet.session()
        if (session && isReceived(row) && !isReadyToSubmit(session)) await sheet.bookShare(row)
      },
      'pay-proof-remove': ({ dataset: { id, at } }) =>
        updateProof(id, ({ photos }) => ({ photos: photos.filter((_, index) => index !== Number(at)) })),
      'pay-proof-tag': ({ dataset: { id, proofTag = '' } }) =>
        updateProof(id, ({ tags }) => ({ tags: toggleTag(tags, proofTag) })),
      // Also used under receipts.
      'proof-view'(button) {
        const photo = button.querySelector('img')
        if (photo) showPhoto(photo.src, Number(button.dataset.at) + 1)
      },
    },
    input: [
      {
        in: 'anywhere',
        on: '[data-proof-label]',
        run({ value, dataset }) {
          const row = sheet.row(dataset.proofLabel)
          if (row) proofOf(row).label = value
        },
      },
    ],
    change: [
      {
        in: 'anywhere',
        on: '[data-proof-label]',
        run({ dataset }) {
          const row = sheet.row(dataset.proofLabel)
          if (row) updateNotes(row)
        },
      },
    ],
  }
}
