/*
 * Follows prepaid value through its life by way of commands: sold in a basket, used as payment,
 * refunded, voided, corrected and expired. The tests start from one studio state and pass it to
 * `run` with their commands, then read balances, uses or the last sale from the result. Several
 * outcomes are often run from the same intermediate state, so they don't build on each other.
 * Refused commands are matched by the error code in their text.
 */
import { describe, expect, it, test } from 'vitest'
import type { SaleRow } from '../receipts/rows.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { command, NOON, refusal, run } from '../testing/shop.ts'
import {
  balancePayment,
  GIFT,
  giftCardLine,
  OTHER_GIFT,
  passLine,
  refundLines,
  sell,
  studio,
} from '../testing/studio.ts'
import { accountBalance } from '../value/ledger.ts'
import { customerPrepaid, prepaidBalance, prepaidLots, unitsBalance } from '../value/lots.ts'

/**
 * Serves both as the expiry of a lot and as the time of a sale, to test the exact instant at which
 * value ends.
 */
const LATER = '2026-03-20T04:00:00.000Z'
const state = studio()
const lastSale = ({ sales }: State) => sales.at(-1) as SaleRow
/**
 * The defaults are the customer's own balance at noon. A gift card is read by passing `card` as
 * the account.
 */
const balance = (shopState: State, account = 'cust:sari', at = NOON) => prepaidBalance(shopState, account, at)
const uses = (shopState: State) => unitsBalance(shopState, 'cust:sari', NOON)
const card = `card:${GIFT}`

describe('prepaid value sold in a basket', () => {
  it('is no revenue, and becomes a balance with its bonus', () => {
    // The class at 50000 and the tea at 15000 are revenue. The balance at 90000 and the gift card
    // at 200000 are not, which gives 65000 and 290000.
    const sold = run(state, sell(['class', 'balance', giftCardLine(200_000), 'tea'], 355_000, { id: 's' }))
    expect(lastSale(sold)).toMatchObject({ total: 65_000, valueTotal: 290_000 })
    // The goods take the line numbers 1 and 2, and the value lines follow, whatever their place in
    // the basket. A lot is named by the sale and this number.
    expect(lastSale(sold).valueLines?.map(({ id, lotId }) => [id, lotId])).toEqual([
      [3, 's:3'],
      [4, 's:4'],
    ])
    // The balance cost 90000 and holds 100000, while a gift card holds just its price.
    expect([balance(sold), balance(sold, card)]).toEqual([100_000, 200_000])
    expect(prepaidLots(sold, { account: card })[0]?.expiresAt).toBe('2027-03-02T04:00:00.000Z')
  })

  // Each row breaks one rule. In the last, 60000 from the balance is more than the class costs, so
  // 10000 of it would have to pay for other prepaid value.
  test.each<[string, Command]>([
    ['CODE_TAKEN', sell([giftCardLine(50_000), giftCardLine(50_000)], 100_000)],
    ['VALUE_AMOUNT_OUT_OF_RANGE', sell([giftCardLine(5_000)], 5_000)],
    ['PREPAID_ACCOUNT_REQUIRED', sell(['balance'], 90_000, { customerId: null })],
    ['INVALID_CODE', sell([{ itemId: 'gift', price: 50_000 }], 50_000)],
    ['PRICE_LOCKED', sell([{ itemId: 'pass', price: 1 }], 1)],
    ['VALUE_ITEM_INVALID', sell([{ itemId: 'pass', quantity: 2 }], 190_000)],
    ['VALUE_PAYMENT_METHOD', sell(['class', 'yoga'], [balancePayment(60_000), { methodId: 'cash', amount: 70_000 }])],
  ])('is refused with %s', (code, record) => {
    // A balance is bought first, so that the last row has something to pay with and fails for its
    // own reason.
    expect(refusal(() => run(state, sell(['balance'], 90_000), record))).toContain(code)
  })

  it.each([
    [{ prepaid: { enabled: false } }, sell(['balance'], 90_000)],
    [{ giftcards: { enabled: false } }, sell([giftCardLine(50_000)], 50_000)],
  ])('is refused if settings switch it off: %o', (settings, record) => {
    const without = { ...state, settings: { ...state.settings, ...settings } }
    expect(refusal(() => run(without, record))).toContain('PREPAID_DISABLED')
  })

  it('is refunded at the price of its unused part', () => {
    // The second sale takes 50000 from the balance that the first one sold, so half of it is left.
    const sold = run(state, sell(['balance', 'class'], 140_000, { id: 's' }), sell(['class'], [balancePayment(50_000)]))
    // A void would have to undo the whole sale, but part of its balance is already spent.
    expect(
      refusal(() =>
        run(
          sold,
          refundLines(
            's',
            [
              [1, 1],
              [2, 1],
            ],
            { void: true },
          ),
        ),
      ),
    ).toContain('VOID_NOT_ALLOWED')
    const returned = run(sold, refundLines('s', [[2, 1]]))
    expect(lastSale(returned)).toMatchObject({
      total: 0,
      valueTotal: 45_000,
      payments: [{ methodId: 'cash', value: 45_000 }],
    })
    expect(balance(returned)).toBe(0)
    // The first refund emptied the lot, so a second finds nothing to give back.
    expect(refusal(() => run(returned, refundLines('s', [[2, 1]])))).toContain('PREPAID_ALREADY_USED')
  })

  it('can be voided together with goods that a balance paid', () => {
    const payments = [balancePayment(50_000), { methodId: 'cash', amount: 100_000 }]
    // The class is paid from the balance and the gift card in cash: 50000 and 100000 for a basket
    // of 150000.
    const sold = run(state, sell(['balance'], 90_000), sell(['class', giftCardLine(100_000)], payments, { id: 's' }))
    const voided = run(
      sold,
      refundLines(
        's',
        [
          [1, 1],
          [2, 1],
        ],
        { void: true },
      ),
    )
    // The void puts 50000 back on the balance and takes the new card's value away.
    expect([balance(voided), balance(voided, card)]).toEqual([100_000, 0])
    // Refunding the card alone gives back cash only. The balance that paid the class isn't
    // touched.
    const gift = run(sold, refundLines('s', [[2, 1]]))
    expect(lastSale(gift).payments).toMatchObject([{ methodId: 'cash', amount: 100_000 }])
  })
})

