/*
 * Builds the sheets that refund, void or repay a recorded sale from one client and one set of
 * dependencies. It returns their openers with an action table, whose entries for a single sale
 * take its id from the element's data-id.
 */
import type { ActionTable, Client } from '../client/client.ts'
import { createRefundFlow, type RefundFlowClient, type RefundFlowDeps } from './refund-flow.ts'
import { createRefundSheet } from './refund-sheet.ts'
import { createRepaySheet, type RepayDeps } from './repay-sheet.ts'
import { createVoidSheet, type VoidDeps } from './void-sheet.ts'

export type RefundClient = RefundFlowClient & Pick<Client, 'uid'>
export interface RefundDeps extends RefundFlowDeps, VoidDeps, RepayDeps {}

/** Corrections of a recorded sale: refund goods, void it, or change its payment method. */
export function createRefundUI(client: RefundClient, deps: RefundDeps) {
  // The refund and void sheets share this one flow, so it has to exist before either is created.
  // The repay sheet needs none.
  const refundFlow = createRefundFlow(client, deps)
  const { refundSale, refundAll } = createRefundSheet(client, deps, refundFlow)
  const voidSale = createVoidSheet(client, deps, refundFlow)
  const repaySale = createRepaySheet(client, deps)

  const actions: ActionTable = {
    'refund-all': refundAll,
    'refund-sale': ({ dataset }) => refundSale(dataset.id),
    'void-sale': ({ dataset }) => voidSale(dataset.id),
    'repay-sale': ({ dataset }) => repaySale(dataset.id),
  }

  return { refundSale, voidSale, repaySale, actions }
}
