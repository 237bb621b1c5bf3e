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

/** The proof of a payment: photos, a label and the shop's own tags, stored with the payment. */

export const PROOF_LABEL_MAX = 120
export const PROOF_TAGS_MAX = 10
export const PROOF_TAG_LENGTH_MAX = 40

/**
 * The provider's proof of a payment: the attempt that took the money, as it is stored with the payment. Integrated
 * methods need one, and manual ones mustn't have any.
 */
export function paymentProof(
  method: Pick<PaymentMethod, 'name' | 'provider'>,
  payment: Pick<PaymentInput, 'attemptId'>,
  path: string,
): { attemptId?: string; provider?: string } {
  const provider = paymentProvider(method)
  const hasAttempt = payment.attemptId != null
  if (provider === 'manual') {
    if (hasAttempt) fail('PAYMENT_ATTEMPT_UNEXPECTED', `${path}.attemptId: ${method.name} is not an integrated method`)
    return {}
  }
  if (!hasAttempt) {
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

/** Accepts only tags that the receipt's store defines. */
export function proofTags(state: State, value: unknown, storeId: string | null, path: string): string[] {
  const storeTags = storeProofTags(state, storeId)
  const tags = assertEach(value, path, { max: PROOF_TAGS_MAX }, (entry, entryPath) => {
    const tag = assertString(entry, entryPath, { min: 1, max: PROOF_TAG_LENGTH_MAX })
    if (!storeTags.includes(tag)) fail('PROOF_TAG_UNKNOWN', `${entryPath}: "${tag}" is not a proof tag of this store`)
    return tag
  })
  return assertUnique(tags, path, 'tag')
}

/** The proof to store with a payment. `proofRequired` records that a photo was required at that time. */
export function settleProof(
  state: State,
  { proof: input }: { proof?: unknown },
  method: Pick<PaymentMethod, 'proofPhoto'>,
  path: string,
  { storeId, proofs = false }: { storeId: string | null; proofs?: boolean },
): { proof?: PaymentProof; proofRequired?: true } {
  const required = proofs && proofRequiredOf(method) ? { proofRequired: true as const } : {}
  if (input === undefined || input === null) return required
  const proofPath = `${path}.proof`
  if (!proofs) fail('PROOF_INVALID', `${proofPath}: a proof is taken with a sale or afterwards (sale.paymentProof)`)
  if (!isPlainObject(input)) fail('PROOF_INVALID', `${proofPath} must be { photos?, label?, tags? }`)
  const data = allowKeys(input, ['photos', 'label', 'tags'], proofPath)
  const photos = cashPhotos(data.photos, `${proofPath}.photos`)
  const text = optionalText(data.label, `${proofPath}.label`, { max: PROOF_LABEL_MAX })
  const label = text.trim() || null
  const tags = data.tags == null ? [] : proofTags(state, data.tags, storeId, `${proofPath}.tags`)
  const hasContent = photos.length > 0 || label !== null || tags.length > 0
  return { ...(hasContent && { proof: { photos, label, tags } }), ...required }
}

/** Indexes of payments that lack a required photo. */
export function proofGaps(rows: readonly PaymentRow[]): number[] {
  return [...rows.keys()].filter((index) => rows[index]?.proofRequired && !rows[index]?.proof?.photos?.length)
}

/** Sales of offline tills, which may not have known that a photo is required, are accepted and listed as lacking it. */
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
