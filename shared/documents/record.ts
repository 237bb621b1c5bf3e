import { rowsOfPayment, settlementRemaining } from '../accounts/open-settlements.ts'
import { joinPayments } from '../accounts/settle.ts'
import { sum } from '../core/money.ts'
import { findById } from '../core/validate.ts'
import { isKeptDeposit } from '../orders/kept-deposit.ts'
import { effectiveSale } from '../receipts/records.ts'
import type { State } from '../state/model.ts'
import { receivableBalance, settledAccount, settlementById } from '../value/ledger.ts'
import type { ReceiptRecord } from './source.ts'
import type { PaperWords } from './words.ts'

/** Money received against what somebody owes, as a receipt of one line. */
function settlementRecord(state: State, id: string, { t, money }: PaperWords): ReceiptRecord | null {
  const row = settlementById(state, id)
  if (!row) return null
  const pieces = rowsOfPayment(state, row)
  const amount = sum(pieces, (piece) => piece.amount)
  const { note, balanceAfter, ...paid } = {
    ...row,
    change: sum(pieces, (piece) => piece.change),
    surcharge: sum(pieces, (piece) => piece.surcharge),
    payments: joinPayments(pieces.flatMap((piece) => piece.payments)),
  }
  const who = 'accountName' in row && !row.customerId ? row.accountName : ''
  const back = amount - settlementRemaining(state, id)
  const isOfGroup = 'groupId' in row && row.groupId !== undefined
  // Since it was taken back, others may have taken the debt over, or paid it.
  const owed = back > 0 ? Math.max(0, receivableBalance(state, settledAccount(row) as string)) : balanceAfter
  const left = !isOfGroup && `${t('account.balanceAfter')}: ${money(owed)}`
  const takenBack = back > 0 && t('unsettle.onReceipt', { amount: money(back) })
  return {
    ...paid,
    type: 'SETTLEMENT',
    lines: [{ quantity: 1, name: [t('account.settlementLine'), who].filter(Boolean).join(' · '), total: amount }],
    subtotal: amount,
    discount: 0,
    tax: 0,
    total: amount,
    note: [note, takenBack, left].filter(Boolean).join(' · '),
  }
}

/** What a receipt is drawn from, as it reads now: a sale or a refund with what was put right since, or a settlement. */
export function receiptRecord(state: State, id: string, words: PaperWords): ReceiptRecord | null {
  const row = findById(state.sales, id)
  if (!row) return settlementRecord(state, id, words)
  const sale: ReceiptRecord = effectiveSale(state, row)
  if (!row.lines.some(isKeptDeposit)) return sale
  return { ...sale, lines: row.lines.map((line) => ({ ...line, name: words.t('receipt.depositKept') })) }
}
