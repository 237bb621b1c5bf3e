import { rowById } from '../../shared/core/row-index.ts'
import { isOwnServer } from '../device/envelope.ts'
import type { Client } from './client.ts'

/**
 * True if the shop server accepts photos and messages about this receipt. Third-party servers refuse them for the
 * payments of companies and guests: they look only among sales and the payments of customers.
 */
export const isKnownReceipt = ({ state, envelope }: Pick<Client, 'state' | 'envelope'>, id: string): boolean =>
  isOwnServer(envelope) || !rowById(state.valueReceipts, id) || rowById(state.accountPayments, id) !== undefined
