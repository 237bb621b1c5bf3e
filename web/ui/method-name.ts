import { currentMethodName } from '../../shared/documents/payment-names.ts'
import type { State } from '../../shared/state/model.ts'
import { t, type translator } from '../i18n.ts'

/** In the language of this screen. */
export const methodName = (
  state: Pick<State, 'paymentMethods'>,
  row: Parameters<typeof currentMethodName>[1],
  translate: ReturnType<typeof translator> = t,
): string => currentMethodName(state, row, translate)
