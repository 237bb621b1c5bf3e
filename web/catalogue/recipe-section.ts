/*
 * Draws the recipe part of the item form, reads its rows back as components and keeps the cost
 * field in step with them. `recipeFacet` has to run first for each item, because it sets the item
 * id and clears the stored components that the other functions use. On a change in the form,
 * `updateRecipeEditor` reads the rows through `readRecipe` and prices the result. The state
 * belongs to the section and not to a form, so one section serves one open item at a time.
 */
import { ingredientsFor, recipeCost } from '../../shared/catalogue/recipe-draft.ts'
import { isEqualJson } from '../../shared/core/json.ts'
import { findById, isActive } from '../../shared/core/validate.ts'
import type { Item } from '../../shared/schemas/items.ts'
import type { Component } from '../../shared/schemas/recipes.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { facet } from '../ui/facet.ts'
import { selectOptions } from '../ui/fields.ts'
import { fill, html, type Markup } from '../ui/html.ts'
import { QUANTITY_OPTIONS } from '../ui/number-field.ts'
import { notice } from '../ui/states.ts'
import { switchSection } from '../ui/switch-section.ts'
import { cellText, fieldRow, findRows, newRowButton, numberCell, rowList, rowTools, selectCell } from './edit-rows.ts'

/** The recipe in the item form, and its cost. */

interface Choice {
  id: string
  name: string
}

