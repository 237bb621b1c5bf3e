/*
 * Draws the sheet of commissions and runs its buttons. Its body is one piece of markup, built anew
 * by `openCommissions` from the state and from two variables that `createCommissionsUI` keeps,
 * `period` and `preview`. A press reaches `runAction`, which finds the modal's form for the steps
 * that read days from it. A preview has to come first: `sendValidation` sends the days and
 * fingerprint of the preview, and goes back to `showPreview` if the form has other days by then.
 * Paying and voiding go through a dialog and end in `showSaved`, which opens the sheet again.
 */
import '../../ui/styles/pool.css'
import { isDay } from '../../../shared/core/business-day.ts'
import { findById, isActive } from '../../../shared/core/validate.ts'
import { currentRules, type RuleVersion } from '../../../shared/plugins/team/commission-rules.ts'
import { MAX_STATEMENT_DAYS, statementCsv } from '../../../shared/plugins/team/commission-statements.ts'
import { type CommissionPreview, computeCommissions } from '../../../shared/plugins/team/commissions.ts'
import type { CommissionStatement } from '../../../shared/plugins/team/rows.ts'
import { countDays, witaDay } from '../../../shared/plugins/team/wita.ts'
import type { Client } from '../../client/client.ts'
import type { Screen } from '../../client/screen.ts'
import { sendToServer } from '../../client/send-to-server.ts'
import { watchPresses } from '../../client/watch-presses.ts'
import { failure } from '../../device/failure.ts'
import { withParams } from '../../device/transport.ts'
import { formatNumber, signedMoney, t } from '../../i18n.ts'
import { download } from '../../shell/files.ts'
import { showErrorInForm } from '../../shell/form-check.ts'
import { activeStaff } from '../../ui/active-staff.ts'
import { field } from '../../ui/fields.ts'
import { formText } from '../../ui/forms.ts'
import { attributes, type Content, html, joinFacts, type Markup } from '../../ui/html.ts'
import { uiIcon } from '../../ui/icons.ts'
import { avatar, ghost, listGroup, listRow } from '../../ui/kit.ts'
import { SIGNED_OPTIONS } from '../../ui/number-field.ts'
import { staffName } from '../../ui/staff-name.ts'
import { notice, tag } from '../../ui/states.ts'
import { openRuleForm } from './commission-rule.ts'
import { canSeeCommissions } from './commissions-row.ts'
import { canAskServer, dayMonth, shortPeriod } from './earnings.ts'

/** The sheet of commissions: rules, a preview of a period, the button that makes it final, and its statements. */

const SHEET = 'commissions'
/**
 * In characters, for the reason of an adjustment and for that of a void.
 */
const MIN_REASON = 3
const STATUS_COLOURS = { validated: 'orange', paid: 'green', voided: undefined } as const

/**
 * `runAction` reads these back from the button's dataset, where `data-commission-action` becomes
 * `commissionAction`. Buttons for the whole sheet leave the id empty.
 */
const actionAttrs = (action: string, id = '') =>
  attributes({ 'data-action': 'commission', 'data-commission-action': action, 'data-id': id })

