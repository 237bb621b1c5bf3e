/*
 * Draws and reads what a basket line needs beyond its quantity: the choices of a set menu and a
 * negotiated price. `lineExtrasHtml` draws them from the item and the line, and `readLineExtras`
 * turns the form back into picks and a price, or throws a translated message if they break a rule.
 * The two halves meet only in the form. The key of a choice is both the value of its chip and part
 * of the field name of its options, so drawing and reading have to agree on it.
 */
import { defaultChoices, isMenu, menuStepCounts } from '../../shared/catalogue/menus.ts'
import { modifierProblems, type OfferedGroup } from '../../shared/catalogue/modifiers.ts'
import { findById } from '../../shared/core/validate.ts'
import type { BasketLine, MenuPick } from '../../shared/sale/rows.ts'
import type { Item, Variant } from '../../shared/schemas/items.ts'
import type { MenuStep } from '../../shared/schemas/menus.ts'
import type { ModifierOption } from '../../shared/schemas/modifiers.ts'
import type { State } from '../../shared/state/model.ts'
import { t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { checkedValues } from '../ui/forms.ts'
import { html, type Markup } from '../ui/html.ts'
import { chip, choiceSet, choiceStatus, groupsHtml, supplement } from './choices.ts'

/** Set menu picks and negotiated prices of a line. */

export const PICK_FIELD = 'menuChoice'

/** The field name for the options of a pick. */
export const pickOptionsField = (key: string): string => `cm:${key}`

/**
 * `readMenu` splits the key at "|", so this relies on ids without that character. A choice without
 * a variant ends in an empty part: step "s1" and item "cola" give "s1|cola|".
 */
export const choiceKey = (stepId: string, { itemId, variantId }: Pick<MenuPick, 'itemId' | 'variantId'>): string =>
  [stepId, itemId, variantId ?? ''].join('|')

export interface MenuItems {
  itemOf(id: string): Item | undefined
  /** With the catalogue that the basket is priced with. */
  state: State
}

export interface LineExtrasContext {
  money(amount: number): string
  itemOf(id: string): Item | undefined
  groupsOf(item: Item): OfferedGroup[]
  /** Why a choice isn't available, or empty if it is. */
  blockedReason(item: Item, variant?: Variant): string
  /** The same for an option, whose ingredient may have run out. */
  optionOutReason(item: Item, option: ModifierOption): string
  /**
   * The lowest price that may be agreed. With null, no price field is drawn.
   */
  floorOf(item: Item): number | null
}

interface LineExtras {
  choices?: MenuPick[]
  /** If present but undefined, the line's earlier price is removed. */
  negotiatedPrice?: number | undefined
}

function stepHtml(
  step: MenuStep,
  title: string,
  picks: ReadonlyMap<string, MenuPick>,
  context: LineExtrasContext,
): Markup {
  const { money, itemOf, groupsOf } = context
  const rows = step.choices.flatMap((choice) => {
    const item = itemOf(choice.itemId)
    // Skip deleted items.
    if (!item) return []
    const variant = findById(item.variants, choice.variantId)
    const key = choiceKey(step.id, choice)
    const name = [item.name, variant?.name].filter(Boolean).join(' · ')
    return { choice, item, key, name, pick: picks.get(key), reason: context.blockedReason(item, variant) }
  })
  // A choice with options gets its own panel even while it isn't picked, only hidden. `readMenu`
  // reads the options of ticked choices alone, so whatever a hidden panel holds is ignored.
  const options = rows.map(({ item, key, name, pick }) => {
    const groups = groupsOf(item)
    if (!groups.length) return null
    const choices = groupsHtml(groups, pick?.modifierIds, {
      money,
      field: pickOptionsField(key),
      outReason: (option) => context.optionOutReason(item, option),
    })
    return html`<div class="pick-options stack" data-pick="${key}" ${!pick && html`hidden`}><b>${t('menu.optionsOf', { name })}</b>${choices}</div>`
  })
  // A blocked choice is disabled only while it isn't picked. One that was picked before it became
  // unavailable stays enabled, so that it can still be unticked.
  return choiceSet({
    rule: { min: step.min, max: step.max },
    title,
    attrs: { 'data-step-id': step.id, 'data-choices': PICK_FIELD },
    chips: rows.map(({ choice, key, name, pick, reason }) =>
      chip({
        type: 'checkbox',
        name: PICK_FIELD,
        value: key,
        checked: Boolean(pick),
        disabled: Boolean(reason) && !pick,
        label: name,
        price: supplement(choice.supplement, money),
        reason,
      }),
    ),
    more: options,
  })
}

/** The picks of the line or, if it has none yet, the default ones that are available. */
function openingPicks(item: Item, line: Partial<BasketLine>, context: LineExtrasContext): MenuPick[] {
  // An empty array counts as picks already made, so the defaults don't come back.
  if (Array.isArray(line.choices)) return line.choices
  return defaultChoices(item).filter((pick) => {
    const picked = context.itemOf(pick.itemId)
    return picked && !context.blockedReason(picked, findById(picked.variants, pick.variantId))
  })
}

function menuHtml(item: Item, line: Partial<BasketLine>, context: LineExtrasContext): Markup | null {
  if (!isMenu(item)) return null
  const { steps } = item.menu
  // The key includes the step, so the same item picked in two steps stays two picks.
  const picks = new Map(openingPicks(item, line, context).map((pick) => [choiceKey(pick.stepId, pick), pick]))
  const title = (step: MenuStep, index: number) =>
    t('menu.step', { index: index + 1, count: steps.length, name: step.name })
  return html`${steps.map((step, at) => stepHtml(step, title(step, at), picks, context))}${choiceStatus('menu')}`
}

export function lineExtrasHtml(item: Item, line: Partial<BasketLine>, context: LineExtrasContext): Markup {
  const floor = context.floorOf(item)
  // A floor of 0 still draws the field, since only null leaves it out.
  const negotiated =
    floor !== null &&
    field('negotiatedPrice', t('price.nego'), line.negotiatedPrice, 'number', {
      money: true,
      full: true,
      min: floor,
      step: 1,
      help: t('price.negoFloor', { amount: context.money(floor) }),
    })
  return html`${menuHtml(item, line, context)}${negotiated}`
}

export function readMenu(form: HTMLFormElement, item: Item): MenuPick[] {
  return checkedValues(form, PICK_FIELD).map((key) => {
    // "s1|cola|" gives an empty variant, which is falsy and therefore left out of the pick below.
    const [stepId = '', itemId = '', variantId] = key.split('|')
    const step = isMenu(item) ? findById(item.menu.steps, stepId) : undefined
    // If a step has a single choice, its chip stands for the whole quantity, as in a box of six rolls.
    const quantity = step?.choices.length === 1 ? step.min : 1
    const modifierIds = checkedValues(form, pickOptionsField(key))
    // The sole choice of a step with a minimum of 6 gets quantity 6. With a minimum of 0 or 1
    // there is no `quantity`, as for picks from steps with several choices.
    return { stepId, itemId, ...(variantId && { variantId }), modifierIds, ...(quantity > 1 && { quantity }) }
  })
}

/** Names the incomplete steps, or else the first pick with missing options. */
export function menuMissing(item: Item, picks: readonly MenuPick[], { itemOf, state }: MenuItems): string {
  if (!isMenu(item)) return ''
  // Too many picks in a step are reported with the same message as too few.
  const steps = menuStepCounts(item, picks).filter(({ missing, over }) => missing || over)
  if (steps.length) return t('menu.missing', { steps: steps.map(({ step }) => step.name).join(', ') })
  // Options are checked only once the counts of all steps are right. A pick whose item can't be
  // found is skipped.
  for (const pick of picks) {
    const picked = itemOf(pick.itemId)
    const [problem] = picked ? modifierProblems(state, picked, pick.modifierIds ?? []) : []
    if (picked && problem) {
      return t('menu.missing', { steps: `${picked.name}: ${problem.group.name || t('line.modifiers')}` })
    }
  }
  return ''
}

interface PriceLimits {
  listPrice: number
  floor?: number | null
}

/** Undefined if the field is empty or has the list price. */
function agreedPrice(text: string, { listPrice, floor = null }: PriceLimits): number | undefined {
  if (!text.trim()) return undefined
  // Text that isn't a number becomes NaN and fails the integer test, as a fraction does. With a
  // list price of 1000 and a floor of 800, 900 is kept, 1000 gives undefined and 700 throws.
  const price = Number(text)
  if (!Number.isInteger(price) || price > listPrice) throw new Error(t('error.PRICE_ABOVE_LIST'))
  if (floor !== null && price < floor) throw new Error(t('error.PRICE_BELOW_FLOOR'))
  return price === listPrice ? undefined : price
}

export function readLineExtras(form: HTMLFormElement, item: Item, options: MenuItems & PriceLimits): LineExtras {
  const extras: LineExtras = {}
  if (isMenu(item)) {
    const choices = readMenu(form, item)
    const missing = menuMissing(item, choices, options)
    if (missing) throw new Error(missing)
    extras.choices = choices
  }
  // Without the field, `negotiatedPrice` stays absent from the result. That differs from an
  // emptied field, which sets it to undefined.
  const agreed = ([...form.elements] as HTMLInputElement[]).find((input) => input.name === 'negotiatedPrice')
  if (agreed) extras.negotiatedPrice = agreedPrice(agreed.value, options)
  return extras
}
