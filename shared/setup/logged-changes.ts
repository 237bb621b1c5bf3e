import { findById, type PlainObject } from '../core/validate.ts'
import { rowsOf } from '../schemas/fields.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'

/** A changed value as the audit log stores it. Shown as "Kopi latte: 30,000 to 35,000". */
export interface LoggedChange {
  /** The size that changed, if it isn't the item itself. */
  of?: string
  field: string
  from: string | number | boolean | null
  to: string | number | boolean | null
}

export interface LoggedEntity {
  name?: string
  changes?: LoggedChange[]
}

/** PINs, addresses and photos must not get into the log. */
const LOGGED_FIELDS = ['name', 'price', 'cost', 'rate', 'value', 'active'] as const
const MAX_CHANGES = 10

type Value = LoggedChange['from']

const plainValue = (row: PlainObject, field: string): Value => {
  const value = row[field]
  return typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean' ? value : null
}

/** Switches that were never stored are on, so turning them on is no change. */
const compareFields = (previous: PlainObject, current: PlainObject, sizeName?: string): LoggedChange[] =>
  LOGGED_FIELDS.map((field) => ({
    ...(sizeName && { of: sizeName }),
    field,
    from: plainValue(previous, field),
    to: plainValue(current, field),
  })).filter(({ from, to }) => from !== to && !(from === null && to === true))

interface NamedRow extends PlainObject {
  id: string
  name?: string
  variants?: NamedRow[]
}

function compareRows(previous: NamedRow, current: NamedRow): LoggedChange[] {
  const sizes = (current.variants ?? []).flatMap((size) => {
    const previousSize = findById(previous.variants, size.id)
    return previousSize ? compareFields(previousSize, size, size.name ?? '') : []
  })
  return [...compareFields(previous, current), ...sizes]
}

/**
 * Returns what the audit log stores of a row that a form saved or deleted: its name, and its changed fields. Null for
 * all other commands, also for imports.
 */
export function describeChange(
  previousState: State,
  currentState: State,
  { type, entity, data }: Command,
): LoggedEntity | null {
  if (!entity || (type !== 'entity.upsert' && type !== 'entity.delete')) return null
  const rowIn = (state: State) => findById(rowsOf<NamedRow>({ ...state }, String(entity)), data.id)
  const [previous, current] = [rowIn(previousState), rowIn(currentState)]
  const name = previous?.name || current?.name
  const changes = previous && current ? compareRows(previous, current).slice(0, MAX_CHANGES) : []
  return name || changes.length ? { ...(name && { name }), ...(changes.length && { changes }) } : null
}
