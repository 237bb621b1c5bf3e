import { findById, isPlainObject, type PlainObject } from '../core/validate.ts'
import { type Rows, rowsOf } from '../schemas/fields.ts'
import type { Ticket } from '../tickets/rows.ts'
import { AVAILABILITY_COMMANDS, ENTITY_COMMANDS, PRODUCTION_ROUTED, PROOF_AFTER_COMMANDS } from './command-lists.ts'
import { PERMISSIONS, type PermissionId, type RoleBase } from './permissions.ts'
import { typedPrice } from './predicates.ts'

/** Which permissions a command needs, from its type and from what its data does. */

/** A plugin's command with the permission and the bases that its manifest gives it. */
export interface PluginPermission {
  type: string
  permission: PermissionId
  roles: readonly RoleBase[]
  plugin: string
}

const CORE_PERMISSIONS: ReadonlyMap<string, PermissionId> = new Map([
  ...PERMISSIONS.flatMap((row) => row.commands.map((type): [string, PermissionId] => [type, row.id])),
  ...['prepaid.batch', ...AVAILABILITY_COMMANDS, 'sale.tip', ...PROOF_AFTER_COMMANDS].map(
    (type): [string, PermissionId] => [type, 'sale.complete'],
  ),
  ['catalog.reorder', 'catalog.write'],
  ['stock.rules.set', 'stock.write'],
  ...PRODUCTION_ROUTED.map((type): [string, PermissionId] => [type, 'kitchen.send']),
  ['production.reprint', 'print.reprint'],
])

let pluginPermissions: ReadonlyMap<string, PluginPermission> = new Map()

/** Replaces the permissions of plugin commands as a whole, once while the plugins load. */
export function installPluginPermissions(rows: readonly PluginPermission[]): void {
  pluginPermissions = new Map(rows.map((row) => [row.type, Object.freeze({ ...row, roles: [...row.roles] })]))
}

export function pluginPermission(type: string): PluginPermission | null {
  return pluginPermissions.get(type) ?? null
}

export function corePermissionOf(type: string): PermissionId | null {
  return CORE_PERMISSIONS.get(type) ?? null
}

/** The collection that an entity command writes. An import may name it in its data alone, and is judged all the same. */
export function writtenEntity(entity: unknown, data: unknown): unknown {
  return entity ?? (isPlainObject(data) ? data.entity : undefined)
}

export function permissionOf(type: string, entity?: unknown): PermissionId | null {
  const key = ENTITY_COMMANDS.includes(type) ? `${type}:${entity}` : type
  return corePermissionOf(key) ?? pluginPermission(key)?.permission ?? null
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
