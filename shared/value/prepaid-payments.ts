import { fail } from '../core/errors.ts'
import { roundMoney, sum } from '../core/money.ts'
import { isPlainObject, wholeOr0 } from '../core/validate.ts'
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
import { coveredByCard, punchCardRefunds } from './punch-cards.ts'
import type { PrepaidLot } from './rows.ts'

/** Payments from balances, gift cards and store credit, and refunds to them. */

/** The most that cards may pay of one receipt offline. */
export const DEFAULT_OFFLINE_LIMIT = 500_000

/** Lots for the same items together pay at most the price of those items. */
const itemsKey = (eligible: ValueTargets) => `for ${JSON.stringify(eligible)}`

/** Cards have no holder who could owe the rest, so the sale is refused. */
function failCard(lots: readonly PrepaidLot[], taken: number, amount: number, path: string): never {
  const hasExpired = !taken && lots.some((lot) => lot.expired && lot.remaining > 0)
  return fail(hasExpired ? 'PREPAID_EXPIRED' : 'PREPAID_INSUFFICIENT', `${path}: the card holds ${taken} of ${amount}`)
}

interface TakeOptions {
  lots: readonly PrepaidLot[]
  lines: readonly SaleLine[]
  used: TakenValue
}

/** Uses the lots in their order, the first to expire first. */
function takeFromLots(state: State, amount: number, { lots, lines, used }: TakeOptions) {
  const recordUse = (key: string, taken: number) => used.set(key, (used.get(key) ?? 0) + taken)
  const shares: LotShare[] = []
  let missing = amount
  let isForOtherItems = false
  for (const { lotId, remaining, expired, eligible } of lots) {
    let available = expired ? 0 : Math.max(0, remaining - (used.get(lotId) ?? 0))
    if (available && eligible) {
      const coveredLines = lines.filter((line) => lineEligible(state, eligible, line))
      const unpaid = sum(coveredLines, (line) => line.total - coveredByCard(line)) - (used.get(itemsKey(eligible)) ?? 0)
      if (unpaid < available) isForOtherItems = true
      available = Math.min(available, Math.max(0, unpaid))
    }
    const taken = Math.min(available, missing)
    if (taken <= 0) continue
    shares.push({ lotId, amount: taken })
    recordUse(lotId, taken)
    if (eligible) recordUse(itemsKey(eligible), taken)
    missing -= taken
  }
  return { shares, missing, isForOtherItems }
}

const moneyLots = (state: State, account: string, at: string) =>
  prepaidLots(state, { account, at }).filter((lot) => lot.units === undefined)

/** The most that an account can pay of this basket: some of its value may be for other items. */
export function payableBalance(state: State, account: string, at: string, lines: readonly SaleLine[]): number {
  const lots = moneyLots(state, account, at)
  const { shares } = takeFromLots(state, Number.MAX_SAFE_INTEGER, { lots, lines, used: new Map() })
  return sum(shares, ({ amount }) => amount)
}

/**
 * Takes a payment from its account. If the balance was spent elsewhere in the meantime, the customer owes the missing
 * part.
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
  const lots = moneyLots(state, account, at)
  const { shares, missing, isForOtherItems } = takeFromLots(state, row.amount, { lots, lines: basket.lines, used })
  if (missing && isForOtherItems && !shares.length) {
    fail('PREPAID_NOT_ELIGIBLE', `${path}: this balance pays for other items only`)
  }
  if (missing && accountCode(account) !== null) failCard(lots, row.amount - missing, row.amount, path)
  delete row.accountId
  Object.assign(row, { account, lots: shares }, missing > 0 && { overdraft: missing })
}

interface LotUse extends Required<LotShare> {
  refunded: number
  unitsRefunded: number
}

/** Payments and refunds of each lot, in the order in which they paid. */
function lotUses({ payments }: EffectiveSale, refunds: readonly RefundRow[]): Map<string, LotUse> {
  const uses = new Map<string, LotUse>()
  for (const { lotId, amount, units = 0 } of payments.flatMap(({ lots }) => lots ?? [])) {
    const use = uses.get(lotId) ?? { lotId, amount: 0, units: 0, refunded: 0, unitsRefunded: 0 }
    uses.set(lotId, { ...use, amount: use.amount + amount, units: use.units + units })
  }
  for (const { lotId, amount, units = 0 } of refunds.flatMap((refund) =>
    refund.payments.flatMap(({ lots }) => lots ?? []),
  )) {
    const use = uses.get(lotId)
    if (use) uses.set(lotId, { ...use, refunded: use.refunded + amount, unitsRefunded: use.unitsRefunded + units })
  }
  return uses
}

type ReturnedLine = Pick<RefundLine, 'lineId' | 'quantity'>

