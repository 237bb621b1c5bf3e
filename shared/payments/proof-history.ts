import { fail } from '../core/errors.ts'
import { cashPhotos } from '../core/photos.ts'
import { rowById, rowsWith } from '../core/row-index.ts'
import { allowKeys, assertEnum, assertId, assertInteger, assertString, type PlainObject } from '../core/validate.ts'
import { correctedSale } from '../receipts/records.ts'
import { refundedSoFar } from '../receipts/refund-status.ts'
import type { ReceiptRow, SaleRow } from '../receipts/rows.ts'
import type { PaymentInput, PaymentRow } from '../sale/rows.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { type Settlement, settlementById } from '../value/ledger.ts'
import { PROOF_LABEL_MAX, proofRequiredOf, proofTags } from './proofs.ts'
import type { PaymentProofRow } from './rows.ts'

/** The current proof of a payment: the one taken with it, and later additions, removals and labels. */

export const PROOF_PHOTOS_ACTIVE_MAX = 6
export const PROOF_ACTIONS = ['add', 'remove', 'label'] as const
const MAX_PHOTO_REF = 200

/** The server stores photos separately, and replaces them by a reference. */
const MEDIA = /^media:[0-9a-f]{64}$/

const PROOF_KEYS = ['id', 'saleId', 'payment', 'action', 'photos', 'photoRef', 'label', 'tags'] as const

export interface EffectiveProof {
  photos: string[]
  /** References of the photos, by which they can be removed. */
  refs: string[]
  label: string | null
  tags: string[]
  required: boolean
  /** The payment should have a photo, and has none. */
  missing: boolean
}

/** A sale or a settlement. */
type ProvenReceipt = { id: string; payments?: readonly PaymentRow[] }

type ProofState = Pick<State, 'paymentProofs'>

const compareByTime = (a: PaymentProofRow, b: PaymentProofRow): number => {
  const [keyA, keyB] = [`${a.at} ${a.id}`, `${b.at} ${b.id}`]
  return keyA < keyB ? -1 : Number(keyA > keyB)
}

const expectsProof = ({ proofRequired, type, amount }: PaymentRow): boolean =>
  proofRequired === true || (type === 'transfer' && amount > 0)

/** A fast path for nearly all payments. */
const emptyProof = (row: PaymentRow): EffectiveProof => ({
  photos: [],
  refs: [],
  label: null,
  tags: [],
  required: row.proofRequired === true,
  missing: expectsProof(row),
})

/** Expects `changes` in the order of their own time: offline tills may send them late. */
function effectiveProof(row: PaymentRow, changes: readonly PaymentProofRow[]): EffectiveProof {
  if (!changes.length && !row.proof) return emptyProof(row)
  const removed = new Set(changes.flatMap(({ photoRef }) => photoRef ?? []))
  const attached = [
    ...(row.proof?.photos ?? []).map((photo, index) => ({ photo, ref: `sale:${index}` })),
    ...changes.flatMap(({ id, action, photos }) =>
      action === 'add' ? photos.map((photo, index) => ({ photo, ref: `${id}:${index}` })) : [],
    ),
  ].filter(({ ref }) => !removed.has(ref))
  const label = changes.findLast((change) => change.label !== null)?.label ?? row.proof?.label
  const tags = changes.findLast((change) => change.tags !== null)?.tags ?? row.proof?.tags ?? []
  return {
    photos: attached.map(({ photo }) => photo),
    refs: attached.map(({ ref }) => ref),
    label: label || null,
    tags: [...tags],
    required: row.proofRequired === true,
    missing: expectsProof(row) && !attached.length,
  }
}

/** The current proof of each payment of a receipt, in the order of the payments. */
export function paymentProofsOf(state: ProofState, sale: ProvenReceipt | undefined): EffectiveProof[] {
  const { payments = [] } = sale ?? {}
  const changes = rowsWith(state.paymentProofs, 'saleId', sale?.id ?? '').sort(compareByTime)
  if (!changes.length) return payments.map((row) => effectiveProof(row, changes))
  return payments.map((row, index) =>
    effectiveProof(
      row,
      changes.filter(({ payment }) => payment === index),
    ),
  )
}

type CorrectionState = Pick<State, 'paymentCorrections'>

/** The payments of the last correction. Proofs stay with the payment in whose place they were taken. */
export function correctedPayments(state: CorrectionState, receipt: ReceiptRow | Settlement): PaymentRow[] {
  const own = receipt.payments ?? []
  const { payments } = receipt.type === 'SALE' ? correctedSale(state, receipt) : receipt
  if (!payments || payments === own) return own
  return payments.map((row, index) => ({ ...row, ...(own[index]?.proof && { proof: own[index].proof }) }))
}

/** All payments that may have a proof: if a correction left fewer, the others follow with an amount of 0. */
export function provenPayments(state: CorrectionState, receipt: ReceiptRow | Settlement): PaymentRow[] {
  const payments = correctedPayments(state, receipt)
  const replaced = (receipt.payments ?? []).slice(payments.length)
  return [...payments, ...replaced.map((row) => ({ ...row, amount: 0 }))]
}

/** @public */
export const proofMissing = (state: ProofState, sale: ProvenReceipt, index: number): boolean =>
  paymentProofsOf(state, sale)[index]?.missing === true

/** @public */
export const saleProofMissing = (state: ProofState, sale: ProvenReceipt): boolean =>
  paymentProofsOf(state, sale).some(({ missing }) => missing)

