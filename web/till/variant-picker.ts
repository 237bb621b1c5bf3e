/*
 * Draws an item's variants as buttons with price and stock, in a sheet where one tap picks a
 * variant through the `pick-variant` action handled elsewhere.
 */
import type { Item } from '../../shared/schemas/items.ts'
import type { Client } from '../client/client.ts'
import { formatNumber } from '../i18n.ts'
import { attributes, html, joinFacts, type Markup } from '../ui/html.ts'
import { dataAttr, textButton } from '../ui/kit.ts'
import { notice } from '../ui/states.ts'
import type { VariantRow } from './stock-limits.ts'

/** Picks the variant of an item without other choices in one tap. */
export function createVariantPicker(
  { t, money, showModal }: Pick<Client, 't' | 'money' | 'showModal'>,
  variantRows: (item: Item) => VariantRow[],
) {
  // `out` wins over the counts, so a sold-out variant shows no number. Otherwise the reserved part
  // is added only above 0.
  function variantFace(item: Item, { v, stock, reserved, out }: VariantRow): Markup {
    const reservedText = reserved > 0 && t('pos.reserved', { count: formatNumber(reserved) })
    const stockText = out
      ? t('till.outOfStock')
      : joinFacts([t('line.inStock', { count: formatNumber(stock) }), reservedText])
    // A variant without a price takes the item's, but a price of 0 stays 0. Stock is hidden only
    // if tracking is explicitly false, so an item that leaves it undefined shows it.
    return html`<span class="variant-name">${v.name}</span><span class="variant-price amount">${money(v.price ?? item.price)}</span>${
      item.trackStock !== false && html`<small class="variant-stock${out && ' out'}">${stockText}</small>`
    }`
  }

  /** Opens a sheet with a button for each variant. */
  function pickVariant(item: Item): void {
    // Read when the sheet opens, so the stock shown is that of this moment.
    const rows = variantRows(item)
    const buttons = rows.map((row) => {
      // A variant that is out stays visible but can't be tapped.
      const attrs = attributes({ 'data-item': item.id, disabled: row.out })
      return html`<button type="button" class="variant-choice${row.out && ' out'}" ${dataAttr('pick-variant', row.v.id)} ${attrs}>${variantFace(item, row)}</button>`
    })
    // With no variants, a warning takes the place of the buttons. The link to the details is there
    // in both cases.
    const choices = rows.length
      ? html`<div class="variant-choices" role="group" aria-label="${t('common.variant')}">${buttons}</div>`
      : notice(t('till.noVariant'), 'warn')
    const details = textButton(t('till.variantDetails'), 'variant-details', { id: item.id })
    showModal(item.name, html`${choices}${details}`, null, { kind: 'sheet', footer: false, name: 'variant-picker' })
  }

  return { variantFace, pickVariant }
}
