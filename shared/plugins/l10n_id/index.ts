import { localesOf, type PluginBundle } from '../bundle.ts'
import { manifest } from './manifest.ts'
import { texts } from './texts.ts'

export const l10n_id = { manifest, locales: localesOf(texts) } satisfies PluginBundle
