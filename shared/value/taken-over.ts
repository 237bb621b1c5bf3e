import type { AccountEntry, AccountMove, TakenOver, ToldCharge } from '../accounts/rows.ts'
import { sum, sumsBy } from '../core/money.ts'
import { rowById, rowsWith } from '../core/row-index.ts'
import { valueById } from '../core/validate.ts'
import type { RefundRow } from '../receipts/rows.ts'
import type { State } from '../state/model.ts'
import { type ChargesOf, createCharges } from './dues.ts'
import { saleAccountParts } from './ledger.ts'

/**
 * A charge may stand on another bill by now: a guest left and an agency took theirs over, which a company pays in turn. Or it
 * was written off. What is given back for it comes off that bill or that loss, and nobody is paid what nobody had paid.
 */

const moveOf = (state: State, id: string): AccountMove | undefined => {
  const entry = rowById(state.valueEntries, id)
  return entry && entry.kind !== 'writeoff' ? entry : undefined
}

/** The charge that an amount became on the account that it moved to. */
const arrivedAs = (state: State, out: string) => moveOf(state, moveOf(state, out)?.linkedId ?? '')

/** What of a charge is still to pay where it was made, what was written off there, and what of it moved away. */
function whereItWent(state: State, chargesOf: ChargesOf, accountId: string, chargeId: string) {
  const { row, without = [] } = chargesOf(accountId).charges.get(chargeId) ?? {}
  const lost = without.filter(({ credit }) => credit.kind === 'writeoff')
  const moved = without.filter(({ credit }) => moveOf(state, credit.id))
  return { left: Math.max(0, row?.remaining ?? 0), lost, moved }
}

/** What the shop server told of an old receipt's charge, where this copy lacks the others of its account. */
export function toldCharge(state: State, accountId: string, saleId: string): ToldCharge | undefined {
  const sale = rowById(state.sales, saleId)
  return sale?.type === 'SALE' ? valueById(sale.toldCharges, accountId) : undefined
}

/** Of the bills that were told, those that come next: what was given back since came off the first ones. */
function nextBills(state: State, accountId: string, saleId: string, amount: number, told: ToldCharge): TakenOver[] {
  const refunds = rowsWith(state.sales, 'originalSaleId', saleId) as RefundRow[]
  const from = sum(refunds, (refund) => saleAccountParts(refund).get(accountId) ?? 0) - told.refunded
  let end = told.left
  return told.bills.flatMap((bill) => {
    const start = end
    end += bill.amount
    const share = Math.min(end, from + amount) - Math.max(start, from)
    return share > 0 ? [{ ...bill, amount: share }] : []
  })
}

/** Where so much of a receipt's charge ended that the account which it names doesn't owe. */
export function takenOver(
  state: State,
  accountId: string,
  saleId: string,
  amount: number,
  chargesOf = createCharges(state),
): TakenOver[] {
  const told = toldCharge(state, accountId, saleId)
  if (told) return nextBills(state, accountId, saleId, amount, told)
  // Most accounts passed nothing on. A refund's sheet asks for each way to pay, and an agency has thousands of charges.
  if (!rowsWith(state.valueEntries, 'accountId', accountId).length) return []
  const found: TakenOver[] = []
  const claimed = new Map<string, number>()

  function claim(holder: string, outs: readonly string[], most: number): number {
    const before = claimed.get(holder) ?? 0
    const share = Math.min(most, Math.max(0, chargesOf(holder).owed - before))
    if (share <= 0) return 0
    claimed.set(holder, before + share)
    found.push({ accountId: holder, amount: share, outs })
    return share
  }

  /** Gives how much of it was written off, or is owed by somebody else. */
  function follow(from: string, chargeId: string, most: number, outs: readonly string[]): number {
    let rest = most
    const { lost, moved } = whereItWent(state, chargesOf, from, chargeId)
    // Before what anybody paid.
    for (const { credit, amount: share } of lost) {
      const back = Math.min(rest, share)
      if (back > 0) found.push({ accountId: from, amount: back, outs: [...outs, credit.id], writtenOff: true })
      rest -= back
    }
    for (const { credit, amount: share } of moved) {
      const into = arrivedAs(state, credit.id)
      const wanted = Math.min(rest, share)
      if (!into || wanted <= 0 || outs.includes(credit.id)) continue
      const [holder, way] = [into.accountId, [...outs, credit.id]]
      const here = claim(holder, way, Math.min(wanted, whereItWent(state, chargesOf, holder, into.id).left))
      const onward = here < wanted ? follow(holder, into.id, wanted - here, way) : 0
      // Whoever paid that bill and has another pays less for the next.
      rest -= here + onward + claim(holder, way, wanted - here - onward)
    }
    return most - rest
  }

  const { left } = whereItWent(state, chargesOf, accountId, saleId)
  if (amount > left) follow(accountId, saleId, amount - left, [])
  return found
}