describe('a prepaid balance', () => {
  // Four teas at 15000 come to 60000, just what the two lots of the next test hold together.
  const pays = (...payments: object[]) => sell([{ itemId: 'tea', quantity: 4 }], payments, { id: 's' })
  // `more` is spread last, so a test can add fields or replace the defaults.
  const issue = (id: string, amount: number, more: object = {}) =>
    command('prepaid.issue', { id, customerId: 'sari', amount, payments: [{ methodId: 'cash', amount }], ...more })

  it('is used in the order of expiry, and a missing amount is charged to the customer', () => {
    // The lot that ends first is issued second, so using the lots in order of issue would give
    // another result.
    const held = run(state, issue('old', 50_000), issue('soon', 10_000, { expiresAt: LATER }))
    // The second payment starts from what the first one left: 10000 and 20000 are gone, and 30000
    // remains in the older lot.
    const sold = run(held, pays(balancePayment(30_000), balancePayment(30_000)))
    expect(lastSale(sold).payments).toMatchObject([
      {
        account: 'cust:sari',
        lots: [
          { lotId: 'soon', amount: 10_000 },
          { lotId: 'old', amount: 20_000 },
        ],
      },
      { lots: [{ lotId: 'old', amount: 30_000 }] },
    ])
    // Five teas cost 75000 and the lots hold 60000, so 15000 becomes a debt.
    const over = run(held, sell([{ itemId: 'tea', quantity: 5 }], [balancePayment(75_000)], { id: 's' }))
    expect(accountBalance(over, 'sari')).toBe(15_000)
    // The refund undoes both parts: 60000 returns to the lots, and the debt is cleared.
    const returned = run(over, refundLines('s', [[1, 5]]))
    expect([balance(returned), accountBalance(returned, 'sari')]).toEqual([60_000, 0])
    // The first had ended by the time of the sale.
    expect(
      lastSale(run(held, { ...pays(balancePayment(50_000), { methodId: 'cash', amount: 10_000 }), at: LATER }))
        .payments[0],
    ).toMatchObject({ lots: [{ lotId: 'old' }] })
  })

  it('pays only for eligible items, and not for items paid by punch card', () => {
    // The customer holds value, but none that may pay for tea.
    const held = run(state, sell(['yoga', 'pass'], 175_000))
    expect(refusal(() => run(held, pays(balancePayment(60_000))))).toContain('PREPAID_NOT_ELIGIBLE')
    // The punch card covers the class, so tea is all that is left for the balance to pay.
    expect(refusal(() => run(held, sell([passLine('class'), 'tea'], [balancePayment(15_000)])))).toContain(
      'PREPAID_NOT_ELIGIBLE',
    )
  })

  it('can be used only by its customer and members of the account', () => {
    const shared = run(state, issue('own', 60_000), command('account.update', { id: 'cust:sari', members: ['budi'] }))
    // The value belongs to one customer and the sale is made to another, who may use it as a
    // member of the account.
    const asBudi = { ...pays(balancePayment(60_000, { accountId: 'cust:sari' })) }
    const record = { ...asBudi, data: { ...asBudi.data, customerId: 'budi' } }
    expect(balance(run(shared, record))).toBe(0)
    // The same sale without the change of the account's members, so the membership is what makes
    // the difference.
    expect(refusal(() => run(run(state, issue('own', 60_000)), record))).toContain('PREPAID_ACCOUNT_DENIED')
  })
})

