/*
 * Runs sales, settlements, corrections and proof changes on a test shop, then checks the proofs
 * and review rows derived from the resulting state. Most tests start from `sold`, whose sale has a
 * bank transfer without proof at index 0 and a slip payment with two photos at index 1. Later
 * commands go on top of it, and the derived values are read from the state that `run` returns. As
 * `sold` is shared, the tests rely on `run` leaving its input unchanged.
 */
import { describe, expect, it } from 'vitest'
import type { SaleRow } from '../receipts/rows.ts'
import type { PaymentMethod } from '../schemas/payment-methods.ts'
import type { State } from '../state/model.ts'
import { command, refusal, run, shop } from '../testing/shop.ts'
import { missingProofPhotos, paymentProofsOf } from './proof-history.ts'
import { filterPaymentRows, paymentReviewRows, paymentTotalsByMethod, proofCells } from './review.ts'

/**
 * Each letter gives a different photo, so the expectations can tell which photos are left and in
 * what order.
 */
const photo = (letter: string) => `data:image/png;base64,${letter.repeat(40)}`
const state = shop({ stores: [{ id: 'main', name: 'Main', proofTags: ['BCA', 'Slip'] }] })
const methods = [
  { id: 'slip', name: 'Slip', type: 'card', active: true, proofPhoto: 'required' },
  { id: 'bank', name: 'Bank', type: 'transfer', active: true },
] as PaymentMethod[]
const sale = (id: string, payments: object[], options = {}) =>
  command('sale.complete', { id, number: `A1-${id}`, lines: [{ itemId: 'coffee', quantity: 2 }], payments, ...options })
/**
 * Both amounts add up to 50,000, and so do the corrections below, which replace the payments
 * without changing the total.
 */
const mixed = [
  { methodId: 'bank', amount: 20_000 },
  { methodId: 'slip', amount: 30_000, proof: { photos: [photo('A'), photo('B')], label: ' TRX 1 ', tags: ['BCA'] } },
]
const sold = run({ ...state, paymentMethods: [...state.paymentMethods, ...methods] }, sale('1', mixed))

/**
 * Aims at the slip payment unless `fields` names another `payment` or `saleId`, because they are
 * spread later. An `id` is needed only where a test sends the same proof twice.
 */
const proof = (action: string, fields: object, id?: string) =>
  command('sale.paymentProof', { saleId: '1', payment: 1, action, ...fields, ...(id && { id }) })
const proofs = (shopState: State) => paymentProofsOf(shopState, shopState.sales[0] as SaleRow)

