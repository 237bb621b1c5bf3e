/*
 * Builds the body of a receipt or bill from its source: refs, status, lines, totals, payments,
 * collected amounts and texts. Amounts are copied or added up from stored ones, and the state
 * serves only for the tax rows, so it may be null. Optional blocks are spread in conditionally:
 * their keys are absent, not null, when they don't apply.
 */
import { partCount } from '../catalogue/menu-parts.ts'
import { optionLabels } from '../catalogue/modifiers.ts'
import { lineSubtotal } from '../receipts/charges.ts'
import type { FrozenPromotion, MenuPart } from '../sale/rows.ts'
import type { Settings } from '../schemas/settings.ts'
import type { State } from '../state/model.ts'
import { proofMark } from './marks.ts'
import { type ReceiptLine, type ReceiptSource, receiptNumber, receiptTime } from './source.ts'
import { type PrintedTaxRow, receiptTaxRows } from './tax-rows.ts'

/** The body of a receipt or bill, with the stored amounts: nothing is priced again. */

/** A dish of a set menu, with its count per menu if that isn't 1. */
export function menuPartLabel(part: MenuPart, line: Pick<ReceiptLine, 'quantity'>): string {
  // Each piece brings its own spaces, hence the join without a separator. Two of a part with a
  // variant and two options read "2× Rice Large (no salt; extra egg)".
  const count = partCount(part, line)
  const options = optionLabels(part.modifiers ?? [])
  return [
    count === 1 ? '' : `${count}× `,
    part.name || part.itemId,
    part.variantName ? ` ${part.variantName}` : '',
    options.length ? ` (${options.join('; ')})` : '',
  ].join('')
}

/** Null if the line is a single piece: its amount says the same. */
export const shownUnitPrice = ({ quantity, unitPrice }: ReceiptLine): number | null =>
  quantity !== 1 && unitPrice ? unitPrice : null

/**
 * The dishes of a set menu appear twice: as labels at the start of `options`, before the line's
 * own modifiers, and as structured `parts`. A line without dishes has no `parts` key. Promotions
 * are copied field by field to leave out their id.
 */
function bodyLine(line: ReceiptLine) {
  const parts = line.menu?.parts ?? []
  const comp = line.discountDetail?.comp
    ? { reasonId: line.discountDetail.reasonId ?? null, name: line.discountDetail.name ?? '' }
    : null
  return {
    lineId: line.id,
    itemId: line.itemId,
    quantity: line.quantity,
    name: line.name || line.itemId || '',
    variantName: line.variantName ?? null,
    options: [...parts.map((part) => menuPartLabel(part, line)), ...optionLabels(line.modifiers ?? [])],
    note: line.note || '',
    ...(parts.length && {
      parts: parts.map((part) => ({
        stepId: part.stepId,
        itemId: part.itemId,
        name: part.name || part.itemId,
        variantName: part.variantName ?? null,
        quantity: partCount(part, line),
        supplement: part.supplement || 0,
        label: menuPartLabel(part, line),
      })),
    }),
    promotions: (line.promotions ?? []).map(
      ({ name, type, value, amount }): Omit<FrozenPromotion, 'id'> => ({ name, type, value, amount }),
    ),
    comp,
    amount: lineSubtotal(line),
    each: shownUnitPrice(line),
  }
}

/** A row below the lines. The renderer chooses its text by `key`; charges have their own names. */
export interface TotalRow {
  key: string
  /**
   * Null on the `compTicket` row, which gives a name and a reason but no sum.
   */
  amount: number | null
  name?: string
  rate?: number | null
  label?: string
  included?: true
  reasonId?: string | null
}

/**
 * Tax without a `taxId` becomes a single nameless `taxes` row, and only if it isn't 0. Other
 * charges keep their row even at 0.
 */
function chargeRows(row: PrintedTaxRow): TotalRow[] {
  const { kind, taxId, amount, name, rate, label, included } = row
  if (kind === 'tax' && !taxId) return amount ? [{ key: 'taxes', amount }] : []
  return [{ key: kind, amount, name, rate, ...(label && { label }), ...(included && { included }) }]
}

