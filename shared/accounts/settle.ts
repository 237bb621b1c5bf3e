/*
 * Turns money received for receivable debts into settlement rows on the given state.
 * `accountCommand` sends a command without an account id to `settleCustomer`, which appends to
 * `accountPayments`. With an account id, it first looks for an earlier settlement of the same
 * reference, then calls `settleAccount`, which passes an account with children on to
 * `settleGroup`. Balances are read before the new rows are added, so `balanceBefore` doesn't count
 * them. A group's payment is spread over its accounts by `spreadOverGroup`, and its payment rows
 * are cut to match by `splitPayments`.
 */
import { assertFullPayment, resolveDrawerShift, SETTLEMENT_REFUSAL, takeMoney } from '../cash/outside-sales.ts'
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
import { requireRow } from '../state/require-row.ts'
import { type Account, accountChildren, customerAccountId, findAccount } from '../value/account.ts'
import { accountDuesOf, byTime, type DueRow } from '../value/dues.ts'
import { receivableBalance, settlementPieces } from '../value/ledger.ts'
import { requireAccount } from '../value/named-account.ts'
import { addPiece, isReceiptId, type MoneyTaking, pieceStore, TAKING_KEYS } from '../value/new-piece.ts'
import { settlementRowRemaining } from './open-settlements.ts'
import type { AccountSettlement, Allocation, CustomerSettlement } from './rows.ts'

/** Money received for the debts of a customer, an account or a whole group. */

const MAX_ALLOCATIONS = 200
const SHARED_KEYS = [...TAKING_KEYS, 'allocations'] as const

type Store = ReturnType<typeof pieceStore>

/** Charges that a settlement names. The rest of the money pays the oldest ones. */
function parseAllocations(rows: readonly DueRow[], value: unknown, amount: number): Allocation[] {
  const path = 'data.allocations'
  const allocations: Allocation[] = []
  for (const [index, entry] of assertArray(value, path, { min: 1, max: MAX_ALLOCATIONS }).entries()) {
    const at = `${path}[${index}]`
    const data = allowKeys(entry, ['saleId', 'amount'], at)
    const saleId = assertId(data.saleId, `${at}.saleId`)
    // Each entry is compared with the whole amount due, so two entries for one receipt could each
    // pass and still exceed it: 60 and 60 on a charge of 100, for example.
    if (allocations.some((allocation) => allocation.saleId === saleId))
      fail('DUPLICATE', `${at}.saleId is listed twice`)
    const share = assertMoney(data.amount, `${at}.amount`, { min: 1 })
    // An id without a due counts as 0. As a share is at least 1, it ends in the same refusal as a
    // share that is too high.
    const remaining = rows.find((row) => row.saleId === saleId)?.remaining ?? 0
    if (share > remaining) {
      fail('ALLOCATION_EXCEEDS_DUE', `${at}: ${share} exceeds the ${remaining} due on receipt "${saleId}"`)
    }
    allocations.push({ saleId, amount: share })
  }
  // Named shares may add up to less than the amount, not to more. For 100 settled, 60 and 30 pass
  // and leave 10 for other charges, but 60 and 50 fail even if each fits its receipt.
  if (sum(allocations, (row) => row.amount) > amount) {
    fail('ALLOCATION_EXCEEDS_DUE', `allocations exceed the ${amount} settled`)
  }
  return allocations
}

const parseNote = (data: PlainObject) => optionalText(data.note, 'data.note', { max: 1000 })

function newSettlementId(state: State, data: PlainObject, command: Command): string {
  const id = assertId(data.id ?? command.id, 'data.id')
  if (isReceiptId(state, id)) fail('SETTLEMENT_EXISTS', `data.id: "${id}" already exists`)
  return id
}

interface Debtor {
  id: string
  label: string
}

/** Fails if the account owes less than the amount. Returns its balance. */
function assertOwed(state: State, { id, label }: Debtor, amount: number): number {
  // Paying the exact balance is allowed, paying beyond it isn't: of 500 owed, 500 passes and 501
  // fails. An account at 0 or in credit refuses any positive amount.
  const balance = receivableBalance(state, id)
  if (amount > balance) fail('SETTLEMENT_EXCEEDS_BALANCE', `${amount} exceeds the ${balance} due by "${label}"`)
  return balance
}

