import { MAX_MONEY } from '../../shared/core/validate.ts'
import { getLanguage, languageOptions } from '../i18n.ts'
import { type Attributes, attributes, type Content, classes, html, joinFacts, type Markup } from './html.ts'
import { uiIcon } from './icons.ts'
import { currencySymbol, moneyKeyboard, readableNumber } from './money-field.ts'
import { isFraction } from './number-field.ts'

/** A number field with one of these names holds an amount, unless its screen says otherwise. */
const MONEY_FIELDS = new Set([
  'price',
  'cost',
  'amount',
  'actualCash',
  'received',
  'settleAmount',
  'shiftCash',
  'startingCash',
  'pointsValue',
])

export type FieldType =
  | 'text'
  | 'number'
  | 'email'
  | 'tel'
  | 'password'
  | 'date'
  | 'time'
  | 'url'
  | 'datetime-local'
  | 'search'
  | 'checkbox'
  | 'select'
  | 'textarea'

interface ChoiceRow {
  readonly id: string | number
  readonly name: string
  /** Tell rows with the same name apart, such as two suppliers. */
  readonly address?: string | null
  readonly phone?: string | null
  readonly price?: number | null
  readonly sku?: string | null
}

/** A row with an id and a name, or a value that stands for both. */
export type Choice = ChoiceRow | string | number

export interface FieldOptions {
  options?: readonly Choice[] | undefined
  required?: boolean | undefined
  min?: string | number | undefined
  max?: string | number | undefined
  step?: string | number | undefined
  placeholder?: string | undefined
  inputmode?: string | undefined
  autocomplete?: string | undefined
  help?: string | undefined
  /** Groups the digits and shows the currency; by default decided by the field's name. */
  money?: boolean | undefined
  /** Spans both columns of a form. */
  full?: boolean | undefined
  className?: string | undefined
  attrs?: Attributes | undefined
}

export type FieldValue = string | number | boolean | null | undefined

const helpLine = (help: string | undefined, id?: string) =>
  help && html`<small class="field-help" ${attributes({ id })}>${help}</small>`

const switchLine = (label: string, help: Content, control: Markup) =>
  html`<label class="check switch-row"><span class="switch-text"><span class="switch-label">${label}</span>${help}</span><input type="checkbox" role="switch" ${control}></label>`

/** Returns a function that names the rows of a list. If several have the same name, it adds what else is known. */
export function createNaming(rows: readonly Choice[]): (row: ChoiceRow) => string {
  const counts = new Map<string, number>()
  for (const row of rows) if (typeof row === 'object') counts.set(row.name, (counts.get(row.name) ?? 0) + 1)
  return ({ name, address, phone, price, sku }) =>
    counts.get(name) === 1 ? name : joinFacts([name, address, phone, price && readableNumber(`${price}`, true), sku])
}

export function selectOptions(choices: readonly Choice[], value = ''): Markup {
  const nameOf = createNaming(choices)
  return html`${choices.map((choice) => {
    const [id, name] = typeof choice === 'object' ? [choice.id, nameOf(choice)] : [choice, choice]
    return html`<option ${attributes({ value: id, selected: String(id) === value })}>${name}</option>`
  })}`
}

const selectBox = (value: string, choices: readonly Choice[], control: Markup): Markup =>
  html`<select ${control}>${selectOptions(choices, value)}</select>${uiIcon('expand', 'tf-trailing')}`

interface NumberBox {
  value: FieldValue
  /** An amount: its digits are grouped. */
  money?: boolean
  ownAttrs: Readonly<Record<string, FieldValue>>
  attrs?: Attributes | undefined
}

/** Holds the plain number. A mirror on top shows it with grouped digits. */
export function numberInput({ value, money = false, ownAttrs, attrs }: NumberBox): Markup {
  const text = String(value ?? '')
  const hasMirror = money || isFraction(ownAttrs.step)
  const defaults = {
    type: 'text',
    class: hasMirror && 'tf-live-input',
    value: text,
    'data-number': money ? 'money' : 'plain',
  }
  return html`<input ${attributes({ ...defaults, autocomplete: 'off', ...ownAttrs })} ${attributes(attrs)}>${
    hasMirror && html`<span class="tf-mirror" aria-hidden="true">${readableNumber(text, money)}</span>`
  }`
}

