import { installPlugins, type PluginInput } from '../schemas/hooks.ts'
import {
  type LoadedPlugin,
  PLUGIN_LANGUAGES,
  type PluginBundle,
  type PluginDictionary,
  type PluginEngine,
  type PluginLanguage,
  type PluginLocales,
  type PluginManifest,
} from './bundle.ts'
import { assertManifest, assertManifestId, ENGINE_API, satisfies, stop } from './manifest.ts'
import { assertCommands, withDeclarations } from './plugin-commands.ts'
import { serverManifest } from './server-manifest.ts'

/**
 * Checks the plugins once, while the program loads, and holds the list of those it runs with. It knows none of them by
 * name, so that a plugin's own rules may read their settings through it.
 */

function assertLocales(locales: PluginLocales, id: string): void {
  const keys = PLUGIN_LANGUAGES.map((language) => Object.keys(locales[language]).sort().join('\n'))
  if (new Set(keys).size > 1) {
    stop(`Plugin ${id}: its dictionaries do not have the same keys in ${PLUGIN_LANGUAGES.join(', ')}`)
  }
  const foreign = Object.keys(locales.id).find((key) => !key.startsWith(`plugin.${id}.`))
  if (foreign !== undefined) stop(`Plugin ${id}: string ${foreign} must start with plugin.${id}.`)
}

function registrationOf(manifest: PluginManifest, engine: PluginEngine): PluginInput {
  const { ext, itemKinds, paymentProviders } = engine
  return {
    id: manifest.id,
    order: manifest.order ?? 0,
    hooks: engine.hooks ?? {},
    enabledByDefault: manifest.enabledByDefault === true,
    ...(ext && { ext }),
    ...(itemKinds && { itemKinds }),
    ...(paymentProviders && { paymentProviders }),
  }
}

function loadPlugin(bundle: PluginBundle, taken: (id: string) => boolean, engineApi: string): LoadedPlugin {
  const { manifest, engine = {} } = bundle
  const id = assertManifestId(manifest, taken)
  assertManifest(manifest, `Plugin ${id}`, engineApi)
  assertCommands(manifest, engine)
  const locales: PluginLocales = { id: {}, en: {}, fr: {}, ...bundle.locales }
  assertLocales(locales, id)
  if (manifest.server !== undefined) serverManifest(manifest.server, `Plugin ${id}`)
  return Object.freeze({
    id,
    manifest,
    engine,
    locales,
    registration: Object.freeze(registrationOf(manifest, engine)),
  })
}

export function loadPlugins(
  bundles: readonly PluginBundle[],
  { engineApi = ENGINE_API }: { engineApi?: string } = {},
): readonly LoadedPlugin[] {
  const plugins = new Map<string, LoadedPlugin>()
  for (const bundle of bundles) {
    const plugin = loadPlugin(bundle, (id) => plugins.has(id), engineApi)
    plugins.set(plugin.id, plugin)
  }
  for (const { id, manifest } of plugins.values()) {
    for (const [other, range] of Object.entries(manifest.requires ?? {})) {
      if (!satisfies(plugins.get(other)?.manifest.version, range)) stop(`Plugin ${id}: requires ${other} ${range}`)
    }
  }
  return Object.freeze([...plugins.values()])
}

let loaded: readonly LoadedPlugin[] = Object.freeze([])

export function loadedPlugins(): readonly LoadedPlugin[] {
  return loaded
}

export function findLoadedPlugin(id: string): LoadedPlugin | null {
  return loaded.find((plugin) => plugin.id === id) ?? null
}

/** Replaces the plugins as a whole and returns the previous ones. The command table, built at load, stays. */
export function usePlugins(list: readonly LoadedPlugin[]): readonly LoadedPlugin[] {
  const previous = loaded
  installPlugins(list.map((plugin) => plugin.registration))
  loaded = list
  return previous
}

/** What the settings say of a plugin: its name, what it does, and a label for each setting. */
function assertDescribed({ id, manifest, locales }: LoadedPlugin): void {
  const settings = Object.keys(manifest.settings ?? {}).map((key) => `setting.${key}`)
  const missing = ['name', 'description', ...settings].find((key) => !Object.hasOwn(locales.id, `plugin.${id}.${key}`))
  if (missing) stop(`Plugin ${id}: plugin.${id}.${missing} has no text`)
}

/** Loads the plugins that the program is delivered with, and runs with them. */
export function deliverPlugins(bundles: Readonly<Record<string, PluginBundle>>): readonly LoadedPlugin[] {
  const plugins = loadPlugins(Object.values(bundles).map(withDeclarations))
  const renamed = plugins.find(({ id }) => !Object.hasOwn(bundles, id))
  if (renamed) stop(`Plugin ${renamed.id}: the list of plugins has it under another name`)
  plugins.forEach(assertDescribed)
  usePlugins(plugins)
  return plugins
}

/**
 * Every plugin's texts in one language.
 * @public
 */
export function pluginDictionary(language: PluginLanguage, list: readonly LoadedPlugin[] = loaded): PluginDictionary {
  return Object.assign({}, ...list.map((plugin) => plugin.locales[language]))
}
