/*
 * Runs `sale.complete` against small shops and checks the stored receipt, its effects on customer,
 * stock and ticket, and the reasons for a refusal. Much of it concerns shares: payments taken on a
 * ticket before the sale is completed, perhaps by another till. `expectedPaid` tells how much of
 * them the completing till knew, which decides whether a surplus is handed back, recorded as owed
 * or refused. The cases build on a coffee of 25,000 and on a command sent by `till-1` at `NOON`,
 * unless they set something else.
 */
import { describe, expect, it } from 'vitest'
import type { SaleRow } from '../receipts/rows.ts'
import type { State } from '../state/model.ts'
import { command, item, NOON, openShift, refusal, run, shop } from '../testing/shop.ts'
import type { TicketPart } from '../tickets/rows.ts'

const coffee = (quantity = 1) => ({ itemId: 'coffee', quantity })
const cash = (amount: number) => [{ methodId: 'cash', amount }]
/**
 * `data` can replace the single coffee, while `more` is passed on beside the data of the command.
 */
const sell = (data: object, more = {}) => command('sale.complete', { lines: [coffee()], ...data }, more)
const lastSale = (state: State) => state.sales.at(-1) as SaleRow

const shift = openShift('morning')

/**
 * A share paid earlier on ticket `t1`, by default in another shift and on another till than the
 * sale that completes it. `more` comes last and can replace any of this.
 */
function part(id: string, amount: number, more: Partial<TicketPart> = {}): TicketPart {
  const method = { methodId: 'cash', name: 'Cash', type: 'cash' }
  const trail = { shiftId: 'early', staffId: 'ana', actor: 'ana', deviceId: 'till-2', at: '2026-03-02T03:00:00.000Z' }
  return { id, kind: 'payment', ticketId: 't1', storeId: 'main', ...method, amount, ...trail, ...more }
}

