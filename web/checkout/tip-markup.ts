/*
 * Builds the tip block of the payment sheet in two layers. `tipBoxHTML` gives a frame with an
 * empty chip group, a hidden amount field, a hidden staff box and a status line; `tipChipsHTML`
 * and `tipStaffHTML` give the chips. No state is kept here: which chips are pressed is worked out
 * from the arguments on each call, and the `data-tip-*` attributes tell the elements apart.
 */
import type { Client } from '../app/client.ts'
import { field, fieldGroup } from '../ui/fields.ts'
import { type Attributes, attributes, type Content, classes, html, type Markup } from '../ui/html.ts'

const chip = (label: Content, pressed: boolean, attrs: Attributes): Markup =>
  html`<button type="button" class="${classes('chip', pressed && 'active')}" aria-pressed="${String(pressed)}" ${attributes(attrs)}>${label}</button>`

/** The part of the tip block that stays: its amount keeps the focus while the chips are drawn again. */
export function tipBoxHTML({ t }: Pick<Client, 't'>): Markup {
  return fieldGroup(
    t('tip.label'),
    html`<div class="chips" role="group" aria-label="${t('tip.add')}" data-tip-chips></div>
      <div data-tip-custom-box hidden>${field('tipAmount', t('tip.amount'), '', 'number', {
        money: true,
        min: 0,
        attrs: { 'data-tip-input': true },
      })}</div>
      <div data-tip-staff-box hidden></div>
      <p class="muted" role="status" aria-live="polite" data-tip-status></p>`,
    { attrs: { id: 'pay-tip' } },
  )
}

export interface TipChips extends Pick<Client, 't' | 'money'> {
  amount: number
  suggestions: readonly number[]
  /** The amount is typed. */
  custom: boolean
  change: number
}

export function tipChipsHTML({ t, money, amount, suggestions, custom, change }: TipChips): Markup {
  // An amount that no other chip stands for counts as typed, even if `custom` is false. With
  // suggestions 5,000 and 10,000 and a change of 3,000, an amount of 7,000 presses the custom
  // chip, while 3,000, 5,000 and 0 leave it unpressed.
  const typed = custom || (amount > 0 && !suggestions.includes(amount) && amount !== change)
  const keep = html`${t('tip.fromChange')} <span class="amount">${money(change)}</span>`
  return html`${chip(t('tip.none'), !amount && !custom, { 'data-tip-none': true })}${suggestions.map((pick) =>
    chip(money(pick), amount === pick && !custom, { 'data-tip-pick': pick }),
  )}${chip(t('tip.custom'), typed, { 'data-tip-custom': true })}${
    change > 0 && chip(keep, amount === change, { 'data-tip-change': change })
  }`
}

export interface TipStaff extends Pick<Client, 't'> {
  staff: readonly { id: string; name?: string }[]
  chosen: readonly string[]
}

export function tipStaffHTML({ t, staff, chosen }: TipStaff): Markup {
  // An empty name falls back to the id as well, hence `||`. Several members can be pressed at
  // once.
  const chips = staff.map(({ id, name }) => chip(name || id, chosen.includes(id), { 'data-tip-staff': id }))
  return html`<span class="muted">${t('tip.staff')}</span><div class="chips">${chips}</div>`
}
