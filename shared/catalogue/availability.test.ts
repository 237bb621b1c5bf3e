/*
 * Checks pauses and portion counts: how long they hold, what sales, voids and open tickets do to
 * the portions left, and what the day's stockout summary reports. The tests build states from a
 * small shop by running commands, then read them at a chosen instant. The helpers `sell` and
 * `voidSale` call the recording functions directly on a clone, so a test can let a sale arrive
 * before or after a count. Instants are explicit where the result depends on the business day or
 * on which command is newer.
 */
import { expect, test } from 'vitest'
import type { RefundRow, SaleRow } from '../receipts/rows.ts'
import type { SaleLine } from '../sale/rows.ts'
import type { Command } from '../state/command.ts'
import { cloneState } from '../state/copies.ts'
import type { AuditRow, State } from '../state/model.ts'
import { command, deepFreeze, item, refusal, run, shop } from '../testing/shop.ts'
import { creditVoidAvailability, recordSaleAvailability } from './availability.ts'
import { availabilityChanges, availabilityRow } from './availability-rows.ts'
import { businessDay, endOfBusinessDay } from './business-clock.ts'
import { isPaused, pausedUntil, portionsLeft, ticketQuantity } from './portions.ts'
import { stockoutSummary } from './stockouts.ts'

/** 10 March 2024, a morning in Indonesia: hour 1 is 09:00 there. */
const at = (hour: number, minute = 0) => new Date(Date.UTC(2024, 2, 10, hour, minute)).toISOString()
/**
 * At UTC+8, 04:00 is 20:00 UTC of the evening before, so the hours 0 to 19 of `at` fall in the
 * business day of 10 March. The set holds one small rice by default, so ordering a set takes rice
 * as well.
 */
const cafe = shop({
  stores: [{ id: 'main', name: 'Main', dayStartsAt: '04:00' }],
  items: [
    item('rice', 20_000, {
      variants: [
        { id: 's', name: 'Small', price: 1 },
        { id: 'l', name: 'Large', price: 2 },
      ],
    }),
    item('set', 50_000, {
      menu: {
        allocation: 'list',
        steps: [
          {
            id: 'main',
            name: 'Main',
            min: 1,
            max: 1,
            choices: [{ itemId: 'rice', variantId: 's', supplement: 0, isDefault: true }],
          },
        ],
      },
    }),
  ],
})

const availabilityCommand = (type: string, when: string, data: Command['data'], id?: string) =>
  command(`availability.${type}`, { storeId: 'main', itemId: 'rice', ...data }, { at: when, ...(id && { id }) })
const countCommand = (value: number | null, when: string, id?: string) =>
  availabilityCommand('portions', when, { count: value }, id)

const line = (quantity: number, overrides: Partial<SaleLine> = {}) =>
  ({ itemId: 'rice', variantId: 's', quantity, ...overrides }) as SaleLine
const saleOf = (id: string, when: string, ...lines: SaleLine[]) =>
  ({ id, type: 'SALE', storeId: 'main', at: when, lines }) as SaleRow

/** Records a sale in the order of `sale.complete`: its portions first. */
function sell(state: State, sale: SaleRow): State {
  // The given state is frozen, so a write that reaches it through the clone throws instead of
  // changing a state that the test still uses.
  const next = cloneState(deepFreeze(state))
  recordSaleAvailability(next, sale, command('sale.complete', {}, { id: `c-${sale.id}`, at: sale.at }))
  next.sales.push(sale)
  return next
}

function voidSale(state: State, sale: SaleRow, when: string): State {
  const next = cloneState(deepFreeze(state))
  creditVoidAvailability(next, sale, command('sale.refund', {}, { at: when }))
  next.sales.push({ id: `v-${sale.id}`, type: 'REFUND', void: true, originalSaleId: sale.id, at: when } as RefundRow)
  return next
}

const remaining = (state: State, when: string, variantId: string | null = null) =>
  portionsLeft(state, 'main', 'rice', variantId, when)?.left

