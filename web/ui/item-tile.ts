import { tileColors } from '../../shared/catalogue/tile-colors.ts'
import { tileLabel } from '../../shared/catalogue/tile-labels.ts'
import type { Category } from '../../shared/schemas/catalogue.ts'
import type { Item } from '../../shared/schemas/items.ts'
import { html, type Markup, raw } from './html.ts'
import { tag } from './states.ts'

/** How an item without a picture looks, wherever it is shown. */

export interface TileStyle {
  label?: string | undefined
  category?: Pick<Category, 'id'> | null | undefined
}

/** Colours for the style sheet, which takes them as `--tile` and `--tile-ink`. */
export function tileTint(item: Item, category?: TileStyle['category']): string {
  const { bg, fg } = tileColors(item, category)
  return `--tile:${bg};--tile-ink:${fg}`
}

/** The face of an item without a picture. Label and colours hold no sign that markup could take for its own. */
export function initialsTile(item: Item, { label = tileLabel(item.name), category }: TileStyle = {}): Markup {
  const long = [...label].length > 2 ? ' long' : ''
  return raw(`<span class="item-initials${long}" style="${tileTint(item, category)}">${label}</span>`)
}

export const stockMark = (label: string): Markup | false =>
  label !== '' && html`<span class="stock-minus">${tag(label, 'red')}</span>`