/** Validates payments, shift and allocations, and returns the fields that they give the stored row. */
function checkSettlement(
  state: State,
  account: Debtor,
  amount: number,
  store: Store,
  data: PlainObject,
  command: Command,
) {
  const payment = assertFullPayment(state, amount, data.payments, store.id, SETTLEMENT_REFUSAL)
  // Null and a missing list both mean that no charges are named, and the row then gets no
  // `allocations` key. An empty list is refused.
  const allocations =
    data.allocations == null
      ? null
      : parseAllocations(accountDuesOf(state, account.id, command.at).rows, data.allocations, amount)
  return {
    money: { ...payment, ...resolveDrawerShift(state, data.shiftId, store.id, command) },
    trail: { ...traceOf(command), ...(allocations && { allocations }) },
  }
}

type MoneyWithDrawer = TakenMoney & Pick<DrawerTrace, 'shiftId' | 'staffId'>
type SettlementTexts = Pick<AccountSettlement, 'note' | 'reference'>

/** The order of the keys is part of the stored format. */
function settlementFields(
  store: Store,
  amount: number,
  balance: number,
  money: MoneyWithDrawer,
  texts: SettlementTexts,
) {
  const { payments, tendered, change, surcharge, shiftId, staffId } = money
  // Callers have made sure that the amount is at most the balance, so `balanceAfter` doesn't fall
  // below 0. In a group, both are those of the single account. A surcharge of 0 leaves no key.
  return {
    storeId: store.id,
    storeName: store.name,
    amount,
    payments,
    tendered,
    change,
    ...(surcharge && { surcharge }),
    balanceBefore: balance,
    balanceAfter: balance - amount,
    ...texts,
    shiftId,
    staffId,
  }
}

interface SettlementData extends MoneyTaking {
  allocations?: Allocation[] | null
}

interface CustomerSettlementData extends SettlementData {
  customerId: string
}

/** Settlements by customer are older than accounts, and keep their own list. */
function settleCustomer(state: State, command: Command<CustomerSettlementData>): CustomerSettlement {
  const data = allowKeys(command.data, ['customerId', ...SHARED_KEYS], 'data')
  const id = newSettlementId(state, data, command)
  const customer = requireRow('customer', state.customers, data.customerId, 'data.customerId')
  const store = pieceStore(state, data)
  const amount = assertMoney(data.amount, 'data.amount', { min: 1 })
  const account = { id: customerAccountId(customer.id), label: customer.name }
  const balance = assertOwed(state, account, amount)
  const { money, trail } = checkSettlement(state, account, amount, store, data, command)
  const row: CustomerSettlement = {
    id,
    type: 'SETTLEMENT',
    customerId: customer.id,
    customerName: customer.name,
    ...settlementFields(store, amount, balance, money, { note: parseNote(data) }),
    ...trail,
  }
  // Everything that can refuse the command has run by now, so a failure leaves no row behind. The
  // list is created with the first such settlement.
  state.accountPayments ??= []
  state.accountPayments.push(row)
  return row
}

/** Finds the settlement if a provider's notice arrives twice. Throws if its amount has changed. */
export function settledReference(state: State, data: PlainObject, amount: number): AccountSettlement | null {
  const { reference } = parseReference(data)
  if (!reference) return null
  // A group payment leaves one row per paid account, all naming the master, so the notice is
  // matched by the master and its rows are added up. A notice of 300 stored as 200 and 100 is
  // recognised as 300.
  const earlier = settlementPieces(state).filter(
    (row) =>
      row.reference === reference &&
      (row.groupAccountId ?? row.accountId) === data.accountId &&
      // A reversed settlement may be recorded again.
      settlementRowRemaining(state, row) > 0,
  )
  const total = sum(earlier, (row) => settlementRowRemaining(state, row))
  // Null tells the caller to record the money. Otherwise the first row stands for all that were
  // found.
  if (!earlier.length || total === amount) return earlier[0] ?? null
  return fail('SETTLEMENT_EXISTS', `a settlement of reference "${reference}" already exists for ${total}`)
}

const customerFields = (state: State, account: Account) => ({
  customerId: account.customerId,
  customerName: rowById(state.customers, account.customerId)?.name ?? '',
})

const parseReference = (data: PlainObject) =>
  data.reference == null ? {} : { reference: assertString(data.reference, 'data.reference', { min: 1, max: 120 }) }

