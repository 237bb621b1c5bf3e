import type { EngineError } from '../../../shared/core/errors.ts'
import { isEqualJson } from '../../../shared/core/json.ts'
import { rowById } from '../../../shared/core/row-index.ts'
import { findById } from '../../../shared/core/validate.ts'
import { calculateSale } from '../../../shared/sale/basket.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import { accessSpec } from '../../../shared/state/command-table.ts'
import type { State } from '../../../shared/state/model.ts'
import { MAIN_STORE } from '../../../shared/state/shops.ts'
import { lineChanges, SEND_COMMANDS } from '../../../shared/tickets/table-work.ts'
import { wasOpen } from '../../../shared/tickets/ticket-guards.ts'
import { isLineOrPart } from '../../../shared/tickets/ticket-record.ts'
import { isPassing } from '../../../shared/wire/passing.ts'
import type { Apply } from '../engine-rules.ts'
import type { AwaitedOrder, Envelope, RelayLayer, TakenEntry } from '../envelope.ts'
import { RELAY_RETENTION, type RelaySnapshot } from './protocol.ts'
import { isRelayed, touchedKeys } from './routing.ts'

/**
 * What the other tills of the room did, as it counts on this one until the server has it. An example:
 * `shared/tickets/late-tills.md`.
 */

export const MAX_PEERS = 5_000
const MOST_AWAITED = 100

export const withLayer = (envelope: Envelope, change: RelayLayer): Envelope => ({
  ...envelope,
  relay: { ...envelope.relay, ...change },
})

/** Whether the server had this command before, and lost it: it comes before all that the room did since. */
export const isBroughtAgain = ({ putBack, relay }: Envelope, id: string): boolean =>
  putBack?.again?.includes(id) === true && !relay?.peers?.some((entry) => entry.id === id)

type Rows = Array<{ id: string }>

/**
 * Applies what another till did. That till alone knows its drawer, and customers whom it has just written down: they count as
 * known here, until the next pull brings them.
 */
function applyOfPeer(apply: Apply, state: State, cmd: ClientCommand, snapshot?: Parameters<Apply>[2]): State {
  const { data, actor, deviceId, at } = cmd
  const storeId = data.storeId ?? MAIN_STORE
  const named = {
    shifts: { id: data.shiftId, storeId, staffId: actor, deviceId, status: 'open', openedAt: at, startingCash: 0 },
    customers: { id: data.customerId, name: '' },
  }
  const missing = (Object.keys(named) as Array<keyof typeof named>).filter((list) => {
    const { id } = named[list]
    return typeof id === 'string' && id !== '' && !findById(state[list] as Rows, id)
  })
  if (!missing.length) return apply(state, cmd, snapshot)
  const with_ = missing.map((list) => [list, [...state[list], named[list]]])
  const next = apply({ ...state, ...Object.fromEntries(with_) }, cmd, snapshot)
  const without = missing.map((list) => [list, (next[list] as Rows).filter(({ id }) => id !== named[list].id)])
  return { ...next, ...Object.fromEntries(without) }
}

const OTHER_AMOUNT = ['INSUFFICIENT_PAYMENT', 'OVERPAYMENT']

/** A sale at prices that only its till knows: what was paid there settles it, until the server tells how much that was. */
const atTheirPrices =
  (apply: Apply): Apply =>
  (state, cmd) => {
    try {
      return apply(state, cmd)
    } catch (error) {
      if (cmd.type !== 'sale.complete' || !OTHER_AMOUNT.includes((error as EngineError).code)) throw error
      const { total } = calculateSale(state, { ...cmd.data, payments: [] }, { at: cmd.at })
      const methodId = state.paymentMethods.find(({ type }) => type === 'cash')?.id
      return apply(state, { ...cmd, data: { ...cmd.data, payments: [{ methodId, amount: total }] } })
    }
  }

/** A command as it counts here, whoever wrote it. */
export function appliedHere(envelope: Envelope, state: State, cmd: ClientCommand, apply: Apply): State {
  const snapshot = envelope.catalogSnapshots?.[cmd.catalogVersion ?? '']
  if (cmd.deviceId === envelope.deviceId) return apply(state, cmd, snapshot)
  return applyOfPeer(snapshot || !cmd.catalogVersion ? apply : atTheirPrices(apply), state, cmd, snapshot)
}

