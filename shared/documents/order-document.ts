/*
 * Builds a plain model of an open order, then writes it as text. `orderDocument` is the one step
 * that reads the state: it works out the deposits still held, the amount due and whether the
 * refund window has lapsed. The functions after it take only that model and the caller's words and
 * formats, so amounts and times stay raw until a row is written. `orderText` puts their results
 * together in printing order.
 */
import { optionLabels } from '../catalogue/modifiers.ts'
import { sum } from '../core/money.ts'
import { isPlainObject } from '../core/validate.ts'
import type { Engagement } from '../orders/rows.ts'
import type { Settings } from '../schemas/settings.ts'
import type { State } from '../state/model.ts'
import { engagementDeposits } from '../value/orders.ts'
import { orderNumber, shortDay } from './order-block.ts'
import { headerBlock, paramsBlock, RENDER_VERSION } from './presentation.ts'
import { type DocumentFormat, joinRows, lineRows, RULE } from './text.ts'

/** Documents for an open order: the voucher to pick it up with, and the receipt of a deposit. */

const HOUR_MS = 3_600_000
/** Deposits are printed without fee, change and proof. */
const DEPOSIT_DEFAULTS = { surcharge: 0, surchargeRate: 0, rounding: 0, tendered: 0, reference: '', proof: null }

export type OrderVariant = 'voucher' | 'deposit'

/** An order, a layaway or a special order. */
export type Order = Pick<Engagement, 'id' | 'kind' | 'dueAt' | 'lines'> & Partial<Engagement>

interface OrderOptions {
  /** Time of issue; by default that of the order. */
  at?: string
  variant?: OrderVariant
  /**
   * Replaces the state's settings as a whole; the two aren't merged, so a field left out here
   * isn't looked up there.
   */
  settings?: Partial<Settings>
  language?: string
}

/**
 * Null means that the order has no such terms, which counts as no late refund. Any outcome but
 * `keep` gives something back.
 */
const allowsRefundAfterWindow = ({
  afterWindow,
}: {
  afterWindow: Engagement['policy']['afterWindow'] | null
}): boolean => afterWindow !== null && afterWindow.outcome !== 'keep'

/**
 * The variant is only recorded in `status`; the amounts are worked out the same way for both. `at`
 * serves to judge the refund window, while `refs.at` keeps the time the order was created.
 */
export function orderDocument(state: State, order: Order, options: OrderOptions = {}) {
  if (!isPlainObject(order)) throw new Error('Document order needs its engagement')
  const { variant = 'voucher', settings = state.settings, at = order.createdAt ?? '' } = options
  // Money that was given back, for example after a mistyped amount, is due again.
  const deposits = engagementDeposits(state, order.id).filter(({ remaining }) => remaining > 0)
  const { id: engagementId, kind, storeId = null, customerId = null, customerName = null, total = 0, policy } = order
  const number = orderNumber(engagementId)
  // Adds up what is left of each deposit, not what was paid. With a total of 100,000 and deposits
  // of 30,000 and 20,000, of which 5,000 was given back, 45,000 is received and 55,000 remains. If
  // deposits exceed the total, the remaining amount stops at 0.
  const received = sum(deposits, ({ remaining }) => remaining)
  const { refundWindowHours = null, beforeWindow = null, afterWindow = null, noShow = null } = policy ?? {}
  const terms = { refundWindowHours, beforeWindow, afterWindow, noShow }
  // If refunds go on after the window, the terms lapse only when the order is due, so no hours are
  // taken off.
  const hours = allowsRefundAfterWindow(terms) ? 0 : (refundWindowHours ?? 0)
  // An order due on Friday at 10:00 with a window of 24 hours has its deadline on Thursday at
  // 10:00, and a document issued at that very moment already counts as lapsed. If either time
  // can't be parsed, the comparison with NaN is false and `lapsed` is left out.
  const refundDeadline = Date.parse(order.dueAt) - hours * HOUR_MS
  return {
    type: 'order' as const,
    renderVersion: RENDER_VERSION,
    language: options.language ?? settings.receiptLanguage ?? '',
    params: paramsBlock(settings),
    refs: { engagementId, number, kind, storeId, customerId, customerName, at: order.createdAt ?? null },
    status: { variant },
    header: headerBlock(settings),
    lines: order.lines.map((line) => ({
      lineId: line.id,
      itemId: line.itemId,
      quantity: line.quantity,
      name: line.name || line.itemId,
      variantName: line.variantName ?? null,
      options: optionLabels(line.modifiers ?? []),
      note: line.note || '',
      promotions: [],
      comp: null,
      amount: line.total,
    })),
    totals: [{ key: 'total', amount: total }],
    payments: deposits.map(({ id: methodId, reference: name = '', remaining: amount, at }) => {
      // A deposit stands in as a payment: its id serves as `methodId` and its reference as `name`,
      // so the defaults leave `reference` itself blank.
      return { methodId, name, type: 'deposit', amount, share: amount, ...DEPOSIT_DEFAULTS, at }
    }),
    order: {
      number,
      engagementId,
      dueAt: order.dueAt,
      mode: order.mode ?? 'pickup',
      total,
      received,
      remaining: Math.max(0, total - received),
      pickupBy: order.pickupBy ?? null,
      policy: { ...terms, ...(refundDeadline <= Date.parse(at) && { lapsed: true }) },
      qr: number,
    },
    texts: { note: order.note || '', footer: settings.receiptFooter || '', reviewUrl: '', reviewTitle: '' },
    sections: ['header', 'order', 'lines', 'totals', 'payments', 'footer'].map((kind) => ({ kind })),
  }
}

