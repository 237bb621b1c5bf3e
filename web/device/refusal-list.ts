import { isPlainObject } from '../../shared/core/validate.ts'
import { t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { ghost, statusLine } from '../ui/kit.ts'
import type { RejectedRow } from './envelope.ts'
import { moneyTaken } from './refused-money.ts'
import type { ServerRequest } from './transport.ts'

/** One refusal as the owner's list shows it, from the server's log or from this till's own quarantine. */
export interface RefusalRow {
  commandId: string
  type: string
  code: string
  message: string
  status: number | null
  deviceId: string
  deviceName?: string
  number: string
  amount: number | null
  cash: number | null
  at: string
  rejectedAt: string
  accepted: boolean
}

export function localRow(row: RejectedRow, deviceId = ''): RefusalRow {
  const { id, command, code, message, status, at, sale, part } = row
  return {
    commandId: id,
    type: command?.type ?? '',
    code,
    message,
    status,
    deviceId: command?.deviceId ?? deviceId,
    number: typeof command?.data?.number === 'string' ? command.data.number : '',
    amount: sale?.total ?? part?.amount ?? null,
    cash: sale?.cash ?? part?.cash ?? null,
    at: command?.at ?? at,
    rejectedAt: at,
    accepted: false,
  }
}

export interface RejectionEntry {
  key: string
  pending: boolean
  rows: RefusalRow[] | null
  error: string
}

/** Reads the server's log once for each key, and draws again when it has come. */
export function createRejectionList({ request, render }: { request: ServerRequest; render(): void }) {
  let current: RejectionEntry | null = null

  return function rejectionList(key: string, path: string): RejectionEntry {
    if (current?.key === key) return current
    const entry: RejectionEntry = { key, pending: true, rows: null, error: '' }
    current = entry
    void request('GET', path)
      .then((answer) => {
        const rows = isPlainObject(answer) ? answer.rows : null
        entry.rows = Array.isArray(rows) ? rows : []
      })
      .catch((error: Error) => {
        entry.error = error.message
      })
      .then(() => {
        entry.pending = false
        if (current === entry) render()
      })
    return entry
  }
}

export interface MoneyBoxTools {
  money(amount: number): string
  methodName(id: string): string
  time(instant: string): string
}

/** What a refused command had taken, and the two ways to settle it. */
export function moneyBox(row: RejectedRow, { money, methodName, time }: MoneyBoxTools): Markup {
  const taken = moneyTaken(row)
  if (!taken) return html``
  if (row.resolution) {
    const { how, at } = row.resolution
    const text = t(how === 'returned' ? 'money.resolvedReturned' : 'money.resolvedRepaid', { time: time(at) })
    return html`<div class="money-box" data-resolved="${how}">${statusLine(text, 'ok')}</div>`
  }
  const method = taken.methodId ? methodName(taken.methodId) : '—'
  const proof = [taken.reference, taken.payer].filter(Boolean).join(' · ')
  const choice = (how: 'returned' | 'repaid') =>
    ghost(t(`money.${how}`), 'sync-money-resolve', { id: row.id, attrs: { 'data-how': how } })
  return html`<div class="money-box">
    ${statusLine(t('money.taken', { amount: money(taken.amount), method }), 'warn')}
    ${proof && html`<p class="money-proof">${proof}</p>`}
    <p>${t('money.toResolve')}</p>
    <div class="money-ways">${choice('returned')}${choice('repaid')}</div>
  </div>`
}
