import type { ClientCommand } from '../../../shared/state/command.ts'
import { SEND_COMMANDS } from '../../../shared/tickets/table-work.ts'
import { isPassing } from '../../../shared/wire/passing.ts'
import type { EngineRules } from '../engine-rules.ts'
import type { Envelope, TakenEntry } from '../envelope.ts'
import { quarantine } from '../refused/quarantine.ts'
import type { Position, Verdict } from '../relay/client.ts'
import {
  appliedHere,
  type KnownIds,
  NONE_KNOWN,
  nextToHand,
  withEntries,
  withLayer,
  withoutRefused,
  withTables,
} from '../relay/layer.ts'
import { isUnreachable, type RelayError, type RelaySnapshot, unreachable } from '../relay/protocol.ts'
import { isRelayed, type RelayMode, relayRoute } from '../relay/routing.ts'
import type { Writes } from '../store/writes.ts'
import type { ServerRequest } from '../transport.ts'
import { createWhyWaits, type WhyWaits } from '../why-waits.ts'
import { type EnqueueOptions, prepared, queued } from './enqueue.ts'

/** The sync's side of the relay: what is asked of the hub before it counts, and what comes from it. */

interface AttachedRelay {
  mode(): RelayMode
  /** The hub's word on one command of this device. */
  submit(command: ClientCommand): Promise<Verdict>
  /** Asks for the tables as the hub has them. */
  resync(): void
  /** Whether the server answered. */
  cloud(reached: boolean): void
}

interface RelayHooksDeps extends EngineRules {
  getEnvelope(): Envelope | null
  persist: Writes['persist']
  request: ServerRequest
  now(): string
  /** A draft was refused: the list of refusals is another. */
  refused(): void
}

const MOST_TRIED = 500
const MOST_ASKED = 1_000
/** A till that comes back later than this finds what built on its money refused, and sent again by hand. */
const MONEY_WAIT_MS = 1_800_000
const LOOK_MS = 3_000
/** So long a till may take to notice that the hub is off. */
const HUB_GONE_MS = 20_000
const MOST_ROUNDS = 3
/** The till asks as often by itself. */
const LONGEST_LOOK_MS = 30_000

