const MAX_TAIL = 24

/** An id that the shop reads as one of an opened account. */
const opened = (kind: string) => (uid: string) => `${kind}-${uid.replace(/[^a-zA-Z0-9-]/g, '').slice(0, MAX_TAIL)}`

export const folioId = opened('fol')
export const accountId = opened('acc')
