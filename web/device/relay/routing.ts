import { findById, type PlainObject } from '../../../shared/core/validate.ts'
import type { ClientCommand, Command } from '../../../shared/state/command.ts'
import { accessSpec } from '../../../shared/state/command-table.ts'
import type { Carried } from '../../../shared/wire/exchange.ts'
import type { Envelope, TakenEntry } from '../envelope.ts'
import { RelayError } from './protocol.ts'

/** Which commands the tills of a room tell each other, and who decides about them. */

/** `cloud`: only the server is reachable; `alone`: neither it nor the hub. */
export type RelayMode = 'off' | 'relay' | 'cloud' | 'alone'
/** Applied here; by the hub first; or here until the hub can judge it. */
type Route = 'local' | 'authority' | 'draft'

const relayed = (type: string) => accessSpec(type)?.relayed
export const isRelayed = (type: unknown): boolean => typeof type === 'string' && relayed(type) !== undefined

const NAMING = ['id', 'newId', 'targetId', 'ticketId'] as const

/** The tickets and kitchen slips that a command concerns. */
export function touchedKeys({ type, data }: Pick<Command, 'type'> & { data?: PlainObject }): string[] {
  if (relayed(type)?.ofSlip) return data?.id ? [`k:${data.id}`] : []
  const named = [...NAMING.map((name) => data?.[name]), ...(Array.isArray(data?.ids) ? data.ids : [])]
  return [...new Set(named.flatMap((id) => (typeof id === 'string' && id ? [`t:${id}`] : [])))]
}

/** The command that wrote the slip which this one is about: a slip's id begins with it. */
export function slipWriter({ type, data }: ClientCommand): string {
  const slip = relayed(type)?.ofSlip ? data.id : data.orderId
  return typeof slip === 'string' ? slip.replace(/:.*/, '') : ''
}

interface Seated {
  toTableId?: unknown
  ext?: { restaurant?: { tableId?: unknown } }
}

/** What a command touches or needs first: a free table for those who sit down, and the order for its cook. */
export function neededKeys(command: ClientCommand, seats: readonly string[] = []): string[] {
  const { toTableId, ext } = command.data as Seated
  const tables = [toTableId, ext?.restaurant?.tableId, ...seats]
  const writers = [command.id, slipWriter(command)].filter(Boolean)
  return [
    ...touchedKeys(command),
    ...tables.flatMap((id) => (typeof id === 'string' && id ? [`at:${id}`] : [])),
    ...writers.map((id) => `command:${id}`),
  ]
}

type Workspace = Partial<Pick<Envelope, 'state' | 'outbox' | 'relay'>> | null

/** What an entry touches never changes, and is found out once: hundreds are looked through at each tap. */
const known = new WeakMap<object, readonly string[]>()

function keysIn({ cmd }: TakenEntry): readonly string[] {
  const keys = known.get(cmd) ?? touchedKeys(cmd)
  known.set(cmd, keys)
  return keys
}

/** The entries of the layer that count: what its author did not sign was never applied here. */
const entriesIn = (envelope: Workspace) => (envelope?.relay?.peers ?? []).filter(({ unproven }) => !unproven)

export function sharedKeys(envelope: Workspace, deviceId: string) {
  const others = entriesIn(envelope).filter(({ from }) => from !== deviceId)
  const shared = new Set(others.flatMap(keysIn))
  const opening = (envelope?.outbox ?? []).filter(
    ({ type, data }) => relayed(type)?.creates && data?.expectedRevision == null,
  )
  const own = new Set(opening.flatMap(touchedKeys).filter((key) => !shared.has(key)))
  return { isShared: (key: string): boolean => !own.has(key) }
}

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
    // Whoever opened a table is not alone with it once the others see it.
    const told = new Set(entriesIn(envelope).flatMap(keysIn))
    return keys.some((key) => isShared(key) || told.has(key)) ? 'authority' : 'local'
  }
  if (mode === 'cloud' || !keys.some(isShared)) return 'local'
  if (!relayed(command.type)?.atomic) return 'draft'
  throw new RelayError(
    'OFFLINE_FORBIDDEN',
    'This shared ticket can only be changed when the main till (local relay) or the server is reachable',
  )
}

export function carriedFor(envelope: Workspace, sent: readonly ClientCommand[], deviceId: string): Carried[] {
  const rows = entriesIn(envelope).filter(({ from, cmd }) => from !== deviceId && relayed(cmd.type)?.carried)
  const seats = new Map(entriesIn(envelope).map(({ id, tables }) => [id, tables]))
  const keys = new Set(sent.flatMap((command) => neededKeys(command, seats.get(command.id))))
  const picked = new Set<(typeof rows)[number]>()
  for (let before = -1; before < picked.size; ) {
    before = picked.size
    for (const row of rows) {
      const touched = neededKeys(row.cmd, row.tables)
      if (picked.has(row) || !touched.some((key) => keys.has(key))) continue
      picked.add(row)
      for (const key of touched) keys.add(key)
    }
  }
  const ids = new Set(sent.map(({ id }) => id))
  return rows
    .filter((row) => picked.has(row) && !ids.has(row.id))
    .map(({ cmd, sig, lseq }) => ({ command: cmd, signature: sig, lseq }))
}
