import { isEqualJson } from '../core/json.ts'
import type { PlainObject } from '../core/validate.ts'
import type { FieldTable } from './fields.ts'

/**
 * What a form or a file changes of a stored row, with its id. A field that isn't sent keeps its value: what others
 * changed meanwhile stays, and an old value that today's rules would refuse isn't judged again.
 */
export function changedFields(
  fields: FieldTable,
  stored: object | undefined,
  row: PlainObject & { id: string },
): PlainObject & { id: string } {
  const before = (stored ?? {}) as PlainObject
  const changes = Object.entries(row).filter(([key, value]) => {
    if (key === 'id' || value === undefined) return false
    if (!stored && fields[key]?.required) return true
    const unset = fields[key]?.default ?? null
    return !isEqualJson(value ?? unset, before[key] ?? unset)
  })
  const changed = { id: row.id, ...Object.fromEntries(changes) } as PlainObject & { id: string }
  // 5,000 off is no 5,000 %: a value is judged anew with what it is a value of.
  if ('type' in changed && row.value !== undefined) changed.value = row.value
  return changed
}