/** Whether a sale stands here at other prices than its guests paid, until the server tells. */
export const isPricedElsewhere = ({ relay, deviceId, catalogSnapshots = {} }: Envelope, saleId: unknown): boolean =>
  (relay?.peers ?? []).some(
    ({ from, cmd: { id, type, data, catalogVersion } }) =>
      from !== deviceId &&
      type === 'sale.complete' &&
      (data.id ?? id) === saleId &&
      catalogVersion !== undefined &&
      !catalogSnapshots[catalogVersion],
  )

type Seat = { restaurant?: { tableId?: string } } | undefined

/** The tables of the tickets that a command is about. */
function seatsOf({ tickets }: State, cmd: ClientCommand): string[] {
  const about = touchedKeys(cmd).map((key) => findById(tickets, key.slice(2))?.ext as Seat)
  return about.flatMap((seat) => seat?.restaurant?.tableId ?? [])
}

const isKnown = ({ state }: Envelope, id: string) => rowById(state.audit ?? [], id) !== undefined

/**
 * The workspace with what the hub has put in order. Own commands are in it already, but for one whose answer was lost: since the
 * others have that, it counts here too.
 */
export function withEntries(
  envelope: Envelope,
  entries: readonly TakenEntry[],
  apply: Apply,
  isUnderWay: (id: string) => boolean,
): Envelope {
  const peers = [...(envelope.relay?.peers ?? [])]
  const known = new Set(peers.map(({ id }) => id))
  let { state, outbox } = envelope
  let { missed = 0 } = envelope.relay ?? {}
  for (const entry of entries) {
    if (known.has(entry.id)) continue
    const isOwn = entry.from === envelope.deviceId
    const isDone = isOwn && (isUnderWay(entry.id) || outbox.some(({ id }) => id === entry.id))
    if (!isDone && isKnown({ ...envelope, state }, entry.id)) continue
    known.add(entry.id)
    const tables = seatsOf(state, entry.cmd)
    peers.push(tables.length ? { ...entry, tables } : entry)
    if (isDone) continue
    try {
      if (entry.unproven) throw new Error('Not signed by its till')
      state = appliedHere(envelope, state, entry.cmd, apply)
      if (isOwn) outbox = [...outbox, entry.cmd]
    } catch {
      missed += 1
    }
  }
  const drafts = envelope.relay?.drafts?.filter((id) => !known.has(id))
  return withLayer(
    { ...envelope, state, outbox },
    { peers: peers.slice(-MAX_PEERS), missed, ...(drafts && { drafts }) },
  )
}

const byId = (rows: Rows): Rows => [...rows].sort((a, b) => (a.id < b.id ? -1 : 1))

/**
 * The tables as the hub has them. Slips that are done with stay, since the hub doesn't tell them all. Where something was
 * different here, the next pull brings the whole state: the hub may lack what the server has told this till.
 */
export function withTables(envelope: Envelope, { storeId, tickets, kitchenOrders }: RelaySnapshot): Envelope {
  if (!storeId) return envelope
  const isThere = (row: { storeId?: string | null }) => (row.storeId ?? MAIN_STORE) === storeId
  const { state } = envelope
  const told = new Set(kitchenOrders.map(({ id }) => id))
  const slips = state.kitchenOrders.filter((slip) => !told.has(slip.id) && (!isThere(slip) || slip.closedAt))
  const now = {
    tickets: [...state.tickets.filter((ticket) => !isThere(ticket)), ...tickets],
    kitchenOrders: [...slips, ...kitchenOrders],
  }
  const isSame =
    isEqualJson(byId(now.tickets), byId(state.tickets)) &&
    isEqualJson(byId(now.kitchenOrders), byId(state.kitchenOrders))
  return { ...envelope, ...(!isSame && { pullTag: null }), state: { ...state, ...now } }
}

/** The next command of this till to tell the hub: of those that the server got while the hub was off, then of the queue. */
export function nextToHand(
  { outbox, relay = {} }: Envelope,
  handed: Iterable<string> = [],
  sent: readonly ClientCommand[] = [],
): ClientCommand | undefined {
  const { peers = [], tried = [] } = relay
  const told = new Set([...peers.map(({ id }) => id), ...tried, ...handed])
  return [...sent, ...outbox].find(({ id, type }) => isRelayed(type) && !told.has(id))
}

/** The server has taken or refused these commands of this till: the room need not keep them for it. */
export function withoutJudged(relay: RelayLayer, gone: ReadonlySet<string>, deviceId: string): RelayLayer {
  const { peers, drafts } = relay
  return {
    ...relay,
    ...(peers && { peers: peers.filter(({ id, from }) => from !== deviceId || !gone.has(id)) }),
    ...(drafts && { drafts: drafts.filter((id) => !gone.has(id)) }),
  }
}

