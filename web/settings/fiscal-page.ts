/*
 * Draws the tax settings from client.state and turns edits into commands. Store fields and
 * category classes apply at once: the controls carry data attributes, the listeners in `change`
 * find them by these, and the handlers build an upsert from the control. An order tax is edited in
 * a sheet instead, which its row opens by action and id, and is saved as a whole. Which store is
 * meant depends on the page's active store, in drawing as well as in saving.
 */
import { itemsOfNewClass } from '../../shared/catalogue/new-item.ts'
import { findById } from '../../shared/core/validate.ts'
import { fiscalPreview } from '../../shared/documents/fiscal-preview.ts'
import { isOrderTax, storeServiceRate } from '../../shared/receipts/charges.ts'
import type { Tax } from '../../shared/schemas/catalogue.ts'
import { TAX_CLASSES } from '../../shared/schemas/validators.ts'
import { nameOfStore } from '../../shared/state/store-name.ts'
import type { Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import type { FieldListener } from '../client/screen.ts'
import { formatNumber, t } from '../i18n.ts'
import { saveEntity } from '../shell/entities.ts'
import { FieldError } from '../shell/form-check.ts'
import { type Choice, field, fieldGroup, switchRow } from '../ui/fields.ts'
import { checkedValues, formValues } from '../ui/forms.ts'
import { type Content, joinFacts, type Markup } from '../ui/html.ts'
import { listGroup, listRow } from '../ui/kit.ts'
import { notice, tag } from '../ui/states.ts'
import { tickRows } from '../ui/tick-rows.ts'
import { applyAtOnce, type ControlValue } from './apply-at-once.ts'
import type { SettingsPage } from './settings-page.ts'
import { activeStore } from './store-rules.ts'

/** Settings for taxes, the service charge and the store's tax registration. */

const REGISTRATION_KEYS = ['npwpd', 'nitku'] as const
const MAX_NUMBER_LENGTH = 40

type FiscalClient = Pick<Client, 'state' | 'page' | 'command' | 'roleId' | 'money' | OpensSheets>

/** Only a category without a class may stay without one. */
function classChoices(current: string | undefined): Choice[] {
  const classes = TAX_CLASSES.map((id) => ({ id, name: t(`tax.class.${id}`) }))
  return current ? classes : [{ id: '', name: t('fiscal.classNone') }, ...classes]
}

interface FiscalDeps {
  /** Offers the usual charges of a café. */
  chargesPresetPanel(): Markup
}

export function createFiscalPage(client: FiscalClient, { chargesPresetPanel }: FiscalDeps) {
  // A missing or empty list of stores means that the tax holds everywhere; with ['a'] it holds in
  // store a alone.
  const appliesInStore = ({ storeIds }: Tax, id: string) => !storeIds?.length || storeIds.includes(id)

  /** True if there are taxable categories or a service charge, but the store has no active order tax. */
  function isTaxMissing(storeId: string): boolean {
    const { taxes, categories } = client.state
    // Only an explicit false switches a tax off; one without the field counts as active.
    if (taxes.some((tax) => isOrderTax(tax) && tax.active !== false && appliesInStore(tax, storeId))) return false
    const taxed = categories.some(({ taxClass }) => taxClass && taxClass !== 'exempt')
    // The rate is read from the active store, so storeId has to be the id of that store, as it is
    // in body. A missing rate becomes NaN, which isn't above 0 and so asks for no tax.
    return taxed || Number(activeStore(client).serviceChargeRate) > 0
  }

  function fiscalPreviewRows(storeId: string): Content {
    const { amount = 0, none, all } = fiscalPreview(client.state, storeId) ?? {}
    // Without both splits there is nothing to compare, and the group is left out.
    if (!none || !all) return false
    const isIncluded = activeStore(client).pricesInclude === 'all'
    // Makes the values for one translated text: the price and each part of the split, as money.
    // Every entry of a split must therefore be an amount.
    const amounts = (split: object) =>
      Object.fromEntries(Object.entries({ price: amount, ...split }).map(([key, sum]) => [key, client.money(sum)]))
    const current = tag(t('fiscal.preview.current'), 'green')
    return listGroup([
      listRow({
        title: t('fiscal.preview.added'),
        subtitle: t('fiscal.preview.addedBody', amounts(none)),
        trailing: !isIncluded && current,
      }),
      listRow({
        title: t('fiscal.preview.included'),
        subtitle: t('fiscal.preview.includedBody', amounts(all)),
        trailing: isIncluded && current,
      }),
    ])
  }

  // The data-store-fiscal value of each control is the key that storeChange looks for. A new
  // control needs a case there too, or its change stays empty.
  function storeGroup(): Markup {
    const store = activeStore(client)
    const registrationField = (key: 'npwpd' | 'nitku', help?: string) =>
      field(key, t(`fiscal.${key}`), store.taxRegistration?.[key], 'text', {
        help,
        attrs: { 'data-store-fiscal': key, maxlength: MAX_NUMBER_LENGTH },
      })
    return fieldGroup(t('fiscal.storeGroup', { store: store.name || store.id }), [
      field('serviceChargeRate', t('charges.storeRate'), storeServiceRate(store), 'number', {
        min: 0,
        max: 100,
        step: 0.01,
        required: true,
        full: true,
        help: t('charges.storeRateHelp'),
        attrs: { 'data-store-fiscal': 'serviceChargeRate' },
      }),
      switchRow({
        label: t('fiscal.pricesInclude'),
        help: t('fiscal.pricesIncludeHelp'),
        checked: store.pricesInclude === 'all',
        attrs: { 'data-store-fiscal': 'pricesInclude' },
      }),
      fiscalPreviewRows(store.id),
      registrationField('npwpd'),
      registrationField('nitku', t('fiscal.registrationHelp')),
    ])
  }

  function taxRow(tax: Tax): Markup {
    const { id, name, rate, taxClass, receiptLabel, storeIds = [], active } = tax
    // Gives an empty text for a tax without a list of stores, and the row then names all stores
    // instead.
    const shops = storeIds.map((shop) => nameOfStore(client.state, shop)).join(', ')
    return listRow({
      title: `${name} ${formatNumber(rate)}%`,
      subtitle: joinFacts([
        taxClass ? t(`tax.class.${taxClass}`) : t('fiscal.classNone'),
        receiptLabel,
        shops || t('fiscal.allStores'),
      ]),
      trailing: active === false && tag(t('roles.inactive')),
      action: 'fiscal-tax',
      id,
    })
  }

  function body(): Content {
    const { taxes, categories } = client.state
    // Inactive order taxes keep their row, with a tag. One such tax is enough to hide the preset
    // panel, although isTaxMissing may still warn, as it counts only active ones.
    const rows = taxes.filter(isOrderTax).map(taxRow)
    const classes = categories.map(({ id, name, taxClass }) =>
      field(`class-${id}`, name, taxClass, 'select', {
        options: classChoices(taxClass),
        attrs: { 'data-fiscal-class': id },
      }),
    )
    return [
      isTaxMissing(activeStore(client).id) && notice(t('fiscal.noRegionalTax'), 'warn'),
      storeGroup(),
      !rows.length && chargesPresetPanel(),
      fieldGroup(t('fiscal.taxesGroup'), rows.length ? listGroup(rows) : notice(t('fiscal.noTaxes')), {
        help: t('fiscal.taxesHelp'),
      }),
      fieldGroup(t('fiscal.categoriesGroup'), classes.length ? classes : notice(t('fiscal.noCategories')), {
        help: t('fiscal.categoriesHelp'),
      }),
    ]
  }

  const page: SettingsPage = {
    icon: 'fiscal',
    title: () => t('fiscal.title'),
    summary: () => t(activeStore(client).pricesInclude === 'all' ? 'fiscal.sub.included' : 'fiscal.sub.added'),
    body,
  }

  // Translates one control into the fields to store. The switch is read from `checked`, the others
  // from `value`, and an unknown key changes nothing.
  function storeChange(key: string | undefined, { checked, value }: ControlValue): object {
    if (key === 'pricesInclude') return { pricesInclude: checked ? 'all' : 'none' }
    if (key === 'serviceChargeRate') return { serviceChargeRate: Number(value) }
    const registrationKey = REGISTRATION_KEYS.find((id) => id === key)
    // Carries the other registration number along: a new npwpd is sent together with the nitku
    // that the store already has.
    return registrationKey
      ? { taxRegistration: { ...activeStore(client).taxRegistration, [registrationKey]: value.trim() } }
      : {}
  }

  async function applyStoreSetting(control: HTMLInputElement): Promise<void> {
    const store = findById(client.state.stores, client.page.activeStore)
    // No command is sent if the active store isn't in the state.
    if (!store) return
    await applyAtOnce(client, control, (input) => {
      const changes = storeChange(control.dataset.storeFiscal, input)
      // Sends the id and the changed fields alone, so the command doesn't write back the store's
      // other fields as they were when the page was drawn.
      return client.command('entity.upsert', { id: store.id, ...changes }, { entity: 'stores' })
    })
  }

  async function applyTaxClass(control: HTMLInputElement): Promise<void> {
    const category = findById(client.state.categories, control.dataset.fiscalClass)
    const taxClass = TAX_CLASSES.find((id) => id === control.value)
    // A value outside TAX_CLASSES, such as the choice for no class, ends here without a command.
    if (!category || !taxClass) return
    await applyAtOnce(client, control, async () => {
      await client.command('entity.upsert', { id: category.id, taxClass }, { entity: 'categories' })
      // Waits for the category's command first, because the item rows are worked out from the
      // state that it leaves. A change to exempt sends no item rows; for other classes, the rows
      // go out together in one import.
      const rows = taxClass === 'exempt' ? [] : itemsOfNewClass(client.state, category.id)
      if (rows.length) await client.command('entity.import', { entity: 'items', rows }, { entity: 'items' })
    })
  }

  /** Opens the sheet of an order tax. */
  function fiscalTaxSheet(id: string | undefined): void {
    const tax = findById(client.state.taxes, id)
    // The row may name a tax that is no longer in the state; the error then carries its id.
    if (!tax) throw new Error(t('error.UNKNOWN_REFERENCE', { detail: id ?? '' }))
    const { stores } = client.state
    const hasSeveralStores = stores.length > 1
    // Ticks the stores where the tax holds now, which for an empty list is all of them.
    const taxStoreIds = stores.map(({ id: storeId }) => storeId).filter((storeId) => appliesInStore(tax, storeId))
    const storeRows = tickRows('storeIds', stores, taxStoreIds)
    const save = async (form: HTMLFormElement) => {
      const { taxClass, receiptLabel, active } = formValues(form)
      const chosenIds = checkedValues(form, 'storeIds')
      // Saving no ticks would store an empty list, which means all stores, the opposite of what
      // the form shows. With a single store the sheet has no ticks, so this rule is skipped and
      // the empty list is right.
      if (hasSeveralStores && !chosenIds.length) throw new FieldError('storeIds', t('fiscal.pickStore'))
      // With 3 stores, 2 ticks save those 2 ids, while 3 ticks save an empty list. A class is sent
      // only if one is chosen.
      await saveEntity(client, 'taxes', tax, {
        id: tax.id,
        active,
        receiptLabel: String(receiptLabel).trim(),
        // An empty list stands for all stores, including future ones.
        storeIds: chosenIds.length < stores.length ? chosenIds : [],
        ...(taxClass && { taxClass }),
      })
      // Reached only after the save has succeeded; an error before it leaves the sheet unfinished.
      finishSheet(client, t('settings.applied'))
    }
    client.showModal(
      tax.name,
      [
        field('active', t('common.active'), tax.active !== false, 'checkbox', { help: t('schema.taxActiveHelp') }),
        field('taxClass', t('fiscal.taxClass'), tax.taxClass, 'select', {
          options: classChoices(tax.taxClass),
          help: t('fiscal.taxClassHelp'),
          full: true,
        }),
        field('receiptLabel', t('fiscal.receiptLabel'), tax.receiptLabel, 'text', {
          help: t('fiscal.receiptLabelHelp'),
          full: true,
          attrs: { maxlength: 80 },
        }),
        hasSeveralStores && fieldGroup(t('fiscal.taxStores'), storeRows, { help: t('fiscal.taxStoresHelp') }),
      ],
      save,
      { name: 'fiscal-tax' },
    )
  }

  // The selectors must match the attributes that storeGroup and body put on their controls.
  const change: readonly FieldListener[] = [
    { in: 'page:settings', on: '[data-store-fiscal]', run: applyStoreSetting },
    { in: 'page:settings', on: '[data-fiscal-class]', run: applyTaxClass },
  ]
  // The action has the same name as in taxRow, and the row's id arrives through its dataset.
  return { page, change, actions: { 'fiscal-tax': ({ dataset }: HTMLElement) => fiscalTaxSheet(dataset.id) } }
}
