import { shiftDay } from '../../../shared/core/business-day.ts'
import type { TimeEntry } from '../../../shared/plugins/team/rows.ts'
import { witaDay } from '../../../shared/plugins/team/wita.ts'
import { TIMESHEET_DAYS } from '../../../shared/state/lists.ts'
import type { Client } from '../../client/client.ts'
import { createSyncCache } from '../../device/sync-cache.ts'
import { withParams } from '../../device/transport.ts'

/** Weeks that this device no longer holds, asked of the server when somebody looks at them. */

type OlderClient = Pick<Client, 'state' | 'envelope' | 'request' | 'render' | 'errorText' | 'networkDown' | 'now'>

interface Week {
  entries: readonly TimeEntry[]
  /** Why they are not there. */
  error?: string
  loading?: true
}

export function createOlderWeeks(client: OlderClient) {
  const { ask } = createSyncCache(client)

  /** A shop that has kept little, a demo, and a server that somebody else wrote tell every week at once. */
  function holds(start: string): boolean {
    const first = shiftDay(witaDay(client.now()), 1 - TIMESHEET_DAYS)
    const { envelope, state } = client
    return !envelope?.shop || !state.history || start > first
  }

  return function weekOf(start: string): Week {
    if (holds(start)) return { entries: client.state.timeEntries ?? [] }
    const { value, error, pending } = ask<Week>(withParams('/api/timesheet', { week: start }))
    return { entries: value?.entries ?? [], ...(error && { error }), ...(pending && { loading: true }) }
  }
}
