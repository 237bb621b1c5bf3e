import '../ui/styles/item-form.css'
import { t } from '../i18n.ts'
import { attributes, classes, html, type Markup } from '../ui/html.ts'

/** Colours on which a tile's text is easy to read. With the first, the till chooses. */

const PALETTE = ['', '#8a8f87', '#d9534f', '#d6578f', '#e8853d', '#e0b43a', '#4caf6a', '#3f7fd6', '#8a5cc7']

/** Only this format works on all devices. Anything else means automatic. */
const isColor = (text: string): boolean => /^#[0-9a-f]{6}$/i.test(text)

export const colorDot = (color: string): Markup | string =>
  isColor(color) ? html`<i class="color-dot" style="--swatch:${color}" title="${color}"></i>` : '—'

export function colorChoice(stored: string, label = t('item.colorPick')): Markup {
  const storedColor = stored.trim().toLowerCase()
  const chosen = isColor(storedColor) ? storedColor : ''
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
