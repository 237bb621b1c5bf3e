import { omit } from '../../../shared/core/json.ts'
import { rowById } from '../../../shared/core/row-index.ts'
import { findById } from '../../../shared/core/validate.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import { accessSpec } from '../../../shared/state/command-table.ts'
import type { AuditRow, State } from '../../../shared/state/model.ts'
import { commandOfVersion } from '../../../shared/wire/catalogue-changes.ts'
import { isTransient } from '../../../shared/wire/transient-commands.ts'
import { type Envelope, type GoneRow, isSettled, type RejectedRow } from '../envelope.ts'
import { withProof } from '../pin-crypto.ts'
import { withMoneyOf } from '../refused/quarantine.ts'
import { withAwaited } from '../relay/layer.ts'
import { slipWriter } from '../relay/routing.ts'
import { unionById } from '../store/writes.ts'

/**
 * A shop server that was restored from a copy lacks what came after it. Each till remembers what it sent and sends it
 * again, table by table in the original order: otherwise a sale could arrive before the order that it pays, and be
 * refused. An example: `shared/tickets/late-tills.md`.
 */

const HOUR_MS = 3_600_000
/** Longer than the time between two nightly copies. */
const RETENTION_MS = 36 * HOUR_MS
/** Kept at any age, since clocks may be wrong and small shops copy rarely. */
const MIN_REMEMBERED = 500
/** In characters. Commands with photos are too large to keep. */
const MAX_COMMAND_LENGTH = 50_000
/** After this, other tills no longer wait for one that is switched off. */
const MAX_WAIT_MS = HOUR_MS / 2

const ageOf = ({ at }: { at: string }, now: string) => Date.parse(now) - Date.parse(at)

/** The accepted commands to keep, with proofs in place of their grants. */
export function commandsToRemember(
  batch: readonly ClientCommand[],
  accepted: readonly string[],
): Promise<ClientCommand[]> {
  const isKept = (command: ClientCommand) =>
    !isTransient(command) && JSON.stringify(command).length < MAX_COMMAND_LENGTH
  return Promise.all(batch.filter((command) => accepted.includes(command.id) && isKept(command)).map(withProof))
}

/** A short PIN can be found from its hash in minutes, and whoever works at a till can read what it stores. */
export const withoutPin = (command: ClientCommand): ClientCommand =>
  command.data.pinHash ? { ...command, data: omit(command.data, ['pinHash', 'pinSalt', 'pinIterations']) } : command

/** Returns `sent` with the added commands and without old ones. Empty if none were added. */
export function withSent({ sent = [], principal }: Envelope, added: readonly ClientCommand[], now: string) {
  const [oldest] = sent
  // Cut rarely, since all rows behind the cut are stored again.
  const isLong = oldest && sent.length > 2 * MIN_REMEMBERED && ageOf(oldest, now) > 2 * RETENTION_MS
  const isRecent = (command: ClientCommand, index: number) =>
    index >= sent.length - MIN_REMEMBERED || ageOf(command, now) < RETENTION_MS
  const recent = isLong ? sent.filter(isRecent) : sent
  return added.length ? { sent: unionById(recent, principal?.kind === 'device' ? added.map(withoutPin) : added) } : {}
}

/** Everything that a command refers to: tables, a shift, a refunded sale, a catalogue, an order. */
export const referencesIn = (command: ClientCommand): unknown[] => [
  ...Object.values(command.data).flat(),
  commandOfVersion(command.catalogVersion ?? ''),
  slipWriter(command),
]

/** The returned function tells if the server needs a row before it can accept a command with these references. */
function createPrerequisiteCheck({ kitchenOrders = [], ticketPayments = [], shifts = [], audit = [] }: State) {
  const owners = new Map<string | null, string | null>([
    ...kitchenOrders.map(({ id, sendId = id, ticketId }) => [sendId, ticketId] as const),
    ...ticketPayments.map(({ id, ticketId }) => [id, ticketId] as const),
    // A colleague may have closed the shift before its cashier opened the next one.
    ...shifts.map(({ id, staffId }) => [id, staffId] as const),
    // A split is logged under the divided bill, and its new bill in a note.
    ...audit.flatMap(({ id, type, refId }) =>
      type === 'ticket.split' && id.includes(':') ? [[id.slice(0, id.indexOf(':')), refId] as const] : [],
    ),
  ])
  return ({ id, refId, type, data }: AuditRow, names: readonly unknown[]): boolean => {
    const subjects = [id, refId, owners.get(id), owners.get(refId), ...((data?.tables ?? []) as string[])]
    // A merge doesn't log which tables it joined.
    return type.endsWith('.merge') || subjects.some((name) => name && names.includes(name))
  }
}

