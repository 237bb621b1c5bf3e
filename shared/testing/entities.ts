import type { Command } from '../engine/command.ts'
import type { EntityRow } from '../engine/finalize.ts'
import type { State } from '../engine/model.ts'
import { rowsOf } from '../schemas/fields.ts'
import { command, run } from './shop.ts'

/** The command that writes one row of the configuration. */
export function upsert(entity: string, data: Command['data'], at?: string): Command {
  return command('entity.upsert', data, { entity, ...(at && { at }) })
}

/** The row as it is stored after one write. */
export function saved(state: State, entity: string, data: Command['data']): EntityRow | undefined {
  return rowsOf<EntityRow>(run(state, upsert(entity, data)), entity).find((row) => row.id === data.id)
}
