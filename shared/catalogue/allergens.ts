import { isPlainObject } from '../core/validate.ts'
import { ALLERGENS, type Allergen } from '../schemas/allergens.ts'

/** What the kitchen must know of a customer. */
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

/** The allergy that a ticket, or the sale made from it, carries; null when nothing is flagged. */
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
