import { expect, test } from 'vitest'
import { PAYMENT_PRESETS } from '../../shared/schemas/payment-methods.ts'
import type { State } from '../../shared/state/model.ts'
import { command } from '../../shared/testing/shop.ts'
import { coffee, openTill, PIN, pinHash, pinSalt } from '../testing.ts'

const TERMINAL = { id: 'terminal', name: 'Terminal', type: 'card', provider: 'fake', active: true } as const
const LINES = [{ id: 'l1', itemId: 'coffee', quantity: 2 }]

/** A till, and the office, which hears all and takes nothing. */
async function openTable() {
  const made = await openTill({
    settings: { orders: { enabled: true } } as State['settings'],
    customers: [{ id: 'rina', name: 'Rina', active: true }],
    paymentMethods: [...PAYMENT_PRESETS, TERMINAL] as State['paymentMethods'],
  })
  const { push, grant, till, owner } = made
  const own = { actor: 'ana', grant }
  await push(command('ticket.save', { id: 't1', name: 'Table 1', lines: LINES }, own))
  const row = { id: 'tick-1234', ticketId: 't1', saleId: 's1', methodId: 'qris', amount: 50_000, hasCome: true }
  const tell = async (money: readonly object[], more: object = { staffId: 'ana', grant }) =>
    (await till('POST /api/payments/tables', { money, ...more }))[1]
  const heard = async () => {
    const [, { tables }] = await owner('POST /api/payments/tables', { money: [], deviceId: 'office' })
    return (tables as Array<{ id: string; hasCome: boolean }>).map(({ id, hasCome }) => [id, hasCome])
  }
  const left = async () => {
    const [, { exceptions }] = await owner('GET /api/payments/exceptions')
    return exceptions as Array<{
      id: string
      attemptId: string
      table: string
      attempt: { amount: number }
      atCounter: boolean
    }>
  }
  const paid = (id: string, payments: readonly object[]) =>
    push(coffee(own, { id, ticketId: 't1', lines: LINES, payments }))
  /** The owner types their PIN over it. */
  async function handOut(amount: number, moneyId: string, id: string = crypto.randomUUID()) {
    const [, approver] = await till('POST /api/staff/grant', { staffId: 'owner', pin: PIN, deviceId: 'till-1' })
    const approval = {
      staffId: 'owner',
      grant: String(approver.grant),
      actions: [{ action: 'refund' as const, amount }],
    }
    const out = command('cash.move', { id, shiftId: 'of-ana', type: 'out', amount, reason: 'Back', moneyId }, own)
    expect(await push(out)).toEqual([409, 'APPROVAL_REQUIRED'])
    return push({ ...out, approval })
  }
  return { ...made, own, row, tell, heard, left, paid, handOut }
}

test('what a till takes for a table is known to all others until it is booked', async () => {
  const { row, tell, heard, left, paid, clock, journal } = await openTable()
  await tell([{ ...row, hasCome: false }])
  expect(await heard()).toEqual([['tick-1234', false]])
  // Its cashier has gone home with the code on the screen.
  clock.now += 11 * 60_000
  expect(await heard()).toEqual([])
  await tell([row])
  expect(await heard()).toEqual([['tick-1234', true]])
  expect(await paid('s1', [{ methodId: 'qris', amount: 50_000, verified: true }])).toEqual([200])
  expect([await heard(), await left()]).toEqual([[], []])
  // An entry is kept for years: money that found its receipt never had one.
  expect(journal.rows.filter((kept) => kept.kind === 'row' && kept.list === 'payment-exceptions')).toEqual([])
})

test('whoever says that money came may take it, and is named by their own grant', async () => {
  const { own, push, row, till, tell, owner } = await openTable()
  const budi = { id: 'budi', name: 'Budi', role: 'waiter', active: true }
  const hire = (more: object) => {
    const commands = [command('entity.upsert', { ...budi, pinHash, pinSalt, ...more }, { entity: 'staff' })]
    return owner('POST /api/commands', { commands })
  }
  const signIn = async () => {
    const [, { grant }] = await till('POST /api/staff/grant', { staffId: 'budi', pin: PIN, deviceId: 'till-1' })
    return { staffId: 'budi', grant }
  }
  const by = async () => {
    const [, { tables }] = await owner('POST /api/payments/tables', { money: [], deviceId: 'office' })
    return (tables as Array<{ by?: string }>).map((told) => told.by)
  }
  await push(command('shift.open', { id: 'of-ana', staffId: 'ana', startingCash: 0 }, own))
  const money = [{ ...row, shiftId: 'of-ana' }]
  await hire({})
  expect([(await tell(money, {})).code, (await tell(money, await signIn())).code, await by()]).toEqual([
    'STAFF_GRANT_REQUIRED',
    'STAFF_PERMISSION_DENIED',
    [],
  ])
  await hire({ role: 'manager' })
  await tell(money, await signIn())
  // Nobody has to be there for what was said already.
  expect([(await tell(money, {})).code, await by()]).toEqual([undefined, ['Budi']])
})