/** A label, its control (`field-<name>`) and a line of help. */
export function field(
  name: string,
  label: string,
  value: FieldValue = '',
  type: FieldType = 'text',
  options: FieldOptions = {},
): Markup {
  const { help, min, required, autocomplete, attrs } = options
  const id = `field-${name}`
  const helpId = `${id}-help`
  const isMoney = type === 'number' && (options.money ?? MONEY_FIELDS.has(name))
  const keyboard = isMoney ? moneyKeyboard() : type === 'number' && 'decimal'
  const ownAttrs = {
    name,
    id,
    required,
    min,
    step: options.step || undefined,
    max: options.max ?? (isMoney ? MAX_MONEY : undefined),
    placeholder: type === 'select' ? undefined : options.placeholder,
    inputmode: options.inputmode ?? keyboard,
    ...(autocomplete && { autocomplete }),
    'aria-describedby': help && helpId,
  }
  const control = html`${attributes(ownAttrs)} ${attributes(attrs)}`
  const wrap = (kind: string, content: Markup) =>
    html`<div class="${classes('field', kind, options.full && 'full', options.className)}">${content}</div>`

  if (type === 'checkbox') {
    return wrap(
      'switch-field',
      switchLine(label, helpLine(help, helpId), html`${control} ${attributes({ checked: Boolean(value) })}`),
    )
  }

  const text = String(value ?? '')
  const wrapInBox = (kind: string, content: Markup, prefix?: Markup) =>
    wrap(
      kind,
      html`<div class="tf-box">${content}</div><label for="${id}">${label}</label>${prefix}${helpLine(help, helpId)}`,
    )
  if (type === 'select') return wrapInBox('tf tf-select', selectBox(text, options.options ?? [], control))
  // Browsers drop the first line feed in a text area.
  if (type === 'textarea') return wrapInBox('tf tf-area', html`<textarea rows="2" ${control}>\n${text}</textarea>`)
  if (type !== 'number') return wrapInBox('tf tf-input', html`<input type="${type}" value="${text}" ${control}>`)
  const number = numberInput({ value: text, money: isMoney, ownAttrs, attrs })
  if (!isMoney) return wrapInBox('tf tf-input', number)
  const currencyPrefix = html`<span class="tf-prefix" aria-hidden="true">${currencySymbol()}</span>`
  return wrapInBox('tf tf-input tf-money tf-live', number, currencyPrefix)
}

/** A free text. Browsers don't offer earlier entries, and `maxLength` is what the shop stores. */
export const textField = (
  name: string,
  label: string,
  value: FieldValue,
  maxLength: number,
  options: FieldOptions = {},
): Markup => {
  const attrs = html`maxlength="${maxLength}" ${attributes(options.attrs)}`
  return field(name, label, value, 'text', { full: true, autocomplete: 'off', ...options, attrs })
}

export interface SwitchRow {
  label: string
  name?: string | undefined
  help?: string | undefined
  checked?: boolean | undefined
  disabled?: boolean | undefined
  id?: string | undefined
  attrs?: Attributes | undefined
}

/** A switch with its label. Outside a form, it is found by its attributes. */
export function switchRow({ label, name, help, checked, disabled, id, attrs }: SwitchRow): Markup {
  const ownAttrs = attributes({ name, id: id ?? (name && `field-${name}`), checked, disabled })
  return switchLine(label, helpLine(help), html`${ownAttrs} ${attributes(attrs)}`)
}

interface TickChips {
  /** Read aloud before the chips. */
  label: string
  name: string
  options: readonly ChoiceRow[]
  ticked: readonly (string | number)[]
}

/** Several may be ticked. */
export function tickChips({ label, name, options, ticked }: TickChips): Markup {
  const nameOf = createNaming(options)
  const chip = (row: ChoiceRow) =>
    html`<label class="chip"><input type="checkbox" ${attributes({ name, value: row.id, checked: ticked.includes(row.id) })}>${nameOf(row)}</label>`
  return html`<div class="chips tick-chips" role="group" aria-label="${label}">${options.map(chip)}</div>`
}

export const radioChip = (name: string, value: string, label: string, checked: boolean): Markup =>
  html`<label class="chip"><input type="radio" ${attributes({ name, value, checked })}>${label}</label>`

interface GroupOptions {
  help?: string | undefined
  className?: string | undefined
  attrs?: Attributes | undefined
}

/** A titled card of fields, as wide as the form. Also used on pages. */
export function fieldGroup(title: string, content: Content, { help, className, attrs }: GroupOptions = {}): Markup {
  return html`<section class="${classes('field-group', className)}" ${attributes(attrs)}>${
    title && html`<h2 class="field-group-title">${title}</h2>`
  }${help && html`<p class="field-group-help">${help}</p>`}<div class="field-group-body">${content}</div></section>`
}

/** The caller listens for the choice by `attrs`. */
export const languageSelect = (attrs: Attributes): Markup =>
  html`<select ${attributes(attrs)}>${selectOptions(languageOptions(), getLanguage())}</select>`

export const languageLabel = (attrs: Attributes): Markup =>
  html`<label class="language-picker">${uiIcon('globe')}${languageSelect(attrs)}</label>`
