import { later } from '../../engine/later.ts'
import { FIELD } from '../../schemas/fields.ts'
import type { PluginEngine } from '../bundle.ts'

export const RESTAURANT_COMMANDS = [
  'restaurant.zone.save',
  'restaurant.table.save',
  'restaurant.table.move',
  'restaurant.table.merge',
] as const

export const engine: PluginEngine = {
  commands: RESTAURANT_COMMANDS.map((type) => [[type], later] as const),
  /** Where the guests of a ticket sit, and how many they are. */
  ext: { sale: { tableId: FIELD.str(64), covers: FIELD.int(0, 99) } },
  migrate: (state) => state,
}
