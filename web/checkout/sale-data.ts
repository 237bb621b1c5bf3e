import { calculateSale } from '../../shared/sale/basket.ts'
import type { PaymentInput, SalePayload } from '../../shared/sale/rows.ts'
import { toCollect } from '../../shared/sale/value-rows.ts'
import type { State } from '../../shared/state/model.ts'
import type { Client } from '../app/client.ts'
import { payFigures, settlingRows } from './pay-amounts.ts'
import {
  isManualQris,
  isVerified,
  type PayExtra,
  type PayRow,
  type PaySession,
  rowAttempt,
  rowMethod,
  type SettlingRow,
} from './pay-session.ts'

const MAX_REFERENCE = 120
/** Amounts typed with decimals must not miss their total by a rounding error. */
const CENT_NOISE = 0.001

/** What the terminal printed, else what the customer's bank said. */
export const rowReference = ({ edcReference, reference }: PayRow): string =>
  (edcReference.trim() || reference.trim()).slice(0, MAX_REFERENCE)

function paymentInput(session: PaySession, row: SettlingRow): PaymentInput {
  const attemptId = rowAttempt(row)
  const reference = rowReference(row)
  return {
    methodId: row.methodId,
    amount: row.amount,
    ...(row.tendered && { tendered: row.tendered }),
    ...(attemptId && { attemptId }),
    ...(reference && { reference }),
    ...(isManualQris(rowMethod(session, row)) && isVerified(row) && { verified: true }),
    ...(row.part && { part: row.part }),
    ...Object.assign({}, ...session.extras.map((extra) => extra.sends?.(row, session))),
  }
}

/** A payment as its extras want it stored, which may be in several pieces: the first names what its guest had. */
function paymentInputs(session: PaySession, row: SettlingRow): PaymentInput[] {
  const pieces = (payments: readonly PaymentInput[], { splits }: PayExtra) =>
    splits ? payments.flatMap((payment) => splits(payment, session, row)) : payments
  const payments = session.extras.reduce(pieces, [paymentInput(session, row)])
  return payments.map(({ part, ...payment }, at) => (part && !at ? { ...payment, part } : payment))
}

export interface SaleContext extends Pick<Client, 't' | 'networkDown'> {
  /** The live state with the catalogue that the basket is priced on. */
  state: State
  payload: SalePayload
  number: string
}

/** What `sale.complete` sends, priced once more as the engine will; throws what the cashier has to put right. */
export function saleData(session: PaySession, context: SaleContext): SalePayload {
  const { t, state, number } = context
  const { pricedAt, saleId, customerGroupId } = session
  const more = session.extras.map((extra) => extra.sale?.(session))
  const payload: SalePayload = Object.assign({ ...context.payload, customerGroupId }, ...more)
  const payments = settlingRows(session).flatMap((row) => paymentInputs(session, row))
  const priced = toCollect(calculateSale(state, { ...payload, pricedAt }))
  if (payFigures({ ...session, total: priced }).remaining > CENT_NOISE) throw new Error(t('checkout.insufficient'))

  const externalRef = session.externalRef.trim()
  return {
    ...payload,
    pricedAt,
    id: saleId,
    ...(payload.ticketId && { expectedPaid: session.held }),
    payments,
    ...(context.networkDown() && { offlineAt: pricedAt }),
    number,
    ...(externalRef && { externalRef }),
  }
}
