/*
 * Turns a payment session into the payload of `sale.complete`. Each settling row becomes a
 * payment, which extras may fill in and then split into several; the results are joined in row
 * order and put into the sale along with its price time, id and number.
 */
import type { PaymentInput, SalePayload } from '../../shared/sale/rows.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { settlingRows, shareRefund } from './pay-amounts.ts'
import { type PayExtra, type PaySession, paymentConfirmation, rowMethod, type SettlingRow } from './pay-session.ts'

export function paymentInput(session: PaySession, row: SettlingRow): PaymentInput {
  const added: Partial<PaymentInput> = Object.assign(
    {},
    ...session.extras.map((extra) => extra.paymentData?.(row, session)),
  )
  // The data of the extras comes last, so it replaces a field of the same name from the row.
  return {
    methodId: row.methodId,
    amount: row.amount,
    ...(row.tendered && { tendered: row.tendered }),
    ...paymentConfirmation(rowMethod(session, row), row),
    ...(row.part && { part: row.part }),
    ...added,
  }
}

/** The payments to send for one row. If extras split it, the first one names the guest and the dishes. */
function paymentInputs(session: PaySession, row: SettlingRow): PaymentInput[] {
  const splitWith = (payments: readonly PaymentInput[], { splitPayment }: PayExtra) =>
    splitPayment ? payments.flatMap((payment) => splitPayment(payment, session, row)) : payments
  // Each extra splits what the extras before it returned, so their order matters.
  const payments = session.extras.reduce(splitWith, [paymentInput(session, row)])
  return payments.map(({ part, ...payment }, index) => (part && !index ? { ...payment, part } : payment))
}

interface SaleContext extends Pick<Client, 'networkDown'> {
  payload: SalePayload
  number: string
}

/** The data of `sale.complete`, for the sale and for its trial. */
export function saleData(session: PaySession, context: SaleContext): SalePayload {
  const { number } = context
  const { pricedAt, saleId, customerGroupId, sold } = session
  const additions = session.extras.map((extra) => extra.saleData?.(session))
  // Later sources win: extras may replace what the session sets, but not the id, price time,
  // payments and number that are set below.
  const payload: SalePayload = Object.assign({ ...context.payload, ...sold, customerGroupId }, ...additions)
  const payments = settlingRows(session).flatMap((row) => paymentInputs(session, row))
  const externalRef = session.externalRef.trim()
  // A reason set on the session wins. Otherwise there is one only if a share has to be refunded,
  // and else the key is left out.
  const refundReason = session.givesBack ?? (shareRefund(session) > 0 && t('payBack.paidTwice'))
  return {
    ...payload,
    pricedAt,
    id: saleId,
    ...(payload.ticketId && { expectedPaid: session.held }),
    ...(refundReason && { givesBack: refundReason }),
    payments,
    ...(context.networkDown() && { offlineAt: pricedAt }),
    number,
    ...(externalRef && { externalRef }),
  }
}
