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
import { addButton, cellText, numberCell, rowList, rowOfFields, rowsIn, rowTools, selectCell } from './edit-rows.ts'

/** What one unit of an item is made of, and what that costs. */

interface Choice {
  id: string
  name: string
}

export function createRecipeSection(client: Pick<Client, 'state' | 'money' | 'uid'>) {
  let itemId = ''
  /** By row: what was stored, which may also say in which unit it is measured. */
  let stored = new Map<string, Component>()

  const gone = (name: string | undefined, fallback: string) => `${name ?? fallback} · ${t('recipe.unavailable')}`

  /** What the till hides stands below them, so that nobody looks for it in vain: who saves it reads what it lacks. */
  function ingredients(): Choice[] {
    const isHidden = ({ id, active, deleted, components }: Item) =>
      id !== itemId && active === false && !deleted && !components?.length
    return [
      ...ingredientsFor(client.state, itemId).map(({ id, name, unit }) => {
        return { id, name: unit ? `${name} (${unit})` : name }
      }),
      ...client.state.items.filter(isHidden).map(({ id, name }) => {
        return { id, name: `${name} · ${t('item.notVisible')}` }
      }),
    ]
  }

  /** What the row has stays in sight, also when it can no longer be used. */
  function chosenIngredient(id: string): Choice[] {
    if (!id) return []
    const name = findById(client.state.items, id)?.name
    return [ingredients().find((one) => one.id === id) ?? { id, name: gone(name, t('recipe.deletedIngredient')) }]
  }

  function variantChoices(ingredientId: string, chosen = ''): Choice[] {
    const variants = findById(client.state.items, ingredientId)?.variants ?? []
    const active = variants.filter(isActive)
    const lost = chosen && !findById(active, chosen)
    const name = gone(findById(variants, chosen)?.name, t('recipe.deletedVariant'))
    const choices = [...(lost ? [{ id: chosen, name }] : []), ...active]
    return choices.length ? choices : [{ id: '', name: t('common.noVariant') }]
  }

  function componentRow(component?: Component): Markup {
    const { itemId: ingredient = '', variantId = '', quantity = 1 } = component ?? {}
    const id = client.uid()
    if (component) stored.set(id, component)
    return rowOfFields({ id }, [
      selectCell(
        { col: 'name', label: t('recipe.ingredient'), value: ingredient, attrs: { 'data-picks': 'ingredients' } },
        [{ id: '', name: '—' }, ...chosenIngredient(ingredient)],
      ),
      selectCell({ col: 'kind', label: t('common.variant'), value: variantId }, variantChoices(ingredient, variantId)),
      numberCell({
        col: 'quantity',
        label: t('recipe.quantityPerUnit'),
        value: quantity,
        min: 0.001,
        ...QUANTITY_OPTIONS,
      }),
      rowTools({ remove: t('recipe.remove'), moves: false }),
    ])
  }

  const costOf = (components: readonly Component[]) => client.money(recipeCost(client.state, components))

  function recipeFacet({ id, components = [] }: Partial<Item> & { id: string }): Markup {
    itemId = id
    stored = new Map()
    const rows = components.length ? components.map(componentRow) : componentRow()
    const on = components.length > 0
    return facet(
      { title: t('item.section.recipe') },
      switchSection({ name: 'recipeEnabled', label: t('recipe.enabled'), checked: on }, [
        notice(t('recipe.notice')),
        rowList('components', rows),
        addButton('components', t('recipe.add')),
        html`<p class="recipe-cost"><span>${t('recipe.unitCost')}</span><b class="amount">${costOf(components)}</b></p>`,
      ]),
    )
  }

  function readComponent(row: HTMLElement): Component {
    const variantId = cellText(row, 'kind')
    const component = { itemId: cellText(row, 'name'), quantity: Number(cellText(row, 'quantity')) }
    const read: Component = variantId ? { ...component, variantId } : component
    const before = stored.get(row.dataset.row ?? '')
    return before && isEqualJson({ ...before, ...read }, before) ? before : read
  }

  const recipeOn = (form: HTMLFormElement): boolean =>
    form.querySelector<HTMLInputElement>('[name="recipeEnabled"]')?.checked === true

  /** Null while the item has none. */
  const readRecipe = (form: HTMLFormElement): Component[] | null =>
    recipeOn(form) ? rowsIn(form, 'components').map(readComponent) : null

  /** A recipe has no stock of its own, and a cost that nobody types. */
  function updateRecipeEditor(control: Element): void {
    const form = control.closest('form')
    if (!form) return
    const recipe = readRecipe(form)
    const cost = form.querySelector<HTMLInputElement>('[name="cost"]')
    const tracks = form.querySelector<HTMLInputElement>('[name="trackStock"]')
    if (tracks && tracks.disabled !== (recipe !== null)) {
      if (recipe) tracks.dataset.before = String(tracks.checked)
      tracks.checked = !recipe && tracks.dataset.before === 'true'
      tracks.disabled = recipe !== null
    }
    if (cost) cost.readOnly = recipe !== null
    if (!recipe) return
    const sum = form.querySelector('.recipe-cost > .amount')
    if (sum) sum.textContent = costOf(recipe)
    if (cost) cost.value = String(recipeCost(client.state, recipe))
  }

  function ingredientChanged(select: HTMLElement): void {
    const row = select.closest('[data-row]')
    const variants = row?.querySelector('[data-col="kind"]')
    if (!row || !variants) return
    fill(variants, selectOptions(variantChoices(cellText(row, 'name'))))
  }

  return {
    recipeFacet,
    blank: { components: () => componentRow() },
    readRecipe,
    updateRecipeEditor,
    ingredientChanged,
    ingredients,
  }
}
