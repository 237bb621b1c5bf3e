import { fail } from '../core/errors.ts'
import { roundMoney, sum } from '../core/money.ts'
import { isPlainObject } from '../core/validate.ts'
import { refundedSoFar } from '../receipts/refund-status.ts'
import type { EffectiveSale, RefundLine, RefundRow } from '../receipts/rows.ts'
import type { LotShare, PaymentInput, PaymentRow, PricedBasket, SaleLine } from '../sale/rows.ts'
import type { ValueTargets } from '../schemas/items.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { customerAccountId } from './account.ts'
import { accountCode, assertCode, cardAccount, cardExists, maskCode } from './cards.ts'
import { overdraftLeft } from './deposits.ts'
import { lineEligible, prepaidLots } from './lots.ts'
import { payingAccount } from './paying-account.ts'
import { PREPAID_METHOD_ID, type TakenValue } from './payments.ts'
import { coveredByCard, redeemedBack } from './punch-cards.ts'
import type { PrepaidLot } from './rows.ts'

/** Sales paid from balances, gift cards and store credit, and refunds that go back there. */

/** The most that cards pay of one receipt where nobody can ask what others took from them. */
export const DEFAULT_OFFLINE_LIMIT = 500_000

/** Lots for the same items share what those items cost. */
const sameItems = (eligible: ValueTargets) => `for ${JSON.stringify(eligible)}`

/** Where a card has too little, the sale is refused: nobody could be asked for the rest. */
function refuseCard(lots: readonly PrepaidLot[], taken: number, amount: number, path: string): never {
  const isOver = !taken && lots.some((lot) => lot.expired && lot.remaining > 0)
  return fail(isOver ? 'PREPAID_EXPIRED' : 'PREPAID_INSUFFICIENT', `${path}: the card holds ${taken} of ${amount}`)
}

interface Taking {
  lots: readonly PrepaidLot[]
  lines: readonly SaleLine[]
  used: TakenValue
}

/** Takes an amount from the lots, the one that ends first before the others. */
function takeFromLots(state: State, amount: number, { lots, lines, used }: Taking) {
  const take = (key: string, taken: number) => used.set(key, (used.get(key) ?? 0) + taken)
  const shares: LotShare[] = []
  let left = amount
  let forOthers = false
  for (const { lotId, remaining, expired, eligible } of lots) {
    let free = expired ? 0 : Math.max(0, remaining - (used.get(lotId) ?? 0))
    if (free && eligible) {
      const covered = lines.filter((line) => lineEligible(state, eligible, line))
      const owed = sum(covered, (line) => line.total - coveredByCard(line)) - (used.get(sameItems(eligible)) ?? 0)
      if (owed < free) forOthers = true
      free = Math.min(free, Math.max(0, owed))
    }
    const taken = Math.min(free, left)
    if (taken <= 0) continue
    shares.push({ lotId, amount: taken })
    take(lotId, taken)
    if (eligible) take(sameItems(eligible), taken)
    left -= taken
  }
  return { shares, left, forOthers }
}

const balancesOf = (state: State, account: string, at: string) =>
  prepaidLots(state, { account, at }).filter((lot) => lot.units === undefined)

/** How much of this basket an account could pay: some of its value may be for other items. */
export function payableBalance(state: State, account: string, at: string, lines: readonly SaleLine[]): number {
  const lots = balancesOf(state, account, at)
  const { shares } = takeFromLots(state, Number.MAX_SAFE_INTEGER, { lots, lines, used: new Map() })
  return sum(shares, ({ amount }) => amount)
}

/**
 * Takes a payment of a new sale from its account. Somebody else may have spent the same balance: the customer then owes what
 * is missing.
 */
export function imputePrepaid(
  state: State,
  row: PaymentRow,
  payment: PaymentInput,
  basket: Pick<PricedBasket, 'customerId' | 'lines'>,
  path: string,
  used: TakenValue,
  at: string,
): void {
  if (payment.depositId !== undefined) fail('INVALID_PAYMENT', `${path}.depositId is for a deposit payment`)
  const account = payingAccount(state, payment, basket.customerId, path)
  const lots = balancesOf(state, account, at)
  const { shares, left, forOthers } = takeFromLots(state, row.amount, { lots, lines: basket.lines, used })
  if (left && forOthers && !shares.length) {
    fail('PREPAID_NOT_ELIGIBLE', `${path}: this balance pays for other items only`)
  }
  if (left && accountCode(account) !== null) refuseCard(lots, row.amount - left, row.amount, path)
  delete row.accountId
  Object.assign(row, { account, lots: shares }, left > 0 && { overdraft: left })
}

interface LotUse extends Required<LotShare> {
  back: number
  unitsBack: number
}

/** What each lot paid of a sale, and what it got back since, in the order in which they paid. */
function lotUses({ payments }: EffectiveSale, refunds: readonly RefundRow[]): Map<string, LotUse> {
  const uses = new Map<string, LotUse>()
  for (const { lotId, amount, units = 0 } of payments.flatMap(({ lots }) => lots ?? [])) {
    const use = uses.get(lotId) ?? { lotId, amount: 0, units: 0, back: 0, unitsBack: 0 }
    uses.set(lotId, { ...use, amount: use.amount + amount, units: use.units + units })
  }
  for (const { lotId, amount, units = 0 } of refunds.flatMap((refund) =>
    refund.payments.flatMap(({ lots }) => lots ?? []),
  )) {
    const use = uses.get(lotId)
    if (use) uses.set(lotId, { ...use, back: use.back + amount, unitsBack: use.unitsBack + units })
  }
  return uses
}

