import type { ActionTable, Client } from '../client/client.ts'
import { createGivingBack, type GivingClient, type GivingDeps } from './giving-back.ts'
import { createRefundSheet } from './refund-sheet.ts'
import { createRepaySheet, type RepayDeps } from './repay-sheet.ts'
import { createVoidSheet, type VoidDeps } from './void-sheet.ts'

export type RefundClient = GivingClient & Pick<Client, 'uid'>
export interface RefundDeps extends GivingDeps, VoidDeps, RepayDeps {}

/** What can still be done about a recorded sale: give goods back, void it whole, or correct how it was paid. */
export function createRefundUI(client: RefundClient, deps: RefundDeps) {
  const giving = createGivingBack(client, deps)
  const { refundSale, refundAll } = createRefundSheet(client, deps, giving)
  const voidSale = createVoidSheet(client, deps, giving)
  const repaySale = createRepaySheet(client, deps)

  const actions: ActionTable = {
    'refund-all': refundAll,
    'refund-sale': ({ dataset }) => refundSale(dataset.id),
    'void-sale': ({ dataset }) => voidSale(dataset.id),
    'repay-sale': ({ dataset }) => repaySale(dataset.id),
  }

  return { refundSale, voidSale, repaySale, actions }
}
