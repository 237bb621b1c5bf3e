/*
 * Draws the discount fields, keeps them in step with what is typed, and turns the form into a
 * discount record. A discount is either a plain number or a record, and small helpers at the top
 * read both forms. For the whole basket, a typed discount and a tapped preset both end in the same
 * function, which tries the price before it stores anything. The listeners find the fields of one
 * discount through data attributes that hold the name of its type field, so several can share a
 * form.
 */
import { isActive, isPlainObject } from '../../shared/core/validate.ts'
import type { DiscountSpec } from '../../shared/sale/rows.ts'
import type { Discount } from '../../shared/schemas/catalogue.ts'
import { DISCOUNT_KINDS, DISCOUNT_TYPES, type DiscountType } from '../../shared/schemas/discount-kinds.ts'
import { MAX_REASON_NOTE } from '../../shared/state/reasons.ts'
import { setBasketDiscount } from '../client/basket.ts'
import type { ActionTable, Client } from '../client/client.ts'
import type { FieldListener } from '../client/screen.ts'
import { t } from '../i18n.ts'
import { FieldError } from '../shell/form-check.ts'
import { field } from '../ui/fields.ts'
import { type FormValues, formValues } from '../ui/forms.ts'
import { attributes, fill, html, type Markup } from '../ui/html.ts'
import { dataAttr } from '../ui/kit.ts'
import type { Basket } from './basket.ts'
import { DISCOUNT_WORDS, discountChoices } from './discount-words.ts'
import type { createReasons } from './reasons.ts'

/** Discounts on a line or the whole basket, with their reasons. */

type DiscountRecord = Exclude<DiscountSpec, number>
/**
 * An item given free is a kind of its own in the form, but a flag in the record.
 */
type Kind = DiscountType | 'comp'

/**
 * Anything unknown becomes a percentage, including "comp", so looking up a unit or step for it
 * still works.
 */
const parseType = (chosen: unknown): DiscountType => DISCOUNT_TYPES.find((type) => type === chosen) ?? 'percent'

const recordOf = (discount: DiscountSpec | null | undefined): DiscountRecord | null =>
  isPlainObject(discount) ? discount : null

/**
 * A plain 5000 is a fixed amount, while 0 or no discount starts the form as a percentage. A record
 * without a type is a percentage too.
 */
function kindOf(discount: DiscountSpec | null | undefined): Kind {
  const record = recordOf(discount)
  if (record) return record.comp ? 'comp' : (record.type ?? 'percent')
  return Number(discount) > 0 ? 'fixed' : 'percent'
}

/** The number that the field shows: a percentage or an amount. 0 for an item that is free. */
export function discountAmount(discount: DiscountSpec | null | undefined): number {
  const record = recordOf(discount)
  if (record?.comp) return 0
  // Missing or non-numeric values become 0 instead of NaN.
  return Number(record ? record.value : discount) || 0
}

/** True for a discount of 0, which is stored as none. */
export const isNoDiscount = (discount: DiscountRecord): boolean => !discount.comp && !discount.value

/**
 * The limit depends on the type. A free item has neither type nor value, so it is compared as 0
 * percent.
 */
export const exceedsMaximum = ({ type = 'percent', value = 0 }: DiscountRecord): boolean =>
  value > DISCOUNT_KINDS[type].max

/** The discount that was typed, without its reason. */
export function typedDiscount(values: FormValues, typeName: string, valueName: string): DiscountRecord {
  if (values[typeName] === 'comp') return { comp: true }
  return { type: parseType(values[typeName]), value: Number(values[valueName]) || 0 }
}

interface DiscountDeps
  extends Pick<Basket, 'currencySymbol' | 'safeSale'>,
    Pick<ReturnType<typeof createReasons>, 'reasonChoices' | 'readReason'> {}

type DiscountClient = Pick<Client, 'state' | 'page' | 'money' | 'showModal' | 'closeModal' | 'render'>

