/*
 * Tests receipts from the sale to the paper: printing, copies, e-mail status, sharing, templates
 * and the receipt sheet. Sales are made by running commands on a test shop, so the amounts come
 * from the shared code and not from handwritten rows. `till` then builds the receipts UI around
 * such a state, with a printer that gives a fixed reply. Tests read what came out from two places:
 * `log` holds toasts, sheets, shared texts and browser prints, and `sent` holds the payloads for
 * the printer.
 */
import { expect, test } from 'vitest'
import type { PrintPayload } from '../../shared/documents/paper.ts'
import { receiptPresentation } from '../../shared/documents/presentation.ts'
import type { ReceiptRecord } from '../../shared/documents/source.ts'
import type { SaleRow } from '../../shared/receipts/rows.ts'
import { defaultSettings, type Settings } from '../../shared/schemas/settings.ts'
import type { Command } from '../../shared/state/command.ts'
import type { State } from '../../shared/state/model.ts'
import { command, item, run, shop } from '../../shared/testing/shop.ts'
import { giftCardLine, STUDIO, sell, studio } from '../../shared/testing/studio.ts'
import { formatMoney, t } from '../i18n.ts'
import { withPresentation } from './paper.ts'
import { createDispatch } from './printing.ts'
import { createReceiptOriginals } from './receipt-originals.ts'
import { renderReceiptTemplate } from './receipt-template.ts'
import { createReceiptsUI, type ReceiptsClient, type ReceiptsDeps } from './receipts.ts'

/**
 * The receipt language is fixed to `id`, so the expected receipt texts don't depend on the
 * language of the client. The `&` in the name shows whether the markup is escaped, and `reviewUrl`
 * is the address expected in the QR code.
 */
const settings: Settings = {
  ...defaultSettings(),
  requireShift: false,
  businessName: 'Warung & Co',
  receiptLanguage: 'id',
  reviewUrl: 'https://warung.id',
}
/**
 * Two coffees at 25.000 make 50.000, so the 60.000 in cash leaves 10.000 as change. Many tests
 * start from this state, so none of them may change it: they build on it with `run` or a spread.
 */
const sold = run(
  shop({ settings }),
  command('sale.complete', {
    id: 's1',
    number: 'A1-7',
    lines: [{ itemId: 'coffee', quantity: 2 }],
    payments: [{ methodId: 'cash', amount: 60_000 }],
  }),
)

/**
 * The default time of a till in these tests. It lies within the 30 minutes after the sale in which
 * a first print is still the original.
 */
const SOLD_AT = '2026-03-02T04:00:00.000Z'

/**
 * Has just the two methods that the tests need, behind a cast. A call of another `Storage` method
 * would fail.
 */
function memory(): Storage {
  const rows = new Map<string, string>()
  const store = {
    getItem: (key: string) => rows.get(key) ?? null,
    setItem: (key: string, text: string) => rows.set(key, text),
  }
  return store as unknown as Storage
}

/**
 * Builds a till with its own storage, log and printer. `reply` is what the printer answers, and
 * leaving it out means a device without a native printer. The default `deviceId` has to match the
 * till that made the sale, or the first print would already be a copy.
 */
