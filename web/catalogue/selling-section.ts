/*
 * Draws the selling rules and the set menu of an item as form fields and reads them back as cells.
 * The cells hold mostly plain text: numbers aren't parsed and limits aren't checked on reading.
 * `menuFacet` has to run before choice rows with a stored value are drawn, because it fills the
 * list of choices in which they look up their names. A set menu is a list of step cards, each with
 * its own list of choice rows, and `readSelling` walks the same nesting.
 */
import {
  type ChoiceCells,
  MAX_DISCOUNT_PERCENT,
  MAX_STEP_PICKS,
  type SellingCells,
  type StepCells,
} from '../../shared/catalogue/selling-rules.ts'
import { findById, isActive } from '../../shared/core/validate.ts'
import type { Item } from '../../shared/schemas/items.ts'
import type { MenuChoice, MenuStep } from '../../shared/schemas/menus.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { facet, SHOWN_WHEN_FOLDED } from '../ui/facet.ts'
import { createNaming, field, switchRow } from '../ui/fields.ts'
import { formText, formValues } from '../ui/forms.ts'
import { type Content, html, type Markup } from '../ui/html.ts'
import { switchSection } from '../ui/switch-section.ts'
import {
  cellText,
  fieldRow,
  findRows,
  isCellChecked,
  newRowButton,
  numberCell,
  rowList,
  rowTools,
  selectCell,
  textCell,
  toolCheckbox,
} from './edit-rows.ts'

/** Selling rules in the item form: negotiable price, stores, hours and set menu. */

const DEFAULT_DISCOUNT_PERCENT = 20
const MAX_STEP_NAME_LENGTH = 80

/**
 * An option in a choice select. The id joins item and variant with a bar: `tea|large`, or `tea|`
 * for an item without variants.
 */
interface Choice {
  id: string
  name: string
}

