import { rowById } from '../../shared/core/row-index.ts'
import type { State } from '../../shared/state/model.ts'

/**
 * True if the shop server accepts photos and messages about this receipt. Third-party servers refuse them for the
 * payments of companies and guests: they look only among sales and the payments of customers.
 */
export const isKnownReceipt = (state: State, id: string): boolean =>
  !state.thirdParty || !rowById(state.valueReceipts, id) || rowById(state.accountPayments, id) !== undefined
