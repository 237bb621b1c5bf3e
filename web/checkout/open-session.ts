import { findById } from '../../shared/core/validate.ts'
import { calculateSale } from '../../shared/sale/basket.ts'
import { storeCashRounding } from '../../shared/sale/cash-rounding.ts'
import { ticketPaid } from '../../shared/sale/held-parts.ts'
import { typeAllowsMethod } from '../../shared/sale/payment-rules.ts'
import type { SalePayload } from '../../shared/sale/rows.ts'
import { toCollect } from '../../shared/sale/value-rows.ts'
import { type OrderType, orderTypeList } from '../../shared/schemas/order-types.ts'
import type { PaymentMethod } from '../../shared/schemas/payment-methods.ts'
import { paymentProvider } from '../../shared/state/hooks.ts'
import type { State } from '../../shared/state/model.ts'
import type { Client } from '../app/client.ts'
import { addRow, type PayExtra, type PayMethod, type PaySession, payDue, providerOf, rowDue } from './pay-session.ts'

export const payMethods = (state: State): PaymentMethod[] =>
  state.paymentMethods.filter((method) => method.active !== false)

/** Those at work now, with the fees that the basket was frozen with: the customer pays what the receipt will say. */
function methodsOf(state: State, catalog: State): PaymentMethod[] {
  const frozen = payMethods(catalog)
  return payMethods(state).flatMap(({ id, qrImage }) => {
    const method = findById(frozen, id)
    return method ? { ...method, ...(qrImage !== undefined && { qrImage }) } : []
  })
}

function checkoutType(live: State, catalog: State, { orderTypeId }: SalePayload): OrderType | null {
  if (!orderTypeId) return null
  return findById(orderTypeList(catalog), orderTypeId) ?? findById(orderTypeList(live), orderTypeId) ?? null
}

export interface Opening {
  payload: SalePayload
  /** The live state with the catalogue that the basket is priced on. */
  catalog: State
  extras: readonly PayExtra[]
}

/** Prices the basket once; every figure of the sheet, and the sale itself, keeps to this price. */
export function openSession(
  client: Pick<Client, 'state' | 'page' | 't' | 'uid' | 'now'>,
  opening: Opening,
  again: Pick<PaySession, 'saleId' | 'pricedAt'> = { saleId: client.uid(), pricedAt: client.now() },
): PaySession {
  const { state, page } = client
  const { payload, catalog, extras } = opening
  const { saleId, pricedAt } = again
  const total = toCollect(calculateSale(catalog, { ...payload, pricedAt }))
  const orderType = checkoutType(state, catalog, payload)
  const taken = (method: PayMethod) => paymentProvider(method) === 'manual' || providerOf(extras, method) !== undefined
  const brought = extras.flatMap((extra) => extra.methods?.(payload) ?? [])
  const methods = [...methodsOf(state, catalog).filter(taken), ...brought].filter((method) =>
    typeAllowsMethod(orderType, method),
  )
  const [first] = methods
  if (!first) throw new Error(client.t('checkout.noMethod'))

  const session: PaySession = {
    saleId,
    pricedAt,
    basket: page.basket,
    total,
    customerGroupId: payload.customerGroupId ?? null,
    held: ticketPaid(state, page.currentTicket),
    rounding: storeCashRounding(catalog, page.activeStore),
    orderType,
    methods,
    rows: [],
    activeId: 0,
    externalRef: '',
    printReceipt: state.settings.autoPrint === true,
    extras,
  }
  const ahead = extras.map((extra) => extra.ahead?.(payload, payDue(session))).find((paid) => paid)
  if (ahead) addRow(session, ahead.methodId, ahead.amount)
  const next = ahead ? methods.find(({ id }) => id !== ahead.methodId) : first
  if (next && (!ahead || ahead.amount < payDue(session))) {
    const row = addRow(session, next.id)
    row.amount = rowDue(session, row)
  }
  return session
}
