import { APPROVABLE, BASE_PERMISSIONS, type PermissionId, ROLE_BASES, type RoleBase } from '../access/permissions.ts'
import { isPlainObject } from '../core/validate.ts'
import type { CommandSpec } from '../state/command-table.ts'
import type { CommandDeclaration, PluginEngine, PluginManifest } from './bundle.ts'
import { stop } from './manifest.ts'

const DECLARATION_KEYS = ['roles', 'offline', 'permission']
/** The bases that need no permission: every other base may send only what a permission covers. */
const OFFICE: readonly RoleBase[] = ['owner', 'manager']

export function permissionError(detail: string): Error {
  return Object.assign(new Error(detail), { code: 'PERMISSION_UNKNOWN' })
}

/** The permission that a plugin gives its command, or null; it can neither widen a base nor contradict the core. */
export function commandPermission(
  type: string,
  declaration: CommandDeclaration,
  spec: CommandSpec | undefined,
  where: string,
): PermissionId | null {
  const at = `${where}: command ${type}`
  const unknown = Object.keys(declaration).find((key) => !DECLARATION_KEYS.includes(key))
  if (unknown !== undefined) stop(`${at} has an unknown key ${unknown}`)
  const { roles, permission } = declaration
  const core = spec?.needs
  if (permission === undefined) {
    const below = roles.filter((base) => !OFFICE.includes(base))
    if (below.length && !core && spec?.only !== 'everyone') {
      throw permissionError(`${at} is open to ${below.join(', ')} without a permission`)
    }
    return null
  }
  if (!APPROVABLE.includes(permission)) throw permissionError(`${at} declares an unknown permission ${permission}`)
  if (core && core !== permission) throw permissionError(`${at} declares ${permission}, its handler ${core}`)
  const unable = roles.filter((base) => !BASE_PERMISSIONS[base].includes(permission))
  if (unable.length) throw permissionError(`${at}: the ${unable.join(', ')} base cannot hold ${permission}`)
  return permission
}

function isDeclaration(value: unknown): value is CommandDeclaration {
  if (!isPlainObject(value) || !Array.isArray(value.roles) || typeof value.offline !== 'boolean') return false
  return value.roles.length > 0 && value.roles.every((base) => ROLE_BASES.includes(base))
}

/** A plugin registers exactly the commands that it declares, and all of them in namespaces of its own. */
export function assertCommands({ id, legacyCommands, commands = {} }: PluginManifest, engine: PluginEngine): void {
  const where = `Plugin ${id}`
  const prefixes = [`${id}.`, ...(legacyCommands ?? []).map((namespace) => namespace.slice(0, -1))]
  const registered = new Set<string>()
  for (const [type, spec] of Object.entries(engine.commands ?? {})) {
    const at = `${where}: command ${type}`
    const inside = prefixes.some((prefix) => type.startsWith(prefix))
    if (typeof spec?.run !== 'function' || !inside) stop(`${at} is outside its namespace`)
    if (!type.endsWith('.*') && !Object.hasOwn(commands, type)) stop(`${at} is not declared in its manifest`)
    registered.add(type)
  }
  for (const [type, declaration] of Object.entries(commands)) {
    if (!registered.has(type)) stop(`${where}: declared command ${type} has no handler`)
    if (!isDeclaration(declaration)) stop(`${where}: command ${type} needs roles and offline`)
    commandPermission(type, declaration, engine.commands?.[type], where)
  }
}
