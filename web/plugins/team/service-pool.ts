import { finishSheet } from '../../client/finish-sheet.ts'
import '../../ui/styles/pool.css'
import { staffInStore } from '../../../shared/access/write-stores.ts'
import { clockMinutes, isDay } from '../../../shared/core/business-day.ts'
import { findById } from '../../../shared/core/validate.ts'
import { MAX_POOL_DAYS } from '../../../shared/plugins/team/pool-options.ts'
import type { PoolOverride, ServicePool } from '../../../shared/plugins/team/rows.ts'
import { computeServicePool, type PoolPreview, standingPools } from '../../../shared/plugins/team/service-pool.ts'
import { daysIn, witaDay } from '../../../shared/plugins/team/wita.ts'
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
import { asksServer, dayMonth, shortPeriod } from './earned.ts'
import { editShare, poolPeople, withOverride } from './pool-people.ts'
import { inputOf, readTerms, type Terms, termsForm, usualTerms } from './pool-terms.ts'
import { createPoolTold, type ToldDeps } from './pool-told.ts'

/** First what there is to share, beside it who gets what, and one button that makes it final. */

interface Shown {
  storeId: string
  terms: Terms
  preview: PoolPreview | null
  /** Why the figures may not hold: they are being worked out, or were refused. */
  state: 'asked' | 'ready' | 'stale'
  error: string
  /** When they were asked for. */
  at: number
  /** Somebody is at the fields: the next one is a tap away until they ask for the figures. */
  editing: boolean
}

/** Whoever comes back to the page later finds the figures of then. */
const FRESH_MS = 300_000
/** Of those who have to clock in. */
const NAMED = 8

