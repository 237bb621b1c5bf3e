import { fail } from '../core/errors.ts'
import { assertEnum, findById, roundQuantity } from '../core/validate.ts'
import type { Item } from '../schemas/items.ts'
import { REPLENISH_METHODS } from '../schemas/stores.ts'
import type { State } from '../state/model.ts'
import { dayStarts, demandReader, movementReader } from './demand.ts'
import { incomingAt, pendingAt, transfersTo } from './incoming.ts'
import { pooledAt, stockOf } from './ledger.ts'
import { reorderRule } from './reorder-rules.ts'
import {
  instantOf,
  knownStore,
  REPLENISH_DEFAULTS,
  type SlotName,
  type StoreSlot,
  storeSlots,
  wholeDays,
} from './replenish.ts'

/** What a shop takes from the store that supplies it, and what that store can't give. */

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

/** Nobody packs part of a piece; what is weighed goes up to the next gram. The least noise of a sum adds no unit. */
export function wholeUp(item: Pick<Item, 'soldByWeight'>, need: number): number {
  if (item.soldByWeight) return roundQuantity(Math.ceil(need * 1000 - 1e-6) / 1000)
  return Math.ceil(need - 1e-9) || 0
}

/** When the shop last took goods from this source, which already covered what had been sold by then. */
function lastReplenish(state: State, storeId: string, sourceId: string): string | null {
  let last: string | null = null
  for (const transfer of transfersTo(state, storeId)) {
    const counts =
      transfer.origin === 'replenish' && transfer.sourceStoreId === sourceId && transfer.status !== 'cancelled'
    if (counts && (last === null || transfer.createdAt > last)) last = transfer.createdAt
  }
  return last
}

/** What the source still has for a slot once the lines above have taken theirs: two colours may share one pile. */
function sourceReader(sourceId: string) {
  const taken = new Map<string, number>()
  return ({ item, variantId }: StoreSlot) => {
    const pooled = pooledAt(item, sourceId)
    const key = `${item.id}:${pooled ? '' : variantId}`
    const there = pooled || variantId ? stockOf(item, sourceId, pooled ? null : variantId) : 0
    return {
      stock: Math.max(0, roundQuantity(there - (taken.get(key) ?? 0))),
      take: (quantity: number) => taken.set(key, (taken.get(key) ?? 0) + quantity),
    }
  }
}

function checked(state: State, options: RefillOptions) {
  const store = knownStore(state, options.storeId)
  const sourceId = options.sourceId ?? store.replenishFrom
  if (!sourceId) return fail('REPLENISH_NO_SOURCE', 'This store has no replenishment source')
  if (findById(state.stores, sourceId)?.active === false) fail('UNKNOWN_STORE', `unknown store "${sourceId}"`)
  const source = knownStore(state, sourceId)
  if (source.id === store.id) fail('REPLENISH_SAME_STORE', 'A store does not replenish from itself')
  const wanted = options.method ?? store.replenishMethod ?? REPLENISH_DEFAULTS.method
  return { store, source, method: assertEnum(wanted, REPLENISH_METHODS, 'method'), at: instantOf(options.at) }
}

export function replenishProposal(state: State, options: RefillOptions) {
  const { store, source, method, at } = checked(state, options)
  const last = method === 'sales' ? lastReplenish(state, store.id, source.id) : null
  const { days: usual, minDays, maxDays } = REPLENISH_DEFAULTS
  const windowStart = () => {
    const days = wholeDays(options.days ?? usual, 'days', minDays, maxDays)
    return new Date(dayStarts(state, store, days, at)[0] ?? at).toISOString()
  }
  const since = last ?? windowStart()
  const incomingOf = incomingAt(state, store.id)
  const pendingOf = pendingAt(state, store.id, method === 'sales' ? since : null)
  const soldBetween = demandReader(state, store)
  const first = Date.parse(since)
  const movementsIn = movementReader(state, store.id, first)
  const atSource = sourceReader(source.id)

  /** What a slot lacks; null for one that is left alone. */
  const needOf = ({ item, variantId, stock }: StoreSlot, incoming: number): { need: number; sold?: number } | null => {
    const pending = pendingOf(item.id, variantId)
    if (method === 'sales') {
      const sold = soldBetween(movementsIn(item.id, variantId), first, at + 1)
      return { need: sold - pending, sold }
    }
    const { min, max } = reorderRule(item, store.id, variantId) ?? {}
    if (max === undefined || (min !== undefined && roundQuantity(stock + incoming) > min)) return null
    return { need: max - stock - incoming - pending }
  }

  const lines: RefillLine[] = []
  const toOrder: MissingLine[] = []
  for (const slot of storeSlots(state, store.id)) {
    const { item, variantId, stock, names } = slot
    const incoming = incomingOf(item.id, variantId)
    const wanted = needOf(slot, incoming)
    const need = wanted ? wholeUp(item, wanted.need) : 0
    if (!wanted || need <= 0) continue
    const { stock: sourceStock, take } = atSource(slot)
    const quantity = Math.min(need, item.soldByWeight ? sourceStock : Math.floor(sourceStock))
    take(quantity)
    if (quantity > 0) {
      const { sold } = wanted
      lines.push({ ...names, need, quantity, stock, incoming, sourceStock, ...(sold !== undefined && { sold }) })
    }
    const missing = roundQuantity(need - quantity)
    if (missing > 0) toOrder.push({ ...names, quantity: missing, supplierId: item.supplierId ?? null })
  }
  return {
    storeId: store.id,
    sourceId: source.id,
    method,
    since,
    basis: method === 'max' ? 'max' : `sales since ${since}`,
    at: new Date(at).toISOString(),
    lines,
    toOrder,
  }
}

export type RefillProposal = ReturnType<typeof replenishProposal>
