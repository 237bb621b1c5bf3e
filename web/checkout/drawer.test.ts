/*
 * Acts as `till-2`, whose current shift is `here`, and sells and voids one cash sale on each of
 * two shifts. The drawer stub collects the ids that `autoDrawer` lets through.
 */
import { expect, test } from 'vitest'
import { command, openShift, run, shop } from '../../shared/testing/shop.ts'
import { createDrawer } from './drawer.ts'

test('a till opens its drawer only for refunds from its own shift', async () => {
  const shifts = [openShift('bar', { deviceId: 'till-1' }), openShift('here', { deviceId: 'till-2', staffId: 'owner' })]
  const sell = (id: string, shiftId: string) => [
    command('sale.complete', {
      id,
      shiftId,
      lines: [{ itemId: 'coffee', quantity: 1 }],
      payments: [{ methodId: 'cash', amount: 25_000 }],
    }),
    command('sale.refund', {
      id: `back-${id}`,
      saleId: id,
      void: true,
      reason: 'Twice',
      lines: [{ lineId: 1, quantity: 1 }],
    }),
  ]
  const state = run(shop({ shifts }), ...sell('s1', 'bar'), ...sell('s2', 'here'))
  const opened: string[] = []
  const client = { state, envelope: { deviceId: 'till-2' }, can: () => true, t: String, currentShift: () => shifts[1] }
  const openDrawerFor = async ({ refId }: { refId: string }) => {
    opened.push(refId)
    // Any non-empty `skipped` ends `autoDrawer` without a toast, which this client doesn't have.
    return { skipped: 'none' }
  }
  const autoDrawer = createDrawer(client as unknown as Parameters<typeof createDrawer>[0], { openDrawerFor })
  // Shift `bar` belongs to `till-1` and isn't the current one, so this returns before the stub is
  // called.
  await autoDrawer('refund', 'back-s1')
  await autoDrawer('refund', 'back-s2')
  expect(opened).toEqual(['back-s2'])
})
