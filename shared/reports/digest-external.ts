import { shiftDay } from '../core/business-day.ts'
import { pick } from '../core/json.ts'
import { sum } from '../core/money.ts'
import { finiteOr0, isPlainObject } from '../core/validate.ts'
import { pluginActive, runHooks } from '../schemas/hooks.ts'
import type { State } from '../state/model.ts'
import type { RefusalRow } from '../wire/refusal-row.ts'
import { personOf } from './people.ts'
import { report } from './summary.ts'

/** Parts of the digest that come from the shop server, the tax calendar and the plugins. */

/** A refused command as the server keeps it. */
interface RejectedRow {
  accepted?: boolean
  type?: string
  amount?: unknown
  cash?: unknown
  actor?: string
  settled?: RefusalRow['settled']
}

interface DigestIntegrations {
  webhooksDisabled: Array<{ id: string; url: string; disabledAt: string }>
  keysExpired: Array<{ id: string; name: string; prefix: string; expiresAt: string }>
}

/** A section that a plugin adds. */
export interface DigestSection {
  kind: string
  title: string
  lines: string[]
}

/** Facts that only the shop server has. */
export interface ServerFacts {
  rejected?: readonly RejectedRow[] | null
  incidents?: { print?: unknown; payment?: unknown } | null
  integrations?: Partial<DigestIntegrations> | null
  closedMonths?: readonly string[] | null
}

/** Includes shares that guests pay on an open ticket. */
const PAYMENT_COMMANDS = ['sale.complete', 'ticket.pay'] as const

/**
 * Refused sales, each with its author and outcome, and the totals of refused sales and refunds that nobody has settled
 * yet. Amounts of refunds are negative.
 */
export function refusalSummary(state: State, rejected: readonly RejectedRow[] | null | undefined) {
  const rows: readonly RejectedRow[] | null = Array.isArray(rejected) ? rejected : null
  const refusedOfTypes = (...types: string[]) =>
    (rows ?? []).filter(({ accepted, type = '' }) => accepted !== true && types.includes(type))
  const unsettledTotals = (...types: string[]) => {
    const unsettled = refusedOfTypes(...types).filter(({ settled }) => !settled)
    return {
      count: unsettled.length,
      amount: sum(unsettled, (row) => finiteOr0(row.amount)),
      cash: sum(unsettled, (row) => finiteOr0(row.cash)),
    }
  }
  const refusedRefunds = unsettledTotals('sale.refund', 'ticket.refundPayment')
  const refusedSales = refusedOfTypes(...PAYMENT_COMMANDS).map(({ actor, amount, cash, settled }) => {
    const money = { amount: finiteOr0(amount), cash: finiteOr0(cash) }
    return { staff: personOf(state, actor), ...money, outcome: settled ?? ('open' as const) }
  })
  return {
    // Null on a device, which can't know.
    rejected: rows && unsettledTotals(...PAYMENT_COMMANDS),
    ...(refusedSales.length && { refusedSales }),
    ...(refusedRefunds.count && { refusedRefunds }),
  }
}

/**
 * Returns the month if `day` is its last one and its taxes are still to close. Null otherwise, and in shops without the
 * tax plugin.
 */
export function fiscalReminder(
  state: State,
  storeId: string,
  day: string,
  closedMonths: readonly string[] | null = null,
): { month: string } | null {
  const month = day.slice(0, 7)
  const isDue = pluginActive(state, 'l10n_id', storeId) && shiftDay(day, 1).endsWith('-01')
  return isDue && !closedMonths?.includes(month) ? { month } : null
}

export function integrationFaults(
  integrations: Partial<DigestIntegrations> | null | undefined,
): DigestIntegrations | null {
  const webhooksDisabled = (integrations?.webhooksDisabled ?? []).map((row) => pick(row, ['id', 'url', 'disabledAt']))
  const keysExpired = (integrations?.keysExpired ?? []).map((row) => pick(row, ['id', 'name', 'prefix', 'expiresAt']))
  return webhooksDisabled.length || keysExpired.length ? { webhooksDisabled, keysExpired } : null
}

export function incidentCounts(incidents: ServerFacts['incidents']) {
  const parseCount = (value: unknown) => Math.max(0, Math.trunc(Number(value)) || 0)
  return incidents ? { print: parseCount(incidents.print), payment: parseCount(incidents.payment) } : null
}

/**
 * Sections that plugins add; incomplete ones are left out. Plugins receive `report` here instead of importing it, so
 * that a till without digests doesn't download it.
 */
export function pluginDigestSections(state: State, storeId: string, day: string): DigestSection[] {
  const rows: unknown = runHooks<unknown>('digest.section', state, [], { storeId, day, report })
  return (Array.isArray(rows) ? rows : []).flatMap((row: unknown) => {
    if (!isPlainObject(row)) return []
    const { kind, title, lines } = row
    const hasTitle = typeof kind === 'string' && kind.includes('.') && typeof title === 'string'
    return hasTitle && Array.isArray(lines) && lines.length ? { kind, title, lines: lines.map(String) } : []
  })
}