/** True if a row changed the PIN or the rights of a member who signed a command. With the former ones, it is refused. */
const changesRights = ({ entity, refId }: AuditRow, { actor, approval }: ClientCommand): boolean =>
  entity === 'roles' || (entity === 'staff' && (refId === actor || refId === approval?.staffId))

/** The server's answer about commands: those that it has, and those that it refused. */
export interface JudgedIds {
  known: ReadonlySet<string>
  refused: ReadonlySet<string>
}

/** Rows that the server lost and this device can't send again, with the amounts of sales. */
function findGoneRows(envelope: Envelope, pulled: State, judged: ReadonlySet<string>): GoneRow[] {
  const { state, relay, sent = [], outbox, rejected = [] } = envelope
  const localIds = new Set([...(relay?.peers ?? []), ...sent, ...outbox, ...rejected].map(({ id }) => id))
  // Some commands log notes, whose ids begin with the command's id and a colon.
  const isNote = ({ id }: AuditRow) =>
    id.includes(':') && rowById(state.audit, id.slice(0, id.indexOf(':'))) !== undefined
  const isGone = (row: AuditRow) =>
    !rowById(pulled.audit, row.id) && !judged.has(row.id) && !localIds.has(row.id) && !isTransient(row) && !isNote(row)
  return state.audit.filter(isGone).map((row) => {
    const sale = rowById(state.sales, row.refId)
    if (row.type !== 'sale.complete' || sale?.type !== 'SALE') return row
    const customer = findById(state.customers, sale.customerId)?.name
    return { ...row, total: sale.total, ...(sale.number && { number: sale.number }), ...(customer && { customer }) }
  })
}

/**
 * The returned function tells if the server once had a command of another till. Commands known only in the room don't
 * count.
 */
function createTakenCheck({ relay, deviceId }: Envelope) {
  const waiting = new Set(relay?.peers?.map(({ id }) => id))
  // Notes are logged before their command, with its id and a colon.
  return ({ id, deviceId: from }: AuditRow) => from !== deviceId && !id.includes(':') && !waiting.has(id)
}

/** Any till in the room can send a table's orders again, but only the till that took money can send that. */
const isBroughtByAuthor = ({ type }: ClientCommand) => !accessSpec(type)?.relayed?.carried

/**
 * The last commands that the server accepted, from this device and from others. If it lacks them, it was restored from
 * a copy, and accepts and refuses nothing until it has the earlier commands again.
 */
export function lastAcceptedIds(envelope: Envelope): string[] {
  const { sent = [], state } = envelope
  const last = [sent.at(-1), sent.findLast(isBroughtByAuthor), state.audit?.findLast(createTakenCheck(envelope))]
  return [...new Set(last.flatMap((row) => row?.id ?? []))]
}

/** Commands that are missing in the pulled state, if the server was restored from a copy. */
export function idsToAskFor(envelope: Envelope, pulled: State): string[] {
  const { sent = [], state } = envelope
  const isThere = ({ id }: { id: string }) => rowById(pulled.audit, id) !== undefined
  const sentIds = new Set(sent.map(({ id }) => id))
  const isTaken = createTakenCheck(envelope)
  // The pulled log only covers some days.
  const [{ at: oldest } = { at: '' }] = pulled.audit
  const takenRows = state.audit.filter((row) => row.at >= oldest && (sentIds.has(row.id) || isTaken(row)))
  if ([...sent.slice(-1), ...takenRows].every(isThere)) return []
  const lacking = [...sent, ...state.audit].filter((row) => !isThere(row))
  return [...new Set(lacking.map(({ id }) => id))]
}

/**
 * Keeps refused orders of other tills as awaited, since they may be signed again. Payments and removals at their tables
 * wait for them.
 */
export function withRefusedOrders(envelope: Envelope, rows: readonly AuditRow[] = [], refused: ReadonlySet<string>) {
  const orders = rows.filter(({ id, type }) => refused.has(id) && accessSpec(type)?.relayed?.opensTicket)
  return withAwaited(
    envelope,
    orders.map(({ id, refId }) => ({ id, table: String(refId), dishes: [] })),
  )
}

