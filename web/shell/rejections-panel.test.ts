/*
 * Draws the panel with a fake client and reads its text, for the local list as well as for the one
 * from the server. The envelope is passed by reference, so a test can change `lastSync` and draw
 * again to imitate a sync. The error texts come from the real `createErrorText`, so the wording is
 * tested too.
 */
import { expect, test, vi } from 'vitest'
import { command } from '../../shared/testing/shop.ts'
import { createErrorText } from '../client/error-text.ts'
import type { Envelope } from '../device/envelope.ts'
import { setLanguage } from '../i18n.ts'
import { plainText } from '../ui/html.ts'
import { createRejectionsPanel } from './rejections-panel.ts'

setLanguage('en')

const message = 'INVALID_ENUM: data.stationId must be one of kitchen'
/**
 * Shared by the local row and by the last server answer, so it has neither a command nor a sale.
 */
const refused = { id: 'r1', code: 'INVALID_ENUM', message, status: 409, at: '2026-03-02T04:00:00.000Z' }
/**
 * Cash is less than the total, so the row has to show both amounts.
 */
const sale = { total: 50_000, cash: 20_000, storeId: 'main', shiftId: null }
const rejected = [
  { ...refused, sale, command: command('sale.complete', { number: 'A-7' }, { deviceId: 'till-12345' }) },
]

/**
 * `online` is always true here, so the principal and the demo flag alone decide which list is
 * drawn. Each call of `text` draws the panel anew.
 */
function panelOf(envelope: Partial<Envelope>, request = vi.fn()) {
  const client = { envelope, page: { activeStore: 'main' }, request, render: vi.fn() }
  const nobody = () => false
  const errorText = createErrorText({
    state: () => null,
    maySetUp: nobody,
    isSelling: nobody,
    isPickup: nobody,
    isTill: nobody,
  })
  const texts = { errorText, money: (amount: number) => `Rp ${amount}` }
  const draw = createRejectionsPanel({ ...client, ...texts } as never, () => true)
  return { ...client, text: () => plainText(draw()) }
}

test('a till lists its own refused commands, and the demo lists none', () => {
  // A device sees its local list even though it is online.
  const till = { principal: { kind: 'device' }, rejected } as Partial<Envelope>
  const text = panelOf(till).text()
  const why = 'Preparation station: invalid value.'
  for (const part of ['#A-7 · Sale', why, 'This device', 'Rp 50000', 'of which Rp 20000 in cash', 'Pending']) {
    expect(text).toContain(part)
  }
  // The demo has the same refused row in its envelope, but must not list it.
  expect(panelOf({ ...till, demo: true }).text()).toContain('No refused operation.')
})

test('the owner’s list of refused commands is read from the server once after each sync', async () => {
  // The first request fails, and later ones return an empty list until the mock is changed.
  const request = vi.fn().mockRejectedValueOnce(new Error('no answer')).mockResolvedValue({ rows: [] })
  const envelope: Partial<Envelope> = { principal: { kind: 'owner' }, rejected, lastSync: 'one' }
  const panel = panelOf(envelope, request)
  // The first draw starts the request and can't have an answer yet. The panel asks for a render
  // once there is one.
  expect(panel.text()).toContain('Loading')
  await vi.waitFor(() => expect(panel.render).toHaveBeenCalled())
  expect(panel.text()).toContain('unavailable: no answer')
  // Two draws with the same `lastSync` must lead to one request, even though it failed. Otherwise
  // each render after a failure would send another.
  expect(request.mock.calls).toEqual([['GET', '/api/rejections?storeId=main']])
  // A new `lastSync` makes the next draw read again, which also clears the earlier error.
  envelope.lastSync = 'two'
  panel.text()
  await vi.waitFor(() => expect(panel.text()).toContain('No refused operation.'))

  // As a third-party server lists a refusal without a receipt and without money.
  request.mockResolvedValue({ rows: [{ ...refused, type: 'shift.close', deviceName: 'Bar' }] })
  // The dash stands for the missing amount. Pending follows it directly, because no cash line is
  // drawn.
  envelope.lastSync = 'three'
  panel.text()
  await vi.waitFor(() => expect(panel.text()).toMatch(/accepted\.Shift closing.*Bar—Pending$/))
})
