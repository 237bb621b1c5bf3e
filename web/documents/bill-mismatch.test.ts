import { expect, test } from 'vitest'
import { command, run, shop } from '../../shared/testing/shop.ts'
import type { PaySession } from '../checkout/pay-session.ts'
import { openTicket } from '../client/basket.ts'
import { createPageMemory } from '../client/page-memory.ts'
import { createBillMismatch } from './bill-mismatch.ts'

const saved = command('ticket.save', {
  id: 't1',
  name: 'Table 4',
  lines: [{ id: 'l1', itemId: 'coffee', quantity: 2 }],
})
const billed = command('ticket.bill', { ticketId: 't1', revision: 1, total: 50_000 })

/**
 * `total` is what the payment page asks for. The ticket is opened unchanged, so a test makes a
 * mismatch by this amount alone, or leaves out the bill through `commands`.
 */
function payment(total: number, commands = [saved, billed]) {
  const state = run(shop(), ...commands)
  const page = createPageMemory()
  for (const ticket of state.tickets) openTicket(page, ticket)
  const log: string[] = []
  const session = { priced: { sale: { total } } } as PaySession
  const client = { state, page, money: String, showError: (error: unknown) => log.push(String(error)) }
  const paper = createBillMismatch(client, {
    sheet: { session: () => session, redraw: () => log.push('drawn') },
    // Stays at 50,000 whatever the session asks, so a payment of 75,000 looks like one with
    // unsaved changes.
    ticketTotal: () => 50_000,
    printBill: async (id) => log.push(`printed ${id}`) as never,
    saveTicket(then) {
      log.push('saved')
      then('t1')
    },
    loadTicket: () => log.push('loaded'),
  })
  // The headline is false when there is nothing to warn about, which becomes an empty line here.
  const line = String(paper.headline?.(session) || '')
    .replace(/<[^>]*>/g, ' ')
    .trim()
  return { line, log, printAnew: () => paper.actions?.['bill-anew']?.({} as HTMLElement) }
}

test('the payment page shows the total of the guests’ bill if another amount is due by now', () => {
  expect(payment(50_000).line).toBe('')
  expect(payment(60_000).line).toMatch(/^On the guests’ bill: 50000\s+Print a new one$/)
  expect(payment(60_000, [saved]).line).toBe('')
})

// At 50,000 the saved ticket matches, so it is printed at once and the sheet redrawn. At 75,000 it
// is saved and loaded before printing.
test('printing a new bill first saves changes that only this till has', async () => {
  const [asSaved, changed] = [payment(50_000), payment(75_000)]
  await asSaved.printAnew()
  expect(asSaved.log).toEqual(['printed t1', 'drawn'])
  await changed.printAnew()
  expect(changed.log).toEqual(['saved', 'loaded', 'printed t1'])
})
