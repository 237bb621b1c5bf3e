import { moneyGiven, SETTLED, shiftOfMoney, takeMoney } from '../cash/outside-sales.ts'
import { fail } from '../core/errors.ts'
import { clone } from '../core/json.ts'
import { allocate, sum } from '../core/money.ts'
import { rowById } from '../core/row-index.ts'
import {
  allowKeys,
  assertArray,
  assertId,
  assertMoney,
  assertString,
  optionalText,
  type PlainObject,
} from '../core/validate.ts'
import type { PaymentRow, TakenMoney } from '../sale/rows.ts'
import { type Command, type DrawerTrace, type Received, traceOf } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { rowNamed } from '../state/named.ts'
import { type Account, accountChildren, customerAccountId, findAccount } from '../value/account.ts'
import { accountDuesOf, byTime, type DueRow } from '../value/dues.ts'
import { receivableBalance, settlementPieces } from '../value/ledger.ts'
import { accountNamed } from '../value/named-account.ts'
import { addPiece, isReceiptId, type MoneyTaking, pieceStore, TAKING_KEYS } from '../value/new-piece.ts'
import type { AccountSettlement, Allocation, CustomerSettlement } from './rows.ts'
import { leftOfRow } from './taken-back.ts'

/** Money received against what a customer, an account or a whole group owes. */

const MAX_ALLOCATIONS = 200
const SHARED_KEYS = [...TAKING_KEYS, 'allocations'] as const

type Store = ReturnType<typeof pieceStore>

/** The charges that a settlement names; what they leave of it pays the oldest. */
function allocationsOf(rows: readonly DueRow[], value: unknown, amount: number): Allocation[] {
  const path = 'data.allocations'
  const allocations: Allocation[] = []
  for (const [index, entry] of assertArray(value, path, { min: 1, max: MAX_ALLOCATIONS }).entries()) {
    const at = `${path}[${index}]`
    const data = allowKeys(entry, ['saleId', 'amount'], at)
    const saleId = assertId(data.saleId, `${at}.saleId`)
    if (allocations.some((other) => other.saleId === saleId)) fail('DUPLICATE', `${at}.saleId is listed twice`)
    const share = assertMoney(data.amount, `${at}.amount`, { min: 1 })
    const left = rows.find((row) => row.saleId === saleId)?.remaining ?? 0
    if (share > left) {
      fail('ALLOCATION_EXCEEDS_DUE', `${at}: ${share} exceeds the ${left} due on receipt "${saleId}"`)
    }
    allocations.push({ saleId, amount: share })
  }
  if (sum(allocations, (row) => row.amount) > amount) {
    fail('ALLOCATION_EXCEEDS_DUE', `allocations exceed the ${amount} settled`)
  }
  return allocations
}

const noteOf = (data: PlainObject) => optionalText(data.note, 'data.note', { max: 1000 })

function settlementId(state: State, data: PlainObject, command: Command): string {
  const id = assertId(data.id ?? command.id, 'data.id')
  if (isReceiptId(state, id)) fail('SETTLEMENT_EXISTS', `data.id: "${id}" already exists`)
  return id
}

interface Payable {
  id: string
  label: string
}

function assertOwed(state: State, { id, label }: Payable, amount: number): number {
  const balance = receivableBalance(state, id)
  if (amount > balance) fail('SETTLEMENT_EXCEEDS_BALANCE', `${amount} exceeds the ${balance} due by "${label}"`)
  return balance
}

/** The money and the charges of a settlement that pays one account. */
function paidBy(state: State, account: Payable, amount: number, store: Store, data: PlainObject, command: Command) {
  const given = moneyGiven(state, amount, data.payments, store.id, SETTLED)
  const allocations =
    data.allocations == null
      ? null
      : allocationsOf(accountDuesOf(state, account.id, command.at).rows, data.allocations, amount)
  return {
    money: { ...given, ...shiftOfMoney(state, data.shiftId, store.id, command) },
    trail: { ...traceOf(command), ...(allocations && { allocations }) },
  }
}

type Drawn = TakenMoney & Pick<DrawerTrace, 'shiftId' | 'staffId'>
type Said = Pick<AccountSettlement, 'note' | 'reference'>

/** What a settlement says of its money, in the order in which it is stored. */
function storedMoney(store: Store, amount: number, before: number, money: Drawn, said: Said) {
  const { payments, tendered, change, surcharge, shiftId, staffId } = money
  return {
    storeId: store.id,
    storeName: store.name,
    amount,
    payments,
    tendered,
    change,
    ...(surcharge && { surcharge }),
    balanceBefore: before,
    balanceAfter: before - amount,
    ...said,
    shiftId,
    staffId,
  }
}

interface Settling extends MoneyTaking {
  allocations?: Allocation[] | null
}

interface CustomerSettling extends Settling {
  customerId: string
}

