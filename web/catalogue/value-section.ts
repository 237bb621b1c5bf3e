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

/** An item that sells value to be spent later: a balance, a punch card or a gift card. */

const USUAL = { units: 10, min: 1_000, max: 10_000_000 }
const MOST_USES = 1_000
const MOST_DAYS = 3_650

/** Which fields a kind of value has. */
const shows = {
  fixed: (type: string, free: boolean) => type === 'units' || !free,
  free: (type: string, free: boolean) => type !== 'units' && free,
  choice: (type: string) => type !== 'units',
  units: (type: string) => type === 'units',
}
type Shown = keyof typeof shows

interface ValueFieldsOptions {
  /** With a field for its amount; the item form has its price. */
  withPrice?: boolean
}

export function createValueSection(client: Pick<Client, 'state'>) {
  /** The fields of a value item, for any form that makes one. */
  function valueFieldsHtml({ value, price }: Partial<Item>, { withPrice = true }: ValueFieldsOptions = {}): Content {
    const { type = 'stored', amountMode, units = USUAL.units, targets, validityDays, min, max } = value ?? {}
    const free = amountMode === 'free'
    const part = (shown: Shown, inside: Content) =>
      html`<fieldset class="switched-part stack" data-value-part="${shown}" ${!shows[shown](type, free) && html`hidden disabled`}>${inside}</fieldset>`
    const types = VALUE_ITEM_TYPES.map((id) => ({ id, name: t(`prepaid.type.${id}`) }))
    const amount = { min: 1, money: true }
    return [
      field('valueType', t('prepaid.item.type'), type, 'select', {
        options: types,
        attrs: { 'data-value-type': true },
      }),
      part(
        'choice',
        field('valueFree', t('prepaid.item.free'), free, 'checkbox', {
          help: t('prepaid.item.freeHelp'),
          attrs: { 'data-value-free': true },
        }),
      ),
      part(
        'free',
        html`<div class="pair">${field('valueMin', t('prepaid.item.min'), min ?? USUAL.min, 'number', amount)}${field('valueMax', t('prepaid.item.max'), max ?? USUAL.max, 'number', amount)}</div>`,
      ),
      withPrice &&
        part('fixed', field('price', t('prepaid.item.amount'), price, 'number', { ...amount, required: true })),
      part(
        'units',
        html`<div class="pair">${field('valueUnits', t('prepaid.item.units'), units, 'number', { min: 1, max: MOST_USES })}${field(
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
        max: MOST_DAYS,
        help: t('prepaid.item.validityHelp'),
      }),
    ]
  }

  /** Each kind has its own fields; what was typed in the others waits. */
  function syncValue(control: Element): void {
    const form = control.closest('form')
    if (!form) return
    const values = formValues(form)
    const type = String(values.valueType)
    for (const part of form.querySelectorAll<HTMLFieldSetElement>('[data-value-part]')) {
      const shown = shows[part.dataset.valuePart as Shown](type, values.valueFree === true)
      Object.assign(part, { hidden: !shown, disabled: !shown })
    }
  }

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

  const valueOn = (): boolean => {
    const { prepaid, giftcards } = client.state.settings
    return prepaid?.enabled === true || giftcards?.enabled === true
  }

  function valueFacet(item: Partial<Item>): Markup | false {
    const sold = { name: 'valueItem', label: t('prepaid.item.isValue'), help: t('prepaid.item.isValueHelp') }
    const inside = switchSection(
      { ...sold, checked: item.kind === 'value' },
      valueFieldsHtml(item, { withPrice: false }),
    )
    return valueOn() && facet({ title: t('prepaid.item.title') }, inside)
  }

  return { valueFacet, valueFieldsHtml, syncValue, readValue }
}
