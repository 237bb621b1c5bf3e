/*
 * Tests bills from the tap on a button to the recorded bill, the printed paper and the message.
 * `till` joins the real bill code to a small client whose commands run against the shop state, and
 * collects what was drawn, printed or displayed in a log. Tests then change `client.state` between
 * two steps to imitate work done in the meantime.
 */
import { expect, test } from 'vitest'
import type { Command } from '../../shared/state/command.ts'
import type { State } from '../../shared/state/model.ts'
import { command, NOON, run, shop } from '../../shared/testing/shop.ts'
import { t } from '../i18n.ts'
import { createOpenTotals } from '../tickets/open-totals.ts'
import { type BillsClient, type BillsDeps, createBills } from './bills.ts'
import type { ChatMessage } from './whatsapp.ts'

const lines = [{ itemId: 'coffee', quantity: 2 }]
/**
 * The tests share this state, so they replace `client.state` with a new one and leave this one as
 * it is.
 */
const table = run(shop(), command('ticket.save', { id: 't1', name: 'Table 7', lines }))

function till(state: State, overrides: Partial<BillsDeps> = {}) {
  const log: string[] = []
  const messages: ChatMessage[] = []
  const client = {
    state,
    page: { activeStore: 'main' },
    now: () => NOON,
    render: () => log.push('drawn'),
    toast: (text: string) => log.push(text),
    showModal() {},
    // Puts the new state in place, so that later calls see the bill just recorded.
    command: async (type: string, data: Command['data']) => {
      client.state = run(client.state, command(type, data))
    },
  }
  // Overrides come last and replace the defaults, as with a printer that fails.
  const bills = createBills(client as unknown as BillsClient, {
    dispatch: async () => log.push('printed'),
    chatSheet: (message) => messages.push(message),
    ticketTotal: createOpenTotals(client as unknown as BillsClient),
    onBill: () => log.push('displayed'),
    ...overrides,
  })
  // Being async, it also turns an error thrown at once by an action into a rejected promise.
  const tap = async (action: string) => bills.actions[action]?.({ dataset: { id: 't1' } } as unknown as HTMLElement)
  return { ...bills, client, log, messages, tap }
}

// The bill is recorded before it goes to the printer, so it remains. The toast and the display
// come after printing and are skipped, while the screen is drawn either way.
test('a bill whose printing fails is recorded, but not shown on the customer display', async () => {
  const dispatch = async () => Promise.reject(new Error('No paper'))
  const { client, log, tap } = till(table, { dispatch })
  await expect(tap('print-bill')).rejects.toThrow('No paper')
  expect(client.state.bills).toHaveLength(1)
  expect(log).toEqual(['drawn'])
})

// The payment of 20,000 changes the amounts paid and due in the text, so recording refuses before
// any command runs. With the former state back, the same message can be recorded.
test('a bill isn’t sent if its ticket changed since the message was written', async () => {
  const { client, messages, tap } = till(table)
  await tap('whatsapp-bill')
  const written = client.state
  client.state = run(written, command('ticket.pay', { ticketId: 't1', methodId: 'cash', amount: 20_000 }))
  await expect(messages[0]?.record('6281234567890')).rejects.toThrow(t('documents.billChanged'))
  expect(client.state.bills).toBeUndefined()

  client.state = written
  await messages[0]?.record('6281234567890')
  expect(client.state.bills).toMatchObject([{ version: 1, total: 50_000 }])
})

test('a bill lists dishes that are paid already, and divides what is left', async () => {
  // The dishes were saved without ids, so the id is read back from the ticket to pay for one of
  // them.
  const [{ id: lineId = '' } = {}] = table.tickets[0]?.lines ?? []
  const share = { ticketId: 't1', methodId: 'cash', amount: 25_000, lineShares: [{ lineId, quantity: 1 }] }
  const papers: string[] = []
  const dispatch: BillsDeps['dispatch'] = async ({ payload }) => papers.push(payload.text, payload.html)
  await till(run(table, command('ticket.pay', share)), { dispatch }).tap('print-bill')
  const left = /1 already paid .*Already paid:? Rp 25.000 Still to pay:? Rp 25.000 Split evenly: ÷ 2 = Rp 12.500/
  expect(papers).toHaveLength(2)
  // Tags and runs of white space become single spaces, fixed spaces included, so one pattern fits
  // both the text and the HTML. One of two coffees at 25,000 is paid, so 25,000 is left and half
  // of it is 12,500.
  for (const paper of papers) expect(paper.replace(/<[^>]*>/g, ' ').replace(/\s+/g, ' ')).toMatch(left)
})

// Pricing fails before the command, so no bill is recorded; only the redraw happens.
test('a ticket that can’t be priced gets no bill', async () => {
  const off = { ...table, tickets: table.tickets.map((row) => ({ ...row, discount: { id: 'gone' } })) } as State
  const { client, log, tap } = till(off)
  await expect(tap('print-bill')).rejects.toThrow('UNKNOWN_DISCOUNT')
  expect([client.state.bills, log]).toEqual([undefined, ['drawn']])
})

// Two coffees now cost 60,000 against 50,000 on the bill. The ticket itself is unchanged: the
// difference in price alone makes the bill stale.
test('a bill is marked as out of date after a price of its dishes changed', async () => {
  const { billChip, client, tap } = till(table)
  const chip = () => String(client.state.tickets.map(billChip))
  await tap('print-bill')
  expect(chip()).toContain('Bill given')
  const price = command('entity.upsert', { id: 'coffee', price: 30_000 }, { entity: 'items' })
  client.state = run(client.state, price)
  expect(chip()).toContain('out of date')
})

// At 1,000 a coffee the bill is stale, but the next one would count as a copy. Asking for it would
// stop a cashier who may not print copies, so payment goes on.
test('a changed price asks for no other bill before the payment if only managers print copies', async () => {
  const rules = { id: 'main', name: 'Main', active: true, billRequiredInStore: true, billReprintRole: 'manager' }
  const { client, tap, requireBill } = till({ ...table, stores: [rules] } as State)
  expect(requireBill('t1')).toBe(true)
  await tap('print-bill')
  client.state = { ...client.state, items: client.state.items.map((item) => ({ ...item, price: 1_000 })) }
  expect(requireBill('t1')).toBe(false)
})

// The rate 7.5 must appear with a decimal comma, as the receipt language `id` writes it.
test('a bill writes its rates in the language of the receipt', async () => {
  const store = { id: 'main', name: 'Kafe', serviceChargeRate: 7.5 }
  const { messages, tap } = till({ ...table, stores: [store], settings: { ...table.settings, receiptLanguage: 'id' } })
  await tap('whatsapp-bill')
  expect(messages[0]?.text).toContain('(7,5%)')
})
