/*
 * Checks that the cancel sheet refuses to go on when the deposit has changed, and that the reason
 * survives into the sheet that replaces it. The fake `showModal` collects every sheet with its
 * form and submit function, so the test can submit the first and inspect the second.
 */
import { expect, test } from 'vitest'
import type { State } from '../../shared/state/model.ts'
import { command, NOON, run, shop } from '../../shared/testing/shop.ts'
import { findEngagement } from '../../shared/value/orders.ts'
import type { SubmitHandler } from '../client/client.ts'
import { formWith } from '../ui/fake-page.ts'
import type { Content } from '../ui/html.ts'
import { createCancelSheet } from './order-cancel.ts'

test('the reason typed to cancel an order stays if another till took a deposit meanwhile', async () => {
  const settings = { orders: { enabled: true } } as State['settings']
  const order = { id: 'o', kind: 'order', customerId: 'rina', dueAt: '2026-03-07T09:30:00.000Z' }
  const ordered = run(
    shop({ settings, customers: [{ id: 'rina', name: 'Rina' }] }),
    command('engagement.save', { ...order, lines: [{ itemId: 'coffee', quantity: 1 }] }),
  )
  const payments = [{ methodId: 'cash', amount: 5_000 }]
  const deposit = command('deposit.take', { customerId: 'rina', engagementId: 'o', amount: 5_000, payments })
  const sheets: Array<{ form: HTMLFormElement; submit: SubmitHandler }> = []
  const client = {
    state: ordered,
    page: {},
    now: () => NOON,
    role: () => 'owner',
    money: String,
    // No shift is needed here: the first sheet holds no money, and its submit throws before it
    // would ask for one.
    currentShift: () => null,
    networkDown: () => false,
    showModal: (_title: string, body: Content, submit: SubmitHandler) => sheets.push({ form: formWith(body), submit }),
    // Plays the other till: the deposit of 5,000 enters the state only when submit syncs, after
    // the first sheet was built with 0.
    sync: async () => {
      client.state = run(ordered, deposit)
    },
  }
  const reasonIn = (form?: HTMLFormElement) => form?.querySelector<HTMLInputElement>('[name="reason"]')
  const found = findEngagement(ordered, 'o')
  if (found) createCancelSheet(client as never)(found)
  const [first] = sheets
  reasonIn(first?.form)?.setAttribute('value', 'Rina is ill')
  // The message names the amount now held, and `money` is plain `String`, hence `5000` without
  // separators.
  await expect(first?.submit(first.form)).rejects.toThrow('5000')
  expect(reasonIn(sheets[1]?.form)?.value).toBe('Rina is ill')
})
