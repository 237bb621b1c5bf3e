import { isPlainObject } from '../core/validate.ts'
import { APPROVABLE, BASE_PERMISSIONS, ROLE_BASES, type RoleBase } from '../schemas/permissions.ts'
import { DASHBOARD_BASES, runsShop } from '../schemas/role-rights.ts'
import type { CommandSpec } from '../state/command-table.ts'
import type { CommandDeclaration, PluginBundle, PluginEngine, PluginManifest } from './bundle.ts'
import { refusePlugin } from './manifest.ts'

const DECLARATION_KEYS = ['roles', 'offline', 'permission']

function permissionError(detail: string): Error {
  return Object.assign(new Error(detail), { code: 'PERMISSION_UNKNOWN' })
}

/** Roles that may send a command; null if everybody may. */
function senderRoles(spec: CommandSpec): readonly RoleBase[] | null {
  if (spec.only === 'everyone') return null
  const staffRoles = (['cashier', 'waiter', 'stock'] as const).filter((base) => spec[base] && spec[base] !== 'reviewed')
  return spec.only && spec.only !== 'managers' ? ['owner'] : [...DASHBOARD_BASES, ...staffRoles]
}

/**
 * A manifest only repeats the command's row: it can't contradict it, or open the command to staff whose permissions
 * don't cover it.
 */
function assertDeclaration(
  type: string,
  declaration: CommandDeclaration,
  spec: CommandSpec,
  pluginLabel: string,
): void {
  const label = `${pluginLabel}: command ${type}`
  const unknownKey = Object.keys(declaration).find((key) => !DECLARATION_KEYS.includes(key))
  if (unknownKey !== undefined) refusePlugin(`${label} has an unknown key ${unknownKey}`)
  const { roles, permission } = declaration
  const senders = senderRoles(spec)
  const { needs } = spec
  if (permission !== undefined) {
    if (!APPROVABLE.includes(permission)) throw permissionError(`${label} declares an unknown permission ${permission}`)
    if (needs !== permission) throw permissionError(`${label} declares ${permission}, its handler ${needs}`)
  }
  const unableRoles = needs ? roles.filter((base) => !BASE_PERMISSIONS[base].includes(needs)) : []
  if (unableRoles.length) throw permissionError(`${label}: the ${unableRoles.join(', ')} base cannot hold ${needs}`)
  // Owners and managers need no permission. All other roles may send only commands that a permission covers.
  const staffRoles = roles.filter((base) => !runsShop(base))
  if (staffRoles.length && senders && !needs) {
    throw permissionError(`${label} is open to ${staffRoles.join(', ')} without a permission`)
  }
  if (senders && ROLE_BASES.some((base) => roles.includes(base) !== senders.includes(base))) {
    refusePlugin(`${label} is open to ${roles.join(', ')}, its handler to ${senders.join(', ')}`)
  }
}

function isDeclaration(value: unknown): value is CommandDeclaration {
  if (!isPlainObject(value) || !Array.isArray(value.roles) || typeof value.offline !== 'boolean') return false
  return value.roles.length > 0 && value.roles.every((base) => ROLE_BASES.includes(base))
}

/** A plugin registers exactly the commands that it declares, and all of them in namespaces of its own. */
export function assertCommands({ id, legacyCommands, commands = {} }: PluginManifest, engine: PluginEngine): void {
  const pluginLabel = `Plugin ${id}`
  const prefixes = [`${id}.`, ...(legacyCommands ?? []).map((namespace) => namespace.slice(0, -1))]
  for (const [type, spec] of Object.entries(engine.commands ?? {})) {
    const label = `${pluginLabel}: command ${type}`
    const isInNamespace = prefixes.some((prefix) => type.startsWith(prefix))
    if (typeof spec?.run !== 'function' || !isInNamespace) refusePlugin(`${label} is outside its namespace`)
    if (!type.endsWith('.*') && !Object.hasOwn(commands, type)) refusePlugin(`${label} is not declared in its manifest`)
  }
  for (const [type, declaration] of Object.entries(commands)) {
    const spec = engine.commands?.[type]
    if (!spec) refusePlugin(`${pluginLabel}: declared command ${type} has no handler`)
    if (!isDeclaration(declaration)) refusePlugin(`${pluginLabel}: command ${type} needs roles and offline`)
    assertDeclaration(type, declaration, spec, pluginLabel)
  }
}

/**
 * Adds the commands and hooks of the engine part that a manifest leaves out. Such commands are declared as their rows
 * say, and work offline.
 */
export function completeManifest(bundle: PluginBundle): PluginBundle {
  const { manifest, engine } = bundle
  const rows = Object.entries(engine?.commands ?? {}).filter(([type]) => !type.endsWith('.*'))
  const declarations = rows.map(([type, spec]) => [type, { roles: senderRoles(spec) ?? ROLE_BASES, offline: true }])
  const commands = { ...Object.fromEntries(declarations), ...manifest.commands }
  const hooks = [...new Set([...(manifest.hooks ?? []), ...Object.keys(engine?.hooks ?? {})])]
  return { ...bundle, manifest: { ...manifest, commands, hooks } }
}