/** Amounts that punch cards may get back, for the lines that are returned now. */
function refundableUses(sale: EffectiveSale, refunds: readonly RefundRow[], lines: readonly ReturnedLine[]) {
  const returnedBefore = refunds.flatMap((refund) => refund.lines)
  const refundedBefore = punchCardRefunds(sale, returnedBefore)
  const room = punchCardRefunds(sale, [...returnedBefore, ...lines]).map(
    (amount, index) => amount - (refundedBefore[index] ?? 0),
  )
  const paidBy = (lotId: string) =>
    [...room.keys()].filter((index) => sale.payments[index]?.lots?.some((lot) => lot.lotId === lotId))
  return {
    refundableOf: (lotId: string) => sum(paidBy(lotId), (index) => room[index]),
    deduct(lotId: string, amount: number) {
      let remaining = amount
      for (const index of paidBy(lotId)) {
        const part = Math.min(remaining, room[index] ?? 0)
        room[index] = (room[index] ?? 0) - part
        remaining -= part
      }
    },
  }
}

function accountToRefund(sale: EffectiveSale, { account, code }: PaymentRow): string {
  if (account) return account
  if (code !== undefined) return cardAccount(assertCode(code, 'data.payments.code'))
  const paid = sale.payments.find((row) => row.type === 'prepaid')?.account
  if (paid) return paid
  if (sale.customerId) return customerAccountId(sale.customerId)
  return fail('PREPAID_ACCOUNT_REQUIRED', 'a refund to prepaid value needs the customer of the sale or a card code')
}

/** Returns an amount to the lots that had paid, each at most what was taken from it. Expired lots get nothing back. */
function returnToLots(
  uses: Map<string, LotUse>,
  lots: readonly PrepaidLot[],
  amount: number,
  cards: ReturnType<typeof refundableUses>,
): LotShare[] {
  let remaining = amount
  const shares: LotShare[] = []
  for (const [lotId, use] of uses) {
    if (!lots.some((lot) => lot.lotId === lotId && !lot.expired)) continue
    const share = Math.min(remaining, use.amount - use.refunded, use.units ? cards.refundableOf(lotId) : remaining)
    if (share <= 0) continue
    if (use.units) cards.deduct(lotId, share)
    const refunded = use.refunded + share
    // Uses are returned in proportion to the money.
    const units = Math.max(0, roundMoney((use.units * refunded) / use.amount) - use.unitsRefunded)
    shares.push({ lotId, amount: share, ...(units && { units }) })
    uses.set(lotId, { ...use, refunded, unitsRefunded: use.unitsRefunded + units })
    remaining -= share
  }
  return shares
}

/**
 * Returns a refund to the lots that had paid, then reduces the customer's debt for what these didn't cover. The rest
 * becomes store credit, on a new card if requested.
 */
export function returnPrepaid(
  state: State,
  sale: EffectiveSale,
  rows: readonly PaymentRow[],
  refundId: string,
  at: string,
  lines: readonly ReturnedLine[],
): void {
  const prepaidRows = rows.filter((row) => row.type === 'prepaid')
  if (!prepaidRows.length) return
  const refunds = refundedSoFar(state, sale.id)
  const uses = lotUses(sale, refunds)
  const cards = refundableUses(sale, refunds, lines)
  const newCards = new Set<string>()
  for (const [index, row] of prepaidRows.entries()) {
    const account = accountToRefund(sale, row)
    const code = accountCode(account)
    const lotId = `${refundId}:${index + 1}`
    delete row.code
    if (row.issue) {
      if (code === null || cardExists(state, code) || newCards.has(account)) {
        fail('CODE_TAKEN', `code ${maskCode(code)} is already a card`)
      }
      newCards.add(account)
      Object.assign(row, { account, lots: [], newLot: { lotId, amount: row.amount } })
      continue
    }
    // Tills at third-party servers don't know old cards that are used up, but the sale shows that they exist.
    const hasPaid = sale.payments.some((payment) => payment.account === account)
    if (code !== null && !hasPaid && !cardExists(state, code))
      fail('UNKNOWN_CARD', `no card with code ${maskCode(code)}`)
    const lots = returnToLots(uses, prepaidLots(state, { account, at }), row.amount, cards)
    const remaining = row.amount - sum(lots, ({ amount }) => amount)
    const overdraft = Math.min(remaining, Math.max(0, overdraftLeft(state, sale, 'prepaid', prepaidRows)))
    const credit = remaining - overdraft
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

/** Offline, a card may be used at several tills at once: the limit caps the loss per receipt. */
export function assertOfflineCards(state: State, { type, data }: Pick<Command, 'type' | 'data'>): void {
  if (type !== 'sale.complete' || !Array.isArray(data?.payments)) return
  const cardPayments = data.payments.filter(
    (row) => isPlainObject(row) && row.methodId === PREPAID_METHOD_ID && row.code,
  )
  const limit = offlineCardLimit(state)
  if (sum(cardPayments, ({ amount }) => wholeOr0(amount)) > limit) {
    fail('OFFLINE_LIMIT_EXCEEDED', `a bearer card pays at most ${limit} a receipt offline`)
  }
}
