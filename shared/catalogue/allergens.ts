import { isPlainObject } from '../core/validate.ts'
import { ALLERGENS, type Allergen } from '../schemas/allergens.ts'

/** Allergens that a customer must avoid, and a note for the kitchen. */
export interface Allergy {
  allergens: Allergen[]
  note: string
}

function parseAllergens(value: unknown): Allergen[] {
  return Array.isArray(value) ? ALLERGENS.filter((tag) => value.includes(tag)) : []
}

export function itemAllergens(item: { allergens?: unknown }): Allergen[] {
  return parseAllergens(item.allergens)
}

/** Reads the allergy of a ticket, or of the sale made from it. Null if none is noted. */
export function ticketAllergy(record: { ext?: unknown }): Allergy | null {
  const production = isPlainObject(record.ext) ? record.ext.production : null
  if (!isPlainObject(production)) return null
  const allergens = parseAllergens(production.allergens)
  const note = typeof production.allergyNote === 'string' ? production.allergyNote.trim() : ''
  return allergens.length || note ? { allergens, note } : null
}

/** Allergens of the item that the customer must avoid. */
export function allergyHits(item: { allergens?: unknown }, allergy: Allergy | null): Allergen[] {
  return allergy ? itemAllergens(item).filter((tag) => allergy.allergens.includes(tag)) : []
}
