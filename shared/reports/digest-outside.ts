import { shiftDay } from '../core/business-day.ts'
import { pick } from '../core/json.ts'
import { sum } from '../core/money.ts'
import { finiteOr0, isPlainObject } from '../core/validate.ts'
import { pluginActive, runHooks } from '../schemas/hooks.ts'
import type { State } from '../state/model.ts'
import type { RefusalRow } from '../wire/refusal-row.ts'
import { report } from './summary.ts'
import { personOf } from './who.ts'

/** What a digest learns from elsewhere: the shop server, the calendar of taxes and the plugins. */

/** A refused sale as the server keeps it. */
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

/** What a plugin has to say. */
export interface DigestSection {
  kind: string
  title: string
  lines: string[]
}

/** What only the shop server knows. */
export interface ServerFacts {
  rejected?: readonly RejectedRow[] | null
  incidents?: { print?: unknown; payment?: unknown } | null
  integrations?: Partial<DigestIntegrations> | null
  closedMonths?: readonly string[] | null
}

/** A table is paid share by share, too. */
const TAKING = ['sale.complete', 'ticket.pay'] as const

/** Refused sales, each with who made it and what became of it, and refunds, whose money is below zero. */
export function refusedOfDay(state: State, given: readonly RejectedRow[] | null | undefined) {
  const rows: readonly RejectedRow[] | null = Array.isArray(given) ? given : null
  const refused = (...types: string[]) =>
    (rows ?? []).filter(({ accepted, type = '' }) => accepted !== true && types.includes(type))
  const pending = (...types: string[]) => {
    const open = refused(...types).filter(({ settled }) => !settled)
    return {
      count: open.length,
      amount: sum(open, (row) => finiteOr0(row.amount)),
      cash: sum(open, (row) => finiteOr0(row.cash)),
    }
  }
  const refusedRefunds = pending('sale.refund', 'ticket.refundPayment')
  const refusedSales = refused(...TAKING).map(({ actor, amount, cash, settled }) => {
    const money = { amount: finiteOr0(amount), cash: finiteOr0(cash) }
    return { staff: personOf(state, actor), ...money, outcome: settled ?? ('open' as const) }
  })
  return {
    // Null where the device can't know.
    rejected: rows && pending(...TAKING),
    ...(refusedSales.length && { refusedSales }),
    ...(refusedRefunds.count && { refusedRefunds }),
  }
}

/** On the last day of a month, the month whose taxes are still to close. */
export function fiscalReminder(
  state: State,
  storeId: string,
  day: string,
  closedMonths: readonly string[] | null = null,
): { month: string } | null {
  const month = day.slice(0, 7)
  const due = pluginActive(state, 'l10n_id', storeId) && shiftDay(day, 1).endsWith('-01')
  return due && !closedMonths?.includes(month) ? { month } : null
}

export function integrationsOf(given: Partial<DigestIntegrations> | null | undefined): DigestIntegrations | null {
  const webhooksDisabled = (given?.webhooksDisabled ?? []).map((row) => pick(row, ['id', 'url', 'disabledAt']))
  const keysExpired = (given?.keysExpired ?? []).map((row) => pick(row, ['id', 'name', 'prefix', 'expiresAt']))
  return webhooksDisabled.length || keysExpired.length ? { webhooksDisabled, keysExpired } : null
}

export function incidentsOf(given: ServerFacts['incidents']) {
  const count = (value: unknown) => Math.max(0, Math.trunc(Number(value)) || 0)
  return given ? { print: count(given.print), payment: count(given.payment) } : null
}

/**
 * What plugins add; a row without a title and lines of its own is left out. The report comes with the question, so that a
 * till that never asks doesn't download it.
 */
export function pluginDigestRows(state: State, storeId: string, day: string): DigestSection[] {
  const rows: unknown = runHooks<unknown>('digest.section', state, [], { storeId, day, report })
  return (Array.isArray(rows) ? rows : []).flatMap((row: unknown) => {
    if (!isPlainObject(row)) return []
    const { kind, title, lines } = row
    const whole = typeof kind === 'string' && kind.includes('.') && typeof title === 'string'
    return whole && Array.isArray(lines) && lines.length ? { kind, title, lines: lines.map(String) } : []
  })
}
