/*
 * Drives the change sheet against a small in-memory client and checks that saving a new pickup day
 * turns a no-show into an order to make. The client folds each command into its own state, so a
 * later read sees what an earlier command did. Its `showModal` only stores its arguments, which
 * lets the test fill in the form and call the save function itself.
 */
import { expect, test } from 'vitest'
import type { Command } from '../../shared/state/command.ts'
import type { State } from '../../shared/state/model.ts'
import { command, run } from '../../shared/testing/shop.ts'
import { studio } from '../../shared/testing/studio.ts'
import type { Client } from '../client/client.ts'
import { formWith } from '../ui/fake-page.ts'
import type { Markup } from '../ui/html.ts'
import { createChangeOrder } from './change-order.ts'

type Sheet = [title: string, body: Markup, save: (form: HTMLFormElement) => Promise<void>]

test('moving the pickup of an order that was a no-show makes it an order to make again', async () => {
  const settings = { ...studio().settings, orders: { enabled: true } } as State['settings']
  const at = '2026-03-07T09:30:00.000Z'
  const order = { id: 'o', kind: 'order', customerId: 'sari', dueAt: at, lines: [{ itemId: 'class', quantity: 1 }] }
  const noShow = command('engagement.status', { id: 'o', status: 'no_show' }, { at })
  let sheet: unknown
  const doNothing = () => undefined
  const client = {
    state: run(studio({ settings }), command('engagement.save', order), noShow),
    money: String,
    now: () => at,
    async command(type: string, data: Command['data']) {
      client.state = run(client.state, command(type, data, { at }))
    },
    showModal(...content: unknown[]) {
      sheet = content
    },
    closeModal: doNothing,
    render: doNothing,
    toast: doNothing,
  }
  const deps = { resetBasket: doNothing, catalog: () => client.state, openSheet: doNothing }
  // If the state held no order, `sheet` would stay undefined and unpacking it below would throw,
  // so the test can't pass without opening the sheet.
  for (const row of client.state.engagements ?? [])
    createChangeOrder(client as unknown as Client, deps).changeOrder(row)
  const [, body, save] = sheet as Sheet
  const form = formWith(body)
  // Only the day changes. The expected `dueAt` therefore keeps 09:30 and moves from 7 to 9 March.
  form.querySelector('[name="dueDate"]')?.setAttribute('value', '2026-03-09')
  await save(form)
  expect(client.state.engagements).toMatchObject([{ status: 'to_make', dueAt: '2026-03-09T09:30:00.000Z' }])
})
