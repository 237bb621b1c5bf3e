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
import { isServerUpToDate, type ReportReader } from '../device/report-access.ts'
import { withParams } from '../device/transport.ts'

/** Figures of accounts: the shop server knows their whole history, this device what was just written here. */

const PATH = '/api/reports'

export type ServedClient = ReportReader & Pick<Client, 'state' | 'request' | 'now'>

export function createServedAccounts(client: ServedClient) {
  /** Another till's clock may be ahead: what it wrote a minute ago is owed all the same. */
  function untilNow(): { at: string; to: string } {
    const at = client.now()
    return { at, to: new Date(Date.parse(at) + DAY_MS).toISOString() }
  }

  /** By this device alone. */
  const ownStatement = (accountId: string): AccountStatement => accountStatement(client.state, accountId, untilNow())

  async function statementOf(accountId: string): Promise<AccountStatement> {
    if (await isServerUpToDate(client)) {
      try {
        // Whoever runs one shop asks as its manager; the account is the same in all.
        const { activeStore: storeId } = client.page
        const asked = { kind: 'receivables', accountId, ...untilNow(), storeId }
        const answer = await client.request('GET', withParams(PATH, asked))
        const { statement } = answer as StatementAnswer
        if (statement) return statement
      } catch {
        // What this device holds says it as well as it can.
      }
    }
    return ownStatement(accountId)
  }

  async function receivables(filters: ReceivablesFilters): Promise<ReceivablesReport> {
    if (!(await isServerUpToDate(client))) return receivablesReport(client.state, filters)
    const answer = await client.request('GET', withParams(PATH, { kind: 'receivables', ...filters }))
    return answer as ReceivablesReport
  }

  return { ownStatement, statementOf, receivables }
}

export type ServedAccounts = ReturnType<typeof createServedAccounts>
