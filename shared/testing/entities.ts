import { rowsOf } from '../schemas/fields.ts'
import type { Command } from '../state/command.ts'
import type { EntityRow } from '../state/finalize.ts'
import type { State } from '../state/model.ts'
import { command, run } from './shop.ts'

/** The command that writes one row of the configuration. */
export function upsert(entity: string, data: Command['data'], at?: string): Command {
  return command('entity.upsert', data, { entity, ...(at && { at }) })
}

/** The row as it is stored after one write. */
export function savedRow(state: State, entity: string, data: Command['data']): EntityRow | undefined {
  return rowsOf<EntityRow>(run(state, upsert(entity, data)), entity).find((row) => row.id === data.id)
}
