import { type PrepaidReport, prepaidReport } from '../../shared/prepaid/report.ts'
import { cardRef, isCardCode } from '../../shared/value/cards.ts'
import type { Client } from '../client/client.ts'
import { bringServerUpToDate, type ReportReader, serverReports } from '../device/report-access.ts'
import { withParams } from '../device/transport.ts'

/**
 * Loads the prepaid report. This device knows every balance, but only the shop server knows the movements of past
 * years.
 */

type ServedClient = ReportReader & Pick<Client, 'state' | 'request' | 'now'>

interface ServedReport extends PrepaidReport {
  /** Calculated on this device, which lacks older movements. */
  lacksMoves?: boolean
}

interface ReportQuery {
  storeId?: string
  code?: string
}

const MAX_CACHED = 20

export function createReportLoader(client: ServedClient, onAnswer: () => void) {
  /** By query and the device's state at that time. Null while the server is being asked. */
  const answers = new Map<string, PrepaidReport | null>()

  /** Returns this device's report until the server's has arrived, which `onAnswer` announces. */
  return function loadReport(query: ReportQuery): ServedReport {
    const { state } = client
    const at = client.now()
    const { sales, valueReceipts = [], history } = state
    const { reconnects } = client.page
    const key = JSON.stringify([query, sales.length, valueReceipts.length, sales.at(-1)?.id, reconnects])
    const cached = answers.get(key)
    if (cached) return cached
    if (cached === undefined && history?.partial && serverReports(client) && !client.networkDown()) {
      if (answers.size >= MAX_CACHED) answers.clear()
      answers.set(key, null)
      // Addresses may be logged on their way, so the code of an old card is never in one.
      const code = isCardCode(query.code) ? cardRef(query.code) : query.code
      const address = withParams('/api/reports', { kind: 'prepaid', ...query, code, at })
      const ask = async () => {
        // Otherwise the report would lack what was corrected here a moment ago.
        if (!(await bringServerUpToDate(client))) return
        answers.set(key, (await client.request('GET', address)) as PrepaidReport)
        onAnswer()
      }
      // If the server can't answer, this device's data has to do.
      ask().catch(() => undefined)
    }
    return { ...prepaidReport(state, { ...query, at }), lacksMoves: history?.partial === true }
  }
}
