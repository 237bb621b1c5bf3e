import { rowById } from '../../../shared/core/row-index.ts'
import { findById } from '../../../shared/core/validate.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import { accessSpec } from '../../../shared/state/command-table.ts'
import type { AuditRow, State } from '../../../shared/state/model.ts'
import { changeNamed } from '../../../shared/wire/catalogue-changes.ts'
import { isPassing } from '../../../shared/wire/passing.ts'
import { type Envelope, type GoneRow, isDecided, type RejectedRow } from '../envelope.ts'
import { withProof } from '../pin-crypto.ts'
import { withMoneyOf } from '../refused/quarantine.ts'
import { withAwaited } from '../relay/layer.ts'
import { slipWriter } from '../relay/routing.ts'
import { unionById } from '../store/writes.ts'

/**
 * A shop server that was put back from a copy lacks what it has taken since. Each till remembers what it sent, and brings it
 * again: table by table in the order in which the server had it. Simply sent again by each till for itself, a sale may come
 * before the order that it pays, and be refused. An example: `shared/tickets/late-tills.md`.
 */

const HOUR = 3_600_000
/** Copies are made every night. */
const REMEMBERED = 36 * HOUR
/** So many stay however old they seem: a clock may be days off, and so may the copies of a small shop. */
const ALWAYS = 500
/** Photos would fill the till's memory. */
const LONGEST = 50_000
/** A till that is switched off holds up the others no longer. */
const PATIENCE = HOUR / 2

const ageOf = ({ at }: { at: string }, now: string) => Date.parse(now) - Date.parse(at)

/** What to remember of that which the server has just taken. */
export function toRemember(batch: readonly ClientCommand[], accepted: readonly string[]): Promise<ClientCommand[]> {
  const isKept = (command: ClientCommand) => !isPassing(command) && JSON.stringify(command).length < LONGEST
  return Promise.all(batch.filter((command) => accepted.includes(command.id) && isKept(command)).map(withProof))
}

export function withSent({ sent = [] }: Envelope, taken: readonly ClientCommand[], now: string) {
  const [oldest] = sent
  // Seldom: whatever stands behind it is stored anew.
  const isLong = oldest && sent.length > 2 * ALWAYS && ageOf(oldest, now) > 2 * REMEMBERED
  const isRecent = (command: ClientCommand, at: number) =>
    at >= sent.length - ALWAYS || ageOf(command, now) < REMEMBERED
  const recent = isLong ? sent.filter(isRecent) : sent
  return taken.length ? { sent: unionById(recent, taken) } : {}
}

/** All that a command names: tables, its shift, the sale that it gives back, the prices that it was made at, its order. */
export const namedIn = (command: ClientCommand): unknown[] => [
  ...Object.values(command.data).flat(),
  changeNamed(command.catalogVersion ?? ''),
  slipWriter(command),
]

/** Whether the server needs what another till did before it can take a command that names these tables, sales or shifts. */
function createIsBase({ kitchenOrders = [], ticketPayments = [], shifts = [], audit = [] }: State) {
  const owners = new Map<string | null, string | null>([
    ...kitchenOrders.map(({ id, sendId = id, ticketId }) => [sendId, ticketId] as const),
    ...ticketPayments.map(({ id, ticketId }) => [id, ticketId] as const),
    // A colleague may have counted a drawer, before its keeper opened the next.
    ...shifts.map(({ id, staffId }) => [id, staffId] as const),
    // A split is told by the bill that it divided, and the new one by a note.
    ...audit.flatMap(({ id, type, refId }) =>
      type === 'ticket.split' && id.includes(':') ? [[id.slice(0, id.indexOf(':')), refId] as const] : [],
    ),
  ])
  return ({ id, refId, type, data }: AuditRow, names: readonly unknown[]): boolean => {
    const about = [id, refId, owners.get(id), owners.get(refId), ...((data?.tables ?? []) as string[])]
    // A merge doesn't tell which tables it joined.
    return type.endsWith('.merge') || about.some((name) => name && names.includes(name))
  }
}

