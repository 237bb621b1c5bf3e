/*
 * Opens a sheet for receiving goods and saves it as a purchase receipt. The form can be tried out
 * first: the delivery is applied locally, and the unit costs before and after it are listed in the
 * sheet. Saving goes through the same trial, so a delivery that the engine refuses locally is
 * never sent. Opening the sheet sets the document's id, which the preview, the saved command and
 * the receipt shown at the end all share.
 */
import { findById } from '../../shared/core/validate.ts'
import { applyCommand } from '../../shared/engine/apply.ts'
import type { Item } from '../../shared/schemas/items.ts'
import type { State } from '../../shared/state/model.ts'
import { costOf } from '../../shared/stock/average-cost.ts'
import { slotVariant } from '../../shared/stock/ledger.ts'
import type { Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { t } from '../i18n.ts'
import { field, fieldGroup } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { fill, html, type Markup } from '../ui/html.ts'
import { ghost, listGroup, listRow, summaryRow } from '../ui/kit.ts'
import { CHARGE_SCREEN, chargeFields, readCharges } from './charge-rows.ts'
import type { DocumentLines } from './document-lines.ts'
import { canWriteStock, writableStores } from './stock-access.ts'
import { lineName } from './stock-words.ts'

/** Sheet for receiving goods with their charges. It can show the new average costs before anything is saved. */

type ReceptionClient = Pick<
  Client,
  | 'state'
  | 'envelope'
  | 'page'
  | 'money'
  | 'can'
  | 'command'
  | 'showModal'
  | 'closeModal'
  | 'render'
  | 'uid'
  | 'now'
  | 'actor'
>

interface ReceptionDeps {
  lines: Pick<DocumentLines, 'lineList' | 'readLines' | 'scanDocument'>
  showReceipt(id: string): void
}

export function createReception(client: ReceptionClient, { lines, showReceipt }: ReceptionDeps) {
  // Id of the receipt being written. Each opening of the sheet sets a new one. Repeated previews
  // and the save keep it, which lets `updatePreview` find its receipt in the new state.
  let documentId = ''

  // Builds the receipt's data from the form as it is now. An empty supplier is left out, while an
  // empty reference or note is sent as an empty text.
  function readForm(form: HTMLFormElement) {
    const text = (name: string) => formText(form, name)
    const supplierId = text('supplierId')
    return {
      ...({ id: documentId, type: 'purchase_receipt', status: 'received' } as const),
      storeId: text('storeId'),
      reference: text('reference'),
      note: text('note'),
      ...(supplierId && { supplierId }),
      lines: lines.readLines(form),
      ...readCharges(form),
    }
  }

  // Costs belong to an item's variant in a store, so the variant is resolved with `slotVariant`
  // before the cost is read.
  const currentUnitCost = (state: State, item: Item, storeId: string, variantId: string | null | undefined) =>
    costOf(state, item, storeId, slotVariant(item, storeId, variantId)).unitCost

  /**
   * Shows the new unit costs, and returns the form's data. Applies the delivery to a copy of the state, so that a
   * refusal comes before anything is sent.
   */
  function updatePreview(form: HTMLFormElement): ReturnType<typeof readForm> {
    const { state, money } = client
    const data = readForm(form)
    // A refusal throws here. The preview is then not redrawn, and `submit` ends before its
    // command.
    const next = applyCommand(state, {
      id: documentId,
      type: 'document.save',
      data,
      actor: client.actor(),
      deviceId: client.envelope?.deviceId,
      at: client.now(),
    })
    // Reads the receipt from the new state, since the unit costs and the amount to pay are taken
    // from the applied document, not from the form.
    const receipt = findById(next.documents, documentId)
    if (receipt?.type !== 'purchase_receipt') return data
    const rows = receipt.lines.flatMap((line) => {
      // The same item is needed from both states: the old one gives the cost before the delivery,
      // the new one the cost after it. A line whose item is missing in either gets no row.
      const [before, after] = [findById(state.items, line.itemId), findById(next.items, line.itemId)]
      if (!before || !after) return []
      const change = {
        before: money(currentUnitCost(state, before, receipt.storeId, line.variantId)),
        after: money(currentUnitCost(next, after, receipt.storeId, line.variantId)),
      }
      // The unit cost of this delivery, next to the change of the average. The two differ if older
      // stock had another cost.
      const trailing = html`<b class="amount">${money(line.unitCost ?? 0)}</b>`
      return listRow({ title: lineName(state, line), subtitle: t('stockcard.costChange', change), trailing })
    })
    const total = summaryRow(t('stockcard.totalPaid'), money(receipt.payable ?? 0), 'total')
    const container = form.querySelector('[data-cost-preview]')
    // Without a place for the preview, the data is still returned, so saving doesn't depend on it.
    if (container) fill(container, html`${listGroup(rows)}${total}`)
    return data
  }

  async function submit(form: HTMLFormElement): Promise<void> {
    // The preview runs again, as the form may have changed since the button was pressed, or the
    // button may never have been used.
    const data = updatePreview(form)
    // The sheet closes after the save has succeeded. If it fails, the sheet stays open with what
    // was typed.
    await client.command('document.save', data)
    client.closeModal()
    client.render()
    showReceipt(data.id)
  }

  function details(): Markup {
    const { suppliers } = client.state
    return fieldGroup(t('doc.section.details'), [
      field('reference', t('doc.reference'), '', 'text', { attrs: { maxlength: 120 } }),
      field('storeId', t('common.store'), client.page.activeStore, 'select', { options: writableStores(client) }),
      field('supplierId', t('common.supplier'), '', 'select', {
        options: [{ id: '', name: t('common.none') }, ...suppliers],
      }),
      field('note', t('common.note')),
    ])
  }

  // Does nothing for somebody who may not write stock.
  function openSheet(): void {
    if (!canWriteStock(client)) return
    // Has to come before the form can be previewed or submitted, since both use the id.
    documentId = client.uid()
    // This button starts the `stock-preview` action below, which fills the empty
    // `data-cost-preview` element. Neither saves anything.
    const check = ghost(t('stockcard.preview'), 'stock-preview', { attrs: { 'data-stock-card': 'preview' } })
    const body = html`${details()}${fieldGroup(t('doc.lines'), lines.lineList([], { costs: true }))}
      ${chargeFields()}${fieldGroup(t('stockcard.preview'), html`${check}<div class="cost-preview stack tight" data-cost-preview aria-live="polite"></div>`)}`
    client.showModal(t('stockcard.receive'), body, submit, {
      name: 'reception',
      wide: true,
      scan: lines.scanDocument,
      submit: t('stockcard.confirmReceipt'),
    })
  }

  return {
    actions: {
      'stock-receive': openSheet,
      'stock-preview': (button: HTMLElement) => {
        // The action gets just the button, so the form is found from it. Outside a form, nothing
        // happens.
        const form = button.closest('form')
        if (form) updatePreview(form)
      },
    },
    parts: [CHARGE_SCREEN],
  } satisfies Screen & Record<string, unknown>
}
