/*
 * Renders the page where the operator settles print jobs, and carries out the choices made there.
 * Each rendering first loads the printer profiles into a variable that the row and profile helpers
 * share, then builds sections of rows to check, in progress and sent. A table keyed by job state
 * supplies a row's tone and buttons. The buttons hand a job's id and a decision to one handler,
 * which passes them to the hardware queue and renders again, so the page keeps no copy of the
 * jobs.
 */
import { rowById } from '../../../shared/core/row-index.ts'
import { slipsBefore } from '../../../shared/tickets/station-picture.ts'
import type { ActionTable, Client } from '../../client/client.ts'
import type { FieldListener, Screen } from '../../client/screen.ts'
import { formatDate, type TextKey, t, tIf } from '../../i18n.ts'
import { fieldGroup, switchRow } from '../../ui/fields.ts'
import { html, joinFacts, type Markup } from '../../ui/html.ts'
import { uiIcon } from '../../ui/icons.ts'
import { ghost, listGroup, listRow, primary, statusLine, type Tone } from '../../ui/kit.ts'
import { notice } from '../../ui/states.ts'
import { createNotes } from '../notes.ts'
import { type Hardware, TEXT_ONLY_KEY } from './hardware.ts'
import { documentId } from './hardware-jobs.ts'
import type { PrintRow, PrintRows } from './print-rows.ts'
import type { PrinterProfile, Printers } from './printers.ts'

/** The page "Prints to check": all jobs of this device, with decisions for uncertain ones. */

interface PrintsPageDeps {
  hardware: Pick<Hardware, 'available' | 'causeText' | 'jobs' | 'resolve' | 'retryFailed'>
  prints: Pick<PrintRows, 'rows' | 'attention' | 'unconfirmed'>
  printers: Pick<Printers, 'profiles'>
  /** Chooses the scanner of this device. */
  scanner: { section(): Markup; actions: ActionTable }
  preferences: Storage | undefined
  /** Kitchen slips that this device couldn't print. */
  stationSlips(): Markup | false
}

type Decision = 'resend' | 'discard' | 'retry' | 'cancel' | 'mark_done' | 'reprint_copy'

/**
 * A `Record` over the whole union, so a new decision without a text doesn't compile.
 */
const DECISION_TEXTS: Readonly<Record<Decision, TextKey>> = {
  resend: 'hw.action.resend',
  discard: 'hw.action.discard',
  retry: 'hw.action.retry',
  cancel: 'hw.action.cancel',
  mark_done: 'hw.action.markDone',
  reprint_copy: 'hw.action.reprint',
}

/**
 * `next` must also be listed in `decisions`, because buttons are made from that list alone and
 * `next` only picks which of them stands out.
 */
interface StateRow {
  tone: Tone
  decisions?: readonly Decision[]
  /** The recommended decision, if one is needed. */
  next?: Decision
}

/**
 * Has an entry for each job state plus `not_registered`, which print-rows.ts gives to intents that
 * the app hasn't registered. States without `decisions` show no buttons.
 */
const STATES: Readonly<Record<PrintRow['state'], StateRow>> = {
  not_registered: { tone: 'error', decisions: ['resend', 'discard'], next: 'resend' },
  queued: { tone: 'ok', decisions: ['cancel'] },
  sending: { tone: 'ok' },
  waiting_permission: { tone: 'warn', decisions: ['retry', 'cancel'], next: 'retry' },
  failed_before_send: { tone: 'error', decisions: ['retry', 'cancel'], next: 'retry' },
  outcome_unknown: { tone: 'error', decisions: ['mark_done', 'reprint_copy', 'cancel'], next: 'reprint_copy' },
  sent_unconfirmed: { tone: 'warn', decisions: ['mark_done', 'reprint_copy'] },
  confirmed_by_device: { tone: 'ok' },
  cancelled: { tone: 'off' },
}
/** Not for drawers, which have no paper and must not open again without a record. */
const PAPER_DECISIONS: readonly Decision[] = ['mark_done', 'reprint_copy']

type PageClient = Pick<Client, 'state' | 'envelope' | 'render' | 'toast'>

