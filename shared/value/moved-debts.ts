import type { AccountEntry, AccountMove, ChargeSnapshot, MovedDebt } from '../accounts/rows.ts'
import { sum, sumsBy } from '../core/money.ts'
import { rowById, rowsWith } from '../core/row-index.ts'
import { valueById } from '../core/validate.ts'
import type { RefundRow } from '../receipts/rows.ts'
import type { State } from '../state/model.ts'
import { type ChargeLookup, createChargeLookup } from './dues.ts'
import { saleAccountParts } from './ledger.ts'

/**
 * Charges may move: a guest leaves and an agency takes over the debt, which a company pays in turn, or it is written
 * off. A refund then reduces the debt where it is now, or the write-off, and nobody is paid money that was never
 * received.
 */

const findMove = (state: State, id: string): AccountMove | undefined => {
  const entry = rowById(state.valueEntries, id)
  return entry && entry.kind !== 'writeoff' ? entry : undefined
}

/** The entry on the account that took the amount over. */
const findArrival = (state: State, outId: string) => findMove(state, findMove(state, outId)?.linkedId ?? '')

/** The parts of a charge that are still open on this account, written off, and transferred. */
function chargeOutcome(state: State, chargesOf: ChargeLookup, accountId: string, chargeId: string) {
  const { row, offsets = [] } = chargesOf(accountId).charges.get(chargeId) ?? {}
  const writtenOff = offsets.filter(({ credit }) => credit.kind === 'writeoff')
  const moved = offsets.filter(({ credit }) => findMove(state, credit.id))
  return { openAmount: Math.max(0, row?.remaining ?? 0), writtenOff, moved }
}

/**
 * What the shop server computed for a charge when this device fetched its old receipt: the device lacks the account's
 * other charges. Undefined for all other receipts.
 */
export function chargeSnapshot(state: State, accountId: string, saleId: string): ChargeSnapshot | undefined {
  const sale = rowById(state.sales, saleId)
  return sale?.type === 'SALE' ? valueById(sale.toldCharges, accountId) : undefined
}

/** Earlier refunds have reduced the first debts of a snapshot: continues after those. */
function unrefundedDebts(
  state: State,
  accountId: string,
  saleId: string,
  amount: number,
  snapshot: ChargeSnapshot,
): MovedDebt[] {
  const refunds = rowsWith(state.sales, 'originalSaleId', saleId) as RefundRow[]
  const from = sum(refunds, (refund) => saleAccountParts(refund).get(accountId) ?? 0) - snapshot.refunded
  let end = snapshot.left
  return snapshot.bills.flatMap((debt) => {
    const start = end
    end += debt.amount
    const share = Math.min(end, from + amount) - Math.max(start, from)
    return share > 0 ? [{ ...debt, amount: share }] : []
  })
}

/**
 * Finds who owes a receipt's charge now, and what was written off of it. Of `amount`, the named account's own open debt
 * counts first: only the rest is looked for elsewhere.
 */
export function findMovedDebts(
  state: State,
  accountId: string,
  saleId: string,
  amount: number,
  chargesOf = createChargeLookup(state),
): MovedDebt[] {
  const snapshot = chargeSnapshot(state, accountId, saleId)
  if (snapshot) return unrefundedDebts(state, accountId, saleId, amount, snapshot)
  // Most accounts have no transfers, and an agency may have thousands of charges to read.
  if (!rowsWith(state.valueEntries, 'accountId', accountId).length) return []
  const debts: MovedDebt[] = []
  const claimed = new Map<string, number>()

  /** Counts the holder's open debt as this charge, up to `limit`. Returns the amount. */
  function claim(holder: string, outs: readonly string[], limit: number): number {
    const claimedBefore = claimed.get(holder) ?? 0
    const share = Math.min(limit, Math.max(0, chargesOf(holder).owed - claimedBefore))
    if (share <= 0) return 0
    claimed.set(holder, claimedBefore + share)
    debts.push({ accountId: holder, amount: share, outs })
    return share
  }

  /** Returns the amount that was written off or is owed by others. */
  function followMoves(from: string, chargeId: string, limit: number, outs: readonly string[]): number {
    let remaining = limit
    const { writtenOff, moved } = chargeOutcome(state, chargesOf, from, chargeId)
    // Write-offs are reversed before money is refunded.
    for (const { credit, amount: share } of writtenOff) {
      const reversed = Math.min(remaining, share)
      if (reversed > 0) debts.push({ accountId: from, amount: reversed, outs: [...outs, credit.id], writtenOff: true })
      remaining -= reversed
    }
    for (const { credit, amount: share } of moved) {
      const arrival = findArrival(state, credit.id)
      const wanted = Math.min(remaining, share)
      if (!arrival || wanted <= 0 || outs.includes(credit.id)) continue
      const [holder, path] = [arrival.accountId, [...outs, credit.id]]
      const claimedHere = claim(
        holder,
        path,
        Math.min(wanted, chargeOutcome(state, chargesOf, holder, arrival.id).openAmount),
      )
      const claimedBeyond = claimedHere < wanted ? followMoves(holder, arrival.id, wanted - claimedHere, path) : 0
      // If the holder has already paid this debt, the refund reduces their others.
      remaining -= claimedHere + claimedBeyond + claim(holder, path, wanted - claimedHere - claimedBeyond)
    }
    return limit - remaining
  }

  const { openAmount } = chargeOutcome(state, chargesOf, accountId, saleId)
  if (amount > openAmount) followMoves(accountId, saleId, amount - openAmount, [])
  return debts
}

