import type { OpenedAccount, ReceivableMove } from '../accounts/rows.ts'
import { rowById } from '../core/row-index.ts'
import { addDays, zonedDay } from '../core/time.ts'
import type { State } from '../state/model.ts'
import { shopTimeZone } from '../state/time-zone.ts'
import { type Account, accountCustomerId, findAccount, termsOf } from './account.ts'

/** Stays: a room's account is opened anew for each guest, who pays when they leave. */

const isOpenedAccount = (row: object | undefined): row is OpenedAccount => row !== undefined && 'label' in row

/** Short dates: "24–28/12/26", or "30/12/26–2/1/27". */
function formatStay(state: State, { from, to, createdAt, closedAt }: OpenedAccount): string {
  const zone = shopTimeZone(state)
  const dateParts = (instant: string) => zonedDay(instant, zone).slice(2).split('-').map(Number).reverse()
  const first = dateParts(from ?? createdAt)
  const end = to ?? closedAt
  const last = end ? dateParts(end) : null
  const lastDate = (last ?? first).join('/')
  if (!last) return `${lastDate}–`
  if (first.join() === last.join()) return lastDate
  const isSameMonth = first.slice(1).join() === last.slice(1).join()
  return `${isSameMonth ? first[0] : first.join('/')}–${lastDate}`
}

/** The days of the stay, if another account has the same name and guest. */
export function stayIfAmbiguous(state: State, account: Pick<Account, 'id' | 'label' | 'customerId'>): string {
  const row = rowById(state.accounts, account.id)
  if (!isOpenedAccount(row)) return ''
  const guestOf = ({ customerId }: OpenedAccount) => rowById(state.customers, customerId)?.name
  const guest = guestOf(row)
  const isTwin = (candidate: object) =>
    candidate !== row && isOpenedAccount(candidate) && candidate.label === row.label && guestOf(candidate) === guest
  return state.accounts?.some(isTwin) ? formatStay(state, row) : ''
}

/**
 * Charges of a stay fall due on its last day, also if that has changed since. Guests who get days to pay get them for
 * earlier charges too, and never have to pay earlier than before. Transfers and charges from outside may have a due date
 * of their own.
 */
export function withStayDueDate(state: State, move: ReceivableMove): ReceivableMove {
  const { kind, accountId, amount, storeId, at, undoes } = move
  const hasOwnDueDate = kind !== 'charge' && move.dueAt && move.dueAt !== at
  if (amount < 0 || undoes || hasOwnDueDate || accountCustomerId(accountId) !== null) return move
  const account = findAccount(state, accountId)
  if (!account?.to) return move
  const terms = termsOf(state, account, storeId)
  const lastDay = account.to > at ? account.to : null
  // Tills store the last day with a charge if the guest had no days to pay by then.
  const formerDueAt = (kind === 'charge' && move.dueAt) || lastDay || at
  const [, laterDueAt = at] = [formerDueAt, addDays(at, terms)].sort()
  const dueAt = terms > 0 ? laterDueAt : lastDay
  return dueAt === move.dueAt ? move : { ...move, dueAt }
}
