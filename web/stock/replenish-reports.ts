import { isPlainObject } from '../../shared/core/validate.ts'
import type { State } from '../../shared/state/model.ts'
import { dormant } from '../../shared/stock/dormant.ts'
import { orderSuggestions } from '../../shared/stock/order-suggestions.ts'
import { replenishProposal } from '../../shared/stock/refill.ts'
import type { Client } from '../client/client.ts'
import { serverReports } from '../device/report-access.ts'
import { withParams } from '../device/transport.ts'

/** What restocking proposes: by the server, which knows every sale, or by what this device holds. */

export type ReplenishReportsClient = Pick<
  Client,
  'state' | 'envelope' | 'page' | 'request' | 'render' | 'networkDown' | 'actor' | 'role' | 'can' | 'now' | 'errorText'
>

const MAKERS = { replenish: replenishProposal, 'to-order': orderSuggestions, dormant }
type Kind = keyof typeof MAKERS
type ReportOf<K extends Kind> = ReturnType<(typeof MAKERS)[K]>

interface ReportParams {
  storeId: string
  sourceId?: string
  method?: string
  days?: number
}

/** Neither a value nor an error while it is being made. */
export interface Made<Report> {
  value?: Report
  error?: string
  /** Made of what this device holds, where the server was not to be asked. */
  here?: boolean
}

interface Kept extends Made<unknown> {
  state: State
  madeAt: number
}

/** Each sale changes the shop's state; nobody wants their list to change that often under their eyes. */
const KEPT_MS = 60_000

const afterPaint = () => new Promise((resolve) => setTimeout(resolve))

export function createReplenishReports(client: ReplenishReportsClient) {
  let reports = new Map<string, Kept>()

  async function served(kind: Kind, params: ReportParams & { at: string }): Promise<unknown> {
    if (client.networkDown() || !serverReports(client)) return null
    const answer = await client.request('GET', withParams('/api/reports', { kind, ...params })).catch(() => null)
    return isPlainObject(answer) && !answer.error ? answer : null
  }

  async function make(kind: Kind, params: ReportParams, kept: Kept): Promise<void> {
    const asked = { ...params, at: client.now() }
    try {
      await afterPaint()
      const answer = await served(kind, asked)
      kept.value = answer ?? MAKERS[kind](client.state, asked)
      kept.here = answer === null
    } catch (error) {
      kept.error = client.errorText(error)
    }
    client.render()
  }

  /** At once what is known; what is missing or old is made anew, and the page drawn again. */
  function report<K extends Kind>(kind: K, params: ReportParams): Made<ReportOf<K>> {
    const key = JSON.stringify([kind, params])
    const known = reports.get(key)
    const now = Date.parse(client.now())
    const holds = known && (known.error || known.state === client.state || now - known.madeAt < KEPT_MS)
    if (holds) return known as Made<ReportOf<K>>
    const kept: Kept = { state: client.state, madeAt: now, value: known?.value }
    reports.set(key, kept)
    void make(kind, params, kept)
    return kept as Made<ReportOf<K>>
  }

  /** After a change that the proposals depend on. */
  function forget(): void {
    reports = new Map()
  }

  /** Whoever comes back to the page may have put right elsewhere what it said. */
  function renew(): void {
    for (const [key, known] of reports) {
      if (known.state === client.state) continue
      if (known.error) reports.delete(key)
      else known.madeAt = 0
    }
  }

  return { report, forget, renew }
}

export type ReplenishReportsReader = ReturnType<typeof createReplenishReports>
