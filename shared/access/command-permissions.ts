import { findById, isPlainObject, type PlainObject } from '../core/validate.ts'
import { type Rows, rowsOf } from '../schemas/fields.ts'
import { accessSpec } from '../state/command-table.ts'
import type { Ticket } from '../tickets/rows.ts'
import type { PermissionId, RoleBase } from './permissions.ts'
import { typedPrice } from './predicates.ts'

/** Which permissions a command needs, from its type and from what its data does. */

/** A plugin's command with the permission and the bases that its manifest gives it. */
export interface PluginPermission {
  type: string
  permission: PermissionId
  roles: readonly RoleBase[]
  plugin: string
}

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

let pluginPermissions: ReadonlyMap<string, PluginPermission> = new Map()

/** Replaces the permissions of plugin commands as a whole, once while the plugins load. */
export function installPluginPermissions(rows: readonly PluginPermission[]): void {
  pluginPermissions = new Map(rows.map((row) => [row.type, Object.freeze({ ...row, roles: [...row.roles] })]))
}

export function pluginPermission(type: string): PluginPermission | null {
  return pluginPermissions.get(type) ?? null
}

/** The collection that an entity command writes. An import may name it in its data alone, and is judged all the same. */
export function writtenEntity(entity: unknown, data: unknown): unknown {
  return entity ?? (isPlainObject(data) ? data.entity : undefined)
}

export function permissionOf(type: string, entity?: unknown): PermissionId | null {
  const core = writesEntity(type) ? ENTITY_PERMISSIONS[String(entity)] : accessSpec(type)?.needs
  return core ?? pluginPermission(type)?.permission ?? null
}

export function commandPermissions(type: string, entity: unknown, data: PlainObject, state: Rows): PermissionId[] {
  const needed: PermissionId[] = []
  const own = permissionOf(type, writtenEntity(entity, data))
  if (own) needed.push(own)
  if (typedPrice(type, data, state)) needed.push('price.override')
  const ticket = type === 'ticket.delete' ? findById(rowsOf<Ticket>(state, 'tickets'), data.id) : undefined
  if (ticket?.lines?.length) needed.push('ticket.cancel')
  if (type === 'drawer.open' && data.origin === 'no_sale') needed.push('drawer.noSale')
  return needed
}
