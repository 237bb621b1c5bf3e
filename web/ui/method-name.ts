import { rowById } from '../../shared/core/row-index.ts'
import type { PaymentRow } from '../../shared/sale/rows.ts'
import type { State } from '../../shared/state/model.ts'
import { DEPOSIT_METHOD_ID, PREPAID_METHOD_ID } from '../../shared/value/payments.ts'
import { t, type translator } from '../i18n.ts'

/** How a payment is called on a screen or on paper. */

type Words = ReturnType<typeof translator>
type Paid = Pick<PaymentRow, 'methodId'> & { name?: string }

/** What a customer has with the shop stands in no list of methods: whoever reads names it in their own language. */
export function heldValueName({ methodId }: Paid, tr: Words = t): string | null {
  if (methodId === DEPOSIT_METHOD_ID) return tr('value.deposit')
  return methodId === PREPAID_METHOD_ID ? tr('value.prepaid') : null
}

/** As the shop calls it today, else as it was called then. */
export const methodName = ({ paymentMethods }: Pick<State, 'paymentMethods'>, row: Paid, tr: Words = t): string =>
  heldValueName(row, tr) ?? (rowById(paymentMethods, row.methodId)?.name || row.name || row.methodId)
