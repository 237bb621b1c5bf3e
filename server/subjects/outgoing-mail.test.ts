import { expect, test } from 'vitest'
import type { State } from '../../shared/state/model.ts'
import { command } from '../../shared/testing/shop.ts'
import { coffee, openTill } from '../testing.ts'

const HOUR = 3_600_000

test('a receipt and the summary of the day leave as mails, once, and the screens say so', async () => {
  const digest = { digestEnabled: true, digestTime: '07:00', digestRecipients: ['owner@shop.example'] }
  const stores = [{ id: 'main', name: 'Main', ...digest }]
  const { push, till, grant, owner, clock, mails, restart } = await openTill({ stores } as Partial<State>)
  mails.length = 0
  const sold = coffee({ grant })
  const asked = command('receipt.email', { saleId: sold.id, to: 'budi@example.com' }, { actor: 'ana', grant })
  expect(await push(sold, asked)).toEqual([200])

  clock.now += HOUR
  const status = async () => {
    const [, { state }] = await owner('GET /api/bootstrap')
    return (state as State).receiptRequests.map((row) => row.status)
  }
  expect(await status()).toEqual(['handed_off'])
  const text = expect.stringMatching(/Cash: Rp\s25\.000[\s\S]*Terima kasih/)
  expect(mails).toMatchObject([{ to: 'budi@example.com', text }])

  await till('POST /api/fleet/report', { hardware: { attention: [{ requestId: 'slip-1', state: 'outcome_unknown' }] } })
  clock.now += 24 * HOUR
  await owner('GET /api/bootstrap')
  await expect.poll(() => mails.length).toBe(2)
  expect(mails[1]).toMatchObject({
    to: 'owner@shop.example',
    text: expect.stringMatching(/25\.000[\s\S]*1 cetak/),
  })
  restart()
  clock.now += HOUR
  const [, answer] = await owner('GET /api/digest?storeId=main&day=2026-03-02')
  expect(answer).toMatchObject({ sending: true, deliveries: [{ to: 'owner@shop.example', status: 'sent' }] })
  expect(mails).toHaveLength(2)
})
