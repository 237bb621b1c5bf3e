import { rowsBetween } from '../../../shared/core/row-index.ts'
import { findById } from '../../../shared/core/validate.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import type { AuditRow } from '../../../shared/state/model.ts'
import { isOpeningOrder, KITCHEN_COMMANDS } from '../../../shared/tickets/table-work.ts'
import { isTransient } from '../../../shared/wire/transient-commands.ts'
import type { EngineRules } from '../engine-rules.ts'
import type { Envelope, TakenEntry } from '../envelope.ts'
import { quarantine } from '../refused/quarantine.ts'
import type { Position, Verdict } from '../relay/client.ts'
import {
  applyFromAnyTill,
  type KnownIds,
  NONE_KNOWN,
  nextHubCommand,
  withEntries,
  withLayer,
  withLostCommands,
  withoutRefused,
  withTables,
} from '../relay/layer.ts'
import { isUnreachable, type RelayError, type RelaySnapshot, unreachable } from '../relay/protocol.ts'
import { isRelayed, type RelayMode, relayRoute } from '../relay/routing.ts'
import type { Writes } from '../store/writes.ts'
import type { ServerRequest } from '../transport.ts'
import { createWaitReasons, type FindWaitReason } from '../wait-reasons.ts'
import { type EnqueueOptions, prepareCommand, withQueuedCommand } from './enqueue.ts'

/** Connects the sync to the relay between the tills of a room: what the hub has to accept first, and what it sends. */

interface AttachedRelay {
  mode(): RelayMode
  /** True if other tills receive commands directly, with or without the internet. */
  isHeard(): boolean
  /** Resolves once the hub has accepted the command. */
  submit(command: ClientCommand): Promise<Verdict>
  /** Requests the hub's tables. */
  resync(): void
  /** Called after each request to the server, with whether it answered. */
  cloud(reached: boolean): void
}

interface RelayHooksDeps extends EngineRules {
  getEnvelope(): Envelope | null
  persist: Writes['persist']
  request: ServerRequest
  now(): string
  /** Called if the hub refused a draft, which is then in the list of refusals. */
  onRefusal(): void
}

const MAX_TRIED = 500
const MAX_ASKED = 1_000
/** Commands wait this long for another till's payment at their table. After that they are sent without it. */
const MONEY_WAIT_MS = 1_800_000
const RETRY_MS = 3_000
const MAX_RETRIES = 3
/** How often tills sync, if nothing happens. */
export const SYNC_MS = 30_000
/** A till that has just started doesn't know since when the hub has been off. */
const HUB_AWAY_MS = 3_600_000

/** The hub refuses a change of tables if the ticket has later dishes. The log names only one ticket of a merge. */
const changesTable = ({ type, refId }: AuditRow, ticketId: unknown): boolean =>
  type === 'restaurant.table.merge' || (type === 'restaurant.table.move' && refId === ticketId)

/** True if another till may have to tell the hub something first. The hub knows tables that were opened before `since`. */
function isFollowUp({ type, data, at }: ClientCommand, envelope: Envelope, since: number): boolean {
  if (type !== 'ticket.lines.add') return KITCHEN_COMMANDS.includes(type)
  const { state, deviceId, sent = [], outbox } = envelope
  const isOfSameTable = (order: ClientCommand) => isOpeningOrder(order) && order.data.id === data.id
  const isKnown = Date.parse(findById(state.tickets, data.id)?.createdAt ?? '') < since
  if (!isKnown) return ![...sent, ...outbox].some(isOfSameTable)
  const earlier = rowsBetween(state.audit, 'at', new Date(since).toISOString(), at)
  return earlier.some((row) => row.deviceId !== deviceId && changesTable(row, data.id))
}

