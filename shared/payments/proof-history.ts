import { fail } from '../core/errors.ts'
import { cashPhotos } from '../core/photos.ts'
import { rowById, rowsWith } from '../core/row-index.ts'
import { allowKeys, assertEnum, assertId, assertInteger, assertString, type PlainObject } from '../core/validate.ts'
import { refundedSoFar } from '../receipts/refund-status.ts'
import type { SaleRow } from '../receipts/rows.ts'
import type { PaymentInput, PaymentRow } from '../sale/rows.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { type Settlement, settlementById } from '../value/ledger.ts'
import { PROOF_LABEL_MAX, proofRequiredOf, proofTags } from './proofs.ts'
import type { PaymentProofRow } from './rows.ts'

/** What proves a payment now: the proof that was taken with it, and what was added, removed or renamed since. */

export const PROOF_PHOTOS_ACTIVE_MAX = 6
export const PROOF_ACTIONS = ['add', 'remove', 'label'] as const
const MAX_PHOTO_REF = 200

/** The server keeps photos apart, and gives their place instead. */
const MEDIA = /^media:[0-9a-f]{64}$/

const PROOF_KEYS = ['id', 'saleId', 'payment', 'action', 'photos', 'photoRef', 'label', 'tags'] as const

export interface EffectiveProof {
  photos: string[]
  /** By which a removal names each of them. */
  refs: string[]
  label: string | null
  tags: string[]
  required: boolean
  /** It lacks the photo that it should have. */
  missing: boolean
}

/** What a proof is read of: a sale, or money received for what a customer owed. */
type ProvenReceipt = { id: string; payments?: readonly PaymentRow[] }

type ProofState = Pick<State, 'paymentProofs'>

const inOrder = (one: PaymentProofRow, other: PaymentProofRow): number => {
  const [a, b] = [`${one.at} ${one.id}`, `${other.at} ${other.id}`]
  return a < b ? -1 : Number(a > b)
}

const expectsProof = ({ proofRequired, type, amount }: PaymentRow): boolean =>
  proofRequired === true || (type === 'transfer' && amount > 0)

/** Nearly every payment of years. */
const withoutProof = (row: PaymentRow): EffectiveProof => ({
  photos: [],
  refs: [],
  label: null,
  tags: [],
  required: row.proofRequired === true,
  missing: expectsProof(row),
})

