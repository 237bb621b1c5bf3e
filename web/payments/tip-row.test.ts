import { expect, test } from 'vitest'
import type { SaleRow } from '../../shared/receipts/rows.ts'
import { command, NOON, run, shop } from '../../shared/testing/shop.ts'
import { openSession } from '../checkout/open-session.ts'
import { changeMethod, keepExactAmounts, rowDue } from '../checkout/pay-amounts.ts'
import { addRow, type OpenSheet } from '../checkout/pay-session.ts'
import { payFigures } from '../checkout/rehearsal.ts'
import { saleData } from '../checkout/sale-data.ts'
import type { Client } from '../client/client.ts'
import { createPageMemory } from '../client/page-memory.ts'
import { t } from '../i18n.ts'
import { createTipRow } from './tip-row.ts'

/** A coffee and a tea, 40,000 in all, and what was chosen beside the payment. */
function sheet() {
  const state = shop({ stores: [{ id: 'main', name: 'Main', tipsEnabled: true }] })
  const page = createPageMemory()
  const client = {
    state,
    page,
    t,
    money: String,
    uid: () => 's1',
    now: () => NOON,
    networkDown: () => false,
    actor: () => 'ana',
    currentShift: () => undefined,
  } as unknown as Client
  const lines = ['coffee', 'tea'].map((itemId) => ({ itemId, quantity: 1 }))
  const payload = { lines, storeId: 'main' }
  const open = { session: () => session, adjust: (work: () => void) => keepExactAmounts(session, work) }
  const extras = createTipRow(client, open as unknown as OpenSheet)
  const session = openSession(client, { payload, catalog: state, extras })
  const tip = (amount: number) => extras[0]?.actions?.['pay-tip']?.({ dataset: { id: String(amount) } } as never)
  const typeTip = (value: string) => extras[1]?.input?.[0]?.run({ value } as never, {} as never)
  function sold(): SaleRow {
    const data = saleData(session, { ...client, payload, number: 'A1-1' })
    return run(state, command('sale.complete', { ...data })).sales[0] as SaleRow
  }
  return {
    session,
    tip,
    giveTo: (id: string) => extras[0]?.actions?.['pay-tip-staff']?.({ dataset: { id } } as never),
    typeTip,
    sold,
    field: () => /value="(.*?)"/.exec(String(extras[1]?.billFields?.(session)))?.[1],
    drawn: () => String(extras[0]?.billFields?.(session)),
    gaps: (at = 0) => extras.flatMap((extra) => extra.missing?.(session.rows[at] as never, session) ?? []),
  }
}

const paid = ({ payments }: SaleRow) => payments.map(({ amount, tip, tendered }) => [amount, tip ?? 0, tendered ?? 0])

test('a tip is added to exact cash, or taken from the change', () => {
  const exact = sheet()
  exact.tip(5_000)
  expect(payFigures(exact.session)).toMatchObject({ remaining: 0, change: 0, collect: 45_000 })
  expect(paid(exact.sold())).toEqual([[40_000, 5_000, 45_000]])

  const note = sheet()
  Object.assign(note.session.rows[0] as object, { amount: 50_000 })
  note.tip(5_000)
  expect(payFigures(note.session).change).toBe(5_000)
  expect(note.sold()).toMatchObject({ change: 5_000, tip: 5_000 })
  // More than the guest has handed over.
  note.tip(12_000)
  expect(note.gaps()).toEqual([t('tip.cashShort')])
})

test('a tip names its default staff member until another one is chosen', () => {
  const { tip, giveTo, drawn } = sheet()
  tip(5_000)
  expect(drawn()).toContain(`${t('tip.staff')} · Ana`)
  giveTo('owner')
  expect(drawn()).not.toContain(`${t('tip.staff')} · `)
})

test('each guest’s tip goes to the chosen staff member, or else to the one who sells', () => {
  const { session, tip, giveTo, sold } = sheet()
  const [first] = session.rows
  const second = addRow(session, 'cash', 20_000)
  Object.assign(first as object, { amount: 20_000, share: 20_000 })
  second.share = 20_000
  session.activeId = first?.id ?? 0
  tip(10_000)
  session.activeId = second.id
  tip(2_000)
  giveTo('owner')
  expect(sold().tipStaff).toEqual([
    { staffId: 'owner', amount: 2_000 },
    { staffId: 'ana', amount: 10_000 },
  ])
})

