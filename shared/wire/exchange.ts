import { omitEmpty } from '../core/json.ts'
import { applyDiff, type JsonDiff } from '../core/json-diff.ts'
import { isPlainObject, objectsIn, type PlainObject } from '../core/validate.ts'
import { completeState } from '../setup/new-shop.ts'
import type { ClientCommand } from '../state/command.ts'
import type { State } from '../state/model.ts'
import type { Principal } from './principal.ts'
import { RECEIPT_PREFIX } from './receipt-prefix.ts'

/**
 * Formats of `POST /api/commands`, by which tills send commands, and of `GET /api/bootstrap`, which returns the state.
 */

/** Another till's command that this till sends along, since its own commands depend on it. */
export interface Carried {
  command: ClientCommand
  signature: string
  lseq: number
}

export interface PushRequest {
  commands: ClientCommand[]
  deviceId: string
  carried?: Array<Carried & { after?: string }>
  /** The shop's id, and the last commands that its server had. */
  shop?: string
  after?: string[]
}

export interface Refusal {
  id: string
  code?: string
  message?: string
  error?: string
  status?: number
  /** The till's own prefix, if the refused sale used another till's. */
  receiptPrefix?: string
}

/** The answer to a batch. If some commands were refused, it comes with an error status. */
export interface PushAnswer {
  accepted: string[]
  rejected: Refusal[]
  /** Failures other than refused commands. */
  errors: PlainObject[]
  error: string
}

/** Other servers list accepted commands in other ways. */
function acceptedIds(body: PlainObject): unknown[] {
  const list = body.accepted ?? body.acceptedIds
  if (Array.isArray(list)) return list.map((entry) => (isPlainObject(entry) ? entry.id : entry))
  return objectsIn(body.results)
    .filter((row) => row.ok === true || row.status === 'accepted')
    .map((row) => row.id)
}

/** Ignores answers about commands that weren't sent. */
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

/** Returns the body of an error answer if it lists refused commands. */
export function rejectionBody(error: unknown): unknown {
  const { body } = (error ?? {}) as { body?: unknown }
  return isPlainObject(body) && Array.isArray(body.rejected) ? body : undefined
}

/** The answer to a pull: unchanged, or the state that this device may see. */
export interface PullAnswer {
  notModified: boolean
  state: State | null
  principal?: Principal
  catalogVersion?: string
  etag?: string
  receiptPrefix?: string
  shop?: string
}

const nonEmptyText = (value: unknown) => (typeof value === 'string' && value ? value : undefined)

/** The last pulled state. The server may send only changes to it. */
export interface PulledState {
  tag: string
  state: State
}

/** Reads a whole state, or applies changes to the last one. */
function readState(body: PlainObject, last: PulledState | null): PlainObject {
  if (last && isPlainObject(body.changes)) return applyDiff(last.state, body.changes as JsonDiff) as PlainObject
  return isPlainObject(body.state) ? body.state : body
}

/** Only our own server starts its tag with the shop's id. On other servers, `shop` may mean something else. */
function readShopId({ shop, etag }: PlainObject): string | undefined {
  const name = nonEmptyText(shop)
  return name && nonEmptyText(etag)?.startsWith(`${name}.`) ? name : undefined
}

/** `last` is needed if the server sent only changes. The `state` is null if there is none, or it is invalid. */
export function readPull(answer: unknown, last: PulledState | null = null): PullAnswer {
  const body: PlainObject = isPlainObject(answer) ? answer : {}
  const state = readState(body, last)
  const prefix = nonEmptyText(body.receiptPrefix) ?? ''
  const shop = readShopId(body)
  const isValid = Array.isArray(state.items) && state.settings !== null
  return {
    notModified: body.notModified === true,
    state: isValid ? { ...completeState(state), ...(!shop && { thirdParty: true }) } : null,
    ...omitEmpty({
      principal: isPlainObject(body.principal) && (body.principal as Principal),
      catalogVersion: nonEmptyText(body.catalogVersion),
      etag: nonEmptyText(body.etag),
      shop,
      receiptPrefix: RECEIPT_PREFIX.test(prefix) && prefix,
    }),
  }
}
