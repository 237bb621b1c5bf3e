import { isPlainObject } from '../../../shared/core/validate.ts'
import type { RefusalRow } from '../../../shared/wire/refusal-row.ts'
import type { RejectedRow } from '../envelope.ts'
import { createSyncCache } from '../sync-cache.ts'

/** A refusal of this device, as a row of the server's list. */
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

/** Reads the server's list of all tills' refusals. `rows` is null until it has arrived. */
export function createRejectionList(client: Parameters<typeof createSyncCache>[0]) {
  const { ask } = createSyncCache(client)
  return function rejectionList(path: string): { rows: RefusalRow[] | null; error: string } {
    const { value, error = '' } = ask(path)
    const rows = isPlainObject(value) && Array.isArray(value.rows) ? value.rows : []
    return { rows: value === undefined ? null : rows, error }
  }
}
