import { texts as l10n_id } from './l10n_id/texts.ts'
import { texts as production } from './production/texts.ts'
import { texts as psp } from './psp/texts.ts'
import { texts as restaurant } from './restaurant/texts.ts'
import { texts as team } from './team/texts.ts'
import { texts as trade } from './trade/texts.ts'

/** The plugins delivered with the program, by their id, with what each says. It stands apart from their rules, so that every page can show a text without them. */
export const PLUGIN_TEXTS = { team, production, restaurant, psp, l10n_id, trade }

export type PluginId = keyof typeof PLUGIN_TEXTS