/** Indexes of the payments that lack the photo required by their method, before a till sends them. @public */
export function missingProofPhotos(
  { paymentMethods }: Pick<State, 'paymentMethods'>,
  payments: readonly Pick<PaymentInput, 'methodId' | 'proof'>[],
): number[] {
  return payments.flatMap(({ methodId, proof }, index) =>
    proofRequiredOf(rowById(paymentMethods, methodId)) && !proof?.photos?.length ? index : [],
  )
}

// ---------- a change ----------

function requireProvableReceipt(state: State, value: unknown): SaleRow | Settlement {
  const saleId = assertId(value, 'data.saleId')
  const receipt = rowById(state.sales, saleId) ?? settlementById(state, saleId)
  if (!receipt) return fail('UNKNOWN_SALE', `data.saleId references unknown sale "${saleId}"`)
  if (receipt.type === 'REFUND' || ('archived' in receipt && receipt.archived)) {
    return fail('PROOF_INVALID', 'a proof is added to a sale or settlement receipt of this POS')
  }
  if (refundedSoFar(state, saleId).some((refund) => refund.void)) fail('SALE_VOIDED', 'this sale was voided')
  return receipt
}

const hasNoneOf = (data: PlainObject, ...keys: string[]): boolean => keys.every((key) => data[key] == null)

type ChangedFields = Pick<PaymentProofRow, 'photos' | 'label' | 'tags' | 'photoRef'>

/** The photo may be named by its reference, by its content, or by its hash on the server. */
function parseRemoval(data: PlainObject, { photos, refs }: EffectiveProof): ChangedFields {
  if (!hasNoneOf(data, 'photos', 'label', 'tags')) {
    fail('PROOF_INVALID', 'a remove names its photo (data.photoRef) and nothing else')
  }
  const reference = assertString(data.photoRef, 'data.photoRef', { min: 1, max: MAX_PHOTO_REF })
  const isNamedPhoto = (photo: string) => photo === reference || photo === `media:${reference}`
  const photoRef = refs.includes(reference) ? reference : refs[photos.findIndex(isNamedPhoto)]
  if (!photoRef) return fail('PROOF_PHOTO_UNKNOWN', 'data.photoRef names no active photo of this payment')
  return { photos: [], label: null, tags: null, photoRef }
}

/** Parses new photos, or a change of the label and the tags alone. */
function parseAddition(
  state: State,
  data: PlainObject,
  action: 'add' | 'label',
  storeId: string | null,
): ChangedFields {
  if (!hasNoneOf(data, 'photoRef')) fail('PROOF_INVALID', 'data.photoRef is for a remove')
  if (action === 'label' && !hasNoneOf(data, 'photos')) fail('PROOF_INVALID', 'a label row holds no photo')
  const photos = cashPhotos(data.photos)
  if (action === 'add' && !photos.length) fail('PHOTO_REQUIRED', 'data.photos: an add holds at least one photo')
  const label = data.label == null ? null : assertString(data.label, 'data.label', { max: PROOF_LABEL_MAX }).trim()
  const tags = data.tags == null ? null : proofTags(state, data.tags, storeId, 'data.tags')
  if (action === 'label' && label === null && tags === null) {
    fail('PROOF_INVALID', 'a label row changes the label, the tags or both')
  }
  return { photos, label, tags }
}

/**
 * True if the command was sent again because its answer was lost. Meanwhile, the server may have replaced photos by
 * references.
 */
function isRetry(existing: PaymentProofRow, row: PaymentProofRow): boolean {
  const comparedFields = ({ saleId, payment, action, label, photoRef, tags, photos }: PaymentProofRow) =>
    JSON.stringify([saleId, payment, action, label, photoRef ?? null, tags, photos.length])
  return (
    comparedFields(existing) === comparedFields(row) &&
    existing.photos.every((photo, index) => photo === row.photos[index] || MEDIA.test(photo))
  )
}

type ProofChange = Pick<PaymentProofRow, 'saleId' | 'payment' | 'action'> &
  Partial<Omit<PaymentProofRow, 'storeId' | 'at' | 'by'>>

/** `sale.paymentProof`: adds or removes photos, or changes the label and tags. */
export function paymentProofCommand(state: State, command: Command<ProofChange>): PaymentProofRow {
  const data = allowKeys(command.data, PROOF_KEYS, 'data')
  const id = assertId(data.id ?? command.id, 'data.id')
  const receipt = requireProvableReceipt(state, data.saleId)
  const payment = assertInteger(data.payment, 'data.payment', { min: 0 })
  const payments = provenPayments(state, receipt)
  const proof = paymentProofsOf(state, { id: receipt.id, payments })[payment]
  if (!proof) return fail('PROOF_PAYMENT_UNKNOWN', `data.payment: this sale has ${payments.length} payment row(s)`)
  const action = assertEnum(data.action, PROOF_ACTIONS, 'data.action')
  const { storeId } = receipt
  const change = action === 'remove' ? parseRemoval(data, proof) : parseAddition(state, data, action, storeId)
  const row: PaymentProofRow = {
    id,
    saleId: receipt.id,
    ...(storeId && { storeId }),
    payment,
    action,
    ...change,
    at: command.at,
    by: command.actor,
  }
  const existing = rowById(state.paymentProofs, id)
  if (existing) return isRetry(existing, row) ? existing : fail('PROOF_EXISTS', `data.id: proof "${id}" already exists`)
  const active = proof.photos.length
  if (action === 'add' && active + row.photos.length > PROOF_PHOTOS_ACTIVE_MAX) {
    const limit = PROOF_PHOTOS_ACTIVE_MAX
    fail('PROOF_PHOTO_LIMIT', `a payment holds at most ${limit} active photos (${active} already)`)
  }
  state.paymentProofs ??= []
  state.paymentProofs.push(row)
  return row
}