describe('the proof of a payment', () => {
  it('includes photos that were added later, and excludes removed ones', () => {
    // Removing `sale:0` leaves the second photo as `sale:1`, since references keep their original
    // index. The repeated add has the same id and content, so it returns the existing row: four
    // commands leave three rows. An empty label is still a change, unlike null, so it overrides
    // `TRX 1` and is then read as null.
    const changed = run(
      sold,
      proof('remove', { photoRef: 'sale:0' }),
      proof('add', { photos: [photo('C')] }, 'c'),
      // Its answer was lost.
      proof('add', { photos: [photo('C')] }, 'c'),
      proof('label', { label: '', tags: ['Slip'] }),
    )
    expect(changed.paymentProofs).toHaveLength(3)
    // The bank payment requires no photo but is still `missing` one, because a transfer above 0 is
    // expected to have proof.
    expect(proofs(changed)).toEqual([
      { photos: [], refs: [], label: null, tags: [], required: false, missing: true },
      {
        photos: [photo('B'), photo('C')],
        refs: ['sale:1', 'c:0'],
        label: null,
        tags: ['Slip'],
        required: true,
        missing: false,
      },
    ])
    expect(proofCells(changed, changed.sales[0] as SaleRow)).toEqual(['Bank 0 + Slip 2', '', 'Slip Slip'])
  })

  // Payments and photos count from 0: payment 2 is one past the last of two rows, and `sale:2` one
  // past the last of two photos. An add may not carry `photoRef` even if its photo is valid, and a
  // label change must hold a label or tags.
  it.each([
    ['add', { photos: [] }, 'PHOTO_REQUIRED'],
    ['add', { photos: [photo('A')], photoRef: 'x' }, 'PROOF_INVALID'],
    [
      'add',
      { photos: [photo('A')], payment: 2 },
      'PROOF_PAYMENT_UNKNOWN: data.payment: this sale has 2 payment row(s)',
    ],
    ['remove', { photoRef: 'sale:2' }, 'PROOF_PHOTO_UNKNOWN'],
    ['label', {}, 'PROOF_INVALID'],
    ['label', { tags: ['Other'] }, 'PROOF_TAG_UNKNOWN'],
  ])('refuses to %s %o', (action, more, code) => {
    expect(refusal(() => run(sold, proof(action, more)))).toContain(code)
  })

  it('has a limit of photos, and can’t change after the sale is voided', () => {
    const three = ['C', 'D', 'E'].map(photo)
    // The sale's two photos and these three make five, so two more would exceed the limit of six.
    const full = run(sold, proof('add', { photos: three }, 'three'))
    expect(refusal(() => run(full, proof('add', { photos: ['F', 'G'].map(photo) })))).toContain('PROOF_PHOTO_LIMIT')
    // One more photo would fit, but the id is taken by a row with three photos. That is no retry,
    // and the id is checked before the limit.
    expect(refusal(() => run(full, proof('add', { photos: [photo('F')] }, 'three')))).toContain('PROOF_EXISTS')
    const lines = [{ lineId: 1, quantity: 2 }]
    const voided = run(sold, command('sale.refund', { saleId: '1', void: true, lines, reason: 'Wrong' }))
    expect(refusal(() => run(voided, proof('add', { photos: three })))).toContain('SALE_VOIDED')
    expect(paymentTotalsByMethod(paymentReviewRows(voided))).toEqual([])
  })

  it('is requested before the sale if the payment method requires a photo', () => {
    // Only the method's own requirement counts here, so the bank transfer at index 1 isn't listed,
    // although its stored row would count as missing a photo.
    expect(missingProofPhotos(sold, [{ methodId: 'slip' }, { methodId: 'bank' }])).toEqual([0])
  })
})

