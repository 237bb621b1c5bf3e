import { deviceProfileOf } from '../../../shared/access/device-profile.ts'
import { rowById } from '../../../shared/core/row-index.ts'
import { isPlainObject, type PlainObject } from '../../../shared/core/validate.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import { hasCommandTrait } from '../../../shared/state/command-table.ts'
import type { State } from '../../../shared/state/model.ts'
import {
  type PulledState,
  type PushAnswer,
  type PushRequest,
  readPull,
  readPush,
  rejectionBody,
} from '../../../shared/wire/exchange.ts'
import { toPlainCommand } from '../../../shared/wire/own-words.ts'
import { RECEIPT_PREFIX } from '../../../shared/wire/receipt-prefix.ts'
import { t } from '../../i18n.ts'
import type { EngineRules } from '../engine-rules.ts'
import type { Envelope } from '../envelope.ts'
import { codeOf, failure } from '../failure.ts'
import { createFollowUp } from '../refused/follow-up.ts'
import { countOpenRefusals, markLeftToManager, markRefusals, quarantine } from '../refused/quarantine.ts'
import { withCarried } from '../relay/carried.ts'
import { prunePeers } from '../relay/layer.ts'
import { readAhead } from '../store/pieces.ts'
import { createWrites, isOtherShop, type WritesDeps } from '../store/writes.ts'
import type { ServerError, ServerRequest } from '../transport.ts'
import { createWaitReasons, isRefusalAwaitingOthers } from '../wait-reasons.ts'
import { misnumberedSales, renumberPrefix } from './numbering.ts'
import { pullKey, rebuildWorkspace } from './pull.ts'
import { independentHead, prefixToAdopt, withPushAnswer } from './push.ts'
import {
  commandsToRemember,
  idsToAskFor,
  isBeingRestored,
  type JudgedIds,
  lastAcceptedIds,
  missingRows,
  refusedWithout,
  requeueLost,
  restartFutureWait,
  withoutGone,
  withRefusedOrders,
  withSent,
} from './put-back.ts'
import { createRelayHooks } from './relay-hooks.ts'
import { shareRowsAhead } from './share-rows.ts'

/** Sends the device's queue to the shop server and pulls its state. It shows notices, and draws nothing itself. */

export const SYNC_BATCH_BYTES = 1_800_000
/** The largest command that a till queues, so that each fits in a batch. */
export const MAX_COMMAND_BYTES = 1_750_000
const BATCH_COMMANDS = 100
/** The rest is sent by the next sync. */
const PUSH_ROUNDS = 50
/** A pull is repeated if another window pushes before the answer arrives. */
const PULL_TRIES = 3

const encoder = new TextEncoder()

export function utf8Size(value: unknown): number {
  return encoder.encode(typeof value === 'string' ? value : JSON.stringify(value)).length
}

/** Counts without documents, which are sent with their sale. */
export function pendingCount(outbox: readonly ClientCommand[] = []): number {
  return outbox.filter((command) => !hasCommandTrait(command.type, 'paper')).length
}

/** The head of the queue, as far as it fits in one request. */
export function syncBatch(outbox: readonly ClientCommand[], deviceId: string): ClientCommand[] {
  const batch: ClientCommand[] = []
  let size = utf8Size({ commands: [], deviceId })
  for (const command of outbox.slice(0, BATCH_COMMANDS)) {
    size += utf8Size(command) + (batch.length ? 1 : 0)
    if (batch.length && size > SYNC_BATCH_BYTES) break
    batch.push(command)
  }
  return batch
}

interface SyncStatus {
  running: boolean
  /** The last failure or the number of open refusals, or an empty text. */
  lastError: string
}

export interface SyncDeps extends EngineRules, Omit<WritesDeps, 'onWorkspaceLost'> {
  request: ServerRequest
  onStatus(status: SyncStatus): void
  onRender(): void
  onError(error: unknown): void
  toast(message: string): void
  errorText(error: unknown): string
  now(): string
  /** A payment is open on this device, or money was taken for the current order. */
  isPaying(): boolean
}

