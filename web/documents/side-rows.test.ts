/*
 * Renders one sale in the five forms that a customer or the shop can get and checks that a fact
 * reads the same in them. The helper papers builds the forms from one state and one record, and
 * the tests loop over its values, so a row that one renderer forgets fails there even if the
 * others have it. Most of the facts come from the record that is passed in, while the deposit's
 * history comes from the state.
 */
import { expect, test } from 'vitest'
import type { ReceiptRecord } from '../../shared/documents/source.ts'
import type { PaymentRow, ValueLine } from '../../shared/sale/rows.ts'
import type { State } from '../../shared/state/model.ts'
import { shop } from '../../shared/testing/shop.ts'
import { cardCodes } from './card-codes.ts'
import { withPresentation } from './paper.ts'
import { copyText } from './receipt-copies.ts'
import { receiptMarkup } from './receipt-markup.ts'
import { receiptText } from './receipt-text.ts'
import { whatsappText } from './whatsapp-text.ts'

/** One receipt in each of its forms. */
function papers(state: State, sale: ReceiptRecord) {
  // These four forms share one paper and so the same state and words. The fifth is made outside,
  // because copyText takes the state itself.
  const forms = withPresentation(state, null, (paper) => ({
    original: receiptText(paper, sale),
    screen: receiptMarkup(paper, sale).text,
    copied: receiptMarkup(paper, sale, 'COPY 1').text,
    message: whatsappText(paper, sale),
  }))
  return { ...forms, copy: copyText(state, sale, null, { index: 1, actor: 'ana', at: '2026-03-02T04:00:00Z' }) }
}

/**
 * The record has no total, payments or store name. Tests spread it and add only what they check,
 * so an amount in the text can be traced to the test.
 */
const sale: ReceiptRecord = { id: 's1', type: 'SALE', lines: [], at: '2026-03-02T04:00:00Z' }

test('each form of a pickup’s receipt shows its deposit, what was returned and what is left', () => {
  const payments: PaymentRow[] = [
    { methodId: 'value:deposit', name: 'Deposit', type: 'deposit', amount: 50_000, depositId: 'd1' },
  ]
  // 17:00 UTC on 27 February is 01:00 on 28 February in the shop's time zone, which is the day
  // that the receipt has to show. Of the 75.000 paid, 50.000 is used by this sale and 5.000 is
  // returned, which leaves 20.000.
  const deposit = { id: 'd1', engagementId: 'cake', at: '2026-02-27T17:00:00Z', amount: 75_000 }
  const returned = { id: 'r1', type: 'DEPOSIT_REFUND', depositId: 'd1', at: '2026-03-02T05:00:00Z', amount: 5_000 }
  const pickup = { ...sale, engagementId: 'cake', payments }
  // The deposit and its refund are rows of the same list. They differ by type, and the refund
  // points to the deposit by depositId.
  const state = { ...shop(), sales: [pickup], valueReceipts: [{ ...deposit, type: 'DEPOSIT' }, returned] }
  for (const paper of Object.values(papers(state as unknown as State, pickup))) {
    // Amounts have a no-break space after Rp, which would not match the plain spaces expected
    // below.
    const text = paper.replaceAll('\u00a0', ' ')
    expect(text).toContain('Deposit of 28 Feb 2026 −Rp 50.000')
    expect(text).toContain('Deposit given back: Rp 5.000')
    expect(text).toContain('Left of the deposit: Rp 20.000')
    // The shop has that money already.
    expect(paper).not.toContain('payment declared')
  }
})

test('each form of a receipt names a prepaid balance in its own language', () => {
  const { settings } = shop()
  // The payment row stores its name in English. With Indonesian receipts, a form that prints the
  // stored name instead of a translated one fails.
  const state = { ...shop(), settings: { ...settings, receiptLanguage: 'id' as const } }
  const payments: PaymentRow[] = [
    { methodId: 'value:prepaid', name: 'Prepaid balance', type: 'prepaid', amount: 5_000 },
  ]
  for (const paper of Object.values(papers(state, { ...sale, payments })))
    expect(paper).not.toContain('Prepaid balance')
})

