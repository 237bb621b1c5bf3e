/*
 * Checks how a proof is normalised or refused before it is stored with a payment, and when a
 * payment must name its provider's attempt. The cases call `settleProof` and `paymentProof`
 * directly, without completing a sale.
 */
import { expect, it } from 'vitest'
import { refusal, shop } from '../testing/shop.ts'
import { paymentProof, settleProof } from './proofs.ts'

const state = shop({ stores: [{ id: 'main', name: 'Main', proofTags: ['BCA'] }] })
const photo = `data:image/png;base64,${'A'.repeat(40)}`

/**
 * The empty method requires no photo, so `proofRequired` never appears in the results.
 */
const freeze = (proof: unknown, proofs = true) =>
  settleProof(state, { proof: proof as object }, {}, 'data.payments[0]', { storeId: 'main', proofs })

it.each([
  [
    { label: '  TRX 9 ', tags: ['BCA'], photos: [photo] },
    { proof: { photos: [photo], label: 'TRX 9', tags: ['BCA'] } },
  ],
  [{ label: ' ', tags: [], photos: [] }, {}],
  [null, {}],
])('a proof of payment is stored without empty fields: %o', (proof, kept) => {
  // Comparing the JSON also checks the order of the keys, which `toEqual` would ignore.
  expect(JSON.stringify(freeze(proof))).toBe(JSON.stringify(kept))
})

// Tags are matched by exact case, so `bca` isn't the store's `BCA`.
it.each([
  [{ tags: ['bca'] }, 'PROOF_TAG_UNKNOWN: data.payments[0].proof.tags[0]: "bca" is not a proof tag of this store'],
  [{ photos: ['https://example.com/photo-of-a-transfer-slip.png'] }, 'INVALID_PHOTO'],
  [
    { photos: [photo, photo] },
    `DUPLICATE: data.payments[0].proof.photos contains duplicate photo "${photo.slice(0, 80)}…"`,
  ],
  ['photo', 'PROOF_INVALID'],
])('an invalid proof of payment is refused: %o', (proof, message) => {
  expect(refusal(() => freeze(proof))).toContain(message)
})

it('a payment through a provider needs its payment attempt', () => {
  const method = { name: 'QRIS', provider: 'psp.doku' }
  expect(paymentProof(method, { attemptId: 'attempt-1' }, 'p')).toEqual({
    attemptId: 'attempt-1',
    provider: 'psp.doku',
  })
  // A null attempt counts as none: the integrated method refuses it, and the manual one stores
  // nothing.
  const none = { attemptId: null } as object
  expect(refusal(() => paymentProof(method, none, 'p'))).toContain('PAYMENT_ATTEMPT_REQUIRED')
  expect(paymentProof({ name: 'Cash' }, none, 'p')).toEqual({})
  expect(refusal(() => paymentProof(method, { attemptId: 'short' }, 'p'))).toContain('INVALID_ID')
})
