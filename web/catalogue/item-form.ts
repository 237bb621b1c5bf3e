import '../ui/styles/item-form.css'
import '../ui/styles/edit-rows.css'
import { stoppedBy } from '../../shared/catalogue/ingredient-users.ts'
import {
  type DraftOptions,
  type ItemEntry,
  type ItemErrors,
  type ItemPlan,
  planItem,
} from '../../shared/catalogue/item-draft.ts'
import { countsStock, usualTaxes } from '../../shared/catalogue/new-item.ts'
import { parseTags } from '../../shared/catalogue/promotion-form.ts'
import { Fault } from '../../shared/core/errors.ts'
import { findById, type PlainObject } from '../../shared/core/validate.ts'
import { serviceExempt } from '../../shared/sale/charges.ts'
import type { Item } from '../../shared/schemas/items.ts'
import type { Client, SheetListener, SheetListeners } from '../app/client.ts'
import type { Screen } from '../app/screen.ts'
import { isMediaRef } from '../device/media.ts'
import { formatNumber, t } from '../i18n.ts'
import { deleteButton, saveEntity } from '../shell/entities.ts'
import { FieldRefused } from '../shell/form-check.ts'
import { facet, TELLS, tellFacets } from '../ui/facet.ts'
import { field, switchRow } from '../ui/fields.ts'
import { checkedValues, formValues } from '../ui/forms.ts'
import { type Content, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { iconButton } from '../ui/kit.ts'
import { countStep } from '../ui/number-field.ts'
import { syncPart } from '../ui/switch-part.ts'
import { webAddress } from '../ui/web-address.ts'
import { createCategoryField } from './category-field.ts'
import { clearRow, rowActions, showRowFaults } from './edit-rows.ts'
import { createItemLook } from './item-look.ts'
import { createItemRows, type RowsDeps } from './item-rows-section.ts'
import { syncStations } from './kitchen-section.ts'
import { createOptionGroups } from './option-groups.ts'
import { createRecipeSection } from './recipe-section.ts'
import { createSellingSection } from './selling-section.ts'
import { createValueSection } from './value-section.ts'

/** One item of the catalogue: a name, a price and Save; everything else is folded away until it is wanted. */

const ALERT_AT = 5

/** A control in the part of the form that each kind of refusal is about. */
const PART_OF: Readonly<Record<string, string>> = {
  'menu.editor': 'menuOn',
  'prepaid.item': 'valueItem',
  recipe: 'recipeEnabled',
  price: 'negotiable',
  availability: 'prStartTime',
}

/** What a plugin adds to the form of an item. */
export interface ItemPart {
  /** Its facets; nothing while the plugin is off. */
  itemSection(item: Item | undefined): Content
  /** Writes what they say into the fields that are about to be saved. */
  applyItem(form: HTMLFormElement, fields: PlainObject, item: Item | undefined): void
}

export interface ItemFormDeps extends RowsDeps {
  itemParts: readonly ItemPart[]
  /** Lets somebody choose a photo for a field of the open sheet. */
  pickPhoto(name: string): unknown
  /** Whether the camera reads codes here. */
  cameraScan(): boolean
}

type ItemFormClient = Pick<
  Client,
  | 'state'
  | 'page'
  | 'uid'
  | 'can'
  | 'money'
  | 'command'
  | 'errorText'
  | 'roleId'
  | 'mediaSrc'
  | 'render'
  | 'showModal'
  | 'closeModal'
  | 'toast'
>

export function createItemForm(client: ItemFormClient, deps: ItemFormDeps) {
  const { itemParts, pickPhoto } = deps
  const { itemLook, syncPreview, syncPhoto } = createItemLook(client)
  const rows = createItemRows(client, deps)
  const groups = createOptionGroups(client)
  const selling = createSellingSection(client)
  const recipe = createRecipeSection(client)
  const value = createValueSection(client)
  const { categoryField, syncNew, storeCategory } = createCategoryField(client)

  const barcodeField = ({ barcode }: Partial<Item>): Markup =>
    html`<div class="scan-field">${field('barcode', t('item.barcode'), barcode, 'text', {
      inputmode: 'numeric',
      attrs: { maxlength: 64 },
    })}${iconButton('scan', t('item.scanHint'), deps.cameraScan() ? 'scan' : 'item-scan')}</div>`

  function mainFields(item: Partial<Item>, isNew: boolean): Content {
    const amount = { min: 0, step: 0.01 }
    const alertAt = item.lowStockThreshold ?? ALERT_AT
    // A stored item that says nothing has its stock counted, whatever the others do.
    const tracked = item.trackStock ?? (!isNew || countsStock(client.state))
    const count = (value: number, className?: string) => ({
      min: 0,
      step: countStep(item.soldByWeight || !Number.isInteger(value)),
      className,
      attrs: { 'data-count': true },
    })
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
      field('trackStock', t('item.trackStock'), tracked, 'checkbox'),
      field('lowStockThreshold', t('item.lowStock'), alertAt, 'number', count(alertAt)),
      isNew && field('initialStock', t('item.initialStock'), 0, 'number', count(0, 'opening-stock')),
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

  function taxFacet({ taxIds = [] }: Partial<Item>, isNew: boolean): Markup {
    const usual = isNew ? usualTaxes(client.state) : []
    const rows = client.state.taxes.map(({ id, name, rate, included }) =>
      switchRow({
        name: 'taxIds',
        id: `tax-${id}`,
        label: name,
        help: `${formatNumber(rate)} %${included ? ` · ${t('item.taxIncluded')}` : ''}`,
        checked: [...taxIds, ...usual].includes(id),
        attrs: { value: id, 'data-usual': usual.includes(id), ...TELLS },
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

  /** A photo taken here is kept as it is; any other is a link. */
  function photoLink(typed: string, stored: Item | undefined): string {
    if (!typed || typed === stored?.imageUrl || isMediaRef(typed) || typed.startsWith('data:')) return typed
    const link = webAddress(typed)
    if (!link) throw new FieldRefused('imageUrl', t('form.link', { field: t('item.photo') }))
    return link
  }

  /** The plain fields, as they are stored. */
  function readFields(form: HTMLFormElement, stored: Item | undefined): ItemEntry['fields'] {
    const values = formValues(form)
    const text = (name: string) => String(values[name] ?? '').trim()
    return {
      name: text('name'),
      price: Number(text('price')),
      cost: Number(text('cost')),
      sku: text('sku'),
      barcode: text('barcode'),
      color: text('color'),
      emoji: text('emoji'),
      imageUrl: photoLink(text('imageUrl'), stored),
      description: text('description'),
      tags: parseTags(text('tags')),
      variablePrice: values.variablePrice === true,
      soldByWeight: values.soldByWeight === true,
      active: values.active === true,
      taxIds: checkedValues(form, 'taxIds'),
      lowStockThreshold: Number(text('lowStockThreshold')),
    }
  }

  function readEntry(form: HTMLFormElement, stored: Item | undefined): ItemEntry {
    const values = formValues(form)
    const fields = readFields(form, stored)
    for (const part of itemParts) part.applyItem(form, fields, stored)
    return {
      fields,
      trackStock: values.trackStock === true,
      openingStock: Number(values.initialStock),
      variants: rows.readVariants(form),
      modifiers: rows.readModifiers(form),
      groups: groups.readGroups(form),
      recipe: recipe.readRecipe(form),
      selling: selling.readSelling(form),
      value: values.valueItem === true ? value.readValue(form) : null,
    }
  }

  function refuseRows(form: HTMLFormElement, { variants, modifiers, groups: cards, count }: ItemErrors): never {
    const told = (faults: readonly Error[]) => faults.map((fault) => client.errorText(fault)).join(' ')
    const wrong = [...variants, ...modifiers, ...cards.flatMap((card) => card.rows)]
    showRowFaults(form, [
      ...wrong.map(({ id, columns, faults }) => ({ id, columns, text: told(faults) })),
      ...cards.filter(({ faults }) => faults.length).map(({ id, faults }) => ({ id, text: told(faults) })),
    ])
    throw new Error(t('item.rowsInvalid', { count }))
  }

  /** What is wrong in a folded part is shown, not only said. */
  function unfold(form: HTMLFormElement, { key }: Fault): void {
    const kind = Object.keys(PART_OF).find((start) => key.startsWith(`${start}.`)) ?? ''
    const part = form.querySelector(`[name="${PART_OF[kind]}"]`)?.closest('details')
    part?.setAttribute('open', '')
    part?.scrollIntoView({ block: 'nearest' })
  }

  function planOf(form: HTMLFormElement, options: DraftOptions): ItemPlan | ItemErrors {
    try {
      return planItem(client.state, readEntry(form, options.stored), options)
    } catch (error) {
      if (error instanceof Fault) unfold(form, error)
      throw error
    }
  }

  function editItem(id?: string): void {
    const stored = findById(client.state.items, id)
    const storedGroups = client.state.modifierGroups
    const item: Partial<Item> & { id: string } = stored ?? { id: client.uid() }
    const facets = [
      sellingFacet(item),
      taxFacet(item, !stored),
      rows.variantsFacet(stored),
      rows.modifiersFacet(stored),
      groups.groupsFacet(item),
      itemParts.map((part) => part.itemSection(stored)),
      value.valueFacet(item),
      selling.sellingFacet(item),
      selling.menuFacet(item),
      recipe.recipeFacet(item),
      moreFacet(item),
    ]
    const body = html`<div class="item-face"><div class="item-fields">${mainFields(item, !stored)}</div>${itemLook(item)}</div>
      <div class="facets">${facets}</div>
      ${stored && html`<div class="item-delete">${deleteButton('items', stored.id, t('item.delete'))}</div>`}`

    let told = ''

    /** Said once: whoever saves again has read what goes with it. */
    function tellStopped(next: PlainObject): void {
      const names = stored ? stoppedBy(client.state, { ...stored, ...next }).join(', ') : ''
      if (!names || names === told) return
      told = names
      throw new Error(t('item.stops', { names }))
    }

    async function save(form: HTMLFormElement): Promise<void> {
      const plan = planOf(form, { id: item.id, stored, storeId: client.page.activeStore })
      if ('count' in plan) return refuseRows(form, plan)
      tellStopped(plan.item)
      plan.item.categoryId = await storeCategory(form)
      for (const group of plan.groups) {
        await saveEntity(client, 'modifierGroups', findById(storedGroups, group.id), { ...group })
      }
      await saveEntity(client, 'items', stored, plan.item)
      for (const { storeId, variantId, quantity } of plan.adjustments) {
        const reason = t('item.stockReason')
        await client.command('stock.adjust', { itemId: item.id, storeId, variantId, quantity, reason })
        rows.stockWritten(form, variantId, storeId)
      }
      client.closeModal()
      client.render()
      client.toast(t('item.saved'))
    }

    client.showModal(t(stored ? 'item.editTitle' : 'item.createTitle'), body, save, {
      ...listeners,
      name: 'edit-items',
      wide: true,
      scan: takeCode,
      ...(!stored && { autofocus: '[name="name"]' }),
    })
    const form = document.querySelector<HTMLFormElement>('#modal-form')
    if (!form) return
    recipe.updateRecipeEditor(form)
    tellFacets(form)
  }

  function takeCode(code: string): boolean {
    const barcode = document.querySelector<HTMLInputElement>('#modal-form [name="barcode"]')
    if (barcode) barcode.value = code
    return barcode !== null
  }

  /** A price that the cashier types needs none here. */
  function syncPrice({ form }: HTMLInputElement): void {
    const price = form?.querySelector<HTMLInputElement>('[name="price"]')
    if (!form || !price) return
    const values = formValues(form)
    const freeValue = values.valueItem && values.valueFree && values.valueType !== 'units'
    price.required = !values.variablePrice && !freeValue
  }

  /** Goods that are no service don't carry the tax that a new dish starts with; what was switched by hand stays. */
  function syncTaxes({ form, value: categoryId }: HTMLInputElement): void {
    if (!form) return
    const taxed = !serviceExempt(client.state, { categoryId })
    for (const box of form.querySelectorAll<HTMLInputElement>('[data-usual]')) {
      if (box.checked === box.defaultChecked) Object.assign(box, { defaultChecked: taxed, checked: taxed })
    }
    tellFacets(form)
  }

  function syncCounts({ form, checked }: HTMLInputElement): void {
    for (const cell of form?.querySelectorAll<HTMLInputElement>('[data-count]') ?? []) {
      cell.step = String(countStep(checked))
    }
  }

  /** Most sizes cost the same: one that gets its name starts with the item's price, which is there to be changed. */
  const startPrice: SheetListener['run'] = (name) => {
    const price = name.closest('[data-row]')?.querySelector<HTMLInputElement>('[data-col="price"]')
    const usual = name.closest('form')?.querySelector<HTMLInputElement>('[name="price"]')?.value
    if (name.value && price && !price.value && usual) price.value = usual
  }

  /** A long catalogue is written into a list only once somebody opens it. */
  function fillChoices(select: HTMLElement): void {
    const options = (select as unknown as HTMLSelectElement).options
    const source = { choices: selling.choices, ingredients: recipe.ingredients }[select.dataset.picks ?? '']
    if (!source || select.dataset.filled) return
    select.dataset.filled = 'true'
    const there = new Set([...options].map((option) => option.value))
    const others = source().filter(({ id }) => !there.has(id))
    select.insertAdjacentHTML(
      'beforeend',
      html`${others.map(({ id, name }) => html`<option value="${id}">${name}</option>`)}`.text,
    )
  }

  const on = (selector: string, run: SheetListener['run']): SheetListener => ({ on: selector, run })
  const retell: SheetListener['run'] = (control) => {
    const form = control.closest('form')
    if (form) tellFacets(form)
  }
  const cleared: SheetListener['run'] = (control) => {
    const row = control.closest('.is-invalid')
    if (row) clearRow(row)
  }
  const listeners: SheetListeners = {
    input: [
      on('[name="name"], [name="emoji"], [name="color"]', syncPreview),
      on('[name="imageUrl"]', syncPhoto),
      on('[data-row]', cleared),
      on('[data-rows="components"]', recipe.updateRecipeEditor),
      on('.facet', retell),
    ],
    change: [
      on('[data-opens]', syncPart),
      on('[name="variablePrice"], [name="valueItem"], [name="valueType"], [name="valueFree"]', syncPrice),
      on('[name="valueType"], [name="valueFree"]', value.syncValue),
      on('[name="categoryId"]', syncTaxes),
      on('[name="categoryId"]', syncNew),
      // A tax that somebody chose no longer follows the category.
      on('[data-usual]', ({ dataset }) => delete dataset.usual),
      on('[name="soldByWeight"]', syncCounts),
      on('[data-station-follow]', syncStations),
      on('[data-col="kind"]', groups.syncRule),
      on('[data-rows="variants"] [data-col="name"]', startPrice),
      on('[data-rows="components"] [data-col="name"]', recipe.ingredientChanged),
      on('[name="recipeEnabled"], [data-rows="components"]', recipe.updateRecipeEditor),
      on('[data-rows="groups"]', groups.syncAttach),
      on('.facet', retell),
    ],
    focus: [on('[data-picks]', fillChoices)],
    // Who fills rows ends each with Enter, and isn't done yet.
    enter: [{ on: '[data-row] input', run: () => true }],
  }

  return {
    editItem,
    actions: {
      'item-photo': () => pickPhoto('imageUrl'),
      // A scanner that types needs a field with the focus.
      'item-scan': (button) => button.closest('.scan-field')?.querySelector('input')?.focus(),
      'group-attach': groups.attach,
      ...rowActions({ ...rows.blank, ...groups.blank, ...selling.blank, ...recipe.blank }),
    },
  } satisfies Screen & Record<string, unknown>
}
