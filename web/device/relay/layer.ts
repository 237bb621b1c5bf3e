import type { EngineError } from '../../../shared/core/errors.ts'
import { isEqualJson } from '../../../shared/core/json.ts'
import { rowById } from '../../../shared/core/row-index.ts'
import { findById } from '../../../shared/core/validate.ts'
import { calculateSale } from '../../../shared/sale/basket.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import { accessSpec } from '../../../shared/state/command-table.ts'
import type { State } from '../../../shared/state/model.ts'
import { MAIN_STORE } from '../../../shared/state/shops.ts'
import { KITCHEN_COMMANDS, lineChanges } from '../../../shared/tickets/table-work.ts'
import { wasOpen } from '../../../shared/tickets/ticket-guards.ts'
import { isLineOrPart } from '../../../shared/tickets/ticket-record.ts'
import { isTransient } from '../../../shared/wire/transient-commands.ts'
import type { Apply } from '../engine-rules.ts'
import type { AwaitedOrder, Envelope, RelayLayer, TakenEntry } from '../envelope.ts'
import { RELAY_RETENTION, type RelaySnapshot } from './protocol.ts'
import { isRelayed, ownTableIds, touchedKeys } from './routing.ts'

/**
 * Applies the commands of other tills in the room here, until the server has them. An example:
 * `shared/tickets/late-tills.md`.
 */

export const MAX_PEERS = 5_000
const MAX_AWAITED = 100

export const withLayer = (envelope: Envelope, change: RelayLayer): Envelope => ({
  ...envelope,
  relay: { ...envelope.relay, ...change },
})

/** True if a restored server lost this command, which comes before everything that the room did since. */
export const isBroughtAgain = ({ putBack, relay }: Envelope, id: string): boolean =>
  putBack?.again?.includes(id) === true && !relay?.peers?.some((entry) => entry.id === id)

type Rows = Array<{ id: string }>

/**
 * Applies a command of the room. Its shift and new customers are still missing here if it is another till's, or if they
 * wait in this till's queue, so they are added while the command runs. The next pull brings the real rows.
 */
function applyFromRoom(apply: Apply, state: State, cmd: ClientCommand, snapshot?: Parameters<Apply>[2]): State {
  const { data, actor, deviceId, at } = cmd
  const storeId = data.storeId ?? MAIN_STORE
  const placeholders = {
    shifts: { id: data.shiftId, storeId, staffId: actor, deviceId, status: 'open', openedAt: at, startingCash: 0 },
    customers: { id: data.customerId, name: '' },
  }
  const missing = (Object.keys(placeholders) as Array<keyof typeof placeholders>).filter((list) => {
    const { id } = placeholders[list]
    return typeof id === 'string' && id !== '' && !findById(state[list] as Rows, id)
  })
  if (!missing.length) return apply(state, cmd, snapshot)
  const extended = missing.map((list) => [list, [...state[list], placeholders[list]]])
  const next = apply({ ...state, ...Object.fromEntries(extended) }, cmd, snapshot)
  const restored = missing.map((list) => [list, (next[list] as Rows).filter(({ id }) => id !== placeholders[list].id)])
  return { ...next, ...Object.fromEntries(restored) }
}

const AMOUNT_CODES = ['INSUFFICIENT_PAYMENT', 'OVERPAYMENT']

/**
 * If only the other till knows a sale's prices, the sale counts as paid in full at this till's prices, until the server
 * has it.
 */
const atLocalPrice =
  (apply: Apply): Apply =>
  (state, cmd) => {
    try {
      return apply(state, cmd)
    } catch (error) {
      if (cmd.type !== 'sale.complete' || !AMOUNT_CODES.includes((error as EngineError).code)) throw error
      const { total } = calculateSale(state, { ...cmd.data, payments: [] }, { at: cmd.at })
      const methodId = state.paymentMethods.find(({ type }) => type === 'cash')?.id
      return apply(state, { ...cmd, data: { ...cmd.data, payments: [{ methodId, amount: total }] } })
    }
  }

/**
 * Applies a command of this till or another one, with its own catalogue if this device has that, else with the current
 * one. Then a sale of another till counts as paid in full, even if the amounts differ.
 */
export function applyFromAnyTill(envelope: Envelope, state: State, cmd: ClientCommand, apply: Apply): State {
  const snapshot = envelope.catalogSnapshots?.[cmd.catalogVersion ?? '']
  const hasKnownPrices = snapshot || !cmd.catalogVersion || cmd.deviceId === envelope.deviceId
  return applyFromRoom(hasKnownPrices ? apply : atLocalPrice(apply), state, cmd, snapshot)
}

/** True for a sale of another till with a catalogue that this one lacks. */
export const hasUnknownPrices = ({ relay, deviceId, catalogSnapshots = {} }: Envelope, saleId: unknown): boolean =>
  (relay?.peers ?? []).some(
    ({ from, cmd: { id, type, data, catalogVersion } }) =>
      from !== deviceId &&
      type === 'sale.complete' &&
      (data.id ?? id) === saleId &&
      catalogVersion !== undefined &&
      !catalogSnapshots[catalogVersion],
  )

