import { isPlainObject } from '../../shared/core/validate.ts'
import { completeState } from '../../shared/setup/new-shop.ts'
import type { ActionTable, Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { dayOf } from '../client/page-memory.ts'
import type { Envelope } from '../device/envelope.ts'
import { markExported, quarantine } from '../device/refused/quarantine.ts'
import type { EnvelopeStorage } from '../device/store/storage.ts'
import { formatNumber, t } from '../i18n.ts'
import { notice } from '../ui/states.ts'
import { pickFile, saveFile } from './files.ts'

/** Saves the whole workspace as one file. Signing out may erase refused commands only once they are in one. */

export const MAX_BACKUP_BYTES = 30 * 1024 * 1024

const isList = (value: unknown): value is unknown[] => Array.isArray(value)

/**
 * Left out at any depth, because files get passed on: a grant signs in as its member, a short PIN can be found from its
 * hash in minutes, and queued print jobs may hold card codes.
 */
const SECRET_KEYS = ['grant', 'grants', 'pinHash', 'pinSalt', 'hwIntents']
/** For `JSON.stringify`. Lists that are stored in pieces append an index to the key. */
const withoutSecrets = (key: string, value: unknown) =>
  SECRET_KEYS.includes(key.split('.')[0] ?? '') ? undefined : value

function isQueuedCommand(entry: unknown): boolean {
  return isPlainObject(entry) && Boolean(entry.id) && Boolean(entry.type) && isPlainObject(entry.data)
}

/** Throws the text to show if the file is no valid backup. */
export function readBackup(text: string): Envelope {
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch {
    throw new Error(t('backup.invalidJson'))
  }
  // Backups made during training keep the real shop in `trainingOf`.
  if (isPlainObject(value) && isPlainObject(value.trainingOf)) value = value.trainingOf
  const { state, outbox } = isPlainObject(value) ? value : {}
  const isComplete =
    isPlainObject(state) && [state.items, state.sales, state.stores].every(isList) && isPlainObject(state.settings)
  if (!isComplete || !isList(outbox) || !outbox.every(isQueuedCommand)) throw new Error(t('backup.invalid'))
  return { ...(value as Envelope), state: completeState(state) }
}

/** Damaged JSON stays text, without its secrets. */
function parseRows(text: unknown): unknown {
  if (typeof text !== 'string') return text
  try {
    return JSON.parse(text)
  } catch {
    return text.replace(/"(grant|pinHash|pinSalt|payload)":"(\\.|[^"\\])*"?/g, '')
  }
}

interface BackupDeps {
  document: Document
  storage: Pick<EnvelopeStorage, 'salvage' | 'repair'>
  resetBasket(): void
}

type BackupClient = Pick<Client, 'envelope' | 'persist' | 'now' | OpensSheets>

export function createBackup(client: BackupClient, { document, storage, resetBasket }: BackupDeps) {
  /** For a workspace that can't be opened, so that its sales can still be read. */
  async function readableRows(): Promise<object> {
    const rows = Object.entries(await storage.salvage()).map(([name, text]) => [name, parseRows(text)])
    return Object.fromEntries(rows)
  }

  /** Also marks the refused commands as saved, so that signing out may delete them. */
  async function exportBackup(): Promise<void> {
    const { envelope } = client
    const exportedAt = client.now()
    const data = envelope ?? (await readableRows())
    const content = JSON.stringify({ ...data, exportedAt }, withoutSecrets, 2)
    saveFile(document, `tobrena-${t('backup.fileSlug')}-${dayOf(exportedAt)}.json`, content, 'application/json')
    client.toast(t('backup.exported'))
    if (!envelope) await storage.repair()
    // Refusals that arrive during the export aren't in the file.
    const unsavedRefusals = (envelope?.rejected ?? []).filter((row) => !row.exported)
    // If the address now belongs to another shop, the queue can never be sent. It is in this backup, so signing out may
    // delete it.
    const unsendable = envelope?.elsewhere
      ? envelope.outbox.map(({ id }) => ({ id, code: 'OTHER_SHOP', status: 409 }))
      : []
    const savedIds = [...unsavedRefusals, ...unsendable].map(({ id }) => id)
    if (savedIds.length)
      await client.persist((latest) => markExported(quarantine(latest, unsendable, exportedAt), savedIds))
  }

  /** Asks first, and replaces only the data of the demo. */
  async function importBackup(): Promise<void> {
    const file = await pickFile(document, 'application/json,.json')
    if (!file) return
    if (file.size > MAX_BACKUP_BYTES) throw new Error(t('backup.tooLarge'))
    const backup = readBackup(await file.text())
    const { envelope } = client
    if (!envelope?.demo) throw new Error(t(backup.demo ? 'backup.demoIntoReal' : 'backup.serverOnly'))
    const count = (key: 'common.items' | 'backup.sales', rows: readonly unknown[]) =>
      t(key, { count: formatNumber(rows.length) })
    const { items, sales } = backup.state
    const text = `${t('backup.restoreNotice')} ${count('common.items', items)}, ${count('backup.sales', sales)}.`
    client.showModal(
      t('backup.restoreTitle'),
      notice(text, 'warn'),
      async () => {
        await client.persist({ ...backup, demo: true, deviceId: envelope.deviceId })
        resetBasket()
        finishSheet(client, t('backup.restored'))
      },
      { submit: t('backup.restoreSubmit') },
    )
  }

  const actions: ActionTable = { 'export-backup': exportBackup, 'import-backup': importBackup }
  return { exportBackup, importBackup, actions }
}
