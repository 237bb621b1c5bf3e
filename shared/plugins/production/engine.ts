import { later } from '../../engine/later.ts'
import { type Allergen, validateAllergens, validateAllergyNote } from '../../schemas/allergens.ts'
import { optional } from '../../schemas/fields.ts'
import type { PluginEngine } from '../bundle.ts'
import { lineExtFields } from './line-data.ts'
import { keepRoutedStation, validateStationIds } from './routes.ts'

export const PRODUCTION_COMMANDS: readonly string[] = [
  'production.send',
  'production.release',
  'production.message',
  'production.reprint',
  'production.printed',
]

const route = { stationIds: optional(validateStationIds) }

/** What the kitchen must know of the table; stored only where there is something to say. */
const allergy = {
  allergens: optional<Allergen[]>((value, path) => {
    const allergens = validateAllergens(value, path)
    return allergens.length ? allergens : undefined
  }),
  allergyNote: optional<string>((value, path) => validateAllergyNote(value, path) || undefined),
}

export const engine: PluginEngine = {
  commands: [[PRODUCTION_COMMANDS, later]],
  ext: { items: route, categories: route, sale: allergy, saleLine: lineExtFields },
  hooks: { 'entity.beforeDelete': keepRoutedStation },
  migrate: (state) => state,
}