/**
 * Derived from the builder, so a field changed there reaches the functions below through the type
 * checker.
 */
export type OrderDocument = ReturnType<typeof orderDocument>

/** The customer's name, with that of the person who picks up the order, if it is somebody else. */
export function orderCustomer({ refs, order }: OrderDocument, { t }: Pick<DocumentFormat, 't'>): string {
  // Without a customer's name the result is empty, even if somebody is named to pick up the order.
  if (!refs.customerName) return ''
  const pickupName = order.pickupBy?.name
  return pickupName ? `${refs.customerName} · ${t('order.doc.pickupBy', { name: pickupName })}` : refs.customerName
}

/**
 * One row for each deposit that still holds money, with the amount left of it.
 */
export const depositRows = (
  { payments }: OrderDocument,
  { t, money, day = shortDay }: Pick<DocumentFormat, 't' | 'money' | 'day'>,
) => payments.map(({ at, amount }) => t('order.doc.depositOn', { date: day(at), amount: money(amount) }))

/** Empty if no deposit was paid, if the order has no refund window, or if it has passed. */
export function refundPolicyText({ order }: OrderDocument, { t }: Pick<DocumentFormat, 't'>): string {
  const { refundWindowHours: hours, lapsed } = order.policy
  // Compares with null because a window of 0 hours is still a window and gets its text.
  if (hours === null || lapsed || order.received <= 0) return ''
  return allowsRefundAfterWindow(order.policy) ? t('order.doc.policyLate') : t('order.doc.policy', { hours })
}

/**
 * Rows that don't apply are passed as false or empty text and left to `joinRows`, so the list can
 * follow the layout of the paper without branches.
 */
export function orderText(model: OrderDocument, fmt: DocumentFormat): string {
  const { t, money, date } = fmt
  const { header, order, status, refs, texts } = model
  // A deposit receipt differs from a voucher in its title and in leaving out the sum received; the
  // single deposits and the amount due are on both.
  const isDeposit = status.variant === 'deposit'
  const customer = orderCustomer(model, fmt)
  return joinRows([
    header.businessName,
    header.address,
    header.phone,
    header.taxNumber && t('documents.taxNumber', { number: header.taxNumber }),
    header.receiptHeader,
    t(isDeposit ? 'order.doc.depositTitle' : 'order.doc.voucherTitle'),
    t('order.doc.number', { number: order.number }),
    date(refs.at),
    t('order.doc.due', { date: date(order.dueAt) }),
    customer && `${t('common.customer')}: ${customer}`,
    RULE,
    ...model.lines.flatMap((line) => lineRows(line, fmt)),
    RULE,
    `${t('receipt.totalCaps')}: ${money(order.total)}`,
    ...depositRows(model, fmt),
    !isDeposit && `${t('order.doc.received')}: ${money(order.received)}`,
    t('order.doc.remaining', { amount: money(order.remaining) }),
    refundPolicyText(model, fmt),
    texts.note,
    texts.footer || t('receipt.footerDefault'),
  ])
}
