/** The languages of the interface and of receipts. */
export const UI_LANGUAGES = ['id', 'en', 'fr'] as const
export type UiLanguage = (typeof UI_LANGUAGES)[number]
