import { isPlainObject } from '../core/validate.ts'
import { PLUGIN_ID } from '../schemas/hooks.ts'
import type { PluginManifest } from './bundle.ts'

/** The version of the engine and of its hook points that every manifest declares its range against. */
export const ENGINE_API = '1.0.0'

export const SETTING_KINDS: readonly unknown[] = ['bool', 'int', 'str', 'enum']
export const SETTING_SCOPES: readonly unknown[] = ['store', 'shop']

const SEMVER = /^\d+\.\d+\.\d+$/
const MANIFEST_KEYS = [
  'id',
  'version',
  'engineApi',
  'dataVersion',
  'enabledByDefault',
  'scope',
  'order',
  'requires',
  'settings',
  'data',
  'legacyCommands',
  'commands',
  'hooks',
  'ui',
  'native',
  'bootstrapBudgetBytes',
  'collections',
  'ext',
  'server',
]

/** A faulty plugin stops the program while it loads: none is ever half there. */
export function stop(detail: string): never {
  throw new Error(detail)
}

/** Whether a version is inside a caret range, the only form of range there is. */
export function satisfies(version: unknown, range: unknown): boolean {
  if (typeof version !== 'string' || !SEMVER.test(version)) return false
  if (typeof range !== 'string' || !range.startsWith('^') || !SEMVER.test(range.slice(1))) return false
  const [major = 0, minor = 0, patch = 0] = version.split('.').map(Number)
  const [leastMajor = 0, leastMinor = 0, leastPatch = 0] = range.slice(1).split('.').map(Number)
  if (major !== leastMajor || (major === 0 && minor !== leastMinor)) return false
  return minor > leastMinor || (minor === leastMinor && patch >= leastPatch)
}

function isSetting(spec: unknown): boolean {
  if (!isPlainObject(spec) || !SETTING_KINDS.includes(spec.kind)) return false
  if (spec.kind === 'enum' && !(Array.isArray(spec.values) && spec.values.includes(spec.default))) return false
  return spec.scope === undefined || SETTING_SCOPES.includes(spec.scope)
}

/** The id comes first, since every other fault is told by it. */
export function assertManifestId(manifest: PluginManifest, taken: (id: string) => boolean): string {
  const id: unknown = isPlainObject(manifest) ? manifest.id : undefined
  if (typeof id !== 'string' || !PLUGIN_ID.test(id)) return stop(`Invalid plugin manifest: ${id}`)
  if (taken(id)) stop(`Plugin loaded twice: ${id}`)
  return id
}

export function assertManifest(manifest: PluginManifest, where: string, engineApi: string): void {
  const unknown = Object.keys(manifest).find((key) => !MANIFEST_KEYS.includes(key))
  if (unknown !== undefined) stop(`${where}: unknown manifest key ${unknown}`)
  if (typeof manifest.version !== 'string' || !SEMVER.test(manifest.version)) stop(`${where}: version must be x.y.z`)
  if (!satisfies(engineApi, manifest.engineApi)) {
    stop(`${where}: needs engine API ${manifest.engineApi}, this engine is ${engineApi}`)
  }
  if (!Number.isInteger(manifest.dataVersion) || manifest.dataVersion < 1) {
    stop(`${where}: dataVersion must be a positive integer`)
  }
  if (manifest.scope !== undefined && !SETTING_SCOPES.includes(manifest.scope)) {
    stop(`${where}: scope must be store or shop`)
  }
  const setting = Object.entries(manifest.settings ?? {}).find(([, spec]) => !isSetting(spec))
  if (setting) stop(`${where}: invalid setting ${setting[0]}`)
  const legacy = manifest.legacyCommands?.find((name) => typeof name !== 'string' || !name.endsWith('.*'))
  if (legacy !== undefined) stop(`${where}: legacy command ${legacy} must be a namespace`)
}