/** Tills that were offline may tell in any order: what counts is when they did it. */
function proofOfRow(row: PaymentRow, changes: readonly PaymentProofRow[]): EffectiveProof {
  if (!changes.length && !row.proof) return withoutProof(row)
  const removed = new Set(changes.flatMap(({ photoRef }) => photoRef ?? []))
  const attached = [
    ...(row.proof?.photos ?? []).map((photo, at) => ({ photo, ref: `sale:${at}` })),
    ...changes.flatMap(({ id, action, photos }) =>
      action === 'add' ? photos.map((photo, at) => ({ photo, ref: `${id}:${at}` })) : [],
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

export function paymentProofsOf(state: ProofState, sale: ProvenReceipt | undefined): EffectiveProof[] {
  const { payments = [] } = sale ?? {}
  const changes = rowsWith(state.paymentProofs, 'saleId', sale?.id ?? '').sort(inOrder)
  if (!changes.length) return payments.map((row) => proofOfRow(row, changes))
  return payments.map((row, index) =>
    proofOfRow(
      row,
      changes.filter(({ payment }) => payment === index),
    ),
  )
}

/** @public */
export const proofMissing = (state: ProofState, sale: ProvenReceipt, index: number): boolean =>
  paymentProofsOf(state, sale)[index]?.missing === true

/** @public */
export const saleProofMissing = (state: ProofState, sale: ProvenReceipt): boolean =>
  paymentProofsOf(state, sale).some(({ missing }) => missing)

/**
 * Which of the payments that a till is about to send lack the photo that their method asks for.
 * @public
 */
export function missingProofPhotos(
  { paymentMethods }: Pick<State, 'paymentMethods'>,
  payments: readonly Pick<PaymentInput, 'methodId' | 'proof'>[],
): number[] {
  return payments.flatMap(({ methodId, proof }, index) =>
    proofRequiredOf(rowById(paymentMethods, methodId)) && !proof?.photos?.length ? index : [],
  )
}

// ---------- a change ----------

function provenReceipt(state: State, value: unknown): SaleRow | Settlement {
  const saleId = assertId(value, 'data.saleId')
  const receipt = rowById(state.sales, saleId) ?? settlementById(state, saleId)
  if (!receipt) return fail('UNKNOWN_SALE', `data.saleId references unknown sale "${saleId}"`)
  if (receipt.type === 'REFUND' || ('archived' in receipt && receipt.archived)) {
    return fail('PROOF_INVALID', 'a proof is added to a sale or settlement receipt of this POS')
  }
  if (refundedSoFar(state, saleId).some((refund) => refund.void)) fail('SALE_VOIDED', 'this sale was voided')
  return receipt
}

const without = (data: PlainObject, ...keys: string[]): boolean => keys.every((key) => data[key] == null)

type Change = Pick<PaymentProofRow, 'photos' | 'label' | 'tags' | 'photoRef'>

/** A photo is named by its reference, by itself, or by the place where the server keeps it. */
function removal(data: PlainObject, { photos, refs }: EffectiveProof): Change {
  if (!without(data, 'photos', 'label', 'tags')) {
    fail('PROOF_INVALID', 'a remove names its photo (data.photoRef) and nothing else')
  }
  const named = assertString(data.photoRef, 'data.photoRef', { min: 1, max: MAX_PHOTO_REF })
  const isIt = (photo: string) => photo === named || photo === `media:${named}`
  const photoRef = refs.includes(named) ? named : refs[photos.findIndex(isIt)]
  if (!photoRef) return fail('PROOF_PHOTO_UNKNOWN', 'data.photoRef names no active photo of this payment')
  return { photos: [], label: null, tags: null, photoRef }
}

function addition(state: State, data: PlainObject, action: 'add' | 'label', storeId: string | null): Change {
  if (!without(data, 'photoRef')) fail('PROOF_INVALID', 'data.photoRef is for a remove')
  if (action === 'label' && !without(data, 'photos')) fail('PROOF_INVALID', 'a label row holds no photo')
  const photos = cashPhotos(data.photos)
  if (action === 'add' && !photos.length) fail('PHOTO_REQUIRED', 'data.photos: an add holds at least one photo')
  const label = data.label == null ? null : assertString(data.label, 'data.label', { max: PROOF_LABEL_MAX }).trim()
  const tags = data.tags == null ? null : proofTags(state, data.tags, storeId, 'data.tags')
  if (action === 'label' && label === null && tags === null) {
    fail('PROOF_INVALID', 'a label row changes the label, the tags or both')
  }
  return { photos, label, tags }
}

/** The answer to the first try was lost: by now the server may have put its photos in a place of their own. */
function isSame(known: PaymentProofRow, row: PaymentProofRow): boolean {
  const what = ({ saleId, payment, action, label, photoRef, tags, photos }: PaymentProofRow) =>
    JSON.stringify([saleId, payment, action, label, photoRef ?? null, tags, photos.length])
  return what(known) === what(row) && known.photos.every((photo, at) => photo === row.photos[at] || MEDIA.test(photo))
}

type ProofChange = Pick<PaymentProofRow, 'saleId' | 'payment' | 'action'> &
  Partial<Omit<PaymentProofRow, 'storeId' | 'at' | 'by'>>

/** `sale.paymentProof`: a photo added or taken away, or other words for it. */
export function paymentProofCommand(state: State, command: Command<ProofChange>): PaymentProofRow {
  const data = allowKeys(command.data, PROOF_KEYS, 'data')
  const id = assertId(data.id ?? command.id, 'data.id')
  const receipt = provenReceipt(state, data.saleId)
  const payment = assertInteger(data.payment, 'data.payment', { min: 0 })
  const proof = paymentProofsOf(state, receipt)[payment]
  if (!proof) {
    const count = receipt.payments.length
    return fail('PROOF_PAYMENT_UNKNOWN', `data.payment: this sale has ${count} payment row(s)`)
  }
  const action = assertEnum(data.action, PROOF_ACTIONS, 'data.action')
  const { storeId } = receipt
  const change = action === 'remove' ? removal(data, proof) : addition(state, data, action, storeId)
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
  const known = rowById(state.paymentProofs, id)
  if (known) return isSame(known, row) ? known : fail('PROOF_EXISTS', `data.id: proof "${id}" already exists`)
  const active = proof.photos.length
  if (action === 'add' && active + row.photos.length > PROOF_PHOTOS_ACTIVE_MAX) {
    const most = PROOF_PHOTOS_ACTIVE_MAX
    fail('PROOF_PHOTO_LIMIT', `a payment holds at most ${most} active photos (${active} already)`)
  }
  state.paymentProofs ??= []
  state.paymentProofs.push(row)
  return row
}
