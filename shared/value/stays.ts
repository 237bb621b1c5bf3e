import type { OpenedAccount, ReceivableMove } from '../accounts/rows.ts'
import { rowById } from '../core/row-index.ts'
import { zonedDay } from '../core/time.ts'
import type { State } from '../state/model.ts'
import { shopTimeZone } from '../state/time-zone.ts'
import { type Account, accountCustomerId, findAccount, termsOf } from './account.ts'

/** A room has another guest each week: which stay an account is of, and when the guest pays for it. */

const isOpened = (row: object | undefined): row is OpenedAccount => row !== undefined && 'label' in row

/** The days of a stay as one writes them on a door: "24–28/12/26", or "30/12/26–2/1/27". */
function daysOf(state: State, { from, to, createdAt, closedAt }: OpenedAccount): string {
  const zone = shopTimeZone(state)
  const parts = (instant: string) => zonedDay(instant, zone).slice(2).split('-').map(Number).reverse()
  const first = parts(from ?? createdAt)
  const end = to ?? closedAt
  const last = end ? parts(end) : null
  const whole = (last ?? first).join('/')
  if (!last) return `${whole}–`
  if (first.join() === last.join()) return whole
  const sameMonth = first.slice(1).join() === last.slice(1).join()
  return `${sameMonth ? first[0] : first.join('/')}–${whole}`
}

/** When an account's guest stays, where another one bears the same name. */
export function stayAmongTwins(state: State, account: Pick<Account, 'id' | 'label' | 'customerId'>): string {
  const row = rowById(state.accounts, account.id)
  if (!isOpened(row)) return ''
  const guestOf = ({ customerId }: OpenedAccount) => rowById(state.customers, customerId)?.name
  const guest = guestOf(row)
  const isTwin = (other: object) =>
    other !== row && isOpened(other) && other.label === row.label && guestOf(other) === guest
  return state.accounts?.some(isTwin) ? daysOf(state, row) : ''
}

/**
 * Guests pay when they leave: until then nothing of a stay is late. Who leaves on another day than they said when they were
 * charged pays then. What came from another account or from outside may have a day of its own.
 */
export function dueAfterStay(state: State, move: ReceivableMove): ReceivableMove {
  const { kind, accountId, amount, storeId, at, undoes } = move
  const hasOwnDay = kind !== 'charge' && move.dueAt && move.dueAt !== at
  if (amount < 0 || undoes || hasOwnDay || accountCustomerId(accountId) !== null) return move
  const account = findAccount(state, accountId)
  if (!account?.to || termsOf(state, account, storeId) > 0) return move
  const dueAt = account.to > at ? account.to : null
  return dueAt === move.dueAt ? move : { ...move, dueAt }
}