describe('a gift card', () => {
  const sold = run(state, sell([giftCardLine(40_000), giftCardLine(60_000, OTHER_GIFT)], 100_000))
  // Two classes at 50000, paid with 40000 from one card and 60000 from the other, so no class
  // matches a single payment.
  const byCards = sell(
    ['class', 'class'],
    [balancePayment(40_000, { code: GIFT }), balancePayment(60_000, { code: OTHER_GIFT })],
    { id: 's', customerId: null },
  )

  it('can’t pay more than its balance, or after it expired', () => {
    // The card holds 40000 and is asked for 50000. At the later date, its expiry is reported
    // instead of the shortage.
    const tooMuch = (at = NOON) => run(sold, sell(['class'], [balancePayment(50_000, { code: GIFT })], { at }))
    expect(refusal(tooMuch)).toContain('PREPAID_INSUFFICIENT: data.payments[0]: the card holds 40000 of 50000')
    expect(refusal(() => tooMuch('2028-01-01T00:00:00.000Z'))).toContain('PREPAID_EXPIRED')
    const paid = run(sold, byCards)
    // Looks for the code without its last character, so that a nearly complete copy anywhere in
    // the state is found as well.
    expect(JSON.stringify(paid)).not.toContain('0123456789ABCDE')
    expect(lastSale(paid).payments[0]).not.toHaveProperty('code')
  })

  it('gets back the amount that it paid, also by partial refunds', () => {
    // Each refund returns 50000, which is split between the cards. Together they must restore
    // 40000 and 60000 exactly, with nothing lost to rounding.
    const returned = run(sold, byCards, refundLines('s', [[1, 1]]), refundLines('s', [[2, 1]]))
    expect([balance(returned, card), balance(returned, `card:${OTHER_GIFT}`)]).toEqual([40_000, 60_000])
  })

  it('gets back its amount at a till that lacks the data of the card', () => {
    // Without the value receipts, the refund has to rely on what the sale recorded about its
    // payments.
    const till = { ...run(sold, byCards), valueReceipts: [] }
    // The card paid 40000 of 100000, so it gets 20000 of the 50000 for one class.
    expect(balance(run(till, refundLines('s', [[1, 1]])), card)).toBe(20_000)
  })

  it('can be issued for the refund of a sale without a customer', () => {
    const cash = run(state, sell(['class'], 50_000, { id: 's', customerId: null }))
    // With `issue`, the refund creates a card under this code. If the code already is a card, it
    // is refused, as the last check shows.
    const voucher = balancePayment(50_000, { code: GIFT, issue: true })
    const credited = run(cash, refundLines('s', [[1, 1]], { payments: [voucher] }))
    expect(balance(credited, card)).toBe(50_000)
    expect(refusal(() => run(sold, byCards, refundLines('s', [[1, 1]], { payments: [voucher] })))).toContain(
      'CODE_TAKEN',
    )
  })
})

