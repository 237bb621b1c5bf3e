import { expect, test } from 'vitest'
import type { PaySession } from '../checkout/pay-session.ts'
import { createTableMoney } from './table-money.ts'

test('money that is on a receipt is no longer offered to the next guests of its table', async () => {
  const sales: object[] = []
  const heard = { id: 'pay-1', methodId: 'terminal', amount: 31_000, hasCome: true, tables: ['t1'] }
  const client = {
    envelope: { shop: 'warung' },
    state: { sales, paymentMethods: [], settings: {} },
    page: { currentTicket: 't1' },
    networkDown: () => false,
    money: String,
    request: async () => ({ tables: [heard] }),
  }
  const session = { rows: [{ id: 1, amount: 25_000, came: null }], extras: [], methods: [] } as unknown as PaySession
  const { extra, refresh } = createTableMoney(client as never, {
    session: () => session,
    paint: () => undefined,
    ownIds: () => [],
    bookShare: async () => undefined,
  })
  await refresh()
  expect(String(extra.news?.(session))).toContain('pay-use-here')

  // What a guest has paid here meanwhile stays beside it.
  const own = { id: 'slip', amount: 25_000 }
  Object.assign(session.rows[0] ?? {}, { came: own })
  await extra.actions?.['pay-use-here']?.({ dataset: { id: 'pay-1' } } as never)
  expect(session.rows.map(({ came }) => came)).toEqual([own, { id: 'pay-1', amount: 31_000 }])
  session.rows.push({ amount: 5_000, came: null } as never)

  client.state = { ...client.state, sales: [{ id: 's1', payments: [{ attemptId: 'pay-1' }] }] }
  expect(String(extra.news?.(session))).not.toContain('pay-use-here')
})