/** Whom a receipt's charge was given to, so that what was paid for it is theirs. */
export function payersOf(
  state: State,
  accountId: string,
  saleId: string,
  chargesOf = createCharges(state),
  path: readonly string[] = [],
): string[] {
  const told = toldCharge(state, accountId, saleId)
  if (told) return told.payers
  const payers = whereItWent(state, chargesOf, accountId, saleId).moved.flatMap(({ credit }) => {
    const into = arrivedAs(state, credit.id)
    if (!into || path.includes(into.accountId)) return []
    const onward = payersOf(state, into.accountId, into.id, chargesOf, [...path, accountId])
    return onward.length ? onward : [into.accountId]
  })
  return [...new Set(payers)].filter((payer) => payer !== accountId)
}

/** What a refund took off the bills of others, and off what was written off. */
export function refundedBills(state: State, refundId: string): Array<Omit<TakenOver, 'outs'>> {
  const rows = rowsWith(state.valueEntries, 'commandId', refundId)
  const moved = sumsBy(rows, ({ accountId, amount }) => [accountId, amount])
  const bills = [...moved].flatMap(([accountId, amount]) => (amount < 0 ? { accountId, amount: -amount } : []))
  const lost = rows.flatMap(({ kind, accountId, amount }) =>
    kind === 'writeoff' ? { accountId, amount, writtenOff: true as const } : [],
  )
  return [...bills, ...lost]
}

/**
 * Takes what a refund gives back to an account off the bills on which it stands now, or off what was written off: each entry
 * that had moved it is undone. The refund isn't in the state yet.
 */
export function takeOffBills(state: State, refund: RefundRow): void {
  const { id, originalSaleId, storeId, actor, deviceId, at, reason } = refund
  const bills = [...saleAccountParts(refund)].flatMap(([accountId, amount]) =>
    takenOver(state, accountId, originalSaleId, amount),
  )
  const undone = sumsBy(
    bills.flatMap(({ amount, outs = [] }) => outs.map((entry) => ({ entry, amount }))),
    ({ entry, amount }) => [entry, amount],
  )
  const common = { bucket: 'receivable', fromSaleId: originalSaleId, storeId, actor, deviceId, at, reason } as const
  const entries = [...undone].flatMap(([undoes, amount], index): AccountEntry[] => {
    const entry = rowById(state.valueEntries, undoes)
    if (!entry) return []
    const [off, back] = [`${id}:bill${index + 1}`, `${id}:back${index + 1}`]
    const again = { ...common, commandId: id, id: back, accountId: entry.accountId, amount, undoes }
    if (entry.kind === 'writeoff') return [{ ...again, kind: 'writeoff' }]
    const holder = moveOf(state, entry.linkedId)
    if (!holder) return []
    const less = { id: off, accountId: holder.accountId, amount: -amount, undoes: holder.id }
    return [
      { ...common, commandId: id, ...less, kind: 'transfer', linkedId: back },
      { ...again, kind: 'transfer', linkedId: off },
    ]
  })
  if (!entries.length) return
  state.valueEntries ??= []
  state.valueEntries.push(...entries)
}