test('a business day begins at the time set for the store', () => {
  // 17:30 UTC is 01:30 on 11 March in the shop, still before 04:00, so the day is the 10th.
  expect(businessDay(cafe, 'main', '2024-03-10T17:30:00.000Z')).toBe('2024-03-10')
  expect(endOfBusinessDay(cafe, 'main', '2024-03-10T17:30:00.000Z')).toBe('2024-03-10T20:00:00.000Z')
  // The end belongs to the next day: at exactly 20:00 UTC a new day has begun, and it ends 24
  // hours later.
  expect(endOfBusinessDay(cafe, 'main', '2024-03-10T20:00:00.000Z')).toBe('2024-03-11T20:00:00.000Z')
  // An unknown store has no start time, so its day turns at local midnight and 01:30 is already
  // the 11th.
  expect(businessDay(cafe, 'gone', '2024-03-10T17:30:00.000Z')).toBe('2024-03-11')
  expect(businessDay(cafe, 'main', 'soon')).toBeNull()
})

// Each pause is asked for at 10:00 UTC on 10 March. Exactly seven days later is still accepted and
// one millisecond more is refused, as are the present instant, a time without a zone and a bare
// date. An offset is converted: 18:00+08:00 becomes 10:00Z.
test.each<[unknown, string]>([
  ['plusHour', '2024-03-10T11:00:00.000Z'],
  ['endOfDay', '2024-03-10T20:00:00.000Z'],
  ['2024-03-17T18:00:00+08:00', '2024-03-17T10:00:00.000Z'],
  ['2024-03-17T10:00:00.001Z', 'AVAILABILITY_INVALID_UNTIL'],
  [at(10), 'AVAILABILITY_INVALID_UNTIL'],
  ['2024-03-10T11:00:00', 'AVAILABILITY_INVALID_UNTIL'],
  ['2024-03-10', 'AVAILABILITY_INVALID_UNTIL'],
  [null, 'AVAILABILITY_INVALID_UNTIL: data.until must be plusHour, endOfDay or an instant within the next 7 days'],
])('pausing an item until %s results in %s', (until, end) => {
  const paused = () => run(cafe, availabilityCommand('pause', at(10), { until })).availability?.[0]?.pausedUntil
  expect(refusal(paused)).toContain(end)
})

test('an item’s pause ends at its end time, or when the item is resumed', () => {
  const paused = run(cafe, availabilityCommand('pause', at(10), { variantId: 's', until: 'plusHour' }))
  expect(isPaused(paused, 'main', 'rice', 's', '2024-03-10T10:59:59.999Z')).toBe(true)
  expect(isPaused(paused, 'main', 'rice', 's', at(11))).toBe(false)
  expect(isPaused(paused, 'main', 'rice', 'l', at(10))).toBe(false)
  const whole = run(paused, availabilityCommand('pause', at(10), { until: 'endOfDay' }))
  // The small rice has its own pause until 11:00 and the item's until 20:00; the later end counts.
  expect(pausedUntil(whole, 'main', 'rice', 's', at(10, 30))).toBe('2024-03-10T20:00:00.000Z')
  expect(isPaused(run(whole, availabilityCommand('resume', at(10, 30), {})), 'main', 'rice', 'l', at(10, 31))).toBe(
    false,
  )
})

test('pauses and portion counts have the same result in any order of arrival', () => {
  const first = availabilityCommand('pause', at(10), { until: 'plusHour' }, 'a')
  const same = availabilityCommand('pause', at(10), { until: 'endOfDay' }, 'b')
  const resumed = availabilityCommand('resume', at(9), {}, 'z')
  const pausedBy = (...records: Command[]) => run(cafe, ...records).availability?.[0]?.pausedBy
  // Commands a and b share an instant, so the winner must not depend on which arrived first: b
  // wins both ways. The resume of 09:00 is older and can't lift the pause even when it arrives
  // last, although its id sorts after theirs.
  expect(pausedBy(first, same, resumed)).toBe('b')
  expect(pausedBy(resumed, same, first)).toBe('b')

  // 05:00 UTC on 9 March lies in the previous business day, so this count, arriving last, must not
  // replace the 10 of the morning.
  const yesterday = countCommand(5, '2024-03-09T05:00:00.000Z', 'y')
  const morning = countCommand(10, at(1), 'm')
  const noLimit = countCommand(null, at(3), 'n')
  // The removal at 03:00 is newer than the count of 10 at 01:00 and wins in either order. The
  // still newer count of 7 sets a limit again.
  expect(remaining(run(cafe, morning, noLimit), at(4))).toBeUndefined()
  expect(remaining(run(cafe, noLimit, morning), at(4))).toBeUndefined()
  expect(remaining(run(cafe, noLimit, morning, countCommand(7, at(4))), at(5))).toBe(7)
  expect(remaining(run(cafe, morning, yesterday), at(4))).toBe(10)
})

