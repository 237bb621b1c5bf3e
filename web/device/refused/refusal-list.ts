import { isPlainObject } from '../../../shared/core/validate.ts'
import type { RefusalRow } from '../../../shared/wire/refusal-row.ts'
import type { RejectedRow } from '../envelope.ts'
import type { ServerRequest } from '../transport.ts'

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
