/*
 * Turns a saved shipment into the stock movements that its new status calls for, and returns the
 * record to store. The stored record tells whether the goods have left the origin; together with
 * the new status this decides if they leave, arrive or come back. Once they are sent, lines and
 * shops are frozen, so what arrives is what was taken out. Costs are read at the origin when
 * sending and kept on the record for the later arrival.
 */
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
import { withTrackedStock } from './tracked-stock.ts'

/** Shipments between two shops: goods leave one when they are sent, and enter the other when they are received. */

const lineSnapshot = ({ itemId, variantId, quantity, cost, note }: DocumentLine) =>
  JSON.stringify([itemId, variantId || null, quantity, cost ?? null, note || ''])

function assertUnchanged(stored: Shipment, origin: string, toStoreId: unknown, lines: readonly DocumentLine[]): void {
  // Lines are compared by position, so a new order counts as a change, as does another cost or
  // note.
  const isSame =
    stored.fromStoreId === origin &&
    stored.toStoreId === toStoreId &&
    stored.lines.length === lines.length &&
    stored.lines.every((line, index) => lineSnapshot(line) === lineSnapshot(lines[index] as DocumentLine))
  if (!isSame) fail('SHIPMENT_FROZEN', 'Shipment quantities and stores cannot change after sending')
}

/** Average cost of each line at its origin, at which the receiving shop values it. */
export function originCosts(
  state: State,
  origin: string,
  lines: ReadonlyArray<Pick<CheckedLine, 'item' | 'variantId'>>,
): Record<string, number> | undefined {
  const costs = lines.flatMap(({ item, variantId }): Array<[string, number]> => {
    // Where the shop keeps one quantity for all variants, the cost is looked up without a variant,
    // but the key keeps the line's own, by which the arrival finds it.
    const cost = recordedCost(state, item.id, origin, pooledAt(item, origin) ? null : variantId)
    return cost === null ? [] : [[lineKey({ itemId: item.id, variantId }), cost]]
  })
  return costs.length ? Object.fromEntries(costs) : undefined
}

/**
 * The variant whose stock the goods enter. If their item got variants only after they were sent, that is the first one,
 * until somebody counts.
 */
export function arrivalVariant(
  { item, variantId }: Pick<CheckedLine, 'item' | 'variantId'>,
  storeId: string,
): string | null {
  if (variantId || pooledAt(item, storeId)) return variantId
  return item.variants?.find(isActive)?.id ?? null
}

/** Returns the record of a shipment to store, and moves the goods that were sent, received or brought back. */
export function shipmentCommand(state: State, command: Command, draft: DocumentDraft<Shipment>): Shipment {
  const { id, stored, merged, status } = draft
  const origin = draft.storeId
  if (merged.fromStoreId != null && merged.fromStoreId !== origin) {
    fail('SHIPMENT_STORE_MISMATCH', 'Shipment storeId and fromStoreId must name the same origin')
  }
  const lines = draft.lines.map(({ data, item, quantity }): DocumentLine => ({ ...data, itemId: item.id, quantity }))
  const toStoreId = (merged.toStoreId ?? null) as string | null
  const wasSent = stored?.shipped === true
  const isReceiving = status === 'received' || status === 'applied'
  const isCancelling = status === 'cancelled'
  if (stored && wasSent) {
    assertUnchanged(stored, origin, toStoreId, lines)
    if (!isReceiving && !isCancelling)
      fail('SHIPMENT_ALREADY_SENT', 'A sent shipment can only be received or cancelled')
  }
  // A shipment that was never sent may be received at once: with a quantity of 3, the origin gets
  // -3 and the other shop +3 in one command.
  const isSending = !wasSent && (isReceiving || status === 'sent')
  // A draft may still lack its destination; it is needed once goods move.
  if ((isSending || wasSent) && (!toStoreId || toStoreId === origin)) {
    fail('INVALID_TRANSFER', 'Shipment needs two different stores')
  }

  // Must come before `apply`, which changes the stock at the origin. A shipment already sent uses
  // the costs stored then, whatever the origin's average is now.
  const shippedCosts = isSending ? originCosts(state, origin, draft.lines) : stored?.shippedCosts
  const changes = draft.lines.flatMap((line): StockChange[] => {
    const { item, variantId, quantity } = line
    const goods = { itemId: item.id, variantId, reason: movementReason(draft, 'shipment') }
    const unitCost = shippedCosts?.[lineKey({ itemId: item.id, variantId })] ?? 0
    const move = (storeId: string, delta: number, type: string): StockChange => ({ ...goods, storeId, delta, type })
    // The variant is adapted only for goods sent earlier, as their item may have changed on the
    // way. Without a cost above 0 the change carries no `unitCost`, rather than one of zero.
    const arrive = (storeId: string, type: string): StockChange => ({
      ...move(storeId, quantity, type),
      variantId: wasSent ? arrivalVariant(line, storeId) : variantId,
      ...(unitCost > 0 && { unitCost, valued: true }),
    })
    // Cancelling moves goods only if they had left: for 3 units the origin then gets +3. A
    // cancelled draft moves nothing.
    return [
      ...(isSending ? [move(origin, -quantity, 'transfer_shipped')] : []),
      ...(isReceiving && toStoreId ? [arrive(toStoreId, 'transfer_received')] : []),
      ...(wasSent && isCancelling ? [arrive(origin, 'transfer_cancelled')] : []),
    ]
  })
  const apply = () => {
    applyStockChanges(state, changes, command, { refId: id, refType: 'document' })
  }
  const itemIds = wasSent ? draft.lines.map((line) => line.item.id) : []
  withTrackedStock(state, itemIds, apply)

  // The computed fields follow `merged` so that they override the same fields in it. `shipped`
  // stays true when a sent shipment is cancelled, while `stockApplied` is true only on receipt.
  return {
    ...merged,
    id,
    type: 'transfer_shipment',
    status: status as Shipment['status'],
    storeId: origin,
    fromStoreId: origin,
    toStoreId,
    lines,
    shipped: wasSent || isSending,
    shippedAt: isSending ? command.at : (stored?.shippedAt ?? null),
    ...(shippedCosts && { shippedCosts }),
    stockApplied: isReceiving,
    appliedAt: isReceiving ? command.at : null,
    receivedAt: isReceiving ? command.at : null,
    cancelledAt: isCancelling ? command.at : null,
    ...authorship(command, stored),
  }
}
