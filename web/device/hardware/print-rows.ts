import { t, tIf } from '../../i18n.ts'
import { html, type Markup } from '../../ui/html.ts'
import { dataAttr } from '../../ui/kit.ts'
import type { HardwareIntent } from '../envelope.ts'
import type { Hardware } from './hardware.ts'
import { ATTENTION_STATES, type HardwareJob, isJobOver, type JobState, SENT_STATES } from './hardware-jobs.ts'

/** A job as shown to the operator, from this device's list or the app's queue. */
export interface PrintRow extends Partial<Omit<HardwareJob, 'state'>> {
  requestId: string
  state: JobState | 'not_registered'
  label: string
  createdAt: number
  /** The app doesn't have it. */
  local?: true
}

const SENT_SHOWN = 10
const ID_SHOWN = 8

function kindLabel({ kind, id }: Partial<HardwareIntent['source']> = {}): string {
  const name = tIf(`hw.kind.${kind}`) ?? t('hw.kind.other')
  return id ? `${name} · ${id.slice(-ID_SHOWN)}` : name
}

function rowOfIntent(intent: HardwareIntent): PrintRow {
  const { requestId, refused, label, source, destination, profileId, createdAt, operation } = intent
  const fields = { requestId, destination, profileId, createdAt, operation }
  const text = label || kindLabel(source)
  return { ...fields, state: 'not_registered', error: refused ?? null, attempts: 0, label: text, local: true }
}

/** `countOthers` counts prints to check that don't use the queue. */
export function createPrintRows({ intents, jobs }: Pick<Hardware, 'intents' | 'jobs'>, countOthers: () => number) {
  /** Oldest first. */
  function rows(): PrintRow[] {
    const intentsById = new Map(intents().map((intent) => [intent.requestId, intent]))
    const waiting = [...intentsById.values()].filter(({ registered }) => !registered).map(rowOfIntent)
    const local = new Set(waiting.map(({ requestId }) => requestId))
    const printed = [...jobs.values()]
      .filter(({ requestId }) => !local.has(requestId))
      .map((job) => ({
        ...job,
        error: job.error?.code ? job.error : null,
        label: intentsById.get(job.requestId)?.label || kindLabel(job.source),
        createdAt: job.createdAt || 0,
      }))
    return [...waiting, ...printed].sort((a, b) => a.createdAt - b.createdAt)
  }

  /** Rows that somebody has to check. */
  const attention = () => rows().filter((row) => ATTENTION_STATES.includes(row.state) && !isJobOver(row))
  const attentionCount = (): number => attention().length + countOthers()

  /** The latest prints that were sent without a confirmation, or cancelled. Newest first, without drawer openings. */
  const unconfirmed = () =>
    rows()
      .filter(({ operation }) => operation !== 'drawer.open')
      .filter((row) => SENT_STATES.includes(row.state) && (row.state === 'cancelled' || !isJobOver(row)))
      .slice(-SENT_SHOWN)
      .reverse()

  /** Shown in the top bar while prints need attention. A button only for those who may open the page of prints. */
  function chip(mayOpen: boolean): Markup | '' {
    const count = attentionCount()
    if (!count) return ''
    const text = html`<span class="visually-hidden">${t('hw.chip', { count })}</span><span aria-hidden="true">${t('hw.chipShort', { count })}</span>`
    if (!mayOpen) return html`<span class="pill is-warn" data-hw-count="${count}">${text}</span>`
    return html`<button type="button" class="pill is-warn" ${dataAttr('navigate', 'printjobs')} data-hw-count="${count}">${text}</button>`
  }

  return { rows, attention, attentionCount, unconfirmed, chip }
}

export type PrintRows = ReturnType<typeof createPrintRows>
