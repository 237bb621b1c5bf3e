import type { Envelope } from '../envelope.ts'

/**
 * Serializes the workspace for the Android app, which stores all of it at each write. The text of unchanged parts is
 * cached.
 */

type Serialize = (value: unknown, name: string) => string

/** Rows, catalogues and states are never edited, so their text stays valid. */
const cachedTexts = new WeakMap<object, string>()

function cachedText(value: unknown, write: (value: object) => string = JSON.stringify): string {
  if (typeof value !== 'object' || value === null) return JSON.stringify(value ?? null)
  const text = cachedTexts.get(value) ?? write(value)
  cachedTexts.set(value, text)
  return text
}

const listText: Serialize = (value) =>
  Array.isArray(value) ? `[${value.map((row) => cachedText(row))}]` : cachedText(value)

/** Concatenates, since joining a list would copy megabytes once more. */
function recordText(record: object, write: Serialize): string {
  let text = ''
  for (const [name, value] of Object.entries(record)) {
    if (value !== undefined) text += `${text && ','}${JSON.stringify(name)}:${write(value, name)}`
  }
  return `{${text}}`
}

const cartText: Serialize = (value, name) => (name === 'basketCatalog' ? cachedText(value) : JSON.stringify(value))

const SERIALIZERS: Readonly<Record<string, Serialize>> = {
  state: (state) => cachedText(state, (record) => recordText(record, listText)),
  catalogSnapshots: (snapshots) =>
    recordText(snapshots as object, (snapshot) => cachedText(snapshot, (record) => recordText(record, listText))),
  outbox: listText,
  sent: listText,
  relay: (relay) => recordText(relay ?? {}, listText),
  cart: (cart) => (cart ? recordText(cart, cartText) : 'null'),
}

/** Returns the same text as `JSON.stringify`. */
export const workspaceText = (envelope: Envelope | null): string =>
  envelope ? recordText(envelope, (value, name) => SERIALIZERS[name]?.(value, name) ?? JSON.stringify(value)) : 'null'

/** Fills the cache while the browser is idle, so that the first write is fast. */
export function prepareText({ state }: Envelope): void {
  const rows = Object.values(state).flatMap((member): unknown[] => (Array.isArray(member) ? member : []))
  const step = (idle: IdleDeadline) => {
    while (rows.length && idle.timeRemaining() > 1) cachedText(rows.pop())
    if (rows.length) requestIdleCallback(step)
  }
  globalThis.requestIdleCallback?.(step)
}
