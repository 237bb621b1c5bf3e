import { shiftExpected } from '../cash/expected.ts'
import { type CatalogSnapshot, pricingState } from '../catalogue/snapshot.ts'
import { unavailable } from '../core/errors.ts'
import { sum } from '../core/money.ts'
import { findById, isPlainObject, type PlainObject } from '../core/validate.ts'
import { computeBasket } from '../sale/basket.ts'
import { refundPreview } from '../sale/refunds.ts'
import type { BasketLine, DiscountDetail, PricedBasket } from '../sale/rows.ts'
import type { ApprovedNeed } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { isVersion } from '../tickets/ticket-guards.ts'
import { kitchenVoids } from '../tickets/voids.ts'
import { ceilingState, discountLimit, type RoleCaps, roleLimits } from './ceilings.ts'
import { commandPermissions } from './command-permissions.ts'
import type { RoleBase } from './permissions.ts'
import { roleBase, roleProfile } from './roles.ts'

/** What of a command passes the operator's ceilings, measured on the command itself and never on what it claims. */

export interface NeedsRequest {
  role: string
  type: string
  entity?: unknown
  data: unknown
  caps?: readonly RoleCaps[] | null
  /** The catalogue that a sale's basket is priced with: the sale itself is judged on nothing else. */
  catalog?: CatalogSnapshot | null
  /** When the command was made: its prices are those of that moment. */
  at: string
}

/** A measure that cannot be taken asks nothing: the engine then refuses the command on its own terms. */
function measured<T>(measure: () => T): T | null {
  try {
    return measure()
  } catch {
    return null
  }
}

const percentOf = (amount: number, base: number) => Math.round((amount / base) * 10_000) / 100
const isManual = (detail: DiscountDetail | null): detail is DiscountDetail => Boolean(detail?.amount) && !detail?.redeem

function largestDiscount(basket: PricedBasket, pointsValue: number): number {
  const shares = basket.lines
    .filter((line) => isManual(line.discountDetail) && !line.discountDetail.comp && line.subtotal > 0)
    .map((line) => percentOf(line.discountDetail?.amount ?? 0, line.subtotal))
  const ticket = basket.ticketDiscountDetail
  const net = sum(basket.lines, (line) => line.subtotal - line.discount)
  if (isManual(ticket) && !ticket.comp && net > 0) {
    shares.push(percentOf(Math.max(0, ticket.amount - basket.redeemedPoints * pointsValue), net))
  }
  return Math.max(0, ...shares)
}

function discountNeeds(state: State, request: NeedsRequest, data: PlainObject, base: RoleBase): ApprovedNeed[] {
  const lines = Array.isArray(data.lines) ? data.lines.filter(isPlainObject) : []
  if (!data.discount && !lines.some((line) => line.discount)) return []
  const basket = measured(() => computeBasket(state, data, { value: true, at: request.at }))
  if (!basket) return []

  const details = [...basket.lines.map((line) => line.discountDetail), basket.ticketDiscountDetail].filter(isManual)
  const needs: ApprovedNeed[] = []
  const comp = sum(details, (detail) => (detail.comp ? detail.amount : 0))
  if (comp) needs.push({ action: 'comp', amount: comp })
  const limit = discountLimit(state, request.role, basket.storeId)
  const percent = largestDiscount(basket, state.settings.pointsValue ?? 0)
  if (limit !== null && percent > limit) needs.push({ action: 'discount', percent, limit })
  if (base === 'cashier' || base === 'waiter') {
    const restricted = details.filter((detail) => findById(state.discounts, detail.id)?.restricted === true)
    const discountIds = [...new Set(restricted.map((detail) => detail.id))]
    if (discountIds.length) needs.push({ action: 'restricted', discountIds })
  }
  return needs
}

