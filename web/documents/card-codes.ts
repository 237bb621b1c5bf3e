/**
 * Codes of the cards that this till has created, by card reference. Whoever reads a code can spend the card: it is
 * stored only in print jobs that wait for their printer, and is gone when the page is closed.
 */
export const cardCodes = new Map<string, string>()
