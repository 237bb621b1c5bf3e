/*
 * Renders the basic inputs of an item and turns them back into typed values. Rendering is split
 * into the main fields, the sale switches and the folded details, while readFields collects from
 * the whole form at once, matching inputs by name. It therefore also reads the colour and emoji,
 * which are not rendered here, and leaves the category, stock tracking and opening stock to other
 * readers. syncPriceRequired keeps the price's required mark in step with the switches that make a
 * price optional.
 */
import type { ItemEntry } from '../../shared/catalogue/item-draft.ts'
import { tracksStockByDefault } from '../../shared/catalogue/new-item.ts'
import { parseTags } from '../../shared/catalogue/promotion-form.ts'
import type { Item } from '../../shared/schemas/items.ts'
import type { Client } from '../client/client.ts'
import { isMediaRef } from '../device/media.ts'
import { t } from '../i18n.ts'
import { FieldError } from '../shell/form-check.ts'
import { facet, SHOWN_WHEN_FOLDED } from '../ui/facet.ts'
import { field, switchRow } from '../ui/fields.ts'
import { formValues } from '../ui/forms.ts'
import { type Content, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { iconButton } from '../ui/kit.ts'
import { QUANTITY_OPTIONS } from '../ui/number-field.ts'
import { webAddress } from '../ui/web-address.ts'
import { createCategoryField } from './category-field.ts'

/** The plain fields of the item form. */

const DEFAULT_LOW_STOCK = 5

export interface FieldsDeps {
  /** True if the camera can scan codes on this device. */
  cameraScan(): boolean
}

export function createItemFields(client: Pick<Client, 'state' | 'command' | 'roleId' | 'uid'>, deps: FieldsDeps) {
  // The field and its two handlers come from one call and are passed on together, so that the form
  // works with a matching set.
  const { categoryField, toggleNewCategory, saveCategory } = createCategoryField(client)

  // With a camera the button starts a scan. Without one it runs item-scan, which only focuses the
  // field for a scanner that types.
  const barcodeField = ({ barcode }: Partial<Item>): Markup =>
    html`<div class="scan-field">${field('barcode', t('item.barcode'), barcode, 'text', {
      inputmode: 'numeric',
      attrs: { maxlength: 64 },
    })}${iconButton('scan', t('item.scanHint'), deps.cameraScan() ? 'scan' : 'item-scan')}</div>`

  function mainFields(item: Partial<Item>, isNew: boolean): Content {
    const amountOptions = { min: 0, step: 0.01 }
    // A stored 0 is kept, and the default of 5 applies only where nothing is stored.
    const lowStockThreshold = item.lowStockThreshold ?? DEFAULT_LOW_STOCK
    // Stock is tracked for stored items without this field. New items follow most others.
    const isTracked = item.trackStock ?? (!isNew || tracksStockByDefault(client.state))
    const quantityOptions = { min: 0, ...QUANTITY_OPTIONS }
    const { suppliers } = client.state
    return [
      field('name', t('item.name'), item.name, 'text', {
        required: true,
        full: true,
        className: 'item-name-field',
        attrs: { maxlength: 120, 'data-scan-capture': true },
      }),
      categoryField(item),
      field('price', t('item.price'), item.price, 'number', { ...amountOptions, required: true }),
      field('cost', t('item.cost'), item.cost ?? 0, 'number', amountOptions),
      field('sku', t('item.sku'), item.sku, 'text', { attrs: { maxlength: 64 } }),
      barcodeField(item),
      field('trackStock', t('item.trackStock'), isTracked, 'checkbox'),
      field('lowStockThreshold', t('item.lowStock'), lowStockThreshold, 'number', quantityOptions),
      isNew &&
        field('initialStock', t('item.initialStock'), 0, 'number', {
          ...quantityOptions,
          className: 'opening-stock',
          help: t('item.initialStockHelp'),
        }),
      // The supplier for the next purchase.
      suppliers.length > 0 &&
        field('supplierId', t('common.supplier'), item.supplierId, 'select', {
          options: [{ id: '', name: t('rp.noSupplier') }, ...suppliers],
        }),
    ]
  }

  // A missing active counts as on, so a new item starts out visible. The other two switches start
  // off.
  function saleSwitchesFacet({ variablePrice, soldByWeight, active = true }: Partial<Item>): Markup {
    const rows = [
      switchRow({
        name: 'variablePrice',
        label: t('item.variablePrice'),
        checked: variablePrice,
        attrs: SHOWN_WHEN_FOLDED,
      }),
      switchRow({
        name: 'soldByWeight',
        label: t('item.soldByWeight'),
        checked: soldByWeight,
        attrs: SHOWN_WHEN_FOLDED,
      }),
      switchRow({
        name: 'active',
        label: t('item.visible'),
        checked: active,
        attrs: { ...SHOWN_WHEN_FOLDED, 'data-off': t('catalog.hidden') },
      }),
    ]
    return facet({ title: t('item.section.selling'), always: true }, html`<div class="switches">${rows}</div>`)
  }

  function detailsFacet({ tags = [], description, imageUrl }: Partial<Item>): Markup {
    // The note appears only when the photo is a media reference, and not for a web address.
    const help = isMediaRef(imageUrl) ? t('item.photoServer') : undefined
    return facet({ title: t('item.section.more') }, [
      field('tags', t('item.tags'), tags.join(', '), 'text', { help: t('item.tagsHelp'), attrs: SHOWN_WHEN_FOLDED }),
      field('description', t('common.description'), description, 'textarea', {
        attrs: { maxlength: 1000, ...SHOWN_WHEN_FOLDED },
      }),
      html`<details class="fold"><summary>${t('item.photoUrl')}${uiIcon('expand')}</summary>${field(
        'imageUrl',
        t('item.photo'),
        imageUrl,
        'text',
        { help },
      )}</details>`,
    ])
  }

  /** Accepts an uploaded photo, or a web address. */
  function parsePhotoUrl(input: string, stored: Item | undefined): string {
    // An unchanged value passes without a check, so that an old address which would now be refused
    // doesn't stop somebody from changing the price. An empty text passes too, and removes the
    // photo.
    if (!input || input === stored?.imageUrl || isMediaRef(input) || input.startsWith('data:')) return input
    const link = webAddress(input)
    if (!link) throw new FieldError('imageUrl', t('form.link', { field: t('item.photo') }))
    return link
  }

  // Switches count as on only if their value is exactly true, so one that is missing from the form
  // reads as off. An empty supplier becomes null, which also covers a form without that field.
  function readFields(form: HTMLFormElement, stored: Item | undefined): ItemEntry['fields'] {
    const values = formValues(form)
    // The fallback keeps a missing field from becoming the text "undefined". It also settles empty
    // numbers: a blank cost gives '', and Number('') is 0.
    const text = (name: string) => String(values[name] ?? '').trim()
    return {
      name: text('name'),
      price: Number(text('price')),
      cost: Number(text('cost')),
      sku: text('sku'),
      barcode: text('barcode'),
      color: text('color'),
      emoji: text('emoji'),
      imageUrl: parsePhotoUrl(text('imageUrl'), stored),
      description: text('description'),
      tags: parseTags(text('tags')),
      variablePrice: values.variablePrice === true,
      soldByWeight: values.soldByWeight === true,
      active: values.active === true,
      lowStockThreshold: Number(text('lowStockThreshold')),
      supplierId: text('supplierId') || null,
    }
  }

  /** The price may be empty if the cashier enters it at the sale. */
  function syncPriceRequired({ form }: HTMLInputElement): void {
    const price = form?.querySelector<HTMLInputElement>('[name="price"]')
    if (!form || !price) return
    // Reads the whole form and not just the control that changed, because four inputs decide
    // together.
    const values = formValues(form)
    // With valueItem and valueFree on, the price may stay empty unless valueType is units. With
    // units it is required again, as long as variablePrice is off.
    const isFreeAmount = values.valueItem && values.valueFree && values.valueType !== 'units'
    price.required = !values.variablePrice && !isFreeAmount
  }

  return {
    mainFields,
    saleSwitchesFacet,
    detailsFacet,
    readFields,
    syncPriceRequired,
    toggleNewCategory,
    saveCategory,
  }
}
