/*
 * Checks the declarative part of a plugin and compares versions with ranges. The loader calls
 * `assertManifestId` first and uses the id for the label that `assertManifest` puts before its
 * messages. Values are tested at runtime despite their declared types, and the first one that
 * breaks a rule throws through `refusePlugin`.
 */
import { isPlainObject } from '../core/validate.ts'
import { PLUGIN_ID } from '../schemas/hooks.ts'
import type { PluginManifest } from './bundle.ts'

/** The version of the engine and its hooks. Manifests declare a range for it. */
export const ENGINE_API = '1.0.0'

/**
 * Typed as unknown so that `includes` accepts values that haven't been checked yet.
 */
export const SETTING_KINDS: readonly unknown[] = ['bool', 'int', 'str', 'enum']
export const SETTING_SCOPES: readonly unknown[] = ['store', 'shop']

const SEMVER = /^\d+\.\d+\.\d+$/
/**
 * A key that isn't listed here makes the loader refuse the plugin, so a new manifest field has to
 * be added here as well.
 */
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

/** Throws at startup, so that no faulty plugin is ever loaded in part. */
export function refusePlugin(detail: string): never {
  throw new Error(detail)
}

/** Supports caret ranges only, such as `^1.2.3`. */
export function satisfies(version: unknown, range: unknown): boolean {
  if (typeof version !== 'string' || !SEMVER.test(version)) return false
  if (typeof range !== 'string' || !range.startsWith('^') || !SEMVER.test(range.slice(1))) return false
  // Compared as numbers, so that 1.2.10 is above 1.2.3.
  const [major = 0, minor = 0, patch = 0] = version.split('.').map(Number)
  const [minMajor = 0, minMinor = 0, minPatch = 0] = range.slice(1).split('.').map(Number)
  // With major 0 the minor must be equal too: `^0.2.3` takes 0.2.9 but not 0.3.0.
  if (major !== minMajor || (major === 0 && minor !== minMinor)) return false
  // A higher minor makes the patch irrelevant: 1.9.0 satisfies `^1.2.3`, while 1.2.2 has the same
  // minor and fails on its patch.
  return minor > minMinor || (minor === minMinor && patch >= minPatch)
}

function isValidSetting(spec: unknown): boolean {
  if (!isPlainObject(spec) || !SETTING_KINDS.includes(spec.kind)) return false
  // An enum's default must be one of its values: `xl` with the values `['s']` is invalid.
  if (spec.kind === 'enum' && !(Array.isArray(spec.values) && spec.values.includes(spec.default))) return false
  return spec.scope === undefined || SETTING_SCOPES.includes(spec.scope)
}

/** Checked first, since all other error messages name the plugin by its id. */
export function assertManifestId(manifest: PluginManifest, isTaken: (id: string) => boolean): string {
  // A manifest that isn't a plain object ends up in the same error as one with a bad id.
  const id: unknown = isPlainObject(manifest) ? manifest.id : undefined
  if (typeof id !== 'string' || !PLUGIN_ID.test(id)) return refusePlugin(`Invalid plugin manifest: ${id}`)
  if (isTaken(id)) refusePlugin(`Plugin loaded twice: ${id}`)
  return id
}

export function assertManifest(manifest: PluginManifest, label: string, engineApi: string): void {
  const unknownKey = Object.keys(manifest).find((key) => !MANIFEST_KEYS.includes(key))
  if (unknownKey !== undefined) refusePlugin(`${label}: unknown manifest key ${unknownKey}`)
  if (typeof manifest.version !== 'string' || !SEMVER.test(manifest.version))
    refusePlugin(`${label}: version must be x.y.z`)
  // The engine's version is the version here and the manifest gives the range. A plain `1.0.0` is
  // therefore refused, even by engine 1.0.0.
  if (!satisfies(engineApi, manifest.engineApi)) {
    refusePlugin(`${label}: needs engine API ${manifest.engineApi}, this engine is ${engineApi}`)
  }
  if (!Number.isInteger(manifest.dataVersion) || manifest.dataVersion < 1) {
    refusePlugin(`${label}: dataVersion must be a positive integer`)
  }
  if (manifest.scope !== undefined && !SETTING_SCOPES.includes(manifest.scope)) {
    refusePlugin(`${label}: scope must be store or shop`)
  }
  const invalidSetting = Object.entries(manifest.settings ?? {}).find(([, spec]) => !isValidSetting(spec))
  if (invalidSetting) refusePlugin(`${label}: invalid setting ${invalidSetting[0]}`)
  // `assertCommands` cuts off the final star to get a prefix, so `cut.*` allows commands that
  // start with `cut.`.
  const invalidNamespace = manifest.legacyCommands?.find((name) => typeof name !== 'string' || !name.endsWith('.*'))
  if (invalidNamespace !== undefined) refusePlugin(`${label}: legacy command ${invalidNamespace} must be a namespace`)
}
