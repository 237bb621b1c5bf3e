import { isEqualJson } from '../core/json.ts'
import type { PlainObject } from '../core/validate.ts'
import type { FieldTable } from './fields.ts'

/**
 * Reduces a row from a form or file to its id and the fields that differ from the stored row. Fields that aren't sent
 * keep their value: changes that others made meanwhile stay, and an old value that today's rules would refuse isn't
 * checked again.
 */
export function changedFields(
  fields: FieldTable,
  stored: object | undefined,
  row: PlainObject & { id: string },
): PlainObject & { id: string } {
  const previous = (stored ?? {}) as PlainObject
  const changes = Object.entries(row).filter(([key, value]) => {
    if (key === 'id' || value === undefined) return false
    if (!stored && fields[key]?.required) return true
    const emptyValue = fields[key]?.default ?? null
    return !isEqualJson(value ?? emptyValue, previous[key] ?? emptyValue)
  })
  const changed = { id: row.id, ...Object.fromEntries(changes) } as PlainObject & { id: string }
  // 5,000 off isn't 5,000 %: if the type changes, the value is sent to be checked again.
  if ('type' in changed && row.value !== undefined) changed.value = row.value
  return changed
}

/** Does the same for rows without a table of fields. An empty text is a missing value. */
export function editedMembers<Members extends object>(
  opened: object | null | undefined,
  members: Members,
): Partial<Members> {
  const stored = (opened ?? {}) as PlainObject
  const filled = (member: unknown) => (member === '' ? null : (member ?? null))
  const edited = Object.entries(members).filter(([name, value]) => !isEqualJson(filled(value), filled(stored[name])))
  return Object.fromEntries(edited) as Partial<Members>
}
