import { sum } from '../../../shared/core/money.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import type { State } from '../../../shared/state/model.ts'
import { MAIN_STORE } from '../../../shared/state/shops.ts'
import { cameBy, DRAWER_ONLY, firstText, listedElsewhere, withCash } from '../../../shared/wire/money-facts.ts'
import type { MoneyResolution, RejectedRow } from '../envelope.ts'

/**
 * Money of refused commands. A guest paid 50.000 and the shop refused the sale: the drawer has them, and no receipt counts them.
 * An example: `shared/tickets/late-tills.md`.
 */

export const MONEY_RESOLUTIONS = ['returned', 'repaid'] as const

export const isDrawerOnly = ({ command }: Pick<RejectedRow, 'command'>): boolean => DRAWER_ONLY.includes(command.type)

/** What a command took, or gave back, as it was noted when the shop refused it. */
const factsOf = ({ part, sale }: RejectedRow) => part ?? (sale && { ...sale, amount: sale.taken ?? sale.total })

export function moneyTaken(row: RejectedRow) {
  const { part, command, resolution } = row
  const facts = factsOf(row)
  // As much may have come by card as went out in cash: nobody is owed anything, and the drawer is short.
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

/** By which field a command names the payment that it gives back: a share of a table, or a sale. */
const GIVEN_BACK: Readonly<Record<string, string>> = { 'ticket.refundPayment': 'paymentId', 'sale.refund': 'saleId' }

/** Whether a refused command gives back what the other one took. */
export const givesBack = ({ command: back }: RejectedRow, { command: { id, data } }: RejectedRow): boolean =>
  back.data[GIVEN_BACK[back.type] ?? ''] === (data.id ?? id)

/** How much of a refused command's money came by each payment method, cash too. */
export const cameHere = (state: State, row: RejectedRow) =>
  withCash(state, cameBy(state, row.command), moneyTaken(row)?.cash ?? 0)

/** Records what became of the money. Its row stays, as the proof of that. */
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

/** Takes back what was recorded: the money is there after all, and somebody has to deal with it. */
export const reopenMoney = (rows: readonly RejectedRow[], ids: readonly string[]): RejectedRow[] =>
  rows.map(({ resolution, ...row }) => (ids.includes(row.id) || !resolution ? row : { ...row, resolution }))

type Price = (command: ClientCommand) => { total: number; cash: number } | null

/** A sale whose money was never noted is priced anew, if that is still possible. */
function pricedAnew({ command }: RejectedRow, price?: Price) {
  try {
    const sale = command.type === 'sale.complete' ? price?.(command) : null
    return { amount: sale?.total ?? 0, cash: sale?.cash ?? 0 }
  } catch {
    return { amount: 0, cash: 0 }
  }
}

interface Where {
  shiftId?: string | null
  storeId?: string | null
}

/** Whether a refused command gave money back. So does a sale whose table has paid more shares than its bill. */
const isRefund = (row: RejectedRow): boolean =>
  !isDrawerOnly(row) && (row.command.type === 'sale.refund' || (factsOf(row)?.amount ?? 0) < 0)
const isTaking = (row: RejectedRow): boolean =>
  !isDrawerOnly(row) && !isRefund(row) && (row.command.type === 'sale.complete' || Boolean(row.part ?? row.sale))

/** The refusals whose money nobody has settled yet, of one shift, one shop or all. */
function openRows(
  isMeant: (row: RejectedRow) => boolean,
  rows: readonly RejectedRow[] = [],
  { shiftId, storeId }: Where = {},
): RejectedRow[] {
  const wanted = (row: RejectedRow): boolean => {
    const { data } = row.command
    const facts = row.part ?? row.sale
    if (shiftId) return firstText(facts?.shiftId, data.shiftId) === shiftId
    return !storeId || (firstText(facts?.storeId, data.storeId) ?? MAIN_STORE) === storeId
  }
  /** A provider took all of the money: that is in "Payments to reconcile". */
  const isListed = (row: RejectedRow) => listedElsewhere(row.command).length > 0 && !moneyTaken(row)
  return rows.filter((row) => !row.resolution && isMeant(row) && wanted(row) && !isListed(row))
}

function pendingOf(isMeant: (row: RejectedRow) => boolean) {
  return (rows?: readonly RejectedRow[], where?: Where, price?: Price) => {
    const money = openRows(isMeant, rows, where).map((row) => factsOf(row) ?? pricedAnew(row, price))
    return { count: money.length, amount: sum(money, (row) => row.amount), cash: sum(money, (row) => row.cash) }
  }
}

/** Refused money that nobody has settled yet, of one shift, one shop or all. */
export const pendingRefusals = pendingOf(isTaking)

/** Refused money that came otherwise than in cash: it is on the bank's slips, and in no drawer. */
export const pendingAtBank = (state: State, rows?: readonly RejectedRow[], where?: Where) =>
  openRows(isTaking, rows, where).flatMap(({ id, command, table }) =>
    cameBy(state, command).map((came) => ({ id, name: came.methodId, ...came, ...(table && { table }) })),
  )

/** The same for refused refunds, below zero: that money has left the drawer, and no receipt says so. */
export const pendingRefunds = pendingOf(isRefund)

/** The same for cash put in or taken out, and for corrected payments: below zero where the drawer has less than the books. */
export const pendingMoves = pendingOf(isDrawerOnly)
