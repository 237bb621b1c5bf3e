import { findById } from '../../shared/core/validate.ts'
import { calculateSale } from '../../shared/sale/basket.ts'
import { storeCashRounding } from '../../shared/sale/cash-rounding.ts'
import { typeAllowsMethod } from '../../shared/sale/payment-rules.ts'
import type { SalePayload } from '../../shared/sale/rows.ts'
import { PRICED_WINDOW_MS } from '../../shared/sale/sale-terms.ts'
import { amountToCollect } from '../../shared/sale/value-rows.ts'
import { paymentProvider } from '../../shared/schemas/hooks.ts'
import { type OrderType, orderTypeList } from '../../shared/schemas/order-types.ts'
import type { PaymentMethod } from '../../shared/schemas/payment-methods.ts'
import type { State } from '../../shared/state/model.ts'
import { paidSoFar } from '../../shared/tickets/ticket-shares.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { addRest, changeMethod, keepExactAmounts, payDue } from './pay-amounts.ts'
import {
  addRow,
  findProvider,
  isReceived,
  type PayExtra,
  type PayMethod,
  type PaySession,
  rowMethod,
} from './pay-session.ts'
import { recalculateShares } from './split-draft.ts'

/** Time allowed between confirming a sale and sending it. */
const SEND_TIME_MS = 60_000

/** Payment methods that are switched on. */
export const payMethods = (state: State): PaymentMethod[] =>
  state.paymentMethods.filter((method) => method.active !== false)

/** Active payment methods, with the fees of the basket's frozen catalogue, which the receipt will name. */
function openMethods(state: State, catalog: State): PaymentMethod[] {
  const frozen = payMethods(catalog)
  return payMethods(state).flatMap(({ id, qrImage }) => {
    const method = findById(frozen, id)
    return method ? { ...method, ...(qrImage !== undefined && { qrImage }) } : []
  })
}

function checkoutType(live: State, catalog: State, { orderTypeId }: SalePayload): OrderType | null {
  return findById(orderTypeList(catalog), orderTypeId) ?? findById(orderTypeList(live), orderTypeId) ?? null
}

export interface SessionInput {
  payload: SalePayload
  /** The current state with the basket's frozen catalogue. */
  catalog: State
  extras: readonly PayExtra[]
}

export type SessionClient = Pick<Client, 'state' | 'envelope' | 'page' | 'uid' | 'now'>

/** The total and the payment methods. Both may change with the customer. */
function payTerms({ state }: SessionClient, { payload, catalog, extras }: SessionInput, pricedAt: string) {
  const sale = calculateSale(catalog, { ...payload, pricedAt })
  const orderType = checkoutType(state, catalog, payload)
  const isSupported = (method: PayMethod) =>
    paymentProvider(method) === 'manual' || findProvider(extras, method) !== undefined
  const extraMethods = extras.flatMap((extra) => extra.methods?.(payload) ?? [])
  const methods = [...openMethods(state, catalog).filter(isSupported), ...extraMethods].filter((method) =>
    typeAllowsMethod(orderType, method),
  )
  if (!methods.length) throw new Error(t('checkout.noMethod'))
  const { lines, discount, redeemedPoints } = payload
  const sold = {
    lines,
    ...(discount !== undefined && { discount }),
    ...(redeemedPoints !== undefined && { redeemedPoints }),
  }
  return { priced: { state: catalog, sale }, sold, total: amountToCollect(sale), orderType, methods }
}

/** Prices the basket once. The whole sheet and the sale itself use this price. */
export function openSession(
  client: SessionClient,
  input: SessionInput,
  resumed: Pick<PaySession, 'saleId' | 'pricedAt'> = { saleId: client.uid(), pricedAt: client.now() },
): PaySession {
  const { state, page } = client
  const { payload, catalog, extras } = input
  const { saleId, pricedAt } = resumed
  const terms = payTerms(client, input, pricedAt)
  const session: PaySession = {
    saleId,
    pricedAt,
    basket: page.basket,
    ...terms,
    customerGroupId: payload.customerGroupId ?? null,
    ...paidSoFar(state, page.currentTicket, payload.lines, terms.priced.sale.lines),
    rounding: storeCashRounding(catalog, page.activeStore),
    rows: [],
    activeId: 0,
    externalRef: '',
    printReceipt: state.settings.autoPrint === true,
    extras,
  }
  // Prepaid money pays for goods, but not for balances and gift cards.
  const goods = payDue(session) - (terms.priced.sale.valueTotal ?? 0)
  const prepaid = extras.map((extra) => extra.prepayment?.(payload, goods)).find((paid) => paid)
  if (prepaid) addRow(session, prepaid.methodId, prepaid.amount)
  const otherMethod = session.methods.find(({ id }) => id !== prepaid?.methodId)
  if (otherMethod && (!prepaid || prepaid.amount < payDue(session))) addRest(session, otherMethod.id)
  return session
}

export const isPriceCurrent = (paidAt: string, pricedAt: string): boolean =>
  Date.parse(paidAt) - Date.parse(pricedAt) <= PRICED_WINDOW_MS - SEND_TIME_MS

/** The time of the quoted prices, or the earliest one that is still accepted for a sale. */
export function keptPriceTime(paidAt: string, pricedAt: string): string {
  const oldest = Date.parse(paidAt) - PRICED_WINDOW_MS + SEND_TIME_MS
  return new Date(Math.max(oldest, Date.parse(pricedAt))).toISOString()
}

/** Replaces methods that are no longer offered, such as the last customer's deposit, by the first one offered. */
export function replaceMissingMethods(session: PaySession): void {
  const [first] = session.methods
  for (const row of session.rows)
    if (first && !isReceived(row) && !rowMethod(session, row)) changeMethod(session, row, first)
}

/** Reprices an open payment, for example after its customer changed. */
export function repriceSession(
  client: SessionClient,
  session: PaySession,
  input: SessionInput,
  pricedAt = session.pricedAt,
): void {
  const { priced, sold, total, methods } = payTerms(client, input, pricedAt)
  const { customerGroupId = null } = input.payload
  keepExactAmounts(session, () => {
    const previousDue = payDue(session)
    Object.assign(session, { pricedAt, priced, sold, total, methods, customerGroupId })
    recalculateShares(session, previousDue)
  })
  replaceMissingMethods(session)
}
