/*
 * Draws the part of the item form for items that hold value, switches its fields by type, and
 * reads them back. PART_CONDITIONS decides which groups of fields apply, both when the section is
 * first drawn and after a change, so the two can't drift apart. `syncValue` has to run after the
 * type or the free amount changes. Reading gives raw text and leaves numbers and limits to whoever
 * takes the cells.
 */
import '../ui/styles/item-form.css'
import '../ui/styles/edit-rows.css'
import type { ValueCells } from '../../shared/catalogue/value-fields.ts'
import { type Item, VALUE_ITEM_TYPES, type ValueItemType } from '../../shared/schemas/items.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { facet } from '../ui/facet.ts'
import { field } from '../ui/fields.ts'
import { formValues } from '../ui/forms.ts'
import { type Content, html, type Markup } from '../ui/html.ts'
import { switchSection } from '../ui/switch-section.ts'

/** Value items in the item form: balances, punch cards and gift cards. */

const DEFAULTS = { units: 10, min: 1_000, max: 10_000_000 }
/**
 * This limit and the next are bounds of the number fields only; `readValue` doesn't apply them.
 */
const MAX_USES = 1_000
const MAX_VALIDITY_DAYS = 3_650

/** When each part of the form is shown. */
const PART_CONDITIONS = {
  // Units have a fixed price whatever `free` says. If the free box was ticked for a stored balance
  // and the type then changes to units, `choice` and `free` are hidden, while `units` and `fixed`
  // are shown.
  fixed: (type: string, free: boolean) => type === 'units' || !free,
  free: (type: string, free: boolean) => type !== 'units' && free,
  choice: (type: string) => type !== 'units',
  units: (type: string) => type === 'units',
}
type FormPart = keyof typeof PART_CONDITIONS

interface ValueFieldsOptions {
  /** Adds a field for the amount. The item form has its own price field. */
  withPrice?: boolean
}

export function createValueSection(client: Pick<Client, 'state'>) {
  // Without a value, as for a new item, the fields start as type stored with a fixed amount. Of
  // the target categories the first is chosen, or the empty option if there is none.
  function valueFieldsHtml({ value, price }: Partial<Item>, { withPrice = true }: ValueFieldsOptions = {}): Content {
    const { type = 'stored', amountMode, units = DEFAULTS.units, targets, validityDays, min, max } = value ?? {}
    const isFree = amountMode === 'free'
    // Hiding alone isn't enough: browsers still validate hidden fields, but not those in a
    // disabled fieldset. So a required price that doesn't apply can't block the form.
    const renderPart = (partName: FormPart, content: Content) =>
      html`<fieldset class="switched-part stack" data-value-part="${partName}" ${!PART_CONDITIONS[partName](type, isFree) && html`hidden disabled`}>${content}</fieldset>`
    const types = VALUE_ITEM_TYPES.map((id) => ({ id, name: t(`prepaid.type.${id}`) }))
    const amount = { min: 1, money: true }
    return [
      field('valueType', t('prepaid.item.type'), type, 'select', {
        options: types,
        attrs: { 'data-value-type': true },
      }),
      renderPart(
        'choice',
        field('valueFree', t('prepaid.item.free'), isFree, 'checkbox', {
          help: t('prepaid.item.freeHelp'),
          attrs: { 'data-value-free': true },
        }),
      ),
      renderPart(
        'free',
        html`<div class="pair">${field('valueMin', t('prepaid.item.min'), min ?? DEFAULTS.min, 'number', amount)}${field('valueMax', t('prepaid.item.max'), max ?? DEFAULTS.max, 'number', amount)}</div>`,
      ),
      withPrice &&
        renderPart('fixed', field('price', t('prepaid.item.amount'), price, 'number', { ...amount, required: true })),
      renderPart(
        'units',
        html`<div class="pair">${field('valueUnits', t('prepaid.item.units'), units, 'number', { min: 1, max: MAX_USES })}${field(
          'valueTarget',
          t('prepaid.item.target'),
          targets?.categoryIds[0] ?? '',
          'select',
          {
            options: [{ id: '', name: t('prepaid.item.targetAny') }, ...client.state.categories],
            help: t('prepaid.item.targetHelp'),
          },
        )}</div>`,
      ),
      field('valueValidity', t('prepaid.item.validity'), validityDays ?? '', 'number', {
        min: 1,
        max: MAX_VALIDITY_DAYS,
        help: t('prepaid.item.validityHelp'),
      }),
    ]
  }

  /** Shows the fields of the chosen type. The others keep their values. */
  function syncValue(control: Element): void {
    const form = control.closest('form')
    if (!form) return
    const values = formValues(form)
    const type = String(values.valueType)
    // The type field lies outside these parts, so the loop can't disable it. A part that wasn't
    // drawn, such as the price if `withPrice` is false, is simply not found.
    for (const part of form.querySelectorAll<HTMLFieldSetElement>('[data-value-part]')) {
      const isShown = PART_CONDITIONS[part.dataset.valuePart as FormPart](type, values.valueFree === true)
      Object.assign(part, { hidden: !isShown, disabled: !isShown })
    }
  }

  // A field that the form lacks gives empty text, so that no cell reads "undefined".
  function readValue(form: HTMLFormElement): ValueCells {
    const values = formValues(form)
    const text = (name: string) => String(values[name] ?? '')
    return {
      type: text('valueType') as ValueItemType,
      free: values.valueFree === true,
      price: text('price'),
      units: text('valueUnits'),
      target: text('valueTarget'),
      validity: text('valueValidity'),
      min: text('valueMin'),
      max: text('valueMax'),
    }
  }

  /** True if the shop sells prepaid value or gift cards. */
  const valueOn = (): boolean => {
    // Either setting is enough, and a missing one counts as off.
    const { prepaid, giftcards } = client.state.settings
    return prepaid?.enabled === true || giftcards?.enabled === true
  }

  // Gives false instead of markup if the shop sells neither kind.
  function valueFacet(item: Partial<Item>): Markup | false {
    const switchOptions = { name: 'valueItem', label: t('prepaid.item.isValue'), help: t('prepaid.item.isValueHelp') }
    const content = switchSection(
      { ...switchOptions, checked: item.kind === 'value' },
      valueFieldsHtml(item, { withPrice: false }),
    )
    return valueOn() && facet({ title: t('prepaid.item.title') }, content)
  }

  return { valueFacet, valueFieldsHtml, syncValue, readValue }
}
