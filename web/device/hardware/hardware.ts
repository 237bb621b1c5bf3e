import { isPlainObject, type PlainObject } from '../../../shared/core/validate.ts'
import type { Client } from '../../client/client.ts'
import { tIf } from '../../i18n.ts'
import type { Envelope, HardwareIntent, HardwareOperation } from '../envelope.ts'
import { createNotes } from '../notes.ts'
import { createTurns } from '../turns.ts'
import { type AppAnswer, askApp, type Bridge, UNAVAILABLE } from './bridge.ts'
import { hashText, KEEP_INTENTS, requestId, requestText, textOnly } from './hardware-intents.ts'
import {
  ATTENTION_STATES,
  documentId,
  type HardwareJob,
  isJob,
  isJobOver,
  PENDING_STATES,
  UNSENT_STATES,
} from './hardware-jobs.ts'

/**
 * Sends all jobs for printers and the cash drawer to the Android app's queue. A job is stored before the app gets it,
 * so that a crash loses none, and has an id, so that a repeated request never prints twice.
 */

export interface HardwareDeps {
  bridge: Pick<Bridge, 'offers' | 'bridgeCall'>
  page: Document
  /** Settings of this device only. */
  preferences: Storage | undefined
  /** Called after each change of a job. */
  onChange(): void
  /** Called with each code from the device's built-in scanner. */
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
  /** Makes repeated submits print only once. Without it, each job is a new copy. */
  requestId?: string
}

type Submitted = AppAnswer & { requestId: string; duplicate?: true }

const BINDINGS_KEY = 'tobrena-hardware-bindings'
export const TEXT_ONLY_KEY = 'tobrena-hardware-text-only'
/** How many registered jobs a refresh checks. */
const RECENT_LOOKUP = 25
const MAX_JOBS = 100

type HardwareClient = Pick<Client, 'envelope' | 'persist' | 't' | 'now' | 'uid'>