/** An older copy takes nothing off: what a colleague added since stays on the ticket. */
function voidNeeds(state: State, ticketId: unknown, { lines, expectedVersion }: PlainObject): ApprovedNeed[] {
  const ticket = findById(state.tickets, ticketId)
  if (!ticket || !Array.isArray(lines) || !isVersion(ticket, expectedVersion)) return []
  const lost = measured(() => kitchenVoids(state, ticket, lines as BasketLine[]))
  return lost?.length ? [{ action: 'void', amount: sum(lost, (line) => line.amount) }] : []
}

const finite = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : 0)

function countedCash(data: PlainObject): number | null {
  if (data.actualCash !== undefined && data.actualCash !== null) {
    return typeof data.actualCash === 'number' && Number.isFinite(data.actualCash) ? data.actualCash : null
  }
  if (!Array.isArray(data.denominations)) return null
  return sum(data.denominations.filter(isPlainObject), (row) => finite(row.value) * finite(row.count))
}

function closeNeeds(state: State, data: PlainObject): ApprovedNeed[] {
  const shift = findById(state.shifts, data.id)
  const counted = countedCash(data)
  if (shift?.status !== 'open' || counted === null) return []
  const limit = findById(state.stores, shift.storeId)?.maxCashDifference ?? 0
  const expected = limit > 0 ? measured(() => shiftExpected(state, shift)) : null
  if (expected === null || Math.abs(counted - expected) <= limit) return []
  return [{ action: 'cash.difference', amount: counted - expected, limit }]
}

function refundNeeds(state: State, role: string, base: RoleBase, amountBack: () => number): ApprovedNeed[] {
  const limit = roleLimits(state, role).refundAmount
  if (limit === undefined) return base === 'cashier' ? [{ action: 'refund' }] : []
  const amount = measured(amountBack)
  if (base === 'cashier') return [{ action: 'refund', ...(amount !== null && { amount }) }]
  return amount !== null && amount > limit ? [{ action: 'refund', amount, limit }] : []
}

/** What the deposits of an order still hold. Orders cannot be taken yet, and the engine refuses to cancel one. */
function engagementHeld(_state: State, _id: unknown): number {
  return unavailable('engagementHeld')
}

function ceilingNeeds(state: State, request: NeedsRequest, data: PlainObject, base: RoleBase): ApprovedNeed[] {
  switch (request.type) {
    case 'sale.complete': {
      const priced = pricingState(state, request.catalog)
      return [...discountNeeds(priced, request, data, base), ...voidNeeds(priced, data.ticketId, data)]
    }
    case 'ticket.save':
      return voidNeeds(state, data.id, data)
    case 'ticket.delete': {
      const lines = findById(state.tickets, data.id)?.lines.length
      return lines ? [{ action: 'ticket.delete', lines }] : []
    }
    case 'shift.close':
      return closeNeeds(state, data)
    case 'sale.refund':
      return refundNeeds(state, request.role, base, () => refundPreview(state, data).total)
    case 'sale.setCustomer':
      return base === 'cashier' ? [{ action: 'customer' }] : []
    case 'engagement.cancel':
      return data.outcome === 'keep' ? [] : refundNeeds(state, request.role, base, () => engagementHeld(state, data.id))
    default:
      return []
  }
}

function permissionNeeds(state: State, { role, type, entity }: NeedsRequest, data: PlainObject): ApprovedNeed[] {
  const underPin = roleProfile(state, role)?.approvals
  const permissions = commandPermissions(type, entity, data, state).filter((id) => underPin?.has(id))
  return permissions.length ? [{ action: 'permission', permissions }] : []
}

export function approvalNeeds(state: State, request: NeedsRequest): ApprovedNeed[] {
  const { data } = request
  if (!roleBase(state, request.role) || !isPlainObject(data)) return []
  const measuredOn = ceilingState(state, request.caps)
  const base = roleBase(measuredOn, request.role)
  const ceilings = base ? ceilingNeeds(measuredOn, request, data, base) : []
  return [...ceilings, ...permissionNeeds(state, request, data)]
}
