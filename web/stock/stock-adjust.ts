import { findById, roundQuantity } from '../../shared/core/validate.ts'
import type { Item } from '../../shared/schemas/items.ts'
import { getStock, stockOf } from '../../shared/stock/ledger.ts'
import { keepsStock } from '../../shared/stock/slots.ts'
import type { Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import type { Screen } from '../client/screen.ts'
import { formatNumber, t } from '../i18n.ts'
import { FieldError } from '../shell/form-check.ts'
import { type Choice, field, selectOptions } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { fill, html } from '../ui/html.ts'
import { SIGNED_OPTIONS } from '../ui/number-field.ts'
import { lineName } from './stock-words.ts'

/** Sheet to correct the stock of one item, with a reason that stays in its history. */

type AdjustClient = Pick<Client, 'state' | 'page' | 'command' | OpensSheets>

export function createStockAdjust(client: AdjustClient) {
  /** Hidden items stay as long as they have stock: it counts in the stock value, and they can't be deleted. */
  const isOffered = (item: Item) => item.active !== false || stockOf(item, client.page.activeStore) !== 0

  const stockItems = () => client.state.items.filter((item) => !item.deleted && keepsStock(item) && isOffered(item))

  /** An item may have the name of one that was hidden, such as a sample. */
  const itemChoice = (item: Item): Choice =>
    item.active === false ? { ...item, name: `${item.name} · ${t('catalog.hidden')}` } : item

  const isWeighed = (itemId: string) => findById(client.state.items, itemId)?.soldByWeight === true

  const variantChoices = (itemId: string | undefined): Choice[] => [
    { id: '', name: t('common.noVariant') },
    ...(findById(client.state.items, itemId)?.variants ?? []),
  ]

  /** Shows the current and the new stock, so that a forgotten minus is seen before saving. */
  function outcomeText(itemId: string, variantId = '', delta = 0): string {
    if (!itemId) return ''
    const current = getStock(client.state, itemId, client.page.activeStore, variantId)
    const newStock = delta ? ` → ${formatNumber(roundQuantity(current + delta))}` : ''
    return `${t('inventory.current')}${t('common.colon')}${formatNumber(current)}${newStock}`
  }

  function updateOutcome({ form }: HTMLInputElement): void {
    const line = form?.querySelector('.stock-outcome')
    if (!form || !line) return
    const delta = Number(formText(form, 'quantity')) || 0
    line.textContent = outcomeText(formText(form, 'itemId'), formText(form, 'variantId'), delta)
  }

  /** Opens the sheet. Without `itemId`, no item is preselected, so that nobody changes the wrong one. */
  function stockAdjust(itemId = ''): void {
    const options = [...(itemId ? [] : [{ id: '', name: t('stockcard.choose') }]), ...stockItems().map(itemChoice)]
    const body = html`<div class="form-grid">
      ${field('itemId', t('common.item'), itemId, 'select', { options, required: true })}
      ${field('variantId', t('common.variant'), '', 'select', { options: variantChoices(itemId) })}
      ${field('quantity', t('stock.delta'), 0, 'number', {
        step: 0.001,
        required: true,
        help: t('stock.deltaHelp'),
        ...SIGNED_OPTIONS,
        attrs: { 'data-goods': !isWeighed(itemId) },
      })}
      <p class="stock-outcome" role="status">${outcomeText(itemId)}</p>
      ${field('reason', t('common.reason'), '', 'textarea', { required: true, full: true })}
    </div>`
    client.showModal(t('stock.adjustTitle'), body, submit, {
      name: 'stock-adjust',
      autofocus: itemId ? '[name="quantity"]' : '[name="itemId"]',
      input: [{ on: '[name="quantity"]', run: updateOutcome }],
      change: [
        { on: '[name="itemId"]', run: changeItem },
        { on: '[name="itemId"], [name="variantId"]', run: updateOutcome },
      ],
    })
  }

  async function submit(form: HTMLFormElement): Promise<void> {
    const [itemId, variantId, reason] = [
      formText(form, 'itemId'),
      formText(form, 'variantId'),
      formText(form, 'reason'),
    ]
    const delta = Number(formText(form, 'quantity'))
    if (!delta) throw new FieldError('quantity', t('stock.deltaZero'))
    const storeId = client.page.activeStore
    await client.command('stock.adjust', { itemId, ...(variantId && { variantId }), quantity: delta, reason, storeId })
    const current = formatNumber(getStock(client.state, itemId, storeId, variantId))
    finishSheet(client, `${t('stock.adjusted')} ${lineName(client.state, { itemId, variantId })}: ${current}`)
  }

  /** Replaces the variants, since another item may use the same variant ids. */
  function changeItem({ value, form }: HTMLInputElement): void {
    const list = form?.querySelector<HTMLSelectElement>('[name="variantId"]')
    if (list) fill(list, selectOptions(variantChoices(value)))
    form?.querySelector('[name="quantity"]')?.toggleAttribute('data-goods', !isWeighed(value))
  }

  return {
    stockAdjust,
    actions: { 'stock-adjust': ({ dataset }) => stockAdjust(dataset.id) },
  } satisfies Screen & Record<string, unknown>
}