export function createSellingSection(client: Pick<Client, 'state' | 'uid'>) {
  // One switch for each store. Without `storeIds` the item is sold everywhere, so all are on; an
  // empty list turns all of them off.
  function storeSwitches({ availability }: Partial<Item>): Content {
    const { stores } = client.state
    // With a single store there is nothing to choose. No switches are drawn then, and
    // `readSelling` returns an empty list of stores.
    if (stores.length < 2) return null
    const storeIds = availability?.storeIds
    const rows = stores.map(({ id, name }) =>
      switchRow({
        label: name,
        checked: !storeIds || storeIds.includes(id),
        attrs: { 'data-sells': id, 'data-tells': true, 'data-on': '', 'data-off': t('availability.stores') },
      }),
    )
    return html`<h3>${t('availability.stores')}</h3><div class="switches">${rows}</div>`
  }

  function sellingFacet(item: Partial<Item>): Markup {
    const { negotiable, availability = {} } = item
    // The field is filled even if the price isn't negotiable, so switching it on starts at 20.
    // While the switch is off, `readSelling` ignores the number and returns null.
    const discountField = field(
      'prMaxPercent',
      t('price.negotiableMax'),
      negotiable?.maxPercent ?? DEFAULT_DISCOUNT_PERCENT,
      'number',
      {
        min: 1,
        max: MAX_DISCOUNT_PERCENT,
        required: true,
      },
    )
    const switchOptions = { name: 'negotiable', label: t('price.negotiable'), help: t('price.negotiableHelp') }
    return facet({ title: t('item.section.sellRules'), help: t('item.sellRulesHelp') }, [
      switchSection({ ...switchOptions, checked: Boolean(negotiable) }, discountField),
      storeSwitches(item),
      html`<div class="pair">${field('prStartTime', t('availability.from'), availability.startTime, 'time', { attrs: SHOWN_WHEN_FOLDED })}${field(
        'prEndTime',
        t('availability.to'),
        availability.endTime,
        'time',
        { attrs: SHOWN_WHEN_FOLDED },
      )}</div><small class="field-help">${t('availability.hoursHelp')}</small>`,
    ])
  }

  // ---------- the set menu ----------

  /**
   * Items that a set menu can offer: those with a fixed price, sold by the piece. Hidden ones come last, marked as
   * such.
   */
  function findChoices(itemId: string): Choice[] {
    // Leaving out the item itself and all other set menus means that menus can't be nested.
    const isSuitable = (item: Item) =>
      item.id !== itemId && !item.deleted && !item.menu && !item.soldByWeight && !item.variablePrice
    const items = client.state.items.filter(isSuitable)
    const rows = [...items.filter(isActive), ...items.filter((item) => !isActive(item))].flatMap((item) => {
      const { id, variants = [] } = item
      const name = isActive(item) ? item.name : `${item.name} · ${t('item.notVisible')}`
      // An item with variants is offered only through its active ones: Tea with S and L gives two
      // rows and none for plain Tea. If none of its variants is active, it isn't offered at all.
      return variants.length
        ? variants.filter(isActive).map((variant) => ({ id: `${id}|${variant.id}`, name: `${name} · ${variant.name}` }))
        : { id: `${id}|`, name, price: item.price }
    })
    // A select first contains only the row's own choice, so it can't tell namesakes apart.
    const nameOf = createNaming(rows)
    // The price only helps to tell names apart and isn't part of the result. Two items called
    // Latte at 20.000 and 25.000 become `Latte · 20.000` and `Latte · 25.000`.
    return rows.map((row) => ({ id: row.id, name: nameOf(row) }))
  }
  // The choices for the menu drawn last. Each call of `menuFacet` replaces the array.
  let choices: Choice[] = []

  /** The row's choice is shown even if it is unavailable. */
  function currentChoice(value: string, { itemId, variantId }: Pick<MenuChoice, 'itemId' | 'variantId'>): Choice[] {
    const item = findById(client.state.items, itemId)
    // If the item isn't found, there is no name to show, and the select holds only the dash.
    if (!item) return []
    const variant = findById(item.variants, variantId)
    const name = [item.name, variant?.name].filter(Boolean).join(' · ')
    // A stored `tea|large` whose variant was made inactive isn't among the choices, so it is shown
    // as `Tea · Large` with the mark for unavailable.
    return [choices.find(({ id }) => id === value) ?? { id: value, name: `${name} · ${t('recipe.unavailable')}` }]
  }

  function choiceRow(choice?: MenuChoice): Markup {
    const { itemId = '', variantId = '', supplement, isDefault = false } = choice ?? {}
    // A blank row needs the empty value of the dash, not a lone bar. For an item without variants
    // the value ends in the bar, just as in `findChoices`; otherwise the lookup would miss it and
    // mark the item as unavailable.
    const value = itemId && `${itemId}|${variantId}`
    // The row id is new on each drawing and isn't read back, unlike the id of a step. A supplement
    // of 0 is shown as an empty field.
    return fieldRow({ id: client.uid() }, [
      selectCell({ col: 'name', label: t('menu.editor.choice'), value, attrs: { 'data-picks': 'choices' } }, [
        { id: '', name: '—' },
        ...currentChoice(value, { itemId, variantId }),
      ]),
      numberCell({
        col: 'price',
        label: t('menu.editor.supplement'),
        value: supplement || '',
        money: true,
        min: 0,
      }),
      rowTools({
        canMove: false,
        leading: toolCheckbox({ col: 'default', label: t('menu.editor.default') }, isDefault),
      }),
    ])
  }

  function stepCard(step?: MenuStep): Markup {
    // A stored step keeps its id, which `readStep` takes from the card again; a new one gets its
    // id here. The defaults of 1 and 1 ask for exactly one pick.
    const { id = client.uid(), name, min = 1, max = 1, choices: rows = [] } = step ?? {}
    return fieldRow({ id, className: 'group-card' }, [
      html`<div class="group-rule">${[
        textCell({
          col: 'name',
          label: t('menu.editor.stepName'),
          value: name,
          attrs: { maxlength: MAX_STEP_NAME_LENGTH, ...SHOWN_WHEN_FOLDED },
        }),
        numberCell({ col: 'min', label: t('menu.editor.min'), value: min, min: 0, max: MAX_STEP_PICKS }),
        numberCell({ col: 'max', label: t('menu.editor.max'), value: max, min: 1, max: MAX_STEP_PICKS }),
        rowTools({ removeLabel: t('menu.editor.removeStep'), canMove: false }),
      ]}</div>`,
      rowList('choices', rows.length ? rows.map(choiceRow) : choiceRow()),
      newRowButton('choices', t('menu.editor.addChoice')),
    ])
  }

  function menuFacet({ id, menu }: Partial<Item> & { id: string }): Markup {
    // This must come before the steps are drawn. Otherwise their rows would be looked up in the
    // choices of the previous item, and valid ones could be marked as unavailable.
    choices = findChoices(id)
    const allocations = [
      { id: 'list', name: t('menu.editor.allocationList') },
      { id: 'equal', name: t('menu.editor.allocationEqual') },
    ]
    // An item without a menu gets one blank step behind the switch, which is off.
    const steps = [
      field('allocation', t('menu.editor.allocation'), menu?.allocation ?? 'list', 'select', { options: allocations }),
      rowList('steps', menu ? menu.steps.map(stepCard) : stepCard(), true),
      newRowButton('steps', t('menu.editor.addStep')),
    ]
    const switchOptions = { name: 'menuOn', label: t('menu.editor.enabled'), checked: Boolean(menu) }
    return facet({ title: t('menu.editor.title'), help: t('menu.editor.help') }, switchSection(switchOptions, steps))
  }

  function readChoice(row: HTMLElement): ChoiceCells {
    // `tea|large` gives both ids and `tea|` an empty variant. The empty value of the dash splits
    // into one empty part, so the default fills in the variant.
    const [itemId = '', variantId = ''] = cellText(row, 'name').split('|')
    return { itemId, variantId, supplement: cellText(row, 'price'), isDefault: isCellChecked(row, 'default') }
  }

  const readStep = (card: HTMLElement): StepCells => ({
    id: card.dataset.row ?? '',
    name: cellText(card, 'name'),
    min: cellText(card, 'min'),
    max: cellText(card, 'max'),
    choices: findRows(card, 'choices').map(readChoice),
  })

  // Collects all cells of both facets. Null for `maxPercent` or `menu` means that its switch is
  // off, whatever the fields below it still contain.
  function readSelling(form: HTMLFormElement): SellingCells {
    const values = formValues(form)
    const stores = [...form.querySelectorAll<HTMLInputElement>('[data-sells]')]
    const isOn = (name: string) => values[name] === true
    return {
      maxPercent: isOn('negotiable') ? formText(form, 'prMaxPercent') : null,
      stores: stores.map(({ dataset, checked }) => ({ id: dataset.sells ?? '', on: checked })),
      startTime: formText(form, 'prStartTime'),
      endTime: formText(form, 'prEndTime'),
      menu: isOn('menuOn')
        ? { allocation: formText(form, 'allocation'), steps: findRows(form, 'steps').map(readStep) }
        : null,
    }
  }

  // The functions in `blank` take no arguments, so whatever a caller passes can't end up as a
  // stored step or choice.
  return {
    sellingFacet,
    menuFacet,
    blank: { steps: () => stepCard(), choices: () => choiceRow() },
    readSelling,
    // A function, because `menuFacet` assigns a new array: a plain property would stay at the
    // empty list from the start.
    choices: () => choices,
  }
}
