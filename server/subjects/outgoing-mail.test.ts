/*
 * Checks the emails that the server sends: receipts, account statements and the daily summary of a
 * store. The tests put commands into the shop, move the clock and make a request, after which the
 * array mails shows what was sent. That array is emptied in place, since a new one would not
 * receive the server's mails. Summaries are awaited with expect.poll, as they may arrive after the
 * answer to the request.
 */
import { expect, test } from 'vitest'
import { receiptPresentation } from '../../shared/documents/presentation.ts'
import { DEFAULT_REASONS } from '../../shared/schemas/reasons.ts'
import type { State } from '../../shared/state/model.ts'
import { command, item } from '../../shared/testing/shop.ts'
import { coffeeSale, openTill } from '../testing.ts'

const HOUR = 3_600_000
/**
 * Spread into a store to switch on its daily summary.
 */
const DIGEST = { digestEnabled: true, digestTime: '07:00', digestRecipients: ['owner@shop.example'] }

test('a receipt and the daily summary are emailed once, and marked as sent', async () => {
  const stores = [{ id: 'main', name: 'Main', ...DIGEST }]
  const { push, till, grant, owner, clock, mails, restart } = await openTill({ stores } as Partial<State>)
  mails.length = 0
  const sold = coffeeSale({ grant })
  // An id of 160 characters must be accepted, and still lead to one email.
  const longestId = 'r'.repeat(160)
  const request = { saleId: sold.id, to: 'budi@example.com' }
  const asked = command('receipt.email', request, { actor: 'ana', grant, id: longestId })
  expect(await push(sold, asked)).toEqual([200])

  clock.now += HOUR
  const status = async () => {
    const [, { state }] = await owner('GET /api/bootstrap')
    return (state as State).receiptRequests.map((row) => row.status)
  }
  expect(await status()).toEqual(['handed_off'])
  // In the pattern, \s also matches a no-break space between currency and amount.
  const text = expect.stringMatching(/Cash: Rp\s25\.000[\s\S]*Terima kasih/)
  expect(mails).toMatchObject([{ to: 'budi@example.com', text }])

  // This print of unknown outcome must turn up in the summary, as "1 cetak".
  await till('POST /api/fleet/report', { hardware: { attention: [{ requestId: 'slip-1', state: 'outcome_unknown' }] } })
  // By now it is past 07:00 on the next day, so the summary is due. The receipt must not be sent
  // again along with it.
  clock.now += 24 * HOUR
  await owner('GET /api/bootstrap')
  await expect.poll(() => mails.length).toBe(2)
  expect(mails[1]).toMatchObject({
    to: 'owner@shop.example',
    text: expect.stringMatching(/25\.000[\s\S]*1 cetak/),
  })
  // What was sent must be remembered in the stored shop: after a restart and another hour there
  // are still two mails.
  restart()
  clock.now += HOUR
  const [, answer] = await owner('GET /api/digest?storeId=main&day=2026-03-02')
  expect(answer).toMatchObject({ sending: true, deliveries: [{ to: 'owner@shop.example', status: 'sent' }] })
  expect(mails).toHaveLength(2)
})

test('the email of a refund receipt says that it is a refund', async () => {
  const { owner, clock, mails, shop } = await openTill()
  // Records a command directly in the shop, at the time of the clock, without going through a
  // route.
  const send = (type: string, data: object) => {
    const at = new Date(clock.now).toISOString()
    shop().record({ kind: 'command', command: command(type, { ...data }, { at }) })
  }
  send('sale.complete', {
    id: 's1',
    lines: [{ itemId: 'coffee', quantity: 1 }],
    payments: [{ methodId: 'cash', amount: 25_000 }],
  })
  send('sale.refund', { saleId: 's1', lines: [{ lineId: 1, quantity: 1 }], reason: 'Cold' })
  // The refund is a row of its own among the sales, so this asks for two emails, that of the
  // original sale first.
  for (const { id: saleId } of shop().state.sales) send('receipt.email', { saleId, to: 'budi@example.com' })
  mails.length = 0
  clock.now += HOUR
  await owner('GET /api/bootstrap')
  const refund = expect.stringContaining('Struk refund')
  // The word must be missing from the first mail, and stand in both subject and text of the
  // second.
  expect(mails).toMatchObject([{ text: expect.not.stringContaining('refund') }, { subject: refund, text: refund }])
})

test('emails have the language of the till’s receipts if these follow each till’s language', async () => {
  const { push, grant, owner, clock, mails, shop } = await openTill()
  mails.length = 0
  const signed = { actor: 'ana', grant }
  const sold = coffeeSale({ grant })
  // Fixes the language in which the receipt of one sale was issued.
  const issue = (saleId: string, language: string, by: object) =>
    command('receipt.issue', { saleId, presentation: receiptPresentation({}, { language }) }, by)
  const to = 'budi@example.com'
  await push(
    sold,
    issue(sold.id, 'en', signed),
    command('receipt.email', { saleId: sold.id, to }, signed),
    command('account.open', { id: 'villa', kind: 'folio', label: 'Villa' }, signed),
    command('statement.email', { accountId: 'villa', recipient: to }, signed),
  )
  // Another till issues a receipt in Indonesian afterwards. If the server went by the latest
  // receipt of the shop, the mails asked for by the first till would change their language.
  const soldElsewhere = coffeeSale({ deviceId: 'till-2' })
  const received = [soldElsewhere, issue(soldElsewhere.id, 'id', { deviceId: 'till-2' })]
  for (const row of received) shop().record({ kind: 'command', command: row })
  clock.now += HOUR
  await owner('GET /api/bootstrap')
  // Both the receipt and the statement stay English. The statement has no receipt of its own, so
  // its language must come from the till that asked.
  expect(mails).toMatchObject([
    { text: expect.stringContaining('Thank you') },
    { subject: expect.stringContaining('Statement') },
  ])
})