export function createCommissionsUI(client: Client, { document }: { document: Document }) {
  // The days of the last preview. It is null until there is one, and the sheet then proposes this
  // month so far.
  let period: { from: string; to: string } | null = null
  // Belongs to one store and to the rules at the time, so it is dropped when a statement is
  // validated or the rule form was saved.
  let preview: CommissionPreview | null = null

  // Asked anew each time, since the active store can change while this object lives on.
  const storeId = () => client.page.activeStore
  const findForm = () => document.querySelector<HTMLFormElement>('#modal-form')

  // ---------- the sheet ----------

  function ruleFacts({ type, value, basis, itemIds, categoryIds, effectiveFrom, active }: RuleVersion): string {
    // Empty if the rule names neither items nor categories, and the facts then show the text for
    // all. With both, both counts are shown.
    const scope = joinFacts([
      itemIds.length > 0 && t('plugin.team.commission.scope.items', { count: itemIds.length }),
      categoryIds.length > 0 && t('plugin.team.commission.scope.categories', { count: categoryIds.length }),
    ])
    const rate =
      type === 'percent'
        ? `${formatNumber(value)} %`
        : t('plugin.team.commission.perUnit', { amount: client.money(value) })
    const sinceText = t('plugin.team.commission.since', { day: dayMonth(effectiveFrom) })
    const basisText = t(`plugin.team.commission.basis.${basis}`)
    const facts = [rate, basisText, scope || t('plugin.team.commission.scope.all'), sinceText]
    return joinFacts([...facts, active === false && t('roles.inactive')])
  }

  function rulesSection(): Markup {
    const rules = currentRules(client.state)
    const isOwner = client.role() === 'owner'
    // Rows get an action for the owner alone, since `openRuleForm` refuses everybody else.
    const rows = rules.map((rule) =>
      listRow({
        title: rule.name,
        subtitle: ruleFacts(rule),
        ...(isOwner && { action: 'commission-rule', id: rule.ruleId }),
      }),
    )
    const count = rules.filter(isActive).length
    // Unfolded if there is no rule yet, since nobody earns anything without one.
    const open = !rules.length && html`open`
    return html`<details class="fold rules" ${open}><summary>${t('plugin.team.commission.rules')} · ${t('plugin.team.commission.sub', { count })}${uiIcon('expand')}</summary><p class="muted">${t('plugin.team.commission.rulesHelp')}</p>${rows.length > 0 && listGroup(rows)}${isOwner && ghost(t('plugin.team.commission.newRule'), 'commission-rule', { icon: 'plus' })}</details>`
  }

  function previewSection({ rows, total, from, to }: CommissionPreview): Markup {
    const members = rows.map(({ staffId, sold, returns, commission, rules: appliedRules }) => {
      const name = staffName(client.state, staffId)
      // Several versions or rules can share a name, which is then written once.
      const names = [...new Set(appliedRules.map((rule) => rule.name))].join(', ')
      return listRow({
        title: name,
        subtitle: t('plugin.team.commission.rowSub', {
          base: client.money(sold),
          returns: signedMoney(returns, client.money),
          rules: names,
        }),
        leading: avatar(name),
        trailing: html`<b class="amount">${client.money(commission)}</b>`,
        className: 'share-row',
      })
    })
    const team = activeStaff(client)
    // Members who left are still paid for this period.
    const leavers = rows.filter(({ staffId }) => !findById(team, staffId))
    const people = [
      { id: '', name: '—' },
      ...team,
      ...leavers.map(({ staffId }) => ({ id: staffId, name: staffName(client.state, staffId) })),
    ]
    // Read before the modal is drawn again, while the old form with its typed values is still in
    // the page.
    const form = findForm()
    /** Showing other days keeps an adjustment that was typed before. */
    const typedText = (name: string) => (form ? formText(form, name) : '')
    const adjustmentFields = [
      field('adjStaff', t('plugin.team.commission.adjStaff'), typedText('adjStaff'), 'select', { options: people }),
      field('adjAmount', t('plugin.team.commission.adjAmount'), typedText('adjAmount'), 'number', {
        ...SIGNED_OPTIONS,
        money: true,
        help: t('plugin.team.commission.adjHelp'),
      }),
      field('adjReason', t('plugin.team.commission.adjReason'), typedText('adjReason'), 'text', { full: true }),
    ]
    // Unfolds the adjustment if any of its fields has text, so that a kept value isn't hidden.
    const isAdjusted = ['adjStaff', 'adjAmount', 'adjReason'].some(typedText)
    const adjustment = html`<details class="fold" ${isAdjusted && html`open`}><summary>${uiIcon('plus')}${t('plugin.team.commission.adjustment')}</summary><div class="form-grid">${adjustmentFields}</div></details>`
    // Days are YYYY-MM-DD texts, so `>=` compares them in time. A period that reaches today gets a
    // warning, since more can still be sold, but the button stays.
    return html`<p class="pool-amount"><span>${joinFacts([t('plugin.team.commission.total'), shortPeriod({ from, to })])}</span><b class="amount">${client.money(total)}</b></p>${
      members.length ? listGroup(members) : html`<p class="muted">${t('plugin.team.commission.none')}</p>`
    }${adjustment}${to >= witaDay(client.now()) && notice(t('plugin.team.commission.dayOpen'), 'warn')}<button type="button" class="primary" ${actionAttrs('validate')}>${t('plugin.team.commission.validate')}</button>`
  }

  function periodSection(): Markup {
    const today = witaDay(client.now())
    // On 3 January 2027 this gives 2027-01-01 to 2027-01-03: the first eight characters keep the
    // year and month with their hyphens.
    const { from, to } = period ?? { from: `${today.slice(0, 8)}01`, to: today }
    const help = canAskServer(client) ? 'serverHelp' : 'localHelp'
    // The preview is kept when another store is active, but is drawn only for its own.
    return html`<section class="earned"><h3>${t('plugin.team.commission.period')}</h3>
      <div class="earned-period">${field('from', t('plugin.team.commission.from'), from, 'date')}${field('to', t('plugin.team.commission.to'), to, 'date')}<button type="button" class="ghost" ${actionAttrs('preview')}>${t('plugin.team.commission.preview')}</button></div>
      <p class="muted">${t(`plugin.team.commission.${help}`)}</p>${preview?.storeId === storeId() && previewSection(preview)}</section>`
  }

  function statementRow({ id, from, to, status, total, reference, voidReason }: CommissionStatement): Markup {
    const note = joinFacts([reference, voidReason])
    // Paid and voided statements have no further step here, so they keep just the CSV button.
    const buttons =
      status === 'validated' &&
      html`<div class="statement-steps"><button type="button" class="ghost" ${actionAttrs('pay', id)}>${t('plugin.team.commission.pay')}</button><button type="button" class="ghost danger" ${actionAttrs('void', id)}>${t('plugin.team.commission.void')}</button></div>`
    return html`<li><p><b>${dayMonth(from)} → ${dayMonth(to)}</b> ${tag(t(`plugin.team.commission.status.${status}`), STATUS_COLOURS[status])}${note && html`<small>${note}</small>`}</p><b class="amount">${client.money(total)}</b><button type="button" class="text-button small" ${actionAttrs('csv', id)}>CSV</button>${buttons}</li>`
  }

  function statementsSection(): Markup {
    const rows = (client.state.commissionStatements ?? []).filter((row) => row.storeId === storeId())
    // `toReversed` makes a copy, so the last row comes first without reordering the state.
    return html`<section class="statements"><h3>${t('plugin.team.commission.statements')}</h3>${
      rows.length
        ? html`<ul>${rows.toReversed().map(statementRow)}</ul>`
        : html`<p class="muted">${t('plugin.team.commission.noStatement')}</p>`
    }</section>`
  }

  // Also the way to refresh: the actions that change `preview` or a statement call this again. The
  // right is checked here as well, because the action doesn't depend on the link being shown.
  function openCommissions(): void {
    if (!canSeeCommissions(client)) throw failure('auth.roleDenied')
    const body: Content = html`<div class="commissions">${rulesSection()}${periodSection()}${statementsSection()}</div>`
    client.showModal(t('plugin.team.commission.title'), body, null, { wide: true, footer: false, name: SHEET })
  }

  // ---------- actions ----------

  function readPeriod(form: HTMLFormElement): { from: string; to: string } {
    const [from, to] = [formText(form, 'from'), formText(form, 'to')]
    // An empty or malformed day is refused first, so the comparison and `countDays` get real days.
    // `from` may equal `to`, for a single day.
    if (!isDay(from) || !isDay(to) || from > to || countDays(from, to) > MAX_STATEMENT_DAYS) {
      throw failure('plugin.team.commission.badPeriod')
    }
    return { from, to }
  }

  async function loadPreview({ from, to }: { from: string; to: string }): Promise<CommissionPreview> {
    if (!canAskServer(client)) {
      // The day of the first receipt is refused too, as earlier receipts of that day may be
      // missing: with a first receipt on 3 March, a period from 3 March fails and one from 4 March
      // is calculated.
      const { partial, from: firstReceipt } = client.state.history ?? {}
      // Without older receipts, people who sold would seem to have earned nothing.
      if (partial && typeof firstReceipt === 'string' && from <= witaDay(firstReceipt)) failUnavailable()
      return computeCommissions(client.state, storeId(), from, to)
    }
    const query = { kind: 'commissions', storeId: storeId(), from, to }
    const answer = (await client.request('GET', withParams('/api/reports', query))) as {
      commissions?: CommissionPreview
    }
    return answer.commissions ?? failUnavailable()
  }

  function failUnavailable(): never {
    throw failure('plugin.team.commission.unavailable')
  }

  async function showPreview(form: HTMLFormElement): Promise<void> {
    // Has to be taken before the wait, so that it can tell whether something else was pressed
    // during it.
    const hasMovedOn = watchPresses(client.page)
    const requested = readPeriod(form)
    const answer = await loadPreview(requested)
    // The sheet may have been closed, or other days requested, while the server calculated.
    if (hasMovedOn() || !form.isConnected) return
    // Set together and only once the answer is here, so a failed request leaves the former preview
    // in place.
    period = requested
    preview = answer
    openCommissions()
  }

  // Without a member there is no adjustment, and an amount or reason typed alone is ignored. With
  // one, the amount must not round to 0, and text that isn't a number becomes NaN and is refused
  // as well. A negative amount such as -50000 passes.
  function readAdjustment(form: HTMLFormElement): object {
    const staffId = formText(form, 'adjStaff')
    if (!staffId) return {}
    const [amount, reason] = [Math.round(Number(formText(form, 'adjAmount'))), formText(form, 'adjReason')]
    if (!amount || reason.length < MIN_REASON) throw failure('plugin.team.commission.adjMissing')
    return { adjustments: [{ staffId, amount, reason }] }
  }

  async function sendValidation(form: HTMLFormElement): Promise<void> {
    if (!preview) return
    const { from, to, fingerprint, storeId: previewStoreId } = preview
    const chosen = readPeriod(form)
    // The days were changed since the preview: a statement only contains what was shown for its days.
    if (chosen.from !== from || chosen.to !== to) return showPreview(form)
    // Taken from the preview rather than from the form, except the adjustment, whose checks throw
    // before anything is sent.
    const data = {
      id: client.uid(),
      storeId: previewStoreId ?? storeId(),
      from,
      to,
      fingerprint,
      ...readAdjustment(form),
    }
    await sendToServer(client, 'team.commission.validate', data)
    // Dropped only after sending has succeeded, so a refusal leaves the preview there to try
    // again.
    preview = null
    openCommissions()
    client.toast(t('plugin.team.commission.validated'))
  }

  function showSaved(): void {
    client.closeModal()
    openCommissions()
    client.toast(t('plugin.team.commission.saved'))
  }

  const openDialog = (
    title: string,
    content: Markup,
    submit: (form: HTMLFormElement) => Promise<void>,
    isDanger = false,
  ) =>
    client.showModal(title, content, submit, {
      kind: 'dialog',
      submit: title,
      danger: isDanger,
      name: 'commission-statement',
    })

  function askPayStatement(id: string): void {
    const reference = field('reference', t('plugin.team.commission.reference'), '', 'text', {
      full: true,
      help: t('plugin.team.commission.payHelp'),
    })
    openDialog(t('plugin.team.commission.pay'), reference, async (form) => {
      const data = { id, storeId: storeId(), reference: formText(form, 'reference') }
      await sendToServer(client, 'team.commission.pay', data)
      showSaved()
    })
  }

  function askVoidStatement(id: string): void {
    const reasonField = field('reason', t('plugin.team.commission.voidReason'), '', 'text', {
      full: true,
      required: true,
    })
    openDialog(
      t('plugin.team.commission.void'),
      reasonField,
      async (form) => {
        const reason = formText(form, 'reason')
        // The field is marked as required, but that says nothing about length: this refuses a
        // reason that is too short, such as "no".
        if (reason.length < MIN_REASON) throw failure('plugin.team.commission.reasonRequired')
        await sendToServer(client, 'team.commission.void', { id, storeId: storeId(), reason })
        showSaved()
      },
      true,
    )
  }

  function exportStatement(id: string): void {
    const row = findById(client.state.commissionStatements, id)
    if (!row) return
    // The byte order mark at the start lets spreadsheet programs read the file as UTF-8, so that
    // accented names survive.
    const text = `\uFEFF${statementCsv(row, (staffId) => staffName(client.state, staffId))}`
    download(document, `commissions-${row.storeId}-${row.from}-${row.to}.csv`, text)
  }

  // The first three names need just the id. What remains is a preview or a validation, and these
  // do nothing without the sheet's form.
  async function runAction({ dataset }: HTMLElement): Promise<void> {
    const { commissionAction: name = '', id = '' } = dataset
    const form = findForm()
    if (name === 'pay') askPayStatement(id)
    else if (name === 'void') askVoidStatement(id)
    else if (name === 'csv') exportStatement(id)
    else if (form) {
      try {
        await (name === 'preview' ? showPreview(form) : sendValidation(form))
      } catch (error) {
        // Shows a refusal in the sheet, beside its field.
        if (!showErrorInForm(form, client.errorText(error))) throw error
      }
    }
  }

  // An empty id opens the form of a new rule. The preview is dropped because it was calculated by
  // the rules as they were.
  const editRule = (ruleId: string) =>
    openRuleForm(client, ruleId, () => {
      preview = null
      showSaved()
    })

  return {
    plugin: 'team',
    actions: {
      'commissions-open': openCommissions,
      'commission-rule': ({ dataset }) => editRule(dataset.id ?? ''),
      commission: runAction,
    },
  } satisfies Screen
}
