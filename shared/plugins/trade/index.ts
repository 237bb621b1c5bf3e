import { localesOf, type PluginBundle } from '../bundle.ts'
import { engine } from './engine.ts'
import { manifest } from './manifest.ts'
import { texts } from './texts.ts'

export const trade = { manifest, engine, locales: localesOf(texts) } satisfies PluginBundle
