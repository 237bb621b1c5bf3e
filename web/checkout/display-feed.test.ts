/*
 * Checks what the customer display is told at each stage of a sale: basket, printed bill, running
 * payment and thanks. Each test builds a fake till, puts the till or the shared `shown` object
 * into one state, and compares the snapshot that the feed computes from it. The feed reads `shown`
 * through callbacks, so a test can change the state between two snapshots without building a new
 * feed.
 */
import { expect, test } from 'vitest'
import type { PaymentMethod } from '../../shared/schemas/payment-methods.ts'
import type { State } from '../../shared/state/model.ts'
import { item, NOON } from '../../shared/testing/shop.ts'
import type { Thanks } from '../device/display/snapshot.ts'
import { fakeTill } from '../till/fake-till.ts'
import { createDisplayFeed, type ShownBill } from './display-feed.ts'
import { openSession } from './open-session.ts'
import { addRow, type PayRow, type PaySession } from './pay-session.ts'

const WALLET = { id: 'wallet', name: 'Dompet', type: 'other', active: true, surchargePercent: 2 } as PaymentMethod
const REF = `media:${'a'.repeat(64)}`
const QRIS = { id: 'qris', name: 'QRIS', type: 'qris', active: true, qrImage: REF } as PaymentMethod

function createDisplayTill(more: Partial<State> = {}, tip = 0) {
  const items = [item('fish', 100_000), item('tea', 50_000)]
  // `more` is spread last, so a test can replace the items or payment methods as well as add
  // tickets or settings.
  const till = fakeTill({ items, paymentMethods: [QRIS, WALLET], ...more })
  const { client, page, basket } = till
  const shown = { session: null as PaySession | null, bill: null as ShownBill | null, thanks: null as Thanks | null }
  const pictures: string[] = []
  const { displaySnapshot } = createDisplayFeed(client, {
    basket,
    payment: () => shown.session,
    billShown: () => shown.bill,
    paidInfo: () => shown.thanks,
    // Records each address, so that a test can count how often a picture is read.
    async readPicture(address) {
      pictures.push(address)
      return 'data:image/png;base64,AAAA'
    },
    smallPicture: async () => 'data:image/jpeg;base64,AA',
    update: () => undefined,
  })
  function pay(): PaySession {
    // Only the row with id 1 carries the tip, so a split payment doesn't count it twice.
    const extras = [{ name: 'tip', tip: ({ id }: PayRow) => (id === 1 ? tip : 0) }]
    // The session takes the basket as it is now, so dishes must be tapped, or the page filled,
    // before `pay` is called.
    shown.session = openSession(client, { payload: basket.salePayload(), catalog: client.state, extras })
    return shown.session
  }
  return { ...till, page, shown, pictures, pay, displaySnapshot }
}

test('the customer display shows fees, tip and the amount due during a payment', () => {
  const { tap, pay, displaySnapshot } = createDisplayTill({}, 2_500.7)
  tap('fish', 'tea')
  const session = pay()
  Object.assign(session.rows[0] ?? {}, { methodId: 'qris', amount: 60_000 })
  addRow(session, 'wallet', 100_000)
  const { due, payment, charges, total } = displaySnapshot()
  // The second payment pays 90,000, and its fee is based on that.
  expect(charges).toEqual([
    { kind: 'fee', label: 'Dompet fee (2%)', amount: 1_800 },
    { kind: 'tip', label: 'Tip', amount: 2_500 },
  ])
  // The total leaves out fees and tip. The amount due is 150,000 + 1,800 + 2,500.7 = 154,300.7,
  // and keeps the fraction that the tip line above drops.
  expect([total, Math.floor(due ?? 0)]).toEqual([150_000, 154_300])
  expect(payment).toMatchObject({ method: 'Dompet', split: true })
})

test('the customer display subtracts paid shares from the amount due', () => {
  const lines = [{ id: 'l1', itemId: 'fish', quantity: 1 }]
  const { page, pay, displaySnapshot } = createDisplayTill({ tickets: [{ id: 't1', lines }] } as never)
  // The basket gets its own copy, so that a change to it can't reach the lines of the ticket.
  Object.assign(page, { basket: structuredClone(lines), currentTicket: 't1' })
  pay().held = 40_000
  expect([displaySnapshot().total, displaySnapshot().due]).toEqual([100_000, 60_000])
})

test('the customer display gets the QRIS code and a small logo once their pictures are loaded', async () => {
  const logoDataUrl = `data:image/png;base64,${'A'.repeat(90_000)}`
  const { tap, pay, displaySnapshot, pictures } = createDisplayTill({ settings: { logoDataUrl } as never })
  tap('tea')
  Object.assign(pay().rows[0] ?? {}, { methodId: 'qris' })
  expect(displaySnapshot().payment).not.toHaveProperty('qrisImage')
  // Asks again while the picture is still loading. This must not start a second read, so
  // `pictures` holds the address once.
  displaySnapshot()
  await Promise.resolve()
  expect(displaySnapshot().payment).toMatchObject({ qrisImage: 'data:image/png;base64,AAAA' })
  expect(pictures).toEqual([REF])
  expect(displaySnapshot().store.logo).toBe('data:image/jpeg;base64,AA')
})

test('the customer display shows a bill for three minutes, unless a new basket or payment replaces it', () => {
  const lines = [{ id: 'l1', itemId: 'fish', quantity: 1 }]
  const { tap, shown, clock, reset, displaySnapshot } = createDisplayTill({ tickets: [{ id: 't1', lines }] } as never)
  shown.bill = { ticketId: 't1', version: 2, copyIndex: 0, split: [{ n: 2, amount: 50_000 }], at: Date.parse(NOON) }
  // The basket is empty here, so the 100,000 comes from the lines of the ticket, not from the
  // 50,000 of the split.
  expect(displaySnapshot()).toMatchObject({ phase: 'basket', bill: { version: 2 }, total: 100_000 })
  tap('tea')
  expect(displaySnapshot()).toMatchObject({ total: 50_000 })
  reset()
  shown.thanks = { paid: 50_000, change: 0 }
  expect(displaySnapshot().phase).toBe('paid')
  shown.thanks = null
  // Exactly three minutes after the bill's `at`, the display must already be idle, although
  // `shown.bill` is still set.
  clock.now = new Date(Date.parse(NOON) + 180_000).toISOString()
  expect(displaySnapshot().phase).toBe('idle')
})
