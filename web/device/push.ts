import { isPlainObject, type PlainObject } from '../../shared/core/validate.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import { RECEIPT_PREFIX, salePrefix } from './numbering.ts'
import type { Refusal } from './refused/quarantine.ts'

/** What the server said of one batch. A batch that was partly refused says so with an error status and the same body. */
export interface PushAnswer {
  accepted: string[]
  rejected: Refusal[]
  /** Failures that are no refusal of a command. */
  errors: PlainObject[]
  error: string
}

const rows = (value: unknown): PlainObject[] => (Array.isArray(value) ? value.filter(isPlainObject) : [])

function acceptedIds(body: PlainObject): unknown[] {
  const list = body.accepted ?? body.acceptedIds
  if (Array.isArray(list)) return list.map((entry) => (isPlainObject(entry) ? entry.id : entry))
  return rows(body.results)
    .filter((row) => row.ok === true || row.status === 'accepted')
    .map((row) => row.id)
}

export function readPush(answer: unknown, sent: readonly ClientCommand[]): PushAnswer {
  const body: PlainObject = isPlainObject(answer) ? answer : {}
  const ids = new Set<unknown>(sent.map((command) => command.id))
  return {
    accepted: acceptedIds(body).filter((id): id is string => ids.has(id)),
    rejected: rows(body.rejected).filter((row) => ids.has(row.id)) as unknown as Refusal[],
    errors: rows(body.errors),
    error: typeof body.error === 'string' ? body.error : '',
  }
}

/** The answer that an error status carried, if it judged the batch at all. */
export function judgedBody(error: unknown): unknown {
  const { body } = (error ?? {}) as { body?: unknown }
  return isPlainObject(body) && Array.isArray(body.rejected) ? body : undefined
}

/**
 * The refusals that still hold: another window may have numbered or signed a command anew while the answer was under
 * way, and the server has not judged it as it stands now.
 */
export function holding(
  { rejected }: PushAnswer,
  sent: readonly ClientCommand[],
  outbox: readonly ClientCommand[],
): Refusal[] {
  const textOf = (commands: readonly ClientCommand[], id: string) =>
    JSON.stringify(commands.find((command) => command.id === id))
  return rejected.filter(({ id }) => {
    const queued = textOf(outbox, id)
    return queued === undefined || queued === textOf(sent, id)
  })
}

/** The prefix that the server gives this till, and the one that a refused sale was wrongly numbered with. */
export function prefixToAdopt({ rejected }: PushAnswer, sent: readonly ClientCommand[]) {
  for (const { id, code, receiptPrefix = '' } of rejected) {
    if (code !== 'RECEIPT_PREFIX_TAKEN' || !RECEIPT_PREFIX.test(receiptPrefix)) continue
    const sale = sent.find((command) => command.id === id)
    const wrong = sale && salePrefix(sale)
    if (wrong && wrong !== receiptPrefix) return { own: receiptPrefix, wrong }
  }
  return null
}
