import { findById, type PlainObject } from '../../../shared/core/validate.ts'
import type { ClientCommand, Command } from '../../../shared/state/command.ts'
import { accessSpec } from '../../../shared/state/command-table.ts'
import { isOpeningOrder } from '../../../shared/tickets/table-work.ts'
import type { Carried } from '../../../shared/wire/exchange.ts'
import type { Envelope, TakenEntry } from '../envelope.ts'
import { RelayError } from './protocol.ts'

/** Decides which commands are relayed between tills, and whether the hub has to accept them first. */

/** `cloud`: only the server is reachable; `alone`: neither it nor the hub. */
export type RelayMode = 'off' | 'relay' | 'cloud' | 'alone'
/** `authority`: the hub decides first; `draft`: applied here until the hub can judge it. */
type Route = 'local' | 'authority' | 'draft'

const relaySpec = (type: string) => accessSpec(type)?.relayed
export const isRelayed = (type: unknown): boolean => typeof type === 'string' && relaySpec(type) !== undefined

const ID_KEYS = ['id', 'newId', 'targetId', 'ticketId'] as const

/** The tickets and kitchen slips that a command concerns. */
export function touchedKeys({ type, data }: Pick<Command, 'type'> & { data?: PlainObject }): string[] {
  if (relaySpec(type)?.ofSlip) return data?.id ? [`k:${data.id}`] : []
  const ids = [...ID_KEYS.map((name) => data?.[name]), ...(Array.isArray(data?.ids) ? data.ids : [])]
  return [...new Set(ids.flatMap((id) => (typeof id === 'string' && id ? [`t:${id}`] : [])))]
}

/** The id of the command that created this command's slip. A slip's id begins with it. */
export function slipWriter({ type, data }: ClientCommand): string {
  const slip = relaySpec(type)?.ofSlip ? data.id : data.orderId
  return typeof slip === 'string' ? slip.replace(/:.*/, '') : ''
}

interface Seated {
  toTableId?: unknown
  ext?: { restaurant?: { tableId?: unknown } }
}

/**
 * All that a command depends on, as keys. Includes what has to happen first: a table must be free for new guests, and a
 * dish ordered before it is cooked.
 */
export function neededKeys(command: ClientCommand, tableIds: readonly string[] = []): string[] {
  const { toTableId, ext } = command.data as Seated
  const tables = [toTableId, ext?.restaurant?.tableId, ...tableIds]
  const writers = [command.id, slipWriter(command)].filter(Boolean)
  return [
    ...touchedKeys(command),
    ...tables.flatMap((id) => (typeof id === 'string' && id ? [`at:${id}`] : [])),
    ...writers.map((id) => `command:${id}`),
  ]
}

type Workspace = Partial<Pick<Envelope, 'state' | 'outbox' | 'relay'>> | null

/** Cached, since hundreds of entries are checked at each tap. */
const keyCache = new WeakMap<object, readonly string[]>()

function cachedKeys({ cmd }: TakenEntry): readonly string[] {
  const keys = keyCache.get(cmd) ?? touchedKeys(cmd)
  keyCache.set(cmd, keys)
  return keys
}

/** Excludes unsigned entries, which were never applied. */
const appliedEntries = (envelope: Workspace) => (envelope?.relay?.peers ?? []).filter(({ unproven }) => !unproven)

/**
 * Returns a test for keys that other tills may know: all, except those of tickets that this till opened and hasn't sent
 * yet.
 */
export function sharedKeys(envelope: Workspace, deviceId: string) {
  const otherEntries = appliedEntries(envelope).filter(({ from }) => from !== deviceId)
  const keysFromOthers = new Set(otherEntries.flatMap(cachedKeys))
  const opening = (envelope?.outbox ?? []).filter(
    ({ type, data }) => relaySpec(type)?.opensTicket && data?.expectedRevision == null,
  )
  const ownKeys = new Set(opening.flatMap(touchedKeys).filter((key) => !keysFromOthers.has(key)))
  return { isShared: (key: string): boolean => !ownKeys.has(key) }
}

const roomKeys = (envelope: Workspace): ReadonlySet<string> => new Set(appliedEntries(envelope).flatMap(cachedKeys))

/** The tables that this till has opened, and that the hub doesn't know. */
export function ownTableIds(envelope: Workspace): ReadonlySet<unknown> {
  const inRoom = roomKeys(envelope)
  const openedIds = (envelope?.outbox ?? []).filter(isOpeningOrder).map(({ data }) => data.id)
  return new Set(openedIds.filter((id) => !inRoom.has(`t:${id}`)))
}

/** Throws if only the hub or the server may accept the change, and neither is reachable. */
export function relayRoute(
  envelope: Workspace,
  command: ClientCommand,
  { mode, deviceId }: { mode: RelayMode; deviceId: string },
): Route {
  if (mode === 'off' || !isRelayed(command.type)) return 'local'
  const { isShared } = sharedKeys(envelope, deviceId)
  const tickets = envelope?.state?.tickets ?? []
  const keys = touchedKeys(command).filter((key) => key.startsWith('k:') || findById(tickets, key.slice(2)))
  if (mode === 'relay') {
    // Once others see a table, it isn't only its opener's.
    const inRoom = roomKeys(envelope)
    return keys.some((key) => isShared(key) || inRoom.has(key)) ? 'authority' : 'local'
  }
  if (mode === 'cloud' || !keys.some(isShared)) return 'local'
  if (!relaySpec(command.type)?.atomic) return 'draft'
  throw new RelayError(
    'OFFLINE_FORBIDDEN',
    'This shared ticket can only be changed when the main till (local relay) or the server is reachable',
  )
}

/** Commands of other tills that these commands depend on, also through others. */
export function carriedFor(envelope: Workspace, commands: readonly ClientCommand[], deviceId: string): Carried[] {
  const rows = appliedEntries(envelope).filter(({ from, cmd }) => from !== deviceId && relaySpec(cmd.type)?.carried)
  const seats = new Map(appliedEntries(envelope).map(({ id, tables }) => [id, tables]))
  const keys = new Set(commands.flatMap((command) => neededKeys(command, seats.get(command.id))))
  const picked = new Set<(typeof rows)[number]>()
  for (let count = -1; count < picked.size; ) {
    count = picked.size
    for (const row of rows) {
      const touched = neededKeys(row.cmd, row.tables)
      if (picked.has(row) || !touched.some((key) => keys.has(key))) continue
      picked.add(row)
      for (const key of touched) keys.add(key)
    }
  }
  const ids = new Set(commands.map(({ id }) => id))
  return rows
    .filter((row) => picked.has(row) && !ids.has(row.id))
    .map(({ cmd, sig, lseq }) => ({ command: cmd, signature: sig, lseq }))
}
