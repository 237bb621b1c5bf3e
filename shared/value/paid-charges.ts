import type { ChargeSnapshot } from '../accounts/rows.ts'
import { sum } from '../core/money.ts'
import { effectiveSale } from '../receipts/records.ts'
import type { ReceiptRow } from '../receipts/rows.ts'
import type { State } from '../state/model.ts'
import { computeDues, createChargeLookup } from './dues.ts'
import { receivableMoves, saleAccountParts } from './ledger.ts'
import { chargeSnapshot, findMovedDebts, findPayers } from './moved-debts.ts'
import { createUnpaidLookup } from './unpaid-charges.ts'

/** Payments and refunds of a single receipt's charge. */

/** True if any part was paid, transferred or written off: correcting the receipt no longer corrects the debt. */
export function isChargeSettled(state: State, accountId: string, saleId: string): boolean {
  const { rows } = computeDues(receivableMoves(state, accountId))
  return rows.some((row) => row.saleId === saleId && row.settled > 0)
}

/** Money received for a charge, also on an account that took it over. */
export function amountPaidFor(
  state: State,
  accountId: string,
  saleId: string,
  chargesOf = createChargeLookup(state),
): number {
  const snapshot = chargeSnapshot(state, accountId, saleId)
  if (snapshot) return snapshot.paid
  const row = chargesOf(accountId).charges.get(saleId)?.row
  const paid = row ? row.charged - row.refunded - createUnpaidLookup(state, chargesOf)(accountId, saleId) : 0
  return Math.max(0, Math.round(paid))
}

/**
 * The part of a refund that exceeds the debt and is handed out: on the account, it would be a credit that nobody pays
 * out. It is at most the money received for the charge, on this account or on one that took it over.
 */
export function amountToPayOut(
  state: State,
  accountId: string,
  saleId: string,
  amount: number,
  /** Also deducted from this account, for a debt that it took over. */
  forOthers = 0,
): number {
  const chargesOf = createChargeLookup(state)
  const owed = chargesOf(accountId).owed - forOthers
  if (amount <= owed) return 0
  const owedElsewhere = sum(findMovedDebts(state, accountId, saleId, amount, chargesOf), (debt) => debt.amount)
  const credit = amount - owedElsewhere - Math.max(0, owed)
  return credit > 0 ? Math.min(credit, amountPaidFor(state, accountId, saleId, chargesOf)) : 0
}

/** Adds what a device can't compute, since it lacks the other charges of these accounts. */
export function withChargeSnapshots<Row extends ReceiptRow>(state: State, sale: Row): Row {
  if (sale.type !== 'SALE') return sale
  const chargesOf = createChargeLookup(state)
  const snapshots = [...saleAccountParts(effectiveSale(state, sale)).keys()].flatMap((accountId) => {
    const row = chargesOf(accountId).charges.get(sale.id)?.row
    if (!row) return []
    const { charged, refunded, remaining } = row
    const snapshot: ChargeSnapshot = {
      refunded,
      left: Math.max(0, remaining),
      bills: findMovedDebts(state, accountId, sale.id, charged - refunded, chargesOf),
      paid: amountPaidFor(state, accountId, sale.id, chargesOf),
      payers: findPayers(state, accountId, sale.id, chargesOf),
    }
    return [[accountId, snapshot] as const]
  })
  return snapshots.length ? { ...sale, toldCharges: Object.fromEntries(snapshots) } : sale
}
