/*
 * Turns a charge from outside into one `ACCOUNT_POST` row. The command names an account, but a
 * route for the category may pass the charge on to another, and from then on the checks, terms and
 * balances are those of the account that is charged. A repeated command gets the earlier row back
 * instead of a second one. The balance is read before the row is added, so that the row can hold
 * the figures before and after.
 */
import { fail } from '../core/errors.ts'
import { rowById, rowsWith } from '../core/row-index.ts'
import { addDays } from '../core/time.ts'
import {
  allowKeys,
  assertId,
  assertISODate,
  assertMoney,
  assertString,
  findById,
  optionalText,
  type PlainObject,
} from '../core/validate.ts'
import { openShiftOf, resolveShift } from '../receipts/shift.ts'
import { type Command, type Received, traceOf } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { requireAnyStore } from '../state/require-row.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { type Account, limitPolicyOf, servesStore, termsOf } from '../value/account.ts'
import { receivableBalance } from '../value/ledger.ts'
import { assertOpen, requireAccount } from '../value/named-account.ts'
import { addPiece, isReceiptId } from '../value/new-piece.ts'
import type { AccountPost } from './rows.ts'

/**
 * Charges from outside the till, such as an excursion. No credit limit refuses them, since the service was already
 * provided.
 */

const POST_KEYS = [
  'id',
  'accountId',
  'amount',
  'reference',
  'label',
  'categoryId',
  'source',
  'storeId',
  'shiftId',
  'dueAt',
  'note',
] as const

/**
 * The length is checked before this trim, so spaces at the ends count towards `max`.
 */
const parseText = (data: PlainObject, key: string, max: number) =>
  optionalText(data[key], `data.${key}`, { max }).trim()

/** Finds the charge if it was already posted: each reference is recorded once. Fails if its amount has changed. */
function findEarlierPost(state: State, requested: Account, reference: string, amount: number): AccountPost | null {
  const posts = rowsWith(state.valueReceipts, 'type', 'ACCOUNT_POST') as AccountPost[]
  // Compares `postedTo`, the account that was asked for, and not the one charged. A repeat is
  // therefore still found if the route has changed in between.
  const earlier = posts.find((row) => row.reference === reference && row.postedTo === requested.id)
  // After a charge of 500, the same reference with 500 returns the earlier row, and with 700 it
  // fails.
  if (!earlier || earlier.amount === amount) return earlier ?? null
  return fail(
    'ACCOUNT_POST_EXISTS',
    `a charge of reference "${reference}" was already posted to "${requested.label}" for ${earlier.amount}`,
  )
}

/**
 * Null means no category, and then no route applies. An unknown category fails instead of being
 * charged without its route.
 */
function parseCategoryId(state: State, value: unknown): string | null {
  if (value == null) return null
  const id = assertId(value, 'data.categoryId')
  if (findById(state.categories, id)) return id
  return fail('UNKNOWN_REFERENCE', `data.categoryId references unknown category "${id}"`)
}

/** Follows the account's route for the category, if it has one. */
function routedAccount(state: State, requested: Account, categoryId: string | null): Account {
  const row = rowById(state.accounts, requested.id)
  // An account without a row, or a row without routes, gives an empty list, and the charge stays
  // where it was requested.
  const routes = (row && 'routes' in row && row.routes) || []
  // Only one step is followed: if A routes a category to B and B routes it to C, a charge to A
  // ends at B.
  const route = categoryId === null ? undefined : routes.find((rule) => rule.categoryId === categoryId)
  return route ? requireAccount(state, route.accountId, 'data.routes.accountId') : requested
}

interface AccountCharge {
  id?: string
  accountId: string
  amount: number
  /**
   * Identifies the charge within the requested account, so a sender that repeats a command must
   * send the same reference.
   */
  reference: string
  label?: string | null
  categoryId?: string | null
  source?: string | null
  storeId?: string
  shiftId?: string | null
  dueAt?: string | null
  note?: string | null
}

/** `account.post`. Commands of plugins pass their own `input`. */
export function postAccountCharge(
  state: State,
  command: Command<AccountCharge>,
  input: Received<AccountCharge> = command.data,
): AccountPost {
  const data = allowKeys(input, POST_KEYS, 'data')
  const requested = requireAccount(state, data.accountId, 'data.accountId')
  const amount = assertMoney(data.amount, 'data.amount', { min: 1 })
  const reference = assertString(data.reference, 'data.reference', { min: 1, max: 120 }).trim()
  // A reference of spaces only can have the minimum length and still be empty after the trim.
  if (!reference) fail('INVALID_STRING', 'data.reference is required')
  // Comes before the checks of shop, category and open account, so a repeat still gets its row if
  // the account was closed after the first command.
  const earlier = findEarlierPost(state, requested, reference, amount)
  if (earlier) return earlier
  const id = assertId(data.id ?? command.id, 'data.id')
  // No earlier charge matched at this point, so an id in use belongs to a different receipt.
  if (isReceiptId(state, id)) fail('ACCOUNT_POST_EXISTS', `data.id: "${id}" already exists`)
  const store = requireAnyStore(state, data.storeId ?? MAIN_STORE)
  const categoryId = parseCategoryId(state, data.categoryId)
  const account = routedAccount(state, requested, categoryId)
  // This and the shop check apply to the account that is charged; the requested one may be closed
  // if its route leads to an open one.
  assertOpen(account)
  if (!servesStore(account, store.id)) {
    fail('ACCOUNT_STORE_DENIED', `account "${account.label}" is not open to this shop`)
  }
  // The terms count only if the command has no due date: 14 gives a date 14 days after the
  // command, 0 gives none.
  const terms = termsOf(state, account, store.id)
  const dueAt = data.dueAt == null ? null : assertISODate(data.dueAt, 'data.dueAt')
  const { actor, deviceId, at } = command
  // A shift named in the command must resolve. Otherwise the open shift is looked up, and the row
  // stores null if there is none.
  const shift =
    data.shiftId == null
      ? openShiftOf(state, store.id, deviceId, actor)
      : resolveShift(state, data.shiftId, store.id, deviceId)
  // Must be read before `addPiece`, or the new charge would be counted twice in `balanceAfter`.
  const balance = receivableBalance(state, account.id)
  const newBalance = balance + amount
  // Null means no limit. With a limit of 1000 and a balance of 800, a charge of 300 is stored with
  // `overLimit` and a balance of 1100; a charge of 200 just reaches the limit and gets no mark.
  const limit = account.creditLimit
  return addPiece<AccountPost>(state, {
    id,
    type: 'ACCOUNT_POST',
    accountId: account.id,
    accountName: account.label,
    postedTo: requested.id,
    ...(account.id !== requested.id && { routedFrom: requested.id }),
    ...(categoryId && { categoryId }),
    customerId: account.customerId,
    storeId: store.id,
    storeName: store.name,
    amount,
    payments: [],
    reference,
    label: parseText(data, 'label', 200),
    source: parseText(data, 'source', 80),
    note: parseText(data, 'note', 1000),
    dueAt: dueAt ?? (terms > 0 ? addDays(at, terms) : null),
    balanceBefore: balance,
    balanceAfter: newBalance,
    ...(limit !== null &&
      newBalance > limit && {
        overLimit: {
          limit,
          balance: newBalance,
          policy: limitPolicyOf(state, account, store.id),
          external: true as const,
        },
      }),
    shiftId: shift?.id ?? null,
    ...traceOf(command),
  })
}
