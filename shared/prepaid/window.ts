import { type IsOwn, ledgerOfShopsSteps } from '../accounts/own-shops.ts'
import { omit } from '../core/json.ts'
import { rowById, rowsWhere, rowsWith } from '../core/row-index.ts'
import type { ReceiptRow } from '../receipts/rows.ts'
import type { State } from '../state/model.ts'
import { accountCode, CARD_PIECES, isCardCode, isCardRef, usedCardMark } from '../value/cards.ts'
import { type OpenedLot, openedLots, prepaidLots } from '../value/lots.ts'
import { carryOfOthers } from '../value/receipt-moves.ts'
import type { CompactLot, LotCarry, PrepaidLot, ValueReceipt } from '../value/rows.ts'
import { givesCredit, hasValue } from '../value/value-index.ts'

/**
 * Prepaid value for devices that get the last weeks only: each lot must have the same balance as on the shop server. An
 * old card is sent as one short row, and a used-up card as a mark. For the other lots, a carry sums up what older rows
 * changed.
 */

interface WindowOptions {
  /** Start of the weeks that the device has. */
  from: string
  /** For tills, which only need the balances of old cards. */
  compact?: boolean
}

export interface PrepaidWindow {
  valueReceipts: ValueReceipt[]
  cards: CompactLot[]
  carry: Record<string, LotCarry>
  /** Marks of cards that are used up. */
  usedCards: string
}

const CHANGES: readonly string[] = ['PREPAID_ADJUST', 'PREPAID_EXPIRE']
const RADIX = 36

const opensLot = ({ type }: ValueReceipt) => CARD_PIECES.includes(type) || type === 'DEPOSIT_REFUND' || null

const hasPrepaid = (state: State): boolean =>
  rowsWhere(state.valueReceipts, opensLot, Boolean).length > 0 ||
  rowsWhere(state.sales, givesCredit, Boolean).length > 0 ||
  Boolean(state.history?.cards?.length)

/** A lot as one text, with extra members for punch cards and restricted value. */
function compactRow({ account, remaining, expiresAt, remainingUnits, unitValue, eligible }: PrepaidLot): CompactLot {
  const code = accountCode(account)
  const key = code === null ? account : isCardRef(code) ? code.slice(1) : code
  const text = `${key} ${remaining} ${expiresAt ? Date.parse(expiresAt).toString(RADIX) : '0'}`
  const extra = {
    ...(remainingUnits !== undefined && { u: remainingUnits, v: unitValue ?? 0 }),
    ...(eligible && { e: eligible }),
  }
  return Object.keys(extra).length ? [text, extra] : text
}

/** The changes of a lot that the device's rows lack. Null if there are none. */
function lotCarry(shopLot: PrepaidLot, deviceLot: PrepaidLot): LotCarry | null {
  const amount = shopLot.remaining - deviceLot.remaining
  const units = (shopLot.remainingUnits ?? 0) - (deviceLot.remainingUnits ?? 0)
  const hasNewExpiry = shopLot.expiresAt !== deviceLot.expiresAt
  if (!amount && !units && !hasNewExpiry) return null
  return { ...(amount && { amount }), ...(units && { units }), ...(hasNewExpiry && { expiresAt: shopLot.expiresAt }) }
}

/**
 * Selects the rows of prepaid value that a device gets. `carry` sums up what other rows changed of their lots, and
 * `otherLots` are those without a row. `windowed` is the state for the device: its receipts are already selected, and
 * its `prepaidCarry` sums up the others. Null if no value was ever sold.
 */