/** Of the commands that the server was asked about, which it has, and which it refused. */
export interface Judged {
  known: ReadonlySet<string>
  refused: ReadonlySet<string>
}

/** What the server has lost and nothing here brings back, with the money that it was about. */
function goneOf(envelope: Envelope, pulled: State, judged: ReadonlySet<string>): GoneRow[] {
  const { state, relay, sent = [], outbox, rejected = [] } = envelope
  const known = new Set([...(relay?.peers ?? []), ...sent, ...outbox, ...rejected].map(({ id }) => id))
  // Some commands add notes to the log, under names that begin with theirs.
  const isNote = ({ id }: AuditRow) =>
    id.includes(':') && rowById(state.audit, id.slice(0, id.indexOf(':'))) !== undefined
  const isGone = (row: AuditRow) =>
    !rowById(pulled.audit, row.id) && !judged.has(row.id) && !known.has(row.id) && !isPassing(row) && !isNote(row)
  return state.audit.filter(isGone).map((row) => {
    const sale = rowById(state.sales, row.refId)
    if (row.type !== 'sale.complete' || sale?.type !== 'SALE') return row
    const customer = findById(state.customers, sale.customerId)?.name
    return { ...row, total: sale.total, ...(sale.number && { number: sale.number }), ...(customer && { customer }) }
  })
}

/** Tells whether the server once had a command of another till. It can't have lost what only the room has heard of. */
function createIsTaken({ relay, deviceId }: Envelope) {
  const waiting = new Set(relay?.peers?.map(({ id }) => id))
  // The notes of a command stand before it, with its name in theirs.
  return ({ id, deviceId: from }: AuditRow) => from !== deviceId && !id.includes(':') && !waiting.has(id)
}

/** A table's orders come back with any till of its room, money only with its own. */
const isOwnToBring = ({ type }: ClientCommand) => !accessSpec(type)?.relayed?.carried

/**
 * The last commands that the server had of this device, and of others. One that lacks them was put back from a copy, and judges
 * nothing before it has again what came first.
 */
export function lastTaken(envelope: Envelope): string[] {
  const { sent = [], state } = envelope
  const last = [sent.at(-1), sent.findLast(isOwnToBring), state.audit?.findLast(createIsTaken(envelope))]
  return [...new Set(last.flatMap((row) => row?.id ?? []))]
}

/** What to ask the server for, once the state that it gives lacks some of it. */
export function toAskFor(envelope: Envelope, pulled: State): string[] {
  const { sent = [], state } = envelope
  const isThere = ({ id }: { id: string }) => rowById(pulled.audit, id) !== undefined
  const own = new Set(sent.map(({ id }) => id))
  const isTaken = createIsTaken(envelope)
  // A till holds some days of the log.
  const [{ at: from } = { at: '' }] = pulled.audit
  const had = state.audit.filter((row) => row.at >= from && (own.has(row.id) || isTaken(row)))
  if ([...sent.slice(-1), ...had].every(isThere)) return []
  const lacking = [...sent, ...state.audit].filter((row) => !isThere(row))
  return [...new Set(lacking.map(({ id }) => id))]
}

/**
 * The shop refused another till's order. Somebody may still sign it again: what was paid or taken off at its table waits.
 */
export function withRefusedOrders(envelope: Envelope, rows: readonly AuditRow[] = [], refused: ReadonlySet<string>) {
  const orders = rows.filter(({ id, type }) => refused.has(id) && accessSpec(type)?.relayed?.creates)
  return withAwaited(
    envelope,
    orders.map(({ id, refId }) => ({ id, table: String(refId), dishes: [] })),
  )
}