describe('a punch card', () => {
  // Ten uses for 95000, so a use is worth 9500 in the tests below.
  const held = run(state, sell(['pass'], 95_000, { id: 'p' }))

  it('pays only for eligible items, and gets back its use if they are refunded', () => {
    const sold = run(held, sell([passLine('class'), 'tea'], 15_000, { id: 's' }))
    // The class costs 50000, but a use is worth 9500, so the other 40500 is recorded as a
    // discount. With the tea, the total is 24500.
    expect(lastSale(sold)).toMatchObject({
      total: 24_500,
      lines: [{ discountDetail: { name: 'Carnet', amount: 40_500 } }, {}],
      payments: [
        { amount: 9_500, redeem: 1, lots: [{ lotId: 'p:1', units: 1 }] },
        { methodId: 'cash', amount: 15_000 },
      ],
    })
    expect(uses(sold)).toBe(9)
    expect(refusal(() => run(held, sell([passLine('tea')], [])))).toContain('PREPAID_NOT_ELIGIBLE')
    // The tea gives money back, the class its use.
    const tea = run(sold, refundLines('s', [[2, 1]]))
    // The use stays spent, because the refunded tea was paid in cash.
    expect([lastSale(tea).payments, uses(tea)]).toMatchObject([[{ methodId: 'cash', amount: 15_000 }], 9])
    // Refunding the class after the tea brings back the tenth use.
    expect(uses(run(tea, refundLines('s', [[1, 1]])))).toBe(10)
  })

  it('needs enough uses for all lines, unless another till used them meanwhile', () => {
    // Nine of the ten uses are spent, which leaves one for a sale that needs two.
    const one = run(held, sell([passLine('class', { quantity: 9 })], []))
    const twice = (redeem: object) => sell([passLine('class'), passLine('class', { redeem })], [])
    expect(refusal(() => run(one, twice({})))).toContain('PREPAID_INSUFFICIENT')
    // Naming the lot makes the sale go through although it lacks a use. The missing one is charged
    // to the customer at 9500.
    const owed = run(one, twice({ lotId: 'p:1' }))
    expect([uses(owed), accountBalance(owed, 'sari')]).toEqual([0, 9_500])
    // A second card adds ten uses to the one left, and a line of two uses draws on both together:
    // 1 + 10 - 2 is 9.
    const more = run(one, sell(['pass'], 95_000))
    expect(uses(run(more, sell([passLine('class', { quantity: 2 })], [])))).toBe(9)
  })

  it('gets back one use for each refunded item', () => {
    // Both refunds start from the same sale with 6 uses left, so they give 8 and 10, and the
    // second doesn't follow the first.
    const sold = run(held, sell([passLine('class', { quantity: 4 })], [], { id: 's' }))
    expect([
      uses(sold),
      uses(run(sold, refundLines('s', [[1, 2]]))),
      uses(run(sold, refundLines('s', [[1, 4]]))),
    ]).toEqual([6, 8, 10])
  })

  it('pays the full price if prices include tax and service', () => {
    // At 9500 the class costs exactly what a use is worth, so no discount can hide a difference.
    const taxed = { ...held, items: held.items.map((row) => (row.id === 'class' ? { ...row, price: 9_500 } : row)) }
    const stores = held.stores.map((store) => ({ ...store, pricesInclude: 'all', serviceCharge: 5 }))
    const sold = run({ ...taxed, stores } as unknown as State, sell([passLine('class')], []))
    // A second payment would mean that tax or service was left to pay on top of the use.
    expect(lastSale(sold).payments).toHaveLength(1)
  })
})

test('a gift card whose sale was voided can be sold again', () => {
  const sold = run(state, sell([giftCardLine(200_000)], 200_000, { id: 's' }))
  const again = sell([giftCardLine(50_000)], 50_000, { id: 'again' })
  // An ordinary refund doesn't free the code. Only the void below does.
  for (const taken of [sold, run(sold, refundLines('s', [[1, 1]]))]) {
    expect(refusal(() => run(taken, again))).toContain('CODE_TAKEN')
  }
  const resold = run(sold, refundLines('s', [[1, 1]], { void: true }), again)
  expect(balance(resold, card)).toBe(50_000)
  // Weeks later, a till has only what is left of both sales.
  const cards = [0, 30_000].map((left) => `${GIFT.slice(1)} ${left} 0`)
  // Of the two entries for the same code, the refund must find the one of the second sale: 30000
  // is left of its 50000, and that is what goes back.
  const till = run({ ...resold, valueReceipts: [], history: { cards } }, refundLines('again', [[1, 1]]))
  expect(lastSale(till)).toMatchObject({ valueTotal: 30_000 })
})