function till(state: State, reply?: unknown, { deviceId = 'till-1', now = SOLD_AT } = {}) {
  const log: string[] = []
  const sent: PrintPayload[] = []
  // The same object is given to the originals, the dispatch and the UI, so a change to it is seen
  // by all three.
  const client = {
    state,
    envelope: { outbox: [], state, deviceId },
    page: { activeStore: 'main' },
    t,
    money: (amount: number) => formatMoney(amount),
    can: () => true,
    uid: () => 'fresh',
    now: () => now,
    command: async (type: string, data: Command['data']) => {
      const record = command(type, data, { actor: 'ana', deviceId, at: now })
      // Commands run at once, and their result goes back into `client.state`. That is how a second
      // print finds the copy stored by the one before. `envelope.state` keeps the state from the
      // start.
      Object.assign(client, { state: run(client.state, record) })
      return record
    },
    toast: (text: string) => log.push(text),
    // A sheet adds two entries to the log, first its title and then its body. Tests that read
    // `log[1]` rely on this order.
    showModal: (title: string, body: unknown) => log.push(title, String(body)),
  } as unknown as ReceiptsClient
  // Each till gets an empty storage, so it doesn't know of prints made by another till.
  const deps: ReceiptsDeps = {
    originals: createReceiptOriginals(client, { preferences: memory(), isBusy: () => false }),
    document: { querySelector: () => null } as unknown as Document,
    extraContent: () => '',
    extraActions: () => '',
    dispatch: createDispatch(client, {
      queue: { available: () => false, submit: async () => undefined },
      bridge: {
        // Without a reply the device counts as not native, and the print goes to `printBrowser`.
        native: () => reply !== undefined,
        bridgeCall: (_name, message) => {
          // The message arrives as JSON. It is parsed so that tests can check single fields of the
          // payload.
          sent.push(JSON.parse(message as string))
          return reply
        },
      },
      // Logs whether there was any markup, not the markup itself.
      printBrowser: (markup) => log.push(`dialog ${markup.length > 0}`),
    }),
    canVoid: () => false,
    canRepay: () => false,
    shareText: async ({ text }) => void log.push(text),
  }
  return { ui: createReceiptsUI(client, deps), client, log, sent }
}

/**
 * Calls the action as a click would, with an element that has nothing but its `data-id`.
 */
const share = ({ actions }: ReturnType<typeof createReceiptsUI>, id: string) =>
  actions['share-sale']?.({ dataset: { id } } as unknown as HTMLElement)

/**
 * Formatted amounts have a no-break space after the currency. It becomes a plain space here, so
 * that the expected texts can be typed normally.
 */
const spaced = (text: string | undefined) => text?.replaceAll('\u00a0', ' ')

// Checks the whole text row by row, so a new, missing or moved row fails here.
test('the original receipt is printed in the receipt language', async () => {
  const { ui, log, sent } = till(sold, { ok: true })
  await ui.printReceipt('s1')
  expect(log).toEqual([t('printer.sent')])
  // The QR code holds the shop's `reviewUrl` as it was entered.
  expect(sent[0]).toMatchObject({ qr: 'https://warung.id', printer: { type: 'system', widthDots: 576, cut: true } })
  // The rules are 32 hyphens wide. The empty last entry comes from the line break that ends the
  // text.
  expect(spaced(sent[0]?.text)?.split('\n')).toEqual([
    'Warung & Co',
    'Main store',
    'Struk #A1-7',
    '02 Mar 2026, 12.00',
    '-'.repeat(32),
    '2 x coffee ',
    '  @ Rp 25.000',
    'Rp 50.000',
    '-'.repeat(32),
    'Subtotal: Rp 50.000',
    'TOTAL: Rp 50.000',
    '-'.repeat(32),
    'Cash: Rp 50.000',
    'Cash diterima: Rp 60.000',
    'Kembalian: Rp 10.000',
    'Terima kasih atas kunjungan Anda.',
    '',
  ])
  expect(sent[0]?.html).toContain('<h2>Warung &amp; Co</h2>')
})

// The sale was made in the store `main`. With `ubud` as the active store, the same till must offer
// neither action.
test('a till offers to send and refund receipts only of its own store, also in its office', () => {
  const offered = (activeStore: string) => {
    const { ui, client, log } = till(sold)
    // Makes the client a till without any view rights, signed in as the device itself.
    Object.assign(client, { canView: () => false, page: { activeStore } })
    Object.assign(client.envelope ?? {}, { principal: { kind: 'device' } })
    ui.showReceipt('s1')
    // Looks for the action names anywhere in the logged sheet, so the result doesn't depend on
    // their place in it.
    return ['whatsapp-receipt', 'refund-sale'].map((action) => log.join().includes(action))
  }
  expect(['main', 'ubud'].map(offered)).toEqual([
    [true, true],
    [false, false],
  ])
})

