import { nameOfMethod } from '../../shared/documents/payment-names.ts'
import type { State } from '../../shared/state/model.ts'
import { t, type translator } from '../i18n.ts'

/** How a payment is called on this screen. */
export const methodName = (
  state: Pick<State, 'paymentMethods'>,
  row: Parameters<typeof nameOfMethod>[1],
  tr: ReturnType<typeof translator> = t,
): string => nameOfMethod(state, row, tr)