test('a portion count is reduced by the sales after it, even if they arrive first', () => {
  const early = saleOf('early', at(0), line(2))
  const late = saleOf('late', at(2), line(3))
  const counted = countCommand(10, at(1))
  // The count of 10 at 01:00 was made after the early sale of 2, so only the late 3 come off: 7,
  // whichever arrives first.
  expect(remaining(sell(sell(run(cafe, counted), early), late), at(3))).toBe(7)
  const after = run(sell(sell(cafe, early), late), counted)
  expect(remaining(after, at(3))).toBe(7)
  expect(remaining(run(after, countCommand(10, at(3))), at(4))).toBe(10)
  // 01:00 UTC on 11 March is in the next business day, where this count has lapsed.
  expect(remaining(after, '2024-03-11T01:00:00.000Z')).toBeUndefined()

  const voided = saleOf('voided', at(2), line(1))
  // The sale and its void both arrive before the count, which must not deduct the voided portion.
  expect(remaining(run(voidSale(sell(cafe, voided), voided, at(3)), counted), at(4))).toBe(10)
})

test('voiding a sale returns its portions only on the same business day', () => {
  const sale = saleOf('s1', at(2), line(3))
  const sold = sell(run(cafe, countCommand(10, at(1))), sale)
  expect(remaining(voidSale(sold, sale, at(3)), at(4))).toBe(10)
  // A void on the next business day gives nothing back, so the reading for 10 March stays 10 - 3 =
  // 7.
  expect(remaining(voidSale(sold, sale, '2024-03-11T01:00:00.000Z'), at(4))).toBe(7)
})

test('the lower of two portion counts limits a variant, and selling more is logged', () => {
  const counted = run(
    cafe,
    countCommand(10, at(1)),
    availabilityCommand('portions', at(1), { variantId: 's', count: 3 }),
  )
  expect(remaining(counted, at(2), 's')).toBe(3)
  expect(remaining(counted, at(2), 'l')).toBe(10)
  const paused = run(counted, availabilityCommand('pause', at(1), { until: 'endOfDay' }))
  const part = { itemId: 'rice', variantId: 's', quantity: 4 }
  const menu = { allocation: 'list', parts: [part] } as unknown as NonNullable<SaleLine['menu']>
  // The 4 small rice in the set count against both rows: the item's 10 falls to 6, the variant's 3
  // to -1. Only the variant is oversold, and the sale is logged, not refused.
  const sold = sell(paused, saleOf('s1', at(2), line(1, { itemId: 'set', variantId: null, menu })))
  expect(remaining(sold, at(3), 's')).toBe(-1)
  const notes = sold.audit.slice(paused.audit.length).map(({ id, refId, data }: AuditRow) => [id, refId, data])
  const target = { storeId: 'main', itemId: 'rice' }
  expect(notes).toEqual([
    [
      'c-s1:availability.soldWhilePaused:main:rice:*:0',
      's1',
      { ...target, variantId: null, until: '2024-03-10T20:00:00.000Z' },
    ],
    ['c-s1:availability.oversold:main:rice:s:1', 's1', { ...target, variantId: 's', left: -1 }],
  ])

  const summary = stockoutSummary(sold, 'main', '2024-03-10')
  expect(summary).toEqual({
    paused: [{ itemId: 'rice', variantId: null, name: 'rice', at: at(1), until: '2024-03-10T20:00:00.000Z' }],
    soldOut: [{ itemId: 'rice', variantId: 's', name: 'rice · Small', initial: 3, sold: 4, at: at(2) }],
    oversold: [{ itemId: 'rice', variantId: 's', name: 'rice · Small', at: at(2), left: -1, saleId: 's1' }],
    whilePaused: [{ itemId: 'rice', variantId: null, name: 'rice', at: at(2), saleId: 's1' }],
    empty: false,
  })
  expect(stockoutSummary(sold, 'main', '2024-03-11').empty).toBe(true)
  // Dishes that were deleted since have only an id.
  expect(stockoutSummary({ ...sold, items: [] }, 'main', '2024-03-10').empty).toBe(true)
})

