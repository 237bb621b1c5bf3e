import { isPlainObject, type PlainObject } from '../../../shared/core/validate.ts'
import type { Client } from '../../client/client.ts'
import { tIf } from '../../i18n.ts'
import type { Envelope, HardwareIntent, HardwareOperation } from '../envelope.ts'
import { notesOf } from '../notes.ts'
import { createTurns } from '../turns.ts'
import { type AppAnswer, askApp, type Bridge, UNAVAILABLE } from './bridge.ts'
import { hashText, KEEP_INTENTS, requestId, requestText, textOnly } from './hardware-intents.ts'
import { type HardwareJob, isJob, isJobOver, PENDING_STATES } from './hardware-jobs.ts'

/**
 * The one road to printers and the cash drawer where the Android app has a queue for them. A job is stored before the
 * app hears of it, so that a crash loses none; the app knows it by its id, so that asking again never prints twice.
 */

export interface HardwareDeps {
  bridge: Pick<Bridge, 'offers' | 'bridgeCall'>
  page: Document
  /** Choices of this device alone. */
  preferences: Storage | undefined
  /** A job went on: what shows jobs is drawn again. */
  changed(): void
  /** A code that the device's own reader read. */
  scanned(event: PlainObject): void
}

export interface JobSpec {
  kind?: string
  id?: string
  revision?: number
  label?: string
  destination?: string
  documentKind?: string
  payload?: object
  copies?: number
  operation?: HardwareOperation
  profileId?: string
  /** For what must happen once, however often it is asked. Without one each job is a new copy. */
  requestId?: string
}

type Submitted = AppAnswer & { requestId: string; duplicate?: true }

const BINDINGS = 'tobrena-hardware-bindings'
export const TEXT_ONLY = 'tobrena-hardware-text-only'
/** Jobs that the bridge holds and that may still have moved. */
const RECENT_LOOKUP = 25
const KEEP_JOBS = 100

type HardwareClient = Pick<Client, 'envelope' | 'persist' | 't' | 'now' | 'uid'>

