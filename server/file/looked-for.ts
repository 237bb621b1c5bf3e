import type { IndexKey } from '../../shared/core/long-list.ts'
import { moneyIn } from '../../shared/payments/received-money.ts'
import { unproven } from '../../shared/payments/unproven-transfers.ts'
import { approvalDay, refundOf, sentFrom, utcDay, voidOf } from '../../shared/receipts/written.ts'
import { textsIn } from '../../shared/sale/find-sales.ts'
import { soldWith, wentTo } from '../../shared/state/dish-destinations.ts'
import type { State } from '../../shared/state/model.ts'
import { ingredientsIn, orderTypeIn, storeIn, unitsIn } from '../../shared/state/references.ts'
import { boughtItem } from '../../shared/stock/purchase-movements.ts'
import { charged, chargedAccounts } from '../../shared/value/charged-accounts.ts'
import { creditedAccounts, givesCredit, hasValue, namedValue } from '../../shared/value/value-index.ts'
import { isUnsettled, type LongLists } from '../long-lists.ts'

/** Members and functions by which old rows are found. */
export interface Lookup {
  /** The member with the row's time, as a text or in milliseconds. */
  at: string
  members: readonly string[]
  /** Functions by name. Their results are stored, and computed again if the version changes. */
  functions: Readonly<Record<string, readonly [key: IndexKey, version: number]>>
  /** Functions of which each report needs all values. */
  reported?: readonly IndexKey[]
}

/**
 * The lists that grow with every receipt. If a function here finds something else than before, raise its version, so
 * that old rows are read again.
 */
export const LOOKUPS = {
  sales: {
    at: 'at',
    members: ['id', 'number', 'shiftId', 'customerId', 'originalSaleId'],
    functions: {
      utcDay: [utcDay, 1],
      refundOf: [refundOf, 1],
      voidOf: [voidOf, 1],
      charged: [charged, 1],
      chargedAccounts: [chargedAccounts, 1],
      hasValue: [hasValue, 1],
      namedValue: [namedValue, 1],
      givesCredit: [givesCredit, 1],
      creditedAccounts: [creditedAccounts, 1],
      storeIn: [storeIn, 1],
      orderTypeIn: [orderTypeIn, 1],
      ingredientsIn: [ingredientsIn, 1],
      unitsIn: [unitsIn, 1],
      unproven: [unproven, 1],
      moneyIn: [moneyIn, 2],
      textsIn: [textsIn, 2],
    },
    reported: [utcDay],
  },
  audit: { at: 'at', members: ['id', 'refId'], functions: { approvalDay: [approvalDay, 1], sentFrom: [sentFrom, 1] } },
  stockMovements: { at: 'at', members: ['id', 'itemId', 'refId'], functions: { boughtItem: [boughtItem, 1] } },
  receiptDocuments: { at: 'at', members: ['id', 'saleId'], functions: {} },
  receiptShares: { at: 'at', members: ['id', 'saleId'], functions: {} },
  receiptRequests: { at: 'at', members: ['id', 'saleId'], functions: {} },
  bills: { at: 'at', members: ['id', 'ticketId'], functions: {} },
  kitchenOrders: {
    at: 'createdAt',
    members: ['id', 'ticketId', 'saleId'],
    functions: { wentTo: [wentTo, 1], soldWith: [soldWith, 1] },
  },
  paymentAttempts: { at: 'startedAt', members: ['id', 'saleId', 'shiftId', 'refundOf'], functions: {} },
  paymentExceptions: { at: 'at', members: ['id', 'attemptId'], functions: { isUnsettled: [isUnsettled, 1] } },
} satisfies { [Name in keyof (State & LongLists)]?: Lookup }
