import '../ui/styles/item-form.css'
import { t } from '../i18n.ts'
import { attributes, classes, html, type Markup } from '../ui/html.ts'

/** One tap for a colour that reads well on a tile; the first leaves it to the till. */

const PALETTE = ['', '#8a8f87', '#d9534f', '#d6578f', '#e8853d', '#e0b43a', '#4caf6a', '#3f7fd6', '#8a5cc7']

/** Only these are colours to every device; anything else reads as automatic. */
const isColor = (text: string): boolean => /^#[0-9a-f]{6}$/i.test(text)

export const colorDot = (color: string): Markup | string =>
  isColor(color) ? html`<i class="color-dot" style="--swatch:${color}" title="${color}"></i>` : '—'

export function colorChoice(stored: string, label = t('item.colorPick')): Markup {
  const own = stored.trim().toLowerCase()
  const chosen = isColor(own) ? own : ''
  const colors = PALETTE.includes(chosen) ? PALETTE : [...PALETTE, chosen]
  const swatch = (color: string) => {
    const input = attributes({
      value: color,
      checked: color === chosen,
      'aria-label': color || t('item.colorAuto'),
    })
    return html`<label class="${classes('swatch', !color && 'is-auto')}" ${color && html`style="--swatch:${color}"`}><input type="radio" name="color" ${input}></label>`
  }
  return html`<div class="swatches" role="radiogroup" aria-label="${label}">${colors.map(swatch)}</div>`
}
