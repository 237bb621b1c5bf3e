import { csv } from '../../shared/core/csv.ts'
import { isPlainObject } from '../../shared/core/validate.ts'
import type { Client } from '../client/client.ts'
import { dayOf } from '../client/page-memory.ts'
import { partialHistory } from '../device/fetched-receipts.ts'
import { bringServerUpToDate, type ReportReader } from '../device/report-access.ts'
import { withParams } from '../device/transport.ts'
import { formatDate, t } from '../i18n.ts'
import { download } from './files.ts'

/**
 * Downloads a table for the accountant: all years from the shop server or, if that fails, the device's own rows with
 * the date they begin on.
 */

type FileClient = ReportReader & Pick<Client, 'state' | 'request'>

export async function downloadAccountantFile(
  client: FileClient,
  document: Document,
  { name, query, createLocalTable }: { name: string; query: Record<string, string>; createLocalTable(): string },
): Promise<void> {
  const save = (text: string, suffix = '') => download(document, `${name}${suffix}.csv`, text, 'text/csv;charset=utf-8')
  if (await bringServerUpToDate(client)) {
    try {
      const answer = await client.request('GET', withParams('/api/reports', query))
      if (isPlainObject(answer) && typeof answer.content === 'string') return save(answer.content)
    } catch {
      // Fall back to the device's own rows.
    }
  }
  const from = String(client.state.history?.from ?? '')
  if (!partialHistory(client.state)) return save(createLocalTable())
  const note = csv([[t('history.fileSince', { date: formatDate(from, { dateStyle: 'long' }) })]])
  save(`${createLocalTable().trimEnd()}\r\n${note.slice(1)}`, `-${t('history.since')}-${dayOf(from)}`)
}
