/*
 * Changes what accounts owe by adding entries to `state.valueEntries`; existing entries are not
 * edited. A transfer adds two entries that cancel out, so the total debt stays the same, while a
 * write-off adds a single negative one. Closing can first carry the debt to another account
 * through the same transferPair, and then requires the account to be settled. Closing and
 * reopening save their status through storeAccount. The functions work directly on the state they
 * are given.
 */
import { fail } from '../core/errors.ts'
import { rowById } from '../core/row-index.ts'
import { addDays } from '../core/time.ts'
import { allowKeys, assertId, assertISODate, assertMoney, isPlainObject } from '../core/validate.ts'
import { type Command, traceOf } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { requireAnyStore } from '../state/require-row.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { type Account, termsOf } from '../value/account.ts'
import { accountDuesOf, totalOwed } from '../value/dues.ts'
import { receivableBalance } from '../value/ledger.ts'
import { assertOpen, type GivenReason, parseGivenReason, requireAccount } from '../value/named-account.ts'
import { storeAccount } from './open.ts'
import { accountPockets, POCKETS_TO_SETTLE, type Pockets, pocketsSettled } from './pockets.ts'
import type { AccountMove, WriteOff } from './rows.ts'

/** Moves debts to other accounts, writes them off, and closes and reopens accounts. */

const parseDueDate = (value: unknown, path: string) => (value == null ? null : assertISODate(value, path))

/** The whole debt if no amount is given. */
function parseAmountUpTo(ceiling: number, value: unknown, debtor: string): number {
  const amount = value == null ? ceiling : assertMoney(value, 'data.amount', { min: 1 })
  // With 30,000 due, no amount gives 30,000, and 40,000 fails. With nothing due, leaving out the
  // amount gives 0, which fails too, so no entry of 0 is written.
  if (amount === 0 || amount > ceiling) {
    fail('ALLOCATION_EXCEEDS_DUE', `${amount} exceeds the ${ceiling} due ${debtor}`)
  }
  return amount
}

interface Transfer {
  /**
   * Both entry ids are built from this, and it is stored as their commandId.
   */
  baseId: string
  kind: AccountMove['kind']
  from: Account
  to: Account
  amount: number
  storeId: string
  saleId?: string | null
  /**
   * Null leaves the due date to the terms of the receiving account.
   */
  dueAt: string | null
  why: ReturnType<typeof parseGivenReason>
}

/** Adds the two linked entries of a transfer. */
function transferPair(state: State, transfer: Transfer, command: Command): [AccountMove, AccountMove] {
  const { baseId, kind, from, to, amount, storeId, saleId, why } = transfer
  // For "t1" the entries are "t1:1" and "t1:2", and each names the other in linkedId.
  const [outId, inId] = [`${baseId}:1`, `${baseId}:2`]
  state.valueEntries ??= []
  // Looking up the first id is enough, because the two entries are added together.
  if (rowById(state.valueEntries, outId)) fail('DUPLICATE', `entries of "${baseId}" already exist`)
  const terms = termsOf(state, to, storeId)
  // A given date wins. Otherwise terms of 30 days make the debt due 30 days after the command, and
  // terms of 0 make it due at once. Only the incoming entry gets this date, as it is the one that
  // adds a debt.
  const dueAt = transfer.dueAt ?? (terms > 0 ? addDays(command.at, terms) : command.at)
  const common = { storeId, ...traceOf(command), ...why, kind, commandId: baseId }
  // Moving 20,000 writes -20,000 for the payer and 20,000 for the receiver. The receipt is
  // `saleId` on the outgoing entry but `fromSaleId` on the incoming one, which keeps the sale of
  // origin apart from a sale of the receiver's own.
  const pair: [AccountMove, AccountMove] = [
    {
      id: outId,
      accountId: from.id,
      bucket: 'receivable',
      amount: -amount,
      ...(saleId && { saleId }),
      linkedId: inId,
      ...common,
    },
    {
      id: inId,
      accountId: to.id,
      bucket: 'receivable',
      amount,
      dueAt,
      linkedId: outId,
      ...(saleId && { fromSaleId: saleId }),
      ...common,
    },
  ]
  state.valueEntries.push(...pair)
  return pair
}

