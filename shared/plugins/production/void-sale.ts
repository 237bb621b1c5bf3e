import { inListOrder, rowsNaming, rowsWith } from '../../core/row-index.ts'
import { findById, roundQuantity } from '../../core/validate.ts'
import type { RefundRow } from '../../receipts/rows.ts'
import type { HookContext } from '../../schemas/hooks.ts'
import { stationList } from '../../schemas/stations.ts'
import type { Command } from '../../state/command.ts'
import type { State } from '../../state/model.ts'
import { soldWith } from '../../state/where-dishes-went.ts'
import type { KitchenOrder, SlipLine } from '../../tickets/rows.ts'
import { ticketSlips } from '../../tickets/station-picture.ts'
import { addSlips } from './send.ts'
import { stationSlip } from './slip.ts'

/** A voided sale stops its dishes: the stations hear what of it they needn't make any more, on paper too. */

type Quantities = Map<string, number>

const add = (sums: Quantities, key: string, quantity: number): Quantities =>
  sums.set(key, roundQuantity((sums.get(key) ?? 0) + quantity))

/** What a slip asked for a sale: all of it at the counter, and at a table what its guests paid with that sale. */
function soldOn(slip: KitchenOrder, saleId: string): Array<Pick<SlipLine, 'key' | 'quantity'>> {
  return slip.saleId === saleId ? slip.lines : (slip.left ?? []).filter((row) => row.saleId === saleId)
}

/** What is ready stays on the pass. */
function underWay(slips: readonly KitchenOrder[]): Quantities {
  const dishes: Quantities = new Map()
  for (const { status, lines } of slips) {
    const isOpen = status === 'new' || status === 'preparing'
    for (const { key, quantity } of lines) if (isOpen || quantity < 0) add(dishes, key, quantity)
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
  const theirs = inListOrder(state.kitchenOrders ?? [], slips).filter(
    (slip) => slip.kind !== 'expo' && soldOn(slip, saleId).length,
  )
  const cancels = [...new Set(theirs.map(({ stationId }) => stationId))].flatMap((stationId) => {
    const own = theirs.filter((slip) => slip.stationId === stationId)
    const sold: Quantities = new Map()
    for (const slip of own) for (const { key, quantity } of soldOn(slip, saleId)) add(sold, key, quantity)
    const tickets = new Set(own.flatMap(({ ticketId }) => ticketId ?? []))
    const ofTable = [...tickets].flatMap((id) => ticketSlips(state, id)).filter((slip) => slip.stationId === stationId)
    const slips = [...new Set([...own, ...ofTable])]
    const open = underWay(slips)
    const lines = [...sold].flatMap(([key, quantity]) => {
      const line = slips.flatMap((slip) => [...slip.lines, ...slip.snapshot]).find((row) => row.key === key)
      const cancelled = Math.min(quantity, open.get(key) ?? 0)
      return line && cancelled > 0 ? { ...line, quantity: -cancelled } : []
    })
    const last = own.at(-1)
    if (!lines.length || !last) return []
    const { ticketName, storeId, diningOption, allergy = null } = last
    const content = { ticketId: null, ticketName, storeId, note: '', diningOption, allergy, lines, snapshot: [] }
    const station = findById(stationList(state), stationId) ?? { id: stationId, name: last.stationName ?? stationId }
    const why = { reasonId: refund.reasonId ?? null, reason: refund.reason }
    const slip = { ...content, kind: 'cancel' as const }
    return stationSlip(state, context.command as Command, station, slip, { saleId, source: 'sale', ...why })
  })
  if (cancels.length) addSlips(state, cancels)
}
