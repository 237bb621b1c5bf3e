import type { Text, TextRow } from '../core/texts.ts'
import type { PluginInput } from '../schemas/hooks.ts'
import type { PermissionId, RoleBase } from '../schemas/permissions.ts'
import type { CommandTable } from '../state/command-table.ts'
import type { State } from '../state/model.ts'

/** What a plugin is made of: a manifest of plain data, rules that run on every till and server, and its texts. */

interface SettingScope {
  /** `shop`: one value for every store. */
  scope?: 'store' | 'shop'
  /** Never carried to another shop. */
  secret?: boolean
}

export type SettingSpec = SettingScope &
  (
    | { kind: 'bool'; default: boolean }
    | { kind: 'int'; default: number; min?: number; max?: number }
    | { kind: 'str'; default: string; max?: number }
    | { kind: 'enum'; default: string; values: readonly string[] }
  )

export type SettingSpecs = Readonly<Record<string, SettingSpec>>

/** What a setting of each kind holds. */
interface SettingKinds {
  bool: boolean
  int: number
  str: string
  enum: string
}
export type SettingValues<Specs extends SettingSpecs> = { [Key in keyof Specs]: SettingKinds[Specs[Key]['kind']] }

export interface CommandDeclaration {
  roles: readonly RoleBase[]
  /** Whether a till may record the command without a connection. */
  offline: boolean
  permission?: PermissionId
}

export type RouteScope = 'owner' | 'device' | 'public'

export interface RouteRate {
  limit: number
  windowMs: number
}

/** What the plugin's part on the shop server serves; routes are keyed "METHOD /path". */
interface ServerDeclaration {
  routes?: Readonly<Record<string, { scopes: readonly RouteScope[]; rate?: RouteRate }>>
  afterCommit?: boolean
  worker?: { everyMs?: number; maxAttempts?: number; idempotent?: boolean }
  validate?: boolean
}

export interface PluginManifest {
  id: string
  version: string
  /** The engine that the plugin is written for: `^1.0.0`. */
  engineApi: string
  /** Raised when the plugin's data changes its form, together with a `migrate` in its engine. */
  dataVersion: number
  /** On in a shop whose owner has not decided yet. */
  enabledByDefault?: boolean
  /** Where its hooks run among those of the others; the lowest first. */
  order?: number
  /** The plugins that must be on first, with the versions that do. */
  requires?: Readonly<Record<string, string>>
  settings?: SettingSpecs
  /** Command namespaces outside the plugin's own that it took over. */
  legacyCommands?: readonly string[]
  /** Who sends a command, and whether without a connection, where its row in the engine part doesn't tell. */
  commands?: Readonly<Record<string, CommandDeclaration>>
  server?: ServerDeclaration

  // The shop server may read what follows; nothing here does.
  scope?: 'store' | 'shop'
  /** The members of the state that hold the plugin's data. */
  data?: readonly string[]
  hooks?: readonly string[]
  /** Where the plugin shows itself. */
  ui?: readonly string[]
  native?: readonly string[]
  /** What its data may add to the state that a till downloads. */
  bootstrapBudgetBytes?: number
}

export interface PluginEngine extends Pick<PluginInput, 'hooks' | 'ext' | 'itemKinds' | 'paymentProviders'> {
  commands?: CommandTable
  /** Brings data of an older version up to date, in the working state, when the plugin is turned on. */
  migrate?: (state: State, fromVersion: number) => unknown
}

export const PLUGIN_LANGUAGES = ['id', 'en', 'fr'] as const
export type PluginLanguage = (typeof PLUGIN_LANGUAGES)[number]
export type PluginDictionary = Readonly<Record<string, Text>>
export type PluginLocales = Readonly<Record<PluginLanguage, PluginDictionary>>

export interface PluginBundle {
  manifest: PluginManifest
  engine?: PluginEngine
  locales?: Partial<PluginLocales>
}

export interface LoadedPlugin {
  readonly id: string
  readonly manifest: PluginManifest
  readonly engine: PluginEngine
  readonly locales: PluginLocales
  readonly registration: PluginInput
}

/**
 * One dictionary a language, from rows that hold the three side by side. What the client calls the plugin's page and its
 * commands stands among them, and is no text of the plugin's own.
 */
export function localesOf(texts: Readonly<Record<string, TextRow>>): PluginLocales {
  const own = Object.entries(texts).filter(([key]) => key.startsWith('plugin.'))
  const dictionary = (language: PluginLanguage): PluginDictionary =>
    Object.fromEntries(own.map(([key, row]) => [key, row[language]]))
  return { id: dictionary('id'), en: dictionary('en'), fr: dictionary('fr') }
}
