import { withLedgerOf } from '../../shared/accounts/own-shops.ts'
import { receivablesAnswer } from '../../shared/accounts/statement.ts'
import type { Reports } from './reports.ts'
import type { Shop } from './shop.ts'
import { ofShops } from './views.ts'

/** What accounts owe, over the whole history. */
export const receivableReports = (shop: Shop): Reports => ({
  receivables(query, shops) {
    const { state } = shop
    return receivablesAnswer(shops ? withLedgerOf(state, shops, ofShops(state, shops)) : state, query)
  },
})
