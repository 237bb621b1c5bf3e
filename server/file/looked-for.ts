import { charged, chargedAccounts } from '../../shared/accounts/charged.ts'
import type { Reading } from '../../shared/core/long-list.ts'
import { unproven } from '../../shared/payments/unproven.ts'
import { approvalDay, refundOf, sentFrom, utcDay, voidOf } from '../../shared/reports/written.ts'
import { ingredientsIn, orderTypeIn, storeIn, unitsIn } from '../../shared/sale/named-in.ts'
import type { State } from '../../shared/state/model.ts'
import { boughtItem } from '../../shared/stock/bought.ts'
import { soldWith, wentTo } from '../../shared/tickets/where-dishes-went.ts'
import { creditedAccounts, givesCredit, hasValue, namedValue } from '../../shared/value/named-value.ts'

/** What rows are looked for by. */
export interface Looked {
  /** The member that holds their time. */
  at: string
  members: readonly string[]
  /** Functions by names of their own, for what they gave is kept as well. */
  readings: Readonly<Record<string, Reading>>
}

/**
 * The lists that grow with every receipt, and what their rows are looked for by. A function that they are looked for with
 * stands in a small file, which imports types only: what it found in years of rows counts until that file changes.
 */
export const LISTS = {
  sales: {
    at: 'at',
    members: ['id', 'number', 'shiftId', 'customerId', 'originalSaleId'],
    readings: {
      utcDay,
      refundOf,
      voidOf,
      charged,
      chargedAccounts,
      hasValue,
      namedValue,
      givesCredit,
      creditedAccounts,
      storeIn,
      orderTypeIn,
      ingredientsIn,
      unitsIn,
      unproven,
    },
  },
  audit: { at: 'at', members: ['id', 'refId'], readings: { approvalDay, sentFrom } },
  stockMovements: { at: 'at', members: ['id', 'itemId', 'refId'], readings: { boughtItem } },
  receiptDocuments: { at: 'at', members: ['id', 'saleId'], readings: {} },
  kitchenOrders: { at: 'createdAt', members: ['id', 'ticketId', 'saleId'], readings: { wentTo, soldWith } },
} satisfies { [Name in keyof State]?: Looked }