/** Splits payments into consecutive parts. Surplus cash and its change go with the last part of a payment. */
export function splitPayments(payments: readonly PaymentRow[], amounts: readonly number[]): PaymentRow[][] {
  const parts: PaymentRow[][] = amounts.map(() => [])
  const needs = [...amounts]
  // Kept across payments: the next one goes on filling the part where the last one ended. Payments
  // of 70 and 50 for parts of 100 and 20 give 70 and 30, then 20.
  let index = 0
  // Taken off the row because each piece would otherwise repeat the whole tendered sum and
  // surcharge. Both are handed out below.
  for (const { tendered, surcharge = 0, ...row } of payments) {
    const pieces: PaymentRow[] = []
    for (let remaining = row.amount; remaining > 0 && index < parts.length; ) {
      const need = needs[index] ?? 0
      const share = Math.min(need, remaining)
      if (share > 0) {
        const piece = { ...row, amount: share }
        pieces.push(piece)
        parts[index]?.push(piece)
      }
      remaining -= share
      needs[index] = need - share
      if (needs[index] === 0) index += 1
    }
    const fees = allocate(
      surcharge,
      pieces.map((piece) => piece.amount),
    )
    // `parts` holds the same objects as `pieces`, so fields set here and below reach the result. A
    // fee of 0 leaves no key.
    for (const [index, piece] of pieces.entries()) if (fees[index]) piece.surcharge = fees[index]
    // The last piece takes the surplus. For 100 paid with 120 and split into 60 and 40, the second
    // piece gets 40 + 120 - 100 = 60 tendered, so its part has 20 change.
    const last = pieces.at(-1)
    if (last && tendered !== undefined) last.tendered = last.amount + tendered - row.amount
  }
  return parts
}

/** Reverses `splitPayments`: one row per method and reference. */
export function joinPayments(parts: readonly PaymentRow[]): PaymentRow[] {
  const byMethod = new Map<string, PaymentRow>()
  for (const part of parts) {
    const key = `${part.methodId} ${part.reference ?? ''}`
    // A part without `tendered` counts as paid exactly. Pieces of 60 and of 40 with 60 tendered
    // join to 100 with 120 tendered. Other fields come from the last part of a key.
    const { amount, tendered = amount, surcharge = 0 } = byMethod.get(key) ?? { amount: 0 }
    byMethod.set(key, {
      ...part,
      amount: amount + part.amount,
      tendered: tendered + (part.tendered ?? part.amount),
      surcharge: surcharge + (part.surcharge ?? 0),
    })
  }
  return [...byMethod.values()]
}

interface GroupShare {
  account: Account
  balance: number
  room: number
  amount: number
  allocations: Allocation[]
}

/** Pays the oldest charges of a group first. If two are equally old, the master's comes first. */
function spreadOverGroup(state: State, accounts: readonly Account[], amount: number, at: string): GroupShare[] {
  const shares = accounts.map((account): GroupShare => {
    const balance = receivableBalance(state, account.id)
    // Credit of one account doesn't reduce the debt of the group: balances of 300, -50 and 100
    // allow up to 400.
    return { account, balance, room: Math.max(0, balance), amount: 0, allocations: [] }
  })
  const groupDebt = sum(shares, (share) => share.room)
  if (amount > groupDebt) {
    fail('SETTLEMENT_EXCEEDS_BALANCE', `${amount} exceeds the ${groupDebt} due by the group "${accounts[0]?.label}"`)
  }
  const openDues = shares.flatMap((share) =>
    accountDuesOf(state, share.account.id, at)
      .rows.filter((row) => row.remaining > 0)
      .map((row) => ({ share, row })),
  )
  openDues.sort((a, b) => byTime(a.row, b.row))
  let remaining = amount
  const takeShare = (share: GroupShare, limit: number) => {
    // `room` matters as open charges can exceed the balance. An account with a balance of 80 and a
    // charge of 100 takes 80 at most.
    const part = Math.min(remaining, limit, share.room)
    share.amount += part
    share.room -= part
    remaining -= part
    return part
  }
  for (const { share, row } of openDues) {
    const part = takeShare(share, row.remaining)
    if (part > 0) share.allocations.push({ saleId: row.saleId, amount: part })
  }
  // Debt that no open charge explains is paid here, without an allocation. The amount is at most
  // the sum of all `room`, so nothing remains after this pass.
  for (const share of shares) takeShare(share, remaining)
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
  const money = takeMoney(state, amount, data.payments, command, store.id, data.shiftId, SETTLEMENT_REFUSAL)
  const parts = splitPayments(
    money.payments,
    shares.map((share) => share.amount),
  )
  const texts = { note: parseNote(data), ...parseReference(data) }
  // The first paid account gets the plain id, which is also the `groupId` of every row; the next
  // ones get `id:2`, `id:3`. That first account is a member if nothing fell to the master.
  const ids = shares.map((_share, index) => (index === 0 ? id : `${id}:${index + 1}`))
  const duplicate = ids.slice(1).find((rowId) => isReceiptId(state, rowId))
  if (duplicate) fail('SETTLEMENT_EXISTS', `data.id: "${duplicate}" already exists`)
  const pieces = shares.map(({ account, balance, amount: share, allocations }, index): AccountSettlement => {
    const payments = parts[index] ?? []
    const tendered = sum(payments, (row) => row.tendered ?? row.amount)
    const surcharge = sum(payments, (row) => row.surcharge)
    // The totals in `money` are those of the whole payment and are replaced by the part's own:
    // with 120 tendered for 60 and 40, the change is 0 and 20.
    const part = { ...money, payments, tendered, change: tendered - share, surcharge }
    return {
      id: ids[index] ?? id,
      type: 'SETTLEMENT',
      accountId: account.id,
      accountName: account.label,
      groupAccountId: master.id,
      groupId: id,
      ...customerFields(state, account),
      ...settlementFields(store, share, balance, part, texts),
      ...traceOf(command),
      ...(allocations.length && { allocations }),
    }
  })
  for (const piece of pieces) addPiece(state, piece)
  // Stands for the whole payment, though its `amount` is just the share of its account.
  return pieces[0] as AccountSettlement
}

