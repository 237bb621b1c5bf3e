import type { PlainObject } from '../../shared/core/validate.ts'

/** The app's own queue of jobs and the printer behind it: what lies on the counter is in `papers`. */

type Request = PlainObject & { requestId: string; payloadHash: string; operation: string; payload: PlainObject }

interface Job extends PlainObject {
  requestId: string
  state: string
  attempts: number
}

const PENDING = ['queued', 'sending', 'waiting_permission', 'failed_before_send', 'outcome_unknown']
const REFUSED = { ok: false, code: 'REQUEST_INVALID', error: 'Unknown job' }

/** What stays while the app is closed. */
export const newCounter = () => ({
  journal: [] as Array<{ request: Request; job: Job }>,
  papers: [] as Array<{ requestId: string; text: string }>,
  openings: [] as string[],
  /** The stations' own printers, in the shop's network. */
  stations: { off: false, papers: [] as Array<{ host: string; text: string }> },
  printer: {
    paper: true,
    /** The cable comes loose while it prints. */
    breaks: false,
    /** It tells when the paper is out; most don't. */
    confirms: false,
  },
})

export function createPrinting(
  { journal, papers, openings, printer }: ReturnType<typeof newCounter>,
  now: () => number,
  changed: (job: Job) => void,
) {
  const find = (requestId: unknown) => journal.find(({ job }) => job.requestId === requestId)

  function move(job: Job, state: string, error: { code: string; message: string } | null = null): void {
    Object.assign(job, { state, error })
    changed(job)
  }

  function print({ request, job }: { request: Request; job: Job }): void {
    const { requestId } = job
    job.attempts += 1
    if (request.operation === 'drawer.open') openings.push(requestId)
    else if (!printer.paper) {
      move(job, 'failed_before_send', { code: 'PAPER_OUT', message: 'Out of paper' })
      return
    } else papers.push({ requestId, text: String(request.payload.text ?? '') })
    if (printer.breaks) {
      move(job, 'outcome_unknown', { code: 'TRANSPORT_INTERRUPTED', message: 'Link lost' })
    } else move(job, printer.confirms ? 'confirmed_by_device' : 'sent_unconfirmed')
  }

  /** Prints what waits, one after the other. */
  function work(): void {
    for (const entry of journal) if (entry.job.state === 'queued') print(entry)
  }

  function add(request: Request, more: object = {}): Job {
    const { requestId, operation, profileId, source, destination } = request
    const about = { requestId, operation, profileId, source, destination, createdAt: now() }
    const job: Job = { ...about, state: 'queued', attempts: 0, ...more }
    journal.push({ request, job })
    return job
  }

  /** The same request with the same content is the same job: it never prints twice. */
  function hardwareSubmit(request: Request) {
    const known = find(request.requestId)
    if (known && known.request.payloadHash !== request.payloadHash) {
      return { ok: false, code: 'REQUEST_CONFLICT', error: 'Same request, other content' }
    }
    return { ok: true, job: known?.job ?? add(request) }
  }

  function hardwareResolve({ requestId, decision }: PlainObject) {
    const known = find(requestId)
    if (!known) return REFUSED
    const { request, job } = known
    job.decision = decision
    if (decision === 'retry') move(job, 'queued')
    if (decision === 'cancel') move(job, 'cancelled')
    if (decision === 'reprint_copy') {
      const copyIndex = journal.filter((entry) => entry.job.copyOf === requestId).length + 1
      add({ ...request, requestId: `${requestId}~${copyIndex}` }, { copyOf: requestId, copyIndex })
    }
    return { ok: true }
  }

  const operations = {
    hardwareSubmit,
    hardwareResolve,
    hardwareGet: (requestId: string) => ({ ok: find(requestId) !== undefined, job: find(requestId)?.job }),
    hardwareListPending: () => ({
      ok: true,
      jobs: journal.map(({ job }) => job).filter(({ state }) => PENDING.includes(state)),
    }),
  }
  return { operations, work }
}
