/*
 * Compares the shop's taxes with the rates of the region chosen in its settings, and offers to
 * save what differs. `scaleFacts` works everything out anew from the client's state at each call,
 * so the page, the alerts and the form share no stored result. The page shows the scale in
 * `section` and urgent differences in `alerts`; the notices about categories appear in just one of
 * the two. Applying a proposal asks which taxes to save, computes the proposal again on submit and
 * saves them one by one.
 */
import { findById } from '../../../shared/core/validate.ts'
import { type DoubtfulItem, findDoubtfulTaxes } from '../../../shared/plugins/l10n_id/doubtful-taxes.ts'
import { type BaseExample, baseExample, config } from '../../../shared/plugins/l10n_id/rules.ts'
import {
  findRegency,
  type ProposalRow,
  type Scale,
  type ScaleProposal,
  scaleCommands,
  scaleOn,
  scaleProposal,
} from '../../../shared/plugins/l10n_id/scales.ts'
import { fiscalTimeZone, localParts } from '../../../shared/receipts/fiscal-month.ts'
import type { ActionTable, Client, OpensSheets } from '../../client/client.ts'
import { t } from '../../i18n.ts'
import { saveEntity } from '../../shell/entities.ts'
import { switchRow } from '../../ui/fields.ts'
import { checkedValues } from '../../ui/forms.ts'
import { type Content, html, joinFacts, type Markup } from '../../ui/html.ts'
import { uiIcon } from '../../ui/icons.ts'
import { ghost, listGroup, listRow, primary, statusLine } from '../../ui/kit.ts'
import { notice } from '../../ui/states.ts'
import type { Fold } from './folds.ts'
import { dayName, formatPercent, taxClassName, taxText } from './words.ts'

/** Shows the tax rates of the shop's region, and proposes the taxes that the shop lacks. */

type ScaleClient = Pick<Client, 'state' | 'page' | 'navigate' | 'command' | 'roleId' | 'money' | 'now' | OpensSheets>

const unconfirmedTag = () => statusLine(taxText('scale.confirm'), 'warn')
const onOffTag = (isOn: boolean) => (isOn ? statusLine(taxText('state.on')) : statusLine(taxText('state.off'), 'off'))
const applyButton = () => ghost(taxText('proposal.apply'), 'l10n-apply', { small: true })

