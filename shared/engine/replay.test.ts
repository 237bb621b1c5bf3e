/*
 * Checks two promises of replay: it reaches the same state as applying a command that is accepted,
 * and it still takes commands that applying now refuses. The first test runs both side by side
 * over a long generated day. The others build a state, show that `applyCommand` throws, then
 * replay the same command on a working copy of that state.
 */
import { expect, test } from 'vitest'
import { EngineError } from '../core/errors.ts'
import { MAX_MONEY } from '../core/validate.ts'
import type { Command } from '../state/command.ts'
import { workingCopy } from '../state/copies.ts'
import { busyShop, dice, nextCommand } from '../testing/random-day.ts'
import { command, deepFreeze, item, run, shop } from '../testing/shop.ts'
import { nextStep, type Till } from '../testing/table-day.ts'
import { applyCommand, replayCommand } from './apply.ts'

test('replayCommand results in the same state as applyCommand', () => {
  const draw = dice(27)
  let state = deepFreeze(busyShop('average'))
  // Copied once and then carried through the whole loop, so a difference at one step can surface
  // in the final comparison.
  let again = workingCopy(state)
  const drawer = { shiftId: 'shift-main', cash: 0, card: 0, bank: 0 }
  for (let step = 0; step < 500; step++) {
    // One minute per step: step 0 is 04:00 and step 499 is 12:19 UTC on the same day.
    const at = new Date(Date.parse('2026-03-02T04:00:00.000Z') + step * 60_000).toISOString()
    // Rebuilt at each step so that `seen` is the latest accepted state; `drawer` stays the same
    // object throughout.
    const till: Till = { deviceId: 'till-main', actor: 'ana', drawer, seen: state }
    const record: Command = draw.chance(0.4) ? nextCommand(state, draw, at) : nextStep(till, draw, at)
    try {
      state = deepFreeze(applyCommand(state, record))
    } catch (error) {
      // A refused command leaves `state` unassigned and skips the replay, so both sides take the
      // same accepted commands. Any other error fails the test.
      if (error instanceof EngineError) continue
      throw error
    }
    // The clone keeps the two states from sharing objects through the command.
    again = replayCommand(again, structuredClone(record))
  }
  // Equality would prove little if nearly all commands had been refused.
  expect(state.sales.length).toBeGreaterThan(100)
  expect(again).toEqual(state)
})

test('replayCommand accepts an old command without the void reason that is now required', () => {
  const steak = item('steak', 100_000, { modifiers: [{ id: 'lobster', name: 'Lobster', price: 50_000 }] })
  const line = { id: 'a', itemId: 'steak', quantity: 1 }
  const lines = [{ ...line, modifierIds: ['lobster'] }]
  const sent = run(
    shop({ items: [steak] }),
    command('ticket.save', { id: 't', lines }),
    command('kitchen.send', { ticketId: 't' }),
  )
  // The line went to the kitchen with the lobster; dropping it takes the line from 150,000 to
  // 100,000, hence the void of 50,000.
  const cheaper = command('ticket.save', { id: 't', lines: [{ ...line, modifierIds: [] }] })
  expect(() => applyCommand(sent, cheaper)).toThrow('void reason')
  expect(replayCommand(workingCopy(sent), cheaper).voids).toMatchObject([{ amount: 50_000, reason: '' }])
})

test('a sale above the maximum amount is refused, but can be replayed if it was accepted before', () => {
  const lines = [{ itemId: 'coffee', quantity: 2 }]
  const open = run(shop({ items: [item('coffee', MAX_MONEY)] }), command('ticket.save', { id: 't', lines }))
  const discount = { type: 'percent', value: 100, name: 'Free' }
  // The subtotal is twice `MAX_MONEY`, while the 100 percent discount leaves nothing to pay. The
  // limit must therefore hold before the discount.
  const free = command('sale.complete', { ticketId: 't', lines, discount, payments: [] })
  expect(() => applyCommand(open, free)).toThrow('data.subtotal exceeds the maximum')
  expect(replayCommand(workingCopy(open), free).sales).toHaveLength(1)
})

test('replayCommand deletes a payment method that charged accounts, as earlier versions did', () => {
  const tab = { id: 'tab', name: 'Tab', type: 'account' as const, active: true }
  const open = shop({ customers: [{ id: 'sari', name: 'Sari' }] })
  const payments = [{ methodId: 'tab', amount: 25_000 }]
  const charged = run(
    { ...open, paymentMethods: [...open.paymentMethods, tab] },
    command('sale.complete', { lines: [{ itemId: 'coffee', quantity: 1 }], customerId: 'sari', payments }),
  )
  const remove = command('entity.delete', { id: 'tab' }, { entity: 'paymentMethods' })
  expect(() => applyCommand(charged, remove)).toThrow('receipts were charged')
  // The tab was appended to a new array, so deleting it must give back the list of `open` exactly.
  expect(replayCommand(workingCopy(charged), remove).paymentMethods).toEqual(open.paymentMethods)
})