describe('the review of payments', () => {
  it('finds the transfer of a company by its name', () => {
    // Starts from `state` rather than `sold`, so that the settlement is the only payment to find.
    const paid = run(
      state,
      command('account.open', { id: 'maju', kind: 'company', label: 'CV Maju' }),
      command('account.post', { accountId: 'maju', amount: 500, reference: 'x' }),
      command('account.settle', { accountId: 'maju', amount: 500, payments: [{ methodId: 'transfer', amount: 500 }] }),
    )
    const found = (shopState: State) =>
      filterPaymentRows(paymentReviewRows(shopState), { missingTransfers: true, query: 'maju' })
    expect(found(paid)).toMatchObject([{ payer: 'CV Maju', amount: 500 }])
    // A third-party server would refuse its photo.
    expect(found({ ...paid, thirdParty: true })).toEqual([])
  })

  const cash = (id: string, at: string) => ({ ...sale(id, [{ methodId: 'cash', amount: 50_000 }]), at })
  // 23:30 UTC on 2 March already counts as 3 March in this shop, which is why `from: '2026-03-03'`
  // finds this sale.
  const rows = paymentReviewRows(run(sold, cash('2', '2026-03-02T23:30:00.000Z')), { storeId: 'main' })
  const keys = (filter: object) => filterPaymentRows(rows, filter).map(({ key }) => key)

  // A key joins the receipt's id and the payment's index. The latest sale comes first, and within
  // a sale the last payment.
  it.each([
    [{}, ['2:0', '1:1', '1:0']],
    [{ missingTransfers: true }, ['1:0']],
    [{ tag: 'BCA' }, ['1:1']],
    [{ query: ' trx' }, ['1:1']],
    [{ from: '2026-03-03' }, ['2:0']],
    [{ to: '2026-03-02', methodId: 'bank' }, ['1:0']],
  ])('filters payments by %o', (filter, found) => expect(keys(filter)).toEqual(found))

  it('shows corrected payments with the proof of the original ones', () => {
    // Proof stays with the position, not the method: the bank payment now at index 1 takes over
    // the slip's two photos, and the cash at index 0 inherits none.
    const repaid = run(
      sold,
      command('sale.repay', {
        saleId: '1',
        payments: [
          { methodId: 'cash', amount: 20_000 },
          { methodId: 'bank', amount: 30_000 },
        ],
        reason: 'Wrong',
      }),
    )
    const found = paymentReviewRows(repaid).map(({ name, amount, photos }) => [name, amount, photos])
    expect(found).toEqual([
      ['Bank', 30_000, 2],
      ['Cash', 20_000, 0],
    ])
  })

  it('reports a missing photo for a transfer that a correction added', () => {
    const payments = [
      { methodId: 'cash', amount: 20_000 },
      { methodId: 'bank', amount: 30_000 },
    ]
    const split = command('sale.repay', { saleId: '2', payments, reason: 'Wrong' })
    const corrected = run(sold, sale('2', [{ methodId: 'cash', amount: 50_000 }]), split)
    // The default index 1 is the added bank transfer of sale 2, so only `1:0` remains without a
    // photo afterwards.
    const photographed = run(corrected, proof('add', { saleId: '2', photos: [photo('C')] }))
    const missing = (shopState: State) =>
      filterPaymentRows(paymentReviewRows(shopState), { missingTransfers: true }).map(({ key }) => key)
    expect([missing(corrected), missing(photographed)]).toEqual([['2:1', '1:0'], ['1:0']])
  })

  it('keeps the photos of a payment that a correction removed', () => {
    // One payment replaces two, so the slip at index 1 follows with an amount of 0 and its photos
    // stay visible.
    const payments = [{ methodId: 'cash', amount: 50_000 }]
    const repaid = run(sold, command('sale.repay', { saleId: '1', payments, reason: 'Wrong' }))
    expect(proofCells(repaid, repaid.sales[0] as SaleRow)[0]).toBe('Cash 0 + Slip 2')
  })

  it('adds up the payments of each method', () => {
    expect(paymentTotalsByMethod(rows).map(({ name, count, total }) => [name, count, total])).toEqual([
      ['Cash', 1, 50_000],
      ['Slip', 1, 30_000],
      ['Bank', 1, 20_000],
    ])
  })
})

it('the review of payments counts a settlement without its reversed part', () => {
  const room = { methodId: 'room', amount: 50_000, accountId: 'villa' }
  const settle = (id: string, payments: object[], amount: number) =>
    command('account.settle', { id, accountId: 'villa', amount, payments })
  // The room takes 50,000, which the settlements of 12,000 and 38,000 pay off. The first is
  // reversed completely. The 20,000 taken back from the second comes out of its cash, 30,000 −
  // 20,000 = 10,000, and leaves the bank's 8,000 alone.
  const owing = run(
    { ...sold, paymentMethods: [...sold.paymentMethods, { id: 'room', name: 'Room', type: 'account', active: true }] },
    command('account.open', { id: 'villa', kind: 'folio', label: 'Villa' }),
    sale('2', [room]),
    settle('never', [{ methodId: 'bank', amount: 12_000 }], 12_000),
    settle(
      'half',
      [
        { methodId: 'bank', amount: 8_000 },
        { methodId: 'cash', amount: 30_000 },
      ],
      38_000,
    ),
    command('account.unsettle', { saleId: 'never', reason: 'Never came' }),
    command('account.unsettle', { saleId: 'half', amount: 20_000, reason: 'Typed too high' }),
  )
  const rows = paymentReviewRows(owing).filter(({ payer }) => payer)
  expect(rows.map(({ key, amount, status }) => [key, amount, status]).sort()).toEqual([
    ['half:0', 8_000, 'ok'],
    ['half:1', 10_000, 'ok'],
    ['never:0', 12_000, 'voided'],
  ])
  // The voided 12,000 is listed above but not added up, so the bank's total is 8,000 rather than
  // 20,000.
  expect(paymentTotalsByMethod(rows).map(({ total }) => total)).toEqual([10_000, 8_000])
})