/** Accounts that took over a receipt's charge: money paid for it is theirs. */
export function findPayers(
  state: State,
  accountId: string,
  saleId: string,
  chargesOf = createChargeLookup(state),
  path: readonly string[] = [],
): string[] {
  const snapshot = chargeSnapshot(state, accountId, saleId)
  if (snapshot) return snapshot.payers
  const payers = chargeOutcome(state, chargesOf, accountId, saleId).moved.flatMap(({ credit }) => {
    const arrival = findArrival(state, credit.id)
    if (!arrival || path.includes(arrival.accountId)) return []
    const laterPayers = findPayers(state, arrival.accountId, arrival.id, chargesOf, [...path, accountId])
    return laterPayers.length ? laterPayers : [arrival.accountId]
  })
  return [...new Set(payers)].filter((payer) => payer !== accountId)
}

/** Debts of other accounts and write-offs that a refund reduced. */
export function reducedDebts(state: State, refundId: string): Array<Omit<MovedDebt, 'outs'>> {
  const rows = rowsWith(state.valueEntries, 'commandId', refundId)
  const moved = sumsBy(rows, ({ accountId, amount }) => [accountId, amount])
  const debts = [...moved].flatMap(([accountId, amount]) => (amount < 0 ? { accountId, amount: -amount } : []))
  const writtenOff = rows.flatMap(({ kind, accountId, amount }) =>
    kind === 'writeoff' ? { accountId, amount, writtenOff: true as const } : [],
  )
  return [...debts, ...writtenOff]
}

/**
 * Books a refund on the accounts that owe the charge now, or on its write-off, by reversing each entry that had moved
 * it. Must run before the refund is added to the state.
 */
export function reduceMovedDebts(state: State, refund: RefundRow): void {
  const { id, originalSaleId, storeId, actor, deviceId, at, reason } = refund
  const debts = [...saleAccountParts(refund)].flatMap(([accountId, amount]) =>
    findMovedDebts(state, accountId, originalSaleId, amount),
  )
  const undone = sumsBy(
    debts.flatMap(({ amount, outs = [] }) => outs.map((entry) => ({ entry, amount }))),
    ({ entry, amount }) => [entry, amount],
  )
  const common = { bucket: 'receivable', fromSaleId: originalSaleId, storeId, actor, deviceId, at, reason } as const
  const entries = [...undone].flatMap(([undoes, amount], index): AccountEntry[] => {
    const entry = rowById(state.valueEntries, undoes)
    if (!entry) return []
    const [offId, backId] = [`${id}:bill${index + 1}`, `${id}:back${index + 1}`]
    const reversal = { ...common, commandId: id, id: backId, accountId: entry.accountId, amount, undoes }
    if (entry.kind === 'writeoff') return [{ ...reversal, kind: 'writeoff' }]
    const holder = findMove(state, entry.linkedId)
    if (!holder) return []
    const reduction = { id: offId, accountId: holder.accountId, amount: -amount, undoes: holder.id }
    return [
      { ...common, commandId: id, ...reduction, kind: 'transfer', linkedId: backId },
      { ...reversal, kind: 'transfer', linkedId: offId },
    ]
  })
  if (!entries.length) return
  state.valueEntries ??= []
  state.valueEntries.push(...entries)
}