type Seat = { restaurant?: { tableId?: string } } | undefined

/** The tables of the tickets that a command concerns. */
function tableIdsOf({ tickets }: State, cmd: ClientCommand): string[] {
  const seats = touchedKeys(cmd).map((key) => findById(tickets, key.slice(2))?.ext as Seat)
  return seats.flatMap((seat) => seat?.restaurant?.tableId ?? [])
}

/** True if the command is in the shop's log, or in this till's list of refusals. */
const isJudged = ({ state, rejected }: Envelope, id: string): boolean =>
  rowById(state.audit, id) !== undefined || findById(rejected, id) !== undefined

/**
 * Applies entries of the hub. Own commands are applied already, except one whose answer was lost: the others have it,
 * so it is added here too.
 */
export function withEntries(
  envelope: Envelope,
  entries: readonly TakenEntry[],
  apply: Apply,
  isUnderWay: (id: string) => boolean,
): Envelope {
  const peers = [...(envelope.relay?.peers ?? [])]
  const knownIds = new Set(peers.map(({ id }) => id))
  let { state, outbox } = envelope
  let { missed = 0 } = envelope.relay ?? {}
  for (const entry of entries) {
    if (knownIds.has(entry.id)) continue
    const isOwn = entry.from === envelope.deviceId
    const isApplied = isOwn && (isUnderWay(entry.id) || outbox.some(({ id }) => id === entry.id))
    if (!isApplied && isJudged({ ...envelope, state }, entry.id)) continue
    knownIds.add(entry.id)
    const tables = tableIdsOf(state, entry.cmd)
    peers.push(tables.length ? { ...entry, tables } : entry)
    if (isApplied) continue
    try {
      if (entry.unproven) throw new Error('Not signed by its till')
      state = applyFromAnyTill(envelope, state, entry.cmd, apply)
      if (isOwn) outbox = [...outbox, entry.cmd]
    } catch {
      missed += 1
    }
  }
  const drafts = envelope.relay?.drafts?.filter((id) => !knownIds.has(id))
  return withLayer(
    { ...envelope, state, outbox },
    { peers: peers.slice(-MAX_PEERS), missed, ...(drafts && { drafts }) },
  )
}

/**
 * Applies and queues own commands that the hub accepted just before this till was switched off. Without them, its
 * tables would differ from everybody else's, and the hub would refuse all later changes.
 */
export function withLostCommands(envelope: Envelope, apply: Apply, isUnderWay: (id: string) => boolean): Envelope {
  const { deviceId, outbox, relay } = envelope
  const isLost = ({ id, from, cmd }: TakenEntry) =>
    from === deviceId && !findById(outbox, id) && !isUnderWay(id) && !isTransient(cmd) && !isJudged(envelope, id)
  const lost = relay?.peers?.filter(isLost) ?? []
  const peers = relay?.peers?.filter((entry) => !lost.includes(entry)) ?? []
  return lost.length ? withEntries(withLayer(envelope, { peers }), lost, apply, isUnderWay) : envelope
}

const sortById = (rows: Rows): Rows => [...rows].sort((a, b) => (a.id < b.id ? -1 : 1))

/**
 * Replaces the tables by the hub's. Those that only this till knows stay: the hub refuses new ones with a dish that is
 * switched off there. Finished slips stay, too, since the hub doesn't send all of them. After a difference, the next
 * pull brings the whole state, as the hub may lack rows of the server.
 */
export function withTables(envelope: Envelope, { storeId, tickets, kitchenOrders }: RelaySnapshot): Envelope {
  if (!storeId) return envelope
  const isOfStore = (row: { storeId?: string | null }) => (row.storeId ?? MAIN_STORE) === storeId
  const { state } = envelope
  const hubIds = new Set([...tickets, ...kitchenOrders].map(({ id }) => id))
  const ownIds = ownTableIds(envelope)
  const keptTickets = state.tickets.filter(
    (ticket) => !hubIds.has(ticket.id) && (!isOfStore(ticket) || ownIds.has(ticket.id)),
  )
  const keptSlips = state.kitchenOrders.filter(
    (slip) => !hubIds.has(slip.id) && (!isOfStore(slip) || slip.closedAt || ownIds.has(slip.ticketId)),
  )
  const tables = { tickets: [...keptTickets, ...tickets], kitchenOrders: [...keptSlips, ...kitchenOrders] }
  const isSame =
    isEqualJson(sortById(tables.tickets), sortById(state.tickets)) &&
    isEqualJson(sortById(tables.kitchenOrders), sortById(state.kitchenOrders))
  return { ...envelope, ...(!isSame && { pullTag: null }), state: { ...state, ...tables } }
}

/** The next command to send to the hub: first those that the server got while the hub was off, then the queue. */
export function nextHubCommand(
  { outbox, relay = {} }: Envelope,
  handedIds: Iterable<string> = [],
  missed: readonly ClientCommand[] = [],
): ClientCommand | undefined {
  const knownIds = new Set([...(relay.tried ?? []), ...handedIds])
  return [...missed, ...outbox].find(({ id, type }) => isRelayed(type) && !knownIds.has(id))
}

