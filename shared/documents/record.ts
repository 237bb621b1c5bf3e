/*
 * Produces the content of a receipt from the state, without changing it. An id is looked up among
 * the sales first and then among the settlements; if neither has it, the result is null. Sales
 * come with their later corrections, while a settlement is put together from its rows and given
 * the fields of a sale, so that both can be printed alike.
 */
import { rowsOfPayment, settlementRemaining } from '../accounts/open-settlements.ts'
import { joinPayments } from '../accounts/settle.ts'
import { sum } from '../core/money.ts'
import { rowById } from '../core/row-index.ts'
import { isKeptDeposit } from '../orders/kept-deposit.ts'
import { effectiveSale } from '../receipts/records.ts'
import type { State } from '../state/model.ts'
import { receivableBalance, settledAccount, settlementById } from '../value/ledger.ts'
import type { ReceiptRecord } from './source.ts'
import type { PaperWords } from './words.ts'

/** A settlement as a receipt with one line. */
function settlementRecord(state: State, id: string, { t, money }: PaperWords): ReceiptRecord | null {
  const row = settlementById(state, id)
  if (!row) return null
  const pieces = rowsOfPayment(state, row)
  const amount = sum(pieces, (piece) => piece.amount)
  // The sums follow the spread so that they replace the row's own values. `note` and
  // `balanceAfter` are taken out because both go into the note built below.
  const { note, balanceAfter, ...receiptFields } = {
    ...row,
    change: sum(pieces, (piece) => piece.change),
    surcharge: sum(pieces, (piece) => piece.surcharge),
    payments: joinPayments(pieces.flatMap((piece) => piece.payments)),
  }
  const debtorName = 'accountName' in row && !row.customerId ? row.accountName : ''
  // For example, an amount of 100 with 60 remaining means that 40 was reversed. Anything above 0
  // adds the reversal text and replaces the stored balance by the current one, which isn't shown
  // below 0.
  const reversedAmount = amount - settlementRemaining(state, id)
  const isGroupPayment = 'groupId' in row && row.groupId !== undefined
  // After a reversal, the debt may have been paid, or moved to another account.
  const balance =
    reversedAmount > 0 ? Math.max(0, receivableBalance(state, settledAccount(row) as string)) : balanceAfter
  // False for a group payment, and the filter below then drops it from the note.
  const balanceText = !isGroupPayment && `${t('account.balanceAfter')}: ${money(balance)}`
  const reversedText = reversedAmount > 0 && t('unsettle.onReceipt', { amount: money(reversedAmount) })
  return {
    ...receiptFields,
    type: 'SETTLEMENT',
    lines: [
      { quantity: 1, name: [t('account.settlementLine'), debtorName].filter(Boolean).join(' · '), total: amount },
    ],
    subtotal: amount,
    discount: 0,
    tax: 0,
    total: amount,
    note: [note, reversedText, balanceText].filter(Boolean).join(' · '),
  }
}

/** The content of a receipt: a sale or refund with its later corrections, or a settlement. */
export function receiptRecord(state: State, id: string, words: PaperWords): ReceiptRecord | null {
  const row = rowById(state.sales, id)
  if (!row) return settlementRecord(state, id, words)
  const sale: ReceiptRecord = effectiveSale(state, row)
  // One kept deposit is enough to give every line this name. The lines come from the stored row,
  // the other fields from the corrected sale.
  if (!row.lines.some(isKeptDeposit)) return sale
  return { ...sale, lines: row.lines.map((line) => ({ ...line, name: words.t('receipt.depositKept') })) }
}
