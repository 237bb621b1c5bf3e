import { finishSheet } from '../client/finish-sheet.ts'
import '../ui/styles/item-form.css'
import '../ui/styles/edit-rows.css'
import {
  type DraftOptions,
  type ItemEntry,
  type ItemErrors,
  type ItemPlan,
  planItem,
} from '../../shared/catalogue/item-draft.ts'
import { stoppedBy } from '../../shared/catalogue/stopped-by.ts'
import { Fault } from '../../shared/core/errors.ts'
import { findById, type PlainObject } from '../../shared/core/validate.ts'
import type { Item } from '../../shared/schemas/items.ts'
import type { Client, OpensSheets, ScanHandler, SheetListener, SheetListeners } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { t } from '../i18n.ts'
import { deleteButton, saveEntity } from '../shell/entities.ts'
import { updateFacetNotes } from '../ui/facet.ts'
import { selectOptions } from '../ui/fields.ts'
import { formValues } from '../ui/forms.ts'
import { type Content, html } from '../ui/html.ts'
import { updateSwitchSection } from '../ui/switch-section.ts'
import { clearRow, rowActions, showRowFaults } from './edit-rows.ts'
import { createItemFields, type FieldsDeps } from './item-fields.ts'
import { createItemLook } from './item-look.ts'
import { createItemRows, type RowsDeps } from './item-rows-section.ts'
import { syncStations } from './kitchen-section.ts'
import { createOptionGroups } from './option-groups.ts'
import { createRecipeSection } from './recipe-section.ts'
import { createSellingSection } from './selling-section.ts'
import { createValueSection } from './value-section.ts'

/** One item of the catalogue: a name, a price and Save; everything else is folded away until it is wanted. */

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
  /** The plugin's part of the form; nothing while the plugin is off. */
  itemSection(item: Item | undefined): Content
  /** Writes what that part says into the fields that are about to be saved. */
  applyItem(form: HTMLFormElement, fields: PlainObject, item: Item | undefined): void
}

export interface ItemFormDeps extends RowsDeps, FieldsDeps {
  itemParts: readonly ItemPart[]
  /** Lets somebody choose a photo for a field of the open sheet. */
  pickPhoto(name: string): unknown
}

type ItemFormClient = Pick<
  Client,
  'state' | 'page' | 'uid' | 'can' | 'money' | 'command' | 'errorText' | 'roleId' | 'mediaSrc' | OpensSheets
>

export function createItemForm(client: ItemFormClient, deps: ItemFormDeps) {
  const { itemParts, pickPhoto } = deps
  const { itemLook, syncPreview, syncPhoto } = createItemLook(client)
  const rows = createItemRows(client, deps)
  const groups = createOptionGroups(client)
  const selling = createSellingSection(client)
  const recipe = createRecipeSection(client)
  const value = createValueSection(client)
  const fields = createItemFields(client, deps)

  function readEntry(form: HTMLFormElement, stored: Item | undefined): ItemEntry {
    const values = formValues(form)
    const plain = fields.readFields(form, stored)
    for (const part of itemParts) part.applyItem(form, plain, stored)
    return {
      fields: plain,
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

  /** Opens the folded part of the form that a refusal is about. */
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
      fields.sellingFacet(item),
      fields.taxFacet(item, !stored),
      rows.variantsFacet(stored),
      rows.modifiersFacet(stored),
      groups.groupsFacet(item),
      itemParts.map((part) => part.itemSection(stored)),
      value.valueFacet(item),
      selling.sellingFacet(item),
      selling.menuFacet(item),
      recipe.recipeFacet(item),
      fields.moreFacet(item),
    ]
    const body = html`<div class="item-face"><div class="item-fields">${fields.mainFields(item, !stored)}</div>${itemLook(item)}</div>
      <div class="wrap">${facets}</div>
      ${stored && html`<div class="item-delete">${deleteButton('items', stored.id, t('item.delete'))}</div>`}`

    let told = ''

    /** Names once what can't be sold without this item: whoever saves again has read that. */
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
      plan.item.categoryId = await fields.storeCategory(form)
      for (const group of plan.groups) {
        await saveEntity(client, 'modifierGroups', findById(storedGroups, group.id), { ...group })
      }
      await saveEntity(client, 'items', stored, plan.item)
      for (const { storeId, variantId, quantity } of plan.adjustments) {
        const reason = t('item.stockReason')
        await client.command('stock.adjust', { itemId: item.id, storeId, variantId, quantity, reason })
        rows.stockWritten(form, variantId, storeId)
      }
      finishSheet(client, t('item.saved'))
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
    updateFacetNotes(form)
  }

  /** Takes a code that was scanned into the name, or into no field. A size has a code of its own. */
  const takeCode: ScanHandler = (code, { lenient }) => {
    const barcode = lenient ? null : document.querySelector<HTMLInputElement>('#modal-form [name="barcode"]')
    if (barcode) barcode.value = code
    return barcode !== null
  }

  /** Most sizes cost the same: one that gets its name starts with the item's price, which is there to be changed. */
  const startPrice: SheetListener['run'] = (name) => {
    const price = name.closest('[data-row]')?.querySelector<HTMLInputElement>('[data-col="price"]')
    const usual = name.closest('form')?.querySelector<HTMLInputElement>('[name="price"]')?.value
    if (name.value && price && !price.value && usual) price.value = usual
  }

  /** Most choices of a group cost nothing. */
  const startFree: SheetListener['run'] = (name) => {
    const price = name.closest('[data-row]')?.querySelector<HTMLInputElement>('[data-col="price"]')
    if (name.value && price && !price.value) price.value = '0'
  }

  /** A long catalogue is written into a list only once somebody opens it. */
  function fillChoices(select: HTMLElement): void {
    const options = (select as unknown as HTMLSelectElement).options
    const source = { choices: selling.choices, ingredients: recipe.ingredients }[select.dataset.picks ?? '']
    if (!source || select.dataset.filled) return
    select.dataset.filled = 'true'
    const there = new Set([...options].map((option) => option.value))
    const others = source().filter(({ id }) => !there.has(id))
    select.insertAdjacentHTML('beforeend', selectOptions(others).text)
  }

  const on = (selector: string, run: SheetListener['run']): SheetListener => ({ on: selector, run })
  const retell: SheetListener['run'] = (control) => {
    const form = control.closest('form')
    if (form) updateFacetNotes(form)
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
      on('[data-opens]', updateSwitchSection),
      on('[name="variablePrice"], [name="valueItem"], [name="valueType"], [name="valueFree"]', fields.syncPrice),
      on('[name="valueType"], [name="valueFree"]', value.syncValue),
      on('[name="categoryId"]', fields.syncTaxes),
      on('[name="categoryId"]', fields.syncNew),
      // A tax that somebody chose no longer follows the category.
      on('[data-usual]', ({ dataset }) => delete dataset.usual),
      on('[data-station-follow]', syncStations),
      on('[data-col="kind"]', groups.syncRule),
      on('[data-rows="variants"] [data-col="name"]', startPrice),
      on('[data-rows="options"] [data-col="name"]', startFree),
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
