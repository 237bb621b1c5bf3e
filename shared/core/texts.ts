/** A text as it is shown: one form, or a form for each plural category that its language tells apart. */
export type Text = string | { one?: string; other: string }

/** One text with its three languages side by side, so that none can be forgotten. */
export interface TextRow {
  en: Text
  id: Text
  fr: Text
}

/** The texts of one subject. Write `… satisfies TextRows`, so that the keys keep their own type. */
export type TextRows = Record<string, TextRow>
