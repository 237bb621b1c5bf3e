import { randomUUID } from 'node:crypto'
import { EngineError } from '../../shared/core/errors.ts'
import { recentRows } from '../../shared/core/long-list.ts'
import { localDay } from '../../shared/core/time.ts'
import { prepaidCsvSteps } from '../../shared/prepaid/csv.ts'
import { valueExpireCommand } from '../../shared/prepaid/expire.ts'
import { cardLookup } from '../../shared/prepaid/lookup.ts'
import { prepaidSteps } from '../../shared/prepaid/report.ts'
import { prepaidWindow, withPrepaidWindow } from '../../shared/prepaid/window.ts'
import type { State } from '../../shared/state/model.ts'
import { nameOfStore } from '../../shared/state/store-name.ts'
import { shopTimeZone } from '../../shared/state/time-zone.ts'
import { prepaidLots } from '../../shared/value/lots.ts'
import { hasValue } from '../../shared/value/value-index.ts'
import type { Principal } from '../../shared/wire/principal.ts'
import { type Call, type Routes, refuse } from '../call.ts'
import { createMemo, createReuse, createSelections } from '../selections.ts'
import type { Shop } from '../shop.ts'
import { nowByWork } from '../trusted-time.ts'
import { type Reports, reportInSteps } from './reports.ts'

/** Records expired prepaid value, once a day. */
export function recordExpired(shop: Shop): void {
  const now = nowByWork(shop)
  const day = localDay(now, shopTimeZone(shop.state))
  const command = valueExpireCommand(day, new Date(now).toISOString())
  if (!shop.state.valueReceipts || shop.accepted.has(command.id)) return
  try {
    // The row gets an id of its own: a till may have given the command's id to a receipt.
    shop.record({ kind: 'command', command: { ...command, data: { id: randomUUID() } } })
  } catch (error) {
    if (!(error instanceof EngineError && error.code === 'PREPAID_NOTHING_TO_EXPIRE')) throw error
  }
}

/** Adds the prepaid value of older receipts to a device's view. Computed again only after a change. */
export function createPrepaidView(shop: Pick<Shop, 'state'>) {
  const [select, remember, reuse] = [createSelections(), createMemo(), createReuse()]

  return function withPrepaid(view: State, principal: Principal, storeIds: readonly string[] | null): State {
    const { state } = shop
    if (!state.settings.prepaid?.enabled && !state.valueReceipts?.length) return view
    const { valueReceipts, paymentCorrections, history = {} } = view
    const [isDevice, from] = [principal.kind === 'device', String(history.from ?? '')]
    const shops = [history.days, ...(storeIds ?? ['all'])].join('.')
    const key = `${isDevice} ${shops}`
    // The view lacks refunds that arrived weeks late, and may have given credit.
    const valueSales = select('value', recentRows(state.sales), '', (row) => hasValue(row) !== null)
    // Cards of other shops are listed too.
    const sources = [
      from,
      valueSales,
      valueReceipts,
      state.valueReceipts?.length,
      paymentCorrections,
      history.prepaidCarry,
    ]
    const window = remember(key, sources, () => {
      // Tills and the office share them.
      const lots = remember(`lots ${shops}`, sources, () => prepaidLots(state, { usedIn: view }))
      const next = prepaidWindow(state, view, { from, compact: isDevice, lots })
      // What older receipts took mostly stays as it is.
      return next && { ...next, carry: reuse(key, next.carry) }
    })
    return window ? withPrepaidWindow(view, window) : view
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
      return { content: yield* prepaidCsvSteps(state, { storeId, at, moves: rows === 'moves', storeName }) }
    }),
  prepaid: (query) => {
    const at = query.at || new Date(shop.now()).toISOString()
    return reportInSteps(shop, (state) => prepaidSteps(state, { ...query, at }))
  },
})
