import { findById } from '../../shared/core/validate.ts'
import type { BasketLine } from '../../shared/sale/rows.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import { accessSpec } from '../../shared/state/command-table.ts'
import { lineChanges, MOVED_CODES, PAY_COMMANDS, paidLines, ticketsHolding } from '../../shared/tickets/table-work.ts'
import { ticketClaim } from '../../shared/tickets/ticket-claim.ts'
import { OWN_CARRIED } from '../../shared/wire/own-words.ts'
import type { Envelope, RejectedRow, TakenEntry } from './envelope.ts'
import { paysBill } from './refused/past-refusals.ts'
import { canResend } from './refused/send-again.ts'
import { canSignAgain, isAwaitingPin } from './refused/sign-again.ts'
import { isAwaitingOrder, isBroughtAgain } from './relay/layer.ts'
import { isRelayed, neededKeys, slipWriter, touchedKeys } from './relay/routing.ts'
import { unionById } from './store/writes.ts'
import { isBeingRestored, prerequisitesOf, referencesIn } from './sync/put-back.ts'
import { rebaseOrder } from './sync/rebase.ts'

/**
 * Tells why commands wait although the device is online. Queued ones wait for earlier commands of other tills, and
 * refused ones until they can be sent again. An example: `shared/tickets/late-tills.md`.
 */

export type WaitReason =
  /** The server was restored from a copy, and lacks an earlier command of another till. */
  | 'lost'
  /** Another till took money at that table and hasn't sent it yet. */
  | 'money'
  /** The server doesn't have the order yet, which another till took. */
  | 'order'
  /** A colleague has claimed the table for some minutes. */
  | 'claim'
  /** The split that creates its bill was refused, and is sent again first. */
  | 'bill'
  /** The author has to enter their PIN. */
  | 'pin'

export type FindWaitReason = (command: Pick<ClientCommand, 'id'>) => WaitReason | null

/**
 * Until other tills have sent earlier commands, nobody can tell whether this refused one still matters. Refused
 * commands never wait for `money`.
 */
export const isRefusalAwaitingOthers = (reason: WaitReason | null): boolean => reason === 'lost' || reason === 'order'

/** `isLate` returns whether a payment of another till is no longer waited for. */
export function createWaitReasons(
  envelope: Envelope,
  now: string,
  isLate: (id: string) => boolean = () => false,
): FindWaitReason {
  // Computed on demand, since each goes through the whole queue and refusals need neither.
  let awaitingLost: ReadonlySet<string> | undefined
  let awaitingMoney: ReadonlySet<string> | undefined
  let awaitingSlip: ReadonlySet<string> | undefined
  return ({ id }) => {
    const refused = findById(envelope.rejected, id)
    if (refused) return refusedWaitReason(envelope, refused, now)
    awaitingLost ??= idsAwaitingLost(envelope, now)
    if (awaitingLost.has(id)) return 'lost'
    awaitingMoney ??= idsAwaitingMoney(envelope, isLate)
    if (awaitingMoney.has(id)) return 'money'
    awaitingSlip ??= idsAwaitingSlip(envelope, isLate)
    return awaitingSlip.has(id) ? 'order' : null
  }
}

function refusedWaitReason(envelope: Envelope, row: RejectedRow, now: string): WaitReason | null {
  if (isAwaitingOrder(envelope, row.command)) return 'order'
  if (awaitsLost(envelope, row.command)) return 'lost'
  if (isClaimed(envelope, row, now)) return 'claim'
  if (awaitsBill(envelope, row, now)) return 'bill'
  return canSignAgain(envelope.state, row) ? 'pin' : null
}

// ---------- queued commands ----------

/**
 * If another till took money at a table and the server doesn't know, it would refuse later commands at that table. They
 * wait, with everything that depends on them, but not forever. A table where only a share was paid can go on ordering.
 */
function idsAwaitingMoney(envelope: Envelope, isLate: (id: string) => boolean): ReadonlySet<string> {
  const { outbox, relay, deviceId } = envelope
  const peers = (relay?.peers ?? []).filter(({ unproven }) => !unproven)
  const isMoney = ({ id, from, cmd }: TakenEntry) => {
    const relayed = accessSpec(cmd.type)?.relayed
    return from !== deviceId && relayed?.atomic === true && !relayed.carried && !isLate(id)
  }
  const awaitedKeys = new Set<string>()
  const shareKeys = new Set<string>()
  const waiting = new Set<string>()
  if (!peers.some(isMoney)) return waiting
  const entries = new Map(peers.map((entry) => [entry.id, entry]))
  /** Also notes what the command touches, so that later ones there wait, too. */
  const markIfWaiting = (command: ClientCommand, mustWait = false) => {
    const keys = neededKeys(command, entries.get(command.id)?.tables)
    const { saleId, shiftId, customerId } = command.data
    const needs = [...keys, command.catalogVersion, ...[saleId, shiftId, customerId].map((id) => `t:${id}`)]
    const { atomic, partialPayment } = accessSpec(command.type)?.relayed ?? {}
    const isAwaited = (key = '') => awaitedKeys.has(key) || (atomic && shareKeys.has(key))
    if (!mustWait && !needs.some(isAwaited)) return
    waiting.add(command.id)
    for (const key of keys) (partialPayment ? shareKeys : awaitedKeys).add(key)
  }
  let next = 0
  let isAnyWaiting = false
  const markWaitingInOutbox = (end: number) => {
    for (; next < end; next++) {
      const command = outbox[next] as ClientCommand
      // Closing a shift or switching off a dish must follow earlier sales.
      markIfWaiting(command, isAnyWaiting && !isRelayed(command.type))
      isAnyWaiting ||= waiting.has(command.id)
    }
  }
  const places = new Map(outbox.map(({ id }, place) => [id, place]))
  // The server had these before the other till's payment, which may be waiting for them.
  const isLater = ({ id }: ClientCommand) => !isBroughtAgain(envelope, id)
  markWaitingInOutbox(outbox.some(isLater) ? outbox.findIndex(isLater) : outbox.length)
  for (const entry of peers) {
    if (entry.from === deviceId) markWaitingInOutbox((places.get(entry.id) ?? -1) + 1)
    else markIfWaiting(entry.cmd, isMoney(entry))
  }
  markWaitingInOutbox(outbox.length)
  return waiting
}

