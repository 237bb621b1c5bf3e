import { isPlainObject } from '../core/validate.ts'
import { APPROVABLE, BASE_PERMISSIONS, ROLE_BASES, type RoleBase } from '../schemas/permissions.ts'
import { DASHBOARD_BASES, runsShop } from '../schemas/role-rights.ts'
import type { CommandSpec } from '../state/command-table.ts'
import type { CommandDeclaration, PluginBundle, PluginEngine, PluginManifest } from './bundle.ts'
import { stop } from './manifest.ts'

const DECLARATION_KEYS = ['roles', 'offline', 'permission']

function permissionError(detail: string): Error {
  return Object.assign(new Error(detail), { code: 'PERMISSION_UNKNOWN' })
}

/** Whom the row of a command lets send it; null for everyone. */
function sendersOf(spec: CommandSpec): readonly RoleBase[] | null {
  if (spec.only === 'everyone') return null
  const below = (['cashier', 'waiter', 'stock'] as const).filter((base) => spec[base] && spec[base] !== 'reviewed')
  return spec.only && spec.only !== 'managers' ? ['owner'] : [...DASHBOARD_BASES, ...below]
}

/** The manifest tells what the command's row decides: it can neither widen a base nor contradict the row. */
function assertDeclaration(type: string, declaration: CommandDeclaration, spec: CommandSpec, where: string): void {
  const at = `${where}: command ${type}`
  const unknown = Object.keys(declaration).find((key) => !DECLARATION_KEYS.includes(key))
  if (unknown !== undefined) stop(`${at} has an unknown key ${unknown}`)
  const { roles, permission } = declaration
  const senders = sendersOf(spec)
  const { needs } = spec
  if (permission !== undefined) {
    if (!APPROVABLE.includes(permission)) throw permissionError(`${at} declares an unknown permission ${permission}`)
    if (needs !== permission) throw permissionError(`${at} declares ${permission}, its handler ${needs}`)
  }
  const unable = needs ? roles.filter((base) => !BASE_PERMISSIONS[base].includes(needs)) : []
  if (unable.length) throw permissionError(`${at}: the ${unable.join(', ')} base cannot hold ${needs}`)
  // Whoever runs the shop needs no permission: every other base may send only what one covers.
  const below = roles.filter((base) => !runsShop(base))
  if (below.length && senders && !needs) {
    throw permissionError(`${at} is open to ${below.join(', ')} without a permission`)
  }
  if (senders && ROLE_BASES.some((base) => roles.includes(base) !== senders.includes(base))) {
    stop(`${at} is open to ${roles.join(', ')}, its handler to ${senders.join(', ')}`)
  }
}

function isDeclaration(value: unknown): value is CommandDeclaration {
  if (!isPlainObject(value) || !Array.isArray(value.roles) || typeof value.offline !== 'boolean') return false
  return value.roles.length > 0 && value.roles.every((base) => ROLE_BASES.includes(base))
}

/** A plugin registers exactly the commands that it declares, and all of them in namespaces of its own. */
export function assertCommands({ id, legacyCommands, commands = {} }: PluginManifest, engine: PluginEngine): void {
  const where = `Plugin ${id}`
  const prefixes = [`${id}.`, ...(legacyCommands ?? []).map((namespace) => namespace.slice(0, -1))]
  for (const [type, spec] of Object.entries(engine.commands ?? {})) {
    const at = `${where}: command ${type}`
    const inside = prefixes.some((prefix) => type.startsWith(prefix))
    if (typeof spec?.run !== 'function' || !inside) stop(`${at} is outside its namespace`)
    if (!type.endsWith('.*') && !Object.hasOwn(commands, type)) stop(`${at} is not declared in its manifest`)
  }
  for (const [type, declaration] of Object.entries(commands)) {
    const spec = engine.commands?.[type]
    if (!spec) stop(`${where}: declared command ${type} has no handler`)
    if (!isDeclaration(declaration)) stop(`${where}: command ${type} needs roles and offline`)
    assertDeclaration(type, declaration, spec, where)
  }
}

/**
 * A manifest needn't repeat the engine part. A command that it leaves out is declared as its row says, and works without
 * a connection; each hook is declared too.
 */
export function withDeclarations(bundle: PluginBundle): PluginBundle {
  const { manifest, engine } = bundle
  const rows = Object.entries(engine?.commands ?? {}).filter(([type]) => !type.endsWith('.*'))
  const declared = rows.map(([type, spec]) => [type, { roles: sendersOf(spec) ?? ROLE_BASES, offline: true }])
  const commands = { ...Object.fromEntries(declared), ...manifest.commands }
  const hooks = [...new Set([...(manifest.hooks ?? []), ...Object.keys(engine?.hooks ?? {})])]
  return { ...bundle, manifest: { ...manifest, commands, hooks } }
}
