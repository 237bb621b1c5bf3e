/*
 * Turns plugin bundles into frozen records and holds the current list in one module variable. Each
 * bundle passes the checks of its id, manifest, commands, dictionaries and server part in turn,
 * and the first failure throws, so callers get a complete list or none. Loading alone changes no
 * state: only `usePlugins` hands the registrations to `installPlugins` and then swaps the variable
 * that the lookup functions read.
 */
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
import { assertManifest, assertManifestId, ENGINE_API, refusePlugin, satisfies } from './manifest.ts'
import { assertCommands, completeManifest } from './plugin-commands.ts'
import { serverManifest } from './server-manifest.ts'

/**
 * Checks the plugins once, at startup, and keeps the list of them. This file imports no plugin, so that plugins can use
 * it to read their own settings.
 */

function assertLocales(locales: PluginLocales, id: string): void {
  // Sorting makes the order of keys irrelevant: equal key sets give equal strings, and the set
  // below then has one entry. Three empty dictionaries pass too.
  const keys = PLUGIN_LANGUAGES.map((language) => Object.keys(locales[language]).sort().join('\n'))
  if (new Set(keys).size > 1) {
    refusePlugin(`Plugin ${id}: its dictionaries do not have the same keys in ${PLUGIN_LANGUAGES.join(', ')}`)
  }
  // `locales.id` is the dictionary of the language `id`, not of the plugin's id. Checking one
  // language is enough, because all have the same keys by now.
  const foreignKey = Object.keys(locales.id).find((key) => !key.startsWith(`plugin.${id}.`))
  if (foreignKey !== undefined) refusePlugin(`Plugin ${id}: string ${foreignKey} must start with plugin.${id}.`)
}

function createRegistration(manifest: PluginManifest, engine: PluginEngine): PluginInput {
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

function loadPlugin(bundle: PluginBundle, isTaken: (id: string) => boolean, engineApi: string): LoadedPlugin {
  const { manifest, engine = {} } = bundle
  // Must come first: the labels of all later errors contain this id.
  const id = assertManifestId(manifest, isTaken)
  assertManifest(manifest, `Plugin ${id}`, engineApi)
  assertCommands(manifest, engine)
  // A language that the bundle leaves out becomes an empty dictionary. A bundle without locales
  // therefore passes, while one with texts in only `id` and `en` fails because of `fr`.
  const locales: PluginLocales = { id: {}, en: {}, fr: {}, ...bundle.locales }
  assertLocales(locales, id)
  if (manifest.server !== undefined) serverManifest(manifest.server, `Plugin ${id}`)
  return Object.freeze({
    id,
    manifest,
    engine,
    locales,
    registration: Object.freeze(createRegistration(manifest, engine)),
  })
}

export function loadPlugins(
  bundles: readonly PluginBundle[],
  { engineApi = ENGINE_API }: { engineApi?: string } = {},
): readonly LoadedPlugin[] {
  const plugins = new Map<string, LoadedPlugin>()
  for (const bundle of bundles) {
    // The callback sees the plugins loaded so far, so the second of two bundles with the same id
    // is refused.
    const plugin = loadPlugin(bundle, (id) => plugins.has(id), engineApi)
    plugins.set(plugin.id, plugin)
  }
  // Runs after all bundles are loaded, so a plugin may require one that comes later in the list.
  for (const { id, manifest } of plugins.values()) {
    for (const [requiredId, range] of Object.entries(manifest.requires ?? {})) {
      // An absent plugin gives an undefined version, which never satisfies a range. It gets the
      // same message as one that is too old, such as 1.0.0 for `^1.1.0`.
      if (!satisfies(plugins.get(requiredId)?.manifest.version, range))
        refusePlugin(`Plugin ${id}: requires ${requiredId} ${range}`)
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

/** Replaces all plugins and returns the previous ones. The command table, which is built at startup, stays. */
export function usePlugins(plugins: readonly LoadedPlugin[]): readonly LoadedPlugin[] {
  const previous = loaded
  // Installed before the variable changes: if this throws, `loaded` keeps the previous list.
  installPlugins(plugins.map((plugin) => plugin.registration))
  loaded = plugins
  return previous
}

/** The settings page shows a name, a description and a label for each setting. */
function assertTexts({ id, manifest, locales }: LoadedPlugin): void {
  const settings = Object.keys(manifest.settings ?? {}).map((key) => `setting.${key}`)
  // Reports the first missing key in the order name, description, settings. One language stands
  // for all, since `assertLocales` has compared their keys.
  const missing = ['name', 'description', ...settings].find((key) => !Object.hasOwn(locales.id, `plugin.${id}.${key}`))
  if (missing) refusePlugin(`Plugin ${id}: plugin.${id}.${missing} has no text`)
}

/** Loads the plugins that come with the program, and installs them. */
export function setUpPlugins(bundles: Readonly<Record<string, PluginBundle>>): readonly LoadedPlugin[] {
  // Manifests are completed before they are checked, so `assertCommands` already sees the added
  // declarations.
  const plugins = loadPlugins(Object.values(bundles).map(completeManifest))
  const misnamed = plugins.find(({ id }) => !Object.hasOwn(bundles, id))
  if (misnamed) refusePlugin(`Plugin ${misnamed.id}: the list of plugins has it under another name`)
  plugins.forEach(assertTexts)
  // Comes after every check, so a refusal leaves the installed plugins as they were.
  usePlugins(plugins)
  return plugins
}

/** Texts of all plugins in one language. @public */
export function pluginDictionary(
  language: PluginLanguage,
  plugins: readonly LoadedPlugin[] = loaded,
): PluginDictionary {
  // If two plugins share a key, the later one wins. Without a second argument the list is read at
  // each call, so it follows `usePlugins`.
  return Object.assign({}, ...plugins.map((plugin) => plugin.locales[language]))
}
