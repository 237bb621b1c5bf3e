import { holdsShift, shiftExpected } from '../cash/expected.ts'
import { sum } from '../core/money.ts'
import { rowById } from '../core/row-index.ts'
import { findById, finiteOr0, objectsIn, type PlainObject } from '../core/validate.ts'
import { computeBasket } from '../sale/basket.ts'
import { billOf } from '../sale/held-parts.ts'
import type { DiscountDetail, PricedBasket, SalePayload } from '../sale/rows.ts'
import type { ApprovedNeed } from '../state/command.ts'
import type { ApprovalRule } from '../state/command-table.ts'
import type { State } from '../state/model.ts'
import { savedOver } from '../tickets/changes-since.ts'
import { dishLines, kitchenVoids, paidAndOpen } from '../tickets/lost-dishes.ts'
import { isVersion } from '../tickets/ticket-guards.ts'
import { discountLimit } from './ceilings.ts'

/** What a command's row says that a manager approves, measured on the command itself and never on what it claims. */

/** A measure that cannot be taken asks nothing: the engine then refuses the command on its own terms. */
export function measured<T>(measure: () => T): T | null {
  try {
    return measure()
  } catch {
    return null
  }
}

const percentOf = (amount: number, base: number) => Math.round((amount / base) * 10_000) / 100
const isManual = (detail: DiscountDetail | null): detail is DiscountDetail => Boolean(detail?.amount) && !detail?.redeem

/** What somebody chose to take off, with its part of what that cost. */
function discountsOf(basket: PricedBasket, pointsValue: number) {
  const net = sum(basket.lines, (line) => line.subtotal - line.discount)
  const places = [
    ...basket.lines.map((line) => [line.discountDetail, line.subtotal, 0] as const),
    [basket.ticketDiscountDetail, net, basket.redeemedPoints * pointsValue] as const,
  ]
  return places.flatMap(([detail, worth, points]) => {
    if (!isManual(detail) || detail.comp || worth <= 0) return []
    const amount = Math.max(0, detail.amount - points)
    return { amount, percent: percentOf(amount, worth) }
  })
}

function discountNeeds(state: State, { role, base, data, at }: Parameters<ApprovalRule>[1]): ApprovedNeed[] {
  const lines = objectsIn(data.lines)
  if (!data.discount && !lines.some((line) => line.discount)) return []
  const basket = measured(() => computeBasket(state, data, { value: true, at }))
  if (!basket) return []

  const details = [...basket.lines.map((line) => line.discountDetail), basket.ticketDiscountDetail].filter(isManual)
  const needs: ApprovedNeed[] = []
  const comp = sum(details, (detail) => (detail.comp ? detail.amount : 0))
  if (comp) needs.push({ action: 'comp', amount: comp })
  const limit = discountLimit(state, role, basket.storeId)
  const above = discountsOf(basket, state.settings.pointsValue ?? 0).filter(({ percent }) => percent > (limit ?? 100))
  if (limit !== null && above.length) {
    const percent = Math.max(...above.map((row) => row.percent))
    needs.push({ action: 'discount', percent, limit, amount: sum(above, ({ amount }) => amount) })
  }
  if (base === 'cashier' || base === 'waiter') {
    const restricted = details.filter((detail) => findById(state.discounts, detail.id)?.restricted === true)
    const discountIds = [...new Set(restricted.map((detail) => detail.id))]
    const amount = sum(restricted, (detail) => detail.amount)
    if (discountIds.length) needs.push({ action: 'restricted', discountIds, amount })
  }
  return needs
}

/** An older copy takes no dish off, since what a colleague added stays on the ticket: it may make one cheaper, and says why. */
function voidNeeds(state: State, ticketId: unknown, data: PlainObject): ApprovedNeed[] {
  const ticket = billOf(state, ticketId)
  if (!ticket || !Array.isArray(data.lines)) return []
  const sold = data as unknown as SalePayload
  const isNow = ticket.id === ticketId && isVersion(ticket, data.expectedVersion)
  const lost = measured(() => kitchenVoids(state, ticket, isNow ? sold.lines : paidAndOpen(state, ticket, sold)))
  if (!lost?.length) return []
  const isCheaper = lost.every((line) => !line.quantity)
  return [{ action: 'void', amount: sum(lost, (line) => line.amount), ...(isCheaper && { isCheaper }) }]
}

function countedCash(data: PlainObject): number | null {
  if (data.actualCash !== undefined && data.actualCash !== null) {
    return typeof data.actualCash === 'number' && Number.isFinite(data.actualCash) ? data.actualCash : null
  }
  if (!Array.isArray(data.denominations)) return null
  return sum(objectsIn(data.denominations), (row) => finiteOr0(row.value) * finiteOr0(row.count))
}

/** A drawer that was counted too far from what it should hold. */
export const differenceApproval: ApprovalRule = (state, { data }) => {
  const shift = findById(state.shifts, data.id)
  const counted = countedCash(data)
  if (shift?.status !== 'open' || counted === null) return []
  const limit = findById(state.stores, shift.storeId)?.maxCashDifference ?? 0
  const expected = limit > 0 ? measured(() => shiftExpected(state, shift)) : null
  if (expected === null) return []
  // The server, which knows the first sales of a long shift, may find one that this till can't.
  if (!holdsShift(state, shift)) return [{ action: 'cash.difference', limit }]
  if (Math.abs(counted - expected) <= limit) return []
  return [{ action: 'cash.difference', amount: counted - expected, limit }]
}

/** What is taken off an order is off its pickup too, which asks nothing any more. */
export const orderApproval: ApprovalRule = (state, { data, ...sending }) => {
  const { storeId, customerId } = data
  const lines = objectsIn(data.lines).map(({ id: _id, toOrder: _part, documentId: _paper, ...line }) => line)
  return discountNeeds(state, { ...sending, data: { storeId, customerId, lines } })
}

/** Discounts beyond the role's, comps, and dishes that the kitchen already had. */
export const saleApproval: ApprovalRule = (state, sending) => [
  ...discountNeeds(state, sending),
  ...voidNeeds(state, sending.data.ticketId, sending.data),
]

export const voidApproval: ApprovalRule = (state, { data }) => {
  if (data.changedFrom === undefined) return voidNeeds(state, data.id, data)
  const saved = measured(() => savedOver(state, findById(state.tickets, data.id), data))
  return saved ? voidNeeds(state, data.id, { lines: saved.lines }) : []
}

export const deletionApproval: ApprovalRule = (state, { data }) => {
  const ticket = findById(state.tickets, data.id)
  if (!ticket?.lines.length) return []
  const amount = sum(measured(() => dishLines(state, ticket)) ?? [], (line) => line.amount)
  return [{ action: 'ticket.delete', lines: ticket.lines.length, amount }]
}

/** Whoever changes the customer of a paid sale moves its points, and what is owed. */
export const customerApproval: ApprovalRule = (state, { base, data }) => {
  const amount = rowById(state.sales, data.saleId)?.total
  return base === 'cashier' ? [{ action: 'customer', ...(amount !== undefined && { amount }) }] : []
}
