/** A text as it is shown: one form, or a form for each plural category that its language tells apart. */
export type Text = string | { one?: string; other: string }

/** One text with its three languages side by side, so that none can be forgotten. */
export interface TextRow {
  en: Text
  id: Text
  fr: Text
}

/** A name, or figures without a word between them: the same in every language. */
export const alike = (text: string) => ({ en: text, id: text, fr: text })

/** The texts of one subject. Write `… satisfies TextRows`, so that the keys keep their own type. */
export type TextRows = Record<string, TextRow>

/** Every key in a list of such files. Merging the files' types instead would make each check of a key slow. */
export type KeysIn<Files> = { [Name in keyof Files]: Extract<keyof Files[Name], string> }[keyof Files]
