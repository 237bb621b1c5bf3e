import type { ToldCharge } from '../accounts/rows.ts'
import { sum } from '../core/money.ts'
import { effectiveSale } from '../receipts/records.ts'
import type { ReceiptRow } from '../receipts/rows.ts'
import type { State } from '../state/model.ts'
import { createCharges, duesOf } from './dues.ts'
import { receivableMoves, saleAccountParts } from './ledger.ts'
import { payersOf, takenOver, toldCharge } from './taken-over.ts'
import { createUnpaid } from './unpaid.ts'

/** What became of a single receipt's charge since. */

/** Whether anything of it was paid, moved to another account or given up: the debt is no longer that of the receipt. */
export function isChargeSettled(state: State, accountId: string, saleId: string): boolean {
  const { rows } = duesOf(receivableMoves(state, accountId))
  return rows.some((row) => row.saleId === saleId && row.settled > 0)
}

/** What came in money for a charge, on its own account or on one that took it over. */
export function paidFor(state: State, accountId: string, saleId: string, chargesOf = createCharges(state)): number {
  const told = toldCharge(state, accountId, saleId)
  if (told) return told.paid
  const row = chargesOf(accountId).charges.get(saleId)?.row
  const came = row ? row.charged - row.refunded - createUnpaid(state, chargesOf)(accountId, saleId) : 0
  return Math.max(0, Math.round(came))
}

/**
 * What of an amount goes back in money instead of off a bill: there it would leave a credit, which nobody pays out. Somebody
 * must have paid it in money, on this account or on one that took it over.
 */
export function creditPaidOut(
  state: State,
  accountId: string,
  saleId: string,
  amount: number,
  /** What else comes off this account's bill, for a debt that it took over. */
  forOthers = 0,
): number {
  const chargesOf = createCharges(state)
  const owed = chargesOf(accountId).owed - forOthers
  if (amount <= owed) return 0
  const elsewhere = sum(takenOver(state, accountId, saleId, amount, chargesOf), (bill) => bill.amount)
  const credit = amount - elsewhere - Math.max(0, owed)
  return credit > 0 ? Math.min(credit, paidFor(state, accountId, saleId, chargesOf)) : 0
}

/** A receipt with what a device can't work out of its charges, which lacks the others of those accounts. */
export function withToldCharges<Row extends ReceiptRow>(state: State, sale: Row): Row {
  if (sale.type !== 'SALE') return sale
  const chargesOf = createCharges(state)
  const told = [...saleAccountParts(effectiveSale(state, sale)).keys()].flatMap((accountId) => {
    const row = chargesOf(accountId).charges.get(sale.id)?.row
    if (!row) return []
    const { charged, refunded, remaining } = row
    const charge: ToldCharge = {
      refunded,
      left: Math.max(0, remaining),
      bills: takenOver(state, accountId, sale.id, charged - refunded, chargesOf),
      paid: paidFor(state, accountId, sale.id, chargesOf),
      payers: payersOf(state, accountId, sale.id, chargesOf),
    }
    return [[accountId, charge] as const]
  })
  return told.length ? { ...sale, toldCharges: Object.fromEntries(told) } : sale
}
