/** What each plugin says, by its id. It stands apart from their rules, so that every page can show a text without them. */
export { texts as l10n_id } from './l10n_id/texts.ts'
export { texts as production } from './production/texts.ts'
export { texts as psp } from './psp/texts.ts'
export { texts as restaurant } from './restaurant/texts.ts'
export { texts as team } from './team/texts.ts'
export { texts as trade } from './trade/texts.ts'
