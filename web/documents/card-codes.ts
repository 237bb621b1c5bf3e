/**
 * The codes of the cards that this till has drawn, by their reference. A code is money to whoever reads it: it is stored
 * nowhere but in a paper that waits for its printer, and is gone with the page.
 */
export const cardCodes = new Map<string, string>()
