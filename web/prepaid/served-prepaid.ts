import { type PrepaidReport, prepaidReport } from '../../shared/prepaid/report.ts'
import { cardRef, isCardCode } from '../../shared/value/cards.ts'
import type { Client } from '../client/client.ts'
import { type ReportReader, serverReports } from '../device/report-access.ts'
import { withParams } from '../device/transport.ts'

/** What was sold ahead and spent over the years: this device knows every balance, and the shop server how each came about. */

type ServedClient = ReportReader & Pick<Client, 'state' | 'request' | 'now'>

interface Asked {
  storeId?: string
  code?: string
}

const MAX_KEPT = 20

export function createServedPrepaid(client: ServedClient, arrived: () => void) {
  /** By what was asked, and how far this device was then; null while it is on its way. */
  const answers = new Map<string, PrepaidReport | null>()

  return function report(asked: Asked): PrepaidReport {
    const { state } = client
    const at = client.now()
    const { sales, valueReceipts = [], history } = state
    const key = JSON.stringify([asked, sales.length, valueReceipts.length, sales.at(-1)?.id])
    const known = answers.get(key)
    if (known) return known
    if (known === undefined && history?.partial && serverReports(client) && !client.networkDown()) {
      if (answers.size >= MAX_KEPT) answers.clear()
      answers.set(key, null)
      // Whatever passes an address on may write it down: an old card's own code never stands in one.
      const code = isCardCode(asked.code) ? cardRef(asked.code) : asked.code
      client.request('GET', withParams('/api/reports', { kind: 'prepaid', ...asked, code, at })).then(
        (answer) => {
          answers.set(key, answer as PrepaidReport)
          arrived()
        },
        // What this device holds says it as well as it can.
        () => undefined,
      )
    }
    return prepaidReport(state, { ...asked, at })
  }
}
