import { receivablesAnswer } from '../../shared/accounts/statement.ts'
import type { Reports } from './reports.ts'
import type { Shop } from './shop.ts'

/** What accounts owe, over the whole history. */
export const receivableReports = (shop: Shop): Reports => ({
  receivables: (query) => receivablesAnswer(shop.state, query),
})
