import { isPlainObject } from '../core/validate.ts'
import { ALLERGENS, type Allergen } from '../schemas/allergens.ts'

/** Allergens that a customer must avoid, and a note for the kitchen. */
export interface Allergy {
  allergens: Allergen[]
  note: string
}

function knownAllergens(value: unknown): Allergen[] {
  return Array.isArray(value) ? ALLERGENS.filter((tag) => value.includes(tag)) : []
}

export function itemAllergens(item: { allergens?: unknown }): Allergen[] {
  return knownAllergens(item.allergens)
}

/** Reads the allergy of a ticket, or of the sale made from it. Null if none is noted. */
export function ticketAllergy(record: { ext?: unknown }): Allergy | null {
  const production = isPlainObject(record.ext) ? record.ext.production : null
  if (!isPlainObject(production)) return null
  const allergens = knownAllergens(production.allergens)
  const note = typeof production.allergyNote === 'string' ? production.allergyNote.trim() : ''
  return allergens.length || note ? { allergens, note } : null
}

export function allergyHits(item: { allergens?: unknown }, allergy: Allergy | null): Allergen[] {
  return allergy ? itemAllergens(item).filter((tag) => allergy.allergens.includes(tag)) : []
}