export function createHardware(client: HardwareClient, deps: HardwareDeps) {
  const { t } = client
  const { bridge } = deps
  const notes = createNotes(deps.preferences)
  const jobs = new Map<string, HardwareJob>()
  let started = false
  const { inTurn } = createTurns()

  const time = () => Date.parse(client.now())
  const intents = (): readonly HardwareIntent[] => client.envelope?.hwIntents ?? []
  const intentOf = (id: string) => intents().find((intent) => intent.requestId === id)
  /** Limits finished jobs, since a till runs for weeks. */
  function storeJob(job: HardwareJob): void {
    jobs.set(job.requestId, job)
    if (jobs.size <= MAX_JOBS) return
    const finished = [...jobs.values()].find(({ state }) => !PENDING_STATES.includes(state))
    if (finished) jobs.delete(finished.requestId)
  }

  /** False in a browser, and in an app without a print queue. */
  const available = (): boolean => bridge.offers('hardwareSubmit')

  function notify(): void {
    try {
      deps.onChange()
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

  const updateIntents = (change: (rows: readonly HardwareIntent[]) => HardwareIntent[]): Promise<void> =>
    client.persist((envelope: Envelope) => ({ ...envelope, hwIntents: change(envelope.hwIntents ?? []) }))

  async function updateIntent(id: string, fields: Partial<HardwareIntent>): Promise<void> {
    if (!client.envelope) return
    await updateIntents((rows) => rows.map((row) => (row.requestId === id ? { ...row, ...fields } : row)))
  }

  /** Gives a stored job to the app's queue. */
  async function register(intent: HardwareIntent): Promise<AppAnswer> {
    const { requestId: id } = intent
    const answer = ask('hardwareSubmit', requestText(intent))
    if (answer.ok === false) {
      const { code = 'HARDWARE_REQUEST_INVALID', error: message = '' } = answer
      // Without the app, the job stays and is sent at the next start.
      if (code !== UNAVAILABLE) await updateIntent(id, { refused: { code, message } })
    } else {
      if (isJob(answer.job)) storeJob(answer.job)
      const fields = { registered: true, payload: null, refused: null, registeredAt: time() }
      // The job prints even if this fails. It is then sent again at the next start, and recognised by its id.
      await updateIntent(id, fields).catch(console.error)
    }
    notify()
    return answer
  }

  // ---------- new jobs ----------

  const isUsed = (id: string) => intentOf(id) !== undefined || isJob(ask('hardwareGet', id).job)

  /**
   * The first free number after `count`, and its id. Both lists drop old jobs, so a count alone could repeat a number,
   * and nothing would print.
   */
  function nextCopy(name: string, count: number): { id: string; copy: number } {
    for (let copy = count + 1; ; copy++) {
      const id = requestId(name, `.${copy}`)
      if (!isUsed(id)) return { id, copy }
    }
  }

  async function submitNext(job: JobSpec): Promise<Submitted> {
    const { operation = 'print.submit', kind = 'document', id = client.uid(), destination = null } = job
    const count = intents().filter(({ source }) => source.kind === kind && source.id === id).length
    const isTextOnly = ['receipt', 'test'].includes(kind) && notes.read(TEXT_ONLY_KEY) === '1'
    const payload = JSON.stringify((isTextOnly && job.payload ? textOnly(job.payload) : job.payload) ?? {})
    const payloadHash = await hashText(`${operation}\n${payload}`)
    const request = job.requestId ? { id: requestId(job.requestId), copy: count + 1 } : nextCopy(`${kind}.${id}`, count)

    const existing = intentOf(request.id)
    if (existing && existing.payloadHash !== payloadHash) {
      throw failure({ code: 'HARDWARE_REQUEST_CONFLICT' }, request.id)
    }
    if (existing && (existing.registered || existing.payload === null)) {
      return { ok: true, registered: true, duplicate: true, requestId: request.id }
    }
    const intent: HardwareIntent = existing ?? {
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
    if (!existing) await updateIntents((rows) => [...rows, intent].slice(-KEEP_INTENTS))
    if (operation === 'drawer.open') cancelFailedOpenings()
    const answer = await register(intent)
    if (answer.ok === false) throw failure(answer, request.id)
    return { ...answer, requestId: request.id }
  }

  /** Prints, or opens the drawer. Throws if the queue refuses the job, which then stays in the list to check. */
  async function submit(job: JobSpec): Promise<Submitted> {
    if (!available()) throw new Error(t('hw.noBridge'))
    await start()
    // In turn, so that two copies get different numbers.
    return inTurn(() => submitNext(job))
  }

  // ---------- state of jobs ----------

  /** Gives the app the jobs that it doesn't have yet. Returns how many there were. */
  async function reconcile(): Promise<number> {
    if (!available()) return 0
    const waiting = intents().filter(({ registered, refused, payload }) => !registered && !refused && payload !== null)
    for (const intent of waiting) await register(intent)
    return waiting.length
  }

  /** Returns false if the app doesn't know the job. */
  function refreshJob(id: string): boolean {
    const { ok, job } = ask('hardwareGet', id)
    if (!ok || !isJob(job)) return false
    storeJob(job)
    return true
  }

  /** Reads the state of recent jobs from the app, and drops those that are over. */
  function refresh(): void {
    if (available()) {
      const pending = listPending()
      const listedIds = new Set(pending.map((job) => job.requestId))
      for (const job of pending) storeJob(job)
      for (const [id, { state }] of jobs) if (!listedIds.has(id) && PENDING_STATES.includes(state)) refreshJob(id)
      for (const { requestId: id } of intents()
        .filter(({ registered }) => registered)
        .slice(-RECENT_LOOKUP)) {
        const job = jobs.get(id)
        if (!listedIds.has(id) && !isJobOver(job) && job?.state !== 'confirmed_by_device') refreshJob(id)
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
    if (!available() || !refreshJob(id)) {
      const job = { ...jobs.get(id), ...fields, ...(attempt !== undefined && { attempts: attempt }), requestId: id }
      if (isJob(job)) storeJob(job)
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

  /** Applies the operator's decision about a job. */
  async function resolve(id: string, decision: string, options: object = {}): Promise<AppAnswer> {
    if (!available()) throw new Error(t('hw.noBridge'))
    const intent = intentOf(id)
    if (decision === 'discard') {
      await updateIntents((rows) => rows.filter((row) => row.requestId !== id))
      notify()
      return { ok: true }
    }
    if (decision === 'resend' || (decision === 'retry' && intent && !intent.registered)) {
      if (!intent || intent.payload === null) throw new Error(t('hw.noBridge'))
      await updateIntent(id, { refused: null })
      const answer = await register(intent)
      if (answer.ok === false) throw failure(answer, id)
      return answer
    }
    const answer = decide(id, decision, options)
    if (answer.ok === false) throw failure(answer, id)
    refresh()
    return answer
  }

  function decide(requestId: string, decision: string, options: object = {}): AppAnswer {
    const answer = ask('hardwareResolve', JSON.stringify({ requestId, decision, ...options }))
    // `refresh` doesn't ask for printed copies, which this device never stored.
    refreshJob(requestId)
    return answer
  }

  /** Prints documents again whose last job failed. */
  function retryFailed(documentIds: readonly string[]): void {
    for (const id of documentIds) {
      const job = [...jobs.values()].findLast((row) => documentId(row) === id)
      if (job && UNSENT_STATES.includes(job.state)) decide(job.requestId, 'retry')
    }
  }

  /** Nobody needs the drawer any more for payments before the current one. */
  function cancelFailedOpenings(): void {
    for (const { requestId: id, operation, state } of jobs.values()) {
      if (operation === 'drawer.open' && ATTENTION_STATES.includes(state)) decide(id, 'cancel')
    }
  }

  // ---------- printers by destination ----------

  const bindings = () => notes.readRecord<string>(BINDINGS_KEY)
  /** The id of the printer profile that this device uses for a destination. */
  const profileFor = (destination: string): string => bindings()[destination] || 'default'

  function bind(destination: string, profileId: string): void {
    const { [destination]: _before, ...others } = bindings()
    const next = profileId && profileId !== 'default' ? { ...others, [destination]: profileId } : others
    notes.write(BINDINGS_KEY, JSON.stringify(next))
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
    retryFailed,
    onEvent,
    intents,
    jobs: jobs as ReadonlyMap<string, HardwareJob>,
    profileFor,
    bind,
    bindings,
  }
}

export type Hardware = ReturnType<typeof createHardware>
