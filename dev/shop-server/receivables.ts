/*
 * Works out what accounts owe, from the full state or from a view of certain shops with their
 * prepaid history put back in.
 */
import { withLedgerOf } from '../../shared/accounts/own-shops.ts'
import { receivablesAnswer } from '../../shared/accounts/statement.ts'
import { prepaidWindow } from '../../shared/prepaid/window.ts'
import type { State } from '../../shared/state/model.ts'
import type { Reports } from './reports.ts'
import type { Shop } from './shop.ts'
import { ofShops } from './views.ts'

/** The whole history for staff of these shops. */
function historyOf(state: State, shops: readonly string[]): State {
  const seen = withLedgerOf(state, state, shops, ofShops(state, shops))
  const value = prepaidWindow(state, seen, { from: '' })
  if (!value) return seen
  const { valueReceipts, cards, carry } = value
  // Where both have an entry, the one from carry wins, as it is spread last.
  const prepaidCarry = { ...seen.history?.prepaidCarry, ...carry }
  return { ...seen, valueReceipts, history: { ...seen.history, cards, prepaidCarry } }
}

/** What accounts owe, over the whole history. */
export const receivableReports = (shop: Shop): Reports => ({
  // An empty list of shops counts as a limit too; only a missing one opens the full state.
  receivables: (query, shops) => receivablesAnswer(shops ? historyOf(shop.state, shops) : shop.state, query),
})
