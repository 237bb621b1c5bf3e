import { findById } from '../../shared/core/validate.ts'
import type { BasketLine } from '../../shared/sale/rows.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import { accessSpec } from '../../shared/state/command-table.ts'
import { lineChanges, MOVED_CODES, PAY_COMMANDS, paidLines, ticketsHolding } from '../../shared/tickets/table-work.ts'
import { ticketClaim } from '../../shared/tickets/ticket-claim.ts'
import type { Envelope, RejectedRow, TakenEntry } from './envelope.ts'
import { paysOf } from './refused/past-refusals.ts'
import { followsItself } from './refused/send-again.ts'
import { canSignAgain, isUnsigned } from './refused/sign-again.ts'
import { awaitsOrder, isBroughtAgain } from './relay/layer.ts'
import { isRelayed, neededKeys, touchedKeys } from './relay/routing.ts'
import { unionById } from './store/writes.ts'
import { basesOf, isComingBack, namedIn } from './sync/put-back.ts'
import { rebaseOrder } from './sync/rebase.ts'

/**
 * Why work of this device waits, though it has its network. What is in the queue waits until other tills have told the shop
 * what comes before it; what the shop refused, until it can go again. An example: `shared/tickets/late-tills.md`.
 */

export type Wait =
  /** The shop was put back from a copy, and lacks what another till did before. */
  | 'lost'
  /** Another till took money at that table, and has yet to tell the shop. */
  | 'money'
  /** It is about an order of another till, of which the shop has yet to hear. */
  | 'order'
  /** A colleague holds its table for some minutes. */
  | 'claim'
  /** It pays a bill that was divided off and refused, and that is judged once more. */
  | 'bill'
  /** Its author's PIN sends it again. */
  | 'pin'

export type WhyWaits = (command: Pick<ClientCommand, 'id'>) => Wait | null

/** Whether others have yet to bring what it builds on: nobody can tell before that whether it still matters. */
export const isEarly = (wait: Wait | null): boolean => wait === 'lost' || wait === 'order'

/** `isLate` tells of money for which nobody waits any longer. */
export function createWhyWaits(
  envelope: Envelope,
  now: string,
  isLate: (id: string) => boolean = () => false,
): WhyWaits {
  // Each of the two goes through the whole queue: whoever asks about a refusal needs neither.
  let early: ReadonlySet<string> | undefined
  let behind: ReadonlySet<string> | undefined
  return ({ id }) => {
    const refused = findById(envelope.rejected, id)
    if (refused) return whyRefusedWaits(envelope, refused, now)
    early ??= behindLost(envelope, now)
    if (early.has(id)) return 'lost'
    behind ??= behindMoney(envelope, isLate)
    return behind.has(id) ? 'money' : null
  }
}

function whyRefusedWaits(envelope: Envelope, row: RejectedRow, now: string): Wait | null {
  if (awaitsOrder(envelope, row.command)) return 'order'
  if (awaitsLost(envelope, row.command)) return 'lost'
  if (isClaimed(envelope, row, now)) return 'claim'
  if (awaitsBill(envelope, row, now)) return 'bill'
  return canSignAgain(envelope.state, row) ? 'pin' : null
}

// ---------- in the queue ----------

/**
 * Another till took money at a table, and the server hasn't heard of it. It would refuse what this till did there afterwards,
 * and what followed that: all of it waits, but not for ever. A table that paid only a share goes on ordering.
 */
