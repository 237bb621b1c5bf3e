const MAX_UID_LENGTH = 24

/**
 * Returns a function that turns a unique id into one for an account that is opened: the prefix, then letters, digits
 * and dashes only.
 */
const prefixedId = (prefix: string) => (uid: string) =>
  `${prefix}-${uid.replace(/[^a-zA-Z0-9-]/g, '').slice(0, MAX_UID_LENGTH)}`

export const folioId = prefixedId('fol')
export const accountId = prefixedId('acc')
