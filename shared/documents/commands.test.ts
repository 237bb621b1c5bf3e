/*
 * Runs commands for bills, receipts and WhatsApp messages against a small shop and checks the rows
 * they leave or the refusal they raise. Small builders make the commands, `run` applies them in
 * order to a state, and `refusal` turns a thrown error into text. Later steps often start from an
 * earlier result, so the order of commands within a `run` matters: it decides versions, copy
 * numbers and whether a ticket still exists.
 */
import { describe, expect, it, test } from 'vitest'
import type { CustomerSettlement } from '../accounts/rows.ts'
import type { State } from '../state/model.ts'
import { command, refusal, run, shop } from '../testing/shop.ts'
import { billHeld, billStatus, nextBill } from '../tickets/bills.ts'
import { receiptPresentation } from './presentation.ts'
import { frozenPresentation, nextCopyIndex, receiptOriginal } from './receipt-documents.ts'
import { normalizeWhatsAppNumber, whatsappUrl } from './whatsapp.ts'

const coffee = { itemId: 'coffee', quantity: 1 }
const save = (id = 't1', fields = {}) => command('ticket.save', { id, lines: [coffee, coffee], ...fields })
const bill = (revision = 1, ticketId = 't1') => command('ticket.bill', { ticketId, revision, total: 50_000 })
const unbill = (data = {}, options = {}) => command('ticket.unbill', { ticketId: 't1', ...data }, options)
/**
 * The payment matches the lines exactly at 25,000 a cup, so 2 cups pay 50,000. Without a ticket id
 * the sale stands alone.
 */
const pay = (ticketId: string | null = null, cups = 2) => {
  const payments = [{ methodId: 'cash', amount: cups * 25_000 }]
  return command('sale.complete', { id: 'sale', lines: Array(cups).fill(coffee), ticketId, payments })
}

describe('a bill', () => {
  it('has one version for each revision of its ticket, and numbered copies', () => {
    // Revision 3 becomes version 1 and revision 5 version 2. Printing revision 3 again goes back
    // to version 1 and continues its copies at index 2.
    const { bills } = run(shop(), save(), bill(3), bill(3), bill(5), bill(3))
    expect(bills?.map(({ version, copyIndex }) => [version, copyIndex])).toEqual([
      [1, 0],
      [1, 1],
      [2, 0],
      [1, 2],
    ])
  })

  it('is outdated after its ticket changed, and blocks a split until it is released', () => {
    const billed = run(shop(), save(), bill())
    expect(billStatus(billed, 't1')).toMatchObject({ version: 1, stale: false, copies: 1, released: false })
    const changed = run(billed, command('ticket.lines.add', { id: 't1', lines: [coffee] }))
    expect(billStatus(changed, 't1')).toMatchObject({ stale: true, released: false })
    // Adding a line moved the ticket from revision 1 to 2, so the next bill is a new version and
    // its copies start again at 0.
    expect(nextBill(changed, 't1')).toEqual({ ticketId: 't1', revision: 2, version: 2, copyIndex: 0 })
    const split = command('ticket.split', { id: 't1', newId: 't2', lineIds: ['t1:line1'] })
    expect(refusal(() => run(changed, split))).toContain('TICKET_BILLED')

    // The first reason trims to nothing and is left out. The second release finds the bill already
    // released and returns early, so 'Wrong table' isn't stored.
    const released = run(changed, unbill({ reason: ' ' }), unbill({ reason: 'Wrong table' }))
    expect(released.billReleases).toHaveLength(1)
    expect(released.billReleases?.[0]).not.toHaveProperty('reason')
    expect(run(released, split).tickets).toHaveLength(2)
    // A release names one bill by its id, so a bill printed afterwards is held again.
    expect(billHeld(run(released, bill(2)), 't1')).toBe(true)
  })

  const split = command('ticket.split', { id: 't1', newId: 't2', lineIds: ['t1:line1'] })
  // These states are built while the tests are collected, before any of them runs. In the second
  // case the ticket takes the command's own id, 'u'.
  it.each<[string, State, string]>([
    ['a saved ticket', run(shop(), save(), pay('t1')), 't1'],
    [
      'a ticket saved without an id',
      run(shop(), command('ticket.save', { lines: [coffee, coffee] }, { id: 'u' }), pay('u')),
      'u',
    ],
    ['a ticket that was split off', run(shop(), save(), split, pay('t2', 1)), 't2'],
  ])('is recorded even after its ticket was paid: %s', (_name, paid, id) => {
    // Payment removed the ticket, which is why the bill below has no store and counts as stale.
    expect(paid.tickets.some((ticket) => ticket.id === id)).toBe(false)
    const result = run(paid, bill(1, id))
    expect(result.bills).toMatchObject([{ ticketId: id, storeId: null, version: 1 }])
    expect(billStatus(result, id)?.stale).toBe(true)
  })

  // Ticket 't1' exists without a bill, while 'never' was not opened at all, so releasing them
  // gives different codes. The long reason is one character over the limit of 200.
  it.each([
    [bill(1, 'never'), 'UNKNOWN_TICKET: Ticket not found'],
    [bill(-1), 'INVALID_NUMBER'],
    [unbill(), 'TICKET_NOT_BILLED'],
    [unbill({ ticketId: 'never' }), 'UNKNOWN_TICKET'],
    [unbill({ reason: 'x'.repeat(201) }), 'INVALID_STRING'],
  ])('can’t be printed or released by $type with $data: $1', (sent, message) => {
    expect(refusal(() => run(shop(), save(), sent))).toContain(message)
  })
})