test('prepaid value can’t be reduced below zero, and its rest is recorded when it expires', () => {
  const sold = run(state, sell(['pass', giftCardLine(50_000)], 145_000, { id: 's' }))
  // Each call starts from the same sale, so the corrections don't add up. `data` comes last and
  // can replace the lot or the reason.
  const adjust = (data: object, type = 'value.adjust') =>
    run(sold, command(type, { customerId: 'sari', lotId: 's:1', reason: 'Mistake', ...data }))
  // Three uses at 9500 are 28500. Uses and money are lowered together, so the value of a use stays
  // the same.
  expect(uses(adjust({ units: -3, amount: -28_500 }))).toBe(7)
  // The card has ten uses, so eleven would leave it below zero.
  expect(refusal(() => adjust({ units: -11 }))).toContain('PREPAID_INSUFFICIENT')
  // A correction has to change something: an amount of zero is refused like an empty one.
  expect(refusal(() => adjust({ amount: 0 }))).toContain('INVALID_PREPAID')
  expect(refusal(() => adjust({}))).toContain('INVALID_PREPAID')
  // The new expiry lies before noon, so the lot has ended. It no longer counts in the balance, but
  // holds its 95000 until expiry is recorded.
  const ended = adjust({ expiresAt: '2026-03-01T00:00:00.000Z' }, 'prepaid.adjust')
  expect(customerPrepaid(ended, 'sari', NOON)).toMatchObject({
    balance: 0,
    lots: [{ expired: true, remaining: 95_000 }],
  })
  const recorded = run(ended, command('prepaid.expire'))
  expect(recorded.valueReceipts?.at(-1)).toMatchObject({ lots: [{ lotId: 's:1', units: 10 }], amount: 95_000 })
  // The first run emptied the lot, so a second has nothing to record.
  expect(refusal(() => run(recorded, command('prepaid.expire')))).toContain('PREPAID_NOTHING_TO_EXPIRE')
  // The command is refused for any other actor.
  const night = command('value.expire', {}, { actor: 'server:value' })
  // With the class at 8000, each use worth 9500 leaves 1500 on the card. After ten uses, 15000 is
  // left that no use can spend, and it is recorded as residual.
  const cheaper = { ...sold, items: sold.items.map((row) => (row.id === 'class' ? { ...row, price: 8_000 } : row)) }
  const used = run(cheaper, sell([passLine('class', { quantity: 10 })], []), night)
  expect(used.valueReceipts?.at(-1)).toMatchObject({ lots: [{ amount: 15_000, units: 0, residual: true }] })
})

test('a batch of gift cards is charged to an account once, also if the command is sent twice', () => {
  const tab = { id: 'tab', name: 'Tab', type: 'account', active: true }
  const start = studio({ paymentMethods: [tab] as State['paymentMethods'] })
  const opened = run(start, command('account.open', { id: 'acme', kind: 'company', label: 'Acme' }))
  // The id is fixed, so two calls stand for the same command sent again.
  const batch = (codes: string[]) => command('prepaid.batch', { id: 'b', itemId: 'voucher', accountId: 'acme', codes })
  const issued = run(opened, batch([GIFT, OTHER_GIFT]))
  // Two vouchers at 50000 make one sale of 100000, charged to the company's account.
  expect(lastSale(issued)).toMatchObject({ valueTotal: 100_000, batch: { count: 2 }, payments: [{ value: 100_000 }] })
  expect(run(issued, batch([GIFT, OTHER_GIFT])).sales).toHaveLength(1)
  // The same id with other codes isn't a repeat, and is refused instead of being ignored.
  expect(refusal(() => run(issued, batch([GIFT])))).toContain('SALE_EXISTS')
  // The code alone is enough to redeem a voucher, so the sale needs no customer.
  const redeemed = run(issued, sell([{ ...passLine('class'), redeem: { code: GIFT } }], [], { customerId: null }))
  expect(lastSale(redeemed)).toMatchObject({ total: 50_000 })
  // The money for a returned voucher goes back to the account that was charged, not to cash.
  expect(lastSale(run(issued, refundLines('b', [[2, 1]]))).payments).toMatchObject([
    { type: 'account', accountId: 'acme' },
  ])
})
