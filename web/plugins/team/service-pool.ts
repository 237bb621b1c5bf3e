/*
 * Draws the page on which a store's service charge is shared out, and sends the validation that
 * makes the shares final. One `PoolView` at a time holds the terms, the figures and the state of
 * their loading. Drawing the page goes through `activeView`, which keeps, refreshes or replaces
 * that view; edits go through `changeTerms`. Both hand over to `updatePreview`, which loads
 * figures in the background and draws the page again when they arrive. Validating sends the
 * fingerprint of the figures on screen, then drops the view so that the next one follows the new
 * pool.
 */
import { finishSheet } from '../../client/finish-sheet.ts'
import '../../ui/styles/pool.css'
import { staffInStore } from '../../../shared/access/write-stores.ts'
import { clockMinutes, isDay } from '../../../shared/core/business-day.ts'
import { compareStrings } from '../../../shared/core/groups.ts'
import { findById } from '../../../shared/core/validate.ts'
import { MAX_POOL_DAYS } from '../../../shared/plugins/team/pool-options.ts'
import type { PoolOverride, ServicePool } from '../../../shared/plugins/team/rows.ts'
import { computeServicePool, type PoolPreview, standingPools } from '../../../shared/plugins/team/service-pool.ts'
import { countDays, witaDay } from '../../../shared/plugins/team/wita.ts'
import type { Staff } from '../../../shared/schemas/people.ts'
import { roleBase } from '../../../shared/schemas/role-rights.ts'
import type { Client } from '../../client/client.ts'
import { refusalError } from '../../client/error-text.ts'
import type { Screen } from '../../client/screen.ts'
import { sendToServer } from '../../client/send-to-server.ts'
import { codeOf, failure } from '../../device/failure.ts'
import { withParams } from '../../device/transport.ts'
import { formatDate, formatNumber, signedMoney, t } from '../../i18n.ts'
import { type Content, classes, html, type Markup } from '../../ui/html.ts'
import { ghost, listGroup, listRow, primary, summaryRow } from '../../ui/kit.ts'
import { staffName } from '../../ui/staff-name.ts'
import { empty, notice, skeleton, tag } from '../../ui/states.ts'
import { canAskServer, dayMonth, shortPeriod } from './earnings.ts'
import { editShare, shareList, withOverride } from './pool-shares.ts'
import { defaultTerms, type PoolTerms, readTerms, termsForm, toPoolInput } from './pool-terms.ts'
import { createValidatedPoolSheet, type ValidatedPoolDeps } from './validated-pool.ts'

/** The page of the service pool: the money to share, the members' shares, and the button that makes them final. */

interface PoolView {
  storeId: string
  /** The latest pool that wasn't voided: the terms follow it. */
  lastPoolId: string | undefined
  terms: PoolTerms
  /** The day on which the period was proposed, or '' if somebody chose it. */
  proposedOn: string
  /**
   * Null until the first figures arrive, and again after a failed request. While newer figures are
   * loading, the previous ones stay here.
   */
  preview: PoolPreview | null
  /** `asked` while figures are loading, `stale` after a validation was refused because its figures have changed. */
  state: 'asked' | 'ready' | 'stale'
  /**
   * Text for the screen, or '' if the last request didn't fail. A failed view is `ready` too, with
   * an error and no preview.
   */
  error: string
  /** Time of the request, in milliseconds. */
  at: number
  /**
   * The connection's count of reconnects when the figures were requested. If the page's count
   * differs later, a failed request is worth another try.
   */
  reconnects: number
  /** Keeps the form open on phones until the figures are requested. */
  keepsFormOpen: boolean
}

/** Older previews are refreshed when the page is drawn. */
const MAX_PREVIEW_AGE_MS = 300_000
/** Limit for the message that names members who have to clock in or out. */
const MAX_NAMES = 8