/**
 * The order here is the order of the rows. A discount is stored as a positive number and shown as
 * a negative one: 5,000 becomes -5,000, and 0 gets no row.
 */
function totalRows(state: State | null, source: ReceiptSource): TotalRow[] {
  const { subtotal = 0, discount, total = 0, ticketDiscountDetail: detail } = source
  return [
    { key: 'subtotal', amount: subtotal },
    ...(discount ? [{ key: 'discounts', amount: -discount }] : []),
    ...(detail?.comp
      ? [{ key: 'compTicket', amount: null, reasonId: detail.reasonId ?? null, name: detail.name ?? '' }]
      : []),
    ...receiptTaxRows(state ?? { taxes: [] }, source).flatMap(chargeRows),
    { key: 'total', amount: total },
  ]
}

const paymentRows = (source: ReceiptSource) =>
  (source.payments ?? []).map((row) => {
    // `amount` is what this method took in all, `share` the part that paid for the sale: 100 with
    // a surcharge of 3 and a rounding of 2 gives 105 and 100. `tendered` is kept only if it
    // exceeds the share, so exactly 100 becomes 0.
    const { methodId, amount, surcharge = 0, surchargeRate = 0, rounding = 0, tendered = 0 } = row
    return {
      methodId,
      name: row.name || methodId,
      type: row.type ?? null,
      amount: amount + surcharge + rounding,
      share: amount,
      surcharge,
      surchargeRate,
      rounding,
      tendered: tendered > amount ? tendered : 0,
      reference: row.reference || '',
      proof: proofMark(row),
    }
  })

/**
 * The approval is added only to receipts, and only with a `staffId`. A correction without a count
 * is taken as one.
 */
function statusBlock(type: 'receipt' | 'bill', source: ReceiptSource) {
  const { corrected, approval } = source
  return {
    void: source.void === true,
    refund: source.type === 'REFUND',
    reasonId: source.reasonId ?? null,
    reason: source.reason || '',
    ...(corrected && {
      corrected: {
        at: corrected.at ?? null,
        actor: corrected.actor ?? null,
        reason: corrected.reason || '',
        count: corrected.count ?? 1,
      },
    }),
    ...(type === 'receipt' &&
      approval?.staffId && { approved: { staffId: approval.staffId, at: approval.at ?? null } }),
  }
}

/**
 * A bill takes the same path as a receipt, but its number is null and it names no approval.
 */
export function saleBody(
  type: 'receipt' | 'bill',
  source: ReceiptSource,
  settings: Partial<Settings>,
  state: State | null,
) {
  // Missing amounts count as 0, so the sum below can't become NaN through an absent field. With a
  // total of 100, a value of 20, a surcharge of 3 and a rounding of 2, 125 was collected. Negative
  // change or due amounts are raised to 0.
  const { total = 0, valueTotal = 0, surcharge = 0, rounding = 0, change = 0, due = 0 } = source
  return {
    refs: {
      saleId: source.id ?? null,
      number: type === 'receipt' ? receiptNumber(source) : null,
      kind: source.type ?? null,
      originalSaleId: source.originalSaleId ?? null,
      storeId: source.storeId ?? null,
      storeName: source.storeName || '',
      shiftId: source.shiftId ?? null,
      ticketId: source.ticketId ?? null,
      customerId: source.customerId ?? null,
      customerName: source.customerName ?? null,
      at: receiptTime(source),
    },
    status: statusBlock(type, source),
    lines: source.lines.map(bodyLine),
    totals: totalRows(state, source),
    payments: paymentRows(source),
    collected: {
      ...(valueTotal && { value: valueTotal }),
      surcharge,
      rounding,
      total: total + valueTotal + surcharge + rounding,
      change: Math.max(0, change),
      due: Math.max(0, due),
    },
    texts: {
      note: source.note || '',
      footer: settings.receiptFooter || '',
      reviewUrl: settings.reviewUrl || '',
      reviewTitle: settings.reviewTitle || '',
    },
  }
}

/**
 * Derived from the function, so a field added to or removed from its result changes this type too.
 */
export type SaleBody = ReturnType<typeof saleBody>
