import { isPlainObject, type PlainObject } from '../core/validate.ts'
import type { Rows } from '../schemas/fields.ts'
import type { PermissionId } from '../schemas/permissions.ts'
import { findCollection } from '../state/collections.ts'
import { accessSpec } from '../state/command-table.ts'

/** Permissions that a command needs, by its type and its data. */

export const isEntityCommand = (type: string): boolean => type.startsWith('entity.')

/** The collection that an entity command writes. Some imports name it only in their data. */
export function writtenEntity(entity: unknown, data: unknown): unknown {
  return entity ?? (isPlainObject(data) ? data.entity : undefined)
}

/** The main permission for a command. Its data may require others: see `commandPermissions`. */
export function permissionOf(type: string, entity?: unknown): PermissionId | null {
  return (isEntityCommand(type) ? findCollection(String(entity))?.needs : accessSpec(type)?.needs) ?? null
}

export function commandPermissions(type: string, entity: unknown, data: PlainObject, state: Rows): PermissionId[] {
  const mainPermission = permissionOf(type, writtenEntity(entity, data))
  const extraPermission = accessSpec(type)?.alsoNeeds?.(data, state)
  return [mainPermission, extraPermission].filter((id) => id !== null && id !== undefined)
}