export function createServicePoolUI(
  client: Client,
  deps: ToldDeps & {
    /** The way to what else people earn. */ commissions(): Content
  },
) {
  const { document } = deps
  const told = createPoolTold(client, deps)
  let shown: Shown | undefined
  /** Only the last question counts. */
  let asked = 0

  const now = () => Date.parse(client.now())
  const pools = (storeId: string) => (client.state.servicePools ?? []).filter((pool) => pool.storeId === storeId)

  /** The shop at work, with the terms that fit its last pool. */
  function current(): Shown {
    const { activeStore: storeId } = client.page
    if (shown?.storeId === storeId) {
      if (shown.state === 'ready' && now() - shown.at > FRESH_MS) void preview(shown.terms)
      return shown
    }
    const terms = usualTerms(standingPools(client.state, storeId).at(-1), witaDay(client.now()))
    shown = { storeId, terms, preview: null, state: 'asked', error: '', at: 0, editing: false }
    void preview(shown.terms)
    return shown
  }

  async function compute(storeId: string, terms: Terms): Promise<PoolPreview> {
    const { from, to } = terms
    if (!isDay(from) || !isDay(to) || from > to || daysIn(from, to) > MAX_POOL_DAYS) {
      throw failure('plugin.team.pool.badPeriod')
    }
    const standing = standingPools(client.state, storeId)
    if (standing.some((pool) => pool.from <= to && pool.to >= from)) throw failure('error.TEAM_POOL_OVERLAP')
    if (standing.some((pool) => pool.from > to)) throw failure('error.TEAM_POOL_PERIOD_INVALID')
    const input = { storeId, ...inputOf(terms) }
    if (client.envelope?.demo) return computeServicePool(client.state, input)
    // Without the past that the server reads, figures would be wrong to the last rupiah.
    if (!asksServer(client)) throw failure('plugin.team.pool.unavailable')
    const participants = JSON.stringify(input.participants)
    const answer = await client.request(
      'GET',
      withParams('/api/reports', { kind: 'service-pool', ...input, participants }),
    )
    const { servicePool } = answer as { servicePool?: PoolPreview | { error: string; message: string } }
    if (!servicePool) throw failure('plugin.team.pool.unavailable')
    if ('error' in servicePool) throw refusalError(servicePool.message, { code: servicePool.error })
    return servicePool
  }

  async function preview(terms: Terms): Promise<void> {
    const view = shown
    if (!view) return
    const turn = ++asked
    Object.assign(view, { terms, state: 'asked', error: '', at: now() })
    try {
      const answer = await compute(view.storeId, terms)
      if (turn !== asked) return
      Object.assign(view, { preview: answer, state: 'ready' })
    } catch (error) {
      if (turn !== asked) return
      Object.assign(view, { preview: null, state: 'ready', error: client.errorText(error) })
    }
    client.render()
  }

  /** Follows each field at once; the figures stay, pale, until the new ones are there. */
  function follow(terms: Terms, editing = true): void {
    current().editing = editing
    void preview(terms)
    client.render()
  }

  // ---------- what is shown ----------

  function sums({ base, late, retentions, carriedIn }: PoolPreview): Markup {
    const row = (label: Content, amount: number) => amount !== 0 && summaryRow(label, signedMoney(amount, client.money))
    return html`<div class="pool-sums">${summaryRow(t('plugin.team.pool.collected'), client.money(base.serviceCharge))}${row(t('plugin.team.pool.refunds'), -base.refunds)}${row(t('plugin.team.pool.unsettled'), -base.unsettledExcluded)}${row(t('plugin.team.pool.tips'), base.tips)}
      ${late.map(({ from, to, amount }) => row(t('plugin.team.pool.late', { from: dayMonth(from), to: dayMonth(to) }), amount))}${retentions.map(({ key, percent, amount }) => row(html`${t(`plugin.team.pool.retention.${key}`)} ${formatNumber(percent)} %`, -amount))}${row(t('plugin.team.pool.carriedIn'), carriedIn)}</div>`
  }

  /** Money without anybody to share it waits for people, who are named. */
  function whyEmpty({ storeId }: Shown, { distributable, participants }: PoolPreview): string {
    const { state } = client
    const still = participants.filter(({ open }) => open)
    const works = (member: Staff) =>
      member.active !== false && roleBase(state, member.role) !== 'owner' && staffInStore(state, member, storeId)
    const awaited = (participants.length ? still : state.staff.filter(works)).map(({ name }) => name)
    if (distributable <= 0 || !awaited.length) return t('plugin.team.pool.empty')
    const more = awaited.length > NAMED ? ` +${awaited.length - NAMED}` : ''
    const names = awaited.slice(0, NAMED).join(', ') + more
    return t(still.length ? 'plugin.team.pool.clockOutFirst' : 'plugin.team.pool.clockInFirst', { names })
  }

  function columns(view: Shown, preview: PoolPreview): Markup {
    const { distributable, participants, shared, carriedOut, presetPending } = preview
    const blocked = view.state !== 'ready' || preview.empty || presetPending
    const go = primary(t('plugin.team.pool.validate'), 'pool-validate', '', { disabled: blocked })
    const nobody = empty(t('plugin.team.pool.none'), '', {
      icon: 'timeclock',
      action: ghost(t('nav.timeclock'), 'navigate', { id: 'timeclock' }),
    })
    return html`<div class="${classes('pool-columns', view.state !== 'ready' && 'is-stale')}">
      <section class="panel pool-result"><p class="pool-amount"><span>${t('plugin.team.pool.distributable')}</span><b class="amount">${client.money(distributable)}</b></p>
        ${sums(preview)}${preview.empty && html`<p class="muted">${whyEmpty(view, preview)}</p>`}${presetPending && notice(t('plugin.team.pool.pendingHelp'))}<div class="pool-go">${go}</div></section>
      <section class="panel pool-people"><header class="panel-head"><h2>${t('plugin.team.pool.participants')}</h2><span class="muted amount">${client.money(shared)}</span></header>
        ${participants.length ? poolPeople(client, participants, { edit: true }) : nobody}${ghost(t('plugin.team.pool.edit'), 'pool-edit', { icon: 'plus', small: true })}${summaryRow(t('plugin.team.pool.carriedOut'), client.money(carriedOut))}</section></div>`
  }

  function history(rows: readonly ServicePool[]): Markup {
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
    const view = current()
    const { terms, preview: figures, state, error } = view
    const again = ghost(t('plugin.team.pool.preview'), 'pool-preview', { small: true })
    const more = document.querySelector<HTMLDetailsElement>('.pool-terms > .fold')?.open === true
    const hasNights = clockMinutes(findById(client.state.stores, view.storeId)?.dayStartsAt) > 0
    return html`<main class="main pool">${termsForm(terms, { editing: view.editing || !figures, more })}
      ${hasNights && html`<p class="muted">${t('export.calendarDays')}</p>`}
      ${state === 'stale' && notice(t('plugin.team.pool.stale'), 'warn', { actions: again })}${error && notice(error, 'error')}
      ${figures ? columns(view, figures) : state === 'asked' && html`<section class="panel">${skeleton('rows')}</section>`}${history(pools(view.storeId))}</main>`
  }

  // ---------- what can be done ----------

  async function send(view: Shown, figures: PoolPreview): Promise<void> {
    const id = client.uid()
    const { fingerprint } = figures
    try {
      const data = { id, storeId: view.storeId, fingerprint, ...inputOf(view.terms) }
      await sendToServer(client, 'team.pool.validate', data)
    } catch (error) {
      if (codeOf(error) === 'TEAM_POOL_STALE') view.state = 'stale'
      client.closeModal()
      client.render()
      throw error
    }
    shown = undefined
    finishSheet(client, t('plugin.team.pool.validated'))
    // The next sync brings it, where this one broke off.
    if (findById(client.state.servicePools, id)) told.openTold(id)
  }

  /** It is final: whoever would get too little is named first. */
  async function validate(): Promise<void> {
    const view = current()
    const { preview: figures } = view
    if (!figures || view.state !== 'ready') return
    const names = figures.participants.filter(({ open }) => open).map(({ name }) => name)
    const dayOpen = view.terms.to >= witaDay(client.now())
    if (!names.length && !dayOpen) {
      await send(view, figures)
      return
    }
    const text = html`${dayOpen && html`<p>${t('plugin.team.pool.dayOpen')}</p>`}${names.length > 0 && html`<p>${t('plugin.team.pool.openFirst', { names: names.join(', ') })}</p>`}`
    client.showModal(t('plugin.team.pool.title'), text, () => send(view, figures), {
      kind: 'dialog',
      submit: t('plugin.team.pool.validate'),
      name: 'pool-open-first',
    })
  }

  function edit(staffId: string): void {
    const { preview: figures, terms } = current()
    const shares = figures?.participants ?? []
    const share = shares.find((row) => row.staffId === staffId)
    const apply = (override: PoolOverride) =>
      follow({ ...terms, participants: withOverride(terms.participants, override) }, false)
    editShare(client, share, shares, terms.preset === 'hotel' ? 'days' : terms.basis, apply)
  }

  const typed = () => readTerms(document, current().terms)
  return {
    parts: [{ plugin: 'team', actions: told.actions }],
    pages: { 'service-pool': renderServicePoolPage },
    actions: {
      'pool-preview': () => follow(typed(), false),
      'pool-basis': ({ dataset }) => follow({ ...typed(), basis: dataset.id as Terms['basis'] }),
      'pool-edit': ({ dataset }) => edit(dataset.id ?? ''),
      'pool-validate': validate,
    },
    change: [{ in: 'page:service-pool', on: '.pool-terms [name]', run: () => follow(typed()) }],
  } satisfies Screen
}
