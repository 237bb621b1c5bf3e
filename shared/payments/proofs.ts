import { fail } from '../core/errors.ts'
import { cashPhotos } from '../core/photos.ts'
import {
  allowKeys,
  assertEach,
  assertId,
  assertISODate,
  assertString,
  assertUnique,
  findById,
  isPlainObject,
  optionalText,
} from '../core/validate.ts'
import type { PaymentInput, PaymentProof, PaymentRow } from '../sale/rows.ts'
import { paymentProvider } from '../schemas/hooks.ts'
import type { PaymentMethod } from '../schemas/payment-methods.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { ATTEMPT_ID, ATTEMPT_ID_TEXT } from './attempts.ts'

/** The evidence of a payment: photos, a label and the shop's own tags, frozen on the row it belongs to. */

export const PROOF_LABEL_MAX = 120
export const PROOF_TAGS_MAX = 10
export const PROOF_TAG_LENGTH_MAX = 40

/** An integrated method needs the attempt that took the money; a manual one has none. */
export function paymentProof(
  method: Pick<PaymentMethod, 'name' | 'provider'>,
  payment: Pick<PaymentInput, 'attemptId'>,
  path: string,
): { attemptId?: string; provider?: string } {
  const provider = paymentProvider(method)
  const given = payment.attemptId != null
  if (provider === 'manual') {
    if (given) fail('PAYMENT_ATTEMPT_UNEXPECTED', `${path}.attemptId: ${method.name} is not an integrated method`)
    return {}
  }
  if (!given) {
    fail(
      'PAYMENT_ATTEMPT_REQUIRED',
      `${path}: ${method.name} is an integrated method (${provider}); its payment needs a succeeded attempt (attemptId), never verified:true alone`,
    )
  }
  const attemptId = assertId(payment.attemptId, `${path}.attemptId`)
  if (!ATTEMPT_ID.test(attemptId)) {
    fail('INVALID_ID', `${path}.attemptId ${ATTEMPT_ID_TEXT}`)
  }
  return { attemptId, provider }
}

export function proofRequiredOf(method: Pick<PaymentMethod, 'proofPhoto'> | undefined): boolean {
  return method?.proofPhoto === 'required'
}

export function storeProofTags(state: Pick<State, 'stores'>, storeId: string | null): readonly string[] {
  return findById(state.stores, storeId || MAIN_STORE)?.proofTags ?? []
}

/** Tags as a command gives them: only those that the store of the receipt defines. */
export function proofTags(state: State, value: unknown, storeId: string | null, path: string): string[] {
  const known = storeProofTags(state, storeId)
  const tags = assertEach(value, path, { max: PROOF_TAGS_MAX }, (entry, at) => {
    const tag = assertString(entry, at, { min: 1, max: PROOF_TAG_LENGTH_MAX })
    if (!known.includes(tag)) fail('PROOF_TAG_UNKNOWN', `${at}: "${tag}" is not a proof tag of this store`)
    return tag
  })
  return assertUnique(tags, path, 'tag')
}

/** What a row keeps of its proof, with the demand for a photo that was in force when it was paid. */
export function settleProof(
  state: State,
  { proof: given }: { proof?: unknown },
  method: Pick<PaymentMethod, 'proofPhoto'>,
  path: string,
  { storeId, proofs = false }: { storeId: string | null; proofs?: boolean },
): { proof?: PaymentProof; proofRequired?: true } {
  const required = proofs && proofRequiredOf(method) ? { proofRequired: true as const } : {}
  if (given === undefined || given === null) return required
  const at = `${path}.proof`
  if (!proofs) fail('PROOF_INVALID', `${at}: a proof is taken with a sale or afterwards (sale.paymentProof)`)
  if (!isPlainObject(given)) fail('PROOF_INVALID', `${at} must be { photos?, label?, tags? }`)
  const data = allowKeys(given, ['photos', 'label', 'tags'], at)
  const photos = cashPhotos(data.photos, `${at}.photos`)
  const text = optionalText(data.label, `${at}.label`, { max: PROOF_LABEL_MAX })
  const label = text.trim() || null
  const tags = data.tags == null ? [] : proofTags(state, data.tags, storeId, `${at}.tags`)
  const kept = photos.length > 0 || label !== null || tags.length > 0
  return { ...(kept && { proof: { photos, label, tags } }), ...required }
}

/** The settled rows that lack the photo their method demands. */
export function proofGaps(rows: readonly PaymentRow[]): number[] {
  return [...rows.keys()].filter((index) => rows[index]?.proofRequired && !rows[index]?.proof?.photos?.length)
}

/** A till that was offline may not have known of the demand: its sale is kept and reads as missing its proof. */
export function assertSaleProofs(rows: readonly PaymentRow[], offlineAt: string | null): void {
  const [index] = proofGaps(rows)
  if (index === undefined || offlineAt !== null) return
  const row = rows[index]
  fail('PAYMENT_PROOF_REQUIRED', `data.payments[${index}]: ${row?.name || row?.methodId} needs a photo of its proof`)
}

export function parseOfflineAt(value: unknown, at: string): string | null {
  if (value === undefined || value === null) return null
  const offlineAt = assertISODate(value, 'data.offlineAt')
  if (Date.parse(offlineAt) > Date.parse(at)) {
    fail('PROOF_INVALID', 'data.offlineAt: the till went offline before this sale, never after it')
  }
  return offlineAt
}
