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
import type { Content, Markup } from '../ui/html.ts'
import { listGroup, listRow } from '../ui/kit.ts'
import { notice, tag } from '../ui/states.ts'
import { tickRows } from '../ui/tick-rows.ts'
import { applyAtOnce, type Said } from './at-once.ts'
import type { SettingsPage } from './settings-page.ts'
import { storeAtWork } from './store-rules.ts'

/** What a receipt adds to the prices of the menu, and what the tax office wants to know. */

const REGISTRATION = ['npwpd', 'nitku'] as const
const LONGEST_NUMBER = 40

type FiscalClient = Pick<Client, 'state' | 'page' | 'command' | 'roleId' | 'money' | OpensSheets>

const joined = (parts: readonly (string | false | undefined)[]) => parts.filter(Boolean).join(' · ')

/** Whoever has a class keeps one. */
function classChoices(current: string | undefined): Choice[] {
  const classes = TAX_CLASSES.map((id) => ({ id, name: t(`tax.class.${id}`) }))
  return current ? classes : [{ id: '', name: t('fiscal.classNone') }, ...classes]
}

interface FiscalDeps {
  /** The usual charges of a café, in one tap. */
  chargesPresetPanel(): Markup
}

export function createFiscalPage(client: FiscalClient, { chargesPresetPanel }: FiscalDeps) {
  const inStore = ({ storeIds }: Tax, id: string) => !storeIds?.length || storeIds.includes(id)

  /** Prices are taken to include a tax that nobody set up. */
  function taxIsMissing(storeId: string): boolean {
    const { taxes, categories } = client.state
    if (taxes.some((tax) => isOrderTax(tax) && tax.active !== false && inStore(tax, storeId))) return false
    const taxed = categories.some(({ taxClass }) => taxClass && taxClass !== 'exempt')
    return taxed || Number(storeAtWork(client).serviceChargeRate) > 0
  }

  function fiscalPreviewRows(storeId: string): Content {
    const { amount = 0, none, all } = fiscalPreview(client.state, storeId) ?? {}
    if (!none || !all) return false
    const included = storeAtWork(client).pricesInclude === 'all'
    const words = (split: object) =>
      Object.fromEntries(Object.entries({ price: amount, ...split }).map(([key, sum]) => [key, client.money(sum)]))
    const current = tag(t('fiscal.preview.current'), 'green')
    return listGroup([
      listRow({
        title: t('fiscal.preview.added'),
        subtitle: t('fiscal.preview.addedBody', words(none)),
        trailing: !included && current,
      }),
      listRow({
        title: t('fiscal.preview.included'),
        subtitle: t('fiscal.preview.includedBody', words(all)),
        trailing: included && current,
      }),
    ])
  }

  function storeGroup(): Markup {
    const store = storeAtWork(client)
    const number = (key: 'npwpd' | 'nitku', help?: string) =>
      field(key, t(`fiscal.${key}`), store.taxRegistration?.[key], 'text', {
        help,
        attrs: { 'data-store-fiscal': key, maxlength: LONGEST_NUMBER },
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
      number('npwpd'),
      number('nitku', t('fiscal.registrationHelp')),
    ])
  }

  function taxRow(tax: Tax): Markup {
    const { id, name, rate, taxClass, receiptLabel, storeIds = [], active } = tax
    const shops = storeIds.map((shop) => nameOfStore(client.state, shop)).join(', ')
    return listRow({
      title: `${name} ${formatNumber(rate)}%`,
      subtitle: joined([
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
    const rows = taxes.filter(isOrderTax).map(taxRow)
    const classes = categories.map(({ id, name, taxClass }) =>
      field(`class-${id}`, name, taxClass, 'select', {
        options: classChoices(taxClass),
        attrs: { 'data-fiscal-class': id },
      }),
    )
    return [
      taxIsMissing(storeAtWork(client).id) && notice(t('fiscal.noRegionalTax'), 'warn'),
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
    summary: () => t(storeAtWork(client).pricesInclude === 'all' ? 'fiscal.sub.included' : 'fiscal.sub.added'),
    body,
  }

  function storeChange(key: string | undefined, { checked, value }: Said): object {
    if (key === 'pricesInclude') return { pricesInclude: checked ? 'all' : 'none' }
    if (key === 'serviceChargeRate') return { serviceChargeRate: Number(value) }
    const named = REGISTRATION.find((one) => one === key)
    return named ? { taxRegistration: { ...storeAtWork(client).taxRegistration, [named]: value.trim() } } : {}
  }

  async function applyStore(control: HTMLInputElement): Promise<void> {
    const store = findById(client.state.stores, client.page.activeStore)
    if (!store) return
    await applyAtOnce(client, control, (said) => {
      const changes = storeChange(control.dataset.storeFiscal, said)
      return client.command('entity.upsert', { id: store.id, ...changes }, { entity: 'stores' })
    })
  }

  async function applyClass(control: HTMLInputElement): Promise<void> {
    const category = findById(client.state.categories, control.dataset.fiscalClass)
    const taxClass = TAX_CLASSES.find((id) => id === control.value)
    if (!category || !taxClass) return
    await applyAtOnce(client, control, () =>
      client.command('entity.upsert', { id: category.id, taxClass }, { entity: 'categories' }),
    )
  }

  function fiscalTaxSheet(id: string | undefined): void {
    const tax = findById(client.state.taxes, id)
    if (!tax) throw new Error(t('error.UNKNOWN_REFERENCE', { detail: id ?? '' }))
    const { stores } = client.state
    const several = stores.length > 1
    const own = stores.map(({ id: storeId }) => storeId).filter((storeId) => inStore(tax, storeId))
    const shops = tickRows('storeIds', stores, own)
    const save = async (form: HTMLFormElement) => {
      const { taxClass, receiptLabel, active } = formValues(form)
      const picked = checkedValues(form, 'storeIds')
      if (several && !picked.length) throw new FieldError('storeIds', t('fiscal.pickStore'))
      await saveEntity(client, 'taxes', tax, {
        id: tax.id,
        active,
        receiptLabel: String(receiptLabel).trim(),
        // All of them means those to come as well.
        storeIds: picked.length < stores.length ? picked : [],
        ...(taxClass && { taxClass }),
      })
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
        several && fieldGroup(t('fiscal.taxStores'), shops, { help: t('fiscal.taxStoresHelp') }),
      ],
      save,
      { name: 'fiscal-tax' },
    )
  }

  const change: readonly FieldListener[] = [
    { in: 'page:settings', on: '[data-store-fiscal]', run: applyStore },
    { in: 'page:settings', on: '[data-fiscal-class]', run: applyClass },
  ]
  return { page, change, actions: { 'fiscal-tax': ({ dataset }: HTMLElement) => fiscalTaxSheet(dataset.id) } }
}
