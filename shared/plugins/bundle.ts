import type { Text, TextRow } from '../core/texts.ts'
import type { PluginInput } from '../schemas/hooks.ts'
import type { PermissionId, RoleBase } from '../schemas/permissions.ts'
import type { CommandTable } from '../state/command-table.ts'
import type { State } from '../state/model.ts'

/** The types of a plugin: a manifest of plain data, rules that run on every till and server, and texts. */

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

/** The value type for each kind of setting. */
interface SettingKinds {
  bool: boolean
  int: number
  str: string
  enum: string
}
export type SettingValues<Specs extends SettingSpecs> = { [Key in keyof Specs]: SettingKinds[Specs[Key]['kind']] }

export interface CommandDeclaration {
  roles: readonly RoleBase[]
  /** Tills may record the command without a connection. */
  offline: boolean
  permission?: PermissionId
}

export type RouteScope = 'owner' | 'device' | 'public'

export interface RouteRate {
  limit: number
  windowMs: number
}

/** The plugin's part on the shop server. Routes are keyed "METHOD /path". */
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
  /** The hooks of plugins with a lower order run first. */
  order?: number
  /** Plugins that must be on first, with their version ranges. */
  requires?: Readonly<Record<string, string>>
  settings?: SettingSpecs
  /** Command namespaces outside the plugin's own that it took over. */
  legacyCommands?: readonly string[]
  /**
   * Roles and offline use of commands. Commands that are missing here are declared from their rows in the engine part.
   */
  commands?: Readonly<Record<string, CommandDeclaration>>
  server?: ServerDeclaration

  // Information for shop servers: this program doesn't use the members below.
  scope?: 'store' | 'shop'
  /** The members of the state that hold the plugin's data. */
  data?: readonly string[]
  hooks?: readonly string[]
  /** Places in the user interface that the plugin extends. */
  ui?: readonly string[]
  native?: readonly string[]
  /** Limit for the plugin's share of the state that a till downloads. */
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
 * Turns rows of three languages into one dictionary per language. The rows also name the plugin's page and commands for
 * the client: those are left out.
 */
export function pluginLocales(texts: Readonly<Record<string, TextRow>>): PluginLocales {
  const ownTexts = Object.entries(texts).filter(([key]) => key.startsWith('plugin.'))
  const dictionary = (language: PluginLanguage): PluginDictionary =>
    Object.fromEntries(ownTexts.map(([key, row]) => [key, row[language]]))
  return { id: dictionary('id'), en: dictionary('en'), fr: dictionary('fr') }
}