const REASON_KEYS = ['reason', 'reasonId'] as const
const TRANSFER_KEYS = [
  'id',
  'fromAccountId',
  'toAccountId',
  'amount',
  'saleId',
  'dueAt',
  'storeId',
  ...REASON_KEYS,
] as const

interface BalanceTransfer extends GivenReason {
  id?: string
  fromAccountId: string
  toAccountId: string
  /** The whole debt if omitted. */
  amount?: number | null
  /**
   * If given, only debt on this receipt can move.
   */
  saleId?: string | null
  dueAt?: string | null
  storeId?: string
}

/** `account.transfer` */
export function transferBalance(state: State, command: Command<BalanceTransfer>): [AccountMove, AccountMove] {
  const data = allowKeys(command.data, TRANSFER_KEYS, 'data')
  const from = requireAccount(state, data.fromAccountId, 'data.fromAccountId')
  const to = requireAccount(state, data.toAccountId, 'data.toAccountId')
  if (from.id === to.id) fail('ACCOUNT_TRANSFER_SAME', 'an amount moves between two different accounts')
  // Only the receiver has to be open; the debt may leave a closed account.
  assertOpen(to)
  const why = parseGivenReason(data)
  const store = requireAnyStore(state, data.storeId ?? MAIN_STORE)
  const saleId = data.saleId == null ? null : assertId(data.saleId, 'data.saleId')
  const dues = accountDuesOf(state, from.id, command.at)
  // Narrows the rows before they are totalled, so the receipt's own debt is the ceiling even if
  // the account owes more on others.
  const openDues = saleId === null ? dues : { ...dues, rows: dues.rows.filter((row) => row.saleId === saleId) }
  const onReceipt = saleId === null ? '' : `on receipt "${saleId}" `
  const amount = parseAmountUpTo(totalOwed(openDues), data.amount, `${onReceipt}by account "${from.label}"`)
  const dueAt = parseDueDate(data.dueAt, 'data.dueAt')
  // Falls back to the command's id, so applying the same command again meets the duplicate check
  // in transferPair.
  const baseId = assertId(data.id ?? command.id, 'data.id')
  // `as const` keeps the kind as the literal 'transfer'; as a plain string it wouldn't fit
  // Transfer.
  const transfer = { baseId, kind: 'transfer', from, to, amount, storeId: store.id, saleId, dueAt, why } as const
  return transferPair(state, transfer, command)
}

/**
 * Transfers the remaining debt of an account that is being closed. Returns the id of the account that takes it over.
 */
function carryBalance(
  state: State,
  from: Account,
  amount: number,
  storeId: string,
  command: Command<AccountClosing>,
): string {
  const { carryTo } = command.data
  // The caller has checked the outer keys only, so the shape and keys of carryTo are checked here.
  if (!isPlainObject(carryTo)) return fail('INVALID_FIELD', 'data.carryTo must be an object')
  const target = allowKeys(carryTo, ['accountId', 'dueAt'], 'data.carryTo')
  const to = requireAccount(state, target.accountId, 'data.carryTo.accountId')
  if (to.id === from.id) fail('ACCOUNT_TRANSFER_SAME', 'a balance is carried to another account')
  assertOpen(to)
  const dueAt = parseDueDate(target.dueAt, 'data.carryTo.dueAt')
  // The reason is read only when a debt is carried, so AccountClosing leaves it optional.
  const why = parseGivenReason(command.data)
  // Uses the command's id because `data.id` names the account, which can be closed more than once.
  transferPair(state, { baseId: command.id, kind: 'carry', from, to, amount, storeId, dueAt, why }, command)
  return to.id
}

function assertSettled(account: Account, pockets: Pockets): void {
  if (pocketsSettled(pockets)) return
  // Names each pocket that isn't 0 with its amount, so the message tells what is left to settle.
  const unsettled = POCKETS_TO_SETTLE.filter((pocket) => pockets[pocket] !== 0).map(
    (pocket) => `${pocket} ${pockets[pocket]}`,
  )
  fail('ACCOUNT_NOT_SETTLED', `account "${account.label}" still holds ${unsettled.join(', ')}`)
}

