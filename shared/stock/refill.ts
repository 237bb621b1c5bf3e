import { fail } from '../core/errors.ts'
import { runToEnd } from '../core/incremental-sum.ts'
import { assertEnum, findById, roundQuantity } from '../core/validate.ts'
import type { Item } from '../schemas/items.ts'
import { REPLENISH_METHODS } from '../schemas/stores.ts'
import type { State } from '../state/model.ts'
import { dayStarts, demandReader, movementReader } from './demand.ts'
import { incomingAt, pendingAt, transfersTo } from './incoming.ts'
import { pooledAt, stockOf } from './ledger.ts'
import { reorderRule } from './reorder-rules.ts'
import {
  assertDays,
  assertInstant,
  REPLENISH_DEFAULTS,
  requireStore,
  type SlotName,
  type StoreSlot,
  storeSlots,
} from './replenish.ts'

/** Refills of a shop from the store that supplies it, and what that store lacks. */

export interface RefillLine extends SlotName {
  need: number
  quantity: number
  stock: number
  incoming: number
  sourceStock: number
  sold?: number
}

interface MissingLine extends SlotName {
  quantity: number
  supplierId: string | null
}

interface RefillOptions {
  storeId: string
  sourceId?: string | null
  method?: string | null
  days?: number
  at: string | number
}

/** Rounds up to whole pieces, or to the next gram for goods sold by weight. Floating-point noise adds no unit. */
export function wholeUp(item: Pick<Item, 'soldByWeight'>, need: number): number {
  if (item.soldByWeight) return roundQuantity(Math.ceil(need * 1000 - 1e-6) / 1000)
  return Math.ceil(need - 1e-9) || 0
}

/** Time of the last refill from this source, which covered the sales until then. */
function lastReplenish(state: State, storeId: string, sourceId: string): string | null {
  let last: string | null = null
  for (const transfer of transfersTo(state, storeId)) {
    const isRefill =
      transfer.origin === 'replenish' && transfer.sourceStoreId === sourceId && transfer.status !== 'cancelled'
    if (isRefill && (last === null || transfer.createdAt > last)) last = transfer.createdAt
  }
  return last
}

/**
 * Returns a lookup of the source's stock for a slot. Call `take` with the quantity of each line: two colours may share
 * one stock there.
 */
function sourceReader(sourceId: string) {
  const takenQuantities = new Map<string, number>()
  return ({ item, variantId }: StoreSlot) => {
    const pooled = pooledAt(item, sourceId)
    const key = `${item.id}:${pooled ? '' : variantId}`
    const sourceStock = pooled || variantId ? stockOf(item, sourceId, pooled ? null : variantId) : 0
    return {
      stock: Math.max(0, roundQuantity(sourceStock - (takenQuantities.get(key) ?? 0))),
      take: (quantity: number) => takenQuantities.set(key, (takenQuantities.get(key) ?? 0) + quantity),
    }
  }
}

function parseOptions(state: State, options: RefillOptions) {
  const store = requireStore(state, options.storeId)
  const sourceId = options.sourceId ?? store.replenishFrom
  if (!sourceId) return fail('REPLENISH_NO_SOURCE', 'This store has no replenishment source')
  if (findById(state.stores, sourceId)?.active === false) fail('UNKNOWN_STORE', `unknown store "${sourceId}"`)
  const source = requireStore(state, sourceId)
  if (source.id === store.id) fail('REPLENISH_SAME_STORE', 'A store does not replenish from itself')
  const methodName = options.method ?? store.replenishMethod ?? REPLENISH_DEFAULTS.method
  return { store, source, method: assertEnum(methodName, REPLENISH_METHODS, 'method'), at: assertInstant(options.at) }
}

/** Yields after each row that it reads. */
export function* replenishSteps(state: State, options: RefillOptions) {
  const { store, source, method, at } = parseOptions(state, options)
  const lastRefill = method === 'sales' ? lastReplenish(state, store.id, source.id) : null
  const { days: defaultDays, minDays, maxDays } = REPLENISH_DEFAULTS
  const windowStart = () => {
    const days = assertDays(options.days ?? defaultDays, 'days', minDays, maxDays)
    return new Date(dayStarts(state, store, days, at)[0] ?? at).toISOString()
  }
  const start = lastRefill ?? windowStart()
  const incomingQuantity = incomingAt(state, store.id)
  const pendingQuantity = pendingAt(state, store.id, method === 'sales' ? start : null)
  const demandBetween = demandReader(state, store)
  const startInstant = Date.parse(start)
  const movementsIn = movementReader(state, store.id, startInstant)
  const readSource = sourceReader(source.id)

  /** The quantity that a slot needs. With the method `max`, null if it has no maximum or is still above its minimum. */
  function* calculateNeed(
    { item, variantId, stock }: StoreSlot,
    incoming: number,
  ): Generator<void, { need: number; sold?: number } | null> {
    const pending = pendingQuantity(item.id, variantId)
    if (method === 'sales') {
      const sold = yield* demandBetween(yield* movementsIn(item.id, variantId), startInstant, at + 1)
      return { need: sold - pending, sold }
    }
    const { min, max } = reorderRule(item, store.id, variantId) ?? {}
    if (max === undefined || (min !== undefined && roundQuantity(stock + incoming) > min)) return null
    return { need: max - stock - incoming - pending }
  }

  const lines: RefillLine[] = []
  const toOrder: MissingLine[] = []
  for (const slot of storeSlots(state, store.id)) {
    yield
    const { item, variantId, stock, names } = slot
    const incoming = incomingQuantity(item.id, variantId)
    const slotNeed = yield* calculateNeed(slot, incoming)
    const need = slotNeed ? wholeUp(item, slotNeed.need) : 0
    if (!slotNeed || need <= 0) continue
    const { stock: sourceStock, take } = readSource(slot)
    const quantity = Math.min(need, item.soldByWeight ? sourceStock : Math.floor(sourceStock))
    take(quantity)
    if (quantity > 0) {
      const { sold } = slotNeed
      lines.push({ ...names, need, quantity, stock, incoming, sourceStock, ...(sold !== undefined && { sold }) })
    }
    const missing = roundQuantity(need - quantity)
    if (missing > 0) toOrder.push({ ...names, quantity: missing, supplierId: item.supplierId ?? null })
  }
  return {
    storeId: store.id,
    sourceId: source.id,
    method,
    since: start,
    basis: method === 'max' ? 'max' : `sales since ${start}`,
    at: new Date(at).toISOString(),
    lines,
    toOrder,
  }
}

export const replenishProposal = (...refill: Parameters<typeof replenishSteps>) => runToEnd(replenishSteps(...refill))

export type RefillProposal = ReturnType<typeof replenishProposal>
