import { type IsOwn, withLedgerOfShops } from '../accounts/own-shops.ts'
import { rowById, rowsWhere } from '../core/row-index.ts'
import type { State } from '../state/model.ts'
import { accountCode, CARD_PIECES, isCardCode, isCardRef, usedCardMark } from '../value/cards.ts'
import { prepaidLots } from '../value/lots.ts'
import type { CompactLot, LotCarry, PrepaidLot, ValueReceipt } from '../value/rows.ts'
import { givesCredit } from '../value/value-index.ts'

/**
 * What a device holds of prepaid value when it gets the last weeks only: its lots must end where those of the whole shop do.
 * Old cards come as one short row each, those that are used up as a mark, and of the others what older rows had changed.
 */

interface WindowOptions {
  from: string
  /** For a till, which needs no more of old cards than what they hold. */
  compact?: boolean
}

export interface PrepaidWindow {
  valueReceipts: ValueReceipt[]
  cards: CompactLot[]
  carry: Record<string, LotCarry>
  /** The marks of cards that hold nothing any more. */
  usedCards: string
}

const CHANGES: readonly string[] = ['PREPAID_ADJUST', 'PREPAID_EXPIRE']
const RADIX = 36

const opensLot = ({ type }: ValueReceipt) => CARD_PIECES.includes(type) || type === 'DEPOSIT_REFUND' || null

const hasPrepaid = (state: State): boolean =>
  rowsWhere(state.valueReceipts, opensLot, Boolean).length > 0 ||
  rowsWhere(state.sales, givesCredit, Boolean).length > 0 ||
  Boolean(state.history?.cards?.length)

/** A lot in one text, with what only punch cards and restricted value have. */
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

function carryOf(whole: PrepaidLot, here: PrepaidLot): LotCarry | null {
  const amount = whole.remaining - here.remaining
  const units = (whole.remainingUnits ?? 0) - (here.remainingUnits ?? 0)
  const isMoved = whole.expiresAt !== here.expiresAt
  if (!amount && !units && !isMoved) return null
  return { ...(amount && { amount }), ...(units && { units }), ...(isMoved && { expiresAt: whole.expiresAt }) }
}

/** `windowed` is the state that a device gets, whose receipts are chosen already; null where no value was ever sold. */
export function prepaidWindow(
  state: State,
  windowed: State,
  { from, compact = false }: WindowOptions,
): PrepaidWindow | null {
  if (!hasPrepaid(state)) return null
  const lots = new Map(prepaidLots(state).map((lot) => [lot.lotId, lot]))
  const leaves = (row: ValueReceipt) => {
    if (!compact || row.at >= from) return false
    if (CHANGES.includes(row.type)) return true
    return CARD_PIECES.includes(row.type) && accountCode(lots.get(row.id)?.account) !== null
  }
  const valueReceipts = (windowed.valueReceipts ?? []).filter((row) => !leaves(row))
  const { cards: _cards, prepaidCarry: _carry, ...history } = windowed.history ?? {}
  const here = new Map(prepaidLots({ ...windowed, valueReceipts, history }).map((lot) => [lot.lotId, lot]))

  const named = new Set(windowed.sales.flatMap(({ payments = [] }) => payments.flatMap(({ account }) => account ?? [])))
  const cards: CompactLot[] = []
  const used = new Set<string>()
  const carry: Record<string, LotCarry> = {}
  for (const [lotId, lot] of lots) {
    const own = here.get(lotId)
    const change = own && carryOf(lot, own)
    if (change) carry[lotId] = change
    if (own) continue
    const code = accountCode(lot.account)
    if (lot.remaining > 0 || (lot.remainingUnits ?? 0) > 0 || named.has(lot.account) || isCardCode(code))
      cards.push(compactRow(lot))
    else if (code) used.add(usedCardMark(code))
  }
  return { valueReceipts, cards, carry, usedCards: [...used].join('') }
}

/** The receipts of `view`, with what others did to prepaid value. */
export function withPrepaidWindow(view: State, { valueReceipts, cards, carry, usedCards }: PrepaidWindow): State {
  // Deposits are held whole: what older receipts took of them stands beside it.
  const ofDeposits = Object.entries(view.history?.prepaidCarry ?? {}).filter(
    ([id]) => rowById(valueReceipts, id)?.type === 'DEPOSIT',
  )
  const prepaidCarry = { ...Object.fromEntries(ofDeposits), ...carry }
  return {
    ...view,
    valueReceipts,
    history: { ...view.history, cards, prepaidCarry, ...(usedCards && { usedCards }) },
  }
}

/** A state without some of its rows: what these did to accounts, deposits and cards is told in figures. */
export function withValueOf(state: State, shops: readonly string[], isOwn: IsOwn): State {
  const seen = withLedgerOfShops(state, state, shops, isOwn)
  const value = prepaidWindow(state, seen, { from: '' })
  return value ? withPrepaidWindow(seen, value) : seen
}
