/**
 * The codes of the cards that this till has drawn, by their reference. A code is money to whoever reads it: it is never
 * stored nor sent, and is gone with the page.
 */
export const cardCodes = new Map<string, string>()

/** Whether a text hands over a card. */
export const showsCardCode = (text: string): boolean => [...cardCodes.values()].some((code) => text.includes(code))
