/*
 * Joins the plugin's manifest, report hook and texts into one bundle.
 */
import { type PluginBundle, pluginLocales } from '../bundle.ts'
import { engine } from './engine.ts'
import { manifest } from './manifest.ts'
import { texts } from './texts.ts'

export const trade = { manifest, engine, locales: pluginLocales(texts) } satisfies PluginBundle
