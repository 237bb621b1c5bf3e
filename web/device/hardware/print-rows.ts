import { t, tIf } from '../../i18n.ts'
import { html, type Markup } from '../../ui/html.ts'
import { dataAttr } from '../../ui/kit.ts'
import type { HardwareIntent } from '../envelope.ts'
import type { Hardware } from './hardware.ts'
import { ATTENTION_STATES, type HardwareJob, isJobOver, type JobState, SENT_STATES } from './hardware-jobs.ts'

/** One job as the operator sees it: what still waits here, or what the app's queue made of it. */
export interface PrintRow extends Partial<Omit<HardwareJob, 'state'>> {
  requestId: string
  state: JobState | 'not_registered'
  label: string
  createdAt: number
  /** The app never got it. */
  local?: true
}

const SENT_SHOWN = 10
const ID_SHOWN = 8

function kindLabel({ kind, id }: Partial<HardwareIntent['source']> = {}): string {
  const name = tIf(`hw.kind.${kind}`) ?? t('hw.kind.other')
  return id ? `${name} · ${id.slice(-ID_SHOWN)}` : name
}

function ofIntent(intent: HardwareIntent): PrintRow {
  const { requestId, refused, label, source, destination, profileId, createdAt, operation } = intent
  const about = { requestId, destination, profileId, createdAt, operation }
  const shown = label || kindLabel(source)
  return { ...about, state: 'not_registered', error: refused ?? null, attempts: 0, label: shown, local: true }
}

/** `others` counts the prints that never were in the queue. */
export function createPrintRows({ intents, jobs }: Pick<Hardware, 'intents' | 'jobs'>, others: () => number) {
  /** Oldest first. */
  function rows(): PrintRow[] {
    const known = new Map(intents().map((intent) => [intent.requestId, intent]))
    const waiting = [...known.values()].filter(({ registered }) => !registered).map(ofIntent)
    const local = new Set(waiting.map(({ requestId }) => requestId))
    const printed = [...jobs.values()]
      .filter(({ requestId }) => !local.has(requestId))
      .map((job) => ({
        ...job,
        error: job.error?.code ? job.error : null,
        label: known.get(job.requestId)?.label || kindLabel(job.source),
        createdAt: job.createdAt || 0,
      }))
    return [...waiting, ...printed].sort((a, b) => a.createdAt - b.createdAt)
  }

  const attention = () => rows().filter((row) => ATTENTION_STATES.includes(row.state) && !isJobOver(row))
  const attentionCount = (): number => attention().length + others()

  /** Newest first. A drawer has no paper to confirm. */
  const unconfirmed = () =>
    rows()
      .filter(({ operation }) => operation !== 'drawer.open')
      .filter((row) => SENT_STATES.includes(row.state) && (row.state === 'cancelled' || !isJobOver(row)))
      .slice(-SENT_SHOWN)
      .reverse()

  /** In the top bar, while somebody has to look at a print. */
  function chip(): Markup | '' {
    const count = attentionCount()
    if (!count) return ''
    return html`<button type="button" class="pill is-warn" ${dataAttr('navigate', 'printjobs')} data-hw-count="${count}"><span class="visually-hidden">${t('hw.chip', { count })}</span><span aria-hidden="true">${t('hw.chipShort', { count })}</span></button>`
  }

  return { rows, attention, attentionCount, unconfirmed, chip }
}

export type PrintRows = ReturnType<typeof createPrintRows>
