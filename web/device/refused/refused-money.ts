import { sum } from '../../../shared/core/money.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import type { State } from '../../../shared/state/model.ts'
import { MAIN_STORE } from '../../../shared/state/shops.ts'
import {
  cashlessAmounts,
  DRAWER_COMMANDS,
  firstText,
  providerPayments,
  withCashAmount,
} from '../../../shared/wire/money-facts.ts'
import type { MoneyResolution, RejectedRow } from '../envelope.ts'

/**
 * Money of refused commands: it is in the drawer or at the bank, but on no receipt. An example:
 * `shared/tickets/late-tills.md`.
 */

export const MONEY_RESOLUTIONS = ['returned', 'repaid'] as const

export const isDrawerOnly = ({ command }: Pick<RejectedRow, 'command'>): boolean =>
  DRAWER_COMMANDS.includes(command.type)

/** Negative if the command gave money back. */
const moneyFacts = ({ part, sale }: RejectedRow) => part ?? (sale && { ...sale, amount: sale.taken ?? sale.total })

/** The money that a refused command took, or gave back: then it is negative. Null if there was none. */
export function moneyTaken(row: RejectedRow) {
  const { part, command, resolution } = row
  const facts = moneyFacts(row)
  // If as much was paid out in cash as came by card, nobody is owed anything, but the drawer is short.
  if (!facts || (!facts.amount && facts.cash >= 0)) return null
  const { methodId = null, type = null, reference = null, ticketId = null, payer = null } = part ?? {}
  return {
    amount: facts.amount,
    cash: facts.cash,
    methodId,
    type,
    reference,
    ticketId: ticketId ?? firstText(command.data.ticketId),
    payer,
    shiftId: firstText(facts.shiftId, command.data.shiftId) ?? undefined,
    resolved: resolution !== undefined,
  }
}

/** The field that names the refunded payment. */
const REFUNDED_ID_KEYS: Readonly<Record<string, string>> = {
  'ticket.refundPayment': 'paymentId',
  'sale.refund': 'saleId',
}

export const isRefundOf = ({ command: refund }: RejectedRow, { command: { id, data } }: RejectedRow): boolean =>
  refund.data[REFUNDED_ID_KEYS[refund.type] ?? ''] === (data.id ?? id)

/** The money of a refused command by payment method, including cash. */
export const amountsByMethod = (state: State, row: RejectedRow) =>
  withCashAmount(state, cashlessAmounts(state, row.command), moneyTaken(row)?.cash ?? 0)

/** Notes how a refused command's money was settled. The row stays in the list as proof. */
export function resolveMoney(
  rows: readonly RejectedRow[],
  id: string,
  how: MoneyResolution['how'],
  actor: string | null,
  at: string,
): RejectedRow[] {
  if (!MONEY_RESOLUTIONS.includes(how)) throw new RangeError('resolveMoney: unknown resolution')
  return rows.map((row) => (row.id === id ? { ...row, resolution: { how, actor: actor ?? null, at } } : row))
}

/** Undoes `resolveMoney`, if the money is still there after all. */
export const reopenMoney = (rows: readonly RejectedRow[], ids: readonly string[]): RejectedRow[] =>
  rows.map(({ resolution, ...row }) => (ids.includes(row.id) || !resolution ? row : { ...row, resolution }))

type Price = (command: ClientCommand) => { total: number; cash: number } | null

/** For sales whose money wasn't recorded. Returns 0 if they can't be priced any more. */
function priceAgain({ command }: RejectedRow, price?: Price) {
  try {
    const sale = command.type === 'sale.complete' ? price?.(command) : null
    return { amount: sale?.total ?? 0, cash: sale?.cash ?? 0 }
  } catch {
    return { amount: 0, cash: 0 }
  }
}

interface Scope {
  shiftId?: string | null
  storeId?: string | null
}

/** A sale also gives money back if the table's shares were more than its bill. */
const isRefund = (row: RejectedRow): boolean =>
  !isDrawerOnly(row) && (row.command.type === 'sale.refund' || (moneyFacts(row)?.amount ?? 0) < 0)
const isPayment = (row: RejectedRow): boolean =>
  !isDrawerOnly(row) && !isRefund(row) && (row.command.type === 'sale.complete' || Boolean(row.part ?? row.sale))

function unsettledRows(
  isKind: (row: RejectedRow) => boolean,
  rows: readonly RejectedRow[] = [],
  { shiftId, storeId }: Scope = {},
): RejectedRow[] {
  const isInScope = (row: RejectedRow): boolean => {
    const { data } = row.command
    const facts = row.part ?? row.sale
    if (shiftId) return firstText(facts?.shiftId, data.shiftId) === shiftId
    return !storeId || (firstText(facts?.storeId, data.storeId) ?? MAIN_STORE) === storeId
  }
  /** Money that only a provider took is settled in "Payments to reconcile". */
  const isAtProvider = (row: RejectedRow) => providerPayments(row.command).length > 0 && !moneyTaken(row)
  return rows.filter((row) => !row.resolution && isKind(row) && isInScope(row) && !isAtProvider(row))
}

function createPendingTotals(isKind: (row: RejectedRow) => boolean) {
  return (rows?: readonly RejectedRow[], scope?: Scope, price?: Price) => {
    const money = unsettledRows(isKind, rows, scope).map((row) => moneyFacts(row) ?? priceAgain(row, price))
    return { count: money.length, amount: sum(money, (row) => row.amount), cash: sum(money, (row) => row.cash) }
  }
}

/** Refused payments that aren't settled. */
export const pendingRefusals = createPendingTotals(isPayment)

/** Refused payments that weren't in cash, so they are on the bank's slips and in no drawer. */
export const pendingAtBank = (state: State, rows?: readonly RejectedRow[], scope?: Scope) =>
  unsettledRows(isPayment, rows, scope).flatMap(({ id, command, table }) =>
    cashlessAmounts(state, command).map((payment) => ({
      id,
      name: payment.methodId,
      ...payment,
      ...(table && { table }),
    })),
  )

/** Refused refunds, as negative amounts: the money has left the drawer, but no receipt says so. */
export const pendingRefunds = createPendingTotals(isRefund)

/** Refused cash movements and corrected payments. Negative if the drawer has less than the books. */
export const pendingMoves = createPendingTotals(isDrawerOnly)
