const MAX_UID_LENGTH = 24

/** Ids of opened accounts begin with a kind, and have letters, digits and dashes only. */
const prefixedId = (prefix: string) => (uid: string) =>
  `${prefix}-${uid.replace(/[^a-zA-Z0-9-]/g, '').slice(0, MAX_UID_LENGTH)}`

export const folioId = prefixedId('fol')
export const accountId = prefixedId('acc')