export function createDiscounts(client: DiscountClient, deps: DiscountDeps) {
  const unitOf = (kind: string): string => DISCOUNT_WORDS[parseType(kind)].unit(deps.currencySymbol())

  /** The choice of reasons, with the stored one selected if it is of this kind. @public */
  function discountReasonHTML(
    valueName: string,
    kind: 'comp' | 'discount',
    discount: DiscountSpec | null | undefined,
  ): Markup {
    const record = recordOf(discount)
    // A record with an id came from a preset, so its name isn't a typed reason. A reason for the
    // other kind is dropped as well, since each kind has its own choices.
    const stored = record && record.id === undefined && Boolean(record.comp) === (kind === 'comp') ? record : null
    const current = stored ? { reasonId: stored.reasonId ?? null, ...(stored.name && { reason: stored.name }) } : {}
    const note =
      kind === 'comp' &&
      field(`${valueName}Note`, t('comp.note'), stored?.note, 'text', {
        full: true,
        attrs: { maxlength: MAX_REASON_NOTE },
      })
    return html`<b class="choice-title">${t(kind === 'comp' ? 'comp.reason' : 'discount.reason')}</b>${deps.reasonChoices(kind, `${valueName}Reason`, current)}${note}`
  }

  // The names of the reason and note fields are derived from the value's name: "value" gives
  // "valueReason" and "valueNote", which discountValue reads back.
  function discountFields(
    typeName: string,
    valueName: string,
    discount: DiscountSpec | null | undefined,
    typeLabel: string,
    valueLabel: string,
  ): Markup {
    const kind = kindOf(discount)
    const isComp = kind === 'comp'
    const value = discountAmount(discount)
    const options = [...discountChoices(), { id: 'comp', name: t('comp.option') }]
    // Empty instead of 0, or typed digits would end up beside it.
    const amount = field(valueName, valueLabel, value || '', 'number', {
      money: true,
      inputmode: 'decimal',
      min: 0,
      step: DISCOUNT_WORDS[parseType(kind)].step,
      placeholder: '0',
      attrs: { 'data-discount-amount': typeName, disabled: isComp },
    })
    // At 0 there is no discount to explain, so the reason stays hidden until an amount is typed.
    const reasonAttributes = attributes({
      'data-discount-reason': typeName,
      'data-kind': isComp ? 'comp' : 'discount',
      hidden: !isComp && !value,
    })
    return html`<div class="discount-fields">${field(typeName, typeLabel, kind, 'select', { options })}
      <div class="discount-amount" ${attributes({ hidden: isComp })}>${amount}<span class="discount-unit" data-discount-suffix="${typeName}">${unitOf(kind)}</span></div>
      <div class="discount-reason" ${reasonAttributes}>${discountReasonHTML(valueName, isComp ? 'comp' : 'discount', discount)}</div></div>`
  }

  const findMarked = (form: HTMLFormElement, name: string, key: string) =>
    form.querySelector<HTMLElement>(`[data-${name}="${key}"]`)

  /** Shows the fields that the chosen type and amount need. @public */
  function syncDiscountFields(form: HTMLFormElement, typeName: string): void {
    const amount = findMarked(form, 'discount-amount', typeName) as HTMLInputElement | null
    const block = findMarked(form, 'discount-reason', typeName)
    const type = (form.elements.namedItem(typeName) as HTMLSelectElement | null)?.value
    if (!amount || !block) return
    const isComp = type === 'comp'
    const kind = isComp ? 'comp' : 'discount'
    // A hidden field must not block the form.
    amount.disabled = isComp
    amount.step = String(DISCOUNT_WORDS[parseType(type)].step)
    const box = amount.closest<HTMLElement>('.discount-amount')
    if (box) box.hidden = isComp
    // Refilled only when the kind changes. Doing it at each keystroke would discard the reason
    // that was just chosen.
    if (block.dataset.kind !== kind) {
      fill(block, discountReasonHTML(amount.name, kind, null))
      block.dataset.kind = kind
    }
    // An amount that is empty, 0 or negative hides the reason again, but a free item shows it
    // whatever the amount.
    block.hidden = !isComp && !(Number(amount.value) > 0)
  }

  /** The discount that was typed, with its reason. Throws if that is missing. */
  function discountValue(values: FormValues, typeName: string, valueName: string): DiscountRecord {
    const typed = typedDiscount(values, typeName, valueName)
    // Must come before the reason is read, because reading throws when none is chosen and a
    // discount of 0 needs none.
    if (isNoDiscount(typed)) return typed
    const { reason, reasonId } = deps.readReason(values, `${valueName}Reason`)
    // Only a free item has a note. One with nothing but spaces is left out of the record.
    const note = typed.comp ? String(values[`${valueName}Note`] || '').trim() : ''
    return { ...typed, name: reason, ...(reasonId && { reasonId }), ...(note && { note }) }
  }

  // ---------- the whole basket ----------

  /** From the basket's catalogue, which doesn't have later presets. */
  function presets(): Discount[] {
    // An empty basket, or a catalogue without discounts, falls back to the current ones.
    const { basket, basketCatalog } = client.page
    const rows = (basket.length && basketCatalog?.discounts) || client.state.discounts || []
    return rows.filter(isActive)
  }

  function setDiscount(discount: DiscountRecord): void {
    const { page } = client
    const isPriced = (discount: DiscountSpec) => deps.safeSale(undefined, { discount }).error === undefined
    // Blames the discount only if the same basket can be priced without it. Throwing here leaves
    // the stored discount as it was and the sheet open.
    if (!isPriced(discount) && isPriced(0)) throw new Error(t('error.DISCOUNT_EXCEEDS_AMOUNT'))
    setBasketDiscount(page, isNoDiscount(discount) ? 0 : discount)
    client.closeModal()
    client.render()
  }

  function presetButton({ id, name, type, value }: Discount): Markup {
    // A typed discount has no id, so no preset is shown as pressed after one is applied.
    const isApplied = recordOf(client.page.basketDiscount)?.id === id
    const valueText = DISCOUNT_WORDS[type].worth(value, client.money)
    return html`<button type="button" class="ghost preset" ${dataAttr('preset-discount', id)} aria-pressed="${String(isApplied)}"><span>${name}</span><span class="amount">${valueText}</span></button>`
  }

  /** Opens the sheet for a discount on the whole basket. */
  function ticketDiscount(): void {
    const presetRows = presets()
    const fields = discountFields('type', 'value', client.page.basketDiscount, t('common.type'), t('common.value'))
    const buttons =
      presetRows.length > 0 &&
      html`<h3>${t('ticket.savedDiscounts')}</h3><div class="presets">${presetRows.map(presetButton)}</div><hr class="divider">`
    // Both checks throw before setDiscount runs, so a missing reason or too high a value changes
    // nothing in the basket.
    const apply = (form: HTMLFormElement) => {
      const discount = discountValue(formValues(form), 'type', 'value')
      if (exceedsMaximum(discount)) throw new FieldError('value', t('ticket.discountMax'))
      setDiscount(discount)
    }
    client.showModal(t('ticket.discountTitle'), html`${buttons}${fields}`, apply, {
      kind: 'sheet',
      cta: true,
      // Keeps the presets visible above the screen keyboard.
      autofocus: '[name="value"]',
    })
  }

  const actions: ActionTable = {
    'ticket-discount': ticketDiscount,
    'preset-discount': ({ dataset }) => {
      // Looked up again at the tap, so a preset that has since gone or become inactive does
      // nothing.
      const preset = presets().find((row) => row.id === dataset.id)
      if (!preset) return
      const { id, type, value, name } = preset
      // Asks for no reason: the preset's own name is stored where a typed discount has its reason,
      // and the id marks its button as applied.
      setDiscount({ id, type, value, name })
    },
  }

  const input: readonly FieldListener[] = [
    {
      in: 'anywhere',
      on: '[data-discount-amount]',
      run: (amount) => amount.form && syncDiscountFields(amount.form, amount.dataset.discountAmount ?? ''),
    },
  ]
  const change: readonly FieldListener[] = [
    {
      in: 'anywhere',
      on: '.discount-fields select[name]',
      // The unit is replaced here because syncDiscountFields leaves it alone: choosing a fixed
      // amount turns "%" into the currency symbol.
      run: ({ form, name, value }) => {
        if (!form) return
        const suffix = findMarked(form, 'discount-suffix', name)
        if (suffix) suffix.textContent = unitOf(value)
        if (findMarked(form, 'discount-reason', name)) syncDiscountFields(form, name)
      },
    },
  ]

  return {
    discountFields,
    discountReasonHTML,
    syncDiscountFields,
    discountValue,
    ticketDiscount,
    actions,
    input,
    change,
  }
}