test('a table that closes without money that came raises it once, with its name, and is settled for both sides', async () => {
  const { row, tell, left, paid, owner } = await openTable()
  await tell([row])
  await paid('s2', [{ methodId: 'cash', amount: 50_000 }])
  const [entry, ...more] = await left()
  expect([entry, more]).toMatchObject([{ table: 'Table 1', atCounter: true, attempt: { amount: 50_000 } }, []])

  const settled = { resolution: 'refunded', note: 'In cash' }
  await owner(`POST /api/payments/exceptions/${entry?.id}/resolve`, settled)
  expect([(await tell([row])).settled, await left()]).toEqual([['tick-1234'], []])

  // Of another, the till itself says that it is gone.
  await tell([{ ...row, id: 'tick-5678' }])
  expect(await left()).toHaveLength(1)
  await tell([])
  expect(await left()).toEqual([])
})

test('a card charged at a till that died is read of, and another is taken all the same', async () => {
  const { row, till, grant, owner, heard, left, paid } = await openTable()
  const { hasCome: _, ...asked } = { ...row, methodId: 'terminal', staffId: 'ana', grant }
  const charge = async (more: object) => {
    const [status, { code }] = await till('POST /api/payments/attempts', { ...asked, ...more })
    return code ?? status
  }
  expect(await charge({ id: 'charge-1' })).toBe(200)
  await owner('POST /api/provider/transactions/charge-1', { deed: 'pay' })
  expect(await heard()).toEqual([['charge-1', true]])
  expect(await charge({ id: 'charge-2', saleId: 's2' })).toBe('PAYMENT_TABLE_CHARGED')
  expect(await charge({ id: 'charge-2', saleId: 's2', knows: ['charge-1'] })).toBe(200)
  await owner('POST /api/provider/transactions/charge-2', { deed: 'pay' })
  await paid('s2', [{ methodId: 'terminal', amount: 50_000, attemptId: 'charge-2' }])
  expect(await left()).toMatchObject([{ attemptId: 'charge-1', table: 'Table 1' }])
})

test('who pays one half of a divided table is no news at the other, and is told of once their own half closes', async () => {
  const { own, push, row, tell, left, owner } = await openTable()
  const half = { id: 't1', newId: 't2', name: 'Friend', lines: [{ lineId: 'l1', quantity: 1 }], expectedRevision: 1 }
  const known = async () => (await owner('POST /api/payments/tables', { money: [], deviceId: 'office' }))[1].tables
  await tell([{ ...row, id: 'both-1234' }])
  expect(await push(command('ticket.split', half, own))).toEqual([200])
  expect(await known()).toMatchObject([{ tables: ['t1', 't2'] }])

  await tell([row])
  expect(await known()).toMatchObject([{ tables: ['t1'] }])
  const paid = { id: 's2', ticketId: 't1', lines: [{ ...LINES[0], quantity: 1 }] }
  expect(await push(coffee(own, { ...paid, payments: [{ methodId: 'cash', amount: 25_000 }] }))).toEqual([200])
  expect(await left()).toMatchObject([{ attemptId: row.id, table: 'Table 1' }])
})

test('a card that pays once its till was closed is told at once, until a sale counts it', async () => {
  const { own, push, row, till, grant, owner, left, paid } = await openTable()
  expect(await push(command('shift.open', { id: 'late', staffId: 'ana', startingCash: 0 }, own))).toEqual([200])
  const asked = { id: 'charge-1', ticketId: row.ticketId, shiftId: 'late', methodId: 'terminal', amount: 50_000 }
  await till('POST /api/payments/attempts', { ...asked, saleId: 's1', staffId: 'ana', grant })
  expect(await push(command('shift.close', { id: 'late', actualCash: 0 }, own))).toEqual([200])
  expect(await left()).toEqual([])
  await owner('POST /api/provider/transactions/charge-1', { deed: 'pay' })
  expect(await left()).toMatchObject([{ code: 'WITHOUT_SALE', table: 'Table 1', shiftId: 'late' }])
  await paid('s1', [{ methodId: 'terminal', amount: 50_000, attemptId: 'charge-1' }])
  expect(await left()).toEqual([])
})