interface AccountClosing extends Partial<GivenReason> {
  id: string
  carryTo?: { accountId: string; dueAt?: string | null } | null
  storeId?: string
}

/** `account.close` */
export function closeAccount(state: State, command: Command<AccountClosing>): void {
  const data = allowKeys(command.data, ['id', 'carryTo', 'storeId', ...REASON_KEYS], 'data')
  const account = requireAccount(state, data.id, 'data.id')
  if (account.status === 'closed') fail('ACCOUNT_CLOSED', `account "${account.label}" is already closed`)
  const store = requireAnyStore(state, data.storeId ?? MAIN_STORE)
  const pockets = accountPockets(state, account.id, command.at)
  // Only a debt can be carried. With a receivable of 0 or a credit, carryTo is ignored and
  // carriedTo isn't set.
  const isCarried = data.carryTo != null && pockets.receivable > 0
  const carriedTo = isCarried ? carryBalance(state, account, pockets.receivable, store.id, command) : null
  // The pockets were read before the transfer, so the carried receivable is set to 0 by hand. The
  // other pockets keep their amounts and can still stop the closing.
  assertSettled(account, isCarried ? { ...pockets, receivable: 0 } : pockets)
  const closing = { status: 'closed', closedAt: command.at, closedBy: command.actor } as const
  storeAccount(state, account, { ...closing, ...(carriedTo && { carriedTo }) }, command)
}

/**
 * Clears the closing time and actor and records who reopened the account, when and why. It adds no
 * ledger entries, so a debt carried away at closing isn't brought back.
 */
export function markReopened(state: State, account: Account, reopenReason: string, command: Command): void {
  const reopening = { reopenedAt: command.at, reopenedBy: command.actor, reopenReason }
  storeAccount(state, account, { status: 'open', closedAt: null, closedBy: null, ...reopening }, command)
}

interface AccountReopening extends GivenReason {
  id: string
}

/** `account.reopen` */
export function reopenAccount(state: State, command: Command<AccountReopening>): void {
  const data = allowKeys(command.data, ['id', ...REASON_KEYS], 'data')
  const account = requireAccount(state, data.id, 'data.id')
  // Without this check, an open account would get reopening details although it was never closed.
  if (account.status !== 'closed') fail('INVALID_FIELD', `account "${account.label}" is open`)
  markReopened(state, account, parseGivenReason(data).reason, command)
}

interface BalanceWriteOff extends GivenReason {
  id?: string
  accountId: string
  amount?: number | null
  storeId?: string
}

/** `account.writeoff`: gives up a debt. Revenue doesn't change. */
export function writeOffBalance(state: State, command: Command<BalanceWriteOff>): WriteOff {
  const data = allowKeys(command.data, ['id', 'accountId', 'amount', 'storeId', ...REASON_KEYS], 'data')
  const account = requireAccount(state, data.accountId, 'data.accountId')
  const why = parseGivenReason(data)
  const store = requireAnyStore(state, data.storeId ?? MAIN_STORE)
  const id = assertId(data.id ?? command.id, 'data.id')
  state.valueEntries ??= []
  if (rowById(state.valueEntries, id)) fail('DUPLICATE', `entry "${id}" already exists`)
  // The ceiling is the net balance, not the open charges that limit a transfer. An account in
  // credit, say at -5,000, counts as owing 0, so its write-off is refused.
  const owed = Math.max(0, receivableBalance(state, account.id))
  const amount = parseAmountUpTo(owed, data.amount, `by account "${account.label}"`)
  // The amount is negative because it lowers the debt: writing off 20,000 of 50,000 leaves 30,000.
  const entry: WriteOff = {
    id,
    accountId: account.id,
    bucket: 'receivable',
    amount: -amount,
    kind: 'writeoff',
    ...why,
    storeId: store.id,
    ...traceOf(command),
  }
  // Added last, so a refused write-off leaves no entry behind.
  state.valueEntries.push(entry)
  return entry
}
