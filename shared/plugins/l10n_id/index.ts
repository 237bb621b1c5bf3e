/*
 * Joins the manifest, hooks and locale texts of the plugin into one bundle.
 */
import { type PluginBundle, pluginLocales } from '../bundle.ts'
import { manifest } from './manifest.ts'
import { hooks } from './rules.ts'
import { texts } from './texts.ts'

export const l10n_id = { manifest, engine: { hooks }, locales: pluginLocales(texts) } satisfies PluginBundle
