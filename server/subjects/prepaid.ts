/*
 * Records expired prepaid value, completes a caller's view with value from older receipts, and
 * serves card lookup and the prepaid reports. The view is built in two remembered stages, first
 * rows and then cards, each computed again only when its sources change. Lookup and reports read
 * the shop's full state instead of a view.
 */
import { randomUUID } from 'node:crypto'
import { EngineError } from '../../shared/core/errors.ts'
import { rowsWhere } from '../../shared/core/row-index.ts'
import { localDay } from '../../shared/core/time.ts'
import { prepaidCsvSteps } from '../../shared/prepaid/csv.ts'
import { valueExpireCommand } from '../../shared/prepaid/expire.ts'
import { cardLookup } from '../../shared/prepaid/lookup.ts'
import { prepaidSteps } from '../../shared/prepaid/report.ts'
import { prepaidCards, prepaidRows, withPrepaidWindow } from '../../shared/prepaid/window.ts'
import type { State } from '../../shared/state/model.ts'
import { nameOfStore } from '../../shared/state/store-name.ts'
import { shopTimeZone } from '../../shared/state/time-zone.ts'
import { givesCredit, hasValue } from '../../shared/value/value-index.ts'
import type { Principal } from '../../shared/wire/principal.ts'
import { type Call, type Routes, refuse } from '../call.ts'
import { createMemo, createReuse, createSelections } from '../selections.ts'
import type { Shop } from '../shop.ts'
import { nowByWork } from '../trusted-time.ts'
import { type Reports, reportInSteps } from './reports.ts'

/** Records expired prepaid value, once a day. */
export function recordExpired(shop: Shop): void {
  const now = nowByWork(shop)
  // The day is the shop's local one, so "once a day" turns over at its own midnight and not at
  // that of UTC.
  const day = localDay(now, shopTimeZone(shop.state))
  const command = valueExpireCommand(day, new Date(now).toISOString())
  // The command's id stands for the day, so an accepted id means that today's expiry is done.
  if (!shop.state.valueReceipts || shop.accepted.has(command.id)) return
  try {
    // The row gets an id of its own: a till may have given the command's id to a receipt.
    shop.record({ kind: 'command', command: { ...command, data: { id: randomUUID() } } })
  } catch (error) {
    // A day without anything to expire is normal. Any other error goes on to the caller.
    if (!(error instanceof EngineError && error.code === 'PREPAID_NOTHING_TO_EXPIRE')) throw error
  }
}

/** Adds the prepaid value of older receipts to a device's view. Computed again only after a change. */
export function createPrepaidView(shop: Pick<Shop, 'state'>) {
  // These caches live as long as the returned function. Keep that function between requests, since
  // a new one starts with nothing remembered.
  const [select, remember, reuse] = [createSelections(), createMemo(), createReuse()]

  return function withPrepaid(view: State, principal: Principal, storeIds: readonly string[] | null): State {
    const { state } = shop
    // With prepaid switched off, the view is still completed as long as value receipts exist.
    if (!state.settings.prepaid?.enabled && !state.valueReceipts?.length) return view
    const { valueReceipts, paymentCorrections, sales, history = {} } = view
    const [isDevice, from] = [principal.kind === 'device', String(history.from ?? '')]
    // Callers with the same key share results, so whatever shapes the rows per caller must be in
    // it. A device with 30 days and no limit on shops gets `true.30.all`.
    const key = [isDevice, history.days, ...(storeIds ?? ['all'])].join('.')
    const findCredits = () => rowsWhere(state.sales, givesCredit, Boolean)
    // The view lacks refunds of other shops, and those that arrived weeks late.
    const credits = select('credits', state.sales, '', (row) => givesCredit(row) !== null, findCredits)
    const sources = [from, valueReceipts, state.valueReceipts?.length, credits, history.prepaidCarry]
    const rows = remember(`rows ${key}`, sources, () => {
      // Only the sales that give credit are passed in, in place of the whole history.
      const next = prepaidRows({ ...state, sales: credits }, view, { from, compact: isDevice })
      // What older receipts took mostly stays as it is.
      return next && { ...next, carry: reuse(key, next.carry) }
    })
    if (!rows) return view
    const valueSales = select(`value ${key}`, sales, from, (row) => hasValue(row) !== null)
    const cardSources = [rows, valueSales, paymentCorrections]
    // While nothing changes, `rows` stays the same remembered object, so the cards are kept too.
    const cards = remember(`cards ${key}`, cardSources, () => prepaidCards(view, rows.otherLots))
    return withPrepaidWindow(view, { ...rows, ...cards })
  }
}

export function prepaidRoutes(shop: Shop): Routes {
  /** Finds a card by its fingerprint, for tills that don't hold it. */
  function findCard({ query }: Call) {
    const card = cardLookup(shop.state, query.get('code') ?? '', new Date(shop.now()).toISOString())
    return card ?? refuse(404, 'UNKNOWN_CARD', 'No card has this code')
  }

  return { 'GET /api/value/lookup': [['owner', 'device', 'staff'], findCard] }
}

export const prepaidReports = (shop: Pick<Shop, 'now' | 'state'>): Reports => ({
  'prepaid-file': ({ storeId = '', at = new Date(shop.now()).toISOString(), rows }) =>
    reportInSteps(shop, function* (state) {
      const storeName = (id: string) => nameOfStore(state, id)
      // `yield*` hands on the pauses of the inner steps, so a long file is still made piece by
      // piece.
      return { content: yield* prepaidCsvSteps(state, { storeId, at, moves: rows === 'moves', storeName }) }
    }),
  prepaid: (query) => {
    const at = query.at || new Date(shop.now()).toISOString()
    // `at` comes after the spread, or an empty one in the query would replace the current time.
    return reportInSteps(shop, (state) => prepaidSteps(state, { ...query, at }))
  },
})
