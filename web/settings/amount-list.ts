/** Three digits after a point or a space that isn't the list's own, or "000" after any sign, go on with the amount before. */
const AMOUNT = /\d{1,3}(?:(?:[.\u00a0\u202f]\d{3}|[, ]0\d{2})(?!\d))+|[^\s,;]+/g

/** Amounts as people list them: "5.000, 10.000", "5,000 10,000" or "100000;50000". What is no number reads as NaN. */
export const amountsIn = (text: string): number[] =>
  (text.match(AMOUNT) ?? []).map((amount) =>
    Number(/^[\d.,\s]+$/.test(amount) ? amount.replace(/\D/g, '') : Number.NaN),
  )

export const isAmount = (amount: number): boolean => Number.isInteger(amount) && amount > 0