describe('a receipt', () => {
  const originalPresentation = receiptPresentation({ businessName: 'Warung Ana' })
  const issue = (presentation: object = originalPresentation, options = {}) =>
    command('receipt.issue', { saleId: 'sale', presentation }, options)
  const copy = (copyIndex = 1) => command('print.reprint', { saleId: 'sale', copyIndex })
  // Shared by the tests below, which rely on `run` leaving its input unchanged.
  const sold = run(shop(), pay())

  it('keeps the presentation of its first original if another till issues it again', () => {
    // The second issue is accepted but adds nothing: the first business name stays.
    const result = run(sold, issue(), issue({ ...originalPresentation, businessName: 'Kafe Ana' }))
    expect(result.receiptDocuments).toHaveLength(1)
    expect(Object.keys(result.receiptPresentations ?? {})).toHaveLength(1)
    expect(frozenPresentation(result, 'sale')).toEqual(originalPresentation)
  })

  it('numbers its next copy after the highest one that was printed', () => {
    // Copy 1 comes before the original, so there is no presentation to point to yet; copy 4 has
    // one. The next number is 4 + 1 = 5, although 2 and 3 were not printed.
    const result = run(sold, copy(), issue(), copy(4))
    expect(result.receiptDocuments?.map((row) => [row.kind, row.copyIndex, row.presentationHash !== null])).toEqual([
      ['copy', 1, false],
      ['original', undefined, true],
      ['copy', 4, true],
    ])
    expect(nextCopyIndex(result, 'sale')).toBe(5)
    expect(receiptOriginal(result, 'other')).toBeNull()
  })

  it('of a settlement can have copies, but no original', () => {
    // The id 'sale' belongs to a settlement here and to no sale, so a copy finds its source but an
    // original doesn't.
    const settled = { ...shop(), accountPayments: [{ id: 'sale' } as CustomerSettlement] }
    expect(run(settled, copy()).receiptDocuments).toHaveLength(1)
    expect(refusal(() => run(settled, issue()))).toBe('UNKNOWN_SALE: Receipt not found')
  })

  // The phone of a share must already be in international digits: the local form with a leading 0
  // is refused, not converted.
  it.each([
    [issue({ ...originalPresentation, colour: 'red' }), 'UNKNOWN_FIELD'],
    [issue({ phone: 812 }), 'INVALID_TYPE'],
    [copy(0), 'INVALID_NUMBER'],
    [copy(1000), 'INVALID_NUMBER'],
    [command('receipt.whatsapp', { saleId: 'sale', phone: '0812345678' }), 'INVALID_PHONE'],
    [command('receipt.whatsapp', { saleId: 'none', phone: '6281234567890' }), 'UNKNOWN_SALE'],
  ])('can’t be printed or sent by $type with $data: $1', (sent, message) => {
    expect(refusal(() => run(sold, sent))).toContain(message)
  })
})

// A local mobile number loses its 0 and gains 62, so 0812… becomes 62812…. A prefix of 00 counts
// as a plus sign, and a 0 after +62 is dropped. A plus sign directly before a local 0, or a second
// one, gives null.
test.each([
  ['0812 3456 7890', '6281234567890'],
  ['+62 0812-3456-7890', '6281234567890'],
  ['0062 (812) 3456.7890', '6281234567890'],
  ['812/3456/7890', '6281234567890'],
  ['+33 6 12 34 56 78', '33612345678'],
  ['+0033 6 12 34 56 78', '33612345678'],
  ['0361 123456', null],
  ['+0812 3456 7890', null],
  ['+62+812 3456 7890', null],
  ['0812 3456', null],
  ['Ana', null],
  ['', null],
])('the WhatsApp number of %j is %j', (typed, digits) => {
  expect(normalizeWhatsAppNumber(typed)).toBe(digits)
})

test('a WhatsApp link contains the encoded message, also without a phone number', () => {
  // Asterisks stay as they are, since URI encoding leaves them alone and WhatsApp reads them as
  // bold.
  expect(whatsappUrl(null, 'Rp 5.000 & *terima kasih*\n')).toBe(
    'https://wa.me/?text=Rp%205.000%20%26%20*terima%20kasih*%0A',
  )
})
