/*
 * Draws the look section of the item form and keeps its preview in step with the fields. The first
 * render takes its values from the item, later ones from the form, and both go through the same
 * two helpers for face and tint. The sync functions hold no state: they find their elements from
 * the input's form, by the class names and data attributes that itemLook writes.
 */
import type { Item } from '../../shared/schemas/items.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { attributes, fill, html, type Markup } from '../ui/html.ts'
import { initialsTile, tileTint } from '../ui/item-tile.ts'
import { textButton } from '../ui/kit.ts'
import { colorChoice } from './color-choice.ts'

/** Preview of an item's tile, updated while somebody types. */

type Look = Pick<Item, 'id' | 'name' | 'color' | 'emoji'>

/**
 * An emoji takes the place of the initials. A blank name counts as '?', here and in previewStyle,
 * so that face and tint are made from the same values.
 */
const tileFace = (look: Look): Markup =>
  look.emoji ? html`<span>${look.emoji}</span>` : initialsTile({ ...look, name: look.name || '?', price: 0 })

const previewStyle = (look: Look): string => tileTint({ ...look, name: look.name || '?', price: 0 })

export function createItemLook({ mediaSrc }: Pick<Client, 'mediaSrc'>) {
  function itemLook(item: Partial<Item> & { id: string }): Markup {
    const { id, name = '', color = '', emoji = '', imageUrl } = item
    const look = { id, name, color, emoji }
    // The image is part of the markup even without a photo, only hidden, so that syncPhoto has an
    // element to fill later.
    const photo = attributes({
      src: imageUrl && mediaSrc(imageUrl),
      hidden: !imageUrl,
      alt: t('item.photoAlt'),
      'data-photo-preview': 'imageUrl',
    })
    return html`<section class="item-look" aria-label="${t('item.look')}">
      <span class="item-picture tile-preview" data-look="${id}" style="${previewStyle(look)}"><span class="tile-face">${tileFace(look)}</span><img ${photo}></span>
      <div class="look-tools">
        <div class="look-photo">${textButton(t('common.addPhoto'), 'item-photo', { icon: 'camera', small: true })}<small class="field-help">${t('item.photoHelp')}</small></div>
        ${colorChoice(color)}
        ${field('emoji', t('item.symbol'), emoji, 'text', { help: t('item.symbolHelp'), attrs: { maxlength: 32 } })}
      </div>
    </section>`
  }

  function syncPreview({ form }: HTMLInputElement): void {
    const preview = form?.querySelector<HTMLElement>('.tile-preview')
    const face = preview?.querySelector('.tile-face')
    if (!form || !preview || !face) return
    const values = new FormData(form)
    // A field that the form lacks counts as blank, so the preview falls back to initials.
    const text = (name: string) => String(values.get(name) ?? '').trim()
    // The id comes from the attribute that itemLook wrote, so the tint is worked out for the same
    // item as in the first render.
    const look = { id: preview.dataset.look ?? '', name: text('name'), color: text('color'), emoji: text('emoji') }
    preview.setAttribute('style', previewStyle(look))
    // Only the face is filled anew. The photo is its sibling and stays as it is.
    fill(face, tileFace(look))
  }

  /** Follows the address field. An empty one removes the photo. */
  function syncPhoto({ form, value }: HTMLInputElement): void {
    const photo = form?.querySelector<HTMLImageElement>('[data-photo-preview]')
    if (photo) Object.assign(photo, { src: mediaSrc(value.trim()), hidden: !value.trim() })
  }

  return { itemLook, syncPreview, syncPhoto }
}
