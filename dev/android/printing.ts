/*
 * Keeps a journal of print jobs and plays the printer that works through it. A submitted request
 * becomes an entry in the state `queued`, and `printQueued` runs such entries in the order of the
 * journal. Each run ends in a state that depends on the switches in `printer`, and `setState`
 * reports it through `onChange`. Jobs that failed or whose outcome is unknown wait for
 * `hardwareResolve`, which queues them again, cancels them or adds a copy. Entries are never
 * removed, and both the recognition of repeated requests and the numbering of copies rely on that.
 */
import type { PlainObject } from '../../shared/core/validate.ts'

/** The app's print queue, and the printer behind it. `papers` has what was printed. */

type Request = PlainObject & { requestId: string; payloadHash: string; operation: string; payload: PlainObject }

interface Job extends PlainObject {
  requestId: string
  state: string
  attempts: number
}

/**
 * The states that the page still has to hear about or decide on. Jobs that were sent, confirmed or
 * cancelled are left out of the list.
 */
const PENDING_STATES = ['queued', 'sending', 'waiting_permission', 'failed_before_send', 'outcome_unknown']
const UNKNOWN_JOB = { ok: false, code: 'REQUEST_INVALID', error: 'Unknown job' }

/** Data that stays while the app is closed. */
export const newPrintMemory = () => ({
  journal: [] as Array<{ request: Request; job: Job }>,
  papers: [] as Array<{ requestId: string; text: string }>,
  openings: [] as string[],
  /** The stations' own printers, in the shop's network. */
  stations: { off: false, papers: [] as Array<{ host: string; text: string }> },
  printer: {
    paper: true,
    /** The connection breaks while it prints. */
    breaks: false,
    /** The printer confirms each job; most don't. */
    confirms: false,
  },
})

export function createPrinting(
  { journal, papers, openings, printer }: ReturnType<typeof newPrintMemory>,
  now: () => number,
  onChange: (job: Job) => void,
) {
  const findEntry = (requestId: unknown) => journal.find(({ job }) => job.requestId === requestId)

  // Without an `error`, the one from an earlier attempt is cleared, so a retried job doesn't carry
  // it along.
  function setState(job: Job, state: string, error: { code: string; message: string } | null = null): void {
    Object.assign(job, { state, error })
    onChange(job)
  }

  // Missing paper is found before anything is printed, hence `failed_before_send`. A drawer opens
  // without paper, so it skips that check.
  function runJob({ request, job }: { request: Request; job: Job }): void {
    const { requestId } = job
    job.attempts += 1
    if (request.operation === 'drawer.open') openings.push(requestId)
    else if (!printer.paper) {
      setState(job, 'failed_before_send', { code: 'PAPER_OUT', message: 'Out of paper' })
      return
    } else papers.push({ requestId, text: String(request.payload.text ?? '') })
    // By now the text is on paper or the drawer is open; a broken link only hides this from the
    // app. That is why the outcome is unknown and not failed.
    if (printer.breaks) {
      setState(job, 'outcome_unknown', { code: 'TRANSPORT_INTERRUPTED', message: 'Link lost' })
    } else setState(job, printer.confirms ? 'confirmed_by_device' : 'sent_unconfirmed')
  }

  function printQueued(): void {
    // A listener of `onChange` may submit another job during this loop; it lands at the end of the
    // journal and runs in the same pass.
    for (const entry of journal) if (entry.job.state === 'queued') runJob(entry)
  }

  // Adding a job reports no change: `onChange` first hears of it when it runs. `copyFields` come
  // last and win over the fields of the request.
  function addJob(request: Request, copyFields: object = {}): Job {
    const { requestId, operation, profileId, source, destination } = request
    const requestFields = { requestId, operation, profileId, source, destination, createdAt: now() }
    const job: Job = { ...requestFields, state: 'queued', attempts: 0, ...copyFields }
    journal.push({ request, job })
    return job
  }

  /** Returns the existing job if the same request comes again, so that nothing prints twice. */
  function hardwareSubmit(request: Request) {
    const existing = findEntry(request.requestId)
    // The hash is compared as the caller gave it. A match returns the job as it stands, whatever
    // its state.
    if (existing && existing.request.payloadHash !== request.payloadHash) {
      return { ok: false, code: 'REQUEST_CONFLICT', error: 'Same request, other content' }
    }
    return { ok: true, job: existing?.job ?? addJob(request) }
  }

  function hardwareResolve({ requestId, decision }: PlainObject) {
    const entry = findEntry(requestId)
    if (!entry) return UNKNOWN_JOB
    const { request, job } = entry
    job.decision = decision
    // The job runs again at the next `printQueued`, and its `attempts` go on counting.
    if (decision === 'retry') setState(job, 'queued')
    if (decision === 'cancel') setState(job, 'cancelled')
    if (decision === 'reprint_copy') {
      // Counts the copies made so far: the first copy of `r1` becomes `r1~1`, the next one `r1~2`.
      // The original keeps its state.
      const copyIndex = journal.filter((entry) => entry.job.copyOf === requestId).length + 1
      addJob({ ...request, requestId: `${requestId}~${copyIndex}` }, { copyOf: requestId, copyIndex })
    }
    return { ok: true }
  }

  const operations = {
    hardwareSubmit,
    hardwareResolve,
    hardwareGet: (requestId: string) => ({ ok: findEntry(requestId) !== undefined, job: findEntry(requestId)?.job }),
    hardwareListPending: () => ({
      ok: true,
      jobs: journal.map(({ job }) => job).filter(({ state }) => PENDING_STATES.includes(state)),
    }),
  }
  return { operations, printQueued }
}
