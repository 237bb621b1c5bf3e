/*
 * Checks that `runPlan` narrows a refused import down to the bad row, saves the others and still
 * reports the error. A small client runs each command on a local state, so planning again shows
 * what is left.
 */
import { expect, test } from 'vitest'
import { exportConfig } from '../../shared/setup/config-export.ts'
import { configPlan } from '../../shared/setup/config-plan.ts'
import { createState } from '../../shared/setup/new-shop.ts'
import { command, item, run, shop } from '../../shared/testing/shop.ts'
import type { Client } from '../client/client.ts'
import { runPlan } from './run-plan.ts'

test('importing a file leaves out a row that is refused, and keeps all others', async () => {
  // The menu offers the cake as its default choice, which is refused now that the cake has a
  // variable price.
  const choices = [{ itemId: 'cake', supplement: 0, isDefault: true as const }]
  const menu = { allocation: 'list' as const, steps: [{ id: 'bite', name: 'Bite', min: 1, max: 1, choices }] }
  // Its price became free after the set menu was made.
  const cake = item('cake', 0, { variablePrice: true })
  // A valid row follows the refused one, to show that the import goes on after it.
  const items = [item('coffee', 25_000), cake, item('break', 40_000, { menu }), item('tea', 15_000)]
  const file = exportConfig(shop({ items }), { catalogue: true })

  let state = createState()
  const client = {
    async command(type: string, data: object, more: object) {
      state = run(state, command(type, { ...data }, more))
    },
  } as unknown as Client
  // A function, because the second call must compare the file with the state after the import.
  const plan = () => configPlan(state, file).commands
  await expect(runPlan(client, plan())).rejects.toThrow('MENU_INVALID')
  expect(state.items.map(({ id }) => id).sort()).toEqual(['cake', 'coffee', 'tea'])
  expect(plan().map(({ ref }) => ref)).toEqual(['break'])
})