type Returned = Pick<RefundLine, 'lineId' | 'quantity'>

/** What punch cards may take back: what they paid of the lines that are returned now, and nothing of the others. */
function cardRoom(sale: EffectiveSale, refunds: readonly RefundRow[], lines: readonly Returned[]) {
  const before = refunds.flatMap((refund) => refund.lines)
  const earlier = redeemedBack(sale, before)
  const room = redeemedBack(sale, [...before, ...lines]).map((amount, index) => amount - (earlier[index] ?? 0))
  const paidBy = (lotId: string) =>
    [...room.keys()].filter((index) => sale.payments[index]?.lots?.some((lot) => lot.lotId === lotId))
  return {
    of: (lotId: string) => sum(paidBy(lotId), (index) => room[index]),
    take(lotId: string, amount: number) {
      let left = amount
      for (const index of paidBy(lotId)) {
        const part = Math.min(left, room[index] ?? 0)
        room[index] = (room[index] ?? 0) - part
        left -= part
      }
    },
  }
}

function returnAccount(sale: EffectiveSale, { account, code }: PaymentRow): string {
  if (account) return account
  if (code !== undefined) return cardAccount(assertCode(code, 'data.payments.code'))
  const paid = sale.payments.find((row) => row.type === 'prepaid')?.account
  if (paid) return paid
  if (sale.customerId) return customerAccountId(sale.customerId)
  return fail('PREPAID_ACCOUNT_REQUIRED', 'a refund to prepaid value needs the customer of the sale or a card code')
}

/** Gives back to the lots of an account what they had paid; those that ended since take nothing. */
function returnToLots(
  uses: Map<string, LotUse>,
  lots: readonly PrepaidLot[],
  amount: number,
  cards: ReturnType<typeof cardRoom>,
): LotShare[] {
  let left = amount
  const shares: LotShare[] = []
  for (const [lotId, use] of uses) {
    if (!lots.some((lot) => lot.lotId === lotId && !lot.expired)) continue
    const share = Math.min(left, use.amount - use.back, use.units ? cards.of(lotId) : left)
    if (share <= 0) continue
    if (use.units) cards.take(lotId, share)
    const back = use.back + share
    // Uses come back with the money that they were worth.
    const units = Math.max(0, roundMoney((use.units * back) / use.amount) - use.unitsBack)
    shares.push({ lotId, amount: share, ...(units && { units }) })
    uses.set(lotId, { ...use, back, unitsBack: use.unitsBack + units })
    left -= share
  }
  return shares
}

/**
 * Gives a refund back to the lots that had paid, then takes back what they had left owing. The rest stays as store credit,
 * also on a new card.
 */
export function returnPrepaid(
  state: State,
  sale: EffectiveSale,
  rows: readonly PaymentRow[],
  refundId: string,
  at: string,
  lines: readonly Returned[],
): void {
  const own = rows.filter((row) => row.type === 'prepaid')
  if (!own.length) return
  const refunds = refundedSoFar(state, sale.id)
  const uses = lotUses(sale, refunds)
  const cards = cardRoom(sale, refunds, lines)
  const issued = new Set<string>()
  for (const [index, row] of own.entries()) {
    const account = returnAccount(sale, row)
    const code = accountCode(account)
    const lotId = `${refundId}:${index + 1}`
    delete row.code
    if (row.issue) {
      if (code === null || cardExists(state, code) || issued.has(account)) {
        fail('CODE_TAKEN', `code ${maskCode(code)} is already a card`)
      }
      issued.add(account)
      Object.assign(row, { account, lots: [], newLot: { lotId, amount: row.amount } })
      continue
    }
    if (code !== null && !cardExists(state, code)) fail('UNKNOWN_CARD', `no card with code ${maskCode(code)}`)
    const lots = returnToLots(uses, prepaidLots(state, { account, at }), row.amount, cards)
    const rest = row.amount - sum(lots, ({ amount }) => amount)
    const overdraft = Math.min(rest, Math.max(0, overdraftLeft(state, sale, 'prepaid', own)))
    const credit = rest - overdraft
    Object.assign(
      row,
      { account, lots },
      overdraft > 0 && { overdraft },
      credit > 0 && { newLot: { lotId, amount: credit } },
    )
  }
}

export const offlineCardLimit = ({ settings }: Pick<State, 'settings'>): number =>
  settings.giftcards?.offlineLimit ?? DEFAULT_OFFLINE_LIMIT

/** Without a network nobody knows what else a card paid meanwhile, so each receipt may lose so much and no more. */
export function assertOfflineCards(state: State, { type, data }: Pick<Command, 'type' | 'data'>): void {
  if (type !== 'sale.complete' || !Array.isArray(data?.payments)) return
  const byCard = data.payments.filter((row) => isPlainObject(row) && row.methodId === PREPAID_METHOD_ID && row.code)
  const limit = offlineCardLimit(state)
  if (sum(byCard, ({ amount }) => (Number.isSafeInteger(amount) ? amount : 0)) > limit) {
    fail('OFFLINE_LIMIT_EXCEEDED', `a bearer card pays at most ${limit} a receipt offline`)
  }
}