export function createRelayHooks(deps: RelayHooksDeps) {
  const { getEnvelope, persist, apply } = deps
  /** Commands that were sent to the hub and aren't stored here yet. */
  const pendingIds = new Set<string>()
  let relay: AttachedRelay | null = null
  let handover: Promise<void> | null = null
  /** Commands that the current hub has. Another one may never have heard of them. */
  const handedIds = new Set<string>()
  /** When both the hub and the server were last reachable. */
  let lastTogetherAt = Date.parse(deps.now()) - HUB_AWAY_MS
  let isOnline = true
  /** The server was reachable since then, but not the hub. */
  let wasHubAway = false
  let retries = 0
  /**
   * Slips and added dishes wait until the other tills have sent their orders. Otherwise dishes would be sent to the
   * kitchen twice, and a table would have only its later ones.
   */
  let followUpPhase: 'early' | 'waiting' | 'due' = 'early'
  const isHubOutdated = () => wasHubAway && !isOnline
  /** The hub's tables differ from those here, since commands were made without it. */
  let needsResync = false
  /**
   * `open` if entries of the hub had no effect here: guests would be asked again for what they paid. Without the server,
   * the hub's tables correct that. A pull undoes the correction if the server still lacks those entries.
   */
  let missedPhase: 'none' | 'open' | 'corrected' = 'none'

  /** Null during a demo or practice, of which nothing leaves the till. */
  const realEnvelope = (): Envelope | null => {
    const envelope = getEnvelope()
    return envelope?.state && !envelope.demo ? envelope : null
  }
  const mode = (): RelayMode => (realEnvelope() && relay?.mode()) || 'off'

  /** Throws if practice has begun since. */
  const updateReal = (next: (envelope: Envelope) => Envelope): Promise<void> =>
    persist((latest) => {
      if (latest.demo) throw unreachable()
      return next(latest)
    })

  // ---------- own commands ----------

  /** Lists a command that the hub still has to judge, unless its entry has already come back. */
  const withDraft = (envelope: Envelope, id: string) =>
    envelope.relay?.peers?.some((entry) => entry.id === id)
      ? envelope
      : withLayer(envelope, { drafts: [...(envelope.relay?.drafts ?? []), id] })

  /** Queues a command that the hub has accepted, even if it doesn't apply here any more. */
  function withAgreedCommand(latest: Envelope, prepared: ClientCommand, options: EnqueueOptions): Envelope {
    try {
      return withQueuedCommand(latest, prepared, options, deps)
    } catch {
      return { ...latest, outbox: [...latest.outbox, prepared], pullTag: null }
    }
  }

  /** Queues a command once the hub has accepted it, even if it no longer applies here by then. */
  async function enqueueAfterHub(envelope: Envelope, command: ClientCommand, options: EnqueueOptions): Promise<void> {
    const prepared = prepareCommand(envelope, command, options)
    const preparedOptions: EnqueueOptions = { ...options, isPrepared: true }
    // Throws before the other tills see a command that this till refuses.
    withQueuedCommand(envelope, prepared, preparedOptions, deps)
    pendingIds.add(prepared.id)
    try {
      const isOpen = await relay?.submit(prepared).then(
        () => {
          handedIds.add(prepared.id)
          return false
        },
        (error) => {
          // The others may already have the command, so it is stored here too, and sent to the hub again.
          if (!(error as RelayError).isOpen) throw error
          return true
        },
      )
      await persist((latest) => {
        const next = withAgreedCommand(latest, prepared, preparedOptions)
        return isOpen ? withDraft(next, prepared.id) : next
      })
      if (isOpen) void flushRelay()
    } finally {
      pendingIds.delete(prepared.id)
    }
  }

  /** Applies and queues a command. If other tills may know its ticket, the hub decides first. */
  async function enqueue(command: ClientCommand, options: EnqueueOptions = {}): Promise<void> {
    const envelope = realEnvelope()
    const route = envelope ? relayRoute(envelope, command, { mode: mode(), deviceId: envelope.deviceId }) : 'local'
    if (envelope && route === 'authority') return enqueueAfterHub(envelope, command, options)
    await persist((latest) => {
      const next = withQueuedCommand(latest, command, options, deps)
      return route === 'draft' ? withDraft(next, command.id) : next
    })
    if (mode() === 'relay' && isRelayed(command.type)) void flushRelay()
  }

  /** The hub may lack what was done since then. */
  const outdatedSince = () => lastTogetherAt - SYNC_MS

  /**
   * Commands that only the server received: while the hub was off, or faster than the hub. Without the internet, the hub
   * doesn't know them, nor do tills that haven't pulled since.
   */
  function missedByHub({ sent = [] }: Envelope): ClientCommand[] {
    const since = outdatedSince()
    return isOnline ? [] : sent.filter(({ type, at }) => isRelayed(type) && Date.parse(at) > since)
  }

  /**
   * Excludes commands that wait for other tills after a restore of the server: a till that hears them from the hub
   * would bring them too early.
   */
  const nextForHub = (envelope: Envelope, missed: readonly ClientCommand[] = []) => {
    const waitReasonOf = waitReasonsIn(envelope)
    // Skipped in the usual case, since this runs for each command.
    const early = envelope.putBack ? envelope.outbox.filter((command) => waitReasonOf(command) === 'lost') : []
    return nextHubCommand(envelope, [...handedIds, ...early.map(({ id }) => id)], missed)
  }

  /** Returns false if the hub is unreachable, or has to be asked again later. */
  async function handToHub(command: ClientCommand): Promise<boolean> {
    const isDraft = getEnvelope()?.relay?.drafts?.includes(command.id) === true
    const withoutDraft = (latest: Envelope) => ({
      drafts: (latest.relay?.drafts ?? []).filter((id) => id !== command.id),
    })
    try {
      await relay?.submit(command)
      if (isDraft) await updateReal((latest) => withLayer(latest, withoutDraft(latest)))
    } catch (error) {
      if (isUnreachable(error)) return false
      if (isHubOutdated() && retries < MAX_RETRIES && !isTransient(command)) {
        // Another till may not have sent an earlier command yet.
        retries += 1
        setTimeout(() => void flushRelay(), RETRY_MS)
        return false
      }
      const { code = 'COMMAND_REJECTED', message } = error as RelayError
      await updateReal((latest) => {
        const tried = [...(latest.relay?.tried ?? []), command.id].slice(-MAX_TRIED)
        const next = withLayer(latest, { ...withoutDraft(latest), tried })
        return isDraft ? quarantine(next, [{ id: command.id, code, message, status: 409 }], deps.now()) : next
      })
      if (isDraft) {
        needsResync = true
        deps.onRefusal()
      }
    }
    return true
  }

  function delayFollowUps(): void {
    if (followUpPhase === 'waiting') return
    followUpPhase = 'waiting'
    setTimeout(() => {
      followUpPhase = 'due'
      void flushRelay()
    }, RETRY_MS)
  }

  async function handQueueToHub(): Promise<void> {
    needsResync ||= Boolean(realEnvelope()?.relay?.drafts?.length)
    try {
      for (;;) {
        const envelope = mode() === 'relay' ? realEnvelope() : null
        const missed = envelope ? missedByHub(envelope) : []
        const command = envelope && nextForHub(envelope, missed)
        if (!command) break
        if (isHubOutdated() && followUpPhase !== 'due' && isFollowUp(command, envelope, outdatedSince()))
          return delayFollowUps()
        if (!(await handToHub(command))) return
        handedIds.add(command.id)
      }
    } finally {
      // Commands queued from here on start another run.
      handover = null
    }
    const isOutdated = needsResync || (missedPhase === 'open' && !isOnline)
    if (!isOutdated || mode() !== 'relay') return
    needsResync = false
    relay?.resync()
  }

  /** Hands the queue over to the hub. If that is under way, resolves with it. */
  function flushRelay(): Promise<void> {
    handover ??= Promise.resolve().then(handQueueToHub).catch(console.error)
    return handover
  }

  // ---------- the hub's entries ----------

  /** Throws if the command doesn't apply here. */
  function validate(command: ClientCommand): void {
    const envelope = realEnvelope()
    if (!envelope) throw unreachable()
    try {
      applyFromAnyTill(envelope, envelope.state, command, apply)
    } catch (error) {
      // This till's own commands are applied already.
      if ((error as RelayError).code !== 'COMMAND_EXISTS') throw error
    }
  }

  const isPending = (id: string) => pendingIds.has(id)

  /** Applies entries of the hub. With `position`, also saves how far this till is in its log. */
  const ingest = (entries: TakenEntry | readonly TakenEntry[], position?: Position): Promise<void> =>
    updateReal((latest) => {
      const list = [entries].flat() as TakenEntry[]
      const next = withEntries(latest, list, apply, isPending)
      const { missed = 0, peers } = next.relay ?? {}
      // Entries that the server had before are left out, but tables that came from the hub since may lack them.
      const isLeftOut = latest.pullTag === null && list.some(({ id }) => !findById(peers, id))
      if (isLeftOut || missed > (latest.relay?.missed ?? 0)) missedPhase = 'open'
      return position ? withLayer(next, { ...position }) : next
    })

  /** Called before this till joins the room. */
  async function recoverCommands(): Promise<void> {
    handedIds.clear()
    const recover = (envelope: Envelope) => withLostCommands(envelope, apply, isPending)
    const envelope = realEnvelope()
    if (envelope && recover(envelope) !== envelope) await updateReal(recover)
  }

  /** Replaces the tables here by the hub's. */
  async function ingestSnapshot(tables: RelaySnapshot): Promise<void> {
    await updateReal((latest) => withTables(latest, tables))
    if (missedPhase === 'open') missedPhase = 'corrected'
    const envelope = realEnvelope()
    if (envelope && nextForHub(envelope)) needsResync = true
  }

  /** Saves this till's position in the hub's log. */
  const relayPosition = (position: Position) => updateReal((latest) => withLayer(latest, { ...position }))
  /** Starts at the beginning of a new log. The entries stay. */
  async function resetPeers(): Promise<void> {
    handedIds.clear()
    // A new log doesn't tell what happened before.
    missedPhase = 'open'
    // Phones don't hold the shop's log, so they can't tell that tables in the hub's log were paid since.
    needsResync ||= realEnvelope()?.principal?.profile !== undefined
    await updateReal((latest) => withLayer(latest, { lastLseq: 0 }))
  }

  // ---------- state at the server ----------

  /** Since when a reachable server has lacked a command of another till. */
  const missingSince = new Map<string, number>()

  function waitReasonsIn(envelope: Envelope): FindWaitReason {
    const from = Date.parse(deps.now()) - MONEY_WAIT_MS
    return createWaitReasons(envelope, deps.now(), (id) => (missingSince.get(id) ?? from) < from)
  }

  /** Ids of commands that can't be sent yet, including other tills' commands that this one carries. */
  function waitingIds(envelope: Envelope): ReadonlySet<string> {
    const waitReasonOf = waitReasonsIn(envelope)
    const commands = [...envelope.outbox, ...(envelope.relay?.peers ?? [])]
    return new Set(commands.filter(waitReasonOf).map(({ id }) => id))
  }

  let lastWaiting = 0
  let retryMs = RETRY_MS

  /**
   * The delay until the next try to send commands that wait for other tills. It doubles while nothing changes. Null if
   * none wait, or if they have waited long.
   */
  function nextRetryMs(envelope: Envelope): number | null {
    const { size } = waitingIds(envelope)
    retryMs = size === lastWaiting ? retryMs * 2 : RETRY_MS
    lastWaiting = size
    return size && retryMs < SYNC_MS ? retryMs : null
  }

  /** Asks which of these commands the server has, and which it refused. Returns null if it can't tell. */
  async function askJudged(ids: readonly string[]) {
    const [known, refused] = [new Set<string>(), new Set<string>()]
    for (let start = 0; start < ids.length; start += MAX_ASKED) {
      const answer = await deps.request('POST', '/api/relay/known', { ids: ids.slice(start, start + MAX_ASKED) })
      const judged = answer as { known?: string[]; refused?: string[] }
      if (!judged?.known) return null
      for (const id of judged.known) known.add(id)
      for (const id of judged.refused ?? []) refused.add(id)
    }
    return { known, refused }
  }

  /**
   * Asks which of the room's commands the server has, and drops those that it refused. Has to be called before a pull:
   * after it, the answer could include commands that the server has accepted since, and that the pulled state lacks.
   */
  async function knownIds(): Promise<KnownIds> {
    const peers = realEnvelope()?.relay?.peers ?? []
    const ids = peers.map(({ id }) => id)
    if (!ids.length) return NONE_KNOWN
    try {
      const judged = await askJudged(ids)
      if (!judged) return NONE_KNOWN
      const { known, refused } = judged
      // Keeps the earliest time, in case a fast clock was corrected.
      const at = Date.parse(deps.now())
      for (const id of ids) missingSince.set(id, Math.min(missingSince.get(id) ?? at, at))
      // No till sends these again if the server loses them.
      const isAbandoned = ({ id, cmd }: TakenEntry) =>
        isTransient(cmd) && !known.has(id) && at - (missingSince.get(id) ?? at) > MONEY_WAIT_MS
      const droppedIds = new Set([...refused, ...peers.filter(isAbandoned).map((entry) => entry.id)])
      // The next pull brings the whole state, without the effects of refused commands.
      if (droppedIds.size) await updateReal((latest) => withoutRefused(latest, droppedIds))
      return { asked: new Set(ids.filter((id) => !pendingIds.has(id))), known }
    } catch {
      // The log of the pulled state is used instead.
      return NONE_KNOWN
    }
  }

  /** Called after each pull. Entries that are left are those that the server lacks. */
  function checkMissed(): void {
    const { relay: layer, deviceId } = realEnvelope() ?? {}
    const isComplete = !layer?.peers?.some(({ from }) => from !== deviceId)
    if (missedPhase !== 'none') missedPhase = isComplete ? 'none' : 'open'
  }

  return {
    enqueue,
    knownIds,
    checkMissed,
    askJudged,
    waitingIds,
    nextRetryMs,
    /** Called after each request to the server, with whether it answered. */
    cloud(reached: boolean): void {
      relay?.cloud(reached)
      if (!reached && (isOnline || missedPhase === 'open')) void flushRelay()
      isOnline = reached
      if (!reached) return
      wasHubAway = mode() === 'cloud'
      if (wasHubAway) return
      lastTogetherAt = Date.parse(deps.now())
      retries = 0
      followUpPhase = 'early'
    },
    /** Called by the relay's hub and client. */
    hooks: {
      attachRelay(controller: AttachedRelay): void {
        relay = controller
      },
      /** True if other tills receive commands directly, with or without the internet. */
      inRoom: () => realEnvelope() !== null && relay?.isHeard() === true,
      validate,
      recoverCommands,
      ingest,
      ingestSnapshot,
      relayPosition,
      resetPeers,
      flushRelay,
    },
  }
}
