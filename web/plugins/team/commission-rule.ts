/*
 * Draws the form of one commission rule and turns what was typed back into a
 * `team.commission.rule` command. `openRuleForm` looks up the current version, or falls back on
 * the defaults of a new rule, and hands the fields of `ruleFields` to the modal along with `save`.
 * Saving reads the form, compares the result with the version that was opened, and sends a command
 * if something differs. The caller's `onSaved` runs in both cases, but not if a check or the
 * command fails.
 */
import { isEqualJson } from '../../../shared/core/json.ts'
import { findById } from '../../../shared/core/validate.ts'
import {
  COMMISSION_BASES,
  COMMISSION_TYPES,
  currentRules,
  type RuleVersion,
  TIER_MODES,
} from '../../../shared/plugins/team/commission-rules.ts'
import type { CommissionRule } from '../../../shared/plugins/team/rows.ts'
import { witaDay } from '../../../shared/plugins/team/wita.ts'
import type { Client } from '../../client/client.ts'
import { failure } from '../../device/failure.ts'
import { t } from '../../i18n.ts'
import { activeStaff } from '../../ui/active-staff.ts'
import { field, fieldGroup, switchRow } from '../../ui/fields.ts'
import { formChoice, formText, formValues } from '../../ui/forms.ts'
import { html, type Markup } from '../../ui/html.ts'
import { selectOptions } from './earnings.ts'

/** The form of a commission rule. Saving creates a version that applies from a day on. */

type RuleClient = Pick<Client, 'state' | 'role' | 'now' | 'uid' | 'command' | 'showModal'>

/**
 * The ids and the start day are among what is left out, since a new rule has none of them yet.
 */