test('a card charged before its order had a name is known to whoever opens that order, and told when it closes', async () => {
  const { row, till, grant, owner, heard, left, paid } = await openTable()
  const asked = { id: 'charge-1', saleId: 's1', methodId: 'terminal', amount: 50_000, staffId: 'ana', grant }
  await till('POST /api/payments/attempts', asked)
  expect(await heard()).toEqual([])
  await till('POST /api/payments/tables', { money: [], aside: [{ id: 'charge-1', ticketId: row.ticketId }] })
  expect(await heard()).toEqual([['charge-1', false]])
  await owner('POST /api/provider/transactions/charge-1', { deed: 'pay' })
  await paid('s2', [{ methodId: 'cash', amount: 50_000 }])
  expect(await left()).toMatchObject([{ attemptId: 'charge-1', table: 'Table 1' }])
})

test('what a customer ordered ahead is handed over at one till, and another hears of its money', async () => {
  const { own, push, row, tell, heard, left } = await openTable()
  const order = { id: 'o1', kind: 'order', customerId: 'rina', dueAt: '2026-03-07T09:30:00.000Z' }
  const lines = [{ itemId: 'coffee', quantity: 2 }]
  expect(await push(command('engagement.save', { ...order, lines }, own))).toEqual([200])
  await tell([{ ...row, ticketId: 'o1' }])
  expect(await heard()).toEqual([['tick-1234', true]])
  const goods = { customerId: 'rina', engagementId: 'o1', lines: [{ ...lines[0], engagementLineId: 1 }] }
  const payments = [{ methodId: 'cash', amount: 50_000 }]
  expect(await push(command('sale.complete', { id: 's2', ...goods, payments }, own))).toEqual([200])
  expect(await left()).toMatchObject([{ attemptId: 'tick-1234', table: 'Rina' }])
})

test('money goes back once, out of one drawer, and no receipt counts it then; what a till has lost is still looked for', async () => {
  const { own, push, row, tell, left, paid, handOut } = await openTable()
  await push(command('shift.open', { id: 'of-ana', staffId: 'ana', startingCash: 0 }, own))
  await tell([row])
  await paid('s2', [{ methodId: 'cash', amount: 50_000 }])
  const back = (amount: number) => handOut(amount, row.id)
  expect(await back(60_000)).toEqual([409, 'PAYMENT_ALREADY_ALLOCATED'])
  expect([await back(20_000), (await left()).map(({ attempt }) => attempt.amount)]).toEqual([[200], [30_000]])
  expect([await back(30_000), await back(1), await left()]).toEqual([[200], [409, 'PAYMENT_ALREADY_ALLOCATED'], []])

  const lost = { ...row, id: 'tick-5678', ticketId: null, saleId: 's3' }
  await tell([lost])
  await tell([], { gone: [] })
  expect(await left()).toMatchObject([{ attemptId: lost.id, code: 'WITHOUT_SALE' }])
  const payments = [{ methodId: 'qris', amount: 50_000, verified: true, moneyId: lost.id }]
  expect([await push(coffee(own, { id: 's3', lines: LINES, payments })), await left()]).toEqual([[200], []])
})

test('what guests paid too much between two tills is theirs until somebody hands it out', async () => {
  const { own, push, left, handOut, shop } = await openTable()
  await push(command('shift.open', { id: 'of-ana', staffId: 'ana', startingCash: 0 }, own))
  const share = { id: 'share-1', ticketId: 't1', methodId: 'cash', amount: 20_000, shiftId: 'of-ana' }
  expect(await push(command('ticket.pay', share, own))).toEqual([200])
  const whole = { methodId: 'qris', amount: 50_000, verified: true }
  expect(
    await push(coffee(own, { id: 's2', ticketId: 't1', lines: LINES, payments: [whole], expectedPaid: 0 })),
  ).toEqual([200])
  const [entry] = await left()
  expect(entry).toMatchObject({ attemptId: 's2:owed', table: 'Table 1', attempt: { amount: 20_000 }, atCounter: true })
  const out = () => handOut(20_000, 's2:owed', 'back-1')
  // The answer was lost, and the till says it again.
  expect([await out(), await out(), await left()]).toEqual([[200], [200], []])
  expect(shop().state.cashMovements).toHaveLength(1)
})
