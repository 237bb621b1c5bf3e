/*
 * Checks when the prepaid report asks the server, what the address contains and what the device
 * answers by itself. A fake client writes sent changes and requested addresses into one list, so
 * that their order can be compared.
 */
import { expect, test } from 'vitest'
import { NOON, shop } from '../../shared/testing/shop.ts'
import { cardRef } from '../../shared/value/cards.ts'
import { createReportLoader } from './served-prepaid.ts'

/** Loads a report on a device with an unsent change. Returns what the server receives, in order. */
function loadReport(query: { code?: string }): string[] {
  const received: string[] = []
  const outbox = ['value.adjust']
  const client = {
    state: shop({ history: { partial: true } }),
    envelope: { principal: { kind: 'owner' }, outbox },
    page: {},
    now: () => NOON,
    networkDown: () => false,
    // Emptying the outbox puts its changes into the list ahead of the request, which waits for the
    // sync.
    sync: async () => received.push(...outbox.splice(0)),
    request: async (_method: string, path: string) => received.push(path),
  }
  createReportLoader(client as unknown as Parameters<typeof createReportLoader>[0], () => undefined)(query)
  // The request follows an `await` in the loader, so the tests poll this same array until it
  // arrives.
  return received
}

test('the code of a gift card is never sent as part of a web address', async () => {
  const received = loadReport({ code: 'GIFT1234' })
  await expect.poll(() => received.at(-1)).toContain(`code=${cardRef('GIFT1234')}`)
})

test('the prepaid report is requested after the changes of this device are sent', async () => {
  const received = loadReport({})
  await expect.poll(() => received).toEqual(['value.adjust', expect.stringContaining('kind=prepaid')])
})

test('without the server, the prepaid report is marked as lacking older movements', () => {
  // With the network down the loader doesn't get as far as `sync` or `request`, so this client has
  // neither.
  const client = { state: shop({ history: { partial: true } }), page: {}, now: () => NOON, networkDown: () => true }
  const load = createReportLoader(client as unknown as Parameters<typeof createReportLoader>[0], () => undefined)
  expect(load({}).lacksMoves).toBe(true)
})