test('an item with a portion count of 0 is reported as sold out since that count', () => {
  const out = sell(run(cafe, countCommand(0, at(1))), saleOf('other', at(2), line(1, { itemId: 'tea' })))
  expect(stockoutSummary(out, 'main', '2024-03-10').soldOut).toMatchObject([{ initial: 0, sold: 0, at: at(1) }])
})

test('open tickets reserve portions, also of dishes in a set menu', () => {
  // The first line has no choices and takes the default, 2 small rice. The empty list on the
  // second chose nothing and takes none. With 1 large rice that makes 3 of 10 reserved, so 7 are
  // left.
  const lines = [
    { itemId: 'set', quantity: 2 },
    { itemId: 'set', quantity: 1, choices: [] },
    { itemId: 'rice', variantId: 'l', quantity: 1 },
  ]
  // A ticket without a store counts for main here, while the one in north must not reserve main's
  // portions.
  const tickets = [
    { id: 't', lines },
    { id: 'n', storeId: 'north', lines },
  ]
  const state = { ...run(cafe, countCommand(10, at(1))), tickets }
  expect(ticketQuantity(state, 'main', 'set', null)).toBe(3)
  expect(ticketQuantity(state, 'main', 'rice', 's')).toBe(2)
  expect(portionsLeft(state, 'main', 'rice', null, at(2), { openTickets: true })).toEqual({
    left: 7,
    initial: 10,
    sold: 0,
    inTickets: 3,
  })
})

test('a portion count isn’t reduced by dishes that were ordered before it', () => {
  const lines = [{ itemId: 'rice', variantId: 's', quantity: 2 }]
  const order = (id: string) => command('ticket.save', { id, lines }, { at: at(0) })
  const pay = command(
    'sale.complete',
    { ticketId: 't1', lines, payments: [{ methodId: 'cash', amount: 100_000 }] },
    { at: at(2) },
  )
  const leftNow = (state: State) => portionsLeft(state, 'main', 'rice', null, at(3), { openTickets: true })?.left
  const counted = run(cafe, order('t1'), countCommand(5, at(1)))
  const paid = run(counted, pay)
  // The 2 on t1 were ordered before the count and don't come off it, open or paid. t2 bears the
  // same time but arrives after the count, so its 2 do: 5 - 2 = 3.
  expect([counted, paid, run(counted, order('t2')), run(paid, order('t2'))].map(leftNow)).toEqual([5, 5, 3, 3])
})

test('dishes ordered before a pause aren’t reported as sold during it', () => {
  const lines = [{ itemId: 'rice', variantId: 's', quantity: 2 }]
  const order = command('ticket.save', { id: 't1', lines })
  const pay = command(
    'sale.complete',
    { ticketId: 't1', lines, payments: [{ methodId: 'cash', amount: 2 }] },
    { at: at(2) },
  )
  const pause = availabilityCommand('pause', at(1), { until: 'endOfDay' })
  // This sale has no ticket; it is judged by when its engagement was created, 00:00 or 01:30
  // against a pause at 01:00.
  const pickup = { ...saleOf('s', at(2), line(1)), engagementId: 'o' }
  const promised = (createdAt: string) => ({ ...run(cafe, pause), engagements: [{ id: 'o', createdAt }] }) as State
  const told = [
    run(cafe, order, pause, pay),
    run(cafe, pause, order, pay),
    sell(promised(at(0)), pickup),
    sell(promised(at(1, 30)), pickup),
  ].map((state) => stockoutSummary(state, 'main', '2024-03-10').whilePaused.length)
  expect(told).toEqual([0, 1, 0, 1])
})