test('the code of a gift card is on the original receipt only, not on copies or in messages', () => {
  const valueLine = { name: 'Gift', valueType: 'giftcard', amount: 100_000, account: 'card:9f3a77aa' } as ValueLine
  // The key is the account without its card: prefix. The map belongs to the module, so the entry
  // stays there for the tests that follow.
  cardCodes.set('9f3a77aa', 'GIFT-1234')
  const forms = papers(shop(), { ...sale, valueLines: [valueLine] } as ReceiptRecord)
  // Collects the names of the forms that contain the code, in the order in which papers lists
  // them. The copy still identifies the card by the last four characters of its key.
  const telling = Object.entries(forms).flatMap(([form, text]) => (text.includes('GIFT-1234') ? [form] : []))
  expect(telling).toEqual(['original', 'screen'])
  expect(forms.copy).toContain('Card ****77aa')
})

test('each form of a receipt names the store once, as it was called at the sale', () => {
  const at = (businessName: string, storeName: string) => {
    const state = shop({ stores: [{ id: 'main', name: 'Renamed' }] })
    const forms = papers({ ...state, settings: { ...state.settings, businessName } }, { ...sale, storeName })
    // The matches are joined, so a name printed twice gives "Kedai,Kedai" and a missing one gives
    // undefined. Either would add a second value to the set. The second call below covers a
    // business and a store with the same name, which must not be printed twice.
    return Object.values(forms).map((text) => text.match(/Kedai|Renamed/g)?.join())
  }
  expect(new Set(at('Kopi', 'Kedai'))).toEqual(new Set(['Kedai']))
  expect(new Set(at('Kedai', 'Kedai'))).toEqual(new Set(['Kedai']))
})

test('each form of a receipt shows the tip in the receipt’s language', () => {
  const state = { ...shop(), sales: [{ ...sale, tip: 5_000 }] } as unknown as State
  expect(state.settings.receiptLanguage).toBe('')
  for (const paper of Object.values(papers(state, { ...sale, tip: 5_000 }))) {
    expect(paper).toContain('Tip Rp 5.000 (not in the total)')
  }
})

test('a receipt leaves out the change of shares that were paid before', () => {
  const cash = { methodId: 'cash', name: 'Cash', type: 'cash' }
  // The first share was paid earlier, as its ticketPaymentId tells, so its 50.000 tendered must
  // not appear. The second gives 40.000 − 30.000 = 10.000 change. The shares also add up to
  // 50.000, so a total in this record would break the last check.
  const payments: PaymentRow[] = [
    { ...cash, amount: 20_000, tendered: 50_000, ticketPaymentId: 'p1' },
    { ...cash, amount: 30_000, tendered: 40_000 },
  ]
  for (const paper of Object.values(papers(shop(), { ...sale, payments, change: 10_000 }))) {
    expect(paper.replaceAll('\u00a0', ' ')).toContain('Rp 10.000')
    expect(paper).not.toContain('50.000')
  }
})

test('each form of a receipt shows surcharges and rounding, so that the payments add up', () => {
  // The wallet pays 20.000 + 300 = 20.300 and the cash is 10.250 − 250 = 10.000. Together that is
  // 30.300, the same as the total of 30.250 with the surcharge and the rounding applied.
  const payments: PaymentRow[] = [
    { methodId: 'wallet', name: 'GoWallet', type: 'ewallet', amount: 20_000, surcharge: 300, surchargeRate: 1.5 },
    { methodId: 'cash', name: 'Cash', type: 'cash', amount: 10_250, rounding: -250 },
  ]
  const paid = { ...sale, total: 30_250, surcharge: 300, rounding: -250, payments }
  for (const paper of Object.values(papers(shop(), paid))) {
    const text = paper.replaceAll('\u00a0', ' ')
    for (const amount of ['Rp 300', '−Rp 250', 'Rp 30.300', 'Rp 20.300', 'Rp 10.000']) expect(text).toContain(amount)
  }
})