test('a line break in an account’s name can’t add a recipient to an email', async () => {
  const { push, grant, owner, clock, mails } = await openTill()
  const signed = { actor: 'ana', grant }
  // In the header of an email, a line break would start a new field, here one that names another
  // recipient.
  const opened = command(
    'account.open',
    { id: 'villa', kind: 'folio', label: 'Villa\r\nBcc: all@shop.example' },
    signed,
  )
  const asked = command('statement.email', { accountId: 'villa', recipient: 'budi@example.com' }, signed)
  expect(await push(opened, asked)).toEqual([200])
  clock.now += HOUR
  await owner('GET /api/bootstrap')
  // The line break has become a single space, so the would-be field is just the end of the
  // subject.
  expect(mails.at(-1)?.subject).toMatch(/Villa Bcc: all@shop.example$/)
})

test('the daily summary has a text for every default reason', async () => {
  const stores = [{ id: 'main', name: 'Main', ...DIGEST }]
  // A day takes at most one coffee by sale and one by adjustment, so 99 in stock suffice for 30
  // days.
  const items = [item('coffee', 25_000, { trackStock: true, stockByStore: { main: 99 } })]
  const { owner, clock, mails, shop } = await openTill({ stores, items } as Partial<State>)
  const send = (type: string, data: object) => {
    const at = new Date(clock.now).toISOString()
    shop().record({ kind: 'command', command: command(type, { ...data }, { at }) })
  }
  // The cash moves below refer to this shift by its id.
  send('shift.open', { id: 'drawer', storeId: 'main', staffId: 'owner', startingCash: 900_000 })
  for (let day = 0; day < 30; day++) {
    // The remainder starts over at the end of the list. 30 days reach each reason as long as there
    // are no more than 30 of them.
    const { type, id: reasonId } = DEFAULT_REASONS[day % DEFAULT_REASONS.length] as (typeof DEFAULT_REASONS)[number]
    const why = { reasonId, reason: 'As chosen' }
    // These two kinds are part of the sale itself; the others need a command of their own after
    // it.
    const given = type === 'comp' || type === 'discount'
    const discount = {
      reasonId,
      name: 'As chosen',
      ...(type === 'comp' ? { comp: true } : { type: 'percent', value: 20 }),
    }
    // A discount of 20% leaves 20,000 of 25,000. A comp leaves nothing to pay, and then the sale
    // gets no payment row.
    const amount = type === 'comp' ? 0 : type === 'discount' ? 20_000 : 25_000
    const sale = { id: `sale-${day}`, lines: [{ itemId: 'coffee', quantity: 1 }] }
    const payments = amount ? [{ methodId: 'cash', amount }] : []
    send('sale.complete', { ...sale, payments, ...(given && { discount }) })
    const back = { saleId: sale.id, lines: [{ lineId: 1, quantity: 1 }], ...why }
    if (type === 'void') send('sale.refund', { ...back, void: true })
    if (type === 'refund') send('sale.refund', back)
    if (type === 'cash_out') send('cash.move', { shiftId: 'drawer', type: 'out', amount: 1_000, ...why })
    if (type === 'adjustment') send('stock.adjust', { itemId: 'coffee', quantity: -1, ...why })
    // Emptied each day, so that the one mail to compare is the summary of this day.
    mails.length = 0
    clock.now += 24 * HOUR
    await owner('GET /api/bootstrap')
    // A reason without a text would show up as its key, which the test recognises by the prefix
    // "reasons.".
    await expect.poll(() => mails.map(({ text }) => text)).toEqual([expect.not.stringContaining('reasons.')])
  }
})

test('a daily summary that couldn’t be sent is shown as failed, and sent again later', async () => {
  const digestRecipients = ['first@shop.example', 'second@shop.example']
  const stores = [{ id: 'main', name: 'Main', ...DIGEST, digestRecipients }]
  const { owner, clock, mails } = await openTill({ stores } as Partial<State>)
  const deliveries = async () => (await owner('GET /api/digest?storeId=main&day=2026-03-02'))[1].deliveries
  mails.length = 0
  // Bound to the array, so that the original push still works once the property is replaced.
  const take = mails.push.bind(mails)
  // Takes a mail while the array is empty and throws for the next one, so the first recipient is
  // served and the second isn't.
  mails.push = (mail) => (mails.length ? expect.fail('The mail service is down') : take(mail))
  clock.now += 24 * HOUR
  await owner('GET /api/bootstrap')
  // The single row is that of the recipient whose mail threw.
  await expect.poll(deliveries).toMatchObject([{ to: 'second@shop.example', status: 'failed' }])
  mails.push = take
  clock.now += HOUR
  await owner('GET /api/bootstrap')
  await expect.poll(deliveries).toMatchObject([{ status: 'sent' }])
  // Each address appears once: the later attempt must not write again to the recipient who already
  // had the summary.
  expect(mails.map(({ to }) => to)).toEqual(digestRecipients)
})
