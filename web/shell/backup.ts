import { isPlainObject } from '../../shared/core/validate.ts'
import { wholeState } from '../../shared/setup/new-shop.ts'
import type { ActionTable, Client, OpensSheets } from '../client/client.ts'
import { dayOf } from '../client/page-memory.ts'
import { finishSheet } from '../client/sheet-done.ts'
import type { Envelope } from '../device/envelope.ts'
import { markExported, quarantine } from '../device/refused/quarantine.ts'
import type { EnvelopeStorage } from '../device/store/storage.ts'
import { formatNumber, t } from '../i18n.ts'
import { notice } from '../ui/states.ts'
import { pickFile, saveFile } from './files.ts'

/** The whole workspace as one file: refused work leaves the device only inside one. */

export const MAX_BACKUP_BYTES = 30 * 1024 * 1024

const isList = (value: unknown): value is unknown[] => Array.isArray(value)

/**
 * A file travels. A grant opens the till in its member's name, a short PIN is found from its hash in minutes, and a paper that
 * still waits for its printer may hold the code of a card: none goes along, wherever it stands.
 */
const SECRETS = ['grant', 'grants', 'pinHash', 'pinSalt', 'hwIntents']
/** A list that is read in pieces has the place of its first row in its name. */
const withoutSecrets = (key: string, value: unknown) => (SECRETS.includes(key.split('.')[0] ?? '') ? undefined : value)

function isQueued(entry: unknown): boolean {
  return isPlainObject(entry) && Boolean(entry.id) && Boolean(entry.type) && isPlainObject(entry.data)
}

/** A backup that a workspace can be restored from, or the text that says why it is none. */
export function readBackup(text: string): Envelope {
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch {
    throw new Error(t('backup.invalidJson'))
  }
  // Saved while somebody practised: the shop itself is the workspace that was laid aside.
  if (isPlainObject(value) && isPlainObject(value.trainingOf)) value = value.trainingOf
  const { state, outbox } = isPlainObject(value) ? value : {}
  const whole =
    isPlainObject(state) && [state.items, state.sales, state.stores].every(isList) && isPlainObject(state.settings)
  if (!whole || !isList(outbox) || !outbox.every(isQueued)) throw new Error(t('backup.invalid'))
  return { ...(value as Envelope), state: wholeState(state) }
}

/** A piece as it was, or as much of it as there is. */
function pieceOf(text: unknown): unknown {
  if (typeof text !== 'string') return text
  try {
    return JSON.parse(text)
  } catch {
    return text.replace(/"(grant|pinHash|pinSalt|payload)":"(\\.|[^"\\])*"?/g, '')
  }
}

interface BackupDeps {
  page: Document
  storage: Pick<EnvelopeStorage, 'salvage' | 'repair'>
  resetBasket(): void
}

type BackupClient = Pick<Client, 'envelope' | 'persist' | 'showError' | 'now' | OpensSheets>

export function createBackup(client: BackupClient, { page, storage, resetBasket }: BackupDeps) {
  /** The rows of a workspace that doesn't open, so that somebody can read what was sold. */
  async function readableRows(): Promise<object> {
    const rows = Object.entries(await storage.salvage()).map(([name, text]) => [name, pieceOf(text)])
    return Object.fromEntries(rows)
  }

  async function exportBackup(): Promise<void> {
    const { envelope } = client
    const exportedAt = client.now()
    const kept = envelope ?? (await readableRows())
    const content = JSON.stringify({ ...kept, exportedAt }, withoutSecrets, 2)
    saveFile(page, `tobrena-${t('backup.fileSlug')}-${dayOf(exportedAt)}.json`, content, 'application/json')
    client.toast(t('backup.exported'))
    if (!envelope) await storage.repair()
    // A refusal that arrives while the file is written is in no backup.
    const refused = (envelope?.rejected ?? []).filter((row) => !row.exported)
    // Where another shop's server answers by now, the queue would never leave. It is in this backup, so a sign-out may erase it.
    const stuck = envelope?.elsewhere ? envelope.outbox.map(({ id }) => ({ id, code: 'OTHER_SHOP', status: 409 })) : []
    const saved = [...refused, ...stuck].map(({ id }) => id)
    if (saved.length) await client.persist((latest) => markExported(quarantine(latest, stuck, exportedAt), saved))
  }

  async function importBackup(): Promise<void> {
    const file = await pickFile(page, 'application/json,.json')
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
