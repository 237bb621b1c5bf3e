import { expect, test } from 'vitest'
import { NOON, shop } from '../../shared/testing/shop.ts'
import { cardRef } from '../../shared/value/cards.ts'
import { createReportLoader } from './served-prepaid.ts'

test('the code of a gift card is never sent as part of a web address', async () => {
  const asked: string[] = []
  const client = {
    state: shop({ history: { partial: true } }),
    envelope: { principal: { kind: 'owner' } },
    now: () => NOON,
    networkDown: () => false,
    request: async (_method: string, path: string) => asked.push(path),
  }
  createReportLoader(
    client as unknown as Parameters<typeof createReportLoader>[0],
    () => undefined,
  )({ code: 'GIFT1234' })
  expect(asked).toHaveLength(1)
  expect(asked[0]).toContain(`code=${cardRef('GIFT1234')}`)
})
