import { applyDiff, type JsonDiff } from '../core/changes.ts'
import { omitEmpty } from '../core/json.ts'
import { isPlainObject, objectsIn, type PlainObject } from '../core/validate.ts'
import { wholeState } from '../setup/new-shop.ts'
import type { ClientCommand } from '../state/command.ts'
import type { State } from '../state/model.ts'
import type { Principal } from './principal.ts'
import { RECEIPT_PREFIX } from './receipt-prefix.ts'

/** How a till sends its commands to the shop server, `POST /api/commands`, and takes the state, `GET /api/bootstrap`. */

/** What another till wrote and this one brings to the server, for its own commands build on it. */
export interface Carried {
  command: ClientCommand
  signature: string
  lseq: number
}

/** What goes to the shop server in one request. */
export interface PushRequest {
  commands: ClientCommand[]
  deviceId: string
  carried?: Array<Carried & { after?: string }>
  /** The shop that this belongs to, and the last that its server had. */
  shop?: string
  after?: string[]
}

/** Why the server refused a command. */
export interface Refusal {
  id: string
  code?: string
  message?: string
  error?: string
  status?: number
  /** This till's own prefix, when the refused sale was numbered with another's. */
  receiptPrefix?: string
}

/** What the server said of one batch. A batch that was partly refused says so with an error status and the same body. */
export interface PushAnswer {
  accepted: string[]
  rejected: Refusal[]
  /** Failures that are no refusal of a command. */
  errors: PlainObject[]
  error: string
}

function acceptedIds(body: PlainObject): unknown[] {
  const list = body.accepted ?? body.acceptedIds
  if (Array.isArray(list)) return list.map((entry) => (isPlainObject(entry) ? entry.id : entry))
  return objectsIn(body.results)
    .filter((row) => row.ok === true || row.status === 'accepted')
    .map((row) => row.id)
}

export function readPush(answer: unknown, sent: readonly ClientCommand[]): PushAnswer {
  const body: PlainObject = isPlainObject(answer) ? answer : {}
  const ids = new Set<unknown>(sent.map((command) => command.id))
  return {
    accepted: acceptedIds(body).filter((id): id is string => ids.has(id)),
    rejected: objectsIn(body.rejected).filter((row) => ids.has(row.id)) as unknown as Refusal[],
    errors: objectsIn(body.errors),
    error: typeof body.error === 'string' ? body.error : '',
  }
}

/** The answer that an error status carried, if it judged the batch at all. */
export function judgedBody(error: unknown): unknown {
  const { body } = (error ?? {}) as { body?: unknown }
  return isPlainObject(body) && Array.isArray(body.rejected) ? body : undefined
}

/** The server's answer to a pull: unchanged, or the whole state that this device may see. */
export interface PullAnswer {
  notModified: boolean
  state: State | null
  principal?: Principal
  catalogVersion?: string
  etag?: string
  receiptPrefix?: string
  shop?: string
}

const text = (value: unknown) => (typeof value === 'string' && value ? value : undefined)

/** The last answer of the server, which its next one may build on. */
export interface Pulled {
  tag: string
  state: State
}

/** The state that an answer tells, whole or by what changed since the last one. */
function stateIn(body: PlainObject, last: Pulled | null): PlainObject {
  if (last && isPlainObject(body.changes)) return applyDiff(last.state, body.changes as JsonDiff) as PlainObject
  return isPlainObject(body.state) ? body.state : body
}

/** Only our own server begins its tag with the shop's name: another one may send a `shop` that means something else. */
function ownShop({ shop, etag }: PlainObject): string | undefined {
  const name = text(shop)
  return name && text(etag)?.startsWith(`${name}.`) ? name : undefined
}

export function readPull(answer: unknown, last: Pulled | null = null): PullAnswer {
  const body: PlainObject = isPlainObject(answer) ? answer : {}
  const state = stateIn(body, last)
  const prefix = text(body.receiptPrefix) ?? ''
  return {
    notModified: body.notModified === true,
    state: Array.isArray(state.items) && state.settings !== null ? wholeState(state) : null,
    ...omitEmpty({
      principal: isPlainObject(body.principal) && (body.principal as Principal),
      catalogVersion: text(body.catalogVersion),
      etag: text(body.etag),
      shop: ownShop(body),
      receiptPrefix: RECEIPT_PREFIX.test(prefix) && prefix,
    }),
  }
}
