import { groupCounts, isPrivateGroup, type OfferedGroup } from '../../shared/catalogue/modifiers.ts'
import type { ModifierOption } from '../../shared/schemas/modifiers.ts'
import { t } from '../i18n.ts'
import { checkedValues } from '../ui/forms.ts'
import { attributes, type Content, html, type Markup } from '../ui/html.ts'

/** Draws an item's options as large chips with their limits. */

/** The item's own options. Those of a set menu's picks have other names. */
export const OPTION_FIELD = 'modifiers'

interface ChoiceRule {
  min?: number
  max?: number
  selection?: 'single' | 'multiple'
}

/** The maximum number of choices, or 0 for any. */
const choiceLimit = ({ selection, max = 0 }: ChoiceRule): number => (selection === 'single' ? 1 : max)

export function ruleText(rule: ChoiceRule): string {
  const { min = 0 } = rule
  const limit = choiceLimit(rule)
  if (!min) return limit ? t('options.rule.upTo', { count: limit }) : t('options.rule.any')
  if (!limit) return t('options.rule.atLeast', { count: min })
  if (limit !== min) return t('options.rule.range', { min, max: limit })
  return min === 1 ? t('options.rule.one') : t('options.rule.exact', { count: min })
}

interface Chip {
  type: 'checkbox' | 'radio'
  name: string
  value: string
  checked: boolean
  label: Content
  /** The extra price. */
  price?: Content
  /** Why it isn't available. */
  reason?: string
  disabled?: boolean
  required?: boolean
}

/** The input covers the whole chip, so that it is easy to hit. */
export function chip({ label, price, reason, ...box }: Chip): Markup {
  return html`<label class="choice"><input ${attributes(box)}><span class="choice-name"><span>${label}</span>${
    price && html`<small class="choice-price amount">${price}</small>`
  }${reason && html`<small class="choice-reason">${reason}</small>`}</span></label>`
}

interface ChoiceSet {
  rule: ChoiceRule
  title: Content
  chips: Content
  attrs: Record<string, string>
  /** Shown below the chips, such as the options of a pick. */
  more?: Content
}

/** The data attributes hold the limits for `choice-sync.ts`. */
export function choiceSet({ rule, title, chips, attrs, more }: ChoiceSet): Markup {
  const limit = choiceLimit(rule)
  const ownAttrs = attributes({ ...attrs, 'data-min': rule.min ?? 0, 'data-limit': limit, 'data-single': limit === 1 })
  return html`<fieldset class="choices" ${ownAttrs}><legend><b>${title}</b><span class="choice-rule">${ruleText(rule)}</span></legend>
    <div class="choice-row">${chips}</div><p class="choice-note" role="status" hidden></p>${more}</fieldset>`
}

/** An empty line, in which `choice-sync.ts` says what is missing. */
export const choiceStatus = (kind: 'options' | 'menu'): Markup =>
  html`<p class="choice-status" data-status="${kind}" role="status" aria-live="polite" hidden></p>`

const groupName = (group: OfferedGroup): string => (isPrivateGroup(group) ? t('line.modifiers') : group.name)

export const supplement = (price: number, money: (amount: number) => string): string =>
  price ? `+${money(price)}` : ''

interface GroupsOptions {
  money(amount: number): string
  /** Name of the boxes. */
  field?: string
  /** Why an option isn't available, or empty if it is. */
  outReason(option: ModifierOption): string
}

export function groupsHtml(
  groups: readonly OfferedGroup[],
  chosen: readonly string[] = [],
  { money, field = OPTION_FIELD, outReason }: GroupsOptions,
): Markup {
  const sets = groups.map((group) =>
    choiceSet({
      rule: group,
      title: groupName(group),
      attrs: { 'data-group': group.id, 'data-choices': field },
      chips: group.options.map((option) => {
        const reason = outReason(option)
        const checked = chosen.includes(option.id)
        return chip({
          type: 'checkbox',
          name: field,
          value: option.id,
          checked,
          disabled: reason !== '' && !checked,
          label: option.name,
          price: supplement(option.price, money),
          reason,
        })
      }),
    }),
  )
  return html`${sets}${groups.length > 0 && field === OPTION_FIELD && choiceStatus('options')}`
}

export const readChosen = (form: HTMLFormElement): string[] => checkedValues(form, OPTION_FIELD)

/** Names what is still to be chosen, with the size first. */
export function missingText(groups: readonly OfferedGroup[], chosen: readonly string[], lacksVariant = false): string {
  const missing = groupCounts(groups, chosen).filter((count) => count.missing)
  const names = [...(lacksVariant ? [t('common.variant')] : []), ...missing.map(({ group }) => groupName(group))]
  return names.length ? t('options.missing', { groups: names.join(', ') }) : ''
}
