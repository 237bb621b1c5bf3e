import {
  COMMISSION_BASES,
  COMMISSION_TYPES,
  currentRules,
  type RuleVersion,
  TIER_MODES,
} from '../../../shared/plugins/team/commission-rules.ts'
import type { CommissionRule } from '../../../shared/plugins/team/rows.ts'
import { witaDay } from '../../../shared/plugins/team/wita.ts'
import { activeStaff } from '../../access/active-staff.ts'
import type { Client } from '../../client/client.ts'
import { failure } from '../../device/failure.ts'
import { t } from '../../i18n.ts'
import { field, fieldGroup, switchRow } from '../../ui/fields.ts'
import { formChoice, formText, formValues } from '../../ui/forms.ts'
import { html, type Markup } from '../../ui/html.ts'
import { choices } from './earned.ts'

/** What sellers earn, as the owner writes it down: a new version from a day on. */

type RuleClient = Pick<Client, 'state' | 'role' | 'now' | 'uid' | 'command' | 'showModal'>

type Draft = Omit<CommissionRule, 'id' | 'ruleId' | 'by' | 'at' | 'effectiveFrom'>
const NEW_RULE: Draft = {
  name: '',
  active: true,
  type: 'percent',
  basis: 'net',
  value: 5,
  tiers: [],
  tierMode: 'progressive',
  staffIds: [],
  roles: [],
  storeIds: [],
  itemIds: [],
  categoryIds: [],
}

const numberOf = (text: string): number => Number(text.replace(/[^\d.-]/g, '')) || 0
const one = (id: string): string[] => (id ? [id] : [])
function fieldsOf(client: RuleClient, rule: Draft, effectiveFrom: string): Markup {
  const { state } = client
  const first = (key: 'categoryIds' | 'itemIds' | 'staffIds') => rule[key][0] ?? ''
  const named = (none: string, rows: ReadonlyArray<{ id: string; name: string }>) => [{ id: '', name: none }, ...rows]
  const categories = state.categories.map(({ id, name }) => ({ id, name: name || id }))
  const items = state.items.filter((item) => !(item as { deleted?: boolean }).deleted)
  const [tier] = rule.tiers
  const targets = html`${field('categoryId', t('plugin.team.commission.category'), first('categoryIds'), 'select', { options: named(t('plugin.team.commission.scope.all'), categories) })}${field('itemId', t('plugin.team.commission.item'), first('itemIds'), 'select', { options: named(t('plugin.team.commission.anyItem'), items) })}${field('staffId', t('plugin.team.commission.staff'), first('staffIds'), 'select', { options: named(t('plugin.team.commission.everyone'), activeStaff(client)) })}`
  const steps = html`${field('tierFrom', t('plugin.team.commission.tierFrom'), tier?.from ?? '', 'number', { money: true })}${field('tierValue', t('plugin.team.commission.tierValue'), tier?.value ?? '', 'number', { min: 0, max: 100, step: 0.01 })}${field('tierMode', t('plugin.team.commission.tierMode'), rule.tierMode, 'select', { options: choices(['progressive', 'retroactive'], (id) => t(`plugin.team.commission.tierMode.${id}`)) })}`
  return html`${field('name', t('common.name'), rule.name, 'text', { required: true })}${field('effectiveFrom', t('plugin.team.commission.effectiveFrom'), effectiveFrom, 'date', { help: t('plugin.team.commission.effectiveHelp') })}
    ${field('type', t('plugin.team.commission.type'), rule.type, 'select', { options: choices(['percent', 'fixed'], (id) => t(`plugin.team.commission.type.${id}`)) })}${field('value', t('plugin.team.commission.value'), rule.value, 'number', { min: 0, step: 0.01, help: t('plugin.team.commission.valueHelp') })}
    ${field('basis', t('plugin.team.commission.basisLabel'), rule.basis, 'select', { options: choices(['net', 'margin'], (id) => t(`plugin.team.commission.basis.${id}`)) })}${switchRow({ label: t('common.active'), name: 'active', checked: rule.active !== false })}
    ${fieldGroup(t('plugin.team.commission.target'), targets, { help: t('plugin.team.commission.targetHelp') })}${fieldGroup(t('plugin.team.commission.tier'), steps, { help: t('plugin.team.commission.tierHelp') })}`
}

export function openRule(client: RuleClient, ruleId: string, saved: () => unknown): void {
  if (client.role() !== 'owner') throw failure('auth.ownerOnly')
  const today = witaDay(client.now())
  const current: RuleVersion | undefined = currentRules(client.state).find((rule) => rule.ruleId === ruleId)
  const starts = current && current.effectiveFrom > today ? current.effectiveFrom : today

  async function save(form: HTMLFormElement): Promise<void> {
    const text = (name: string) => formText(form, name)
    if (!text('name')) throw failure('plugin.team.commission.nameRequired')
    const type = formChoice(form, 'type', COMMISSION_TYPES) ?? 'percent'
    const value = numberOf(text('value'))
    const from = Math.round(numberOf(text('tierFrom')))
    await client.command('team.commission.rule', {
      id: ruleId || client.uid(),
      name: text('name'),
      effectiveFrom: text('effectiveFrom') || today,
      type,
      basis: formChoice(form, 'basis', COMMISSION_BASES) ?? 'net',
      value: type === 'fixed' ? Math.round(value) : value,
      active: formValues(form).active === true,
      categoryIds: one(text('categoryId')),
      itemIds: one(text('itemId')),
      staffIds: one(text('staffId')),
      tiers: from > 0 ? [{ from, value: numberOf(text('tierValue')) }] : [],
      tierMode: formChoice(form, 'tierMode', TIER_MODES) ?? 'progressive',
    })
    saved()
  }
  const title = current ? t('common.edit') : t('plugin.team.commission.newRule')
  client.showModal(title, fieldsOf(client, current ?? NEW_RULE, starts), save, { name: 'commission-rule' })
}