export function createServicePoolUI(
  client: Client,
  deps: ValidatedPoolDeps & {
    /** Button that opens the commissions. */
    commissions(): Content
  },
) {
  const { document } = deps
  const validatedPoolSheet = createValidatedPoolSheet(client, deps)
  // Undefined until the first drawing and after a validation; `activeView` then builds a new view.
  let savedView: PoolView | undefined
  /** Number of the last request: earlier answers are ignored. */
  let lastRequest = 0

  const nowMs = () => Date.parse(client.now())
  const pools = (storeId: string) => (client.state.servicePools ?? []).filter((pool) => pool.storeId === storeId)

  /**
   * The view of the active store. A new one starts with terms that follow the last pool. Requests the figures if there
   * are none yet, or if they are too old.
   */
  function activeView(): PoolView {
    const { activeStore: storeId } = client.page
    const last = standingPools(client.state, storeId).at(-1)
    const today = witaDay(client.now())
    // Typed terms last as long as the store and its latest standing pool stay the same. Once a
    // pool is validated or voided, also on another device, the id differs and the terms start
    // afresh.
    if (savedView?.storeId === storeId && savedView.lastPoolId === last?.id) {
      if (savedView.proposedOn && savedView.proposedOn !== today) {
        // Set before the request, or each later drawing on the same day would replace the period
        // and ask again. Only the period moves; the other terms are kept.
        savedView.proposedOn = today
        const { from, to } = defaultTerms(last, today)
        void updatePreview({ ...savedView.terms, from, to })
      }
      // `at` is set when a request starts, also one that fails. The drawing after an error
      // therefore doesn't ask again at once, which would go on in a loop.
      const isOld = nowMs() - savedView.at > MAX_PREVIEW_AGE_MS
      const mayWorkNow = savedView.error && savedView.reconnects !== client.page.reconnects
      // A view that is `asked` already has a request under way, and a `stale` one waits until
      // somebody asks for new figures.
      if (savedView.state === 'ready' && (isOld || mayWorkNow)) void updatePreview(savedView.terms)
      return savedView
    }
    // The period of a voided pool has to be shared again. If it was voided several times, the last time counts.
    const [voided] = pools(storeId)
      .filter(({ status, from }) => status === 'voided' && from > (last?.to ?? ''))
      .sort((a, b) => compareStrings(b.voidedAt ?? '', a.voidedAt ?? ''))
    // The other terms are taken from the voided pool as well, and its own period then replaces the
    // proposed one. With nothing voided after the last standing pool, the proposal follows that
    // pool.
    const terms = {
      ...defaultTerms(voided ?? last, today),
      ...(voided && { from: voided.from, to: voided.to }),
    }
    const unknown = { preview: null, state: 'asked', error: '', at: 0, reconnects: 0, keepsFormOpen: false } as const
    // A voided pool's period counts as chosen, hence the empty `proposedOn`: the next day must not
    // move its end.
    savedView = { storeId, lastPoolId: last?.id, terms, proposedOn: voided ? '' : today, ...unknown }
    // This works on `savedView`, so the view has to be stored first. It also fills in `at` and
    // `reconnects`, which are only placeholders above.
    void updatePreview(savedView.terms)
    return savedView
  }

  async function loadPreview(storeId: string, terms: PoolTerms): Promise<PoolPreview> {
    const { from, to } = terms
    // Both days must be valid before they are compared or counted. A period of a single day, with
    // `from` equal to `to`, passes the comparison.
    if (!isDay(from) || !isDay(to) || from > to || countDays(from, to) > MAX_POOL_DAYS) {
      throw failure('plugin.team.pool.badPeriod')
    }
    const validated = standingPools(client.state, storeId)
    // Two periods overlap if each begins no later than the other ends. With a standing pool from 1
    // to 31 December, a period from 31 December to 5 January is refused for the one day they
    // share.
    if (validated.some((pool) => pool.from <= to && pool.to >= from)) throw failure('error.TEAM_POOL_OVERLAP')
    // Overlaps are ruled out by now, so such a pool lies wholly after the new period. Pools can
    // only be added at the end, not before one that stands.
    if (validated.some((pool) => pool.from > to)) throw failure('error.TEAM_POOL_PERIOD_INVALID')
    const input = { storeId, ...toPoolInput(terms) }
    // The demo works its figures out from the state on the device, but only after the same checks
    // of the period.
    if (client.envelope?.demo) return computeServicePool(client.state, input)
    // Only the server has the whole past, without which the figures would be wrong.
    if (!canAskServer(client)) throw failure('plugin.team.pool.unavailable')
    // The overrides are a list, which has to travel as one parameter of the address.
    const participants = JSON.stringify(input.participants)
    const answer = await client.request(
      'GET',
      withParams('/api/reports', { kind: 'service-pool', ...input, participants }),
    )
    // A refusal can arrive inside an answer that otherwise succeeded. It is thrown here, so that
    // `updatePreview` handles it like any other failure.
    const { servicePool } = answer as { servicePool?: PoolPreview | { error: string; message: string } }
    if (!servicePool) throw failure('plugin.team.pool.unavailable')
    if ('error' in servicePool) throw refusalError(servicePool.message, { code: servicePool.error })
    return servicePool
  }

  async function updatePreview(terms: PoolTerms): Promise<void> {
    const view = savedView
    if (!view) return
    // If requests 4 and 5 are under way and the answer to 4 comes last, 4 no longer equals
    // `lastRequest` and is dropped. The count is shared by all views, so an answer for the
    // previous store is dropped too.
    const request = ++lastRequest
    // Runs before the first await, so a caller that draws right afterwards already shows the new
    // terms. The preview is left alone here, which keeps the old figures visible.
    Object.assign(view, { terms, state: 'asked', error: '', at: nowMs(), reconnects: client.page.reconnects })
    try {
      const answer = await loadPreview(view.storeId, terms)
      if (request !== lastRequest) return
      Object.assign(view, { preview: answer, state: 'ready' })
    } catch (error) {
      if (request !== lastRequest) return
      // The old figures belong to other terms or an earlier time, so they go. Back in `ready`, the
      // view can be refreshed by a later drawing.
      Object.assign(view, { preview: null, state: 'ready', error: client.errorText(error) })
    }
    client.render()
  }

  /** Previews the new terms at once; the old figures stay, pale, until the new ones are there. */
  function changeTerms(terms: PoolTerms, keepsFormOpen = true): void {
    const view = activeView()
    view.keepsFormOpen = keepsFormOpen
    // Has to come before `updatePreview`, which replaces `view.terms` at once and would make both
    // sides equal. From here on, a new day leaves the period alone.
    if (terms.from !== view.terms.from || terms.to !== view.terms.to) view.proposedOn = ''
    void updatePreview(terms)
    client.render()
  }

  // ---------- the page ----------

  function amountRows({ base, late, retentions, carriedIn }: PoolPreview): Markup {
    // Amounts of zero get no row. Refunds, unsettled sums and retentions are passed as negative
    // amounts, so that their sign is shown.
    const row = (label: Content, amount: number) => amount !== 0 && summaryRow(label, signedMoney(amount, client.money))
    return html`<div class="pool-sums">${summaryRow(t('plugin.team.pool.collected'), client.money(base.serviceCharge))}${row(t('plugin.team.pool.refunds'), -base.refunds)}${row(t('plugin.team.pool.unsettled'), -base.unsettledExcluded)}${row(t('plugin.team.pool.tips'), base.tips)}
      ${late.map(({ from, to, amount }) => row(t('plugin.team.pool.late', { from: dayMonth(from), to: dayMonth(to) }), amount))}${retentions.map(({ key, percent, amount }) => row(html`${t(`plugin.team.pool.retention.${key}`)} ${formatNumber(percent)} %`, -amount))}${row(t('plugin.team.pool.carriedIn'), carriedIn)}</div>`
  }

  /** If there is money but nobody to share it, names the members who have to clock in or out. */
  function emptyText({ storeId }: PoolView, { distributable, participants }: PoolPreview): string {
    const { state } = client
    const clockedIn = participants.filter(({ open }) => open)
    const worksHere = (member: Staff) =>
      member.active !== false && roleBase(state, member.role) !== 'owner' && staffInStore(state, member, storeId)
    // With participants, only those still clocked in are awaited. Without any, it is all active
    // staff of the store except owners; a member without an `active` field counts as active.
    const awaited = (participants.length ? clockedIn : state.staff.filter(worksHere)).map(({ name }) => name)
    if (distributable <= 0 || !awaited.length) return t('plugin.team.pool.empty')
    // With 11 members awaited, the text lists 8 names and ends in " +3".
    const suffix = awaited.length > MAX_NAMES ? ` +${awaited.length - MAX_NAMES}` : ''
    const names = awaited.slice(0, MAX_NAMES).join(', ') + suffix
    return t(clockedIn.length ? 'plugin.team.pool.clockOutFirst' : 'plugin.team.pool.clockInFirst', { names })
  }

  function poolColumns(view: PoolView, preview: PoolPreview): Markup {
    const { distributable, participants, shared, carriedOut, presetPending } = preview
    // `confirmValidation` checks the state again, but whether the pool is empty or its preset
    // pending is checked only here.
    const isBlocked = view.state !== 'ready' || preview.empty || presetPending
    const validateButton = primary(t('plugin.team.pool.validate'), 'pool-validate', '', { disabled: isBlocked })
    const emptyState = empty(t('plugin.team.pool.none'), '', {
      icon: 'timeclock',
      action: ghost(t('nav.timeclock'), 'navigate', { id: 'timeclock' }),
    })
    return html`<div class="${classes('pool-columns', view.state !== 'ready' && 'is-stale')}">
      <section class="panel pool-result"><p class="pool-amount"><span>${t('plugin.team.pool.distributable')}</span><b class="amount">${client.money(distributable)}</b></p>
        ${amountRows(preview)}${preview.empty && html`<p class="muted">${emptyText(view, preview)}</p>`}${presetPending && notice(t('plugin.team.pool.pendingHelp'))}<div class="pool-go">${validateButton}</div></section>
      <section class="panel pool-people"><header class="panel-head"><h2>${t('plugin.team.pool.participants')}</h2><span class="muted amount">${client.money(shared)}</span></header>
        ${participants.length ? shareList(client, participants, { isEditable: true }) : emptyState}${ghost(t('plugin.team.pool.edit'), 'pool-edit', { icon: 'plus', small: true })}${summaryRow(t('plugin.team.pool.carriedOut'), client.money(carriedOut))}</section></div>`
  }

  function historyPanel(rows: readonly ServicePool[]): Markup {
    // Turned round, so that the pool stored last is on top. Voided pools stay in the list, marked
    // as such.
    const list = rows.toReversed().map((pool) => {
      const { id, status, at, validatedBy, shared } = pool
      const name = staffName(client.state, validatedBy)
      return listRow({
        title: shortPeriod(pool),
        subtitle: t('plugin.team.pool.validatedOn', { date: formatDate(at), name }),
        trailing: html`${status === 'voided' && tag(t('plugin.team.pool.status.voided'))}<span class="amount">${client.money(shared)}</span>`,
        className: status === 'voided' ? 'is-voided' : '',
        action: 'pool-open',
        id,
      })
    })
    return html`<section class="panel pool-history"><header class="panel-head"><h2>${t('plugin.team.pool.history')}</h2>${deps.commissions()}</header>${
      list.length ? listGroup(list) : html`<p class="muted">${t('plugin.team.pool.noHistory')}</p>`
    }</section>`
  }

  function renderServicePoolPage(): Markup {
    const view = activeView()
    const { terms, preview: figures, state, error } = view
    const retryButton = ghost(t('plugin.team.pool.preview'), 'pool-preview', { small: true })
    // Whether the fold is open is known only to the element on screen, so it is read before the
    // new markup replaces it.
    const isUnfolded = document.querySelector<HTMLDetailsElement>('.pool-terms > .fold')?.open === true
    const hasNights = clockMinutes(findById(client.state.stores, view.storeId)?.dayStartsAt) > 0
    // The form is also kept open while there are no figures, as after an error. The skeleton
    // appears only if nothing older can be shown in the meantime.
    return html`<main class="main pool">${termsForm(terms, { keepsFormOpen: view.keepsFormOpen || !figures, isUnfolded })}
      ${hasNights && html`<p class="muted">${t('export.calendarDays')}</p>`}
      ${state === 'stale' && notice(t('plugin.team.pool.stale'), 'warn', { actions: retryButton })}${error && notice(error, 'error')}
      ${figures ? poolColumns(view, figures) : state === 'asked' && html`<section class="panel">${skeleton('rows')}</section>`}${historyPanel(pools(view.storeId))}</main>`
  }

  // ---------- actions ----------

  async function sendValidation(view: PoolView, figures: PoolPreview): Promise<void> {
    // Chosen here and not by the server, so that the new pool can be found in the state
    // afterwards.
    const id = client.uid()
    const { fingerprint } = figures
    try {
      const data = { id, storeId: view.storeId, fingerprint, ...toPoolInput(view.terms) }
      await sendToServer(client, 'team.pool.validate', data)
    } catch (error) {
      // The notice with the retry button appears and validating is blocked. The figures aren't
      // replaced silently: somebody has to ask for them and look again.
      if (codeOf(error) === 'TEAM_POOL_STALE') view.state = 'stale'
      client.closeModal()
      client.render()
      // Thrown again after the clean-up, so that the caller learns of the failure too.
      throw error
    }
    // Dropped before the sheet is finished, so that a drawing from then on proposes the period
    // after the new pool.
    savedView = undefined
    finishSheet(client, t('plugin.team.pool.validated'))
    // If the sync broke off, the next one brings the pool.
    if (findById(client.state.servicePools, id)) validatedPoolSheet.openPool(id)
  }

  /**
   * A validation is final, so this first warns of an unfinished day, and of members who are still clocked in and would
   * get too little.
   */
  async function confirmValidation(): Promise<void> {
    const view = activeView()
    const { preview: figures } = view
    if (!figures || view.state !== 'ready') return
    const names = figures.participants.filter(({ open }) => open).map(({ name }) => name)
    // Days are compared as text, which works because they are written year first. On 30 December a
    // pool up to the 30th brings the warning, one up to the 29th doesn't.
    const isDayOpen = view.terms.to >= witaDay(client.now())
    if (!names.length && !isDayOpen) {
      await sendValidation(view, figures)
      return
    }
    const text = html`${isDayOpen && html`<p>${t('plugin.team.pool.dayOpen')}</p>`}${names.length > 0 && html`<p>${t('plugin.team.pool.openFirst', { names: names.join(', ') })}</p>`}`
    client.showModal(t('plugin.team.pool.title'), text, () => sendValidation(view, figures), {
      kind: 'dialog',
      submit: t('plugin.team.pool.validate'),
      name: 'pool-open-first',
    })
  }

  function editMember(staffId: string): void {
    const { preview: figures, terms } = activeView()
    const shares = figures?.participants ?? []
    // Undefined if the button carried no member's id, as the one below the list of shares does.
    const share = shares.find((row) => row.staffId === staffId)
    const apply = (override: PoolOverride) =>
      changeTerms({ ...terms, participants: withOverride(terms.participants, override) }, false)
    // With the `hotel` preset, shares are edited in days, whatever basis the terms hold.
    editShare(client, share, shares, terms.preset === 'hotel' ? 'days' : terms.basis, apply)
  }

  // Reads the form as it stands on the page, with the current terms as the second source.
  const typedTerms = () => readTerms(document, activeView().terms)
  // Editing a field or the basis keeps the form open, while the preview button lets it fold once
  // there are figures.
  return {
    parts: [{ plugin: 'team', actions: validatedPoolSheet.actions }],
    pages: { 'service-pool': renderServicePoolPage },
    actions: {
      'pool-preview': () => changeTerms(typedTerms(), false),
      'pool-basis': ({ dataset }) => changeTerms({ ...typedTerms(), basis: dataset.id as PoolTerms['basis'] }),
      'pool-edit': ({ dataset }) => editMember(dataset.id ?? ''),
      'pool-validate': confirmValidation,
    },
    change: [{ in: 'page:service-pool', on: '.pool-terms [name]', run: () => changeTerms(typedTerms()) }],
  } satisfies Screen
}