test('a guest who pays with a large note gets the change and gives the tip, also if others pay later', () => {
  const { session, tip, drawn, sold } = sheet()
  Object.assign(session.rows[0] as object, { share: 20_000, amount: 30_000 })
  tip(4_000)
  Object.assign(addRow(session, 'cash'), { share: 20_000, amount: 20_000 })
  expect(payFigures(session).change).toBe(6_000)
  // Nobody may keep the change of another.
  expect(drawn()).not.toContain('pay-tip-change')
  expect(paid(sold())).toEqual([
    [20_000, 0, 0],
    [20_000, 4_000, 30_000],
  ])
})

test('guests who pay separately each give their own tip', () => {
  const { session, tip, sold } = sheet()
  const [first] = session.rows
  Object.assign(first as object, { share: 25_000, amount: 25_000 })
  tip(2_000)
  const second = addRow(session, 'cash')
  Object.assign(second, { share: 15_000 })
  changeMethod(session, second, session.methods.find(({ type }) => type === 'card') as never)
  second.amount = rowDue(session, second)
  tip(3_000)
  expect(session.rows.map(({ amount }) => amount)).toEqual([27_000, 15_000])
  expect(paid(sold())).toEqual([
    [15_000, 3_000, 0],
    [25_000, 2_000, 27_000],
  ])
})

test('a tip in cash doesn’t change the card payment of another guest', () => {
  const { session, tip } = sheet()
  const [first] = session.rows
  changeMethod(session, first as never, session.methods.find(({ type }) => type === 'card') as never)
  Object.assign(first as object, { amount: 25_000 })
  addRow(session, 'cash').amount = 15_000
  tip(5_000)
  expect(session.rows.map(({ amount }) => amount)).toEqual([25_000, 20_000])
})

test('a payment that is only a tip joins other cash, and is refused if there is none', () => {
  const { session, tip, gaps, drawn, sold } = sheet()
  const [first] = session.rows
  Object.assign(addRow(session, 'cash'), { amount: 5_000 })
  tip(5_000)
  expect(paid(sold())).toEqual([[40_000, 5_000, 45_000]])
  changeMethod(session, first as never, session.methods.find(({ type }) => type === 'card') as never)
  expect([gaps(0), gaps(1)]).toEqual([[], [t('tip.afterwards')]])
  session.total = 0
  expect([drawn(), payFigures(session).tips, gaps(1)]).toEqual(['', 0, []])
  // What has come goes back with it.
  Object.assign(session.rows[1] as object, { came: { id: 'm1', amount: 5_000, seen: true } })
  expect(payFigures(session).tips).toBe(5_000)
})

test('the field for another tip amount shows the tip of the selected payment', () => {
  const { session, typeTip, field } = sheet()
  Object.assign(session.rows[0] as object, { share: 25_000, amount: 25_000 })
  typeTip('7000')
  expect(field()).toBe('7000')
  Object.assign(addRow(session, 'cash'), { share: 15_000, amount: 15_000 })
  typeTip('')
  expect(field()).toBe('')
})

test('"No tip" removes only the tip of the selected payment, also if its method takes none', () => {
  const { session, tip, gaps } = sheet()
  tip(5_000)
  session.methods = [...session.methods, { id: 'villa', name: 'Villa', type: 'account' }]
  const second = addRow(session, 'cash')
  tip(2_000)
  second.methodId = 'villa'
  expect(gaps(1)).toEqual([t('tip.offAccount')])
  tip(0)
  expect([gaps(1), payFigures(session).tips]).toEqual([[], 5_000])
})

test.each([
  ['a deposit', { id: 'ahead', type: 'deposit' }, null],
  [
    'a payment confirmed by a provider',
    { id: 'terminal', type: 'card', provider: 'edc' },
    { id: 'a1', amount: 40_000 },
  ],
])('%s has no tip, though one was chosen while the method was cash', (_, method, came) => {
  const { session, tip, gaps } = sheet()
  tip(5_000)
  const methods = [{ ...method, name: method.id }]
  const basket = [{ itemId: 'coffee', quantity: 1, pickupEngagementId: 'o' }]
  Object.assign(session, { methods, basket })
  Object.assign(session.rows[0] as object, { methodId: method.id, came })
  expect([gaps(), payFigures(session).tips]).toEqual([[], 0])
})