export function createPrintsPage(client: PageClient, deps: PrintsPageDeps) {
  const { hardware, prints, printers, scanner } = deps
  const notes = createNotes(deps.preferences)

  // Checks the state before the error: a drawer with an unknown outcome and any unconfirmed print
  // get a fixed text, even if the job carries an error. Otherwise the error explains the row, and
  // without one the hint for its state does.
  function causeLine({ state, error, deviceResult, operation }: PrintRow): string {
    // The operator can see whether the drawer is open.
    if (state === 'outcome_unknown' && operation === 'drawer.open') return t('drawer.commandSent')
    if (state === 'sent_unconfirmed') {
      return t(deviceResult?.systemDialog ? 'hw.cause.SYSTEM_DIALOG' : 'hw.cause.SENT_UNCONFIRMED')
    }
    return error ? hardware.causeText(error.code, error.message) : t(`hw.hint.${state}`)
  }

  /** Read from the app once per rendering. */
  let profiles: readonly PrinterProfile[] = []
  // Falls back to the id if the profile is gone from the list or its name is empty.
  const profileName = (id: string) => profiles.find((profile) => profile.id === id)?.name || id

  // Leaves out what tells the operator nothing: a first attempt isn't counted, and a `createdAt`
  // of 0, which print-rows.ts sets for a job without a time, gives no date. A copy without an
  // index counts as copy 1.
  function details(row: PrintRow): string {
    const { destination, profileId, attempts = 0, copyOf, copyIndex, createdAt } = row
    return joinFacts([
      destination && (tIf(`hw.dest.${destination}`) ?? destination),
      profileId && t('hw.row.profile', { name: profileName(profileId) }),
      attempts > 1 && t('hw.row.attempt', { count: attempts }),
      copyOf && t('hw.row.copy', { n: copyIndex || 1 }),
      createdAt > 0 && formatDate(createdAt),
    ])
  }

  function decisions({ state, requestId, operation }: PrintRow): Markup | false {
    const { decisions: all = [], next } = STATES[state]
    // A drawer opening in `outcome_unknown` keeps only `cancel`. Its `next`, `reprint_copy`, is
    // filtered out too, so no button is highlighted. In `sent_unconfirmed` nothing is left, and
    // the row gets no button bar.
    const offered = all.filter((decision) => operation !== 'drawer.open' || !PAPER_DECISIONS.includes(decision))
    const button = (decision: Decision) => {
      const options = { small: true, attrs: { 'data-decision': decision } }
      const label = t(DECISION_TEXTS[decision])
      if (decision === next) return primary(label, 'hw-resolve', requestId, options)
      return ghost(label, 'hw-resolve', { ...options, id: requestId })
    }
    return offered.length > 0 && html`<div class="print-decisions wrap">${offered.map(button)}</div>`
  }

  function rowHTML(row: PrintRow): Markup {
    const { state, label, requestId } = row
    const status = statusLine(t(`hw.state.${state}`), STATES[state].tone)
    return html`<div class="print-job" role="listitem" data-hw-item="${requestId}" data-hw-state="${state}">${listRow({
      title: label,
      subtitle: details(row),
      trailing: status,
    })}<p>${causeLine(row)}</p>${decisions(row)}</div>`
  }

  // Returns false for an empty list, so that the heading disappears too and `renderPage` can put
  // its "nothing to check" line there instead.
  const section = (title: TextKey, rows: readonly PrintRow[]): Markup | false =>
    rows.length > 0 && fieldGroup(t(title), html`<div role="list">${rows.map(rowHTML)}</div>`)

  const receiptSection = (): Markup =>
    fieldGroup(
      t('hw.sectionReceipt'),
      switchRow({
        label: t('hw.textOnly'),
        help: t('hw.textOnlyHelp'),
        checked: notes.read(TEXT_ONLY_KEY) === '1',
        attrs: { 'data-hw-text-only': true },
      }),
    )

  // Uses the profiles that `renderPage` has just loaded, so it must not run before that
  // assignment. A profile without a transport shows its `config.type`, or a question mark if that
  // is missing as well.
  function profileSection(): Markup | false {
    const rows = profiles.map(({ id, name, transport, config }) => {
      const link = t('hw.profile.transport', { transport: transport ?? String(config?.type ?? '?') })
      return listRow({
        leading: uiIcon('printers'),
        title: name || id,
        subtitle: `${link} · ${t('hw.profile.declared')}`,
      })
    })
    return rows.length > 0 && fieldGroup(t('hw.sectionProfiles'), listGroup(rows), { help: t('hw.profilesNote') })
  }

  function renderPage(): Markup {
    // Must come before the sections are built: their rows look up profile names in this variable
    // and would otherwise show those of the previous rendering.
    profiles = printers.profiles()
    const busy = prints.rows().filter(({ state }) => state === 'queued' || state === 'sending')
    // False if no row needs attention. The line saying so appears only if there are no kitchen
    // slips either, since those are also something to check.
    const toCheck = section('hw.sectionCheck', prints.attention())
    const slips = deps.stationSlips()
    const available = hardware.available()
    return html`<main class="main"><div class="settings-body">
      ${!available && notice(t('hw.browser'))}
      ${slips}
      ${toCheck || (!slips && fieldGroup(t('hw.sectionCheck'), statusLine(t('hw.empty'))))}
      ${section('hw.sectionBusy', busy)}
      ${section('hw.sectionSent', prints.unconfirmed())}
      ${scanner.section()}
      ${available && [receiptSection(), profileSection()]}
    </div></main>`
  }

  /** Earlier slips of a table are printed again before a later one, which may cancel their dishes and looks the same. */
  function retrySlipsBefore(id: string): void {
    // Orders of real guests can still be printed during a training.
    const { state } = client.envelope?.trainingOf ?? client
    // Only a job whose document is a kitchen order in this state has earlier slips to retry. For
    // other jobs no row is found and nothing happens here.
    const slip = rowById(state.kitchenOrders, documentId(hardware.jobs.get(id)))
    if (slip) hardware.retryFailed(slipsBefore(state, slip).map((row) => row.id))
  }

  // On a retry, the earlier slips of the table are handed over before the chosen job, which keeps
  // them first in line. If `resolve` rejects, neither the toast nor the new rendering follows.
  async function decide({ dataset }: HTMLElement): Promise<void> {
    const { id = '', decision = '' } = dataset
    if (decision === 'retry') retrySlipsBefore(id)
    await hardware.resolve(id, decision)
    client.toast(t('hw.toast.resolved'))
    client.render()
  }

  const change: readonly FieldListener[] = [
    {
      in: 'anywhere',
      on: '[data-hw-text-only]',
      // Stores `1` for on and null for off, matching `receiptSection`, which treats anything but
      // `1` as off.
      run({ checked }) {
        notes.write(TEXT_ONLY_KEY, checked ? '1' : null)
        client.render()
      },
    },
  ]

  // `printjobs` is the page name that the chip in print-rows.ts navigates to, and `hw-resolve` the
  // action name on the decision buttons. Each pair must change together.
  return {
    pages: { printjobs: renderPage },
    actions: { 'hw-resolve': decide },
    change,
    parts: [scanner],
  } satisfies Screen
}
