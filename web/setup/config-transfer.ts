/*
 * Moves a shop's setup between shops as a JSON file. Export gets a config document from the local
 * state or the server and downloads it. Import parses a picked file, swaps known photos for the
 * shop's own references, chooses a store and shows a preview of the differences. Nothing changes
 * until the preview is submitted: only then does a plan made from the document, the store and the
 * ticked overwrite switches turn into commands.
 */
import { findById, isActive } from '../../shared/core/validate.ts'
import { type ConfigDocument, parseConfigFile, validateConfig } from '../../shared/setup/config-document.ts'
import { exportConfig } from '../../shared/setup/config-export.ts'
import { type ConfigDiff, configDiff, configPlan, type DiffEntry, diffByArea } from '../../shared/setup/config-plan.ts'
import type { Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import type { Screen } from '../client/screen.ts'
import { isMediaRef, mediaRefOf } from '../device/media.ts'
import { type TextKey, t } from '../i18n.ts'
import { download, pickFile } from '../shell/files.ts'
import { switchRow } from '../ui/fields.ts'
import { formValues } from '../ui/forms.ts'
import { html, type Markup } from '../ui/html.ts'
import { notice } from '../ui/states.ts'
import { fieldLabel, fieldLabels, transferLabel } from './plan-texts.ts'
import { runPlan } from './run-plan.ts'

/** Exports the setup of this shop as a file, and imports that of another one after a preview. */

const SHEET = 'config-import'
/**
 * Starts the form name of each overwrite switch. The submit handler finds the switches by this
 * prefix and cuts it off again, so both places must use the same text.
 */
const OVERWRITE = 'overwrite:'
/** New rows shown in each area: a catalogue may have thousands. */
const MAX_NEW_ROWS = 50

type TransferClient = Pick<Client, 'state' | 'envelope' | 'request' | 'command' | 'now' | OpensSheets>

export function createConfigTransfer(client: TransferClient, { page }: { page: Document }) {
  async function exportFile(): Promise<void> {
    // A demo workspace exports from the state in memory, any other asks the server. If that
    // request fails, the error leaves this method before the download and the toast.
    const doc = client.envelope?.demo
      ? exportConfig(client.state, { at: client.now() })
      : validateConfig(await client.request('GET', '/api/config/export'))
    // Keeps the first ten characters of the time, so "2031-04-05T08:00:00Z" gives "2031-04-05". A
    // missing or empty time gives "export".
    const name = `tobrena-config-${doc.exportedAt?.slice(0, 10) || 'export'}.json`
    download(page, name, `${JSON.stringify(doc, null, 2)}\n`, 'application/json')
    client.toast(t('configx.exported'))
  }

  /**
   * Replaces photos that the shop already has by its references to them, so that they don't count as changes. A file
   * holds photos whole; the server names them by a hash.
   */
  async function withStoredPhotos(doc: ConfigDocument): Promise<ConfigDocument> {
    // Browsers compute hashes on secure pages only.
    if (!doc.catalogue?.items || !globalThis.isSecureContext) return doc
    const items = doc.catalogue.items.map(async (row) => {
      // An item that this shop doesn't have leaves `imageUrl` undefined here, and its row then
      // keeps the photo from the file.
      const { imageUrl } = findById(client.state.items, row.id) ?? {}
      const isEncoded = typeof row.imageUrl === 'string' && row.imageUrl.startsWith('data:')
      // The hash comes last because it is the costly part: it is computed only if the file holds a
      // whole photo and the shop's item has a reference to compare it with.
      const isStored = isEncoded && isMediaRef(imageUrl) && (await mediaRefOf(String(row.imageUrl))) === imageUrl
      return isStored ? { ...row, imageUrl } : row
    })
    // Copies the document and its catalogue instead of changing them. `Promise.all` keeps the rows
    // in the order of the file.
    return { ...doc, catalogue: { ...doc.catalogue, items: await Promise.all(items) } }
  }

  /** Lets the owner pick a file, and shows what it would change. */
  async function importFile(): Promise<void> {
    const file = await pickFile(page, 'application/json,.json')
    if (!file) return
    const doc = await withStoredPhotos(parseConfigFile(await file.text()))
    const stores = client.state.stores.filter(isActive)
    // A document without a store id targets no store. One with an id targets the active store of
    // that id, or else the first active store, since ids of another shop may not exist here.
    const target = doc.storeId === undefined ? undefined : (findById(stores, doc.storeId) ?? stores[0])
    showPreview(doc, target?.id ?? null)
  }

  /** Lists the differences in one area. Unchanged rows are only counted. */
  function areaMarkup(area: string, entries: ConfigDiff, doc: ConfigDocument): Markup {
    const label = (entry: DiffEntry) => transferLabel(entry, doc, client.state)
    const fields = (entry: DiffEntry) => t('configx.fields', { fields: fieldLabels(entry.fields) })
    const row = (title: string, status: string) =>
      html`<li><span class="transfer-name">${title}</span><span class="transfer-note">${status}</span></li>`
    const added = entries.add.slice(0, MAX_NEW_ROWS).map((entry) => row(label(entry), t('configx.add')))
    // With 120 new rows, 50 are listed and the row after them counts the other 70. The limit
    // affects the preview only; the plan is made from the whole document.
    const hiddenCount = entries.add.length - added.length
    const changed = entries.change.filter((entry) => !entry.local).map((entry) => row(label(entry), fields(entry)))
    const ignored = entries.ignored.map((entry) => {
      const reason = t(`configx.reason.${entry.reason ?? 'field'}`, { field: fieldLabel(entry.field ?? '') })
      return row(label(entry), `${t('configx.ignored')} · ${reason}`)
    })
    const hiddenRow = hiddenCount > 0 && row(t('import.moreErrors', { count: hiddenCount }), t('configx.add'))
    // Changes marked `local` are left out of the plain list above and get a switch each, so that
    // the owner decides on them one by one.
    const overwriteSwitches = entries.change
      .filter((entry) => entry.local)
      .map((entry) =>
        switchRow({
          name: `${OVERWRITE}${area}:${entry.ref}`,
          label: label(entry),
          help: t('configx.local', { fields: fieldLabels(entry.fields) }),
        }),
      )
    const same = entries.same.length
    const rows = [...added, hiddenRow, ...changed, ...ignored]
    return html`<section class="transfer-area"><h3>${t(`configx.area.${area}` as TextKey)}${
      same > 0 && html`<span class="transfer-note">${t('configx.sameCount', { count: same })}</span>`
    }</h3><ul class="plan">${rows}</ul>${overwriteSwitches}</section>`
  }

  function showPreview(doc: ConfigDocument, storeId: string | null): void {
    const diff = configDiff(client.state, doc, storeId)
    const { add, change, same } = diff
    const store = findById(client.state.stores, storeId)
    // Counts local changes too: three changes of which one is local appear as two rows and one
    // switch.
    const summary = t('configx.summary', { add: add.length, change: change.length, same: same.length })
    const body = html`<p class="muted">${t('configx.importHelp')}</p>
      ${store && html`<p><b>${t('configx.onStore', { store: store.name || store.id })}</b></p>`}
      ${notice(add.length || change.length ? summary : t('configx.nothing'))}
      ${diffByArea(diff).map(([area, entries]) => areaMarkup(area, entries, doc))}`
    const submit = async (form: HTMLFormElement) => {
      // Keeps the names of the ticked switches. A switch named "overwrite:items:tea" passes
      // "items:tea" to the plan; only the prefix is cut, so later colons stay.
      const ticked = Object.entries(formValues(form)).filter(
        ([name, value]) => name.startsWith(OVERWRITE) && value === true,
      )
      const overwrite = ticked.map(([name]) => name.slice(OVERWRITE.length))
      // Plans against the state at the time of submitting, which may have moved on since the
      // preview was drawn.
      const { commands } = configPlan(client.state, doc, storeId, { overwrite })
      // Must finish before the sheet closes: if it throws, neither the closing nor the message
      // follows.
      await runPlan(client, commands)
      finishSheet(client, t('configx.applied', { count: commands.length }))
    }
    client.showModal(t('configx.importTitle'), body, submit, { submit: t('configx.apply'), name: SHEET })
  }

  return { actions: { 'config-export': exportFile, 'config-import': importFile } } satisfies Screen
}
