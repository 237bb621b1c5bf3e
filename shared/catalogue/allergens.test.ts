/*
 * Checks that saving an item refuses unknown allergens while reading them from an item or ticket
 * drops them, and that the two lists are matched by their common tags.
 */
import { expect, test } from 'vitest'
import { savedRow } from '../testing/entities.ts'
import { refusal, shop } from '../testing/shop.ts'
import { allergyHits, itemAllergens, ticketAllergy } from './allergens.ts'

const tea = (data: object) => savedRow(shop(), 'items', { id: 'tea', ...data })

test('an item accepts only known allergens and diet tags, and stores each once', () => {
  // Tags come back in a fixed order, not as entered: milk was given first, yet gluten leads.
  expect(tea({ allergens: ['milk', 'gluten', 'milk'], diet: ['spicy_2', 'vegan'] })).toMatchObject({
    allergens: ['gluten', 'milk'],
    diet: ['vegan', 'spicy_2'],
  })
  expect(refusal(() => tea({ allergens: ['Milk'] }))).toMatch(
    /^ALLERGEN_UNKNOWN: data\.allergens\[0\]: unknown value "Milk" \(one of gluten, /,
  )
  expect(refusal(() => tea({ diet: ['spicy_1', 'spicy_3'] }))).toBe('DIET_UNKNOWN: data.diet: one spicy level at most')
  // Fifteen copies of one known tag are refused, so dropping duplicates doesn't rescue the list.
  expect(refusal(() => tea({ allergens: Array(15).fill('milk') }))).toContain('INVALID_ARRAY')
})

test('allergyHits returns the item’s allergens that are noted on the ticket', () => {
  const allergy = ticketAllergy({ ext: { production: { allergens: ['milk', 'dust'], allergyNote: ' severe ' } } })
  expect(allergy).toEqual({ allergens: ['milk'], note: 'severe' })
  const cake = { allergens: ['nuts', 'milk', 'dust'] }
  expect(itemAllergens(cake)).toEqual(['milk', 'nuts'])
  expect([allergyHits(cake, allergy), allergyHits(cake, null)]).toEqual([['milk'], []])
  // A string isn't a list and a blank note trims to nothing, so no allergy remains.
  expect(ticketAllergy({ ext: { production: { allergens: 'milk', allergyNote: '  ' } } })).toBeNull()
})
