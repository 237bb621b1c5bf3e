import { deviceProfileOf } from '../../../shared/access/device-profile.ts'
import { rowById } from '../../../shared/core/row-index.ts'
import { isPlainObject, type PlainObject } from '../../../shared/core/validate.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import { commandIs } from '../../../shared/state/command-table.ts'
import type { State } from '../../../shared/state/model.ts'
import {
  judgedBody,
  type Pulled,
  type PushAnswer,
  type PushRequest,
  readPull,
  readPush,
} from '../../../shared/wire/exchange.ts'
import { inPlainWords } from '../../../shared/wire/own-words.ts'
import { RECEIPT_PREFIX } from '../../../shared/wire/receipt-prefix.ts'
import { t } from '../../i18n.ts'
import type { EngineRules } from '../engine-rules.ts'
import { type Envelope, isOwnServer } from '../envelope.ts'
import { codeOf, failure } from '../failure.ts'
import { createFollowing } from '../refused/follow.ts'
import { marked, markKept, openRefusals, quarantine } from '../refused/quarantine.ts'
import { withCarried } from '../relay/carried.ts'
import { prunePeers } from '../relay/layer.ts'
import { readAhead } from '../store/pieces.ts'
import { createWrites, isElsewhere, type WritesDeps } from '../store/writes.ts'
import type { ServerError, ServerRequest } from '../transport.ts'
import { createWhyWaits, isEarly } from '../why-waits.ts'
import { renumberPrefix, wronglyNumbered } from './numbering.ts'
import { pullMark, rebuilt } from './pull.ts'
import { prefixToAdopt, upToShares, withJudged } from './push.ts'
import {
  beganBy,
  broughtBack,
  isComingBack,
  type Judged,
  lastTaken,
  missingThere,
  refusedBehind,
  toAskFor,
  toRemember,
  withoutGone,
  withRefusedOrders,
  withSent,
} from './put-back.ts'
import { createRelayHooks } from './relay-hooks.ts'
import { shareAhead } from './sharing.ts'

/** The device's queue and its road to the shop server. Nothing here touches the screen. */

export const SYNC_BATCH_BYTES = 1_800_000
/** The largest command that a till queues: it always fits a batch of its own. */
export const MAX_COMMAND_BYTES = 1_750_000
const BATCH_COMMANDS = 100
/** What is left goes with the next sync. */
const PUSH_ROUNDS = 50
/** Another window may push while an answer is under way: then the state is asked for again. */
const PULL_TRIES = 3

const encoder = new TextEncoder()

export function utf8Size(value: unknown): number {
  return encoder.encode(typeof value === 'string' ? value : JSON.stringify(value)).length
}

/** The operator's own commands that wait: documents follow their sale. */
export function pendingCount(outbox: readonly ClientCommand[] = []): number {
  return outbox.filter((command) => !commandIs(command.type, 'paper')).length
}

/** The head of the queue, as much as one request takes. */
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
  /** The last failure, or the count of open refusals; empty when all is well. */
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
  /** Somebody may be taking money on this device, or it holds some for the order at hand. */
  isPaying(): boolean
}

