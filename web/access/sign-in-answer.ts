import { isPlainObject, type PlainObject } from '../../shared/core/validate.ts'

/** What the portal answers to a sign-in: the workspaces that the account opens, and what each still asks for. */

export interface Candidate {
  workspace: { slug: string; name: string; apiUrl: string }
  /** Lets the device enrol once, for ten minutes. */
  ticket: string
  stores: ReadonlyArray<{ id: string; name: string }>
  hasPin: boolean
  /** The member's. */
  name: string
  twoFactor: string | null
  challenge: string | null
}

const text = (value: unknown) => (typeof value === 'string' ? value : '')

function storesOf(value: unknown): Candidate['stores'] {
  return (Array.isArray(value) ? value : [])
    .filter((row) => isPlainObject(row) && row.id != null)
    .map(({ id, name }) => ({ id: String(id), name: text(name) || String(id) }))
}

/** A workspace comes as a record of its own, or with its facts beside those of the member. */
export function entryOf(raw: unknown): Candidate | null {
  if (!isPlainObject(raw)) return null
  const nested = isPlainObject(raw.workspace)
  const facts = nested ? (raw.workspace as PlainObject) : raw
  const slug = text(facts.slug)
  return {
    workspace: { slug, name: text(facts.name) || slug, apiUrl: text(facts.apiUrl).replace(/\/+$/, '') },
    ticket: text(raw.ticket),
    stores: storesOf(raw.stores),
    hasPin: raw.hasPin !== false,
    name: nested ? text(raw.name) : text(raw.memberName) || text(raw.staffName),
    twoFactor: text(raw.twoFactor) || null,
    challenge: text(raw.challenge) || null,
  }
}

/** The workspaces that can be entered, perhaps after a code. */
export function candidatesOf(answer: unknown): Candidate[] {
  const list = isPlainObject(answer) && Array.isArray(answer.workspaces) ? answer.workspaces : [answer]
  return list.flatMap((raw) => entryOf(raw) ?? []).filter((entry) => entry.ticket || entry.twoFactor)
}
