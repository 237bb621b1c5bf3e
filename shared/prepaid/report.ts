/*
 * Adds up prepaid lots and their moves into figures for each kind of value, and those into totals.
 * Lots give what stands at `at`, such as the liability, and moves give the flows, so `from` and
 * `to` narrow the flows alone. The shop filter applies to both, but after the moves were built
 * from the lots of all shops. prepaidSteps yields on the way, so that a caller can spread the
 * work, and prepaidReport runs it through in one go. The list of expiring lots and the account
 * labels also serve other summaries.
 */
import { runToEnd } from '../core/incremental-sum.ts'
import { addDays } from '../core/time.ts'
import { assertISODate } from '../core/validate.ts'
import { addSums, type Sums, zeroSums } from '../receipts/amounts.ts'
import type { State } from '../state/model.ts'
import { accountCustomerId, findAccount } from '../value/account.ts'
import { accountCode, assertCode, cardAccount, maskAccount, maskCards, maskCode, resolveCard } from '../value/cards.ts'
import { lotKind, lotLiability, PREPAID_KINDS, type PrepaidKind, prepaidLotSteps } from '../value/lots.ts'
import type { PrepaidLot } from '../value/rows.ts'
import { type LotMove, prepaidMoveSteps } from './moves.ts'

/**
 * The report of prepaid value: what was sold, what became of it, and what the shop still owes. Cards are shown by their
 * last digits.
 */

const UPCOMING_DAYS = 30

/**
 * Filled from moves. The figures that FIGURES adds to these are filled from lots.
 */
const FLOWS = ['issued', 'paid', 'consumed', 'returned', 'refunded', 'adjusted', 'expired', 'residual'] as const
const FIGURES = [...FLOWS, 'outstanding', 'liability', 'lots', 'open'] as const
type Figures = Sums<typeof FIGURES>

export type UpcomingLot = ReturnType<typeof expiringLots>[number]

export interface PrepaidReport {
  kind: 'prepaid'
  at: string
  storeId: string | null
  from: string | null
  to: string | null
  totals: Figures
  byType: Array<Figures & { type: PrepaidKind }>
  /** Lots that expire within the next `UPCOMING_DAYS`. */
  upcoming: UpcomingLot[]
  card?: { code: string; lots: LotRow[]; moves: LotMove[] }
}

export interface PrepaidFilters {
  storeId?: string | null | undefined
  from?: string | null | undefined
  to?: string | null | undefined
  at?: string | undefined
  /** The history of one card. */
  code?: string | undefined
}

export function lotRow(lot: PrepaidLot) {
  // For a lot that hasn't expired, this decides the status: open while something is owed, else
  // closed, even if the lot has a long history.
  const liability = lotLiability(lot)
  const { lotId, storeId = null, at, expiresAt, amount, paid = amount, units = null, remaining } = lot
  return {
    lotId,
    type: lotKind(lot),
    account: maskAccount(lot.account),
    storeId,
    at,
    expiresAt,
    paid,
    facial: amount,
    units,
    remaining,
    remainingUnits: lot.remainingUnits ?? null,
    liability,
    status: lot.expired ? 'expired' : liability > 0 ? 'open' : 'closed',
  }
}

type LotRow = ReturnType<typeof lotRow>

/** The figure that a movement counts in, and its sign there. All figures are positive amounts, except corrections. */
const FLOW_BY_KIND: Readonly<Record<LotMove['kind'], readonly [(typeof FLOWS)[number], 1 | -1]>> = {
  issue: ['issued', 1],
  use: ['consumed', -1],
  return: ['returned', 1],
  refund: ['refunded', -1],
  adjust: ['adjusted', 1],
  expire: ['expired', -1],
  residual: ['residual', -1],
}

function addMove(figures: Figures, { kind, amount, paid = 0 }: LotMove): void {
  const [flow, sign] = FLOW_BY_KIND[kind]
  // The amount is signed as a change of the lot. A use of -30000 with sign -1 adds 30000 to
  // `consumed`, while a correction of -5000 stays negative in `adjusted`.
  figures[flow] += sign * amount
  // Only issues carry `paid`, so the other moves add 0.
  figures.paid += paid
}

