import { fail } from '../core/errors.ts'
import { allocate, prorate, sum } from '../core/money.ts'
import { allowKeys, assertId, isPlainObject } from '../core/validate.ts'
import type { EffectiveSale, RefundLine } from '../receipts/rows.ts'
import type { BasketLine, LotShare, PaymentRow, PricedBasket, RedeemedUnits, SaleLine } from '../sale/rows.ts'
import type { Item } from '../schemas/items.ts'
import type { State } from '../state/model.ts'
import { accountCode } from './cards.ts'
import { lineEligible, prepaidLots } from './lots.ts'
import { payingAccount } from './paying-account.ts'
import { PREPAID_METHOD_ID } from './payments.ts'
import type { PrepaidLot } from './rows.ts'

/**
 * Punch cards pay lines with whole uses. The price of the line becomes the value of those uses, and its payment is
 * added automatically.
 */

/** The stored name of the discount on a line that a punch card pays. Screens translate it. */
export const PUNCH_CARD_DISCOUNT = 'Carnet'

const REDEEM_KEYS = ['accountId', 'code', 'lotId'] as const
/** Fields that would change the price, which is set by the uses. */
const PRICE_KEYS = ['discount', 'price', 'negotiatedPrice', 'choices', 'engagementLineId'] as const

/** Uses taken by the lines of a basket, by card. */
export type TakenUses = Map<string, Required<LotShare>>

interface RedeemOptions {
  at: string
  path: string
  customerId: string | null
  /** Taken by earlier lines of the basket. */
  used: TakenUses
}

function addUse(taken: TakenUses, lotId: string, amount: number): void {
  const previous = taken.get(lotId)
  taken.set(lotId, { lotId, amount: (previous?.amount ?? 0) + amount, units: (previous?.units ?? 0) + 1 })
}

/** Value of the next use, or null if none is left. The last use takes all the money that is left. */
function nextUse(lot: PrepaidLot, used: TakenUses): number | null {
  const { units, amount } = used.get(lot.lotId) ?? { units: 0, amount: 0 }
  const usesLeft = (lot.remainingUnits ?? 0) - units
  if (usesLeft <= 0) return null
  const value = Math.max(0, lot.remaining - amount)
  return usesLeft === 1 ? value : Math.min(lot.unitValue ?? 0, value)
}

/** Takes uses from one card after the other, and counts those that are missing. */
function takeUses(cards: readonly PrepaidLot[], count: number, used: TakenUses) {
  const taken: TakenUses = new Map()
  let missing = count
  for (const card of cards) {
    for (let amount = nextUse(card, used); amount !== null && missing > 0; amount = nextUse(card, used)) {
      addUse(used, card.lotId, amount)
      addUse(taken, card.lotId, amount)
      missing -= 1
    }
  }
  return { lots: [...taken.values()], missing }
}

/**
 * Takes a use of a punch card for each unit of the line. If another till has used up the customer's card in the
 * meantime, they owe the missing ones.
 */
export function redeemUnits(state: State, item: Item, line: BasketLine, options: RedeemOptions): RedeemedUnits {
  const { at, path, customerId, used } = options
  if (!isPlainObject(line.redeem)) return fail('INVALID_LINE', `${path}.redeem must be an object`)
  const spec = allowKeys(line.redeem, REDEEM_KEYS, `${path}.redeem`)
  if (PRICE_KEYS.some((key) => line[key] != null)) {
    fail('INVALID_LINE', `${path}: a redeemed line keeps its price and takes no other discount`)
  }
  if (!Number.isInteger(line.quantity) || line.quantity < 1) {
    fail('INVALID_LINE', `${path}.quantity: a punch card redeems whole units`)
  }
  const account = payingAccount(state, spec, customerId, `${path}.redeem`)
  const lotId = spec.lotId == null ? null : assertId(spec.lotId, `${path}.redeem.lotId`)
  const cards = prepaidLots(state, { account, at }).filter(
    (lot) => lot.units !== undefined && (lotId === null || lot.lotId === lotId),
  )
  const covers = ({ expired, eligible }: PrepaidLot) =>
    !expired && lineEligible(state, eligible, { itemId: item.id, categoryId: item.categoryId ?? null })
  const usable = cards.filter(covers)
  const { lots, missing } = takeUses(usable, line.quantity, used)
  const target = sum(lots, (lot) => lot.amount)
  if (!missing) return { account, target, lots }
  if (cards.length && !usable.length) {
    const code = cards.some((lot) => !lot.expired) ? 'PREPAID_NOT_ELIGIBLE' : 'PREPAID_EXPIRED'
    fail(code, `${path}.redeem: no punch card of this account covers "${item.name}"`)
  }
  // If another till has used up the card in the meantime, the customer owes the uses: they have been served.
  const [firstCard] = lotId === null || accountCode(account) !== null ? [] : usable
  if (!firstCard) return fail('PREPAID_INSUFFICIENT', `${path}.redeem: ${missing} unit(s) missing on this punch card`)
  const overdraft = (firstCard.unitValue ?? 0) * missing
  return { account, target: target + overdraft, lots, overdraft }
}

type RedeemedLine = Pick<SaleLine, 'redeem' | 'pricesInclude' | 'total' | 'taxable'>

/** Amount of a line that a punch card pays. It covers service and tax only if prices include them. */
export function coveredByCard({ redeem, pricesInclude, total, taxable }: RedeemedLine): number {
  return redeem ? Math.min(redeem.target, pricesInclude ? total : taxable) : 0
}

/** The automatic payments by punch cards. */
export function redeemRows(basket: Pick<PricedBasket, 'lines'>): PaymentRow[] {
  return basket.lines.flatMap((line): PaymentRow[] => {
    if (!line.redeem) return []
    const { account, lots } = line.redeem
    const amount = coveredByCard(line)
    if (amount < 1) fail('INVALID_LINE', `line ${line.id}: a redeemed line has a price`)
    const weights = lots.map((lot) => lot.amount)
    const paidByUses = Math.min(amount, sum(weights))
    const shares = allocate(paidByUses, weights)
    return [
      {
        methodId: PREPAID_METHOD_ID,
        name: 'Prepaid balance',
        type: 'prepaid',
        amount,
        account,
        lots: lots.map(({ lotId, units }, index) => ({ lotId, amount: shares[index] ?? 0, units: units ?? 0 })),
        redeem: line.id,
        ...(amount > paidByUses && { overdraft: amount - paidByUses }),
      },
    ]
  })
}

/** Refund per payment for lines that were paid with a punch card. Other lines return no uses. */
export function punchCardRefunds(
  { payments, lines }: Pick<EffectiveSale, 'payments' | 'lines'>,
  returned: ReadonlyArray<Pick<RefundLine, 'lineId' | 'quantity'>>,
): number[] {
  return payments.map(({ redeem, amount }) => {
    const soldLine = redeem === undefined ? undefined : lines.find((line) => line.id === redeem)
    if (!soldLine) return 0
    const returnedOfLine = returned.filter((line) => String(line.lineId) === String(soldLine.id))
    return prorate(
      amount,
      sum(returnedOfLine, (line) => line.quantity),
      soldLine.quantity,
    )
  })
}
