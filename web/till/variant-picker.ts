import type { Item } from '../../shared/schemas/items.ts'
import type { Client } from '../client/client.ts'
import { formatNumber } from '../i18n.ts'
import { attributes, html, joined, type Markup } from '../ui/html.ts'
import { dataAttr, textButton } from '../ui/kit.ts'
import { notice } from '../ui/states.ts'
import type { VariantRow } from './stock-limits.ts'

/** One tap chooses the size of an item that needs no other choice. */
export function createVariantPicker(
  { t, money, showModal }: Pick<Client, 't' | 'money' | 'showModal'>,
  variantRows: (item: Item) => VariantRow[],
) {
  function variantFace(item: Item, { v, stock, reserved, out }: VariantRow): Markup {
    const aside = reserved > 0 && t('pos.reserved', { count: formatNumber(reserved) })
    const left = out ? t('till.outOfStock') : joined([t('line.inStock', { count: formatNumber(stock) }), aside])
    return html`<span class="variant-name">${v.name}</span><span class="variant-price amount">${money(v.price ?? item.price)}</span>${
      item.trackStock !== false && html`<small class="variant-stock${out && ' out'}">${left}</small>`
    }`
  }

  function pickVariant(item: Item): void {
    const rows = variantRows(item)
    const buttons = rows.map((row) => {
      const own = attributes({ 'data-item': item.id, disabled: row.out })
      return html`<button type="button" class="variant-choice${row.out && ' out'}" ${dataAttr('pick-variant', row.v.id)} ${own}>${variantFace(item, row)}</button>`
    })
    const choices = rows.length
      ? html`<div class="variant-choices" role="group" aria-label="${t('common.variant')}">${buttons}</div>`
      : notice(t('till.noVariant'), 'warn')
    const details = textButton(t('till.variantDetails'), 'variant-details', { id: item.id })
    showModal(item.name, html`${choices}${details}`, null, { kind: 'sheet', footer: false, name: 'variant-picker' })
  }

  return { variantFace, pickVariant }
}
