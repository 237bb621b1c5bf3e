import { withOrderAsSold } from '../../shared/value/engagements.ts'
import { isPricedNow, keptClock, type Opening, openSession, payAsOffered, type SessionClient } from './open-session.ts'
import { addRest, mostOf, payDue } from './pay-amounts.ts'
import { addRow, isThere, type PayRow, type PaySession, paidAheadFor, type SavedSheet } from './pay-session.ts'

/** A payment that opens again after its page was closed, or its till has died: what its guests were told and have paid holds. */

/** Guests pay what they were told, as long as the shop sells at that price or the bill is the same; else what it costs now. */
function pricedAgain(client: SessionClient, opening: Opening, { saleId, pricedAt, due }: SavedSheet): PaySession {
  const catalog = withOrderAsSold(opening.catalog, opening.payload)
  const pricedOn = (at: string) => openSession(client, { ...opening, catalog }, { saleId, pricedAt: at })
  const asTold = pricedOn(keptClock(client, pricedAt))
  return payDue(asTold) === due || isPricedNow(client, pricedAt) ? asTold : pricedOn(client.now())
}

const isDeposit = (session: PaySession, row: PayRow): boolean => paidAheadFor(session, row) === 'order'

const depositIn = (session: PaySession, rows = session.rows): PayRow | undefined =>
  rows.find((row) => isDeposit(session, row))

/** The bill is as before, and so is the deposit for its order: others may have taken one since, or the shop has refused one. */
function isAsBefore(session: PaySession, { rows, due }: SavedSheet): boolean {
  const deposit = depositIn(session, rows)
  const isHeldSame = deposit?.counted || deposit?.amount === depositIn(session)?.amount
  return payDue(session) === due && isHeldSame
}

const isAhead = (session: PaySession, row: PayRow): boolean =>
  row.share === null && !isThere(row) && paidAheadFor(session, row) !== null

/** Of a bill that has changed: money that came, the payment that was asked for last, and what was paid ahead. */
const stillPaid = (session: PaySession, { rows, rowId }: SavedSheet): PayRow[] =>
  rows.filter((row) => isThere(row) || row.id === rowId || isAhead(session, row)).map(unshared)

/** A payment without its share of the bill, since the bill is another by now. */
function unshared({ part, ...row }: PayRow): PayRow {
  return { ...row, share: null, part: part?.label ? { label: part.label } : null }
}

/** What was paid ahead pays as much as is held by now, and no more than the bill. */
function useWhatIsHeld(session: PaySession, deposit: PayRow | undefined): void {
  if (deposit && !depositIn(session)) addRow(session, deposit.methodId, deposit.amount)
  for (const row of session.rows.toReversed().filter((each) => isAhead(session, each))) {
    if (deposit && isDeposit(session, row) && !row.counted) row.amount = deposit.amount
    row.amount = Math.min(row.amount, mostOf(session, row))
  }
}

function askForRest(session: PaySession): void {
  const [method] = session.methods
  if (method && !addRest(session, method.id).amount) session.rows.pop()
}

export function openAgain(client: SessionClient, opening: Opening, before: SavedSheet): PaySession {
  const session = pricedAgain(client, opening, before)
  const deposit = depositIn(session)
  const isSame = isAsBefore(session, before)
  const { externalRef, printReceipt, rowId } = before
  Object.assign(session, { externalRef, printReceipt, rows: isSame ? before.rows : stillPaid(session, before) })
  useWhatIsHeld(session, deposit)
  payAsOffered(session)
  if (!isSame) askForRest(session)
  session.activeId = session.rows.findLast((row) => !isThere(row))?.id ?? rowId
  return session
}
