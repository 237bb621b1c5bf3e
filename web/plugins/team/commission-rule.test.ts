/*
 * Tests what the rule form sends when it is saved. Each test goes through `saveRule`, which fills
 * the real fields of the form in a fake page, so the tests cover the drawing of the choices as
 * well as the reading of them.
 */
import { expect, test, vi } from 'vitest'
import { upsert } from '../../../shared/testing/entities.ts'
import { command, item, NOON, run, shop } from '../../../shared/testing/shop.ts'
import { formWith } from '../../ui/fake-page.ts'
import type { Content } from '../../ui/html.ts'
import { openRuleForm } from './commission-rule.ts'

/** Opens the rule of a member who is switched off, and saves its form with other values. Returns what was sent. */
async function saveRule(values: Readonly<Record<string, string>>) {
  const rule = { id: 'r1', name: 'Ana', effectiveFrom: '2026-03-02', type: 'percent', value: 10, staffIds: ['ana'] }
  const state = run(
    shop({
      categories: [{ id: 'drinks', name: 'Drinks' }],
      items: [item('coffee', 25_000, { categoryId: 'drinks' })],
    }),
    command('plugins.enable', { id: 'team' }),
    command('team.commission.rule', rule),
    upsert('staff', { id: 'ana', active: false }),
  )
  const send = vi.fn()
  let saved: unknown
  const client = {
    state,
    role: () => 'owner',
    now: () => NOON,
    command: send,
    // Plays the modal: draws the body, types the values and submits at once. Fields that aren't in
    // `values` keep what the form was opened with.
    showModal(_title: string, body: Content, save: (form: HTMLFormElement) => unknown) {
      const form = formWith(body)
      for (const [name, value] of Object.entries(values)) {
        Object.assign(form.querySelector(`[name="${name}"]`) as HTMLInputElement, { value })
      }
      saved = save(form)
    },
  }
  openRuleForm(client as unknown as Parameters<typeof openRuleForm>[0], 'r1', () => undefined)
  // Saving is asynchronous, so `send` can be checked only when it has ended.
  await saved
  return send
}

test('a commission rule for a member who is switched off is never saved for everyone', async () => {
  const data = expect.objectContaining({ staffIds: ['ana'] })
  expect(await saveRule({ name: 'Ana, evenings' })).toHaveBeenCalledWith('team.commission.rule', data)
})

// With no values, the form goes back exactly as drawn, so this also fails if a field doesn't
// survive the round trip.
test('saving an unchanged commission rule creates no new version, which would restart its tiers', async () => {
  expect(await saveRule({})).not.toHaveBeenCalled()
})

test('a commission rule for an item doesn’t apply to the rest of its category', async () => {
  const data = expect.objectContaining({ itemIds: ['coffee'], categoryIds: [] })
  expect(await saveRule({ categoryId: 'drinks', itemId: 'coffee' })).toHaveBeenCalledWith('team.commission.rule', data)
})
