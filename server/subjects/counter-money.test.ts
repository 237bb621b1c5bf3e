/*
 * Checks that money which tills once reported from their counters still reaches the owner's list
 * of payment exceptions, reduced to what nobody has booked. The test writes three slips and one
 * finished entry straight into the journal, restarts the server on them, then books and pays out
 * parts while it reads the list in between. Each step builds on the one before, so their order
 * matters.
 */
import { expect, test } from 'vitest'
import { PAYMENT_PRESETS } from '../../shared/schemas/payment-methods.ts'
import { command } from '../../shared/testing/shop.ts'
import type { JournalRow } from '../records.ts'
import { coffee, openTill } from '../testing.ts'

const AT = Date.parse('2026-03-02T04:00:00.000Z')
const place = { storeId: 'main', shiftId: 'day' }
/**
 * `takeOver` passes over money without `hasCome`, and counts its ten minutes from `at`.
 */
const slip = { methodId: 'edc-bca', amount: 50_000, hasCome: true, ...place, staffId: 'ana', at: AT }

/** As the server wrote them while tills told it what a cashier had seen. */
const WRITTEN: JournalRow[] = [
  {
    kind: 'row',
    list: 'counter-money',
    id: 'till-1',
    row: {
      money: [
        { ...slip, table: 'Table 1', id: 'slip-1', saleId: 'sale-1', tip: 5_000, reference: '481516', ticketId: 't1' },
        { ...slip, table: 'Table 2', id: 'slip-2', saleId: 'sale-2', ticketId: 't2' },
        { ...slip, table: 'Table 3', id: 'slip-3', saleId: 'sale-3', ticketId: 't3' },
      ],
    },
  },
  {
    kind: 'row',
    list: 'payment-exceptions',
    id: 'entry-2',
    row: {
      id: 'entry-2',
      code: 'SETTLED_OTHERWISE',
      attemptId: 'slip-2',
      attempt: { methodId: 'edc-bca', amount: 50_000 },
      ...place,
      table: 'Table 2',
      by: 'Ana',
      atCounter: true,
      detail: { saleId: 'sale-2' },
      at: '2026-03-02T04:00:00.000Z',
    },
  },
]

test('what only the server knew of a counter is still listed with what is left of it, and queues of before are taken', async () => {
  const { owner, till, push, grant, journal, clock, restart } = await openTill({
    paymentMethods: PAYMENT_PRESETS as never,
  })
  const lines = [{ id: 'l1', itemId: 'coffee', quantity: 2 }]
  const tables = ['t1', 't2', 't3'].map((id) => command('ticket.save', { id, name: id, lines }))
  await owner('POST /api/commands', { commands: [...tables, command('shift.open', { id: 'day', staffId: 'ana' })] })
  // These rows go past the running shop into its journal, so they count only after the restart.
  for (const row of WRITTEN) journal.append(row)
  restart()
  const listed = async () => {
    const [, { exceptions }] = await owner('GET /api/payments/exceptions')
    const rows = exceptions as Array<{ attemptId: string; atCounter: boolean; attempt: { amount: number } }>
    // An entry without its counter mark gives false here instead of an amount, so one comparison
    // checks both.
    return rows.map(({ attemptId, attempt, atCounter }) => [attemptId, atCounter && attempt.amount])
  }
  // A till that lives still has the others on its page.
  expect(await listed()).toEqual([['slip-2', 50_000]])

  const own = { actor: 'ana', grant }
  const paid = { methodId: 'edc-bca', amount: 50_000, reference: '3', moneyId: 'slip-3' }
  const share = { ticketId: 't1', methodId: 'edc-bca', amount: 20_000, reference: '481516' }
  const sale = coffee(own, { id: 'sale-3', ticketId: 't3', lines, payments: [paid], shiftId: 'day' })
  // The share bears the slip's own id, by which `leftOf` finds it among the ticket payments.
  const part = command('ticket.pay', { ...share, id: 'slip-1', moneyId: 'slip-1', shiftId: 'day' }, own)
  expect(await push(sale, part)).toEqual([200])
  expect((await till('POST /api/payments/tables', { money: [], aside: [] }))[0]).toBe(200)
  // An hour exceeds `BOOKED_MS`. Slip-1 leaves 50,000 + 5,000 tip - 20,000 = 35,000, slip-3 is
  // booked in full and leaves 0, and slip-2 already has its entry.
  clock.now = AT + 3_600_000
  expect(await listed()).toEqual([
    ['slip-2', 50_000],
    ['slip-1', 35_000],
  ])
  const back = { shiftId: 'day', type: 'out', amount: 35_000, moneyId: 'slip-1' }
  // Builds a new command per call: a repeated id from the same sender would pass as a resend,
  // without the refusal expected here.
  const payOut = async () => (await owner('POST /api/commands', { commands: [command('cash.move', back)] }))[1].code
  expect([await payOut(), await payOut()]).toEqual([undefined, 'PAYMENT_ALREADY_REFUNDED'])
  expect(await listed()).toEqual([['slip-2', 50_000]])
})
