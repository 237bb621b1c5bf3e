import { isPlainObject } from '../../../shared/core/validate.ts'
import type { RefusalRow } from '../../../shared/wire/refusal-row.ts'
import type { RejectedRow } from '../envelope.ts'
import type { ServerRequest } from '../transport.ts'

export function localRow(row: RejectedRow, deviceId = ''): RefusalRow {
  const { id, command, code, message, status, at, sale, part, resolution } = row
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
    ...(resolution && { settled: resolution.how }),
  }
}

export interface RejectionEntry {
  path: string
  lastSync: string
  pending: boolean
  rows: RefusalRow[] | null
  error: string
}

/** Reads the server's log once for each sync, and draws again when it has come; until then, what it said before stands. */
export function createRejectionList({ request, render }: { request: ServerRequest; render(): void }) {
  let current: RejectionEntry | null = null

  return function rejectionList(path: string, lastSync: string): RejectionEntry {
    if (current?.path !== path) current = null
    if (current?.lastSync === lastSync) return current
    const entry: RejectionEntry = { path, lastSync, pending: true, rows: current?.rows ?? null, error: '' }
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