/** Queues lost commands of this device again, each behind the rows that other tills have to bring first. */
export function requeueLost(envelope: Envelope, pulled: State, { known, refused }: JudgedIds, now: string): Envelope {
  const { sent = [], state, outbox, putBack, deviceId } = envelope
  const isThere = ({ id }: ClientCommand) => known.has(id) || rowById(pulled.audit, id) !== undefined
  const lost = sent.filter((command) => !isThere(command))
  const gone = findGoneRows(envelope, pulled, new Set([...known, ...refused]))
  if (!lost.length && !gone.length) return envelope
  const places = new Map(state.audit.map(({ id }, place) => [id, place]))
  const placeOf = ({ id }: { id: string }) => places.get(id) ?? Number.POSITIVE_INFINITY
  const isPrerequisite = createPrerequisiteCheck(state)
  const awaited = gone.filter((row) => row.deviceId !== deviceId)
  const waiting = unionById(lost, outbox)
  const lostIds = new Set(lost.map(({ id }) => id))
  // A split bill needs whatever its original table needs.
  const prerequisitesOfBill = new Map<unknown, string[]>()
  const behind = waiting.map((command) => {
    const references = referencesIn(command)
    const prerequisites = awaited
      .filter((row) => placeOf(row) < placeOf(command))
      .filter((row) => isPrerequisite(row, references) || changesRights(row, command))
      .map(({ id }) => id)
    // A command that was lost twice has a new order. With the old one, tills would wait for each other.
    const earlier = lostIds.has(command.id) ? [] : (putBack?.behind[command.id] ?? [])
    const ids = [
      ...new Set([...earlier, ...prerequisites, ...references.flatMap((name) => prerequisitesOfBill.get(name) ?? [])]),
    ]
    if (command.type === 'ticket.split') prerequisitesOfBill.set(command.data.newId, ids)
    return [command.id, ids]
  })
  return {
    ...withRefusedOrders(envelope, state.audit, refused),
    // Their catalogues may be gone here too, and today's prices must not replace them.
    ...withMoneyOf({ ...envelope, outbox: waiting }, lost),
    sent: sent.filter(isThere),
    outbox: waiting,
    putBack: {
      at: now,
      behind: Object.fromEntries(behind),
      again: [...new Set([...(putBack?.again ?? []), ...lostIds])],
      gone: unionById(putBack?.gone, gone),
    },
  }
}

/**
 * True while other tills may still send what a restored server lacks. Until they have, nothing counts as outdated or as
 * paid elsewhere.
 */
export const isBeingRestored = ({ putBack, deviceId }: Envelope, now: string): boolean =>
  Boolean(putBack?.gone.some((row) => row.deviceId !== deviceId) && ageOf(putBack, now) < MAX_WAIT_MS)

/** Restarts a wait that began in the future, before a fast clock was corrected. */
export const restartFutureWait = (envelope: Envelope, now: string): Envelope =>
  envelope.putBack && envelope.putBack.at > now ? { ...envelope, putBack: { ...envelope.putBack, at: now } } : envelope

/** Rows that no till has sent again in time, to be shown to people. */
export const missingRows = (envelope: Envelope | null, now: string): readonly GoneRow[] =>
  envelope && !isBeingRestored(envelope, now) ? (envelope.putBack?.gone ?? []) : []

/** Removes rows that other tills have sent again, or that were refused. */
export function withoutGone(envelope: Envelope, ids: ReadonlySet<string>): Envelope {
  const { putBack, ...rest } = envelope
  const gone = putBack?.gone.filter(({ id }) => !ids.has(id)) ?? []
  return putBack && (gone.length || envelope.outbox.some(({ id }) => putBack.behind[id]))
    ? { ...rest, putBack: { ...putBack, gone } }
    : rest
}

/** Ids of rows that other tills have to send before this command. */
export function prerequisitesOf({ putBack, deviceId }: Envelope, command: ClientCommand): readonly string[] {
  const references = referencesIn(command)
  const isPrerequisite = (row: GoneRow) =>
    row.deviceId !== deviceId && ((row.refId !== null && references.includes(row.refId)) || changesRights(row, command))
  return putBack?.behind[command.id] ?? putBack?.gone.filter(isPrerequisite).map(({ id }) => id) ?? []
}

/** Commands that were refused because another till, which was off, hadn't sent these rows before. */
export const refusedWithout = (envelope: Envelope, ids: ReadonlySet<string>): RejectedRow[] =>
  (envelope.rejected ?? []).filter(
    (row) => !isSettled(row) && prerequisitesOf(envelope, row.command).some((id) => ids.has(id)),
  )
