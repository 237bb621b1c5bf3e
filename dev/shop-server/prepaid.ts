/*
 * Takes expired prepaid value off the books and answers card lookups and reports from the shop's
 * state. Making the routes also starts the hourly timer that runs the expiry.
 */
import { EngineError } from '../../shared/core/errors.ts'
import { DEFAULT_TIME_ZONE, localDay } from '../../shared/core/time.ts'
import { valueExpireCommand } from '../../shared/prepaid/expire.ts'
import { cardLookup } from '../../shared/prepaid/lookup.ts'
import { prepaidReport } from '../../shared/prepaid/report.ts'
import { type Call, type Routes, refuse } from './call.ts'
import type { Reports } from './reports.ts'
import { applied, keep, type Shop } from './shop.ts'

const HOUR = 3_600_000

/** Once a day, what nobody can spend any more leaves the books. */
export function recordExpired(shop: Shop): void {
  const now = shop.now()
  const day = localDay(now, shop.state.settings.timeZone || DEFAULT_TIME_ZONE)
  const command = valueExpireCommand(day, new Date(now).toISOString())
  // Later runs on the same local day stop here once that day's command is accepted.
  if (!shop.state.valueReceipts || shop.accepted.has(command.id)) return
  try {
    // The argument applied(...) is worked out first, so a command that throws there is never kept.
    keep(shop, { kind: 'command', command }, applied(shop, command))
  } catch (error) {
    // Having nothing to expire is an ordinary day. Other errors are reported and not thrown, so
    // the timer goes on.
    if (!(error instanceof EngineError && error.code === 'PREPAID_NOTHING_TO_EXPIRE')) shop.report(error)
  }
}

export function prepaidRoutes(shop: Shop): Routes {
  // Without unref the timer alone would keep the process running.
  setInterval(() => recordExpired(shop), HOUR).unref()

  /** A till that doesn't hold a card asks for it by its fingerprint. */
  function lookUp({ query }: Call) {
    const card = cardLookup(shop.state, query.get('code') ?? '', new Date(shop.now()).toISOString())
    return card ?? refuse(404, 'UNKNOWN_CARD', 'No card has this code')
  }

  return { 'GET /api/value/lookup': [['owner', 'device', 'staff'], lookUp] }
}

export const prepaidReports = (shop: Shop): Reports => ({
  prepaid: (query) => prepaidReport(shop.state, { ...query, at: query.at || new Date(shop.now()).toISOString() }),
})
