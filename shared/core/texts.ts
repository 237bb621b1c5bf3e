/** A text, or its forms for the plural categories of its language. */
export type Text = string | { one?: string; other: string }

/** The three languages stand side by side, so that none is forgotten. */
export interface TextRow {
  en: Text
  id: Text
  fr: Text
}

/** For names and figures, which are the same in every language. */
export const untranslated = (text: string) => ({ en: text, id: text, fr: text })

/** Texts of one subject. Declare them with `satisfies TextRows`, so that their keys keep their own type. */
export type TextRows = Record<string, TextRow>

/** All text keys of several files. Merging the files' types instead would make each check of a key slow. */
export type KeysIn<Files> = { [Name in keyof Files]: Extract<keyof Files[Name], string> }[keyof Files]