/**
 * The server refused these commands of other tills: they no longer count here either. Slips that a station has on paper stay,
 * if their order may still come.
 */
export function withoutRefused(envelope: Envelope, refused: ReadonlySet<string>): Envelope {
  const { peers = [] } = envelope.relay ?? {}
  const isKept = ({ id, from, cmd }: TakenEntry) =>
    from === envelope.deviceId || !refused.has(id) || (SEND_COMMANDS.includes(cmd.type) && awaitsOrder(envelope, cmd))
  const kept = peers.filter(isKept)
  if (kept.length === peers.length) return envelope
  const gone = peers.filter((entry) => !kept.includes(entry))
  return { ...withAwaited(withLayer(envelope, { peers: kept }), ordersIn(gone)), pullTag: null }
}

/** Orders that the server refused other tills: they may be signed again. */
export const withAwaited = (envelope: Envelope, orders: readonly AwaitedOrder[]): Envelope =>
  orders.length
    ? withLayer(envelope, { awaited: [...(envelope.relay?.awaited ?? []), ...orders].slice(-MOST_AWAITED) })
    : envelope

/** The orders among these, any of which may have opened its table. */
const ordersIn = (entries: readonly TakenEntry[]): AwaitedOrder[] =>
  entries.flatMap(({ id, cmd }) => {
    if (!accessSpec(cmd.type)?.relayed?.creates || cmd.data.expectedRevision != null) return []
    const dishes = lineChanges(cmd).added.flatMap((line) => line.id ?? [])
    return { id, table: String(cmd.data.id), dishes }
  })

/** Whether a command is about a table, or takes off dishes, of whose order by another till the server has yet to hear. */
export function awaitsOrder({ state, relay, deviceId }: Envelope, command: ClientCommand): boolean {
  const { data } = command
  const tables = [data.ticketId ?? data.id, data.targetId, data.ids].flat()
  const isMissing = (table: string) => !findById(state.tickets, table) && !wasOpen(state, table)
  const { removed } = lineChanges(command)
  const isOff = (dish: string) => removed.some(({ id = '' }) => isLineOrPart(id, [dish]))
  const isUnheard = ({ id }: AwaitedOrder) => !rowById(state.audit, id)
  const ofOthers = ordersIn((relay?.peers ?? []).filter(({ from }) => from !== deviceId))
  // An order of the room counts here already: the server tells no station of it before it has it too.
  const inRoom = SEND_COMMANDS.includes(command.type) ? ofOthers : ofOthers.filter(isUnheard)
  return [...(relay?.awaited ?? []).filter(isUnheard), ...inRoom].some(
    ({ table, dishes }) => (tables.includes(table) && isMissing(table)) || dishes.some(isOff),
  )
}

/** What the server said of the layer's entries: which it was asked about, and which it has. */
export interface KnownIds {
  asked: ReadonlySet<string>
  known: ReadonlySet<string>
}

export const NONE_KNOWN: KnownIds = { asked: new Set(), known: new Set() }

/**
 * Drops what the server has by now. Own commands that it lacks, and that no list here holds any more, are queued again; papers
 * and what goes along by itself lapse.
 */
export function prunePeers(envelope: Envelope, { asked, known }: KnownIds): Envelope {
  const { relay, deviceId, outbox, rejected = [] } = envelope
  const { peers = [], drafts = [] } = relay ?? {}
  const newest = peers.at(-1)
  if (!newest) return envelope
  const queued = new Set([...outbox, ...rejected].map(({ id }) => id))
  const isGone = ({ id, from }: TakenEntry) => from === deviceId && asked.has(id) && !queued.has(id)
  // What its own till never got to the server is forgotten with the hub's log.
  const isOld = ({ at }: TakenEntry) => Date.parse(newest.at) - Date.parse(at) > RELAY_RETENTION.ms
  const due = peers.filter((entry) => !known.has(entry.id) && !isOld(entry) && !(isGone(entry) && isPassing(entry.cmd)))
  const lost = due.filter(isGone).map(({ cmd }) => cmd)
  if (due.length === peers.length && !lost.length) return envelope
  const next = withLayer(envelope, { peers: due, drafts: drafts.filter((id) => !known.has(id)) })
  return lost.length ? { ...next, outbox: [...outbox, ...lost] } : next
}

/** Adds what a pulled state tells by its log. */
export function knownWith({ asked, known }: KnownIds, { relay }: Envelope, { audit = [] }: State): KnownIds {
  const found = (relay?.peers ?? []).flatMap(({ id }) => (rowById(audit, id) ? [id] : []))
  return { asked, known: new Set([...known, ...found]) }
}
