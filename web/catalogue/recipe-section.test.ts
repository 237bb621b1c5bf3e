/*
 * Switches the recipe of an item on and then off in a fake form and reads the cost field after
 * each change.
 */
import { expect, test } from 'vitest'
import { shop } from '../../shared/testing/shop.ts'
import { pageWith } from '../ui/fake-page.ts'
import { html } from '../ui/html.ts'
import { createRecipeSection } from './recipe-section.ts'

test('an item keeps its cost if its recipe is switched on and off again', () => {
  const section = createRecipeSection({ state: shop(), money: String, uid: () => 'row' })
  const page = pageWith(html`<form><input name="cost" value="11000">${section.recipeFacet({ id: 'rice' })}</form>`)
  const recipe = page.querySelector('[name="recipeEnabled"]') as HTMLInputElement
  const cost = page.querySelector('[name="cost"]') as HTMLInputElement
  // The order matters: switching on stores 11000 before the computed 0 replaces it, and switching
  // off puts it back.
  const costs = [true, false].map((isOn) => {
    recipe.checked = isOn
    section.updateRecipeEditor(recipe)
    return cost.value
  })
  expect(costs).toEqual(['0', '11000'])
})