describe('completing a sale', () => {
  it('stores the receipt and updates customer and stock, with the same result on each replay', () => {
    const bean = item('bean', 100, { trackStock: true, stockByStore: { main: 10 } })
    // One coffee at 12,350 and two beans at 100 make 12,550. Cash is rounded to 12,600, so the
    // receipt has a rounding of 50 and change of 20,000 - 12,600 = 7,400.
    const start = shop({
      shifts: [shift],
      items: [item('coffee', 12_350), bean],
      stores: [{ id: 'main', name: 'Main', cashRounding: 100 }],
      customers: [{ id: 'budi', name: 'Budi', points: 10 }],
    })
    const record = sell({
      id: 's1',
      number: 'A-1',
      lines: [coffee(), { itemId: 'bean', quantity: 2 }],
      customerId: 'budi',
      ticketId: null,
      payments: cash(20_000),
    })
    const after = run(start, record)
    const sale = lastSale(after)
    // Comparing the text and not the objects also covers the order of the members, which `toEqual`
    // would ignore.
    expect(JSON.stringify(run(start, record).sales)).toBe(JSON.stringify(after.sales))
    expect(Object.keys(sale).join()).toMatch(/^id,type,number,storeId,storeName,customerId,customerName,lines,/)
    // The pattern ends at the closing brace, so a member added after `at` fails the test.
    expect(JSON.stringify(sale)).toMatch(
      new RegExp(
        '"payments":\\[{"methodId":"cash","name":"Cash","type":"cash","amount":12550,"tendered":20000,"rounding":50}],' +
          '"paid":12550,"tendered":20000,"change":7400,"rounding":50,"shiftId":"morning","staffId":"ana",' +
          '"actor":"owner","deviceId":"till-1","at":"2026-03-02T04:00:00.000Z"}$',
      ),
    )
    // The customer's total grows by the price of 12,550, without the rounding of the cash.
    expect(after.customers[0]).toMatchObject({ visits: 1, totalSpent: 12_550, lastVisitAt: NOON })
    expect(after.stockMovements).toMatchObject([{ itemId: 'bean', before: 10, after: 8, refId: 's1', refType: 'sale' }])
  })

  it('lists earlier payments of the ticket first, and closes the ticket', () => {
    // `r2` returns all of `p2`, so neither appears on the receipt and 5,000 remains paid.
    const ticketPayments = [
      part('p1', 5_000, { tendered: 50_000, payer: 'Ana' }),
      part('p2', 9_000),
      {
        ...part('r2', 9_000),
        kind: 'refund' as const,
        refundOf: 'p2',
        reason: 'changed their mind',
      },
    ]
    const start = shop({ tickets: [{ id: 't1', lines: [coffee()], storeId: 'main' }], ticketPayments })
    const after = run(start, sell({ ticketId: 't1', payments: cash(20_000) }))
    const sale = lastSale(after)
    expect(after.tickets).toEqual([])
    // The tendered amounts are added up: 50,000 + 20,000 = 70,000. The change is still 0, because
    // the one for the earlier share is not part of this payment.
    expect(sale).toMatchObject({ paid: 25_000, tendered: 70_000, change: 0 })
    expect(JSON.stringify(sale.payments[0])).toBe(
      '{"methodId":"cash","name":"Cash","type":"cash","amount":5000,"tendered":50000,"part":{"label":"Ana"},' +
        '"ticketPaymentId":"p1","shiftId":"early","deviceId":"till-2","at":"2026-03-02T03:00:00.000Z"}',
    )
  })

  it('counts payments of a table that was merged into the ticket', () => {
    const lines = [coffee(2)]
    // `t2` was joined to the ticket and `t3` was not. Two coffees cost 50,000, so 5,000 + 9,000
    // leaves 36,000 to pay, and the 1 of `p3` must not count.
    const ticketPayments = [part('p1', 5_000), part('p2', 9_000, { ticketId: 't2' }), part('p3', 1, { ticketId: 't3' })]
    const start = shop({ tickets: [{ id: 't1', lines, storeId: 'main', joined: ['t2'] }], ticketPayments })
    const { payments } = lastSale(run(start, sell({ ticketId: 't1', lines, payments: cash(36_000) })))
    expect(payments.map((row) => [row.ticketPaymentId, row.amount])).toEqual([
      ['p1', 5_000],
      ['p2', 9_000],
      [undefined, 36_000],
    ])
  })

  // A confirmed payment has already arrived in full, so the earlier share has to give way and not
  // this amount.
  const seen = (amount: number) => [{ methodId: 'qris', amount, verified: true }]
  // After the data, each case lists the payments on the receipt, the cash moved in the shift that
  // completes the sale, and the amount owed. The bill is 25,000 with an earlier card share of
  // 10,000. In the last case 18,000 + 10,000 is 3,000 too much, so 7,000 of the card share stays.
  it.each<[string, object, Array<[string, number]>, number[], number?]>([
    ['all of it is returned in cash', { payments: seen(25_000), expectedPaid: 10_000 }, [['qris', 25_000]], [-10_000]],
    [
      'it is owed to the guest if the till didn’t know it',
      { payments: seen(25_000), expectedPaid: 0 },
      [['qris', 25_000]],
      [],
      10_000,
    ],
    [
      'only the surplus is returned in cash',
      { payments: seen(18_000), expectedPaid: 10_000 },
      [
        ['card', 7_000],
        ['qris', 18_000],
      ],
      [-3_000],
    ],
  ])('settles an earlier share if a confirmed payment exceeds the rest: %s', (_name, data, paid, moved, owed) => {
    const ticketPayments = [part('p1', 10_000, { methodId: 'card', name: 'Card', type: 'card' })]
    const start = shop({ tickets: [{ id: 't1', lines: [coffee()], storeId: 'main' }], ticketPayments, shifts: [shift] })
    const after = run(start, sell({ ticketId: 't1', shiftId: 'morning', ...data }))
    expect(lastSale(after).payments.map((row) => [row.methodId, row.amount])).toEqual(paid)
    // Filters by shift and type, which leaves out the card share itself and keeps just the cash
    // handed out now.
    const here = after.ticketPayments?.filter(({ shiftId, type }) => shiftId === 'morning' && type === 'cash')
    expect(here?.map(({ kind, amount }) => (kind === 'refund' ? -amount : amount))).toEqual(moved)
    // `sharesBack` on the receipt must equal the cash that left the drawer, so the two cancel out.
    expect(moved.reduce((all, amount) => all + amount, lastSale(after).sharesBack ?? 0)).toBe(0)
    // The cashier who hands it out records it.
    expect(lastSale(after).sharesOwed?.[0]?.amount).toBe(owed)
    // Without `expectedPaid`, the till may not have known the shares: no drawer counts cash as handed out.
    expect(refusal(() => run(start, sell({ ticketId: 't1', payments: seen(25_000) })))).toContain('OVERPAYMENT')
    // Cash isn't a confirmed payment, so a till that didn't know the share is refused and nothing
    // is recorded as owed.
    const inCash = { ticketId: 't1', payments: cash(25_000), expectedPaid: 0 }
    expect(refusal(() => run(start, sell(inCash)))).toContain('TICKET_REVISION_CONFLICT')
    // An offline till couldn't know the other shares, and its guests have left: each is owed their own. It knew those
    // that it took itself.
    const theirs = { methodId: 'qris', name: 'QRIS', type: 'qris', deviceId: 'till-2' }
    // `p3` was taken by `till-1`, which also completes the sale, so it knew this share. The other
    // three came from `till-2`. `p4` is owed as 2,968 + 32 = 3,000, the amount with its rounding.
    const all = [
      { ...ticketPayments[0], deviceId: 'till-2' },
      part('p2', 8_000, theirs),
      part('p3', 4_000, { deviceId: 'till-1' }),
      part('p4', 2_968, { deviceId: 'till-2', rounding: 32 }),
    ]
    // The 4,000 that the till knew and the new 21,000 cover the bill, so the other shares are owed
    // in full.
    const late = { ...inCash, payments: cash(21_000), expectedPaid: 4_000, offlineAt: NOON }
    expect(lastSale(run({ ...start, ticketPayments: all as never }, sell(late))).sharesOwed).toEqual([
      { shareId: 'p4', amount: 3_000, methodId: 'cash' },
      { shareId: 'p2', amount: 8_000, methodId: 'qris' },
      { shareId: 'p1', amount: 10_000, methodId: 'card' },
    ])
  })

  it('is refused if its till counted on a share that the shop doesn’t have', () => {
    const ticketPayments = [part('p1', 42_000)]
    const start = shop({ tickets: [{ id: 't1', lines: [coffee()], storeId: 'main' }], ticketPayments })
    // `givesBack` holds the reason for returning money. The shares alone cover the bill, so no new
    // payment is needed.
    const data = { ticketId: 't1', payments: [], givesBack: 'Sent back' }
    // The till counted on 67,000, but the shop has 42,000. With the right figure, 42,000 - 25,000
    // = 17,000 goes back.
    expect(refusal(() => run(start, sell({ ...data, expectedPaid: 67_000 })))).toContain('TICKET_REVISION_CONFLICT')
    expect(lastSale(run(start, sell({ ...data, expectedPaid: 42_000 }))).sharesBack).toBe(17_000)
  })

  it('returns the surplus of shares that an offline till knew, and records the others as owed', () => {
    // The till knew `p1` alone, so it returned 44,000 - 25,000 = 19,000. It didn't know `p2`,
    // which is owed as 1,667 - 167 = 1,500.
    const ticketPayments = [part('p1', 44_000), part('p2', 1_667, { rounding: -167 })]
    const start = shop({ tickets: [{ id: 't1', lines: [coffee()], storeId: 'main' }], ticketPayments })
    const data = { ticketId: 't1', payments: [], givesBack: 'Sent back', expectedPaid: 44_000, offlineAt: NOON }
    const { sharesBack, sharesOwed } = lastSale(run(start, sell(data)))
    expect([sharesBack, sharesOwed]).toEqual([19_000, [{ shareId: 'p2', amount: 1_500, methodId: 'cash' }]])
  })

  it('lists shares in the order in which they were paid, whichever till took them', () => {
    const ids = ['p1', 'p2', 'p3']
    // The tills alternate, so a list grouped by till would give p1, p3, p2 and fail.
    const ticketPayments = ids.map((id, at) => part(id, 5_000, { deviceId: `till-${(at % 2) + 1}` }))
    const start = shop({ tickets: [{ id: 't1', lines: [coffee()], storeId: 'main' }], ticketPayments })
    const { payments } = lastSale(run(start, sell({ ticketId: 't1', payments: cash(10_000), expectedPaid: 15_000 })))
    expect(payments.flatMap((row) => row.ticketPaymentId ?? [])).toEqual(ids)
  })

  it('returns a share without a tip before one with a tip', () => {
    const tipStaff = [{ staffId: 'ana', amount: 5_000 }]
    // Either share alone covers the bill, so one of them can go back whole. Choosing `p2` keeps
    // the tip and its split among the staff on the receipt.
    const ticketPayments = [part('p1', 25_000, { deviceId: 'till-1', tip: 5_000, tipStaff }), part('p2', 25_000)]
    const start = shop({ tickets: [{ id: 't1', lines: [coffee()], storeId: 'main' }], ticketPayments })
    const data = { ticketId: 't1', payments: [], givesBack: 'Sent back', expectedPaid: 50_000 }
    expect(lastSale(run(start, sell(data)))).toMatchObject({ sharesBack: 25_000, tip: 5_000, tipStaff })
  })

  it('needs no payment when nothing is due', () => {
    const state = shop({ items: [item('coffee', 0)] })
    expect(lastSale(run(state, sell({})))).toMatchObject({ total: 0, paid: 0, payments: [] })
  })

  // Negative minutes give a time after `NOON`. A fraction of 0.001 is 60 milliseconds, just enough
  // to cross a limit.
  const minutesBefore = (minutes: number) => new Date(Date.parse(NOON) - minutes * 60_000).toISOString()

  // Each limit is tested on both sides, and `passed` stands for a sale that was accepted. The case
  // with two errors fixes their order: the unknown item is reported before the taken id. Payments
  // match the amount due where another reason for the refusal is tested, as with the 24,000 after
  // a discount of 1,000.
  it.each([
    ['prices frozen 30 minutes ago', { pricedAt: minutesBefore(30), payments: cash(25_000) }, 'passed'],
    [
      'prices frozen over 30 minutes ago',
      { pricedAt: minutesBefore(30.001), payments: cash(25_000) },
      'PRICED_AT_OUT_OF_RANGE',
    ],
    ['a till clock 60 seconds ahead', { pricedAt: minutesBefore(-1), payments: cash(25_000) }, 'passed'],
    [
      'a till clock over 60 seconds ahead',
      { pricedAt: minutesBefore(-1.001), payments: cash(25_000) },
      'PRICED_AT_OUT_OF_RANGE',
    ],
    ['an id of an earlier receipt', { id: 's0', payments: cash(25_000) }, 'SALE_EXISTS'],
    ['an unknown item and a taken id', { id: 's0', lines: [{ itemId: 'x', quantity: 1 }] }, 'UNKNOWN_ITEM'],
    ['a receipt number that is taken', { number: 'A-1', payments: cash(25_000) }, 'RECEIPT_NUMBER_TAKEN'],
    ['a receipt number that starts with 0', { number: 'A-01', payments: cash(25_000) }, 'INVALID_RECEIPT_NUMBER'],
    ['the longest receipt number', { number: 'ABCDEFGH-123456789', payments: cash(25_000) }, 'passed'],
    ['a discount without reason', { discount: 1_000, payments: cash(24_000) }, 'REASON_REQUIRED'],
    ['too little money', { payments: cash(24_999) }, 'INSUFFICIENT_PAYMENT: payments cover 24999 of 25000'],
    [
      'shares of a tip that nobody paid',
      { payments: cash(25_000), tipStaff: [{ staffId: 'ana' }] },
      'TIP_SPLIT_MISMATCH',
    ],
    ['an offline time in the future', { payments: cash(25_000), offlineAt: minutesBefore(-1) }, 'PROOF_INVALID'],
    ['a ticket that no longer exists', { payments: cash(25_000), ticketId: 't9' }, 'UNKNOWN_TICKET'],
  ])('with %s: $2', (_name, data, result) => {
    // An earlier sale takes the id `s0` and the number `A-1`, which the cases on duplicates need.
    const start = run(shop(), sell({ id: 's0', number: 'A-1', payments: cash(25_000) }))
    expect(refusal(() => run(start, sell(data)).sales.length)).toContain(result)
  })

  it('is refused if the shares of its ticket exceed the total or were paid for another order type', () => {
    // The share is 1 above the price of the coffee, the smallest difference that must be noticed.
    const start = shop({ tickets: [{ id: 't1', lines: [coffee()] }], ticketPayments: [part('p1', 25_001)] })
    const pay = (data = {}) => refusal(() => run(start, sell({ ticketId: 't1', ...data })))
    expect(pay()).toBe(
      'TICKET_TOTAL_BELOW_PAID: the 25000 of this receipt is below the 25001 already paid on its ticket',
    )
    expect(pay({ orderTypeId: 'takeaway' })).toContain('ORDER_TYPE_PAID')
    // The cashier saw the difference, and gives a reason for the refund.
    const after = run(start, sell({ ticketId: 't1', payments: [], expectedPaid: 25_001, givesBack: 'Cold soup' }))
    // The payment on the receipt shrinks to the 25,000 due, and the 1 that goes back is stored as
    // a refund of `p1` among the payments of the ticket.
    expect(lastSale(after)).toMatchObject({ sharesBack: 1, payments: [{ amount: 25_000 }] })
    expect(after.ticketPayments?.at(-1)).toMatchObject({ refundOf: 'p1', amount: 1, reason: 'Cold soup' })
  })

  it('is refused without the photo that a payment method requires, unless the till was offline', () => {
    const start = shop()
    start.paymentMethods = [{ id: 'bank', name: 'Bank', type: 'transfer', active: true, proofPhoto: 'required' }]
    const payments = [{ methodId: 'bank', amount: 25_000 }]
    expect(refusal(() => run(start, sell({ payments })))).toBe(
      'PAYMENT_PROOF_REQUIRED: data.payments[0]: Bank needs a photo of its proof',
    )
    // An offline sale has already taken place, so it is accepted without the photo, and its
    // payment is marked as one that requires a proof.
    const sale = lastSale(run(start, sell({ payments, offlineAt: NOON })))
    expect([sale.offlineAt, sale.payments[0]?.proofRequired]).toEqual([NOON, true])
  })
})