function addLot(figures: Figures, lot: PrepaidLot): void {
  const liability = lotLiability(lot)
  figures.lots += 1
  // A lot that owes nothing still counts in `lots`, but not as open.
  if (!liability) return
  figures.open += 1
  // Outstanding is face value, and the liability leaves out the bonus: for 70000 left of a balance
  // of 100000 sold for 90000, they are 70000 and 63000.
  figures.outstanding += Math.max(0, lot.remaining)
  figures.liability += liability
}

/**
 * Lots that still hold something and expire by `until`, in the order of `lots`: `prepaidLots` puts the first to expire
 * first.
 */
export const expiringLots = (lots: readonly PrepaidLot[], until: string, accountName: (account: string) => string) =>
  lots.flatMap((lot) => {
    const { lotId, account, remaining, remainingUnits: units, expiresAt, expired } = lot
    // The times are compared as text, which is right for ISO instants of one format. A lot that
    // ends exactly at `until` is included.
    if (expired || expiresAt === null || expiresAt > until || lotLiability(lot) <= 0) return []
    const remainder = { remaining, ...(units !== undefined && { units }) }
    return [{ lotId, type: lotKind(lot), account: accountName(account), ...remainder, expiresAt }]
  })

function cardHistory(state: State, code: string, lots: readonly PrepaidLot[], moves: readonly LotMove[]) {
  // A code that the state can't resolve doesn't fail. It gives the history of the account made
  // from the code, which may be empty.
  const account = resolveCard(state, code) ?? cardAccount(code)
  return {
    code: maskCode(code),
    lots: lots.filter((lot) => lot.account === account).map(lotRow),
    moves: maskCards(moves.filter((move) => move.account === account)),
  }
}

/** Yields after each lot and each receipt that it reads. */
export function* prepaidSteps(state: State, filters: PrepaidFilters = {}): Generator<void, PrepaidReport> {
  const at = filters.at ? assertISODate(filters.at, 'filters.at') : new Date().toISOString()
  const code = filters.code ? assertCode(filters.code, 'filters.code') : null
  const { storeId = null, from = null, to = null } = filters
  // An empty shop id filters nothing, like null.
  const isOfShop = (row: { storeId?: string | null }) => !storeId || row.storeId === storeId
  const allLots = yield* prepaidLotSteps(state, { at })
  const lots = allLots.filter(isOfShop)
  // Needs the lots of all shops: value sold in one shop can be used in another, and the move would
  // be lost without its lot.
  const moves = yield* prepaidMoveSteps(state, allLots)
  // Starting with zeros for each kind lets the casts below rely on an entry, and sets the order of
  // `byType`.
  const kinds = new Map<PrepaidKind, Figures>(PREPAID_KINDS.map((kind) => [kind, zeroSums(FIGURES)]))
  yield
  for (const lot of lots) addLot(kinds.get(lotKind(lot)) as Figures, lot)
  for (const move of moves) {
    yield
    // Both ends belong to the period. Moves after `at` are left out even if `to` is later.
    const inPeriod = move.at <= at && (!from || move.at >= from) && (!to || move.at <= to)
    if (isOfShop(move) && inPeriod) addMove(kinds.get(move.type) as Figures, move)
  }
  const byType = [...kinds].map(([type, figures]) => ({ type, ...figures }))
  const totals = zeroSums(FIGURES)
  // Sums all kinds, also those that `byType` then hides for having neither lots nor issues.
  for (const figures of kinds.values()) addSums(totals, figures)
  return {
    kind: 'prepaid',
    at,
    storeId: storeId || null,
    from: from || null,
    to: to || null,
    totals,
    byType: byType.filter((row) => row.lots || row.issued),
    upcoming: expiringLots(lots, addDays(at, UPCOMING_DAYS), maskAccount),
    ...(code && { card: cardHistory(state, code, lots, moves) }),
  }
}

export const prepaidReport = (...report: Parameters<typeof prepaidSteps>) => runToEnd(prepaidSteps(...report))

/** The name of the holder, or the masked code of a card. */
export function accountLabel(state: State, account: string): string {
  if (accountCode(account) !== null) return maskAccount(account)
  // An id that belongs to neither a card nor a customer is shown as it is, and so is a customer's
  // account without a label.
  return accountCustomerId(account) === null ? account : (findAccount(state, account)?.label ?? account)
}
