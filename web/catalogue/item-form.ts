/*
 * Puts the item sheet together from its sections, keeps them in step while somebody edits, and
 * carries the result through to the saved records. On saving, the form is read into an entry,
 * which planItem turns either into a plan or into errors shown at their rows. A plan may first be
 * held back by a warning, and is then written in a fixed order: category, option groups, item,
 * stock. The open form holds what was entered, so every section reads from and writes to that one
 * element.
 */
import { finishSheet } from '../client/finish-sheet.ts'
import '../ui/styles/item-form.css'
import '../ui/styles/edit-rows.css'
import { namesBlockedBy } from '../../shared/catalogue/blocked-products.ts'
import {
  type DraftOptions,
  type ItemEntry,
  type ItemErrors,
  type ItemPlan,
  planItem,
} from '../../shared/catalogue/item-draft.ts'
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
import { createItemRows, type RowsDeps, updateVariantPrices } from './item-rows-section.ts'
import { syncStations } from './kitchen-section.ts'
import { createOptionGroups } from './option-groups.ts'
import { createRecipeSection } from './recipe-section.ts'
import { createSellingSection } from './selling-section.ts'
import { createTaxSwitches } from './tax-switches.ts'
import { createValueSection } from './value-section.ts'

/** The item form. Everything but the main fields is folded at first. */

/** By the first words of a fault's key: a control in the part of the form that it concerns. */
const CONTROL_BY_FAULT: Readonly<Record<string, string>> = {
  'menu.editor': 'menuOn',
  'prepaid.item': 'valueItem',
  recipe: 'recipeEnabled',
  price: 'negotiable',
  availability: 'prStartTime',
}

/** A plugin's part of the item form. */
export interface ItemPart {
  /** Empty if the plugin is off. */
  itemSection(item: Item | undefined): Content
  /** Shows what the item would get from the category that was just chosen. */
  syncCategory?(form: HTMLFormElement, categoryId: string): void
  /** Adds the values of that part to the fields to be saved. */
  applyItem(form: HTMLFormElement, fields: PlainObject, item: Item | undefined): void
}

export interface ItemFormDeps extends RowsDeps, FieldsDeps {
  /**
   * The order counts: the parts are rendered in it, and on reading a later part can overwrite what
   * an earlier one set.
   */
  itemParts: readonly ItemPart[]
  /** Lets somebody choose a photo for a field of the open sheet. */
  pickPhoto(name: string): unknown
}

type ItemFormClient = Pick<
  Client,
  'state' | 'page' | 'uid' | 'can' | 'money' | 'command' | 'errorText' | 'roleId' | 'mediaSrc' | OpensSheets
>

/**
 * The sections are created once and serve every sheet opened later. Anything that belongs to one
 * opening, such as the last warning, has to live inside editItem.
 */
