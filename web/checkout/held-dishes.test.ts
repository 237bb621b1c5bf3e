/*
 * Plays the three answers to the question about held dishes against a small stub of the till. Each
 * till starts from the same ticket, with two teas on hold, and logs the quantities that its
 * payment would cover. Releasing runs the real command, so the next check sees a changed state.
 */
import { expect, test } from 'vitest'
import type { State } from '../../shared/state/model.ts'
import { command, run, shop } from '../../shared/testing/shop.ts'
import type { Action } from '../app/client.ts'
import { createPageMemory } from '../app/page-memory.ts'
import { createHeldDishes } from './held-dishes.ts'

const restaurant = shop({
  settings: { plugins: { production: { enabled: true } } } as unknown as State['settings'],
  stations: [{ id: 'kitchen', name: 'Kitchen' }],
})
const lines = [
  { id: 'a', itemId: 'coffee', quantity: 1, modifierIds: [] },
  { id: 'b', itemId: 'tea', quantity: 2, modifierIds: [] },
]
const table = run(
  restaurant,
  command('ticket.save', { id: 't1', name: 'Table 1', lines }),
  command('production.send', { ticketId: 't1', hold: ['b'] }),
)

function till() {
  const page = createPageMemory()
  // The basket is a copy, since taking a dish off splices it in place and the three tills start
  // from one table.
  Object.assign(page, { currentTicket: 't1', basket: [...(table.tickets[0]?.lines ?? [])] })
  const log: string[] = []
  let state = table
  let submit: () => unknown = () => undefined
  const client = {
    get state() {
      return state
    },
    page,
    showModal: (_title: string, _body: unknown, send: unknown) => {
      submit = send as typeof submit
    },
    closeModal() {},
    render() {},
  }
  const held = createHeldDishes(client, {
    async release(ticketId) {
      state = run(state, command('production.release', { ticketId }))
    },
    followTicket: () => log.push('follow'),
  })
  // Hands itself over to run again after the answer. While askHeld returns true nothing is logged;
  // the rerun gets false and logs the quantities.
  const pay = () => held.askHeld(pay) || log.push(page.basket.map(({ quantity }) => quantity).join())
  return { pay, log, send: () => submit(), act: (name: string) => (held.actions[name] as Action)({} as HTMLElement) }
}

test('a dish on hold is sent, taken off or left before its table pays', async () => {
  const [sends, removes, leaves] = [till(), till(), till()]
  for (const { pay, log } of [sends, removes, leaves]) {
    pay()
    expect(log).toEqual([])
  }
  await sends.send()
  removes.act('held-remove')
  leaves.act('held-leave')
  expect([sends.log, removes.log, leaves.log]).toEqual([['follow', '1,2'], ['1'], ['1,2']])
})
