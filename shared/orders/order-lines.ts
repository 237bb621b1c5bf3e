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

/** What the lines of an order cost: as they were promised, or as today. */

const MAX_ORDER_LINES = 100

/** A line as a till sends it; its id is that of the stored line that it goes on with. */
interface SentLine
  extends Pick<BasketLine, 'itemId' | 'variantId' | 'modifierIds' | 'quantity' | 'discount' | 'note'>,
    ToOrderInput {
  id?: unknown
}

const isAsStored = (line: SentLine, stored: EngagementLine): boolean =>
  sameGoods(stored, line) &&
  stored.quantity === line.quantity &&
  isEqualJson(stored.modifierIds ?? [], line.modifierIds ?? []) &&
  line.discount == null

/** A line at the price it was promised at, which fewer of its pieces keep; null for one that is priced as today. */
export function promisedLine(line: SentLine, stored: EngagementLine): EngagementLine | null {
  const { quantity } = line
  if (!isAsStored({ ...line, quantity: stored.quantity }, stored) || !(quantity <= stored.quantity)) return null
  if (quantity === stored.quantity) return stored
  const part = <Row extends { amount: number }>(row: Row): Row => ({
    ...row,
    amount: mulMoney(row.amount, quantity / stored.quantity),
  })
  const { discountDetail, promotions = [] } = stored
  const off = promotions.map(part)
  return {
    ...stored,
    quantity,
    ...(discountDetail && { discountDetail: part(discountDetail) }),
    ...(off.length && { promotions: off, promotion: sum(off, ({ amount }) => amount) }),
  }
}

/** The stored line that each sent one goes on with; the others get another number. */
export function carriedLines(
  state: State,
  sent: readonly SentLine[],
  stored: Engagement | null,
): Array<EngagementLine | null> {
  const before = stored?.lines ?? []
  const isLocked = stored !== null && engagementDeposits(state, stored.id).length > 0
  const taken = new Set<number>()
  const carried = sent.map((line, index) => {
    if (line.id == null) return null
    const match = before.find(({ id }) => id === line.id && !taken.has(id))
    if (match && isAsStored(line, match)) {
      taken.add(match.id)
      return match
    }
    const at = `data.lines[${index}]`
    if (isLocked) fail('ENGAGEMENT_LINES_LOCKED', `${at}: the lines of an engagement holding a deposit only grow`)
    return null
  })
  const missing = before.filter(({ id }) => !taken.has(id))
  if (isLocked && missing.length) {
    fail('ENGAGEMENT_LINES_LOCKED', 'data.lines: a line of an engagement holding a deposit cannot be removed')
  }
  if (missing.some(({ received = 0 }) => received > 0)) {
    fail('ENGAGEMENT_LINES_LOCKED', 'data.lines: a line with goods received for it is kept as it is')
  }
  return carried
}

type Place = Pick<Engagement, 'kind' | 'storeId' | 'customerId'>

interface Before {
  stored: Engagement | null
  /** Who changes it, and gives what is taken off its new lines. */
  by?: EngagementLine['given']
  /** Whether fewer pieces keep their price, as the sending till says. Older tills price them anew. */
  keepsPrices: boolean
}

export function pricedLines(
  state: State,
  place: Place,
  data: unknown,
  { stored, by, keepsPrices }: Before,
  at: string,
) {
  const readLine = (line: unknown, path: string) =>
    allowKeys(line, [...LINE_MEMBERS, 'discount'], path) as unknown as SentLine
  const sent = assertEach(data, 'data.lines', { min: 1, max: MAX_ORDER_LINES }, readLine)
  const carried = carriedLines(state, sent, stored)
  const promised = sent.map((line, index) => {
    const before = keepsPrices && stored?.lines.find(({ id }) => id === line.id)
    const isFirst = sent.findIndex(({ id }) => id === line.id) === index
    return carried[index] ?? (before && isFirst ? promisedLine(line, before) : null)
  })
  const lines = sent.map(({ itemId, variantId, modifierIds, quantity, discount, note }, index) => {
    if (promised[index]) return { itemId, variantId, quantity, note }
    assertDiscountReason(discount, `data.lines[${index}].discount`)
    return { itemId, variantId, modifierIds, quantity, discount, note }
  })
  const { storeId, customerId } = place
  const basket = computeBasket(state, { storeId, customerId, lines }, { at, frozen: promised })
  let last = Math.max(0, ...(stored?.lines ?? []).map(({ id }) => id))
  const written = sent.map((line, index) => {
    const priced = basket.lines[index] as SaleLine
    const kept = carried[index]
    const given = promised[index] ? promised[index].given : priced.discountDetail && by
    // A new line keeps its price, and not its taxes, its cost or what it takes out of the stock.
    const row = engagementLine(
      kept ? { ...kept, note: line.note || kept.note, total: priced.total } : { ...priced, id: ++last, given },
    )
    return withToOrder(state, place, row, line, `data.lines[${index}]`)
  })
  return { lines: written, total: basket.total }
}

/** What an order would come to, as the shop would write it down; nothing where that can't be told. */
export function orderTotal(state: State, place: Place & { id?: string }, lines: readonly object[], at: string) {
  const before = { stored: findEngagement(state, place.id), keepsPrices: true }
  return nullIfRefused(() => pricedLines(state, place, lines, before, at).total)
}
