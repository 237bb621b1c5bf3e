/*
 * Draws the charge rows of a delivery's form, adds more on demand and reads them back.
 * chargeFields() starts with one row, and its button triggers addCharge() through CHARGE_SCREEN.
 * readCharges() finds the inputs by their data attributes, so the numbers in the field names only
 * keep the rows apart.
 */
import type { LandedBasis } from '../../shared/stock/landed-costs.ts'
import type { Screen } from '../client/screen.ts'
import { t } from '../i18n.ts'
import { field, fieldGroup } from '../ui/fields.ts'
import { html, type Markup } from '../ui/html.ts'
import { ghost } from '../ui/kit.ts'

/** Form rows for freight, duties and other charges of a delivery, which are spread over its lines. */

const ALLOCATION_BASES = ['value', 'quantity'] as const satisfies readonly LandedBasis[]

function chargeRow(index: number): Markup {
  const label = field(`charge-label-${index}`, t('stockcard.chargeLabel'), '', 'text', {
    attrs: { 'data-charge-label': true, maxlength: 80 },
  })
  const amount = field(`charge-amount-${index}`, t('stockcard.chargeAmount'), 0, 'number', {
    min: 0,
    step: 1,
    money: true,
    attrs: { 'data-charge-amount': true },
  })
  return html`<div class="charge-row">${label}${amount}</div>`
}

export function chargeFields(): Markup {
  const options = ALLOCATION_BASES.map((id) => ({ id, name: t(`stockcard.allocation.${id}`) }))
  const add = ghost(t('common.add'), 'stock-charge', {
    icon: 'plus',
    small: true,
    attrs: { 'data-stock-card': 'charge' },
  })
  return fieldGroup(
    t('stockcard.landed'),
    html`<div class="stack tight" data-charges>${chargeRow(1)}</div>${add}${field('allocation', t('stockcard.allocation'), 'value', 'select', { options })}`,
    { className: 'landed-costs' },
  )
}

/** Leaves out empty rows. */
export function readCharges(form: HTMLFormElement) {
  // Each row gives one charge or none. Text is trimmed and an empty amount becomes 0, so a label
  // of spaces with amount 0 is left out. A label with amount 0 is kept, while 5000 without a label
  // throws.
  const charges = [...form.querySelectorAll('.charge-row')].flatMap((row) => {
    const text = (part: string) => row.querySelector<HTMLInputElement>(`[data-charge-${part}]`)?.value.trim() ?? ''
    const [label, amount] = [text('label'), Number(text('amount'))]
    if (amount && !label) throw new Error(t('form.required', { field: t('stockcard.chargeLabel') }))
    return label || amount ? [{ label, amount }] : []
  })
  const allocation = form.querySelector<HTMLSelectElement>('[name="allocation"]')?.value as LandedBasis
  return { charges, allocation }
}

function addCharge(button: HTMLElement): void {
  const rows = button.closest('form')?.querySelector('[data-charges]')
  // With one row present the new one gets number 2. Counting works as long as rows are only ever
  // added at the end; removing one could repeat a name.
  rows?.insertAdjacentHTML('beforeend', chargeRow(rows.childElementCount + 1).text)
  rows?.lastElementChild?.querySelector('input')?.focus()
}

/** Actions for every sheet with charge rows. */
export const CHARGE_SCREEN = { actions: { 'stock-charge': addCharge } } satisfies Screen
