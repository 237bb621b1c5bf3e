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
import { isOwnServer } from '../device/envelope.ts'
import { t } from '../i18n.ts'
import { addRest, changeMethod, keepingExact, payDue } from './pay-amounts.ts'
import {
  addRow,
  isThere,
  type PayExtra,
  type PayMethod,
  type PaySession,
  providerOf,
  rowMethod,
} from './pay-session.ts'
import { shareAnew } from './split-draft.ts'

/** The time that a sale may take from its confirmation until it is sent. */
const TIME_TO_SEND = 60_000

export const payMethods = (state: State): PaymentMethod[] =>
  state.paymentMethods.filter((method) => method.active !== false)

/** The ways to pay that are open now, with the fees of when the basket was begun: the receipt will name those. */
function methodsOf(state: State, catalog: State): PaymentMethod[] {
  const frozen = payMethods(catalog)
  return payMethods(state).flatMap(({ id, qrImage }) => {
    const method = findById(frozen, id)
    return method ? { ...method, ...(qrImage !== undefined && { qrImage }) } : []
  })
}

function checkoutType(live: State, catalog: State, { orderTypeId }: SalePayload): OrderType | null {
  return findById(orderTypeList(catalog), orderTypeId) ?? findById(orderTypeList(live), orderTypeId) ?? null
}

export interface Opening {
  payload: SalePayload
  /** The live state with the catalogue that the basket is priced on. */
  catalog: State
  extras: readonly PayExtra[]
}

export type SessionClient = Pick<Client, 'state' | 'envelope' | 'page' | 'uid' | 'now'>

/** The total and the ways to pay it, which another customer may change. */
function payTerms({ state }: SessionClient, { payload, catalog, extras }: Opening, pricedAt: string) {
  const sale = calculateSale(catalog, { ...payload, pricedAt })
  const orderType = checkoutType(state, catalog, payload)
  const taken = (method: PayMethod) => paymentProvider(method) === 'manual' || providerOf(extras, method) !== undefined
  const brought = extras.flatMap((extra) => extra.methods?.(payload) ?? [])
  const methods = [...methodsOf(state, catalog).filter(taken), ...brought].filter((method) =>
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

/** Prices the basket once; every figure of the sheet, and the sale itself, keeps to this price. */
export function openSession(
  client: SessionClient,
  opening: Opening,
  again: Pick<PaySession, 'saleId' | 'pricedAt'> = { saleId: client.uid(), pricedAt: client.now() },
): PaySession {
  const { state, page } = client
  const { payload, catalog, extras } = opening
  const { saleId, pricedAt } = again
  const terms = payTerms(client, opening, pricedAt)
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
    plainShares: !isOwnServer(client.envelope),
    extras,
  }
  // What was paid ahead pays for goods, and not for balances and gift cards.
  const goods = payDue(session) - (terms.priced.sale.valueTotal ?? 0)
  const ahead = extras.map((extra) => extra.ahead?.(payload, goods)).find((paid) => paid)
  if (ahead) addRow(session, ahead.methodId, ahead.amount)
  const next = session.methods.find(({ id }) => id !== ahead?.methodId)
  if (next && (!ahead || ahead.amount < payDue(session))) addRest(session, next.id)
  return session
}

export const isPricedNow = ({ now }: Pick<Client, 'now'>, pricedAt: string): boolean =>
  Date.parse(now()) - Date.parse(pricedAt) <= PRICED_WINDOW_MS - TIME_TO_SEND

/** The time whose prices the guests were told, or the earliest after it that a sale is still accepted with. */
export function keptClock({ now }: Pick<Client, 'now'>, pricedAt: string): string {
  const oldest = Date.parse(now()) - PRICED_WINDOW_MS + TIME_TO_SEND
  return new Date(Math.max(oldest, Date.parse(pricedAt))).toISOString()
}

/** Ways to pay that are gone, such as a deposit of the last customer, make way for the first one there is. */
export function payAsOffered(session: PaySession): void {
  const [first] = session.methods
  for (const row of session.rows)
    if (first && !isThere(row) && !rowMethod(session, row)) changeMethod(session, row, first)
}

/** Gives an open payment other prices, as where the sale is another customer's now. */
export function priceAnew(
  client: SessionClient,
  session: PaySession,
  opening: Opening,
  pricedAt = session.pricedAt,
): void {
  const { priced, sold, total, methods } = payTerms(client, opening, pricedAt)
  const { customerGroupId = null } = opening.payload
  keepingExact(session, () => {
    const before = payDue(session)
    Object.assign(session, { pricedAt, priced, sold, total, methods, customerGroupId })
    shareAnew(session, before)
  })
  payAsOffered(session)
}