export function createHardware(client: HardwareClient, deps: HardwareDeps) {
  const { t } = client
  const { bridge } = deps
  const notes = notesOf(deps.preferences)
  const jobs = new Map<string, HardwareJob>()
  let started = false
  const { inTurn } = createTurns()

  const time = () => Date.parse(client.now())
  const intents = (): readonly HardwareIntent[] => client.envelope?.hwIntents ?? []
  const intentOf = (id: string) => intents().find((intent) => intent.requestId === id)
  /** A till stays on for weeks: of what is over, it remembers the latest. */
  function keep(job: HardwareJob): void {
    jobs.set(job.requestId, job)
    if (jobs.size <= KEEP_JOBS) return
    const over = [...jobs.values()].find(({ state }) => !PENDING_STATES.includes(state))
    if (over) jobs.delete(over.requestId)
  }

  const available = (): boolean => bridge.offers('hardwareSubmit')

  function notify(): void {
    try {
      deps.changed()
    } catch (error) {
      console.error(error)
    }
  }

  const ask = (operation: string, ...args: string[]) => askApp(bridge, operation, ...args)

  function causeText(code = '', fallback = ''): string {
    return tIf(`hw.cause.${code.replace(/^HARDWARE_/, '')}`) ?? (fallback || t('hw.cause.UNKNOWN'))
  }

  const failure = ({ code = '', error }: AppAnswer, id: string): Error =>
    Object.assign(new Error(causeText(code, error)), { code, requestId: id })

  // ---------- the stored list ----------

  const write = (change: (rows: readonly HardwareIntent[]) => HardwareIntent[]): Promise<void> =>
    client.persist((envelope: Envelope) => ({ ...envelope, hwIntents: change(envelope.hwIntents ?? []) }))

  async function edit(id: string, fields: Partial<HardwareIntent>): Promise<void> {
    if (!client.envelope) return
    await write((rows) => rows.map((row) => (row.requestId === id ? { ...row, ...fields } : row)))
  }

  async function register(intent: HardwareIntent): Promise<AppAnswer> {
    const { requestId: id } = intent
    const answer = ask('hardwareSubmit', requestText(intent))
    if (answer.ok === false) {
      const { code = 'HARDWARE_REQUEST_INVALID', error: message = '' } = answer
      // The app wasn't there: the job stays as it is, and goes out at the next start.
      if (code !== UNAVAILABLE) await edit(id, { refused: { code, message } })
    } else {
      if (isJob(answer.job)) keep(answer.job)
      const taken = { registered: true, payload: null, refused: null, registeredAt: time() }
      // The paper comes in any case. A job that isn't marked is handed over again at the next start, and known there.
      await edit(id, taken).catch(console.error)
    }
    notify()
    return answer
  }

  // ---------- new jobs ----------

  const known = (id: string) => intentOf(id) !== undefined || isJob(ask('hardwareGet', id).job)

  /** Both lists forget old jobs, so that counting alone would give a number again and no paper would come. */
  function nextCopy(name: string, count: number): { id: string; copy: number } {
    for (let copy = count + 1; ; copy++) {
      const id = requestId(name, `.${copy}`)
      if (!known(id)) return { id, copy }
    }
  }

  async function submitNext(job: JobSpec): Promise<Submitted> {
    const { operation = 'print.submit', kind = 'document', id = client.uid(), destination = null } = job
    const count = intents().filter(({ source }) => source.kind === kind && source.id === id).length
    const plain = ['receipt', 'test'].includes(kind) && notes.read(TEXT_ONLY) === '1'
    const payload = JSON.stringify((plain && job.payload ? textOnly(job.payload) : job.payload) ?? {})
    const payloadHash = await hashText(`${operation}\n${payload}`)
    const request = job.requestId ? { id: requestId(job.requestId), copy: count + 1 } : nextCopy(`${kind}.${id}`, count)

    const before = intentOf(request.id)
    if (before && before.payloadHash !== payloadHash) {
      throw failure({ code: 'HARDWARE_REQUEST_CONFLICT' }, request.id)
    }
    if (before && (before.registered || before.payload === null)) {
      return { ok: true, registered: true, duplicate: true, requestId: request.id }
    }
    const intent: HardwareIntent = before ?? {
      requestId: request.id,
      operation,
      profileId: job.profileId || profileFor(destination ?? 'default'),
      source: { kind, id, revision: job.revision ?? 1 },
      destination,
      document: { kind: job.documentKind || kind, copyIndex: request.copy - 1 },
      copies: job.copies ?? 1,
      label: job.label ?? '',
      payload,
      payloadHash,
      createdAt: time(),
      registered: false,
    }
    if (!before) await write((rows) => [...rows, intent].slice(-KEEP_INTENTS))
    const answer = await register(intent)
    if (answer.ok === false) throw failure(answer, request.id)
    return { ...answer, requestId: request.id }
  }

  /** Prints, or opens the drawer. It fails when the queue didn't take the job, which then waits to be looked at. */
  async function submit(job: JobSpec): Promise<Submitted> {
    if (!available()) throw new Error(t('hw.noBridge'))
    await start()
    // One after the other: two copies asked for at once get two numbers.
    return inTurn(() => submitNext(job))
  }

  // ---------- what became of them ----------

  async function reconcile(): Promise<number> {
    if (!available()) return 0
    const waiting = intents().filter(({ registered, refused, payload }) => !registered && !refused && payload !== null)
    for (const intent of waiting) await register(intent)
    return waiting.length
  }

  function reread(id: string): boolean {
    const { ok, job } = ask('hardwareGet', id)
    if (!ok || !isJob(job)) return false
    keep(job)
    return true
  }

  function refresh(): void {
    if (available()) {
      const pending = listPending()
      const listed = new Set(pending.map((job) => job.requestId))
      for (const job of pending) keep(job)
      for (const [id, { state }] of jobs) if (!listed.has(id) && PENDING_STATES.includes(state)) reread(id)
      for (const { requestId: id } of intents()
        .filter(({ registered }) => registered)
        .slice(-RECENT_LOOKUP)) {
        const job = jobs.get(id)
        if (!listed.has(id) && !isJobOver(job) && job?.state !== 'confirmed_by_device') reread(id)
      }
      for (const [id, job] of jobs) {
        if (isJobOver(job) && job.state !== 'cancelled' && !intentOf(id)) jobs.delete(id)
      }
    }
    notify()
  }

  function listPending(): HardwareJob[] {
    const { ok, jobs: listed } = ask('hardwareListPending')
    return ok !== false && Array.isArray(listed) ? listed.filter(isJob) : []
  }

  /** @public */
  function onEvent(detail: unknown): void {
    if (!isPlainObject(detail)) return
    if (detail.event === 'scan') {
      try {
        deps.scanned(detail)
      } catch (error) {
        console.error(error)
      }
      return
    }
    const { requestId: id, attempt, ...fields } = detail
    if (typeof id !== 'string' || !id) return
    if (!available() || !reread(id)) {
      const next = { ...jobs.get(id), ...fields, ...(attempt !== undefined && { attempts: attempt }), requestId: id }
      if (isJob(next)) keep(next)
    }
    notify()
  }

  async function start(): Promise<void> {
    if (started) return
    started = true
    const { page } = deps
    page.defaultView?.addEventListener('tobrena-hardware', (event) => onEvent((event as CustomEvent).detail))
    page.addEventListener('visibilitychange', () => {
      if (page.visibilityState === 'visible') refresh()
    })
    await reconcile()
    refresh()
  }

  /** What the operator decided about a job. */
  async function resolve(id: string, decision: string, more: object = {}): Promise<AppAnswer> {
    if (!available()) throw new Error(t('hw.noBridge'))
    const intent = intentOf(id)
    if (decision === 'discard') {
      await write((rows) => rows.filter((row) => row.requestId !== id))
      notify()
      return { ok: true }
    }
    if (decision === 'resend' || (decision === 'retry' && intent && !intent.registered)) {
      if (!intent || intent.payload === null) throw new Error(t('hw.noBridge'))
      await edit(id, { refused: null })
      const answer = await register(intent)
      if (answer.ok === false) throw failure(answer, id)
      return answer
    }
    const answer = ask('hardwareResolve', JSON.stringify({ requestId: id, decision, ...more }))
    if (answer.ok === false) throw failure(answer, id)
    refresh()
    return answer
  }

  // ---------- which printer serves what, on this device ----------

  const bindings = () => notes.record<string>(BINDINGS)
  const profileFor = (destination: string): string => bindings()[destination] || 'default'

  function bind(destination: string, profileId: string): void {
    const { [destination]: _before, ...others } = bindings()
    const next = profileId && profileId !== 'default' ? { ...others, [destination]: profileId } : others
    notes.write(BINDINGS, JSON.stringify(next))
    notify()
  }

  return {
    available,
    ask,
    causeText,
    submit,
    reconcile,
    refresh,
    start,
    resolve,
    onEvent,
    intents,
    jobs: jobs as ReadonlyMap<string, HardwareJob>,
    profileFor,
    bind,
    bindings,
  }
}

export type Hardware = ReturnType<typeof createHardware>
