import type { PaymentInput, SalePayload } from '../../shared/sale/rows.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { givenBack, settlingRows } from './pay-amounts.ts'
import { type PayExtra, type PaySession, proofOf, rowMethod, type SettlingRow } from './pay-session.ts'

export function paymentInput(session: PaySession, row: SettlingRow): PaymentInput {
  const asked: Partial<PaymentInput> = Object.assign({}, ...session.extras.map((extra) => extra.sends?.(row, session)))
  return {
    methodId: row.methodId,
    amount: row.amount,
    ...(row.tendered && { tendered: row.tendered }),
    ...proofOf(rowMethod(session, row), row),
    ...(row.part && { part: row.part }),
    ...asked,
  }
}

/** A payment as it is sent: in several pieces where an extra splits it. The first names who paid, and for which dishes. */
function paymentInputs(session: PaySession, row: SettlingRow): PaymentInput[] {
  const pieces = (payments: readonly PaymentInput[], { splits }: PayExtra) =>
    splits ? payments.flatMap((payment) => splits(payment, session, row)) : payments
  const payments = session.extras.reduce(pieces, [paymentInput(session, row)])
  return payments.map(({ part, ...payment }, at) => (part && !at ? { ...payment, part } : payment))
}

interface SaleContext extends Pick<Client, 'networkDown'> {
  payload: SalePayload
  number: string
}

/** What `sale.complete` sends: the sale that is made, and the one that is tried before. */
export function saleData(session: PaySession, context: SaleContext): SalePayload {
  const { number } = context
  const { pricedAt, saleId, customerGroupId, sold } = session
  const more = session.extras.map((extra) => extra.sale?.(session))
  const payload: SalePayload = Object.assign({ ...context.payload, ...sold, customerGroupId }, ...more)
  const payments = settlingRows(session).flatMap((row) => paymentInputs(session, row))
  const externalRef = session.externalRef.trim()
  const back = session.givesBack ?? (givenBack(session) > 0 && t('payBack.paidTwice'))
  return {
    ...payload,
    pricedAt,
    id: saleId,
    ...(payload.ticketId && { expectedPaid: session.held }),
    ...(back && { givesBack: back }),
    payments,
    ...(context.networkDown() && { offlineAt: pricedAt }),
    number,
    ...(externalRef && { externalRef }),
  }
}
