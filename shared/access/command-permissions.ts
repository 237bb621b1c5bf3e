import { isPlainObject, type PlainObject } from '../core/validate.ts'
import type { Rows } from '../schemas/fields.ts'
import { accessSpec } from '../state/command-table.ts'
import type { PermissionId } from './permissions.ts'

/** Which permissions a command needs, from its type and from what its data does. */

/** The permission to write the rows of a collection; the others are the owner's alone. */
const ENTITY_PERMISSIONS: Readonly<Record<string, PermissionId>> = {
  customers: 'customers.write',
  ...Object.fromEntries(
    [
      'items',
      'categories',
      'taxes',
      'discounts',
      'promotions',
      'modifierGroups',
      'paymentMethods',
      'stations',
      'reasons',
      'suppliers',
      'priceLists',
      'customerGroups',
      'orderTypes',
    ].map((collection) => [collection, 'catalog.write' as const]),
  ),
}

export const writesEntity = (type: string): boolean => type.startsWith('entity.')

/** The collection that an entity command writes. An import may name it in its data alone, and is judged all the same. */
export function writtenEntity(entity: unknown, data: unknown): unknown {
  return entity ?? (isPlainObject(data) ? data.entity : undefined)
}

export function permissionOf(type: string, entity?: unknown): PermissionId | null {
  return (writesEntity(type) ? ENTITY_PERMISSIONS[String(entity)] : accessSpec(type)?.needs) ?? null
}

export function commandPermissions(type: string, entity: unknown, data: PlainObject, state: Rows): PermissionId[] {
  const own = permissionOf(type, writtenEntity(entity, data))
  const further = accessSpec(type)?.alsoNeeds?.(data, state)
  return [own, further].filter((id) => id !== null && id !== undefined)
}