// A gift card is sold as value and not as goods, so the receipt has no normal totals. The paid
// amount has to stand in for the total, in text and markup alike.
test('the receipt of a gift card shows the paid amount as its total, also on a copy', async () => {
  const { ui, sent } = till(
    run(
      studio({ settings: { ...settings, ...STUDIO.settings } }),
      sell([giftCardLine(100_000)], 100_000, { id: 's1' }),
    ),
    { ok: true },
  )
  // The first print is recorded on the device, which makes the second one a copy.
  for (const _print of ['original', 'copy']) await ui.printReceipt('s1')
  for (const { text, html } of sent) {
    expect(spaced(text)).toContain('TOTAL DIBAYAR: Rp 100.000')
    // Matches the normal total in the markup (`TOTAL<`) or in the text (`TOTAL:`). `TOTAL DIBAYAR`
    // passes, because another word follows.
    expect(`${text}${html}`).not.toMatch(/TOTAL<|TOTAL:/)
    expect(spaced(html)).toMatch(/receipt-total"><span>TOTAL DIBAYAR<.span><span>Rp 100.000/)
  }
})

// Covers the conditions for an original: not printed before, on the till of the sale, and within
// 30 minutes.
test('the original receipt is printed once, soon after the sale and on its till, then numbered copies', async () => {
  const first = (text = '') => spaced(text)?.split('\n').slice(0, 2)
  const { ui, client, sent } = till(sold, { ok: true })
  for (const _print of ['original', 'copy', 'copy']) await ui.printReceipt('s1')
  // The original starts with the shop's name, and a copy with its number.
  expect(sent.map(({ text }) => first(text)?.[0])).toEqual(['Warung & Co', 'SALINAN 1', 'SALINAN 2'])
  expect(first(sent[1]?.text)?.[1]).toContain('Ana')
  expect(sent[1]?.html).toContain('data-receipt-copy="1"')
  // Three prints leave two documents, because printing the original stores none.
  expect(client.state.receiptDocuments).toHaveLength(2)

  // Either change alone is enough for a copy: another till at the same time, or the same till at
  // 04:31, which is one minute past the limit.
  for (const other of [{ deviceId: 'till-2' }, { now: '2026-03-02T04:31:00.000Z' }]) {
    const late = till(sold, { ok: true }, other)
    await late.ui.printReceipt('s1')
    expect(first(late.sent[0]?.text)?.[0]).toBe('SALINAN 1')
  }
})

// The presentation is stored with the sale by `receipt.issue`, and a later copy has to use it
// instead of the current settings.
test('a copy of a receipt keeps the name and the link that the shop had on the original', async () => {
  // The stored language is English while the shop's settings say `id`, so a heading of `COPY 1`
  // proves that the stored one was used.
  const presentation = receiptPresentation({ ...settings, receiptLanguage: 'en' })
  const issued = run(sold, command('receipt.issue', { saleId: 's1', presentation }))
  // After the issue the shop gets a new name and loses its link. Neither change may show on the
  // copy.
  const renamed = { ...issued, settings: { ...settings, businessName: 'Kafe Baru', reviewUrl: '' } }
  const { ui, sent } = till(renamed, { ok: true }, { deviceId: 'till-2' })
  // Printed on another till, so that the first print here is already a copy.
  await ui.printReceipt('s1')
  // The copy's title and its row with name and date stand above a rule, and the receipt starts
  // below it with the old name.
  expect(sent[0]?.text).toMatch(/^COPY 1\n.*\n-+\nWarung & Co\n/)
  expect(sent[0]?.qr).toBe('https://warung.id')
  expect(sent[0]?.html).toContain('Warung &amp; Co')
})

// Three endings of a print: an error from the printer is passed on, a refusal without a text gets
// the general one, and a device without a native printer opens the browser's dialog.
test('a failed print shows the error of the printer, or else a general text', async () => {
  await expect(till(sold, { error: 'No paper' }).ui.printReceipt('s1')).rejects.toThrow('No paper')
  await expect(till(sold, { ok: false }).ui.printReceipt('s1')).rejects.toThrow(t('printer.failed'))
  const browser = till(sold)
  await browser.ui.printReceipt('s1')
  expect(browser.log).toEqual(['dialog true'])
  // An unknown id throws at once and not through a promise, so the call is wrapped in a function.
  expect(() => browser.ui.showReceipt('gone')).toThrow(t('receipt.notFound'))
})

// Passing a `change` marks the sheet as the one right after the payment. Without it, the same
// receipt opens as an old one.
test('a receipt shows the change and "new sale" after the payment, and offers a refund if opened later', () => {
  const { ui, log } = till(sold)
  ui.showReceipt('s1', { change: 10_000 })
  // Sent on to the customer, who still waits for the change.
  ui.reopenReceipt('s1')
  ui.showReceipt('s1')
  // The log has a title and a body for each of the three sheets. The gaps in the pattern skip the
  // titles.
  const [, done = '', , sent, , opened = ''] = log
  // Reopening has to give exactly the same body, with the change still in it.
  expect(sent).toBe(done)
  expect(spaced(done)).toContain('<div class="change-due amount">Rp 10.000</div>')
  expect(done).toContain('data-action="new-sale"')
  expect(done).not.toContain('data-action="refund-sale"')
  expect(opened).toContain('data-action="refund-sale"')
  expect(opened).not.toContain('new-sale')

  const lines = [{ lineId: 1, quantity: 2 }]
  // Both coffees were returned, so nothing is left to refund and the action must be gone.
  const back = till(run(sold, command('sale.refund', { saleId: 's1', lines, reason: 'Cold' })))
  back.ui.showReceipt('s1')
  expect(back.log[1]).not.toContain('refund-sale')
})

// Goods and gift cards are kept in separate lists of a sale, and both count for what can still be
// refunded.
test('a receipt offers a refund until both its goods and its gift card were refunded', () => {
  // The payment of 65.000 covers the gift card of 50.000 and 15.000 for the tea.
  const bought = run(studio(), sell(['tea', giftCardLine(50_000)], 65_000, { id: 's1', at: SOLD_AT }))
  const without = (state: State, lineId: number | undefined) =>
    run(state, command('sale.refund', { saleId: 's1', lines: [{ lineId, quantity: 1 }], reason: 'Cold' }))
  const [sale] = bought.sales as SaleRow[]
  // A refund names goods and value lines in the same way, by `lineId`. The first refund takes the
  // tea back, and the second one builds on it with the gift card.
  const teaBack = without(bought, sale?.lines[0]?.id)
  const allBack = without(teaBack, sale?.valueLines?.[0]?.id)
  const offers = [teaBack, allBack].map((state) => {
    const { ui, log } = till(state)
    ui.showReceipt('s1')
    return log[1]?.includes('refund-sale')
  })
  // With the tea returned, the gift card can still be refunded. After both, nothing is left.
  expect(offers).toEqual([true, false])
})

// Three coffees cost 75.000. The early payment of 25.000 on the ticket leaves a rest of 50.000 for
// the final sale.
test('the receipt of a divided bill shows the rest that was due, and the change of each payment', () => {
  const lines = [{ id: 'a', itemId: 'coffee', quantity: 3 }]
  // The first payment covers 25.000 with a note of 30.000, which gives 5.000 back. The second
  // hands over 50.000 for the remaining 25.000, which gives 25.000 back. Together 80.000 were
  // received and 30.000 is the change.
  const payments = [
    { methodId: 'cash', amount: 25_000, tendered: 30_000 },
    { methodId: 'cash', amount: 50_000 },
  ]
  const open = shop({ settings })
  const table = command('ticket.save', { id: 't1', name: 'T1', lines })
  const early = command('ticket.pay', { ticketId: 't1', methodId: 'cash', amount: 25_000 })
  const state = run(open, table, early, command('sale.complete', { id: 's1', ticketId: 't1', lines, payments }))
  const { ui, log } = till(state)
  ui.showReceipt('s1', { change: 30_000 })
  // With the tags removed, texts of neighbouring elements touch. That is why the expected `Rp
  // 30.000Rp 25.000` has no space between the amounts.
  const done = String(spaced(log[1])).replace(/<[^>]+>/g, '')
  expect(done).toContain('Rest Rp 50.000 · Received Rp 80.000')
  expect(done).toContain('Rp 5.000 for Rp 30.000Rp 25.000 for Rp 50.000')
})

// The customer owes the amount and hands over no money. It must count towards the total, but not
// as received.
test('an amount charged to an account isn’t shown as received', () => {
  const paymentMethods = [{ id: 'tab', name: 'Tab', type: 'account', active: true }]
  const customers = [{ id: 'wayan', name: 'Wayan', active: true }]
  const sale = command('sale.complete', {
    id: 's1',
    customerId: 'wayan',
    lines: [{ itemId: 'coffee', quantity: 1 }],
    payments: [{ methodId: 'tab', amount: 25_000 }],
  })
  const { ui, log } = till(run(shop({ settings, paymentMethods, customers } as Partial<State>), sale))
  // A change of 0 still opens the sheet that follows a payment.
  ui.showReceipt('s1', { change: 0 })
  expect(String(spaced(log[1])).replace(/<[^>]+>/g, '')).toContain('Total Rp 25.000 · Received Rp 0 · Tab Rp 25.000')
})

// This receipt comes from a row of `accountPayments` and not from a sale. It is opened by its id
// like a sale, but refund, void and e-mail must not be offered.
test('a payment of an account has a receipt of its own, without a refund, void or email', () => {
  const payments = [{ methodId: 'cash', name: 'Cash', type: 'cash', amount: 100_000 }]
  const row = { id: 'p1', type: 'SETTLEMENT', amount: 100_000, balanceAfter: 50_000, note: 'March', payments }
  // The row is put straight into the state, without a command.
  const { ui, log } = till({ ...sold, accountPayments: [row] } as unknown as State)
  ui.showReceipt('p1')
  // The `s` flag lets `.*` run across line breaks in the markup.
  expect(spaced(log[1])).toMatch(/1 × Pelunasan akun.*Rp 100.000.*March · Sisa tagihan: Rp 50.000/s)
  expect(log[0]).toBe(t('account.settlementReceipt'))
  expect(log[1]).not.toMatch(/refund-sale|void-sale|email-receipt/)
})

// The request is in the state from the start with the status `queued`. Putting the same command
// into the outbox has to change the tag, though the stored row stays the same.
test('a receipt email is shown as not synced while its command is in the queue', () => {
  const request = command('receipt.email', { saleId: 's1', to: 'budi@example.com' })
  const state = run(sold, request)
  const { ui, client } = till(state)
  const status = () => String(ui.receiptEmailStatus({ id: 's1' }))
  expect(status()).toContain(`<span class="tag orange">${t('receipt.status.queued')}`)
  // Pushes the very command that was run, so that its id matches the stored row.
  client.envelope?.outbox.push(request)
  expect(status()).toContain(`<span class="tag orange">${t('receipt.pendingSync')}`)
})

// The goods cost 125.000. PB1 is 10% of the coffee, 2.500, and the other tax is 20% of the ring,
// 20.000, which makes 147.500.
test('a shared receipt lists each tax that is added to the prices, and adds up to its total', async () => {
  const taxes = [
    { id: 'PB1', name: 'PB1', rate: 10, kind: 'pb1' as const },
    { id: 'luxury', name: 'PPnBM', rate: 20 },
  ]
  const items = [item('ring', 100_000, { taxIds: ['luxury'] }), item('coffee', 25_000, { taxIds: ['PB1'] })]
  const lines = items.map(({ id }) => ({ itemId: id, quantity: 1 }))
  const payments = [{ methodId: 'cash', amount: 147_500 }]
  const state = run(shop({ settings, taxes, items }), command('sale.complete', { id: 's3', lines, payments }))
  const { ui, log } = till(state)
  await share(ui, 's3')
  // The slice drops the shop's name, the receipt number and the footer, and leaves the rows that
  // have to add up.
  expect(spaced(log[0])?.split('\n').slice(2, -1)).toEqual([
    '1 × ring : Rp 100.000',
    '1 × coffee : Rp 25.000',
    'PB1 10% : Rp 2.500',
    'Pajak : Rp 20.000',
    'Total: Rp 147.500',
  ])
})

// 1.233 of an item priced at 10.000 costs 12.330. The receipt language `id` writes the quantity
// with a comma.
test('a receipt writes weights with the decimal sign of its language', async () => {
  const weighed = {
    id: 's2',
    lines: [{ itemId: 'rice', quantity: 1.233 }],
    payments: [{ methodId: 'cash', amount: 12_330 }],
  }
  const items = [item('rice', 10_000, { soldByWeight: true })]
  const state = run(shop({ settings, items }), command('sale.complete', weighed))
  const { ui, sent } = till(state, { ok: true }, { deviceId: 'till-2' })
  // The markup has `×` and the printed text has a plain `x`, so the two expected texts differ.
  expect(String(ui.receiptHTML(state.sales[0] as ReceiptRecord))).toContain('1,233 × rice')
  await ui.printReceipt('s2')
  expect(sent[0]?.text).toContain('1,233 x rice')
})

// A void leaves two records: the sale, now marked as voided, and the record that voids it. Both
// need their mark, even though this template prints just a total.
test('a voided sale is marked on its receipt and in its shared text, whatever the template', async () => {
  const voided = run(
    sold,
    command('sale.refund', { saleId: 's1', void: true, lines: [{ lineId: 1, quantity: 2 }], reason: 'Twice' }),
  )
  const state = { ...voided, settings: { ...settings, receiptTemplate: '{{total}}' } }
  const { ui, log } = till(state)
  const papers = state.sales.map((sale) => String(ui.receiptHTML(sale as ReceiptRecord)))
  expect(papers[0]).toContain('PENJUALAN DIBATALKAN')
  // The voiding record shows its title, the reason and the number of the original sale, in this
  // order.
  expect(papers[1]).toContain('<b>PEMBATALAN</b><br>Twice<br>Penjualan asal #A1-7')
  for (const { id } of state.sales) await share(ui, id)
  // In a shared text the shop's name is the first row, so the mark is the second.
  expect(log.map((text) => text.split('\n')[1])).toEqual(['PENJUALAN DIBATALKAN', 'Struk pembatalan'])
})

// An empty template gives the built-in receipt, and the other one the receipt from the template.
// The mark of the refund must be on both.
test.each(['', '{{total}}'])(
  'the printed receipt of a refund names the original sale, with the template "%s"',
  async (receiptTemplate) => {
    const given = run(
      sold,
      command('sale.refund', { saleId: 's1', lines: [{ lineId: 1, quantity: 1 }], reason: 'Cold' }),
    )
    const { ui, sent } = till({ ...given, settings: { ...settings, receiptTemplate } }, { ok: true })
    // The refund is the second record in `sales`. It is printed twice, so that the copy is checked
    // as well as the original.
    for (const _print of ['original', 'copy']) await ui.printReceipt(given.sales[1]?.id ?? '')
    expect(sent).toHaveLength(2)
    for (const { text } of sent) {
      expect(text).toContain('Struk refund\nPenjualan asal #A1-7\n')
      // Its code page has nothing else.
      expect(text).toMatch(/^[\n -~·÷]+$/)
    }
  },
)

// The footer contains `$&` and a placeholder. Both must be printed as they are, which shows that
// values aren't read as patterns or filled in again.
test('a receipt template is filled in once, and keeps unknown placeholders', () => {
  const receiptTemplate = '{{ businessName }} {{Total}} {{ total }}{{footer}}\n\n'
  const state = { ...sold, settings: { ...sold.settings, receiptTemplate, receiptFooter: ' $& {{total}}' } }
  const text = withPresentation(state, null, (paper) => renderReceiptTemplate(paper, state.sales[0] as ReceiptRecord))
  // `{{Total}}` stays because names are case-sensitive. Of the two line breaks at the end of the
  // template, one is left.
  expect(spaced(text)).toBe('Warung & Co {{Total}} Rp 50.000 $& {{total}}\n')
})

// The store rounds cash to steps of 500, so 15.350 becomes 15.500 with a rounding of 150. The
// 20.000 handed over then leaves 4.500 as change.
test('a receipt template can show the payments, the rounding to coins and the change', () => {
  const receiptTemplate = '{{total}}\n{{payments}}\n{{totalCharged}}\n{{change}}'
  const state = run(
    shop({
      settings: { ...settings, receiptTemplate },
      items: [item('tea', 15_350)],
      stores: [{ id: 'main', name: 'Main', cashRounding: 500 }],
    }),
    command('sale.complete', {
      id: 's4',
      lines: [{ itemId: 'tea', quantity: 1 }],
      payments: [{ methodId: 'cash', amount: 20_000 }],
    }),
  )
  const text = withPresentation(state, null, (paper) => renderReceiptTemplate(paper, state.sales[0] as ReceiptRecord))
  // `{{payments}}` fills two rows: the rounding first, then the cash with the rounding included.
  expect(spaced(text)?.trim().split('\n')).toEqual([
    'Rp 15.350',
    'Pembulatan tunai : +Rp 150',
    'Cash : Rp 15.500',
    'Rp 15.500',
    'Rp 4.500',
  ])
})