/** Settles the whole group if the account is a master. */
export function settleAccount(
  state: State,
  command: Command,
  { id, amount, data }: { id: string; amount: number; data: PlainObject },
): AccountSettlement {
  const account = requireAccount(state, data.accountId, 'data.accountId')
  const store = pieceStore(state, data)
  // Comes before `assertOwed`: a master may owe nothing itself while its members do.
  if (accountChildren(state, account.id).length) {
    return settleGroup(state, account, id, amount, store, data, command)
  }
  const balance = assertOwed(state, account, amount)
  const reference = parseReference(data)
  // `settledReference` matches by the account that was named in the payment. This also finds a row
  // that the account got from its master's payment with the same reference.
  const settlements = settlementPieces(state).filter(
    (row) => row.accountId === account.id && settlementRowRemaining(state, row) > 0,
  )
  if (reference.reference && settlements.some((row) => row.reference === reference.reference)) {
    fail('SETTLEMENT_EXISTS', `a settlement of reference "${reference.reference}" already exists`)
  }
  const { money, trail } = checkSettlement(state, account, amount, store, data, command)
  return addPiece<AccountSettlement>(state, {
    id,
    type: 'SETTLEMENT',
    accountId: account.id,
    accountName: account.label,
    ...customerFields(state, account),
    ...settlementFields(store, amount, balance, money, { note: parseNote(data), ...reference }),
    ...trail,
  })
}

interface AccountSettlementData extends SettlementData {
  accountId: string
  reference?: string | null
}

/**
 * `account.settle`, for a customer or an account. If a provider's notice arrives twice, returns the first settlement.
 */
export function accountCommand(
  state: State,
  command: Command<CustomerSettlementData | AccountSettlementData>,
): CustomerSettlement | AccountSettlement {
  const { accountId }: PlainObject = command.data
  if (accountId == null) return settleCustomer(state, command)
  const data = allowKeys(
    command.data as Received<AccountSettlementData>,
    ['accountId', 'reference', ...SHARED_KEYS],
    'data',
  )
  const amount = assertMoney(data.amount, 'data.amount', { min: 1 })
  // Has to come before `newSettlementId`: a repeated notice may bring the same id and would be
  // refused instead of answered.
  const earlier = settledReference(state, data, amount)
  if (earlier) return earlier
  return settleAccount(state, command, { id: newSettlementId(state, data, command), amount, data })
}

/** Copies settlements by customer to `valueReceipts`. Readers of both lists count each settlement once. @public */
export function migrateAccountPayments(state: State): State {
  // Copies keep their id, so those made earlier are skipped and a second run returns the same
  // state object.
  const missing = (state.accountPayments ?? []).filter((row) => !rowById(state.valueReceipts, row.id))
  if (!missing.length) return state
  const copies = missing.map((row) => {
    return { ...clone(row), accountId: customerAccountId(row.customerId), migrated: true as const }
  })
  return { ...state, valueReceipts: [...(state.valueReceipts ?? []), ...copies] }
}
