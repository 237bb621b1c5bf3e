/*
 * Describes the forms for categories, taxes and discounts as data: fields, extra content, and a
 * `read` function that completes or refuses the entered record. A refusal is a thrown `FieldError`
 * that names the field. Content that the plain field list can't express is drawn by
 * `extraContent`, and `read` has to fetch those values from the form itself. Taxes also react to a
 * change of their type and, once added, may be offered for all items.
 */
import { exampleIfAmbiguous } from '../../shared/catalogue/modifiers.ts'
import { defaultTaxClass, itemsWithFirstTax } from '../../shared/catalogue/new-item.ts'
import { findById } from '../../shared/core/validate.ts'
import { isOrderTax } from '../../shared/receipts/charges.ts'
import type { Category, CategoryWindow } from '../../shared/schemas/catalogue.ts'
import { discountKind } from '../../shared/schemas/discount-kinds.ts'
import type { Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { t } from '../i18n.ts'
import { FieldError } from '../shell/form-check.ts'
import { discountChoices } from '../till/discount-words.ts'
import { field, fieldGroup } from '../ui/fields.ts'
import { checkedValues, formText, formValues } from '../ui/forms.ts'
import { type Content, html, joinFacts, type Markup } from '../ui/html.ts'
import { tickRows } from '../ui/tick-rows.ts'
import type { EntityForm, EntityForms } from './entity-forms.ts'

/** Forms for categories, taxes and discounts. */

export function createSimpleForms(client: Pick<Client, 'state' | 'command' | OpensSheets>) {
  const nameField = () => ({ name: 'name', label: t('common.name'), options: { required: true, full: true } })

  // ---------- categories ----------

  function categoryGroupsField({ modifierGroupIds = [] }: Partial<Category>): Markup {
    // The help text has the number of options and, where `exampleIfAmbiguous` gives one, an
    // example to tell groups apart.
    const groups = (client.state.modifierGroups ?? []).map((group) => {
      const { id, name, options } = group
      const count = t('common.items', { count: options.length })
      return { id, name, help: joinFacts([count, exampleIfAmbiguous(client.state, group)]) }
    })
    const rows = tickRows('modifierGroupIds', groups, modifierGroupIds)
    const emptyText = html`<p class="muted">${t('category.noGroups')}</p>`
    return fieldGroup(t('category.groups'), rows.length ? rows : emptyText, { help: t('category.groupsHelp') })
  }

  function categoryHoursField({ availability }: Partial<Category>): Markup {
    // A category without windows shows two empty fields. `readSaleWindows` compares with the same
    // empty texts, so leaving them alone counts as no change.
    const { startTime = '', endTime = '' } = availability?.[0] ?? {}
    const times = [
      field('saleStart', t('availability.from'), startTime, 'time'),
      field('saleEnd', t('availability.to'), endTime, 'time'),
    ]
    return fieldGroup(t('avail.categoryHours'), times, { help: t('avail.categoryHoursHelp') })
  }

  /**
   * Reads the sale hours of a category. The form shows the first window only: returns undefined if its hours stay the
   * same, so that the stored windows aren't changed, and null to remove them all.
   */
  function readSaleWindows(form: HTMLFormElement, stored: readonly CategoryWindow[] = []) {
    const [startTime, endTime] = [formText(form, 'saleStart'), formText(form, 'saleEnd')]
    const [first] = stored
    // This comes before the check for a missing time, so hours that weren't touched are never
    // refused. With 08:00–11:00 and 14:00–17:00 stored and the first left as it is, both windows
    // stay.
    if (startTime === (first?.startTime ?? '') && endTime === (first?.endTime ?? '')) return undefined
    // True if exactly one time is filled in. The error goes to the empty field: with 09:00 and no
    // end, that is `saleEnd`.
    if (!startTime !== !endTime)
      throw new FieldError(startTime ? 'saleEnd' : 'saleStart', t('availability.hoursInvalid'))
    // Other properties of the first window are kept, but the result is a list of one: changing
    // 08:00 to 09:00 in the example above replaces both windows. Two empty fields give null.
    return startTime ? [{ ...first, startTime, endTime }] : null
  }

  /**
   * The tax class of a new category, which is taxed like most others; empty for a stored one. It can be changed in the
   * settings.
   */
  function newCategoryClass(id: unknown): Partial<Category> {
    // A category that is already stored gets no `taxClass` property at all, so spreading the
    // result leaves its class alone.
    const taxClass = findById(client.state.categories, id) ? undefined : defaultTaxClass(client.state)
    return taxClass ? { taxClass } : {}
  }

  const categories = (): EntityForm => ({
    label: t('common.category'),
    plural: t('schema.categories'),
    fields: [
      nameField(),
      { name: 'color', label: t('schema.color'), type: 'color' },
      { name: 'serviceChargeExempt', label: t('charges.exempt'), type: 'checkbox', start: false },
    ],
    extraContent: (row): Content => [categoryGroupsField(row), categoryHoursField(row)],
    // `row` supplies what the fields don't show: the id, which tells a new category from a stored
    // one, and the stored windows to compare with.
    read: (record, form, row) => ({
      ...record,
      ...newCategoryClass(row.id),
      modifierGroupIds: checkedValues(form, 'modifierGroupIds'),
      availability: readSaleWindows(form, (row as Partial<Category>).availability),
    }),
  })

  // ---------- taxes ----------

  /** Asks if all items should have the first tax: only the owner knows if it applies to everything. */
  function offerTaxForAllItems(id: string): void {
    // The rows are worked out before the question is asked, and the same ones are sent on
    // confirmation. If there are none, the question is skipped.
    const rows = itemsWithFirstTax(client.state, id)
    if (!rows.length) return
    // Runs only when the dialog is confirmed. The message follows the awaited command, so a
    // command that fails doesn't report success.
    const addTax = async () => {
      await client.command('entity.import', { entity: 'items', rows }, { entity: 'items' })
      finishSheet(client, t('charges.firstTaxAdded', { count: rows.length }))
    }
    const name = findById(client.state.taxes, id)?.name ?? ''
    client.showModal(t('charges.firstTaxTitle', { name }), html`<p>${t('charges.firstTax')}</p>`, addTax, {
      kind: 'dialog',
      submit: t('charges.firstTaxAll'),
      cancel: t('charges.firstTaxSome'),
      name: 'first-tax',
    })
  }

  const taxes = (): EntityForm => ({
    label: t('schema.tax'),
    plural: t('common.taxes'),
    fields: [
      nameField(),
      {
        name: 'rate',
        label: t('schema.rate'),
        type: 'number',
        options: { required: true, min: 0, max: 100, step: 0.01 },
      },
      { name: 'included', label: t('schema.included'), type: 'checkbox' },
      { name: 'active', label: t('common.active'), type: 'checkbox', options: { help: t('schema.taxActiveHelp') } },
    ],
    extraContent: ({ kind = 'standard' }) => {
      // Only the localisation creates taxes of kind `order`. An edit keeps the kind.
      const kinds = ['standard', 'pb1', ...(kind === 'order' ? (['order'] as const) : [])] as const
      const options = kinds.map((id) => ({ id, name: t(`charges.kind.${id}`) }))
      return field('kind', t('charges.taxKind'), String(kind), 'select', { options, help: t('charges.kindHelp') })
    },
    read: (record, form) => {
      // Written as a negated range so that text which isn't a number is refused too: NaN fails
      // both comparisons. 0 and 100 are allowed, 100.01 isn't.
      if (!(Number(record.rate) >= 0 && Number(record.rate) <= 100)) throw new FieldError('rate', t('edit.taxRate'))
      // The type is drawn by `extraContent` and isn't in `fields`, so it is added to the record
      // here.
      return { ...record, kind: formValues(form).kind }
    },
    change: [
      {
        on: '[name="kind"]',
        // Order taxes are added to the whole order, and never included in prices. Another kind restores the choice.
        run(select) {
          const included = select.form?.querySelector<HTMLInputElement>('[name="included"]')
          if (!included) return
          // `checked` is copied before the box is changed below, so the last condition still sees
          // the earlier tick. `dataset` stays linked to the element.
          const { checked, dataset } = included
          const isOrder = isOrderTax({ kind: select.value })
          // The mark `before` counts by being present, even though its text is empty. A ticked box
          // changed to pb1 is unticked and marked; back at standard, the mark ticks it again. A
          // tick set by hand in the meantime also stays.
          included.checked = !isOrder && (checked || dataset.before !== undefined)
          // The mark is used up once the type is no order tax. If an order type is chosen while
          // the box is unticked, an existing mark stays, so going through several such types
          // doesn't lose the choice.
          if (!isOrder) delete dataset.before
          else if (checked) dataset.before = ''
        },
      },
    ],
    onAdded: offerTaxForAllItems,
  })

  // ---------- discounts ----------

  const discounts = (): EntityForm => ({
    label: t('schema.discount'),
    plural: t('schema.discounts'),
    fields: [
      nameField(),
      {
        name: 'type',
        label: t('common.type'),
        type: 'select',
        options: { options: discountChoices() },
      },
      { name: 'value', label: t('common.value'), type: 'number', options: { required: true, min: 0, step: 0.01 } },
      {
        name: 'restricted',
        label: t('discount.restricted'),
        type: 'checkbox',
        start: false,
        options: { help: t('discount.restrictedHelp') },
      },
    ],
    // The limit depends on the type of discount, so a fixed maximum on the field can't express it.
    // The limit itself is allowed. A type without a known maximum counts as 0, which refuses any
    // value above that.
    read(record) {
      if (Number(record.value) > (discountKind(record.type)?.max ?? 0))
        throw new FieldError('value', t('edit.discountMax'))
      return record
    },
  })

  // `satisfies` checks the object against `EntityForms` but keeps its own type, so callers know
  // that exactly these three forms exist.
  return { categories, taxes, discounts } satisfies EntityForms
}
