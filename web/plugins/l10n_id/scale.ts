import { findById } from '../../../shared/core/validate.ts'
import { type BaseExample, baseExample, config } from '../../../shared/plugins/l10n_id/rules.ts'
import {
  orderTaxesIn,
  type ProposalRow,
  regencyOf,
  type Scale,
  type ScaleProposal,
  scaleCommands,
  scaleOn,
  scaleProposal,
} from '../../../shared/plugins/l10n_id/scales.ts'
import { isOrderTax } from '../../../shared/receipts/charges.ts'
import { fiscalTimeZone, localParts } from '../../../shared/receipts/fiscal-month.ts'
import { resolveTaxes } from '../../../shared/sale/taxes.ts'
import type { Item } from '../../../shared/schemas/items.ts'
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
import { dayName, percent, taxClassName, x } from './words.ts'

/** The scale of the shop's region, and the taxes that it implies beside those that the shop has. */

type ScaleClient = Pick<Client, 'state' | 'page' | 'navigate' | 'command' | 'roleId' | 'money' | 'now' | OpensSheets>

const toConfirm = () => statusLine(x('scale.confirm'), 'warn')
const onOff = (on: boolean) => (on ? statusLine(x('state.on')) : statusLine(x('state.off'), 'off'))

export function createScale(client: ScaleClient, fold: Fold) {
  const { money } = client

  function facts() {
    const { state, page } = client
    const storeId = page.activeStore
    const settings = config(state, storeId)
    const day = localParts(client.now(), fiscalTimeZone(state, storeId)).date
    const scale = scaleOn(settings.regency, day)
    const proposal = scaleProposal(state, { regency: settings.regency, day, storeId })
    return { storeId, settings, scale, proposal }
  }

  const openRows = (proposal: ScaleProposal | null) => (proposal?.rows ?? []).filter((row) => row.action !== 'same')

  // ---------- what the region asks ----------

  function scaleRows(scale: Scale | null, regency: string): Content {
    const change = x('scale.change')
    const since = scale && joinFacts([x('scale.from', { date: dayName(scale.from) }), scale.source, change])
    const head = listRow({
      title: scale?.name ?? regencyOf(regency)?.name ?? x('scale.none'),
      subtitle: since ?? (regency ? x('scale.notYet') : change),
      action: 'plugins-open',
      id: 'l10n_id:regency',
    })
    if (!scale) return listGroup(head)
    const rates = scale.rates.map(({ taxClass, label, rate, confirm }) =>
      listRow({
        title: taxClassName(taxClass),
        subtitle: label,
        trailing:
          rate === null
            ? statusLine(x('scale.unknownRate'), 'warn')
            : html`<b>${percent(rate)}</b>${confirm && toConfirm()}`,
      }),
    )
    const { threshold, thresholdConfirm, next } = scale
    const limit = listRow({
      title: x('scale.threshold'),
      trailing:
        threshold === null
          ? statusLine(x('scale.thresholdUnknown'), 'warn')
          : html`<b class="amount">${money(threshold)}</b>${thresholdConfirm && toConfirm()}`,
    })
    return listGroup([head, ...rates, limit, next && listRow({ title: x('scale.next', { date: dayName(next) }) })])
  }

  // ---------- what it would change ----------

  function tagOf({ action, rate, current }: ProposalRow): Markup {
    if (action === 'same') return statusLine(x('proposal.same'))
    if (action === 'create' || !current) return statusLine(x('proposal.create'), 'warn')
    const isRate = current.rate !== rate
    return statusLine(isRate ? x('proposal.update', { from: current.rate, to: rate }) : x('proposal.label'), 'warn')
  }

  /** A tax by class finds no dish as long as none has that class: the shop would sell without it. */
  function reachesNothing(): boolean {
    const { state, page } = client
    const isTaxed = (item: Item) => resolveTaxes(state, item, page.activeStore).some(isOrderTax)
    const sold = state.items.filter((item) => item.active !== false && !item.deleted && item.kind !== 'value')
    return orderTaxesIn(state, page.activeStore).length > 0 && sold.length > 0 && !sold.some(isTaxed)
  }

  function classNotice(): Markup {
    const actions = ghost(t('fiscal.categoriesGroup'), 'fiscal-classes', { small: true })
    return notice(t('fiscal.noClass'), 'warn', { actions })
  }

  function proposalRows(proposal: ScaleProposal | null): Content {
    if (!proposal) return false
    const rows = proposal.rows.map((row) =>
      listRow({
        title: `${row.label} ${percent(row.rate)}`,
        subtitle: taxClassName(row.taxClass),
        leading: uiIcon(row.action === 'same' ? 'check' : 'plus'),
        trailing: html`${tagOf(row)}${row.confirm && toConfirm()}`,
      }),
    )
    const unknown = proposal.unknown.map(taxClassName).join(', ')
    return html`<h4>${x('proposal.group')}</h4><p class="muted">${x('proposal.help')}</p>${listGroup(rows)}${
      unknown && notice(x('proposal.unknown', { classes: unknown }), 'warn')
    }${reachesNothing() && classNotice()}${
      openRows(proposal).length > 0 && primary(x('proposal.apply'), 'l10n-apply', '', { icon: 'check' })
    }`
  }

  // ---------- the tax on the service charge, and what receipts say ----------

  function exampleLine(example: BaseExample | null): string {
    if (!example) return x('base.noExample')
    const { amount, yes, no } = example
    return x('base.example', {
      price: money(amount),
      service: money(yes.service),
      withService: money(yes.tax),
      withoutService: money(no.tax),
    })
  }

  function baseRows({ storeId, settings, scale }: ReturnType<typeof facts>): Content {
    const { serviceInBase, emeterai, thresholdAlert, pkp, npwp } = settings
    const inBase = serviceInBase === 'rule' ? scale?.serviceInBase !== false : serviceInBase === 'yes'
    const value = x(inBase ? 'base.yes' : 'base.no')
    const number = npwp || client.state.settings.taxNumber || x('notSet')
    const row = (setting: string, title: string, trailing: Content, subtitle?: string) =>
      listRow({ title, trailing, subtitle, action: 'plugins-open', id: `l10n_id:${setting}` })
    return html`<h4>${x('base.group')}</h4>${listGroup([
      row(
        'serviceInBase',
        x('base.title'),
        html`<b>${serviceInBase === 'rule' ? x('base.rule', { value }) : value}</b>`,
        exampleLine(baseExample(client.state, storeId)),
      ),
      row('emeterai', x('setting.emeterai'), onOff(emeterai !== false)),
      row('thresholdAlert', x('setting.thresholdAlert'), onOff(thresholdAlert !== false)),
      row('pkp', x('setting.pkp'), onOff(pkp), pkp ? x('pkp.npwp', { npwp: number }) : undefined),
    ])}`
  }

  /** What the region asks and the shop doesn't charge yet. A café leaves out the tax on rooms for good. */
  function dueRows(proposal: ScaleProposal | null): readonly ProposalRow[] {
    const rows = proposal?.rows.filter((row) => !row.confirm) ?? []
    if (rows.every((row) => row.action === 'create')) return rows
    return rows.filter(({ current, rate }) => current !== null && current.rate !== rate)
  }

  /** Stands over the month: what is sold meanwhile is taxed wrongly, or not at all. */
  function alerts(): Markup[] {
    const due = dueRows(facts().proposal).map((row) => `${row.label} ${percent(row.rate)}`)
    const apply = ghost(x('proposal.apply'), 'l10n-apply', { small: true })
    return [
      ...(due.length ? [notice(joinFacts(due), 'warn', { title: x('proposal.group'), actions: apply })] : []),
      ...(reachesNothing() ? [classNotice()] : []),
    ]
  }

  /** One line says what the region asks. */
  function section(bare: boolean): Markup {
    const known = facts()
    const { scale, proposal, settings } = known
    const rate = scale?.rates.find((row) => row.rate !== null)?.rate
    const name = scale?.name ?? regencyOf(settings.regency)?.name ?? x('scale.none')
    const body = html`<p class="muted">${x('scale.help')}</p>${scaleRows(scale, settings.regency)}${proposalRows(proposal)}${baseRows(known)}`
    if (bare) {
      return html`<section class="panel tax-scale"><h3>${x('scale.group')}</h3>${body}</section>`
    }
    return fold('scale', x('scale.group'), joinFacts([name, rate != null && percent(rate)]), body)
  }

  function applyProposal(): void {
    const { proposal, storeId } = facts()
    const offered = openRows(proposal)
    if (!findById(client.state.stores, storeId) || !offered.length) return
    const rows = offered.map(({ taxClass, label, rate, confirm }) =>
      switchRow({
        name: 'classes',
        id: `field-scale-${taxClass}`,
        label: `${label} ${percent(rate)}`,
        help: joinFacts([taxClassName(taxClass), confirm && x('scale.confirm')]),
        checked: !confirm,
        attrs: { value: taxClass },
      }),
    )
    const apply = async (form: HTMLFormElement) => {
      const classes = checkedValues(form, 'classes')
      const { state } = client
      // As the taxes stand now: another owner may have changed one meanwhile.
      const taxes = scaleCommands(state, facts().proposal, { classes, storeId })
      if (!classes.length) throw new Error(x('proposal.nothing'))
      for (const tax of taxes) await saveEntity(client, 'taxes', findById(state.taxes, tax.id), tax)
      client.closeModal()
      client.toast(x('proposal.applied', { count: taxes.length }))
      client.render()
    }
    client.showModal(x('proposal.apply'), html`<p>${x('proposal.applyBody')}</p>${rows}`, apply, {
      kind: 'sheet',
      name: 'l10n-apply',
      submit: x('proposal.apply'),
    })
  }

  const actions: ActionTable = {
    'l10n-apply': applyProposal,
    'fiscal-classes': () => client.navigate('settings', 'fiscal'),
  }
  return { section, alerts, actions }
}
