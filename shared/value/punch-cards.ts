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

/** A punch card pays a line with whole uses: the line comes down to what they are worth, and is paid by itself. */

const REDEEM_KEYS = ['accountId', 'code', 'lotId'] as const
/** What would change the price of a line, which its uses have set. */
const PRICED_OTHERWISE = ['discount', 'price', 'negotiatedPrice', 'choices', 'engagementLineId'] as const

/** What the lines of a basket take of each card. */
export type TakenUses = Map<string, Required<LotShare>>

interface RedeemOptions {
  at: string
  path: string
  customerId: string | null
  /** By earlier lines of the same basket. */
  used: TakenUses
}

function addUse(taken: TakenUses, lotId: string, amount: number): void {
  const before = taken.get(lotId)
  taken.set(lotId, { lotId, amount: (before?.amount ?? 0) + amount, units: (before?.units ?? 0) + 1 })
}

/** The value of the next use of a card; null once none is left. The last one takes what the card still holds. */
function nextUse(lot: PrepaidLot, used: TakenUses): number | null {
  const { units, amount } = used.get(lot.lotId) ?? { units: 0, amount: 0 }
  const usesLeft = (lot.remainingUnits ?? 0) - units
  if (usesLeft <= 0) return null
  const left = Math.max(0, lot.remaining - amount)
  return usesLeft === 1 ? left : Math.min(lot.unitValue ?? 0, left)
}

/** Takes uses from the cards that may pay, one after the other, and says how many are missing. */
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

export function redeemUnits(state: State, item: Item, line: BasketLine, options: RedeemOptions): RedeemedUnits {
  const { at, path, customerId, used } = options
  if (!isPlainObject(line.redeem)) return fail('INVALID_LINE', `${path}.redeem must be an object`)
  const spec = allowKeys(line.redeem, REDEEM_KEYS, `${path}.redeem`)
  if (PRICED_OTHERWISE.some((key) => line[key] != null)) {
    fail('INVALID_LINE', `${path}: a redeemed line keeps its price and takes no other discount`)
  }
  if (!Number.isInteger(line.quantity) || line.quantity < 1) {
    fail('INVALID_LINE', `${path}.quantity: a punch card redeems whole units`)
  }
  const account = payingAccount(state, spec, customerId, `${path}.redeem`)
  const named = spec.lotId == null ? null : assertId(spec.lotId, `${path}.redeem.lotId`)
  const cards = prepaidLots(state, { account, at }).filter(
    (lot) => lot.units !== undefined && (named === null || lot.lotId === named),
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
  // Another till used up the card that this one saw: the customer was served, and owes those uses.
  const [seen] = named === null || accountCode(account) !== null ? [] : usable
  if (!seen) return fail('PREPAID_INSUFFICIENT', `${path}.redeem: ${missing} unit(s) missing on this punch card`)
  const overdraft = (seen.unitValue ?? 0) * missing
  return { account, target: target + overdraft, lots, overdraft }
}

type Redeemed = Pick<SaleLine, 'redeem' | 'pricesInclude' | 'total' | 'taxable'>

/** What a punch card pays of a line. Where prices hold service and tax, it pays them too. */
export function coveredByCard({ redeem, pricesInclude, total, taxable }: Redeemed): number {
  return redeem ? Math.min(redeem.target, pricesInclude ? total : taxable) : 0
}

/** The payments that punch cards make by themselves. */
export function redeemRows(basket: Pick<PricedBasket, 'lines'>): PaymentRow[] {
  return basket.lines.flatMap((line): PaymentRow[] => {
    if (!line.redeem) return []
    const { account, lots } = line.redeem
    const amount = coveredByCard(line)
    if (amount < 1) fail('INVALID_LINE', `line ${line.id}: a redeemed line has a price`)
    const weights = lots.map((lot) => lot.amount)
    const covered = Math.min(amount, sum(weights))
    const shares = allocate(covered, weights)
    return [
      {
        methodId: PREPAID_METHOD_ID,
        name: 'Prepaid balance',
        type: 'prepaid',
        amount,
        account,
        lots: lots.map(({ lotId, units }, index) => ({ lotId, amount: shares[index] ?? 0, units: units ?? 0 })),
        redeem: line.id,
        ...(amount > covered && { overdraft: amount - covered }),
      },
    ]
  })
}

/**
 * How much of each payment goes back with these lines because a punch card had paid them. With no other line does a use come
 * back.
 */
export function redeemedBack(
  { payments, lines }: Pick<EffectiveSale, 'payments' | 'lines'>,
  returned: ReadonlyArray<Pick<RefundLine, 'lineId' | 'quantity'>>,
): number[] {
  return payments.map(({ redeem, amount }) => {
    const sold = redeem === undefined ? undefined : lines.find((line) => line.id === redeem)
    if (!sold) return 0
    const ofLine = returned.filter((line) => String(line.lineId) === String(sold.id))
    return prorate(
      amount,
      sum(ofLine, (line) => line.quantity),
      sold.quantity,
    )
  })
}
