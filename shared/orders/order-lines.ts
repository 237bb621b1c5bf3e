import { fail, nullIfRefused } from '../core/errors.ts'
import { isEqualJson } from '../core/json.ts'
import { mulMoney, sum } from '../core/money.ts'
import { allowKeys, assertEach } from '../core/validate.ts'
import { computeBasket } from '../sale/basket.ts'
import type { BasketLine, SaleLine } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { assertDiscountReason } from '../state/reasons.ts'
import { sameGoods } from '../stock/goods.ts'
import { engagementDeposits, findEngagement } from '../value/orders.ts'
import { LINE_MEMBERS } from './changes-since.ts'
import { engagementLine } from './record.ts'
import type { Engagement, EngagementLine } from './rows.ts'
import { type ToOrderInput, withToOrder } from './special-lines.ts'

/** Prices the lines of an order: as they were promised, or as today. */

const MAX_ORDER_LINES = 100

/** A line as a till sends it. `id` names the stored line that it continues. */
interface LineInput
  extends Pick<BasketLine, 'itemId' | 'variantId' | 'modifierIds' | 'quantity' | 'discount' | 'note'>,
    ToOrderInput {
  id?: unknown
}

const isAsStored = (line: LineInput, stored: EngagementLine): boolean =>
  sameGoods(stored, line) &&
  stored.quantity === line.quantity &&
  isEqualJson(stored.modifierIds ?? [], line.modifierIds ?? []) &&
  line.discount == null

/** The stored line at its promised price, also for a smaller quantity. Null if the line has to be priced as today. */
export function promisedLine(line: LineInput, stored: EngagementLine): EngagementLine | null {
  const { quantity } = line
  if (!isAsStored({ ...line, quantity: stored.quantity }, stored) || !(quantity <= stored.quantity)) return null
  if (quantity === stored.quantity) return stored
  const scaled = <Row extends { amount: number }>(row: Row): Row => ({
    ...row,
    amount: mulMoney(row.amount, quantity / stored.quantity),
  })
  const { discountDetail, promotions = [] } = stored
  const scaledPromotions = promotions.map(scaled)
  return {
    ...stored,
    quantity,
    ...(discountDetail && { discountDetail: scaled(discountDetail) }),
    ...(scaledPromotions.length && {
      promotions: scaledPromotions,
      promotion: sum(scaledPromotions, ({ amount }) => amount),
    }),
  }
}

/**
 * Finds the stored line that each sent line continues unchanged. Null for the others, which get a new id. Refuses to
 * change or remove lines once the order has a deposit, and those that goods were received for.
 */
export function matchStoredLines(
  state: State,
  inputLines: readonly LineInput[],
  stored: Engagement | null,
): Array<EngagementLine | null> {
  const storedLines = stored?.lines ?? []
  const isLocked = stored !== null && engagementDeposits(state, stored.id).length > 0
  const matchedIds = new Set<number>()
  const matches = inputLines.map((line, index) => {
    if (line.id == null) return null
    const match = storedLines.find(({ id }) => id === line.id && !matchedIds.has(id))
    if (match && isAsStored(line, match)) {
      matchedIds.add(match.id)
      return match
    }
    const path = `data.lines[${index}]`
    if (isLocked) fail('ENGAGEMENT_LINES_LOCKED', `${path}: the lines of an engagement holding a deposit only grow`)
    return null
  })
  const removed = storedLines.filter(({ id }) => !matchedIds.has(id))
  if (isLocked && removed.length) {
    fail('ENGAGEMENT_LINES_LOCKED', 'data.lines: a line of an engagement holding a deposit cannot be removed')
  }
  if (removed.some(({ received = 0 }) => received > 0)) {
    fail('ENGAGEMENT_LINES_LOCKED', 'data.lines: a line with goods received for it is kept as it is')
  }
  return matches
}

type OrderIdentity = Pick<Engagement, 'kind' | 'storeId' | 'customerId'>

interface PricingBasis {
  stored: Engagement | null
  /** The author of the change, who also gives the discounts of its new lines. */
  author?: EngagementLine['given']
  /** A smaller quantity keeps its price. False for older tills, which price it as today. */
  keepsPrices: boolean
}

export function priceLines(
  state: State,
  identity: OrderIdentity,
  data: unknown,
  { stored, author, keepsPrices }: PricingBasis,
  at: string,
) {
  const readLine = (line: unknown, path: string) =>
    allowKeys(line, [...LINE_MEMBERS, 'discount'], path) as unknown as LineInput
  const inputLines = assertEach(data, 'data.lines', { min: 1, max: MAX_ORDER_LINES }, readLine)
  const matches = matchStoredLines(state, inputLines, stored)
  const promisedLines = inputLines.map((line, index) => {
    const existing = keepsPrices && stored?.lines.find(({ id }) => id === line.id)
    const isFirst = inputLines.findIndex(({ id }) => id === line.id) === index
    return matches[index] ?? (existing && isFirst ? promisedLine(line, existing) : null)
  })
  const lines = inputLines.map(({ itemId, variantId, modifierIds, quantity, discount, note }, index) => {
    if (promisedLines[index]) return { itemId, variantId, quantity, note }
    assertDiscountReason(discount, `data.lines[${index}].discount`)
    return { itemId, variantId, modifierIds, quantity, discount, note }
  })
  const { storeId, customerId } = identity
  const basket = computeBasket(state, { storeId, customerId, lines }, { at, frozen: promisedLines })
  let lastId = Math.max(0, ...(stored?.lines ?? []).map(({ id }) => id))
  const rows = inputLines.map((line, index) => {
    const priced = basket.lines[index] as SaleLine
    const match = matches[index]
    const discountedBy = promisedLines[index] ? promisedLines[index].given : priced.discountDetail && author
    // Orders store the price of a line, but not its taxes, cost or stock.
    const row = engagementLine(
      match
        ? { ...match, note: line.note || match.note, total: priced.total }
        : { ...priced, id: ++lastId, given: discountedBy },
    )
    return withToOrder(state, identity, row, line, `data.lines[${index}]`)
  })
  return { lines: rows, total: basket.total }
}

/** The total that saving these lines would give. Null if they would be refused. */
export function orderTotal(
  state: State,
  identity: OrderIdentity & { id?: string },
  lines: readonly object[],
  at: string,
) {
  const basis = { stored: findEngagement(state, identity.id), keepsPrices: true }
  return nullIfRefused(() => priceLines(state, identity, lines, basis, at).total)
}
