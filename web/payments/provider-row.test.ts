/*
 * Checks that a tip stops a provider's payment before anything is requested, which is why an empty
 * client and empty dependencies are enough.
 */
import { expect, test } from 'vitest'
import { addRow, type PayExtra, type PaySession } from '../checkout/pay-session.ts'
import type { Client } from '../client/client.ts'
import { createProviderRow, type ProviderDeps } from './provider-row.ts'

test('a card terminal isn’t asked for a payment with a tip, which it can’t take', () => {
  const { extra } = createProviderRow({} as Client, {} as ProviderDeps)
  const tip: PayExtra = { name: 'tip', tip: () => 3_000 }
  // Without methods, the QRIS limit is skipped and the tip check decides.
  const session = { methods: [], rows: [], extras: [extra, tip] } as unknown as PaySession
  const row = addRow(session, 'terminal', 117_000)
  expect(() => extra.provider?.collect(row, session)).toThrow('takes no tip')
})
