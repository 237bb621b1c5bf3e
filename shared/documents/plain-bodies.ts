/*
 * Reshapes a kitchen order, a shift's figures or a catalogue item into one layout of refs, status,
 * lines, totals, payments, collected and texts. The three builders read nothing but their argument
 * and change nothing. Blocks without data stay present as an empty list, an empty object or null,
 * so code that reads a body finds the same keys in each.
 */
import { optionLabels } from '../catalogue/modifiers.ts'
import type { PlainObject } from '../core/validate.ts'
import type { Item, Variant } from '../schemas/items.ts'
import type { KitchenOrder } from '../tickets/rows.ts'

/** Bodies of documents without a sale: preparation slips, shift reports and item labels. */

export function kitchenBody(order: KitchenOrder) {
  const { id: orderId, ticketId = null, ticketName = '', stationId, storeId = null } = order
  // These defaults replace only undefined. An order without a revision gets 1, but a stored null
  // would stay null.
  const { revision = 1, previousOrderId = null, createdAt: at = null } = order
  const { metadataOnly = false, diningOption = null, status = null } = order
  return {
    refs: { orderId, ticketId, ticketName, stationId, storeId, revision, previousOrderId, at },
    status: { metadataOnly, diningOption, status },
    lines: (order.lines ?? []).map((line) => ({
      itemId: line.itemId,
      quantity: line.quantity,
      name: line.name,
      variantName: line.variantName ?? null,
      options: optionLabels(line.modifiers ?? []),
      note: line.note || '',
    })),
    totals: [],
    payments: [],
    collected: null,
    texts: { note: order.note || '' },
  }
}

/** The figures of a shift report, in printing order. */
export const Z_FIGURES = [
  'startingCash',
  'salesTotal',
  'refunds',
  'netSales',
  'discounts',
  'tax',
  'serviceCharge',
  'surcharges',
  'rounding',
  'voids',
  'cashPayments',
  'cashIn',
  'cashOut',
  'expectedCash',
  'actualCash',
  'difference',
] as const

export interface ShiftFigures extends PlainObject {
  shiftId?: string
  storeId?: string
  staffId?: string
  deviceId?: string
  openedAt?: string
  closedAt?: string
  closed?: boolean
  note?: string
  differenceReason?: string
  payments?: ReadonlyArray<{ methodId: string; name?: string; net?: number; amount?: number }>
}

/**
 * An explicit `closed` wins, even if false; without it, a closing time means that the shift is
 * closed. A payment shows `net` before `amount`, and a net of 0 counts: net 0 with amount 50 gives
 * 0.
 */
export function zreportBody(report: ShiftFigures) {
  const { shiftId = null, storeId = null, staffId = null, deviceId = null, openedAt = null, closedAt = null } = report
  return {
    refs: { shiftId, storeId, staffId, deviceId, openedAt, closedAt, at: closedAt ?? openedAt },
    status: { closed: report.closed ?? Boolean(closedAt) },
    lines: [],
    totals: Z_FIGURES.flatMap((key) => {
      // The figures aren't declared in ShiftFigures, so each is checked here. A missing, NaN or
      // infinite one loses its row, while 0 keeps it.
      const amount = report[key]
      return typeof amount === 'number' && Number.isFinite(amount) ? [{ key, amount }] : []
    }),
    payments: (report.payments ?? []).map(({ methodId, name, net, amount }) => ({
      methodId,
      name: name || methodId,
      amount: net ?? amount ?? 0,
    })),
    collected: null,
    texts: { note: report.note || '', differenceReason: report.differenceReason || '' },
  }
}

export function labelBody({ item, variant }: { item: Item; variant?: Variant | null }) {
  // An empty `sku` or `barcode` on the variant falls back to the item's own, then to an empty
  // text.
  const variantOrItem = variant ?? item
  return {
    refs: { itemId: item.id, variantId: variant?.id ?? null },
    status: {},
    lines: [
      {
        itemId: item.id,
        quantity: 1,
        name: item.name,
        variantName: variant?.name ?? null,
        sku: variantOrItem.sku || item.sku || '',
        barcode: variantOrItem.barcode || item.barcode || '',
        amount: variantOrItem.price ?? 0,
      },
    ],
    totals: [],
    payments: [],
    collected: null,
    texts: {},
  }
}
