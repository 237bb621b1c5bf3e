/*
 * Turns the void of a sale into cancel slips, at most one per station. `cancelVoidedSale` gathers
 * the slips tied to the sale, groups them by station, and compares what the sale took of each dish
 * with what is still unfinished there. The smaller quantity goes on the new slip as a negative
 * line, and `addSlips` receives the slips together at the end.
 */
import { inListOrder, rowsNaming, rowsWith } from '../../core/row-index.ts'
import { findById, roundQuantity } from '../../core/validate.ts'
import type { RefundRow } from '../../receipts/rows.ts'
import type { HookContext } from '../../schemas/hooks.ts'
import { stationList } from '../../schemas/stations.ts'
import type { Command } from '../../state/command.ts'
import { soldWith } from '../../state/dish-destinations.ts'
import type { State } from '../../state/model.ts'
import type { KitchenOrder, SlipLine } from '../../tickets/rows.ts'
import { ticketSlips } from '../../tickets/station-picture.ts'
import { addSlips } from './send.ts'
import { createStationSlip } from './slip.ts'

/** Cancels the dishes of a voided sale that aren't ready yet, by new slips, so that they are printed too. */

type Quantities = Map<string, number>

/**
 * Changes the given map and returns it. Rounding after each addition keeps fractional quantities
 * from drifting.
 */
const addQuantity = (sums: Quantities, key: string, quantity: number): Quantities =>
  sums.set(key, roundQuantity((sums.get(key) ?? 0) + quantity))

/**
 * Dishes of a slip that belong to a sale. For a sale at the counter these are all; for a table, those paid with that
 * sale.
 */
function soldLines(slip: KitchenOrder, saleId: string): Array<Pick<SlipLine, 'key' | 'quantity'>> {
  return slip.saleId === saleId ? slip.lines : (slip.left ?? []).filter((row) => row.saleId === saleId)
}

/** Ready dishes stay on the pass, and aren't cancelled. */
function unfinishedDishes(slips: readonly KitchenOrder[]): Quantities {
  const dishes: Quantities = new Map()
  for (const { status, lines } of slips) {
    const isOpen = status === 'new' || status === 'preparing'
    // Negative lines count whatever their slip's status, since a finished cancellation still
    // lowers what is left to cancel. A slip of 3 in preparation and a finished one of −1 give 2.
    for (const { key, quantity } of lines) if (isOpen || quantity < 0) addQuantity(dishes, key, quantity)
  }
  return dishes
}

export function cancelVoidedSale(refund: RefundRow, context: HookContext): void {
  if (!refund.void) return
  const state = context.state as State
  const saleId = refund.originalSaleId
  const slips = [
    ...rowsWith(state.kitchenOrders, 'saleId', saleId),
    ...rowsNaming(state.kitchenOrders, soldWith, saleId),
  ]
  // List order matters below, where the last slip of a station supplies the ticket name, dining
  // option and allergy.
  const saleSlips = inListOrder(state.kitchenOrders ?? [], slips).filter(
    (slip) => slip.kind !== 'expo' && soldLines(slip, saleId).length,
  )
  const cancelSlips = [...new Set(saleSlips.map(({ stationId }) => stationId))].flatMap((stationId) => {
    const stationSlips = saleSlips.filter((slip) => slip.stationId === stationId)
    const sold: Quantities = new Map()
    for (const slip of stationSlips)
      for (const { key, quantity } of soldLines(slip, saleId)) addQuantity(sold, key, quantity)
    // Other slips of the same tickets may have cancelled some of these dishes without naming this
    // sale, so they count towards the unfinished quantities too. The set keeps a slip found both
    // ways from counting twice.
    const tickets = new Set(stationSlips.flatMap(({ ticketId }) => ticketId ?? []))
    const tableSlips = [...tickets]
      .flatMap((id) => ticketSlips(state, id))
      .filter((slip) => slip.stationId === stationId)
    const slips = [...new Set([...stationSlips, ...tableSlips])]
    const unfinished = unfinishedDishes(slips)
    const lines = [...sold].flatMap(([key, quantity]) => {
      const line = slips.flatMap((slip) => [...slip.lines, ...slip.snapshot]).find((row) => row.key === key)
      // With 3 sold and 2 unfinished, 2 are cancelled. A zero or negative result, as when
      // everything is ready, adds no line.
      const cancelled = Math.min(quantity, unfinished.get(key) ?? 0)
      return line && cancelled > 0 ? { ...line, quantity: -cancelled } : []
    })
    const latest = stationSlips.at(-1)
    if (!lines.length || !latest) return []
    const { ticketName, storeId, diningOption, allergy = null } = latest
    const content = { ticketId: null, ticketName, storeId, note: '', diningOption, allergy, lines, snapshot: [] }
    // A station no longer in the list still gets its slip, under the name kept on its latest one,
    // or else its id.
    const station = findById(stationList(state), stationId) ?? { id: stationId, name: latest.stationName ?? stationId }
    const reasonFields = { reasonId: refund.reasonId ?? null, reason: refund.reason }
    const slip = { ...content, kind: 'cancel' as const }
    return createStationSlip(state, context.command as Command, station, slip, {
      saleId,
      source: 'sale',
      ...reasonFields,
    })
  })
  if (cancelSlips.length) addSlips(state, cancelSlips)
}
