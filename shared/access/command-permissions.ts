import { isPlainObject, type PlainObject } from '../core/validate.ts'
import type { Rows } from '../schemas/fields.ts'
import type { PermissionId } from '../schemas/permissions.ts'
import { findCollection } from '../state/collections.ts'
import { accessSpec } from '../state/command-table.ts'

/** Which permissions a command needs, from its type and from what its data does. */

export const writesEntity = (type: string): boolean => type.startsWith('entity.')

/** The collection that an entity command writes. An import may name it in its data alone, and is judged all the same. */
export function writtenEntity(entity: unknown, data: unknown): unknown {
  return entity ?? (isPlainObject(data) ? data.entity : undefined)
}

export function permissionOf(type: string, entity?: unknown): PermissionId | null {
  return (writesEntity(type) ? findCollection(String(entity))?.needs : accessSpec(type)?.needs) ?? null
}

export function commandPermissions(type: string, entity: unknown, data: PlainObject, state: Rows): PermissionId[] {
  const own = permissionOf(type, writtenEntity(entity, data))
  const further = accessSpec(type)?.alsoNeeds?.(data, state)
  return [own, further].filter((id) => id !== null && id !== undefined)
}
