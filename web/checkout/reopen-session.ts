import { withOrderAsSold } from '../../shared/value/engagements.ts'
import {
  isPriceCurrent,
  keptPriceTime,
  openSession,
  replaceMissingMethods,
  type SessionClient,
  type SessionInput,
} from './open-session.ts'
import { addRest, maxAmount, payDue } from './pay-amounts.ts'
import { addRow, isReceived, type PayRow, type PaySession, paidAheadFor, type SavedSheet } from './pay-session.ts'

/**
 * Reopens a payment after its page was closed or the till was killed. Received money and the quoted price stay valid.
 */

/**
 * Keeps the quoted prices while sales accept them. After that, uses the earliest accepted ones if they give the same
 * total, else the current ones.
 */
function repricedSession(
  client: SessionClient,
  input: SessionInput,
  { saleId, pricedAt, due }: SavedSheet,
): PaySession {
  const catalog = withOrderAsSold(input.catalog, input.payload)
  const sessionAt = (at: string) => openSession(client, { ...input, catalog }, { saleId, pricedAt: at })
  const keptSession = sessionAt(keptPriceTime(client.now(), pricedAt))
  return payDue(keptSession) === due || isPriceCurrent(client.now(), pricedAt) ? keptSession : sessionAt(client.now())
}

const isOrderDeposit = (session: PaySession, row: PayRow): boolean => paidAheadFor(session, row) === 'order'

const findDeposit = (session: PaySession, rows = session.rows): PayRow | undefined =>
  rows.find((row) => isOrderDeposit(session, row))

/** The deposit is compared too: others may have taken one since, or the shop may have refused one. */
function isBillUnchanged(session: PaySession, { rows, due }: SavedSheet): boolean {
  const deposit = findDeposit(session, rows)
  const isDepositUnchanged = deposit?.counted || deposit?.amount === findDeposit(session)?.amount
  return payDue(session) === due && isDepositUnchanged
}

const isPrepaid = (session: PaySession, row: PayRow): boolean =>
  row.share === null && !isReceived(row) && paidAheadFor(session, row) !== null

/** Rows to keep after the bill changed: received money, the payment that was last requested, and prepaid money. */
const keptRows = (session: PaySession, { rows, rowId }: SavedSheet): PayRow[] =>
  rows.filter((row) => isReceived(row) || row.id === rowId || isPrepaid(session, row)).map(withoutShare)

/** Clears the share, which belonged to the old bill. */
function withoutShare({ part, ...row }: PayRow): PayRow {
  return { ...row, share: null, part: part?.label ? { label: part.label } : null }
}

/** Limits prepaid rows to what is still held, and to the bill. Adds the row of the order's deposit if it is missing. */
function updatePrepaidRows(session: PaySession, deposit: PayRow | undefined): void {
  if (deposit && !findDeposit(session)) addRow(session, deposit.methodId, deposit.amount)
  for (const row of session.rows.toReversed().filter((candidate) => isPrepaid(session, candidate))) {
    if (deposit && isOrderDeposit(session, row) && !row.counted) row.amount = deposit.amount
    row.amount = Math.min(row.amount, maxAmount(session, row))
  }
}

function addRestIfDue(session: PaySession): void {
  const [method] = session.methods
  if (method && !addRest(session, method.id).amount) session.rows.pop()
}

export function reopenSession(client: SessionClient, input: SessionInput, saved: SavedSheet): PaySession {
  const session = repricedSession(client, input, saved)
  const deposit = findDeposit(session)
  const isUnchanged = isBillUnchanged(session, saved)
  const { externalRef, printReceipt, rowId } = saved
  Object.assign(session, { externalRef, printReceipt, rows: isUnchanged ? saved.rows : keptRows(session, saved) })
  updatePrepaidRows(session, deposit)
  replaceMissingMethods(session)
  if (!isUnchanged) addRestIfDue(session)
  session.activeId = session.rows.findLast((row) => !isReceived(row))?.id ?? rowId
  return session
}
