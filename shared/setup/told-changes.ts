import { findById, type PlainObject } from '../core/validate.ts'
import { rowsOf } from '../schemas/fields.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'

/** What a change of the setup did, as the log keeps it: "Kopi latte: 30,000 to 35,000". */
export interface ToldChange {
  /** The size, where it isn't the row itself. */
  of?: string
  field: string
  from: string | number | boolean | null
  to: string | number | boolean | null
}

export interface ToldEntity {
  name?: string
  changes?: ToldChange[]
}

/** What an owner looks for. A PIN, an address or a photo has no place in a log. */
const FIELDS = ['name', 'price', 'cost', 'rate', 'value', 'active'] as const
const MOST = 10

type Value = ToldChange['from']

const plainValue = (row: PlainObject, field: string): Value => {
  const value = row[field]
  return typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean' ? value : null
}

const differences = (before: PlainObject, after: PlainObject, of?: string): ToldChange[] =>
  FIELDS.map((field) => ({
    ...(of && { of }),
    field,
    from: plainValue(before, field),
    to: plainValue(after, field),
  })).filter(({ from, to }) => from !== to && !(from === null && to === true))

interface Named extends PlainObject {
  id: string
  name?: string
  variants?: Named[]
}

function ofRow(before: Named, after: Named): ToldChange[] {
  const sizes = (after.variants ?? []).flatMap((size) => {
    const was = findById(before.variants, size.id)
    return was ? differences(was, size, size.name ?? '') : []
  })
  return [...differences(before, after), ...sizes]
}

/** Nothing for what is no change of the setup. */
export function toldChange(before: State, after: State, { type, entity, data }: Command): ToldEntity | null {
  if (!entity || (type !== 'entity.upsert' && type !== 'entity.delete')) return null
  const rowIn = (state: State) => findById(rowsOf<Named>({ ...state }, String(entity)), data.id)
  const [was, is] = [rowIn(before), rowIn(after)]
  const name = was?.name || is?.name
  const changes = was && is ? ofRow(was, is).slice(0, MOST) : []
  return name || changes.length ? { ...(name && { name }), ...(changes.length && { changes }) } : null
}
