import { isPlainObject, type PlainObject, textOrEmpty } from '../../shared/core/validate.ts'

/** Parses the portal's answer to a sign-in: the account's workspaces, and what each still asks for. */

export interface Candidate {
  workspace: { slug: string; name: string; apiUrl: string }
  /** Allows one enrolment, within ten minutes. */
  ticket: string
  stores: ReadonlyArray<{ id: string; name: string }>
  hasPin: boolean
  /** Name of the member. */
  name: string
  twoFactor: string | null
  challenge: string | null
}

function parseStores(value: unknown): Candidate['stores'] {
  return (Array.isArray(value) ? value : [])
    .filter((row) => isPlainObject(row) && row.id != null)
    .map(({ id, name }) => ({ id: String(id), name: textOrEmpty(name) || String(id) }))
}

/** Parses one workspace of the answer, which is a nested record or stands beside the member's fields. */
export function entryOf(answer: unknown): Candidate | null {
  if (!isPlainObject(answer)) return null
  const isNested = isPlainObject(answer.workspace)
  const facts = isNested ? (answer.workspace as PlainObject) : answer
  const slug = textOrEmpty(facts.slug)
  return {
    workspace: { slug, name: textOrEmpty(facts.name) || slug, apiUrl: textOrEmpty(facts.apiUrl).replace(/\/+$/, '') },
    ticket: textOrEmpty(answer.ticket),
    stores: parseStores(answer.stores),
    hasPin: answer.hasPin !== false,
    name: isNested ? textOrEmpty(answer.name) : textOrEmpty(answer.memberName) || textOrEmpty(answer.staffName),
    twoFactor: textOrEmpty(answer.twoFactor) || null,
    challenge: textOrEmpty(answer.challenge) || null,
  }
}

/** Leaves out workspaces that the account can't open. Some ask for a code first. */
export function parseCandidates(answer: unknown): Candidate[] {
  const list = isPlainObject(answer) && Array.isArray(answer.workspaces) ? answer.workspaces : [answer]
  return list.flatMap((raw) => entryOf(raw) ?? []).filter((entry) => entry.ticket || entry.twoFactor)
}
