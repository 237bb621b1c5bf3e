/*
 * Opens a sheet for moving goods between two stores and sends its content as a single
 * stock.transfer command. stockTransfer makes sure that there are two stores to choose from and
 * draws the fields; submit reads them back by the same names, and the lines through the object
 * that drew them.
 */
import type { Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { t } from '../i18n.ts'
import { field, fieldGroup } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { html } from '../ui/html.ts'
import type { DocumentLines } from './document-lines.ts'
import { writableStores } from './stock-access.ts'

/** Sheet to move goods between two stores in one step, for members who may change the stock of both. */

type TransferClient = Pick<Client, 'state' | 'actor' | 'page' | 'command' | OpensSheets>

export function createStockTransfer(
  client: TransferClient,
  lines: Pick<DocumentLines, 'lineList' | 'readLines' | 'scanDocument'>,
) {
  async function submit(form: HTMLFormElement): Promise<void> {
    const [fromStoreId, toStoreId] = [formText(form, 'fromStoreId'), formText(form, 'toStoreId')]
    const goods = { lines: lines.readLines(form), note: formText(form, 'note') }
    // The sheet is finished only once the command has succeeded. If it is rejected, the entered
    // lines remain.
    await client.command('stock.transfer', { fromStoreId, toStoreId, ...goods })
    finishSheet(client, t('stock.transferred'))
  }

  /** Opens the sheet. */
  function stockTransfer(): void {
    const { state, page } = client
    // The first check concerns the number of stores, the next one the member's rights, so each
    // case has its own message.
    if (state.stores.length < 2) throw new Error(t('stock.needTwoStores'))
    const options = writableStores(client)
    if (options.length < 2) throw new Error(t('error.STOCK_OTHER_SHOP'))
    // Suggests the first writable store other than the active one, so the sheet doesn't start with
    // the same store on both sides.
    const destinationId = options.find(({ id }) => id !== page.activeStore)?.id
    const stores = [
      field('fromStoreId', t('stock.fromStore'), page.activeStore, 'select', { options }),
      field('toStoreId', t('stock.toStore'), destinationId, 'select', { options }),
    ]
    const body = html`${fieldGroup(t('doc.section.details'), stores)}${fieldGroup(t('doc.lines'), lines.lineList([], { costs: false }))}
      ${field('note', t('common.note'), '', 'textarea', { full: true })}`
    client.showModal(t('stock.transferTitle'), body, submit, {
      name: 'stock-transfer',
      wide: true,
      scan: lines.scanDocument,
    })
  }

  return { actions: { 'stock-transfer': stockTransfer } }
}
