import type { Envelope } from '../envelope.ts'

/** The workspace as JSON text. The Android app takes all of it at each write, so what did not change is kept as text. */

type Write = (value: unknown, name: string) => string

/** Rows, catalogues and whole states are replaced and never edited: what was written of them once holds. */
const texts = new WeakMap<object, string>()

function kept(value: unknown, write: (value: object) => string = JSON.stringify): string {
  if (typeof value !== 'object' || value === null) return JSON.stringify(value ?? null)
  const text = texts.get(value) ?? write(value)
  texts.set(value, text)
  return text
}

const listText: Write = (value) => (Array.isArray(value) ? `[${value.map((row) => kept(row))}]` : kept(value))

/** Parts are added one to the other: joined from a list, the megabytes in them would be copied once more. */
function recordText(record: object, write: Write): string {
  let text = ''
  for (const [name, value] of Object.entries(record)) {
    if (value !== undefined) text += `${text && ','}${JSON.stringify(name)}:${write(value, name)}`
  }
  return `{${text}}`
}

const cartText: Write = (value, name) => (name === 'basketCatalog' ? kept(value) : JSON.stringify(value))

const MEMBERS: Readonly<Record<string, Write>> = {
  state: (state) => kept(state, (record) => recordText(record, listText)),
  catalogSnapshots: (snapshots) =>
    recordText(snapshots as object, (snapshot) => kept(snapshot, (record) => recordText(record, listText))),
  outbox: listText,
  sent: listText,
  relay: (relay) => recordText(relay ?? {}, listText),
  cart: (cart) => (cart ? recordText(cart, cartText) : 'null'),
}

/** What `JSON.stringify` gives. */
export const workspaceText = (envelope: Envelope | null): string =>
  envelope ? recordText(envelope, (value, name) => MEMBERS[name]?.(value, name) ?? JSON.stringify(value)) : 'null'

/** Writes ahead, whenever nobody waits, what the first tap would have to wait for. */
export function prepareText({ state }: Envelope): void {
  const rows = Object.values(state).flatMap((member): unknown[] => (Array.isArray(member) ? member : []))
  const step = (idle: IdleDeadline) => {
    while (rows.length && idle.timeRemaining() > 1) kept(rows.pop())
    if (rows.length) requestIdleCallback(step)
  }
  globalThis.requestIdleCallback?.(step)
}
