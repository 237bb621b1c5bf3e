import { type IsOwn, withLedgerOfShops } from '../accounts/own-shops.ts'
import { rowById, rowsWhere } from '../core/row-index.ts'
import type { State } from '../state/model.ts'
import { accountCode, CARD_PIECES, isCardCode, isCardRef, usedCardMark } from '../value/cards.ts'
import { prepaidLots } from '../value/lots.ts'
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
  /** All lots of the shop, if they are known already. */
  lots?: readonly PrepaidLot[]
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

/** `windowed` is the state for the device, with its receipts already selected. Null if no value was ever sold. */
export function prepaidWindow(
  state: State,
  windowed: State,
  { from, compact = false, lots: knownLots }: WindowOptions,
): PrepaidWindow | null {
  if (!hasPrepaid(state)) return null
  const lots = new Map((knownLots ?? prepaidLots(state)).map((lot) => [lot.lotId, lot]))
  const isLeftOut = (row: ValueReceipt) => {
    if (!compact || row.at >= from) return false
    if (CHANGES.includes(row.type)) return true
    return CARD_PIECES.includes(row.type) && accountCode(lots.get(row.id)?.account) !== null
  }
  const valueReceipts = (windowed.valueReceipts ?? []).filter((row) => !isLeftOut(row))
  const { cards: _cards, prepaidCarry: _carry, ...history } = windowed.history ?? {}
  const deviceLots = new Map(prepaidLots({ ...windowed, valueReceipts, history }).map((lot) => [lot.lotId, lot]))

  const paidAccounts = new Set(
    rowsWhere(windowed.sales, hasValue, Boolean).flatMap(({ payments }) =>
      payments.flatMap(({ account }) => account ?? []),
    ),
  )
  const cards: CompactLot[] = []
  const usedMarks = new Set<string>()
  // All deposits are sent; what older receipts took from them is in their carry.
  const carry = new Map(
    Object.entries(windowed.history?.prepaidCarry ?? {}).filter(
      ([id]) => rowById(windowed.valueReceipts, id)?.type === 'DEPOSIT',
    ),
  )
  for (const [lotId, lot] of lots) {
    const deviceLot = deviceLots.get(lotId)
    const change = deviceLot && lotCarry(lot, deviceLot)
    if (change) carry.set(lotId, change)
    if (deviceLot) continue
    const code = accountCode(lot.account)
    if (lot.remaining > 0 || (lot.remainingUnits ?? 0) > 0 || paidAccounts.has(lot.account) || isCardCode(code))
      cards.push(compactRow(lot))
    else if (code) usedMarks.add(usedCardMark(code))
  }
  return {
    valueReceipts,
    cards,
    carry: Object.fromEntries(carry),
    usedCards: [...usedMarks].join(''),
  }
}

/** Adds prepaid value to `view`, the state of a device. */
export function withPrepaidWindow(view: State, { valueReceipts, cards, carry, usedCards }: PrepaidWindow): State {
  return {
    ...view,
    valueReceipts,
    history: { ...view.history, cards, prepaidCarry: carry, ...(usedCards && { usedCards }) },
  }
}

/** Keeps the rows of some shops only. What the other rows did to accounts, deposits and cards is kept as figures. */
export function withValueOfShops(state: State, shops: readonly string[], isOwn: IsOwn): State {
  const visible = withLedgerOfShops(state, state, shops, isOwn)
  const value = prepaidWindow(state, visible, { from: '' })
  return value ? withPrepaidWindow(visible, value) : visible
}