export function createRelayHooks(deps: RelayHooksDeps) {
  const { getEnvelope, persist, apply } = deps
  /** Commands that the hub was asked about, and that aren't stored here yet. */
  const underWay = new Set<string>()
  let relay: AttachedRelay | null = null
  let handing: Promise<void> | null = null
  /** Commands that the hub has, whatever this device still holds of its entries. */
  const handed = new Set<string>()
  /** When the hub and the server were last there together. */
  let togetherAt = deps.now()
  let isOnline = true
  /** The server was there since, and the hub was not. */
  let hasMissed = false
  let rounds = 0
  /** Others tell their orders first: a slip that came before these would not count for them, and be sent again. */
  let slips: 'early' | 'waiting' | 'due' = 'early'
  const isOutdated = () => hasMissed && !isOnline
  /** The hub's tables lack what was made here without it, or stand here in another order. */
  let behind = false

  /** Nothing of a demo or of practice leaves its till. */
  const real = (): Envelope | null => {
    const envelope = getEnvelope()
    return envelope?.state && !envelope.demo ? envelope : null
  }
  const mode = (): RelayMode => (real() && relay?.mode()) || 'off'

  /** A write of the real workspace alone: practice may have begun since. */
  const change = (next: (envelope: Envelope) => Envelope): Promise<void> =>
    persist((latest) => {
      if (latest.demo) throw unreachable()
      return next(latest)
    })

  // ---------- what this device does ----------

  const withDraft = (envelope: Envelope, id: string) =>
    envelope.relay?.peers?.some((entry) => entry.id === id)
      ? envelope
      : withLayer(envelope, { drafts: [...(envelope.relay?.drafts ?? []), id] })

  function counted(latest: Envelope, asked: ClientCommand, options: EnqueueOptions): Envelope {
    try {
      return queued(latest, asked, options, deps)
    } catch {
      return { ...latest, outbox: [...latest.outbox, asked], pullTag: null }
    }
  }

  /** The hub decides first; then it counts here too, whatever came meanwhile. */
  async function agreed(envelope: Envelope, command: ClientCommand, options: EnqueueOptions): Promise<void> {
    const asked = prepared(envelope, command, options)
    const settled: EnqueueOptions = { ...options, asked: true }
    // What this till refuses, it must not let the others count on.
    queued(envelope, asked, settled, deps)
    underWay.add(asked.id)
    try {
      const isOpen = await relay?.submit(asked).then(
        () => {
          handed.add(asked.id)
          return false
        },
        (error) => {
          // Everybody may have it already: it counts here too, and the hub is asked again.
          if (!(error as RelayError).isOpen) throw error
          return true
        },
      )
      await persist((latest) => {
        const next = counted(latest, asked, settled)
        return isOpen ? withDraft(next, asked.id) : next
      })
      if (isOpen) void flushRelay()
    } finally {
      underWay.delete(asked.id)
    }
  }

  async function enqueue(command: ClientCommand, options: EnqueueOptions = {}): Promise<void> {
    const envelope = real()
    const route = envelope ? relayRoute(envelope, command, { mode: mode(), deviceId: envelope.deviceId }) : 'local'
    if (envelope && route === 'authority') return agreed(envelope, command, options)
    await persist((latest) => {
      const next = queued(latest, command, options, deps)
      return route === 'draft' ? withDraft(next, command.id) : next
    })
    if (mode() === 'relay' && isRelayed(command.type)) void flushRelay()
  }

  /** What the server got from here while the hub was off: a hub that comes back without the internet knows nothing of it. */
  function missedThere({ sent = [] }: Envelope): ClientCommand[] {
    const from = Date.parse(togetherAt) - HUB_GONE_MS
    return isOutdated() ? sent.filter(({ type, at }) => isRelayed(type) && Date.parse(at) > from) : []
  }

  /** What waits until others have brought something to the server must not get there before that by another till. */
  const nextOf = (envelope: Envelope, missed: readonly ClientCommand[] = []) => {
    const whyWaits = whyWaitsIn(envelope)
    // Asked for each command that is handed over, and seldom is anything lost.
    const early = envelope.putBack ? envelope.outbox.filter((command) => whyWaits(command) === 'lost') : []
    return nextToHand(envelope, [...handed, ...early.map(({ id }) => id)], missed)
  }

  /** Tells the hub of one command; false when the hub is gone, or is to be asked again. */
  async function hand(command: ClientCommand): Promise<boolean> {
    const isDraft = getEnvelope()?.relay?.drafts?.includes(command.id) === true
    const judged = (latest: Envelope) => ({ drafts: (latest.relay?.drafts ?? []).filter((id) => id !== command.id) })
    try {
      await relay?.submit(command)
      if (isDraft) await change((latest) => withLayer(latest, judged(latest)))
    } catch (error) {
      if (isUnreachable(error)) return false
      if (isOutdated() && rounds < MOST_ROUNDS && !isPassing(command)) {
        // Another till may have yet to tell what came before it.
        rounds += 1
        setTimeout(() => void flushRelay(), LOOK_MS)
        return false
      }
      const { code = 'COMMAND_REJECTED', message } = error as RelayError
      await change((latest) => {
        const tried = [...(latest.relay?.tried ?? []), command.id].slice(-MOST_TRIED)
        const next = withLayer(latest, { ...judged(latest), tried })
        return isDraft ? quarantine(next, [{ id: command.id, code, message, status: 409 }], deps.now()) : next
      })
      if (isDraft) {
        behind = true
        deps.refused()
      }
    }
    return true
  }

  function awaitOrders(): void {
    if (slips === 'waiting') return
    slips = 'waiting'
    setTimeout(() => {
      slips = 'due'
      void flushRelay()
    }, LOOK_MS)
  }

  async function handOver(): Promise<void> {
    behind ||= Boolean(real()?.relay?.drafts?.length)
    try {
      for (;;) {
        const envelope = mode() === 'relay' ? real() : null
        const missed = envelope ? missedThere(envelope) : []
        const command = envelope && nextOf(envelope, missed)
        if (!command) break
        if (slips !== 'due' && SEND_COMMANDS.includes(command.type) && missed.includes(command)) return awaitOrders()
        if (!(await hand(command))) return
        handed.add(command.id)
      }
    } finally {
      // What is queued from here on gets a run of its own.
      handing = null
    }
    if (!behind || mode() !== 'relay') return
    behind = false
    relay?.resync()
  }

  function flushRelay(): Promise<void> {
    handing ??= Promise.resolve().then(handOver).catch(console.error)
    return handing
  }

  // ---------- what the hub tells ----------

  function validate(command: ClientCommand): void {
    const envelope = real()
    if (!envelope) throw unreachable()
    try {
      appliedHere(envelope, envelope.state, command, apply)
    } catch (error) {
      // A command of this till stands here already.
      if ((error as RelayError).code !== 'COMMAND_EXISTS') throw error
    }
  }

  const isUnderWay = (id: string) => underWay.has(id)

  const ingest = (entries: TakenEntry | readonly TakenEntry[], position?: Position): Promise<void> =>
    change((latest) => {
      const next = withEntries(latest, [entries].flat() as TakenEntry[], apply, isUnderWay)
      return position ? withLayer(next, { ...position }) : next
    })

  async function ingestSnapshot(tables: RelaySnapshot): Promise<void> {
    await change((latest) => withTables(latest, tables))
    const envelope = real()
    if (envelope && nextOf(envelope)) behind = true
  }

  const relayPosition = (position: Position) => change((latest) => withLayer(latest, { ...position }))
  const resetPeers = () => change((latest) => withLayer(latest, { lastLseq: 0 }))

  // ---------- what the server has of it ----------

  /** Since when the server was there and what another till did was not. */
  const missing = new Map<string, number>()

  function whyWaitsIn(envelope: Envelope): WhyWaits {
    const from = Date.parse(deps.now()) - MONEY_WAIT_MS
    return createWhyWaits(envelope, deps.now(), (id) => (missing.get(id) ?? from) < from)
  }

  /** What has to wait: of this till's work, and of others' that it brings along. */
  function waiting(envelope: Envelope): ReadonlySet<string> {
    const whyWaits = whyWaitsIn(envelope)
    const all = [...envelope.outbox, ...(envelope.relay?.peers ?? [])]
    return new Set(all.filter(whyWaits).map(({ id }) => id))
  }

  let waited = 0
  let look = LOOK_MS

  /**
   * In how long the other tills may have brought what the rest of the queue builds on: soon, where one of them has just come
   * back. Nothing where it doesn't wait for them, or for long already.
   */
  function nextLook(envelope: Envelope): number | null {
    const { size } = waiting(envelope)
    look = size === waited ? look * 2 : LOOK_MS
    waited = size
    return size && look < LONGEST_LOOK_MS ? look : null
  }

  /** Which of these the server has, and which it refused; nothing where it can't tell. */
  async function askKnown(ids: readonly string[]) {
    const [known, refused] = [new Set<string>(), new Set<string>()]
    for (let at = 0; at < ids.length; at += MOST_ASKED) {
      const answer = await deps.request('POST', '/api/relay/known', { ids: ids.slice(at, at + MOST_ASKED) })
      const told = answer as { known?: string[]; refused?: string[] }
      if (!told?.known) return null
      for (const id of told.known) known.add(id)
      for (const id of told.refused ?? []) refused.add(id)
    }
    return { known, refused }
  }

  /** Asked before a pull: what the server takes later, the pulled state may lack. */
  async function knownIds(): Promise<KnownIds> {
    const peers = real()?.relay?.peers ?? []
    const ids = peers.map(({ id }) => id)
    if (!ids.length) return NONE_KNOWN
    try {
      const told = await askKnown(ids)
      if (!told) return NONE_KNOWN
      const { known, refused } = told
      // The earliest: somebody may have put a fast clock right since.
      const at = Date.parse(deps.now())
      for (const id of ids) missing.set(id, Math.min(missing.get(id) ?? at, at))
      // Nobody brings these again where the server lost them.
      const isOver = ({ id, cmd }: TakenEntry) =>
        isPassing(cmd) && !known.has(id) && at - (missing.get(id) ?? at) > MONEY_WAIT_MS
      const gone = new Set([...refused, ...peers.filter(isOver).map((entry) => entry.id)])
      // What refused commands did here must go: the next pull brings the whole state.
      if (gone.size) await change((latest) => withoutRefused(latest, gone))
      return { asked: new Set(ids.filter((id) => !underWay.has(id))), known }
    } catch {
      // Then the log of the pulled state tells.
      return NONE_KNOWN
    }
  }

  return {
    enqueue,
    knownIds,
    askKnown,
    waiting,
    nextLook,
    cloud(reached: boolean): void {
      relay?.cloud(reached)
      const isLost = isOnline && !reached
      isOnline = reached
      if (isLost) void flushRelay()
      if (!reached) return
      hasMissed = mode() === 'cloud'
      if (hasMissed) return
      togetherAt = deps.now()
      rounds = 0
      slips = 'early'
    },
    /** What the relay's hub and client call. */
    hooks: {
      attachRelay(controller: AttachedRelay): void {
        relay = controller
      },
      /** The other tills hear at once what is done here, whatever the internet does. */
      inRoom: () => mode() === 'relay',
      validate,
      ingest,
      ingestSnapshot,
      relayPosition,
      resetPeers,
      flushRelay,
    },
  }
}
