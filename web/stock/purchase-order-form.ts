/*
 * Opens a sheet for ordering goods from a supplier and saves what was typed as a purchase order
 * with the status `ordered`. The button's action builds the fields and gives `submit` to the
 * modal. On submit, the lines are read and checked against the item's variants before the command
 * is sent, so a refused line saves nothing. The success message with the total comes after the
 * save.
 */
import { sum } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import type { Item } from '../../shared/schemas/items.ts'
import { stockValue } from '../../shared/stock/average-cost.ts'
import { slotVariant } from '../../shared/stock/ledger.ts'
import type { Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import type { Screen } from '../client/screen.ts'
import { t } from '../i18n.ts'
import { field, fieldGroup } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { html } from '../ui/html.ts'
import { primary } from '../ui/kit.ts'
import { empty } from '../ui/states.ts'
import type { DocumentLines, WrittenLine } from './document-lines.ts'
import { writableStores } from './stock-access.ts'
import { nextOrderNumber } from './stock-words.ts'

/** Sheet for a new purchase order. */

type OrderClient = Pick<Client, 'state' | 'actor' | 'page' | 'can' | 'command' | 'uid' | 'money' | OpensSheets>

export function createPurchaseOrderForm(
  client: OrderClient,
  lines: Pick<DocumentLines, 'lineList' | 'readLines' | 'scanDocument'>,
) {
  // Leaves out a cost of 0, so an unpriced line has no `cost` at all: `{ itemId, quantity: 3,
  // cost: 0 }` becomes `{ itemId, quantity: 3 }`.
  const toOrderLine = ({ cost = 0, ...line }: WrittenLine) => ({ ...line, ...(cost > 0 && { cost }) })

  async function submit(form: HTMLFormElement): Promise<void> {
    const supplierId = formText(form, 'supplierId')
    // The form has no field for the shop if only one can be chosen.
    const storeId = formText(form, 'storeId') || (writableStores(client)[0]?.id ?? client.page.activeStore)
    // Both may be empty. The spreads in the command then leave the field out instead of sending an
    // empty text.
    const [reference, note] = [formText(form, 'reference'), formText(form, 'note')]
    const orderLines = lines.readLines(form).map(toOrderLine)
    // The lines of an order can't change, and its delivery must enter the stock of a variant.
    for (const { itemId, variantId } of orderLines) {
      // The result isn't used: the call is here for its error, such as `VARIANT_REQUIRED`, which
      // ends `submit` before the command.
      slotVariant(findById(client.state.items, itemId) as Item, storeId, variantId)
    }
    // If the command is rejected, the error leaves `submit` here, so no success message appears.
    await client.command('document.save', {
      id: client.uid(),
      type: 'purchase_order',
      status: 'ordered',
      storeId,
      supplierId,
      lines: orderLines,
      ...(reference && { reference }),
      ...(note && { note }),
    })
    // Lines without a cost count with 0, so the total covers just the priced goods, while `count`
    // includes every line.
    const total = client.money(sum(orderLines, ({ quantity, cost = 0 }) => stockValue(quantity, cost)))
    finishSheet(client, `${t('rp.poCreated')} · ${t('rp.poSummary', { count: orderLines.length, total })}`)
  }

  /** Proposes the store of the page with the button, if that shows another one than the active store. */
  function openSheet({ dataset }: HTMLElement): void {
    const { state, page } = client
    // `||` rather than `??`, since an empty `data-id` must also fall back to the active store.
    const storeId = dataset.id || page.activeStore
    const { suppliers } = state
    // An order needs a supplier. Without one, the sheet shows a hint instead of the form, with no
    // submit handler and no footer. The button for a new supplier is there just for those who may
    // write the catalog.
    if (!suppliers.length) {
      const action =
        client.can('catalog.write') && primary(t('documents.newSupplier'), 'new-entity', 'suppliers', { icon: 'plus' })
      client.showModal(t('rp.poTitle'), empty(t('rp.noSuppliersYet'), t('rp.noSuppliersHint'), { action }), null, {
        footer: false,
        name: 'purchase-order',
      })
      return
    }
    // With fewer than two stores the field is left out, and `submit` works out the store itself.
    const stores = writableStores(client)
    // With one supplier, `only` is that one: it is preselected and there is no blank choice. With
    // two or more, `only` is undefined and a blank option comes first, so somebody has to choose.
    const [only] = suppliers.length === 1 ? suppliers : []
    const details = fieldGroup(t('doc.section.details'), [
      field('supplierId', t('common.supplier'), only?.id ?? '', 'select', {
        options: [...(only ? [] : [{ id: '', name: t('rp.chooseSupplier') }]), ...suppliers],
        required: true,
      }),
      stores.length > 1 && field('storeId', t('common.store'), storeId, 'select', { options: stores }),
      field('reference', t('doc.reference'), nextOrderNumber(state), 'text', { attrs: { maxlength: 120 } }),
      field('note', t('common.notes')),
    ])
    const body = html`${details}
      ${fieldGroup(t('doc.lines'), lines.lineList([], { costs: true }))}`
    client.showModal(t('rp.poTitle'), body, submit, {
      name: 'purchase-order',
      wide: true,
      scan: lines.scanDocument,
      submit: t('rp.makePo'),
    })
  }

  return { actions: { 'new-purchase-order': openSheet } } satisfies Screen
}
