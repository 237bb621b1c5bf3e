import { tileColors } from '../../shared/catalogue/tile-colors.ts'
import { tileLabel } from '../../shared/catalogue/tile-labels.ts'
import type { Category } from '../../shared/schemas/catalogue.ts'
import type { Item } from '../../shared/schemas/items.ts'
import { html, type Markup, raw } from './html.ts'
import { tag } from './states.ts'

/** The look of an item without a picture. */

export interface TileStyle {
  label?: string | undefined
  category?: Pick<Category, 'id'> | null | undefined
}

/** Inline styles that set `--tile` and `--tile-ink` for the style sheet. */
export function tileTint(item: Item, category?: TileStyle['category']): string {
  const { bg, fg } = tileColors(item, category)
  return `--tile:${bg};--tile-ink:${fg}`
}

/** Labels and colours contain no characters that need escaping. */
export function initialsTile(item: Item, { label = tileLabel(item.name), category }: TileStyle = {}): Markup {
  const sizeClass = [...label].length > 2 ? ' long' : ''
  return raw(`<span class="item-initials${sizeClass}" style="${tileTint(item, category)}">${label}</span>`)
}

export const stockMark = (label: string): Markup | false =>
  label !== '' && html`<span class="stock-minus">${tag(label, 'red')}</span>`