export function createRecipeSection(client: Pick<Client, 'state' | 'money' | 'uid'>) {
  // The item whose form was drawn last. It is left out of its own hidden choices and passed to
  // `ingredientsFor`.
  let itemId = ''
  /** Stored components by row id. They may have a unit, which the form doesn't show. */
  let storedComponents = new Map<string, Component>()

  const unavailableName = (name: string | undefined, fallback: string) =>
    `${name ?? fallback} · ${t('recipe.unavailable')}`

  /** Hidden items come last, marked as such, so that nobody searches for them in vain. They are refused on saving. */
  function ingredientChoices(): Choice[] {
    // An item without an `active` value counts as visible, as only an explicit false hides it.
    // Hidden items that have a recipe of their own are left out.
    const isHidden = ({ id, active, deleted, components }: Item) =>
      id !== itemId && active === false && !deleted && !components?.length
    return [
      ...ingredientsFor(client.state, itemId).map(({ id, name, unit }) => {
        // An item Rice with the unit kg is listed as `Rice (kg)`.
        return { id, name: unit ? `${name} (${unit})` : name }
      }),
      ...client.state.items.filter(isHidden).map(({ id, name }) => {
        return { id, name: `${name} · ${t('item.notVisible')}` }
      }),
    ]
  }

  /** The row's ingredient is shown even if it can no longer be used. */
  function chosenIngredient(id: string): Choice[] {
    // A blank row gets no choice from here, so its select holds only the dash.
    if (!id) return []
    const name = findById(client.state.items, id)?.name
    return [
      ingredientChoices().find((choice) => choice.id === id) ?? {
        id,
        name: unavailableName(name, t('recipe.deletedIngredient')),
      },
    ]
  }

  // Choices for the variant select. If the chosen variant isn't active any more, it comes first
  // and marked, so that opening the form doesn't silently pick another one. With the active
  // variants S and M and a chosen but inactive L, the list is L (marked), S, M.
  function variantChoices(ingredientId: string, chosen = ''): Choice[] {
    const variants = findById(client.state.items, ingredientId)?.variants ?? []
    const active = variants.filter(isActive)
    const isUnavailable = chosen && !findById(active, chosen)
    // An inactive variant keeps its own name here; one that is gone from the item gets the text
    // for a deleted variant.
    const name = unavailableName(findById(variants, chosen)?.name, t('recipe.deletedVariant'))
    const choices = [...(isUnavailable ? [{ id: chosen, name }] : []), ...active]
    // The empty id makes `readComponent` leave out `variantId`.
    return choices.length ? choices : [{ id: '', name: t('common.noVariant') }]
  }

  function componentRow(component?: Component): Markup {
    const { itemId: ingredientId = '', variantId = '', quantity = 1 } = component ?? {}
    const id = client.uid()
    // Only rows drawn from a stored component are remembered. A blank row has no entry, so
    // `readComponent` takes just what was entered.
    if (component) storedComponents.set(id, component)
    return fieldRow({ id }, [
      selectCell(
        { col: 'name', label: t('recipe.ingredient'), value: ingredientId, attrs: { 'data-picks': 'ingredients' } },
        [{ id: '', name: '—' }, ...chosenIngredient(ingredientId)],
      ),
      selectCell(
        { col: 'kind', label: t('common.variant'), value: variantId },
        variantChoices(ingredientId, variantId),
      ),
      numberCell({
        col: 'quantity',
        label: t('recipe.quantityPerUnit'),
        value: quantity,
        min: 0.001,
        ...QUANTITY_OPTIONS,
      }),
      rowTools({ removeLabel: t('recipe.remove'), canMove: false }),
    ])
  }

  const formatCost = (components: readonly Component[]) => client.money(recipeCost(client.state, components))

  function recipeFacet({ id, components = [] }: Partial<Item> & { id: string }): Markup {
    // Both have to be set before the rows are drawn: `chosenIngredient` looks up choices by the
    // item id, and `componentRow` adds to the new map. Clearing it later would lose the stored
    // components of this form.
    itemId = id
    storedComponents = new Map()
    // An item without a recipe gets one blank row behind the switch, which stays off.
    const rows = components.length ? components.map(componentRow) : componentRow()
    const isOn = components.length > 0
    return facet(
      { title: t('item.section.recipe') },
      switchSection({ name: 'recipeEnabled', label: t('recipe.enabled'), checked: isOn }, [
        notice(t('recipe.notice')),
        rowList('components', rows),
        newRowButton('components', t('recipe.add')),
        html`<p class="recipe-cost"><span>${t('recipe.unitCost')}</span><b class="amount">${formatCost(components)}</b></p>`,
      ]),
    )
  }

  // Turns a row back into a component. The stored one is returned if the entered values change
  // nothing in it, so its unit survives. With `{ itemId: 'rice', quantity: 2, unit: 'kg' }`
  // stored, an entered quantity of 2 gives back that object, while 3 gives a new component without
  // the unit.
  function readComponent(row: HTMLElement): Component {
    const variantId = cellText(row, 'kind')
    const component = { itemId: cellText(row, 'name'), quantity: Number(cellText(row, 'quantity')) }
    const entered: Component = variantId ? { ...component, variantId } : component
    const previous = storedComponents.get(row.dataset.row ?? '')
    return previous && isEqualJson({ ...previous, ...entered }, previous) ? previous : entered
  }

  const isRecipeEnabled = (form: HTMLFormElement): boolean =>
    form.querySelector<HTMLInputElement>('[name="recipeEnabled"]')?.checked === true

  /** Null if the recipe is switched off. */
  const readRecipe = (form: HTMLFormElement): Component[] | null =>
    isRecipeEnabled(form) ? findRows(form, 'components').map(readComponent) : null

  /**
   * Locks the fields for cost and stock while the recipe is switched on: the item has no stock of its own, and its cost
   * is computed. Switched off again, both are as before.
   */
  function updateRecipeEditor(control: Element): void {
    const form = control.closest('form')
    if (!form) return
    // Null and an empty list differ: null means switched off, while a recipe without rows still
    // locks the fields.
    const recipe = readRecipe(form)
    const cost = form.querySelector<HTMLInputElement>('[name="cost"]')
    const trackStock = form.querySelector<HTMLInputElement>('[name="trackStock"]')
    // True only when the switch has just changed. This function can therefore run after each edit
    // of a row without storing the locked, unticked state over the earlier one.
    if (trackStock && trackStock.disabled !== (recipe !== null)) {
      if (recipe) trackStock.dataset.before = String(trackStock.checked)
      // A ticked box is stored as 'true' and unticked while the recipe is on. Switched off, the
      // box is ticked again only if 'true' was stored.
      trackStock.checked = !recipe && trackStock.dataset.before === 'true'
      trackStock.disabled = recipe !== null
    }
    // The typed cost has to be stored before the last line of this function overwrites it. With
    // 11000 typed and a recipe that costs 4000, the field shows 4000, and 11000 again after
    // switching off.
    if (cost && cost.readOnly !== (recipe !== null)) {
      if (recipe) cost.dataset.before = cost.value
      else cost.value = cost.dataset.before ?? cost.value
      cost.readOnly = recipe !== null
    }
    // From here on the recipe is on: each call recomputes the cost, also when the lock didn't
    // change.
    if (!recipe) return
    const costText = form.querySelector('.recipe-cost > .amount')
    if (costText) costText.textContent = formatCost(recipe)
    if (cost) cost.value = String(recipeCost(client.state, recipe))
  }

  // Call this after the ingredient select has its new value, since the variants are looked up by
  // it. The variant chosen earlier isn't passed on, so it can't turn up as an unavailable variant
  // of the new ingredient.
  function updateVariantChoices(select: HTMLElement): void {
    const row = select.closest('[data-row]')
    const variants = row?.querySelector('[data-col="kind"]')
    if (!row || !variants) return
    fill(variants, selectOptions(variantChoices(cellText(row, 'name'))))
  }

  // `blank` makes an empty row for the list of that name. `ingredientChoices` is handed out
  // because a row's own select holds just the dash and the current ingredient.
  return {
    recipeFacet,
    blank: { components: () => componentRow() },
    readRecipe,
    updateRecipeEditor,
    updateVariantChoices,
    ingredientChoices,
  }
}