export function createSync(deps: SyncDeps) {
  const { getEnvelope, apply, onRender, onError, toast, errorText, now } = deps
  const { persist, refresh } = createWrites({ ...deps, onWorkspaceLost: onRender })

  let running = false
  let underWay = Promise.resolve()
  let again = false
  let lastError = ''
  let lastPull: Pulled | null = null
  const status = (): SyncStatus => ({ running, lastError })
  const report = (): void => deps.onStatus(status())

  function refusalText(): string {
    const envelope = getEnvelope()
    const [count, missing] = [openRefusals(envelope), missingThere(envelope, now()).length]
    if (count) return t('sync.rejectedCount', { count })
    return missing ? t('sync.missingCount', { count: missing }) : ''
  }

  /** Replays a command, with the catalogue it was made with. One that no longer applies has no effect. */
  function reapplied(envelope: Envelope, state: State, command: ClientCommand): State {
    try {
      return apply(state, command, envelope.catalogSnapshots?.[command.catalogVersion ?? ''])
    } catch {
      return state
    }
  }

  function refusalsChanged(): void {
    lastError = refusalText()
    report()
  }

  const request: ServerRequest = async (...asked) => {
    try {
      const answer = await deps.request(...asked)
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
    refused: refusalsChanged,
  })
  const { requeue, follow } = createFollowing({ ...deps, persist, reapplied, changed: refusalsChanged })
  const { enqueue } = relay

  async function keep(id: string): Promise<void> {
    await persist((envelope) => markKept(envelope, id))
    refusalsChanged()
  }

  /** Puts a payment whose money is there into the list of refusals: this till knows by itself that the shop would refuse it. */
  async function keepRefused(command: ClientCommand, { code, table }: { code: string; table?: string | undefined }) {
    await persist((latest) => {
      const next = quarantine({ ...latest, outbox: [...latest.outbox, command] }, [{ id: command.id, code }], now())
      return table ? marked(next, new Set([command.id]), { table }) : next
    })
    refusalsChanged()
  }

  /** Takes the till's own receipt prefix; its waiting sales get new numbers, with nothing asked of the operator. @public */
  async function adoptPrefix(prefix: string, old: readonly string[] = [], tell = false): Promise<number> {
    let renumbered = 0
    await persist((latest) => {
      const { envelope, moved, count } = renumberPrefix(latest, prefix, old)
      renumbered = count
      const sales = new Set(envelope.state.sales.map((sale) => sale.id))
      const missing = moved.filter((command) => !sales.has(String(command.data.id ?? command.id)))
      const state = missing.reduce((current, command) => reapplied(envelope, current, command), envelope.state)
      return state === envelope.state ? envelope : { ...envelope, state }
    })
    if (renumbered && tell) toast(t('sync.prefixRenumbered', { prefix, count: renumbered }))
    return renumbered
  }

  /** Sends commands. Null where the server lacks what came before these, and has to tell its state first. */
  async function send({ commands, ...more }: PushRequest): Promise<PushAnswer | null> {
    try {
      return readPush(await request('POST', '/api/commands', { commands, ...more }), commands)
    } catch (error) {
      const body = judgedBody(error)
      if (body) return readPush(body, commands)
      const { code } = error as ServerError
      // A server that somebody else wrote may stand at this address by now, and refuse our own words: its state tells.
      if (code === 'SERVER_PUT_BACK' || (code === 'UNKNOWN_FIELD' && more.shop)) return null
      throw error
    }
  }

  function failures({ errors }: PushAnswer): string {
    const text = ({ code, error, message }: PushAnswer['errors'][number]) =>
      errorText(Object.assign(new Error(String(error ?? message ?? code)), { code, name: 'EngineError' }))
    return errors.map(text).join('; ')
  }

  async function push(): Promise<void> {
    const brought = new Set<string>()
    let isFresh = false
    for (let round = 0; round < PUSH_ROUNDS; round++) {
      const envelope = getEnvelope()
      // A demo may have taken the workspace's place while an answer was under way.
      if (!envelope || envelope.demo) return
      const waiting = relay.waiting(envelope)
      const ready = envelope.outbox.filter(({ id }) => !waiting.has(id))
      if (!ready.length) return
      const isOurs = isOwnServer(envelope)
      const head = syncBatch(ready, envelope.deviceId)
      const asked = withCarried(envelope, isOurs ? head : upToShares(head), new Set([...brought, ...waiting]))
      const batch = asked.commands
      // Where the server has just told all it has, nothing waits for what this device believed to be there.
      const after = isFresh ? [] : lastTaken(envelope)
      const { carried } = asked
      const told = isOurs
        ? envelope.shop && { shop: envelope.shop, after }
        : { commands: batch.map(inPlainWords), ...(carried && { carried: carried.map(({ after: _, ...row }) => row) }) }
      const answer = await send({ ...asked, ...told })
      if (!answer) {
        // The server may give its state the same tag as before: without one, it tells the whole state.
        await persist((latest) => ({ ...latest, pullTag: null }))
        await pull()
        isFresh = true
        continue
      }
      for (const { command } of carried ?? []) brought.add(command.id)
      const { accepted, rejected, errors, error } = answer
      if (!accepted.length && !rejected.length) throw new Error(error || t('sync.noneAccepted'))
      const at = now()
      const taken = await toRemember(batch, accepted)
      const isReordered = carried !== undefined || waiting.size > 0
      await persist((latest) => withJudged(latest, answer, { batch, taken, isReordered }, at))
      const prefix = prefixToAdopt(answer, batch)
      if (prefix) await adoptPrefix(prefix.own, [prefix.wrong], true)
      if (errors.length) throw new Error(failures(answer))
    }
  }

  /** What the server has of all that it once had, where it was put back from a copy. */
  async function knownAgain(envelope: Envelope, pulled: State): Promise<Judged | null> {
    const ids = toAskFor(envelope, pulled)
    return ids.length ? relay.askKnown(ids) : null
  }

  /** Hears what others have brought again, and sends what can follow that now. */
  async function hearOfOthers(): Promise<void> {
    const envelope = getEnvelope()
    const ids = envelope?.putBack?.gone.map(({ id }) => id) ?? []
    if (!envelope || !ids.length) return
    if (beganBy(envelope, now()) !== envelope) await persist((latest) => beganBy(latest, now()))
    // A till that is switched off may come tomorrow: the state tells by then.
    const asked = isComingBack(envelope, now()) ? await relay.askKnown(ids) : null
    const there = new Set([...(asked?.known ?? []), ...(asked?.refused ?? [])])
    // What the room told stands here too, before the server has it.
    const ofRoom = new Set(envelope.relay?.peers?.map(({ id }) => id))
    const isPulled = (id: string) => !ofRoom.has(id) && rowById(envelope.state.audit, id) !== undefined
    for (const id of ids) if (isPulled(id)) there.add(id)
    // What was refused follows the tables as they are then: the next pull tells of these.
    const isTold = (id: string) => asked?.refused.has(id) || isPulled(id)
    const due = new Set([...there].filter((id) => isTold(id) || !refusedBehind(envelope, new Set([id])).length))
    if (!due.size) return
    const refused = asked?.refused ?? new Set()
    const heard = (latest: Envelope) => withoutGone(withRefusedOrders(latest, latest.putBack?.gone, refused), due)
    const whyWaits = createWhyWaits(heard(envelope), now())
    for (const row of refusedBehind(envelope, due)) if (!isEarly(whyWaits(row))) await requeue(row.id)
    await persist(heard)
  }

  /**
   * One pull, and how many commands that wait no longer apply; null when another window pushed or signed in meanwhile, so that the
   * answer is of the past.
   */
  async function pullOnce(): Promise<number | null> {
    const ofRoom = await relay.knownIds()
    const asked = getEnvelope()
    if (!asked || asked.demo) return 0
    const { pullTag } = asked
    const mark = pullMark(asked)
    const known = pullTag && lastPull?.tag === pullTag ? lastPull : null
    const body = await request('GET', '/api/bootstrap', undefined, {
      ...(pullTag && { ifNoneMatch: pullTag }),
      forms: known ? ['pieces', 'changes'] : ['pieces'],
    })
    const answer = readPull(body, known)
    if (isElsewhere(asked, answer)) throw failure('error.OTHER_SHOP', { code: 'OTHER_SHOP' })
    const { principal } = answer
    const profile = deviceProfileOf(principal?.profile)
    const isOther = principal?.kind === 'device' && profile !== deviceProfileOf(asked.principal?.profile)
    // A till that was made something else first ends the payment that is open on it.
    if (isOther && deps.isPaying()) return 0
    await readAhead(asked.state)
    const state = answer.state && (await shareAhead(asked.state, answer.state))
    // A server that only tells the changes since its last answer has all that was in that answer.
    const isWhole =
      asked.shop !== undefined && asked.shop === answer.shop && !isPlainObject((body as PlainObject).changes)
    const has = state && isWhole ? await knownAgain(asked, state) : null
    // Commands that were refused to this till, and taken when another one brought them.
    const broughtIn = (asked.rejected ?? []).filter(({ id }) => state && rowById(state.audit, id))
    const taken = await toRemember(
      broughtIn.map(({ command }) => command),
      broughtIn.map(({ id }) => id),
    )
    const unchanged = answer.notModified && Boolean(pullTag)
    if (!unchanged && !state) throw new Error(t('sync.invalidCatalog'))
    let current = true
    await persist((latest) => {
      current = pullMark(latest) === mark
      if (!current) return latest
      if (unchanged || !state) return { ...prunePeers(latest, ofRoom), lastSync: now() }
      const whole = has ? broughtBack(latest, state, has, now()) : latest
      again ||= whole.outbox.length > latest.outbox.length
      const sent = { ...whole, ...withSent(whole, taken, now()) }
      return rebuilt(sent, { ...answer, state }, now(), deps, ofRoom)
    })
    if (!current) return null
    if (state) lastPull = { tag: answer.etag ?? '', state }
    if (isOther) toast(t('device.profile.now', { name: t(`device.profile.${profile}`) }))
    const latest = getEnvelope()
    const early = latest ? relay.waiting(latest) : null
    return unchanged ? 0 : (latest?.conflicts?.filter(({ id }) => !early?.has(id)).length ?? 0)
  }

  async function pull(): Promise<number> {
    for (let attempt = 0; attempt < PULL_TRIES; attempt++) {
      const conflicts = await pullOnce()
      if (conflicts !== null) return conflicts
    }
    return 0
  }

  /** Sales refused for another till's prefix wait until the pull has told this till its own. */
  async function followPrefix(): Promise<void> {
    const envelope = getEnvelope()
    const prefix = envelope?.receiptPrefix ?? ''
    if (!envelope || !RECEIPT_PREFIX.test(prefix) || !wronglyNumbered(envelope, prefix).length) return
    if (await adoptPrefix(prefix, [], true)) again = true
  }

  async function noteElsewhere(isElsewhere: boolean): Promise<void> {
    if (Boolean(getEnvelope()?.elsewhere) === isElsewhere) return
    await persist(({ elsewhere: _, ...latest }) => ({ ...latest, ...(isElsewhere && { elsewhere: true }) }))
  }

  /** Sends what waits, then takes the server's state. It never rejects: a failure shows in the status. */
  function sync(manual = true): Promise<void> {
    if (running) {
      again = true
      // What comes too late for the sync under way goes with the next.
      return underWay.then(() => underWay)
    }
    underWay = exchange(manual)
    return underWay
  }

  async function exchange(manual: boolean): Promise<void> {
    const envelope = getEnvelope()
    if (envelope?.demo && manual) toast(t('sync.demoLocal'))
    if (!envelope?.state || envelope.demo) return
    running = true
    again = false
    report()
    let failed = false
    try {
      await hearOfOthers()
      await push()
      const conflicts = await pull()
      if (conflicts) throw new Error(t('sync.conflicts', { count: conflicts }))
      await noteElsewhere(false)
      await followPrefix()
      if (await follow(() => !isComingBack(getEnvelope() as Envelope, now()))) again = true
      lastError = refusalText()
      if (manual) toast(t('sync.done'))
    } catch (error) {
      failed = true
      if (codeOf(error) === 'OTHER_SHOP') await noteElsewhere(true).catch(console.error)
      lastError = getEnvelope() ? errorText(error) : ''
      if (manual) onError(error)
    } finally {
      running = false
      report()
      onRender()
    }
    const left = getEnvelope()
    if (!left?.outbox.length || left.demo) return
    // Also after a failure: what was stored meanwhile may be what a new rule forbids, or the network has just come back.
    if (again) return void sync(false)
    const wait = !failed && relay.nextLook(left)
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