type RuleDraft = Omit<CommissionRule, 'id' | 'ruleId' | 'by' | 'at' | 'effectiveFrom'>
const NEW_RULE: RuleDraft = {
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

/**
 * Strips everything but digits, dots and minus signs, so "12.5 %" gives 12.5. Empty text, or a
 * leftover that is no number such as "1-2", gives 0 rather than NaN.
 */
const parseNumber = (text: string): number => Number(text.replace(/[^\d.-]/g, '')) || 0
const toList = (id: string): string[] => (id ? [id] : [])
function ruleFields(client: RuleClient, rule: RuleDraft, effectiveFrom: string): Markup {
  const { state } = client
  // Each kind of target is a select with one choice, while the rule keeps lists. `toList` turns
  // the choice back into a list, and an empty choice into an empty list.
  const firstId = (key: 'categoryIds' | 'itemIds' | 'staffIds') => rule[key][0] ?? ''
  /** The current choice stays if it was switched off or deleted: a rule for one person would be saved for everyone. */
  const choices = (emptyLabel: string, rows: ReadonlyArray<{ id: string; name: string }>, id: string, name = '—') => [
    { id: '', name: emptyLabel },
    ...(id && !findById(rows, id) ? [{ id, name }] : []),
    ...rows,
  ]
  const categories = state.categories.map(({ id, name }) => ({ id, name: name || id }))
  // Deleted items can't be chosen anew, but the name of one that is already chosen is still looked
  // up in `state.items` below.
  const items = state.items.filter((item) => !(item as { deleted?: boolean }).deleted)
  const [tier] = rule.tiers
  const [categoryId, itemId, staffId] = [firstId('categoryIds'), firstId('itemIds'), firstId('staffIds')]
  const targets = [
    field('categoryId', t('plugin.team.commission.category'), categoryId, 'select', {
      options: choices(t('plugin.team.commission.scope.all'), categories, categoryId),
    }),
    field('itemId', t('plugin.team.commission.item'), itemId, 'select', {
      options: choices(t('plugin.team.commission.anyItem'), items, itemId, findById(state.items, itemId)?.name),
    }),
    field('staffId', t('plugin.team.commission.staff'), staffId, 'select', {
      options: choices(
        t('plugin.team.commission.everyone'),
        activeStaff(client),
        staffId,
        findById(state.staff, staffId)?.name,
      ),
    }),
  ]
  const steps = [
    field('tierFrom', t('plugin.team.commission.tierFrom'), tier?.from ?? '', 'number', { money: true }),
    field('tierValue', t('plugin.team.commission.tierValue'), tier?.value ?? '', 'number', {
      min: 0,
      max: 100,
      step: 0.01,
    }),
    field('tierMode', t('plugin.team.commission.tierMode'), rule.tierMode, 'select', {
      options: selectOptions(['progressive', 'retroactive'], (id) => t(`plugin.team.commission.tierMode.${id}`)),
    }),
  ]
  const fields = [
    field('name', t('common.name'), rule.name, 'text', { required: true }),
    field('effectiveFrom', t('plugin.team.commission.effectiveFrom'), effectiveFrom, 'date', {
      help: t('plugin.team.commission.effectiveHelp'),
    }),
    field('type', t('plugin.team.commission.type'), rule.type, 'select', {
      options: selectOptions(['percent', 'fixed'], (id) => t(`plugin.team.commission.type.${id}`)),
    }),
    field('value', t('plugin.team.commission.value'), rule.value, 'number', {
      min: 0,
      step: 0.01,
      help: t('plugin.team.commission.valueHelp'),
    }),
    field('basis', t('plugin.team.commission.basisLabel'), rule.basis, 'select', {
      options: selectOptions(['net', 'margin'], (id) => t(`plugin.team.commission.basis.${id}`)),
    }),
    switchRow({ label: t('common.active'), name: 'active', checked: rule.active !== false }),
    fieldGroup(t('plugin.team.commission.target'), targets, { help: t('plugin.team.commission.targetHelp') }),
    fieldGroup(t('plugin.team.commission.tier'), steps, { help: t('plugin.team.commission.tierHelp') }),
  ]
  return html`${fields}`
}

export function openRuleForm(client: RuleClient, ruleId: string, onSaved: () => unknown): void {
  if (client.role() !== 'owner') throw failure('auth.ownerOnly')
  const today = witaDay(client.now())
  const current: RuleVersion | undefined = currentRules(client.state).find((rule) => rule.ruleId === ruleId)
  // A version that has yet to start keeps its day, and otherwise the form proposes today: on 10
  // March, a rule from 1 March opens with 10 March and one from 20 March with 20 March. Days are
  // YYYY-MM-DD texts, which sort like dates.
  const startDay = current && current.effectiveFrom > today ? current.effectiveFrom : today

  async function save(form: HTMLFormElement): Promise<void> {
    const text = (name: string) => formText(form, name)
    if (!text('name')) throw failure('plugin.team.commission.nameRequired')
    const type = formChoice(form, 'type', COMMISSION_TYPES) ?? 'percent'
    // A fixed amount is rounded to a whole number below, while a percentage keeps its decimals,
    // such as 2.5.
    const value = parseNumber(text('value'))
    // No tier is saved without a threshold above 0: an empty field parses to 0, and `tiers` stays
    // empty whatever `tierValue` says.
    const tierFrom = Math.round(parseNumber(text('tierFrom')))
    const effectiveFrom = text('effectiveFrom') || today
    const [categoryId, itemId] = [text('categoryId'), text('itemId')]
    const rule = {
      name: text('name'),
      type,
      basis: formChoice(form, 'basis', COMMISSION_BASES) ?? 'net',
      value: type === 'fixed' ? Math.round(value) : value,
      active: formValues(form).active === true,
      categoryIds: toList(categoryId),
      itemIds: toList(itemId),
      staffIds: toList(text('staffId')),
      tiers: tierFrom > 0 ? [{ from: tierFrom, value: parseNumber(text('tierValue')) }] : [],
      tierMode: formChoice(form, 'tierMode', TIER_MODES) ?? 'progressive',
    }
    // A new version counts from 0 towards its tiers, so the same rule again would lower this month's commissions.
    const isSame = current && effectiveFrom === startDay && isEqualJson({ ...current, ...rule }, current)
    // Spreading over `current` kept what the form has no field for, so only the form's values can
    // make a difference. Another day than the one proposed counts as a change too.
    if (!isSame) {
      // With both, the rule would also apply to the rest of the category.
      const isInCategory = findById(client.state.items, itemId)?.categoryId === categoryId
      // Choosing Drinks and a coffee from it sends the coffee alone. An item from another category
      // leaves both ids in the rule.
      const data = { ...rule, ...(isInCategory && { categoryIds: [] }) }
      // An existing id adds a version to its rule, while an empty one gets a fresh id and starts a
      // new rule.
      await client.command('team.commission.rule', { id: ruleId || client.uid(), effectiveFrom, ...data })
    }
    onSaved()
  }
  const title = current ? t('common.edit') : t('plugin.team.commission.newRule')
  client.showModal(title, ruleFields(client, current ?? NEW_RULE, startDay), save, { name: 'commission-rule' })
}