export function createScale(client: ScaleClient, fold: Fold) {
  const { money } = client

  function scaleFacts() {
    const { state, page } = client
    const storeId = page.activeStore
    const settings = config(state, storeId)
    // The scale depends on the date in the shop's time zone: 2026-03-31T20:00Z is already 1 April
    // at UTC+7, where a scale that starts that day applies.
    const day = localParts(client.now(), fiscalTimeZone(state, storeId)).date
    const scale = scaleOn(settings.regency, day)
    const proposal = scaleProposal(state, { regency: settings.regency, day, storeId })
    return { storeId, settings, scale, proposal }
  }

  // The notices, the button and the form all use this filter, so the button is never offered for a
  // form without rows. No proposal counts as no changes.
  const changedRows = (proposal: ScaleProposal | null) => (proposal?.rows ?? []).filter((row) => row.action !== 'same')

  // ---------- what the region asks ----------

  function taxRateList(scale: Scale | null, regency: string): Content {
    const change = taxText('scale.change')
    // Null without a scale, so the subtitle below falls back: to "not yet" if a region is chosen,
    // otherwise to the request to choose one.
    const details = scale && joinFacts([taxText('scale.from', { date: dayName(scale.from) }), scale.source, change])
    const head = listRow({
      title: scale?.name ?? findRegency(regency)?.name ?? taxText('scale.none'),
      subtitle: details ?? (regency ? taxText('scale.notYet') : change),
      action: 'plugins-open',
      id: 'l10n_id:regency',
    })
    // Without a scale there are no rates or threshold to list, only the row that opens the setting
    // for the region.
    if (!scale) return listGroup(head)
    // Null means that the rate is unknown, which is not the same as 0: a rate of 0 is shown as a
    // percentage. The threshold below follows the same rule.
    const rates = scale.rates.map(({ taxClass, label, rate, confirm }) =>
      listRow({
        title: taxClassName(taxClass),
        subtitle: label,
        trailing:
          rate === null
            ? statusLine(taxText('scale.unknownRate'), 'warn')
            : html`<b>${formatPercent(rate)}</b>${confirm && unconfirmedTag()}`,
      }),
    )
    const { threshold, thresholdConfirm, next } = scale
    const limit = listRow({
      title: taxText('scale.threshold'),
      trailing:
        threshold === null
          ? statusLine(taxText('scale.thresholdUnknown'), 'warn')
          : html`<b class="amount">${money(threshold)}</b>${thresholdConfirm && unconfirmedTag()}`,
    })
    return listGroup([
      head,
      ...rates,
      limit,
      next && listRow({ title: taxText('scale.next', { date: dayName(next) }) }),
    ])
  }

  // ---------- what it would change ----------

  function actionTag({ action, rate, current }: ProposalRow): Markup {
    if (action === 'same') return statusLine(taxText('proposal.same'))
    // The check of `current` also covers a row without an existing tax, so that its rate can be
    // read below.
    if (action === 'create' || !current) return statusLine(taxText('proposal.create'), 'warn')
    // If the rates are equal, the row differs in something else, and the tag doesn't announce a
    // new rate.
    const isRate = current.rate !== rate
    return statusLine(
      isRate ? taxText('proposal.update', { from: current.rate, to: rate }) : taxText('proposal.label'),
      'warn',
    )
  }

  /** Names the categories of items that are probably taxed wrongly. */
  function classNotices(): Markup[] {
    const { withoutClass, withoutTax, withTwoTaxes } = findDoubtfulTaxes(client.state, client.page.activeStore)
    type NoticeKey = 'fiscal.noClass' | 'fiscal.noClassTax' | 'fiscal.twoTaxes'
    const categoryNotice = (key: NoticeKey, items: readonly DoubtfulItem[], actions?: Markup) => {
      // Several items can share a category, so the set names each one once. Items without a
      // category share one fallback name, and an empty list gives no notice.
      const names = new Set(items.map(({ category }) => category?.name ?? t('item.noCategory')))
      return names.size ? [notice(t(key, { names: [...names].join(', ') }), 'warn', { actions })] : []
    }
    const openClasses = ghost(t('fiscal.categoriesGroup'), 'fiscal-classes', { small: true })
    // The apply button helps only if the proposal has a tax for one of the untaxed classes.
    // Otherwise the notice leads to the settings of the categories. One match is enough, since the
    // notice covers all of them together.
    const isProposed = changedRows(scaleFacts().proposal).some((row) =>
      withoutTax.some(({ taxClass }) => taxClass === row.taxClass),
    )
    return [
      ...categoryNotice('fiscal.noClass', withoutClass, openClasses),
      ...categoryNotice('fiscal.noClassTax', withoutTax, isProposed ? applyButton() : openClasses),
      ...categoryNotice('fiscal.twoTaxes', withTwoTaxes),
    ]
  }

  function proposalRows(proposal: ScaleProposal | null, notices: Markup[]): Content {
    if (!proposal) return false
    const rows = proposal.rows.map((row) =>
      listRow({
        title: `${row.label} ${formatPercent(row.rate)}`,
        subtitle: taxClassName(row.taxClass),
        leading: uiIcon(row.action === 'same' ? 'check' : 'plus'),
        trailing: html`${actionTag(row)}${row.confirm && unconfirmedTag()}`,
      }),
    )
    // Classes for which the proposal has no answer. Without any, the text is empty and the warning
    // is left out.
    const unknown = proposal.unknown.map(taxClassName).join(', ')
    return html`<h4>${taxText('proposal.group')}</h4><p class="muted">${taxText('proposal.help')}</p>${listGroup(rows)}${
      unknown && notice(taxText('proposal.unknown', { classes: unknown }), 'warn')
    }${notices}${
      changedRows(proposal).length > 0 && primary(taxText('proposal.apply'), 'l10n-apply', '', { icon: 'check' })
    }`
  }

  // ---------- the tax on the service charge, and what receipts say ----------

  function exampleLine(example: BaseExample | null): string {
    if (!example) return taxText('base.noExample')
    // The same sale worked out twice, with the service charge in the taxed base and without it, so
    // that the owner can compare the two taxes.
    const { amount, yes, no } = example
    return taxText('base.example', {
      price: money(amount),
      service: money(yes.service),
      withService: money(yes.tax),
      withoutService: money(no.tax),
    })
  }

  function taxSettingRows({ storeId, settings, scale }: ReturnType<typeof scaleFacts>): Content {
    const { serviceInBase, emeterai, thresholdAlert, pkp, npwp } = settings
    // With 'rule' the region decides, and only an explicit false takes the service charge out of
    // the base. Without a scale it counts as part of it. The other settings override the region.
    const isInBase = serviceInBase === 'rule' ? scale?.serviceInBase !== false : serviceInBase === 'yes'
    const value = taxText(isInBase ? 'base.yes' : 'base.no')
    // The plugin's own number comes first, then the one in the shop's settings. An empty one is
    // skipped like a missing one.
    const number = npwp || client.state.settings.taxNumber || taxText('notSet')
    // `setting` is part of the row's id, which tells the 'plugins-open' action what to open, so it
    // must be the name of the setting and not a label.
    const row = (setting: string, title: string, trailing: Content, subtitle?: string) =>
      listRow({ title, trailing, subtitle, action: 'plugins-open', id: `l10n_id:${setting}` })
    // `emeterai` and `thresholdAlert` count as on unless they are explicitly false, so a missing
    // value shows as on. `pkp` is shown as it is.
    return html`<h4>${taxText('base.group')}</h4>${listGroup([
      row(
        'serviceInBase',
        taxText('base.title'),
        html`<b>${serviceInBase === 'rule' ? taxText('base.rule', { value }) : value}</b>`,
        exampleLine(baseExample(client.state, storeId)),
      ),
      row('emeterai', taxText('setting.emeterai'), onOffTag(emeterai !== false)),
      row('thresholdAlert', taxText('setting.thresholdAlert'), onOffTag(thresholdAlert !== false)),
      row('pkp', taxText('setting.pkp'), onOffTag(pkp), pkp ? taxText('pkp.npwp', { npwp: number }) : undefined),
    ])}`
  }

  /**
   * Taxes that the region certainly demands, and that the shop charges wrongly or not at all. Once it charges one,
   * missing ones are left out: a café never needs the tax on rooms.
   */
  function unsettledTaxes(proposal: ScaleProposal | null): readonly ProposalRow[] {
    const rows = proposal?.rows.filter((row) => !row.confirm) ?? []
    // True only if the shop has none of these taxes yet, and also for an empty list. As soon as
    // one exists, only wrong rates are left: a tax of 5 % where the region asks 10 % is reported,
    // a missing second tax isn't.
    if (rows.every((row) => row.action === 'create')) return rows
    return rows.filter(({ current, rate }) => current !== null && current.rate !== rate)
  }

  /** Shown above the month, since sales are taxed wrongly, or not at all, until this is settled. */
  function alerts(): Markup[] {
    const taxNames = unsettledTaxes(scaleFacts().proposal).map((row) => `${row.label} ${formatPercent(row.rate)}`)
    return [
      ...(taxNames.length
        ? [notice(joinFacts(taxNames), 'warn', { title: taxText('proposal.group'), actions: applyButton() })]
        : []),
      ...classNotices(),
    ]
  }

  /** Collapsed to one line, unless it is the only content of the page (`isBare`). */
  function section(isBare: boolean): Markup {
    const facts = scaleFacts()
    const { scale, proposal, settings } = facts
    // Takes the first rate that is known for the summary line. The check against null below lets a
    // rate of 0 through, but leaves the rate out if none is known.
    const rate = scale?.rates.find((row) => row.rate !== null)?.rate
    const name = scale?.name ?? findRegency(settings.regency)?.name ?? taxText('scale.none')
    // Otherwise they are above the month.
    const notices = isBare ? classNotices() : []
    const body = html`<p class="muted">${taxText('scale.help')}</p>${taxRateList(scale, settings.regency)}${proposalRows(proposal, notices)}${taxSettingRows(facts)}`
    if (isBare) {
      return html`<section class="panel tax-scale"><h3>${taxText('scale.group')}</h3>${body}</section>`
    }
    return fold('scale', taxText('scale.group'), joinFacts([name, rate != null && formatPercent(rate)]), body)
  }

  /** Asks which of the proposed taxes to save. */
  function applyProposal(): void {
    const { proposal, storeId } = scaleFacts()
    const offeredRows = changedRows(proposal)
    // Checked again here, since the store or its taxes may have changed after the button was
    // drawn.
    if (!findById(client.state.stores, storeId) || !offeredRows.length) return
    // Taxes that the scale is sure of are switched on at the start. Those still to be confirmed
    // are off, so they are saved only if someone chooses them.
    const rows = offeredRows.map(({ taxClass, label, rate, confirm }) =>
      switchRow({
        name: 'classes',
        id: `field-scale-${taxClass}`,
        label: `${label} ${formatPercent(rate)}`,
        help: joinFacts([taxClassName(taxClass), confirm && taxText('scale.confirm')]),
        checked: !confirm,
        attrs: { value: taxClass },
      }),
    )
    const submit = async (form: HTMLFormElement) => {
      const classes = checkedValues(form, 'classes')
      const { state } = client
      // Uses the current taxes: another owner may have changed one meanwhile.
      const { proposal: current, settings } = scaleFacts()
      // Stores in another region have rates of their own, so their ids are passed along for the
      // commands to take into account.
      const isElsewhere = (id: string) => config(state, id).regency !== settings.regency
      const elsewhere = state.stores.map(({ id }) => id).filter(isElsewhere)
      const taxes = scaleCommands(state, current, { classes, storeId, elsewhere })
      // Comes before the first save, so an empty choice changes nothing and the form stays open.
      if (!classes.length) throw new Error(taxText('proposal.nothing'))
      // One after the other, so a failure stops the rest and leaves the form open with the earlier
      // taxes saved. Submitting again starts from the taxes as they are then. The existing tax is
      // passed along, or undefined for a new one.
      for (const tax of taxes) await saveEntity(client, 'taxes', findById(state.taxes, tax.id), tax)
      client.closeModal()
      client.toast(taxText('proposal.applied', { count: classes.length }))
      client.render()
    }
    client.showModal(taxText('proposal.apply'), html`<p>${taxText('proposal.applyBody')}</p>${rows}`, submit, {
      kind: 'sheet',
      name: 'l10n-apply',
      submit: taxText('proposal.apply'),
    })
  }

  const actions: ActionTable = {
    'l10n-apply': applyProposal,
    'fiscal-classes': () => client.navigate('settings', 'fiscal'),
  }
  return { section, alerts, actions }
}
