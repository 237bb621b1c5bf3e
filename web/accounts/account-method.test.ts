/*
 * Checks the notice and its button together: who is offered the button, what it sends, and that
 * the notice goes away once the method is active.
 */
import { expect, test } from 'vitest'
import { shop } from '../../shared/testing/shop.ts'
import { chargingNotice, createCharging } from './account-method.ts'

const tab = { id: 'tab', name: 'Kasbon', type: 'account' as const, active: false }

test('allowing charges to accounts switches the existing payment method on again', async () => {
  const sent: unknown[] = []
  const client = {
    state: shop({ paymentMethods: [tab] }),
    // Would turn up as the id below if a second method were created instead.
    uid: () => 'new',
    command: async (_: string, row: object) => sent.push(row),
    render: () => undefined,
    toast: () => undefined,
  }
  const { actions } = createCharging(client as unknown as Parameters<typeof createCharging>[0])
  // Looks for the button's action, as the notice itself also appears without permission.
  const offers = (state: typeof client.state, can: boolean) =>
    String(chargingNotice({ state, can: () => can } as Parameters<typeof chargingNotice>[0])).includes('allow-charges')

  expect([offers(client.state, true), offers(client.state, false)]).toEqual([true, false])
  await actions['allow-charges']()
  expect(sent).toEqual([{ ...tab, active: true }])
  expect(chargingNotice({ state: shop({ paymentMethods: [{ ...tab, active: true }] }), can: () => true })).toBe(false)
})
