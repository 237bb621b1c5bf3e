import { createTaxDefaults, editedTaxClass, taxClassIn } from '../../shared/catalogue/new-item.ts'
import { findById, isActive } from '../../shared/core/validate.ts'
import { isOrderTax, itemTaxClass } from '../../shared/receipts/charges.ts'
import { resolveTaxes } from '../../shared/sale/taxes.ts'
import type { Item } from '../../shared/schemas/items.ts'
import { nameOfStore } from '../../shared/state/store-name.ts'
import type { Client, SheetListener } from '../client/client.ts'
import { formatNumber, t } from '../i18n.ts'
import { facet, SHOWN_WHEN_FOLDED, updateFacetNotes } from '../ui/facet.ts'
import { switchRow } from '../ui/fields.ts'
import { checkedValues } from '../ui/forms.ts'
import { html, joinFacts, type Markup } from '../ui/html.ts'

/**
 * The taxes in the item form. Their switches show what customers pay, whether a tax is ticked on the item or due by its
 * class. A tax that nobody switches keeps its tick.
 */

const switchesOf = (form: HTMLFormElement) => [...form.querySelectorAll<HTMLInputElement>('[name="taxIds"]')]
const isSwitched = (box: HTMLInputElement) => box.checked !== box.defaultChecked
const isRegional = ({ dataset }: HTMLInputElement) => dataset.taxClass !== undefined

export function createTaxSwitches(client: Pick<Client, 'state'>) {
  /** Returns the taxes of the item in a category, or of a new item, as they are ticked and as they are due. */
  function taxesIn(categoryId: string | null, stored: Item | undefined) {
    const { state } = client
    const taxIds = stored ? (stored.taxIds ?? []) : createTaxDefaults(state)({ categoryId })
    const taxClass = taxClassIn(state, stored ?? {}, categoryId)
    const item = { taxIds, categoryId, ...(taxClass && { taxClass }) }
    const dueTaxes = state.stores.filter(isActive).flatMap(({ id }) => resolveTaxes(state, item, id))
    return state.taxes.map((tax) => {
      const isTicked = taxIds.includes(tax.id)
      return { tax, isTicked, isDue: isActive(tax) ? dueTaxes.includes(tax) : isTicked }
    })
  }

  function taxFacet(stored: Item | undefined): Markup {
    const hasFoodTax = client.state.taxes.some((tax) => isActive(tax) && tax.taxClass === 'food_beverage')
    const rows = taxesIn(stored?.categoryId ?? null, stored).map(({ tax, isTicked, isDue }) => {
      const { id, name, rate, included, active, taxClass, storeIds = [] } = tax
      // Without a class it is a second restaurant tax, which is never charged beside the other.
      const isReplaced = hasFoodTax && isOrderTax(tax) && !taxClass && !isDue
      const facts = [
        `${formatNumber(rate)} %`,
        included && t('item.taxIncluded'),
        isOrderTax(tax) && (taxClass ? t(`tax.class.${taxClass}`) : t('fiscal.classNone')),
        isReplaced && t('item.taxReplaced'),
        storeIds.map((store) => nameOfStore(client.state, store)).join(', '),
        active === false && t('roles.inactive'),
      ]
      return switchRow({
        name: 'taxIds',
        id: `tax-${id}`,
        label: name,
        help: joinFacts(facts),
        checked: isDue,
        disabled: isReplaced,
        attrs: {
          value: id,
          'data-ticked': isTicked,
          'data-tax-class': isOrderTax(tax) && isActive(tax) && (taxClass ?? ''),
          ...SHOWN_WHEN_FOLDED,
        },
      })
    })
    const emptyText = html`<p class="muted">${t('item.noTaxes')}</p>`
    const switches = html`<div class="switches" data-taxes-of="${stored?.id ?? ''}">${rows}</div>`
    return facet({ title: t('item.taxes') }, rows.length ? switches : emptyText)
  }

  /** Shows the taxes of the chosen category. Taxes that were switched by hand stay. */
  function syncCategory(form: HTMLFormElement, categoryId: string): void {
    const id = form.querySelector<HTMLElement>('[data-taxes-of]')?.dataset.taxesOf
    const taxes = taxesIn(categoryId || null, findById(client.state.items, id))
    const boxes = switchesOf(form)
    const isChosen = boxes.some((box) => isRegional(box) && isSwitched(box) && box.checked)
    for (const box of boxes) {
      if (isSwitched(box) || (isChosen && isRegional(box))) continue
      const { isTicked = false, isDue = false } = taxes.find(({ tax }) => tax.id === box.value) ?? {}
      box.toggleAttribute('data-ticked', isTicked)
      Object.assign(box, { defaultChecked: isDue, checked: isDue })
    }
    updateFacetNotes(form)
  }

  /**
   * An item bears all regional taxes of one class: those of a class are switched together, and replace the others.
   * Switching one on again restores what the item had, which may differ between stores.
   */
  const switchClass: SheetListener['run'] = ({ form, checked, defaultChecked, dataset }) => {
    for (const box of form?.querySelectorAll<HTMLInputElement>('[data-tax-class]') ?? []) {
      const isSameClass = box.dataset.taxClass === dataset.taxClass
      if (isSameClass && !dataset.taxClass) continue
      if (checked && defaultChecked) box.checked = box.defaultChecked
      else if (checked || isSameClass) box.checked = checked && isSameClass
    }
  }

  /**
   * Returns the ticked taxes of the item, and its own tax class. What its class brings needs no tick. The category may
   * have been created since the form was filled in.
   */
  function readTaxes(form: HTMLFormElement, categoryId: string | null, stored: Item | undefined) {
    const boxes = switchesOf(form)
    const shownIds = boxes.flatMap((box) => (box.defaultChecked ? box.value : []))
    const item = { taxIds: checkedValues(form, 'taxIds'), categoryId }
    const { taxClass } = editedTaxClass(client.state, item, { ...stored, taxIds: shownIds })
    const itemClass = itemTaxClass(client.state, { categoryId, ...(taxClass && { taxClass }) })
    const isByClass = ({ dataset }: HTMLInputElement) => itemClass !== '' && dataset.taxClass === itemClass
    // Ticks of regional taxes that weren't due stay, unless another one was switched: it would bring them back.
    const keepsTicks = !boxes.some((box) => isRegional(box) && isSwitched(box))
    const isTicked = (box: HTMLInputElement) =>
      keepsTicks && isRegional(box) ? box.hasAttribute('data-ticked') : box.checked && !isByClass(box)
    return { taxIds: boxes.filter(isTicked).map((box) => box.value), taxClass }
  }

  return { taxFacet, syncCategory, switchClass, readTaxes }
}