/** A settlement by customer has rows of its own, as it had before there were accounts. */
function settleCustomer(state: State, command: Command<CustomerSettling>): CustomerSettlement {
  const data = allowKeys(command.data, ['customerId', ...SHARED_KEYS], 'data')
  const id = settlementId(state, data, command)
  const customer = rowNamed('customer', state.customers, data.customerId, 'data.customerId')
  const store = pieceStore(state, data)
  const amount = assertMoney(data.amount, 'data.amount', { min: 1 })
  const account = { id: customerAccountId(customer.id), label: customer.name }
  const before = assertOwed(state, account, amount)
  const { money, trail } = paidBy(state, account, amount, store, data, command)
  const row: CustomerSettlement = {
    id,
    type: 'SETTLEMENT',
    customerId: customer.id,
    customerName: customer.name,
    ...storedMoney(store, amount, before, money, { note: noteOf(data) }),
    ...trail,
  }
  state.accountPayments ??= []
  state.accountPayments.push(row)
  return row
}

/** A provider's notice that came before: the same money is recorded once, another amount is refused. */
export function settledReference(state: State, data: PlainObject, amount: number): AccountSettlement | null {
  const { reference } = referenceOf(data)
  if (!reference) return null
  const earlier = settlementPieces(state).filter(
    (row) =>
      row.reference === reference &&
      (row.groupAccountId ?? row.accountId) === data.accountId &&
      // What was taken back is recorded anew, as it should have been.
      leftOfRow(state, row) > 0,
  )
  const total = sum(earlier, (row) => leftOfRow(state, row))
  if (!earlier.length || total === amount) return earlier[0] ?? null
  return fail('SETTLEMENT_EXISTS', `a settlement of reference "${reference}" already exists for ${total}`)
}

const ofAccount = (state: State, account: Account) => ({
  customerId: account.customerId,
  customerName: rowById(state.customers, account.customerId)?.name ?? '',
})

const referenceOf = (data: PlainObject) =>
  data.reference == null ? {} : { reference: assertString(data.reference, 'data.reference', { min: 1, max: 120 }) }

/** Cuts payments into parts, in their order. What was handed over beyond a row, and its change, go with its last part. */
export function splitPayments(payments: readonly PaymentRow[], amounts: readonly number[]): PaymentRow[][] {
  const parts: PaymentRow[][] = amounts.map(() => [])
  const needs = [...amounts]
  let place = 0
  for (const { tendered, surcharge = 0, ...row } of payments) {
    const pieces: PaymentRow[] = []
    for (let left = row.amount; left > 0 && place < parts.length; ) {
      const need = needs[place] ?? 0
      const share = Math.min(need, left)
      if (share > 0) {
        const piece = { ...row, amount: share }
        pieces.push(piece)
        parts[place]?.push(piece)
      }
      left -= share
      needs[place] = need - share
      if (needs[place] === 0) place += 1
    }
    const fees = allocate(
      surcharge,
      pieces.map((piece) => piece.amount),
    )
    for (const [index, piece] of pieces.entries()) if (fees[index]) piece.surcharge = fees[index]
    const last = pieces.at(-1)
    if (last && tendered !== undefined) last.tendered = last.amount + tendered - row.amount
  }
  return parts
}

/** Parts of payments as they were handed over: each way to pay once. */
export function joinPayments(parts: readonly PaymentRow[]): PaymentRow[] {
  const ways = new Map<string, PaymentRow>()
  for (const part of parts) {
    const way = `${part.methodId} ${part.reference ?? ''}`
    const { amount, tendered = amount, surcharge = 0 } = ways.get(way) ?? { amount: 0 }
    ways.set(way, {
      ...part,
      amount: amount + part.amount,
      tendered: tendered + (part.tendered ?? part.amount),
      surcharge: surcharge + (part.surcharge ?? 0),
    })
  }
  return [...ways.values()]
}

interface GroupShare {
  account: Account
  balance: number
  room: number
  amount: number
  allocations: Allocation[]
}

/** Spreads money over what a master and its members owe, the oldest charge first and the master first among equals. */
function spreadOverGroup(state: State, accounts: readonly Account[], amount: number, at: string): GroupShare[] {
  const shares = accounts.map((account): GroupShare => {
    const balance = receivableBalance(state, account.id)
    return { account, balance, room: Math.max(0, balance), amount: 0, allocations: [] }
  })
  const due = sum(shares, (share) => share.room)
  if (amount > due) {
    fail('SETTLEMENT_EXCEEDS_BALANCE', `${amount} exceeds the ${due} due by the group "${accounts[0]?.label}"`)
  }
  const open = shares.flatMap((share) =>
    accountDuesOf(state, share.account.id, at)
      .rows.filter((row) => row.remaining > 0)
      .map((row) => ({ share, row })),
  )
  open.sort((a, b) => byTime(a.row, b.row))
  let rest = amount
  const take = (share: GroupShare, most: number) => {
    const part = Math.min(rest, most, share.room)
    share.amount += part
    share.room -= part
    rest -= part
    return part
  }
  for (const { share, row } of open) {
    const part = take(share, row.remaining)
    if (part > 0) share.allocations.push({ saleId: row.saleId, amount: part })
  }
  for (const share of shares) take(share, rest)
  return shares.filter((share) => share.amount > 0)
}

