import { fail } from '../core/errors.ts'
import { isActive } from '../core/validate.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { recordedCost } from './average-cost.ts'
import { authorship, type DocumentDraft, movementReason } from './document-draft.ts'
import { type CheckedLine, lineKey } from './document-lines.ts'
import type { DocumentLine, Shipment } from './document-rows.ts'
import { applyStockChanges, pooledAt } from './ledger.ts'
import type { StockChange } from './rows.ts'
import { countingItems } from './untracked.ts'

/** Goods between two shops: they leave one when they are sent, and arrive in the other when they are received. */

const asSent = ({ itemId, variantId, quantity, cost, note }: DocumentLine) =>
  JSON.stringify([itemId, variantId || null, quantity, cost ?? null, note || ''])

function assertFrozen(stored: Shipment, origin: string, toStoreId: unknown, lines: readonly DocumentLine[]): void {
  const same =
    stored.fromStoreId === origin &&
    stored.toStoreId === toStoreId &&
    stored.lines.length === lines.length &&
    stored.lines.every((line, index) => asSent(line) === asSent(lines[index] as DocumentLine))
  if (!same) fail('SHIPMENT_FROZEN', 'Shipment quantities and stores cannot change after sending')
}

/** What each line cost where it comes from, for the shop that gets it. */
export function costsAt(
  state: State,
  origin: string,
  lines: ReadonlyArray<Pick<CheckedLine, 'item' | 'variantId'>>,
): Record<string, number> | undefined {
  const costs = lines.flatMap(({ item, variantId }): Array<[string, number]> => {
    const cost = recordedCost(state, item.id, origin, pooledAt(item, origin) ? null : variantId)
    return cost === null ? [] : [[lineKey({ itemId: item.id, variantId }), cost]]
  })
  return costs.length ? Object.fromEntries(costs) : undefined
}

/** Goods that left before their item had sizes still arrive: in the first one, until somebody counts. */
export function arrivingAs(
  { item, variantId }: Pick<CheckedLine, 'item' | 'variantId'>,
  storeId: string,
): string | null {
  if (variantId || pooledAt(item, storeId)) return variantId
  return item.variants?.find(isActive)?.id ?? null
}

export function shipmentCommand(state: State, command: Command, draft: DocumentDraft<Shipment>): Shipment {
  const { id, stored, merged, status } = draft
  const origin = draft.storeId
  if (merged.fromStoreId != null && merged.fromStoreId !== origin) {
    fail('SHIPMENT_STORE_MISMATCH', 'Shipment storeId and fromStoreId must name the same origin')
  }
  const lines = draft.lines.map(({ data, item, quantity }): DocumentLine => ({ ...data, itemId: item.id, quantity }))
  const toStoreId = (merged.toStoreId ?? null) as string | null
  const sent = stored?.shipped === true
  const receives = status === 'received' || status === 'applied'
  const cancels = status === 'cancelled'
  if (stored && sent) {
    assertFrozen(stored, origin, toStoreId, lines)
    if (!receives && !cancels) fail('SHIPMENT_ALREADY_SENT', 'A sent shipment can only be received or cancelled')
  }
  const sends = !sent && (receives || status === 'sent')
  if ((sends || sent) && (!toStoreId || toStoreId === origin)) {
    fail('INVALID_TRANSFER', 'Shipment needs two different stores')
  }

  const shippedCosts = sends ? costsAt(state, origin, draft.lines) : stored?.shippedCosts
  const changes = draft.lines.flatMap((line): StockChange[] => {
    const { item, variantId, quantity } = line
    const goods = { itemId: item.id, variantId, reason: movementReason(draft, 'shipment') }
    const unitCost = shippedCosts?.[lineKey({ itemId: item.id, variantId })] ?? 0
    const move = (storeId: string, delta: number, type: string): StockChange => ({ ...goods, storeId, delta, type })
    const arrive = (storeId: string, type: string): StockChange => ({
      ...move(storeId, quantity, type),
      variantId: sent ? arrivingAs(line, storeId) : variantId,
    })
    return [
      ...(sends ? [move(origin, -quantity, 'transfer_shipped')] : []),
      ...(receives && toStoreId
        ? [{ ...arrive(toStoreId, 'transfer_received'), ...(unitCost > 0 && { unitCost, valued: true }) }]
        : []),
      ...(sent && cancels ? [arrive(origin, 'transfer_cancelled')] : []),
    ]
  })
  const apply = () => {
    applyStockChanges(state, changes, command, { refId: id, refType: 'document' })
  }
  const itemIds = sent ? draft.lines.map((line) => line.item.id) : []
  countingItems(state, itemIds, apply)

  return {
    ...merged,
    id,
    type: 'transfer_shipment',
    status: status as Shipment['status'],
    storeId: origin,
    fromStoreId: origin,
    toStoreId,
    lines,
    shipped: sent || sends,
    shippedAt: sends ? command.at : (stored?.shippedAt ?? null),
    ...(shippedCosts && { shippedCosts }),
    stockApplied: receives,
    appliedAt: receives ? command.at : null,
    receivedAt: receives ? command.at : null,
    cancelledAt: cancels ? command.at : null,
    ...authorship(command, stored),
  }
}
