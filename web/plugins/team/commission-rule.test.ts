import { expect, test, vi } from 'vitest'
import { upsert } from '../../../shared/testing/entities.ts'
import { command, NOON, run, shop } from '../../../shared/testing/shop.ts'
import { formWith } from '../../ui/fake-page.ts'
import type { Content } from '../../ui/html.ts'
import { openRuleForm } from './commission-rule.ts'

test('a commission rule for a member who is switched off is never saved for everyone', async () => {
  const rule = { id: 'r1', name: 'Ana', effectiveFrom: '2026-03-02', type: 'percent', value: 10, staffIds: ['ana'] }
  const state = run(
    shop(),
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
    showModal(_title: string, body: Content, save: (form: HTMLFormElement) => unknown) {
      saved = save(formWith(body))
    },
  }
  openRuleForm(client as unknown as Parameters<typeof openRuleForm>[0], 'r1', () => undefined)
  await saved
  expect(send).toHaveBeenCalledWith('team.commission.rule', expect.objectContaining({ staffIds: ['ana'] }))
})