/** Removes own commands that the server has judged. */
export function withoutJudged(relay: RelayLayer, judgedIds: ReadonlySet<string>, deviceId: string): RelayLayer {
  const { peers, drafts } = relay
  return {
    ...relay,
    ...(peers && { peers: peers.filter(({ id, from }) => from !== deviceId || !judgedIds.has(id)) }),
    ...(drafts && { drafts: drafts.filter((id) => !judgedIds.has(id)) }),
  }
}

/**
 * Removes commands of other tills that the server refused. Slips that stations have on paper stay if their order may
 * still be accepted.
 */
export function withoutRefused(envelope: Envelope, refused: ReadonlySet<string>): Envelope {
  const { peers = [] } = envelope.relay ?? {}
  const isKept = ({ id, from, cmd }: TakenEntry) =>
    from === envelope.deviceId ||
    !refused.has(id) ||
    (KITCHEN_COMMANDS.includes(cmd.type) && isAwaitingOrder(envelope, cmd))
  const kept = peers.filter(isKept)
  if (kept.length === peers.length) return envelope
  const dropped = peers.filter((entry) => !kept.includes(entry))
  return { ...withAwaited(withLayer(envelope, { peers: kept }), ordersIn(dropped)), pullTag: null }
}

/** Keeps refused orders of other tills, which may be signed again. */
export const withAwaited = (envelope: Envelope, orders: readonly AwaitedOrder[]): Envelope =>
  orders.length
    ? withLayer(envelope, { awaited: [...(envelope.relay?.awaited ?? []), ...orders].slice(-MAX_AWAITED) })
    : envelope

/** The orders among these entries that may have opened their table. */
const ordersIn = (entries: readonly TakenEntry[]): AwaitedOrder[] =>
  entries.flatMap(({ id, cmd }) => {
    if (!accessSpec(cmd.type)?.relayed?.opensTicket || cmd.data.expectedRevision != null) return []
    const dishes = lineChanges(cmd).added.flatMap((line) => line.id ?? [])
    return { id, table: String(cmd.data.id), dishes }
  })

/** True if a command needs another till's order that the server doesn't have yet. */
export function isAwaitingOrder({ state, relay, deviceId }: Envelope, command: ClientCommand): boolean {
  const { data } = command
  const tables = [data.ticketId ?? data.id, data.targetId, data.ids].flat()
  const isMissing = (table: string) => !findById(state.tickets, table) && !wasOpen(state, table)
  const { removed } = lineChanges(command)
  const isRemoved = (dish: string) => removed.some(({ id = '' }) => isLineOrPart(id, [dish]))
  const isUnknown = ({ id }: AwaitedOrder) => !rowById(state.audit, id)
  const ofOthers = ordersIn((relay?.peers ?? []).filter(({ from }) => from !== deviceId))
  // Orders of the room are applied here already, but the server sends no slips before it has them.
  const inRoom = KITCHEN_COMMANDS.includes(command.type) ? ofOthers : ofOthers.filter(isUnknown)
  return [...(relay?.awaited ?? []).filter(isUnknown), ...inRoom].some(
    ({ table, dishes }) => (tables.includes(table) && isMissing(table)) || dishes.some(isRemoved),
  )
}

/** The entries that the server was asked about, and those that it has. */
export interface KnownIds {
  asked: ReadonlySet<string>
  known: ReadonlySet<string>
}

export const NONE_KNOWN: KnownIds = { asked: new Set(), known: new Set() }

/**
 * Drops entries that the server has, and those of a day ago. Own commands that the server lacks and that are in no
 * other list are queued again, except documents and those that only accompany another command.
 */
export function prunePeers(envelope: Envelope, { asked, known }: KnownIds): Envelope {
  const { relay, deviceId, outbox, rejected = [] } = envelope
  const { peers = [], drafts = [] } = relay ?? {}
  const newest = peers.at(-1)
  if (!newest) return envelope
  const queued = new Set([...outbox, ...rejected].map(({ id }) => id))
  const isGone = ({ id, from }: TakenEntry) => from === deviceId && asked.has(id) && !queued.has(id)
  // Entries that their till never sent expire with the hub's log.
  const isOld = ({ at }: TakenEntry) => Date.parse(newest.at) - Date.parse(at) > RELAY_RETENTION.ms
  const kept = peers.filter(
    (entry) => !known.has(entry.id) && !isOld(entry) && !(isGone(entry) && isTransient(entry.cmd)),
  )
  const lost = kept.filter(isGone).map(({ cmd }) => cmd)
  if (kept.length === peers.length && !lost.length) return envelope
  const next = withLayer(envelope, { peers: kept, drafts: drafts.filter((id) => !known.has(id)) })
  return lost.length ? { ...next, outbox: [...outbox, ...lost] } : next
}

/** Adds the ids of entries that are in the pulled state's log. */
export function knownWith({ asked, known }: KnownIds, { relay }: Envelope, { audit = [] }: State): KnownIds {
  const pulledIds = (relay?.peers ?? []).flatMap(({ id }) => (rowById(audit, id) ? [id] : []))
  return { asked, known: new Set([...known, ...pulledIds]) }
}
