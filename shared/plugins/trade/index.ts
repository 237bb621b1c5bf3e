import { localesOf, type PluginBundle } from '../bundle.ts'
import { manifest } from './manifest.ts'
import { texts } from './texts.ts'

export const trade = { manifest, locales: localesOf(texts) } satisfies PluginBundle
