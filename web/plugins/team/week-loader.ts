import { shiftDay } from '../../../shared/core/business-day.ts'
import type { TimeEntry } from '../../../shared/plugins/team/rows.ts'
import { witaDay } from '../../../shared/plugins/team/wita.ts'
import { TIMESHEET_DAYS } from '../../../shared/state/lists.ts'
import type { Client } from '../../client/client.ts'
import { createSyncCache } from '../../device/sync-cache.ts'
import { withParams } from '../../device/transport.ts'

/** Loads weeks that this device no longer stores from the server. */

type OlderClient = Pick<Client, 'state' | 'envelope' | 'request' | 'render' | 'errorText' | 'now'>

interface Week {
  entries: readonly TimeEntry[]
  /** Reason why the entries are missing. */
  error?: string
  loading?: true
}

export function createWeekLoader(client: OlderClient) {
  const { ask } = createSyncCache(client)

  /**
   * True if this device has the week, or if no server has more of it: in a demo, in a shop without older history, and
   * with another server.
   */
  function hasWeek(start: string): boolean {
    const oldestDay = shiftDay(witaDay(client.now()), 1 - TIMESHEET_DAYS)
    const { envelope, state } = client
    return !envelope?.shop || !state.history || start > oldestDay
  }

  return function loadWeek(start: string): Week {
    if (hasWeek(start)) return { entries: client.state.timeEntries ?? [] }
    const { value, error, pending } = ask<Week>(withParams('/api/timesheet', { week: start }))
    return { entries: value?.entries ?? [], ...(error && { error }), ...(pending && { loading: true }) }
  }
}