/** What this device sent and the server lacks waits again, behind what others have to bring before it. */
export function broughtBack(envelope: Envelope, pulled: State, { known, refused }: Judged, now: string): Envelope {
  const { sent = [], state, outbox, putBack, deviceId } = envelope
  const isThere = ({ id }: ClientCommand) => known.has(id) || rowById(pulled.audit, id) !== undefined
  const lost = sent.filter((command) => !isThere(command))
  const gone = goneOf(envelope, pulled, new Set([...known, ...refused]))
  if (!lost.length && !gone.length) return envelope
  const places = new Map(state.audit.map(({ id }, place) => [id, place]))
  const placeOf = ({ id }: { id: string }) => places.get(id) ?? Number.POSITIVE_INFINITY
  const isBase = createIsBase(state)
  const awaited = gone.filter((row) => row.deviceId !== deviceId)
  const waiting = unionById(lost, outbox)
  const had = new Set(lost.map(({ id }) => id))
  // A bill that was divided off comes back with the table that it was taken from.
  const ofBills = new Map<unknown, string[]>()
  const behind = waiting.map((command) => {
    const names = namedIn(command)
    const bases = awaited.filter((row) => placeOf(row) < placeOf(command) && isBase(row, names)).map(({ id }) => id)
    // What the server had again, and lost once more, has a new order: with the old one, tills would await each other.
    const before = had.has(command.id) ? [] : (putBack?.behind[command.id] ?? [])
    const all = [...new Set([...before, ...bases, ...names.flatMap((name) => ofBills.get(name) ?? [])])]
    if (command.type === 'ticket.split') ofBills.set(command.data.newId, all)
    return [command.id, all]
  })
  return {
    ...withRefusedOrders(envelope, state.audit, refused),
    // The catalogues of these commands may be gone from here too: today's prices must never stand in for them.
    ...withMoneyOf({ ...envelope, outbox: waiting }, lost),
    sent: sent.filter(isThere),
    outbox: waiting,
    putBack: {
      at: now,
      behind: Object.fromEntries(behind),
      again: [...new Set([...(putBack?.again ?? []), ...had])],
      gone: unionById(putBack?.gone, gone),
    },
  }
}

/** Whether other tills have yet to bring what the server lacks: nothing is past until then, nor paid elsewhere. */
export const isComingBack = ({ putBack, deviceId }: Envelope, now: string): boolean =>
  Boolean(putBack?.gone.some((row) => row.deviceId !== deviceId) && ageOf(putBack, now) < PATIENCE)

/** Begins the wait anew where somebody has put a fast clock right since: else it would last until that time, and longer. */
export const beganBy = (envelope: Envelope, now: string): Envelope =>
  envelope.putBack && envelope.putBack.at > now ? { ...envelope, putBack: { ...envelope.putBack, at: now } } : envelope

/** What nobody has brought again by now. People have to know of it. */
export const missingThere = (envelope: Envelope | null, now: string): readonly GoneRow[] =>
  envelope && !isComingBack(envelope, now) ? (envelope.putBack?.gone ?? []) : []

/** Without what other tills have brought again, or were refused. */
export function withoutGone(envelope: Envelope, ids: ReadonlySet<string>): Envelope {
  const { putBack, ...rest } = envelope
  const gone = putBack?.gone.filter(({ id }) => !ids.has(id)) ?? []
  return putBack && (gone.length || envelope.outbox.some(({ id }) => putBack.behind[id]))
    ? { ...rest, putBack: { ...putBack, gone } }
    : rest
}

/** What others have to bring before a command of this device. */
export function basesOf({ putBack, deviceId }: Envelope, command: ClientCommand): readonly string[] {
  const names = namedIn(command)
  const isBase = (row: GoneRow) => row.deviceId !== deviceId && row.refId !== null && names.includes(row.refId)
  return putBack?.behind[command.id] ?? putBack?.gone.filter(isBase).map(({ id }) => id) ?? []
}

/** What the shop refused because another till, switched off then, had yet to bring what comes before it. */
export const refusedBehind = (envelope: Envelope, ids: ReadonlySet<string>): RejectedRow[] =>
  (envelope.rejected ?? []).filter((row) => !isDecided(row) && basesOf(envelope, row.command).some((id) => ids.has(id)))