export function createItemForm(client: ItemFormClient, deps: ItemFormDeps) {
  const { itemParts, pickPhoto } = deps
  const { itemLook, syncPreview, syncPhoto } = createItemLook(client)
  const rows = createItemRows(client, deps)
  const groups = createOptionGroups(client)
  const selling = createSellingSection(client)
  const recipe = createRecipeSection(client)
  const value = createValueSection(client)
  const fields = createItemFields(client, deps)
  const taxes = createTaxSwitches(client)

  function readEntry(form: HTMLFormElement, stored: Item | undefined): ItemEntry {
    const values = formValues(form)
    const plainFields = fields.readFields(form, stored)
    // Each part changes plainFields in place. This has to follow readFields, which creates the
    // object, and come before the entry is returned.
    for (const part of itemParts) part.applyItem(form, plainFields, stored)
    // The value section is read only while its switch is on. Otherwise the entry holds null,
    // whatever is still typed there.
    return {
      fields: plainFields,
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

  // Never returns: after marking the rows it throws, which ends the save before anything is
  // written.
  function showErrors(form: HTMLFormElement, { variants, modifiers, groups: cards, count }: ItemErrors): never {
    // A row has a single line for messages, so its faults are joined into one text.
    const joinFaults = (faults: readonly Error[]) => faults.map((fault) => client.errorText(fault)).join(' ')
    const rowErrors = [...variants, ...modifiers, ...cards.flatMap((card) => card.rows)]
    // Cards without a fault of their own are left out, even if rows inside them are faulty.
    // Otherwise the card would be marked with an empty message.
    showRowFaults(form, [
      ...rowErrors.map(({ id, columns, faults }) => ({ id, columns, text: joinFaults(faults) })),
      ...cards.filter(({ faults }) => faults.length).map(({ id, faults }) => ({ id, text: joinFaults(faults) })),
    ])
    throw new Error(t('item.rowsInvalid', { count }))
  }

  function unfoldFaultyPart(form: HTMLFormElement, { key }: Fault): void {
    // The dot after the prefix keeps longer words from matching: price.x leads to the control
    // negotiable, while prices.x leads nowhere. For a key without a match, nothing is unfolded.
    const kind = Object.keys(CONTROL_BY_FAULT).find((prefix) => key.startsWith(`${prefix}.`)) ?? ''
    const part = form.querySelector(`[name="${CONTROL_BY_FAULT[kind]}"]`)?.closest('details')
    part?.setAttribute('open', '')
    part?.scrollIntoView({ block: 'nearest' })
  }

  function planFromForm(form: HTMLFormElement, options: DraftOptions): ItemPlan | ItemErrors {
    try {
      return planItem(client.state, readEntry(form, options.stored), options)
    } catch (error) {
      // The fault is thrown on after its section was opened, since the caller still has to stop.
      // Other errors pass through unchanged.
      if (error instanceof Fault) unfoldFaultyPart(form, error)
      throw error
    }
  }

  function editItem(id?: string): void {
    const stored = findById(client.state.items, id)
    // Taken when the sheet opens, like the stored item, so that save hands over the groups this
    // form was filled from, even if the state has a new list by then.
    const storedGroups = client.state.modifierGroups
    // A new item gets its id on opening and not on saving. A second attempt after a failed save
    // thus writes to the same item instead of making another.
    const item: Partial<Item> & { id: string } = stored ?? { id: client.uid() }
    // For a new item, sections that take stored get undefined, while those that take item get a
    // record with nothing but an id.
    const facets = [
      fields.saleSwitchesFacet(item),
      // Prepaid value is taxed when it is spent.
      stored?.kind !== 'value' && taxes.taxFacet(stored),
      rows.variantsFacet(stored),
      rows.modifiersFacet(stored),
      groups.groupsFacet(item),
      itemParts.map((part) => part.itemSection(stored)),
      value.valueFacet(item),
      selling.sellingFacet(item),
      selling.menuFacet(item),
      recipe.recipeFacet(item),
      fields.detailsFacet(item),
    ]
    const body = html`<div class="item-face"><div class="item-fields">${fields.mainFields(item, !stored)}</div>${itemLook(item)}</div>
      <div class="wrap">${facets}</div>
      ${stored && html`<div class="item-delete">${deleteButton('items', stored.id, t('item.delete'))}</div>`}`

    // Holds the names of the last warning for as long as this sheet is open.
    let shownWarning = ''

    /** Refuses to save once, and names what can't be sold without this item. Saving again confirms it. */
    function warnOfBlocked(next: PlainObject): void {
      // The new values are laid over the stored ones, so the check sees the item as it would be
      // after saving. Nothing can depend on an item that is still new.
      const names = stored ? namesBlockedBy(client.state, { ...stored, ...next }).join(', ') : ''
      // Compares the names and doesn't just count attempts. After a warning about Soup, saving
      // again goes through, but if an edit now stops Soup and Tea, the warning appears again.
      if (!names || names === shownWarning) return
      shownWarning = names
      throw new Error(t('item.stops', { names }))
    }

    async function save(form: HTMLFormElement): Promise<void> {
      const plan = planFromForm(form, { id: item.id, stored, storeId: client.page.activeStore })
      // Only the errors have a count, which is how the two results are told apart.
      if ('count' in plan) return showErrors(form, plan)
      // Comes before the first write, so that a refused save has changed nothing.
      warnOfBlocked(plan.item)
      // The category comes first because it may have to be created, and both the item and its
      // taxes need its id.
      const categoryId = await fields.saveCategory(form)
      // Items with a kind get no taxes from here: the condition is then false, which Object.assign
      // ignores.
      Object.assign(plan.item, { categoryId }, !plan.item.kind && taxes.readTaxes(form, categoryId, stored))
      // Groups are written one by one before the item. If one fails, the item isn't saved, but the
      // groups before it are.
      for (const group of plan.groups) {
        await saveEntity(client, 'modifierGroups', findById(storedGroups, group.id), { ...group })
      }
      await saveEntity(client, 'items', stored, plan.item)
      // Stock follows the item, since the command refers to it by id and a new item doesn't exist
      // earlier.
      for (const { storeId, variantId, quantity } of plan.adjustments) {
        const reason = t('item.stockReason')
        await client.command('stock.adjust', { itemId: item.id, storeId, variantId, quantity, reason })
        // Marks each quantity right after its command succeeded. If a later one fails, the earlier
        // ones are already marked when somebody saves again.
        rows.markStockWritten(form, variantId, storeId)
      }
      finishSheet(client, t('item.saved'))
    }

    // The listeners are spread first, so the options below win. They are declared further down,
    // which works because editItem runs only after createItemForm has finished.
    client.showModal(t(stored ? 'item.editTitle' : 'item.createTitle'), body, save, {
      ...listeners,
      name: 'edit-items',
      wide: true,
      scan: fillBarcode,
      ...(!stored && { autofocus: '[name="name"]' }),
    })
    // The form can be found only once showModal has put it on the page. Opening it is no input, so
    // the updates that otherwise follow an edit are run by hand.
    const form = document.querySelector<HTMLFormElement>('#modal-form')
    if (!form) return
    recipe.updateRecipeEditor(form)
    updateFacetNotes(form)
  }

  /** Does nothing if the focused field accepts any text, such as the code of a variant. */
  const fillBarcode: ScanHandler = (code, { lenient }) => {
    const barcode = lenient ? null : document.querySelector<HTMLInputElement>('#modal-form [name="barcode"]')
    // Setting the value from code fires no input event, so the listeners below don't run for a
    // scanned code.
    if (barcode) barcode.value = code
    return barcode !== null
  }

  /** Gives a named row its usual price. A new row loses it again with its name, since only blank rows aren't saved. */
  function fillPrice(name: HTMLInputElement, usualPrice = ''): void {
    const price = name.closest('[data-row]')?.querySelector<HTMLInputElement>('[data-col="price"]')
    if (!price) return
    // Fills only an empty price: a typed 0 is the text '0' and stays. With a usual price of 4.50,
    // naming a blank row enters 4.50 and clearing the name removes it, but a price changed to 5 is
    // kept, as is one the row was rendered with.
    if (name.value) price.value ||= usualPrice
    else if (!price.defaultValue && price.value === usualPrice) price.value = ''
  }

  /** Adds all choices to a select when it is first focused, since the catalogue may be long. */
  function fillChoices(select: HTMLElement): void {
    const options = (select as unknown as HTMLSelectElement).options
    // The sources are functions, so the long list is built only when a select needs it. An unknown
    // data-picks finds no source, and the select stays as it is.
    const source = { choices: selling.choices, ingredients: recipe.ingredientChoices }[select.dataset.picks ?? '']
    if (!source || select.dataset.filled) return
    select.dataset.filled = 'true'
    // A select may already contain its current choice. Skipping that one avoids a duplicate, and
    // appending the rest leaves the selection alone.
    const existingIds = new Set([...options].map((option) => option.value))
    const missingChoices = source().filter(({ id }) => !existingIds.has(id))
    select.insertAdjacentHTML('beforeend', selectOptions(missingChoices).text)
  }

  const listener = (selector: string, run: SheetListener['run']): SheetListener => ({ on: selector, run })
  const updateNotes: SheetListener['run'] = (control) => {
    const form = control.closest('form')
    if (form) updateFacetNotes(form)
  }
  const clearRowFault: SheetListener['run'] = (control) => {
    // Takes the nearest marked element. In a faulty row that is the row itself, but in a valid row
    // of a faulty card it is the card, whose mark then goes.
    const row = control.closest('.is-invalid')
    if (row) clearRow(row)
  }
  // One control can match several entries. The category has two: one for the field of a new
  // category, one for the sections that show what the item would get from it.
  const listeners: SheetListeners = {
    input: [
      listener('[name="name"], [name="emoji"], [name="color"]', syncPreview),
      listener('[name="imageUrl"]', syncPhoto),
      listener('[data-row]', clearRowFault),
      listener('[data-rows="components"]', recipe.updateRecipeEditor),
      listener('.facet', updateNotes),
    ],
    change: [
      listener('[data-opens]', updateSwitchSection),
      listener(
        '[name="variablePrice"], [name="valueItem"], [name="valueType"], [name="valueFree"]',
        fields.syncPriceRequired,
      ),
      listener('[name="price"]', updateVariantPrices),
      listener('[name="valueType"], [name="valueFree"]', value.syncValue),
      listener('[name="categoryId"]', fields.toggleNewCategory),
      listener('[name="categoryId"]', ({ form, value }) => {
        if (form) for (const part of [taxes, ...itemParts]) part.syncCategory?.(form, value)
      }),
      listener('[data-tax-class]', taxes.switchClass),
      listener('[data-station-follow]', syncStations),
      listener('[data-col="kind"]', groups.syncRule),
      // Most variants cost the same, and most options are free.
      listener('[data-rows="variants"] [data-col="name"]', (name) =>
        fillPrice(name, name.form?.querySelector<HTMLInputElement>('[name="price"]')?.value),
      ),
      listener('[data-rows="options"] [data-col="name"]', (name) => fillPrice(name, '0')),
      listener('[data-rows="components"] [data-col="name"]', recipe.updateVariantChoices),
      listener('[name="recipeEnabled"], [data-rows="components"]', recipe.updateRecipeEditor),
      listener('[data-rows="groups"]', groups.updateAttachOptions),
      listener('.facet', updateNotes),
    ],
    focus: [listener('[data-picks]', fillChoices)],
    // Enter in a row must not submit the form.
    enter: [{ on: '[data-row] input', run: () => true }],
  }

  // The blank rows of four sections are merged into one table by kind, so each kind needs a name
  // of its own: with two alike, the later section's row would be added in both places.
  return {
    editItem,
    actions: {
      'item-photo': () => pickPhoto('imageUrl'),
      // A scanner that works like a keyboard needs a focused field.
      'item-scan': (button) => button.closest('.scan-field')?.querySelector('input')?.focus(),
      'group-attach': groups.attachGroup,
      ...rowActions({ ...rows.blank, ...groups.blank, ...selling.blank, ...recipe.blank }),
    },
  } satisfies Screen & Record<string, unknown>
}
