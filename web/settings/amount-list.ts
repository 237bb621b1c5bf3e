/**
 * Digits continue an amount as its thousands if there are three of them after a point or a no-break space. After a
 * comma or a plain space, which also separate amounts, they must begin with 0.
 */
const AMOUNT = /\d{1,3}(?:(?:[.\u00a0\u202f]\d{3}|[, ]0\d{2})(?!\d))+|[^\s,;]+/g

/** Reads lists such as "5.000, 10.000", "5,000 10,000" or "100000;50000". Anything else becomes NaN. */
export const parseAmounts = (text: string): number[] =>
  (text.match(AMOUNT) ?? []).map((amount) =>
    Number(/^[\d.,\s]+$/.test(amount) ? amount.replace(/\D/g, '') : Number.NaN),
  )

export const isPositiveAmount = (amount: number): boolean => Number.isInteger(amount) && amount > 0