function settleGroup(
  state: State,
  master: Account,
  id: string,
  amount: number,
  store: Store,
  data: PlainObject,
  command: Command,
): AccountSettlement {
  if (data.allocations != null) {
    fail('INVALID_FIELD', 'data.allocations: a group settlement pays its accounts oldest receipt first')
  }
  const members = accountChildren(state, master.id).map((row) => findAccount(state, row.id) as Account)
  const shares = spreadOverGroup(state, [master, ...members], amount, command.at)
  const money = takeMoney(state, amount, data.payments, command, store.id, data.shiftId, SETTLED)
  const parts = splitPayments(
    money.payments,
    shares.map((share) => share.amount),
  )
  const said = { note: noteOf(data), ...referenceOf(data) }
  const ids = shares.map((_share, index) => (index === 0 ? id : `${id}:${index + 1}`))
  const taken = ids.slice(1).find((other) => isReceiptId(state, other))
  if (taken) fail('SETTLEMENT_EXISTS', `data.id: "${taken}" already exists`)
  const pieces = shares.map(({ account, balance, amount: share, allocations }, index): AccountSettlement => {
    const payments = parts[index] ?? []
    const tendered = sum(payments, (row) => row.tendered ?? row.amount)
    const surcharge = sum(payments, (row) => row.surcharge)
    const part = { ...money, payments, tendered, change: tendered - share, surcharge }
    return {
      id: ids[index] ?? id,
      type: 'SETTLEMENT',
      accountId: account.id,
      accountName: account.label,
      groupAccountId: master.id,
      groupId: id,
      ...ofAccount(state, account),
      ...storedMoney(store, share, balance, part, said),
      ...traceOf(command),
      ...(allocations.length && { allocations }),
    }
  })
  for (const piece of pieces) addPiece(state, piece)
  return pieces[0] as AccountSettlement
}

/** Records money for an account, or for the whole group of a master. */
export function settleAccount(
  state: State,
  command: Command,
  { id, amount, data }: { id: string; amount: number; data: PlainObject },
): AccountSettlement {
  const account = accountNamed(state, data.accountId, 'data.accountId')
  const store = pieceStore(state, data)
  if (accountChildren(state, account.id).length) {
    return settleGroup(state, account, id, amount, store, data, command)
  }
  const before = assertOwed(state, account, amount)
  const reference = referenceOf(data)
  const settled = settlementPieces(state).filter((row) => row.accountId === account.id && leftOfRow(state, row) > 0)
  if (reference.reference && settled.some((row) => row.reference === reference.reference)) {
    fail('SETTLEMENT_EXISTS', `a settlement of reference "${reference.reference}" already exists`)
  }
  const { money, trail } = paidBy(state, account, amount, store, data, command)
  return addPiece<AccountSettlement>(state, {
    id,
    type: 'SETTLEMENT',
    accountId: account.id,
    accountName: account.label,
    ...ofAccount(state, account),
    ...storedMoney(store, amount, before, money, { note: noteOf(data), ...reference }),
    ...trail,
  })
}

interface AccountSettling extends Settling {
  accountId: string
  reference?: string | null
}

/** `account.settle` */
export function accountCommand(
  state: State,
  command: Command<CustomerSettling | AccountSettling>,
): CustomerSettlement | AccountSettlement {
  const { accountId }: PlainObject = command.data
  if (accountId == null) return settleCustomer(state, command)
  const data = allowKeys(command.data as Received<AccountSettling>, ['accountId', 'reference', ...SHARED_KEYS], 'data')
  const amount = assertMoney(data.amount, 'data.amount', { min: 1 })
  const earlier = settledReference(state, data, amount)
  if (earlier) return earlier
  return settleAccount(state, command, { id: settlementId(state, data, command), amount, data })
}

/**
 * Copies what customers paid into the list of all such rows, each once; every reader counts both as one.
 * @public
 */
export function migrateAccountPayments(state: State): State {
  const missing = (state.accountPayments ?? []).filter((row) => !rowById(state.valueReceipts, row.id))
  if (!missing.length) return state
  const copies = missing.map((row) => {
    return { ...clone(row), accountId: customerAccountId(row.customerId), migrated: true as const }
  })
  return { ...state, valueReceipts: [...(state.valueReceipts ?? []), ...copies] }
}