/** Changes of slips that a third-party server accepts only from their own till. Until then, it would refuse them. */
function idsAwaitingSlip({ state, outbox, relay, deviceId }: Envelope, isLate: (id: string) => boolean): Set<string> {
  const peers = state.thirdParty ? (relay?.peers ?? []) : []
  const isAwaited = ({ id, from, cmd }: TakenEntry) =>
    from !== deviceId && OWN_CARRIED.includes(cmd.type) && !isLate(id)
  const writers = new Set(peers.filter(isAwaited).map(({ id }) => id))
  const commands = [...outbox, ...peers.map(({ cmd }) => cmd)]
  return new Set(commands.filter((command) => writers.has(slipWriter(command))).map(({ id }) => id))
}

/** Commands that wait for other tills after the server was restored, and all later commands at the same tables. */
function idsAwaitingLost(envelope: Envelope, now: string): Set<string> {
  const waiting = new Set<string>()
  if (!isBeingRestored(envelope, now)) return waiting
  const goneIds = new Set(envelope.putBack?.gone.map(({ id }) => id))
  const touched = new Set<unknown>()
  const drawers = new Set<unknown>()
  let hasWaitingClose = false
  // Commands of other tills may depend on them too, and would be sent along.
  for (const command of unionById(rebaseOrder(envelope), envelope.outbox)) {
    const { type, data } = command
    const isWaiting = prerequisitesOf(envelope, command).some((id) => goneIds.has(id))
    // A shift is closed after its last payment, and the next one opened after that.
    const isLateClose = type === 'shift.close' && drawers.has(data.id)
    const isLateOpen = type === 'shift.open' && hasWaitingClose
    if (!isWaiting && !isLateClose && !isLateOpen && !referencesIn(command).some((name) => touched.has(name))) continue
    waiting.add(command.id)
    drawers.add(data.shiftId)
    hasWaitingClose ||= type === 'shift.close'
    for (const key of touchedKeys(command)) touched.add(key.slice(2))
  }
  return waiting
}

// ---------- refused commands ----------

/** Dishes that were paid, or removed without adding others. */
function settledDishes(command: ClientCommand): BasketLine[] {
  const { type, data } = command
  if (type === 'sale.complete') return data.ticketId == null ? [] : paidLines(data)
  const { added, removed } = lineChanges(command)
  return ['ticket.save', 'ticket.delete'].includes(type) && !added.length ? removed : []
}

/**
 * True if a payment or removal waits for a table that another till has to send again. Sent before that, or dropped, it
 * would leave its dishes to be paid once the table is back.
 */
function awaitsLost(envelope: Envelope, command: ClientCommand): boolean {
  const isAwaited = (id: string) => envelope.putBack?.gone.some((row) => row.id === id)
  if (!prerequisitesOf(envelope, command).some(isAwaited)) return false
  // A later order may have opened the table without these dishes.
  return settledDishes(command).some((dish) => !ticketsHolding(envelope.state, command.data.id, [dish]).length)
}

const isClaimed = ({ state }: Envelope, { command: { data }, code }: RejectedRow, now: string): boolean =>
  code === 'TICKET_CLAIMED' &&
  state.tickets.some((row) => [data.id, data.targetId, data.ids].flat().includes(row.id) && ticketClaim(row, now))

/**
 * True if a sale waits for the split that creates its bill, which needs a PIN or was refused a second time. The first
 * time, both are sent again together, so that nobody finds the bill unpaid.
 */
function awaitsBill(envelope: Envelope, { command, code }: RejectedRow, now: string): boolean {
  const { state, rejected = [] } = envelope
  const { ticketId } = command.data
  if (!PAY_COMMANDS.includes(command.type) || !MOVED_CODES.includes(code)) return false
  const isRetriedSplit = (row: RejectedRow) =>
    row.command.type === 'ticket.split' &&
    row.followed &&
    paysBill(command, row.command.data.newId) &&
    canResend(envelope, row) &&
    !isClaimed(envelope, row, now)
  return (
    rejected.some(isRetriedSplit) || (!findById(state.tickets, ticketId) && isAwaitingPin(envelope, String(ticketId)))
  )
}