test('a portion count made offline isn’t reduced by dishes that were ordered before it', () => {
  const lines = [{ itemId: 'rice', variantId: 's', quantity: 2 }]
  const payments = [{ methodId: 'cash', amount: 100_000 }]
  const pay = (data: object, paidAt = at(2)) => command('sale.complete', { lines, payments, ...data }, { at: paidAt })
  const ordered = run(cafe, command('ticket.save', { id: 't1', lines }, { at: at(0) }))
  // The count carries the 2 portions of t1 with it, because t1 may have been paid by the time it
  // arrives. A sale that isn't t1's still comes off: 5 - 2 = 3.
  const late = availabilityCommand('portions', at(1), { count: 5, ordered: 2 })
  const leftNow = (state: State) => portionsLeft(state, 'main', 'rice', null, at(3), { openTickets: true })?.left
  expect(leftNow(run(ordered, pay({ id: 's1', ticketId: 't1' }), late))).toBe(5)
  expect(leftNow(run(ordered, pay({ id: 's2' }), late))).toBe(3)
  // Another till had charged the table, and the one that counted didn't know yet.
  expect(leftNow(run(ordered, pay({ id: 's3', ticketId: 't1' }, at(0, 59)), late))).toBe(5)
})

test('a crate uses as many portions as it contains', () => {
  const crate = { id: 'crate', name: 'Crate', factor: 12, price: 400_000, sellable: true, purchasable: true }
  const bar = shop({ items: [item('beer', 40_000, { units: [{ ...crate, active: true }] })] })
  const lines = [{ itemId: 'beer', quantity: 1, unitId: 'crate' }]
  const counted = run(bar, command('availability.portions', { storeId: 'main', itemId: 'beer', count: 30 }))
  // Reads at the time on the first audit row, as these commands set none of their own. One crate
  // takes 12 of the 30, whether ordered or sold.
  const remaining = (...then: Command[]) =>
    portionsLeft(run(counted, ...then), 'main', 'beer', null, counted.audit[0]?.at, { openTickets: true })?.left
  expect(remaining(command('ticket.save', { id: 't', lines }))).toBe(18)
  expect(remaining(command('sale.complete', { lines, payments: [{ methodId: 'cash', amount: 400_000 }] }))).toBe(18)
})

test('an availability row without effect is deleted after 8 days', () => {
  const before = run(cafe, availabilityCommand('resume', at(1), {}))
  // The item's row dates from 01:00 on 10 March. At 00:59 on the 18th it is a minute short of 8
  // days and stays; at 01:00 it goes. The later command names a variant, so it triggers the
  // deletion without renewing the item's row.
  const kept = run(before, availabilityCommand('resume', '2024-03-18T00:59:00.000Z', { variantId: 's' }))
  const gone = run(before, availabilityCommand('resume', '2024-03-18T01:00:00.000Z', { variantId: 's' }))
  expect(availabilityRow(kept, 'main', 'rice')).not.toBeNull()
  expect(availabilityRow(gone, 'main', 'rice')).toBeNull()
  const row = availabilityRow(gone, 'main', 'rice', 's')
  expect(availabilityChanges(before, gone)).toEqual([
    { id: 'main:rice:s', storeId: 'main', itemId: 'rice', variantId: 's', row },
    { id: 'main:rice:*', storeId: 'main', itemId: 'rice', variantId: null, row: null },
  ])
  expect(availabilityChanges(cafe, cafe)).toEqual([])
})

// A missing count is refused although null is allowed: null lifts the limit, so leaving the field
// out must not do that by accident. 100,001 is one above the highest count.
test.each<[string, Command['data'], string]>([
  ['pause', { storeId: 'north', until: 'plusHour' }, 'UNKNOWN_STORE: data.storeId names an unknown store'],
  ['pause', { itemId: 'cake', until: 'plusHour' }, 'UNKNOWN_ITEM: data.itemId names an unknown item'],
  ['resume', { variantId: 'xl' }, 'UNKNOWN_VARIANT: data.variantId names an unknown variant'],
  ['resume', { until: 'plusHour' }, 'UNKNOWN_FIELD: data.until is not a known field'],
  ['portions', {}, 'PORTIONS_INVALID: data.count must be a whole number from 0 to 100000, or null (unlimited)'],
  ['portions', { count: 1.5 }, 'PORTIONS_INVALID'],
  ['portions', { count: 100_001 }, 'PORTIONS_INVALID'],
])('availability.%s refuses %j', (type, data, message) => {
  expect(refusal(() => run(cafe, availabilityCommand(type, at(1), data)))).toContain(message)
})
