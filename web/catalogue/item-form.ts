import '../ui/styles/item-form.css'
import { parseTags } from '../../shared/catalogue/promotion-form.ts'
import { findById, type PlainObject } from '../../shared/core/validate.ts'
import type { Item } from '../../shared/schemas/items.ts'
import type { Client } from '../app/client.ts'
import type { FieldListener, Screen } from '../app/screen.ts'
import { isMediaRef } from '../device/media.ts'
import { formatNumber, t } from '../i18n.ts'
import { deleteButton, saveEntity } from '../shell/entities.ts'
import { facet, TELLS, tellFacets } from '../ui/facet.ts'
import { field, switchRow } from '../ui/fields.ts'
import { checkedValues, formValues } from '../ui/forms.ts'
import { type Content, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { iconButton } from '../ui/kit.ts'
import { createItemLook } from './item-look.ts'

/** One item of the catalogue: a name, a price and Save; everything else is folded away until it is wanted. */

export const ITEM_SHEET = 'edit-items'
const ALERT_AT = 5

/** What a plugin adds to the form of an item. */
export interface ItemPart {
  /** Its facets; nothing while the plugin is off. */
  itemSection(item: Item | undefined): Content
  /** Writes what they say into the fields that are about to be saved. */
  applyItem(form: HTMLFormElement, fields: PlainObject, item: Item | undefined): void
}

export interface ItemFormDeps {
  itemParts: readonly ItemPart[]
  /** Lets somebody choose a photo for a field of the open sheet. */
  pickPhoto(name: string): unknown
}

type ItemFormClient = Pick<
  Client,
  'state' | 'page' | 'uid' | 'command' | 'roleId' | 'mediaSrc' | 'render' | 'showModal' | 'closeModal' | 'toast'
>

export function createItemForm(client: ItemFormClient, { itemParts, pickPhoto }: ItemFormDeps) {
  const { itemLook, syncPreview, syncPhoto } = createItemLook(client)

  function categoryField({ categoryId }: Partial<Item>): Markup {
    const options = [{ id: '', name: t('item.noCategory') }, ...client.state.categories]
    return field('categoryId', t('common.category'), categoryId, 'select', { options })
  }

  const barcodeField = ({ barcode }: Partial<Item>): Markup =>
    html`<div class="scan-field">${field('barcode', t('item.barcode'), barcode, 'text', {
      inputmode: 'numeric',
      attrs: { maxlength: 64 },
    })}${iconButton('scan', t('item.scanHint'), 'item-scan')}</div>`

  /** Where nothing is counted yet, a new item would be out of stock from the start. */
  function countsStock({ trackStock }: Partial<Item>): boolean {
    const { items } = client.state
    return trackStock ?? (!items.length || items.some((item) => item.trackStock !== false))
  }

  function mainFields(item: Partial<Item>, isNew: boolean): Content {
    const amount = { min: 0, step: 0.01 }
    const count = { min: 0, step: 0.001 }
    return [
      field('name', t('item.name'), item.name, 'text', {
        required: true,
        full: true,
        className: 'item-name-field',
        attrs: { maxlength: 120 },
      }),
      categoryField(item),
      field('price', t('item.price'), item.price, 'number', { ...amount, required: true }),
      field('cost', t('item.cost'), item.cost ?? 0, 'number', amount),
      field('sku', t('item.sku'), item.sku, 'text', { attrs: { maxlength: 64 } }),
      barcodeField(item),
      field('trackStock', t('item.trackStock'), countsStock(item), 'checkbox'),
      field('lowStockThreshold', t('item.lowStock'), item.lowStockThreshold ?? ALERT_AT, 'number', count),
      isNew && field('initialStock', t('item.initialStock'), 0, 'number', count),
    ]
  }

  function sellingFacet({ variablePrice, soldByWeight, active = true }: Partial<Item>): Markup {
    const rows = [
      switchRow({ name: 'variablePrice', label: t('item.variablePrice'), checked: variablePrice, attrs: TELLS }),
      switchRow({ name: 'soldByWeight', label: t('item.soldByWeight'), checked: soldByWeight, attrs: TELLS }),
      switchRow({
        name: 'active',
        label: t('item.visible'),
        checked: active,
        attrs: { ...TELLS, 'data-off': t('catalog.hidden') },
      }),
    ]
    return facet({ title: t('item.section.selling'), always: true }, html`<div class="switches">${rows}</div>`)
  }

  function taxFacet({ taxIds = [] }: Partial<Item>): Markup {
    const rows = client.state.taxes.map(({ id, name, rate, included }) =>
      switchRow({
        name: 'taxIds',
        id: `tax-${id}`,
        label: name,
        help: `${formatNumber(rate)} %${included ? ` · ${t('item.taxIncluded')}` : ''}`,
        checked: taxIds.includes(id),
        attrs: { value: id, ...TELLS },
      }),
    )
    const none = html`<p class="muted">${t('item.noTaxes')}</p>`
    return facet({ title: t('item.taxes') }, rows.length ? html`<div class="switches">${rows}</div>` : none)
  }

  function moreFacet({ tags = [], description, imageUrl }: Partial<Item>): Markup {
    const help = isMediaRef(imageUrl) ? t('item.photoServer') : undefined
    return facet({ title: t('item.section.more') }, [
      field('tags', t('item.tags'), tags.join(', '), 'text', { help: t('item.tagsHelp'), attrs: TELLS }),
      field('description', t('common.description'), description, 'textarea', { attrs: { maxlength: 1000, ...TELLS } }),
      html`<details class="fold"><summary>${t('item.photoUrl')}${uiIcon('expand')}</summary>${field(
        'imageUrl',
        t('item.photo'),
        imageUrl,
        'text',
        { help },
      )}</details>`,
    ])
  }

  /** The plain fields, as they are stored. */
  function readFields(form: HTMLFormElement) {
    const values = formValues(form)
    const text = (name: string) => String(values[name] ?? '').trim()
    return {
      name: text('name'),
      categoryId: text('categoryId') || null,
      price: Number(text('price')),
      cost: Number(text('cost')),
      sku: text('sku'),
      barcode: text('barcode'),
      color: text('color'),
      emoji: text('emoji'),
      imageUrl: text('imageUrl'),
      description: text('description'),
      tags: parseTags(text('tags')),
      variablePrice: values.variablePrice === true,
      soldByWeight: values.soldByWeight === true,
      active: values.active === true,
      taxIds: checkedValues(form, 'taxIds'),
      lowStockThreshold: Number(text('lowStockThreshold')),
    }
  }

  function editItem(id?: string): void {
    const stored = findById(client.state.items, id)
    const item: Partial<Item> & { id: string } = stored ?? { id: client.uid() }
    const body = html`<div class="item-face"><div class="item-fields">${mainFields(item, !stored)}</div>${itemLook(item)}</div>
      <div class="facets">${sellingFacet(item)}${taxFacet(item)}${itemParts.map((part) => part.itemSection(stored))}${moreFacet(item)}</div>
      ${stored && html`<div class="item-delete">${deleteButton('items', stored.id, t('item.delete'))}</div>`}`

    async function save(form: HTMLFormElement): Promise<void> {
      const values = formValues(form)
      const fields: PlainObject = { ...readFields(form), trackStock: values.trackStock === true }
      for (const part of itemParts) part.applyItem(form, fields, stored)
      const opening = { [client.page.activeStore]: values.trackStock ? Number(values.initialStock) : 0 }
      await saveEntity(client, 'items', stored, {
        ...fields,
        ...(!stored && { stockByStore: opening }),
        id: item.id,
      })
      client.closeModal()
      client.render()
      client.toast(t('item.saved'))
    }

    client.showModal(t(stored ? 'item.editTitle' : 'item.createTitle'), body, save, {
      name: ITEM_SHEET,
      wide: true,
      ...(!stored && { autofocus: '[name="name"]' }),
    })
    const form = document.querySelector<HTMLFormElement>('#modal-form')
    if (form) tellFacets(form)
  }

  const here = `sheet:${ITEM_SHEET}` as const
  const retell: FieldListener['run'] = ({ form }) => form && tellFacets(form)
  return {
    editItem,
    actions: {
      'item-photo': () => pickPhoto('imageUrl'),
      // A scanner types into the field that has the focus.
      'item-scan': (button) => button.closest('.scan-field')?.querySelector('input')?.focus(),
    },
    input: [
      { in: here, on: '[name="name"], [name="emoji"], [name="color"]', run: syncPreview },
      { in: here, on: '[name="imageUrl"]', run: syncPhoto },
      { in: here, on: '.facet input, .facet textarea', run: retell },
    ],
    // A scanner ends with Enter, which must not save a form that is still being filled in.
    enter: [{ in: here, on: '[name="barcode"], [name="sku"]', run: () => true }],
  } satisfies Screen & Record<string, unknown>
}
