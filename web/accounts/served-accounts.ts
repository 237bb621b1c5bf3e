import {
  type AccountStatement,
  accountStatement,
  type ReceivablesFilters,
  type ReceivablesReport,
  receivablesReport,
  type StatementAnswer,
} from '../../shared/accounts/statement.ts'
import { DAY_MS } from '../../shared/core/time.ts'
import type { Client } from '../client/client.ts'
import { bringServerUpToDate, type ReportReader } from '../device/report-access.ts'
import { withParams } from '../device/transport.ts'

/** Figures of accounts: from the shop server, which knows their whole history, or else from this device. */

const PATH = '/api/reports'

export type ServedClient = ReportReader & Pick<Client, 'state' | 'request' | 'now'>

export function createServedAccounts(client: ServedClient) {
  /** Ends a day later, since another till's clock may be ahead of this one's. */
  function statementPeriod(): { at: string; to: string } {
    const at = client.now()
    return { at, to: new Date(Date.parse(at) + DAY_MS).toISOString() }
  }

  /** From this device's data alone. */
  const localStatement = (accountId: string): AccountStatement =>
    accountStatement(client.state, accountId, statementPeriod())

  /** From the shop server or, if that can't answer, from this device's data. */
  async function statementOf(accountId: string): Promise<AccountStatement> {
    if (await bringServerUpToDate(client)) {
      try {
        // Managers of one shop may only ask for that shop. The account's statement is the same in all.
        const { activeStore: storeId } = client.page
        const params = { kind: 'receivables', accountId, ...statementPeriod(), storeId }
        const answer = await client.request('GET', withParams(PATH, params))
        const { statement } = answer as StatementAnswer
        if (statement) return statement
      } catch {
        // This device's data has to do.
      }
    }
    return localStatement(accountId)
  }

  /** Uses this device's data only if the server can't be asked. Fails if the request fails. */
  async function receivables(filters: ReceivablesFilters): Promise<ReceivablesReport> {
    if (!(await bringServerUpToDate(client))) return receivablesReport(client.state, filters)
    const answer = await client.request('GET', withParams(PATH, { kind: 'receivables', ...filters }))
    return answer as ReceivablesReport
  }

  return { localStatement, statementOf, receivables }
}

export type ServedAccounts = ReturnType<typeof createServedAccounts>