export function prepaidRows(state: State, windowed: State, { from, compact = false }: WindowOptions) {
  if (!hasPrepaid(state)) return null
  const isLeftOut = (row: ValueReceipt) => {
    if (row.at >= from) return false
    if (CHANGES.includes(row.type)) return true
    return CARD_PIECES.includes(row.type) && 'account' in row && accountCode(row.account) !== null
  }
  const { valueReceipts: rows = [] } = windowed
  const valueReceipts = compact ? rows.filter((row) => !isLeftOut(row)) : rows
  const opened = openedLots({ ...windowed, valueReceipts, history: {} })
  // All deposits are sent; what older receipts took from them is in their carry.
  const carry = new Map(
    Object.entries(windowed.history?.prepaidCarry ?? {}).filter(
      ([id]) => rowById(windowed.valueReceipts, id)?.type === 'DEPOSIT',
    ),
  )
  // Receipts of the device count on both sides. They are left out, so that new payments change nothing here.
  const shopBooks = { ...windowed, sales: [], valueReceipts: state.valueReceipts ?? [] }
  const deviceBooks = { ...shopBooks, valueReceipts, history: {} }
  const deviceLots = new Map(prepaidLots(deviceBooks, { opened }).map((lot) => [lot.lotId, lot]))
  for (const lot of prepaidLots(shopBooks, { opened })) {
    const deviceLot = deviceLots.get(lot.lotId)
    const change = deviceLot && lotCarry(lot, deviceLot)
    if (change) carry.set(lot.lotId, change)
  }
  const otherLots = openedLots(state).filter(({ lotId }) => !deviceLots.has(lotId))
  return { valueReceipts, carry: Object.fromEntries(carry), otherLots }
}

/** Sums up what is left of the lots that a device has no rows of. */
export function prepaidCards(windowed: State, otherLots: readonly OpenedLot[]) {
  const paidAccounts = new Set(
    rowsWhere(windowed.sales, hasValue, Boolean).flatMap(({ payments }) =>
      payments.flatMap(({ account }) => account ?? []),
    ),
  )
  const cards: CompactLot[] = []
  const usedMarks = new Set<string>()
  for (const lot of prepaidLots(windowed, { opened: otherLots })) {
    const code = accountCode(lot.account)
    if (lot.remaining > 0 || (lot.remainingUnits ?? 0) > 0 || paidAccounts.has(lot.account) || isCardCode(code))
      cards.push(compactRow(lot))
    else if (code) usedMarks.add(usedCardMark(code))
  }
  return { cards, usedCards: [...usedMarks].join('') }
}

/** `windowed` is the state for the device, with its receipts already selected. Null if no value was ever sold. */
export function prepaidWindow(state: State, windowed: State, options: WindowOptions): PrepaidWindow | null {
  const isHeld = ({ id }: ReceiptRow) => rowById(windowed.sales, id) !== undefined
  const depositIds = rowsWith(state.valueReceipts, 'type', 'DEPOSIT').map(({ id }) => id)
  // Only callers that sum up deposits themselves get their sums.
  const { prepaidCarry = omit(carryOfOthers(state, isHeld), depositIds) } = windowed.history ?? {}
  const history = { ...windowed.history, prepaidCarry }
  const rows = prepaidRows(state, { ...windowed, history }, options)
  if (!rows) return null
  const { otherLots, ...kept } = rows
  return { ...kept, ...prepaidCards({ ...state, sales: windowed.sales, history }, otherLots) }
}

/** Adds prepaid value to `view`, the state of a device. */
export function withPrepaidWindow(view: State, { valueReceipts, cards, carry, usedCards }: PrepaidWindow): State {
  return {
    ...view,
    valueReceipts,
    history: { ...view.history, cards, prepaidCarry: carry, ...(usedCards && { usedCards }) },
  }
}

/**
 * Keeps the rows of some shops only. What the other rows did to accounts, deposits and cards is kept as figures. Yields
 * after each receipt and account.
 */
export function* valueOfShopsSteps(state: State, shops: readonly string[], isOwn: IsOwn): Generator<void, State> {
  const { history, ...books } = yield* ledgerOfShopsSteps(state, state, shops, isOwn)
  const visible = { ...books, history: { ...history, prepaidCarry: carryOfOthers(state, isOwn) } }
  yield
  const value = prepaidWindow(state, visible, { from: '' })
  return value ? withPrepaidWindow(visible, value) : visible
}