export function createSync(deps: SyncDeps) {
  const { getEnvelope, apply, onRender, onError, toast, errorText, now } = deps
  const { persist, refresh } = createWrites({ ...deps, onWorkspaceLost: onRender })

  let running = false
  let currentSync = Promise.resolve()
  let needsRerun = false
  let lastError = ''
  let lastPull: PulledState | null = null
  const status = (): SyncStatus => ({ running, lastError })
  const reportStatus = (): void => deps.onStatus(status())

  /** Counts refused commands or, if there are none, the rows that a restored server still lacks. */
  function refusalText(): string {
    const envelope = getEnvelope()
    const [count, missing] = [countOpenRefusals(envelope), missingRows(envelope, now()).length]
    if (count) return t('sync.rejectedCount', { count })
    return missing ? t('sync.missingCount', { count: missing }) : ''
  }

  /** Applies a command again, with its own catalogue. One that no longer applies has no effect. */
  function reapply(envelope: Envelope, state: State, command: ClientCommand): State {
    try {
      return apply(state, command, envelope.catalogSnapshots?.[command.catalogVersion ?? ''])
    } catch {
      return state
    }
  }

  function reportRefusals(): void {
    lastError = refusalText()
    reportStatus()
  }

  const request: ServerRequest = async (...args) => {
    try {
      const answer = await deps.request(...args)
      relay.cloud(true)
      return answer
    } catch (error) {
      if ((error as ServerError).status === undefined) relay.cloud(false)
      throw error
    }
  }

  const relay = createRelayHooks({
    ...deps,
    request,
    persist,
    onRefusal: reportRefusals,
  })
  const { requeue, followUp } = createFollowUp({ ...deps, persist, reapply, onChange: reportRefusals })
  const { enqueue } = relay

  /** Leaves a refusal to the manager: it stays in the list, but doesn't count as open any more. */
  async function keep(id: string): Promise<void> {
    await persist((envelope) => markLeftToManager(envelope, id))
    reportRefusals()
  }

  /** Lists a received payment as refused without sending it, if this till knows that the shop would refuse it. */
  async function keepRefused(command: ClientCommand, { code, table }: { code: string; table?: string | undefined }) {
    await persist((latest) => {
      const next = quarantine({ ...latest, outbox: [...latest.outbox, command] }, [{ id: command.id, code }], now())
      return table ? markRefusals(next, new Set([command.id]), { table }) : next
    })
    reportRefusals()
  }

  /** Sets the till's own receipt prefix and renumbers its waiting sales. Returns how many there were. @public */
  async function adoptPrefix(
    prefix: string,
    formerPrefixes: readonly string[] = [],
    showsToast = false,
  ): Promise<number> {
    let renumbered = 0
    await persist((latest) => {
      const { envelope, moved, count } = renumberPrefix(latest, prefix, formerPrefixes)
      renumbered = count
      const sales = new Set(envelope.state.sales.map((sale) => sale.id))
      const missing = moved.filter((command) => !sales.has(String(command.data.id ?? command.id)))
      const state = missing.reduce((current, command) => reapply(envelope, current, command), envelope.state)
      return state === envelope.state ? envelope : { ...envelope, state }
    })
    if (renumbered && showsToast) toast(t('sync.prefixRenumbered', { prefix, count: renumbered }))
    return renumbered
  }

  /** Returns null if the server lacks earlier commands, so that its state has to be pulled first. */
  async function send({ commands, ...more }: PushRequest): Promise<PushAnswer | null> {
    try {
      return readPush(await request('POST', '/api/commands', { commands, ...more }), commands)
    } catch (error) {
      const body = rejectionBody(error)
      if (body) return readPush(body, commands)
      const { code } = error as ServerError
      // A third-party server may have replaced ours and refuse our own fields. The next pull shows it.
      if (code === 'SERVER_PUT_BACK' || (code === 'UNKNOWN_FIELD' && more.shop)) return null
      throw error
    }
  }

  function failureText({ errors }: PushAnswer): string {
    const textOf = ({ code, error, message }: PushAnswer['errors'][number]) =>
      errorText(Object.assign(new Error(String(error ?? message ?? code)), { code, name: 'EngineError' }))
    return errors.map(textOf).join('; ')
  }

  /** Sends the queue in batches. Throws if the server judges none of a batch. */
  async function push(): Promise<void> {
    const carriedIds = new Set<string>()
    let hasFreshState = false
    for (let round = 0; round < PUSH_ROUNDS; round++) {
      const envelope = getEnvelope()
      // A demo may have been opened during a request.
      if (!envelope || envelope.demo) return
      const waiting = relay.waitingIds(envelope)
      const ready = envelope.outbox.filter(({ id }) => !waiting.has(id))
      if (!ready.length) return
      const { thirdParty } = envelope.state
      const head = syncBatch(ready, envelope.deviceId)
      const pushRequest = withCarried(
        envelope,
        thirdParty ? independentHead(head) : head,
        new Set([...carriedIds, ...waiting]),
      )
      const batch = pushRequest.commands
      // After a pull, the server need not be checked for earlier commands.
      const after = hasFreshState ? [] : lastAcceptedIds(envelope)
      const { carried } = pushRequest
      const serverFields = thirdParty
        ? {
            commands: batch.map(toPlainCommand),
            ...(carried && { carried: carried.map(({ after: _, ...row }) => row) }),
          }
        : envelope.shop && { shop: envelope.shop, after }
      const answer = await send({ ...pushRequest, ...serverFields })
      if (!answer) {
        // Without a tag the server sends its whole state, even if the tag would be the same.
        await persist((latest) => ({ ...latest, pullTag: null }))
        await pull()
        hasFreshState = true
        continue
      }
      for (const { command } of carried ?? []) carriedIds.add(command.id)
      const { accepted, rejected, errors, error } = answer
      if (!accepted.length && !rejected.length) throw new Error(error || t('sync.noneAccepted'))
      const at = now()
      const remembered = await commandsToRemember(batch, accepted)
      const isReordered = carried !== undefined || waiting.size > 0
      await persist((latest) => withPushAnswer(latest, answer, { batch, remembered, isReordered }, at))
      const prefix = prefixToAdopt(answer, batch)
      if (prefix) await adoptPrefix(prefix.own, [prefix.wrong], true)
      if (errors.length) throw new Error(failureText(answer))
    }
  }

  /** Asks which commands a restored server still has. Returns null if it lacks none. */
  async function askAboutLost(envelope: Envelope, pulled: State): Promise<JudgedIds | null> {
    const ids = idsToAskFor(envelope, pulled)
    return ids.length ? relay.askJudged(ids) : null
  }

  /**
   * After the server was restored: finds what other tills have sent again, and sends refused commands that waited for
   * it.
   */
  async function resumeAfterOthers(): Promise<void> {
    const envelope = getEnvelope()
    const ids = envelope?.putBack?.gone.map(({ id }) => id) ?? []
    if (!envelope || !ids.length) return
    if (restartFutureWait(envelope, now()) !== envelope) await persist((latest) => restartFutureWait(latest, now()))
    // After the wait, a till that was off may still send its commands. The pulled state then shows them.
    const answer = isBeingRestored(envelope, now()) ? await relay.askJudged(ids) : null
    const arrivedIds = new Set([...(answer?.known ?? []), ...(answer?.refused ?? [])])
    // Commands known from the room are in the local state before the server has them.
    const roomIds = new Set(envelope.relay?.peers?.map(({ id }) => id))
    const isPulled = (id: string) => !roomIds.has(id) && rowById(envelope.state.audit, id) !== undefined
    for (const id of ids) if (isPulled(id)) arrivedIds.add(id)
    // Refused commands are adapted to the current tables, so they wait until those are pulled.
    const isFinal = (id: string) => answer?.refused.has(id) || isPulled(id)
    const doneIds = new Set(
      [...arrivedIds].filter((id) => isFinal(id) || !refusedWithout(envelope, new Set([id])).length),
    )
    if (!doneIds.size) return
    const refused = answer?.refused ?? new Set()
    const withoutDone = (latest: Envelope) =>
      withoutGone(withRefusedOrders(latest, latest.putBack?.gone, refused), doneIds)
    const waitReasonOf = createWaitReasons(withoutDone(envelope), now())
    for (const row of refusedWithout(envelope, doneIds))
      if (!isRefusalAwaitingOthers(waitReasonOf(row))) await requeue(row.id)
    await persist(withoutDone)
  }

  /**
   * Returns how many waiting commands no longer apply, or null if another window pushed or signed in during the
   * request, which makes the answer outdated.
   */
  async function pullOnce(): Promise<number | null> {
    const knownIds = await relay.knownIds()
    const envelope = getEnvelope()
    if (!envelope || envelope.demo) return 0
    const { pullTag } = envelope
    const key = pullKey(envelope)
    const previous = pullTag && lastPull?.tag === pullTag ? lastPull : null
    const body = await request('GET', '/api/bootstrap', undefined, {
      ...(pullTag && { ifNoneMatch: pullTag }),
      forms: previous ? ['pieces', 'changes'] : ['pieces'],
    })
    const answer = readPull(body, previous)
    if (isOtherShop(envelope, answer)) throw failure('error.OTHER_SHOP', { code: 'OTHER_SHOP' })
    const { principal } = answer
    const profile = deviceProfileOf(principal?.profile)
    const hasNewProfile = principal?.kind === 'device' && profile !== deviceProfileOf(envelope.principal?.profile)
    // An open payment is finished before the device changes its purpose.
    if (hasNewProfile && deps.isPaying()) return 0
    await readAhead(envelope.state)
    const state = answer.state && (await shareRowsAhead(envelope.state, answer.state))
    // A server that sends only changes still has everything from its last answer.
    const isWhole =
      envelope.shop !== undefined && envelope.shop === answer.shop && !isPlainObject((body as PlainObject).changes)
    const judged = state && isWhole ? await askAboutLost(envelope, state) : null
    // Commands that the server refused from this till, but accepted from another one.
    const takenAnyway = (envelope.rejected ?? []).filter(({ id }) => state && rowById(state.audit, id))
    const remembered = await commandsToRemember(
      takenAnyway.map(({ command }) => command),
      takenAnyway.map(({ id }) => id),
    )
    const unchanged = answer.notModified && Boolean(pullTag)
    if (!unchanged && !state) throw new Error(t('sync.invalidCatalog'))
    let isCurrent = true
    await persist((latest) => {
      isCurrent = pullKey(latest) === key
      if (!isCurrent) return latest
      if (unchanged || !state) return { ...prunePeers(latest, knownIds), lastSync: now() }
      const completed = judged ? requeueLost(latest, state, judged, now()) : latest
      needsRerun ||= completed.outbox.length > latest.outbox.length
      const updated = { ...completed, ...withSent(completed, remembered, now()) }
      return rebuildWorkspace(updated, { ...answer, state }, now(), deps, knownIds)
    })
    if (!isCurrent) return null
    relay.checkMissed()
    if (state) lastPull = { tag: answer.etag ?? '', state }
    if (hasNewProfile) toast(t('device.profile.now', { name: t(`device.profile.${profile}`) }))
    const latest = getEnvelope()
    const waiting = latest ? relay.waitingIds(latest) : null
    return unchanged ? 0 : (latest?.conflicts?.filter(({ id }) => !waiting?.has(id)).length ?? 0)
  }

  /** Pulls again if another window pushed meanwhile. Returns how many waiting commands no longer apply. */
  async function pull(): Promise<number> {
    for (let attempt = 0; attempt < PULL_TRIES; attempt++) {
      const conflicts = await pullOnce()
      if (conflicts !== null) return conflicts
    }
    return 0
  }

  /** Sends sales again that were refused for another till's prefix, once the pull has brought this till's own. */
  async function renumberRefused(): Promise<void> {
    const envelope = getEnvelope()
    const prefix = envelope?.receiptPrefix ?? ''
    if (!envelope || !RECEIPT_PREFIX.test(prefix) || !misnumberedSales(envelope, prefix).length) return
    if (await adoptPrefix(prefix, [], true)) needsRerun = true
  }

  /** Notes whether the server at this address belongs to another shop. */
  async function setElsewhere(elsewhere: boolean): Promise<void> {
    if (Boolean(getEnvelope()?.elsewhere) === elsewhere) return
    await persist(({ elsewhere: _, ...latest }) => ({ ...latest, ...(elsewhere && { elsewhere: true }) }))
  }

  /** Pushes the queue, then pulls the state. It never rejects: failures are shown in the status. */
  function sync(manual = true): Promise<void> {
    if (running) {
      needsRerun = true
      // Later commands are sent by a second sync.
      return currentSync.then(() => currentSync)
    }
    currentSync = runSync(manual)
    return currentSync
  }

  async function runSync(manual: boolean): Promise<void> {
    const envelope = getEnvelope()
    if (envelope?.demo && manual) toast(t('sync.demoLocal'))
    if (!envelope?.state || envelope.demo) return
    running = true
    needsRerun = false
    reportStatus()
    let hasFailed = false
    try {
      await resumeAfterOthers()
      await push()
      const conflicts = await pull()
      if (conflicts) throw new Error(t('sync.conflicts', { count: conflicts }))
      await setElsewhere(false)
      await renumberRefused()
      if (await followUp(() => !isBeingRestored(getEnvelope() as Envelope, now()))) needsRerun = true
      lastError = refusalText()
      if (manual) toast(t('sync.done'))
    } catch (error) {
      hasFailed = true
      if (codeOf(error) === 'OTHER_SHOP') await setElsewhere(true).catch(console.error)
      lastError = getEnvelope() ? errorText(error) : ''
      if (manual) onError(error)
    } finally {
      running = false
      reportStatus()
      onRender()
    }
    const latest = getEnvelope()
    if (!latest?.outbox.length || latest.demo) return
    // Also after a failure: the network may be back, or a command that was queued during the pull doesn't fit the new
    // state, and the server has to judge it.
    if (needsRerun) return void sync(false)
    const wait = !hasFailed && relay.nextRetryMs(latest)
    if (wait) setTimeout(() => void sync(false), wait)
  }

  return {
    persist,
    refresh,
    enqueue,
    sync,
    status,
    requeue,
    keep,
    keepRefused,
    adoptPrefix,
    envelope: getEnvelope,
    ...relay.hooks,
  }
}

export type SyncEngine = ReturnType<typeof createSync>
