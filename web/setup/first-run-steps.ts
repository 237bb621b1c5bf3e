/*
 * Builds the HTML of the first-run steps from the step number, the draft answers and a few facts
 * about the shop. `stepMarkup` picks the questions for the step and sets them between the side
 * panel and the button bar. The functions here keep no state and store nothing: each redraw fills
 * the fields from the draft, so the caller must copy typed values into it first. Field names match
 * the keys of `Draft`, because the form values are spread over it.
 */
import type { Profile } from '../../shared/setup/profile.ts'
import { type TextKey, t } from '../i18n.ts'
import { BACK_BUTTON } from '../shell/layer.ts'
import { field, languageLabel, switchRow } from '../ui/fields.ts'
import { attributes, type Content, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { ghost, textButton } from '../ui/kit.ts'
import { notice } from '../ui/states.ts'
import { CAFE_CHARGE_CHOICES, type CafeCharge, type Draft } from './first-run-rules.ts'
import { SAMPLE_CATALOGUES } from './samples.ts'

/** Markup of the three steps: progress on the side panel, questions beside it. */

export const STEP_COUNT = 3
/**
 * `businessStep` looks up the picture by profile id, so each profile needs a key here.
 */
const PICTURES = { cafe: '☕', restaurant: '🍽️', retail: '🛍️', lodging: '🏝️', activities: '🏄' } as const
/**
 * Also sets the order in which `memberStep` shows the roles.
 */
const ROLES = ['owner', 'manager', 'cashier'] as const
/** As many as fit beside the text. */
const MAX_SAMPLE_PICTURES = 7

/**
 * What the steps need to know beyond the answers. `showStep` collects it anew for each drawing.
 */
interface StepFacts {
  profiles: readonly Profile[]
  /** The sign-up has created the owner, who may choose a PIN. */
  hasOwner: boolean
  /** The owner signed in with an account: a new PIN ends that session. */
  byAccount: boolean
}

/**
 * Radios of one group share a name, so the browser lets only one of them be chosen and the form
 * yields one value.
 */
const radio = (name: string, value: string, checked: boolean): Markup =>
  html`<input type="radio" ${attributes({ name, value, checked })}>`

/**
 * The label encloses the input, so a click on the text chooses it too.
 */
const choice = (name: string, value: string, checked: boolean, text: string): Markup =>
  html`<label class="choice">${radio(name, value, checked)}<span class="choice-name">${text}</span></label>`

function sidePanel(step: number, intro: string): Markup {
  // Marks the steps up to and including the current one: on step 2 the indexes 0 and 1 are done
  // and 2 is not.
  const marks = Array.from({ length: STEP_COUNT }, (_, index) => html`<i ${index < step && html`class="done"`}></i>`)
  return html`<header class="welcome-side">
    <div class="brand"><span class="brand-mark">t.</span><span><b>tobrena</b><small>Point of Sale</small></span></div>
    <p class="welcome-title" aria-hidden="true">${t('onboarding.title')}</p>
    <p class="welcome-intro">${intro}</p>
    <p class="welcome-step">${t('onboarding.step', { step, total: STEP_COUNT })}<span class="welcome-marks" aria-hidden="true">${marks}</span></p>
  </header>`
}

/**
 * The modal is opened without its own footer, so these are the buttons of the step. The main one
 * submits the form, which checks the step and moves on; the others run the actions of the same
 * names. The first step has nothing to go back to.
 */
const buttonBar = (step: number): Markup =>
  html`<footer class="welcome-bar">${textButton(t('onboarding.skip'), 'onboarding-skip')}${
    step > 1 && ghost(t('onboarding.back'), 'onboarding-back', { attrs: BACK_BUTTON })
  }<button type="submit" class="primary">${t(step < STEP_COUNT ? 'onboarding.next' : 'onboarding.finish')}</button></footer>`

/**
 * With an empty `draft.profile` no kind is checked, and the step can be passed like that: the type
 * then stays as it was. The currency is for reading only, since `finish` stores "IDR" itself. A
 * change of language copies the fields into the draft and draws the step again.
 */
function businessStep(draft: Draft, { profiles }: StepFacts): Markup {
  const kinds = profiles.map(
    ({ id }) =>
      html`<label class="choice kind">${radio('profile', id, id === draft.profile)}<span class="kind-picture" aria-hidden="true">${PICTURES[id]}</span><span class="kind-text"><b>${t(`profiles.${id}.name`)}</b><small>${t(`profiles.${id}.help`)}</small></span></label>`,
  )
  return html`${field('businessName', t('onboarding.businessName'), draft.businessName, 'text', {
    required: true,
    placeholder: t('onboarding.businessNameHint'),
    autocomplete: 'organization',
    className: 'first-field',
  })}
    <fieldset class="choices"><legend><b>${t('onboarding.type')}</b></legend><div class="kinds">${kinds}</div></fieldset>
    <div class="form-grid">${field('storeName', t('onboarding.storeName'), draft.storeName, 'text', {
      placeholder: t('onboarding.storeNameHint'),
      help: t('onboarding.storeNameHelp'),
    })}${field('currency', t('settings.currency'), t('onboarding.currencyName'), 'text', {
      help: t('onboarding.currencyFixed'),
      attrs: { disabled: true },
    })}</div>${languageLabel({ name: 'language', 'aria-label': t('onboarding.language') })}`
}

/**
 * Shows a PIN typed earlier again, so that going back and forth doesn't lose it. `required` has to
 * agree with `assertMember`, which accepts two empty fields only if the owner exists.
 */
function pinFields(draft: Draft, required: boolean): Markup[] {
  const options = { required, inputmode: 'numeric', autocomplete: 'new-password', className: 'pin-field' }
  return [
    field('pin', t('onboarding.pin'), draft.pin, 'password', options),
    field('pinConfirm', t('onboarding.pinConfirm'), draft.pinConfirm, 'password', options),
  ]
}

/**
 * For an owner who exists already. The role is just shown: `finish` updates the name and the PIN
 * of this person and sends no role.
 */
function ownerStep(draft: Draft, { byAccount }: StepFacts): Markup {
  return html`${field('staffName', t('onboarding.ownerName'), draft.staffName, 'text', {
    required: true,
    autocomplete: 'name',
    className: 'first-field',
  })}
    ${field('role', t('schema.role'), t('common.role.owner'), 'text', { attrs: { disabled: true } })}
    <div class="form-grid">${pinFields(draft, false)}<p class="field-help full">${t('onboarding.ownerPinHelp')}</p></div>
    ${byAccount && notice(t('onboarding.ownerSessionNote'))}`
}

/**
 * For a shop without an owner record: `finish` creates this person with the chosen role, and the
 * PIN is required.
 */
function memberStep(draft: Draft, { profiles }: StepFacts): Markup {
  const suggested = profiles.find(({ id }) => id === draft.profile)?.roles ?? []
  // A profile that suggests no roles, or no profile at all, offers all of `ROLES`. Suggestions of
  // "cashier" and "owner" give these two in the order of `ROLES`, and a suggested role outside
  // that list isn't shown.
  const roles = ROLES.filter((role) => !suggested.length || suggested.includes(role))
  const choices = roles.map((role) => choice('role', role, role === draft.role, t(`common.role.${role}` as TextKey)))
  return html`${field('staffName', t('onboarding.staffName'), draft.staffName, 'text', {
    required: true,
    autocomplete: 'given-name',
    className: 'first-field',
  })}
    <fieldset class="choices"><legend><b>${t('schema.role')}</b></legend><div class="roles wrap">${choices}</div></fieldset>
    <div class="form-grid">${pinFields(draft, true)}</div>
    ${notice(t('onboarding.ownerKeyNote'))}`
}

function chargesGroup(draft: Draft): Markup {
  // Other businesses get a text without inputs. The draft keeps its `charges` value, but
  // `chargesPresetFor` ignores it for them.
  if (draft.type !== 'cafe') {
    return html`<fieldset class="choices"><legend><b>${t('onboarding.charges')}</b></legend><p>${t('charges.retailPreset')}</p></fieldset>`
  }
  // The choice "5" becomes the number 5 in the text, while "none" has a text of its own because it
  // is no rate.
  const text = (id: CafeCharge) =>
    id === 'none' ? t('onboarding.charges.none') : t('charges.cafePreset', { rate: Number(id) })
  return html`<fieldset class="choices"><legend><b>${t('onboarding.charges')}</b><span class="choice-rule">${t('onboarding.chargesHelp')}</span></legend>
    <div class="charges">${CAFE_CHARGE_CHOICES.map((id) => choice('charges', id, id === draft.charges, text(id)))}</div>
    ${switchRow({
      label: t('onboarding.pricesInclude'),
      name: 'pricesInclude',
      help: t('onboarding.pricesIncludeHelp'),
      checked: draft.pricesInclude,
    })}</fieldset>`
}

function lastStep(draft: Draft): Markup {
  const { items, categories } = SAMPLE_CATALOGUES[draft.type]
  // The picture is the fifth value of an item. Repeats are dropped before the cut, so ☕, ☕, 🍵 show
  // as two pictures, and up to seven different ones fit.
  const pictures = [...new Set(items.map(([, , , , emoji]) => emoji))].slice(0, MAX_SAMPLE_PICTURES)
  const title = t('onboarding.sample', { type: t(`onboarding.type.${draft.type}`) })
  // Counts the whole catalogue, not just the pictures shown.
  const help = t('onboarding.sampleHelp', { count: items.length, categories: categories.length })
  const samples = [
    html`<input type="checkbox" name="sample" ${draft.sample && 'checked'}>`,
    html`<span class="kind-text"><b>${title}</b><small>${help}</small></span>`,
    html`<span class="samples" aria-hidden="true">${pictures.map((emoji) => html`<i>${emoji}</i>`)}</span>`,
  ]
  return html`<label class="choice sample">${samples}</label>
    ${chargesGroup(draft)}
    <div class="printer-test">${uiIcon('print')}<span class="kind-text"><b>${t('settings.printer.title')}</b><small>${t('onboarding.printerHelp')}</small></span>${ghost(t('onboarding.printerTest'), 'test-print')}</div>`
}

export function stepMarkup(step: number, draft: Draft, facts: StepFacts): Markup {
  // Pairs the intro with its fields, so that both come from the same branch and only the current
  // step is built. Whether step 2 asks for the owner or a new member depends on `hasOwner`. Any
  // number other than 1 or 2 gets the last step.
  const [intro, fields]: readonly [TextKey, Content] =
    step === 1
      ? ['onboarding.intro', businessStep(draft, facts)]
      : step === 2
        ? facts.hasOwner
          ? ['onboarding.ownerIntro', ownerStep(draft, facts)]
          : ['onboarding.staffIntro', memberStep(draft, facts)]
        : ['onboarding.finalIntro', lastStep(draft)]
  return html`<div class="welcome">${sidePanel(step, t(intro))}<div class="welcome-fields">${fields}</div>${buttonBar(step)}</div>`
}