function behindMoney(envelope: Envelope, isLate: (id: string) => boolean): ReadonlySet<string> {
  const { outbox, relay, deviceId } = envelope
  const peers = (relay?.peers ?? []).filter(({ unproven }) => !unproven)
  const isMoney = ({ id, from, cmd }: TakenEntry) => {
    const relayed = accessSpec(cmd.type)?.relayed
    return from !== deviceId && relayed?.atomic === true && !relayed.carried && !isLate(id)
  }
  const awaited = new Set<string>()
  const withShare = new Set<string>()
  const waiting = new Set<string>()
  if (!peers.some(isMoney)) return waiting
  const entries = new Map(peers.map((entry) => [entry.id, entry]))
  const judge = (command: ClientCommand, waits = false) => {
    const keys = neededKeys(command, entries.get(command.id)?.tables)
    const { saleId, shiftId, customerId } = command.data
    const needs = [...keys, command.catalogVersion, ...[saleId, shiftId, customerId].map((id) => `t:${id}`)]
    const { atomic, share } = accessSpec(command.type)?.relayed ?? {}
    const isAwaited = (key = '') => awaited.has(key) || (atomic && withShare.has(key))
    if (!waits && !needs.some(isAwaited)) return
    waiting.add(command.id)
    for (const key of keys) (share ? withShare : awaited).add(key)
  }
  let next = 0
  let waits = false
  const judgeOwn = (upTo: number) => {
    for (; next < upTo; next++) {
      const command = outbox[next] as ClientCommand
      // A shift is closed, and a dish switched off, after what was sold before.
      judge(command, waits && !isRelayed(command.type))
      waits ||= waiting.has(command.id)
    }
  }
  const places = new Map(outbox.map(({ id }, place) => [id, place]))
  // The server had these before the others' money: that till may await them.
  const isLater = ({ id }: ClientCommand) => !isBroughtAgain(envelope, id)
  judgeOwn(outbox.some(isLater) ? outbox.findIndex(isLater) : outbox.length)
  for (const entry of peers) {
    if (entry.from === deviceId) judgeOwn((places.get(entry.id) ?? -1) + 1)
    else judge(entry.cmd, isMoney(entry))
  }
  judgeOwn(outbox.length)
  return waiting
}

/** What waits until other tills have brought what comes before it, with all that was done at the same tables since. */
function behindLost(envelope: Envelope, now: string): Set<string> {
  const early = new Set<string>()
  if (!isComingBack(envelope, now)) return early
  const gone = new Set(envelope.putBack?.gone.map(({ id }) => id))
  const touched = new Set<unknown>()
  const drawers = new Set<unknown>()
  let isUncounted = false
  // What others did in the room may build on it too, and would come with what this till did there.
  for (const command of unionById(rebaseOrder(envelope), envelope.outbox)) {
    const { type, data } = command
    const isEarly = basesOf(envelope, command).some((id) => gone.has(id))
    // A drawer is counted after what went into it, and the next one opened after that.
    const isCounted = type === 'shift.close' && drawers.has(data.id)
    const isNext = type === 'shift.open' && isUncounted
    if (!isEarly && !isCounted && !isNext && !namedIn(command).some((name) => touched.has(name))) continue
    early.add(command.id)
    drawers.add(data.shiftId)
    isUncounted ||= type === 'shift.close'
    for (const key of touchedKeys(command)) touched.add(key.slice(2))
  }
  return early
}

// ---------- refused ----------

/** The dishes that guests paid, or that somebody took off a table without adding others. */
function dishesLeft(command: ClientCommand): BasketLine[] {
  const { type, data } = command
  if (type === 'sale.complete') return data.ticketId == null ? [] : paidLines(data)
  const { added, removed } = lineChanges(command)
  return ['ticket.save', 'ticket.delete'].includes(type) && !added.length ? removed : []
}

/**
 * What was paid or taken off a table that another till has yet to bring back: sent without it, or forgotten, it would have
 * its guests pay for that once the table comes.
 */
function awaitsLost(envelope: Envelope, command: ClientCommand): boolean {
  const isAwaited = (id: string) => envelope.putBack?.gone.some((row) => row.id === id)
  if (!basesOf(envelope, command).some(isAwaited)) return false
  // A later round may have opened the table without them.
  return dishesLeft(command).some((dish) => !ticketsHolding(envelope.state, command.data.id, [dish]).length)
}

/** The table is free once some minutes are over. */
const isClaimed = ({ state }: Envelope, { command: { data }, code }: RejectedRow, now: string): boolean =>
  code === 'TICKET_CLAIMED' &&
  state.tickets.some((row) => [data.id, data.targetId, data.ids].flat().includes(row.id) && ticketClaim(row, now))

/**
 * Whether a sale waits for its bill, which needs a PIN or was refused twice and is judged once more. The first time both go
 * together, so that nobody else finds the bill unpaid.
 */
function awaitsBill(envelope: Envelope, { command, code }: RejectedRow, now: string): boolean {
  const { state, rejected = [] } = envelope
  const { ticketId } = command.data
  if (!PAY_COMMANDS.includes(command.type) || !MOVED_CODES.includes(code)) return false
  const isTried = (row: RejectedRow) =>
    row.command.type === 'ticket.split' &&
    row.followed &&
    paysOf(command, row.command.data.newId) &&
    followsItself(envelope, row) &&
    !isClaimed(envelope, row, now)
  return rejected.some(isTried) || (!findById(state.tickets, ticketId) && isUnsigned(envelope, String(ticketId)))
}
