import { shiftDay } from '../../../shared/core/business-day.ts'
import type { TimeEntry } from '../../../shared/plugins/team/rows.ts'
import { witaDay } from '../../../shared/plugins/team/wita.ts'
import { TIMESHEET_DAYS } from '../../../shared/state/lists.ts'
import type { Client } from '../../app/client.ts'
import { withParams } from '../../device/transport.ts'

/** Weeks that this device no longer holds, asked of the server when somebody looks at them. */

type OlderClient = Pick<Client, 'state' | 'envelope' | 'request' | 'render' | 'errorText' | 'networkDown' | 'now'>

export interface Week {
  entries: readonly TimeEntry[]
  /** Why they are not there. */
  error?: string
  loading?: true
}

export function createOlderWeeks(client: OlderClient) {
  const weeks = new Map<string, Week & { sync: string }>()

  /** A shop that has kept little, and a demo, hold every week there is. */
  function holds(start: string): boolean {
    const first = shiftDay(witaDay(client.now()), 1 - TIMESHEET_DAYS)
    return client.envelope?.demo === true || !client.state.history || start > first
  }

  async function load(start: string, sync: string): Promise<void> {
    try {
      const { entries } = (await client.request('GET', withParams('/api/timesheet', { week: start }))) as Week
      weeks.set(start, { entries, sync })
    } catch (error) {
      weeks.set(start, { entries: weeks.get(start)?.entries ?? [], error: client.errorText(error), sync })
    }
    client.render()
  }

  return function weekOf(start: string): Week {
    if (holds(start)) return { entries: client.state.timeEntries ?? [] }
    const sync = client.envelope?.lastSync ?? ''
    const known = weeks.get(start)
    if (known?.sync === sync) return known
    const asked = { entries: known?.entries ?? [], sync, loading: true } as const
    weeks.set(start, asked)
    void load(start, sync)
    return asked
  }
}
