import {
  type AccountStatement,
  accountStatement,
  type ReceivablesReport,
  type ReportFilters,
  receivablesReport,
  type StatementAnswer,
} from '../../shared/accounts/statement.ts'
import type { Client } from '../app/client.ts'
import { serverReports } from '../device/report-access.ts'
import { withParams } from '../device/transport.ts'

/** Figures of accounts: the shop server knows their whole history, this device what was just written here. */

const FRESH_MS = 60_000
const PATH = '/api/reports'

export type ServedClient = Pick<
  Client,
  'state' | 'envelope' | 'page' | 'request' | 'networkDown' | 'actor' | 'role' | 'can' | 'now'
>

export function createServedAccounts(client: ServedClient) {
  let lastWrite = 0
  const now = () => Date.parse(client.now())
  /** A command may still be on its way: for a minute this device knows better than the server. */
  const asksServer = () => serverReports(client) && !client.networkDown() && now() - lastWrite >= FRESH_MS

  async function statementOf(accountId: string): Promise<AccountStatement> {
    const at = client.now()
    if (asksServer()) {
      try {
        // Whoever runs one shop asks as its manager; the account is the same in all.
        const { activeStore: storeId } = client.page
        const answer = await client.request('GET', withParams(PATH, { kind: 'receivables', accountId, at, storeId }))
        const { statement } = answer as unknown as StatementAnswer
        if (statement) return statement
      } catch {
        // What this device holds says it as well as it can.
      }
    }
    return accountStatement(client.state, accountId, { to: at, at })
  }

  async function receivables(filters: ReportFilters): Promise<ReceivablesReport> {
    if (!asksServer()) return receivablesReport(client.state, filters)
    const answer = await client.request('GET', withParams(PATH, { kind: 'receivables', ...filters }))
    return answer as unknown as ReceivablesReport
  }

  return {
    statementOf,
    receivables,
    asksServer,
    /** Something was written here. */
    wrote() {
      lastWrite = now()
    },
    /** The server is asked again, however short ago that was. */
    refresh() {
      lastWrite = 0
    },
  }
}

export type ServedAccounts = ReturnType<typeof createServedAccounts>
