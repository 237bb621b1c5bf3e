/*
 * Holds the closed lists of allergen and diet tags and turns unknown input into values of those
 * types. Both tag validators share one helper, which refuses tags outside its list with the error
 * code of the caller; the diet check then adds a rule about combinations.
 */
import { type ErrorCode, fail } from '../core/errors.ts'
import { assertArray, assertString, idText } from '../core/validate.ts'

/** The 14 allergens of annex II of EU Regulation 1169/2011. Information only: they never change an amount. */
export const ALLERGENS = [
  'gluten',
  'crustaceans',
  'eggs',
  'fish',
  'peanuts',
  'soy',
  'milk',
  'nuts',
  'celery',
  'mustard',
  'sesame',
  'sulphites',
  'lupin',
  'molluscs',
] as const
export type Allergen = (typeof ALLERGENS)[number]

export const DIETS = ['vegetarian', 'vegan', 'no_pork', 'spicy_1', 'spicy_2', 'spicy_3'] as const
type Diet = (typeof DIETS)[number]

export const MAX_ALLERGY_NOTE = 200

/** Returns each tag once, in the order of `allowed`. */
function validateTagList<T extends string>(value: unknown, allowed: readonly T[], code: ErrorCode, path: string): T[] {
  // The maximum counts duplicates too, as they are dropped only at the end.
  const tags = assertArray(value, path, { max: allowed.length })
  for (const [index, tag] of tags.entries()) {
    if (!allowed.includes(tag as T)) {
      fail(code, `${path}[${index}]: unknown value "${idText(tag)}" (one of ${allowed.join(', ')})`)
    }
  }
  // Filtering `allowed` instead of `tags` gives the fixed order: milk, eggs, milk becomes eggs,
  // milk.
  return allowed.filter((tag) => tags.includes(tag))
}

export function validateAllergens(value: unknown, path: string): Allergen[] {
  return validateTagList(value, ALLERGENS, 'ALLERGEN_UNKNOWN', path)
}

export function validateDiet(value: unknown, path: string): Diet[] {
  const diet = validateTagList(value, DIETS, 'DIET_UNKNOWN', path)
  // Counted after duplicates are gone, so spicy_1 given twice passes, while spicy_1 with spicy_2
  // is refused.
  if (diet.filter((tag) => tag.startsWith('spicy_')).length > 1) {
    fail('DIET_UNKNOWN', `${path}: one spicy level at most`)
  }
  return diet
}

export function validateAllergyNote(value: unknown, path: string): string {
  return assertString(value, path, { max: MAX_ALLERGY_NOTE }).trim()
}
