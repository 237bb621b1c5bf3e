/*
 * Describes the form in which a store is edited: main fields as data, extra content as markup, and
 * a `read` step that checks the form and builds what is saved. `read` is given the main fields as
 * a record but takes the extra ones from the form itself, so a field added to the extra content is
 * saved only if `read` returns it. Rules that depend on other stores or on shifts look at
 * `client.state` when they are called, not when the form is created.
 */
import { DIGEST_DEFAULTS } from '../../shared/core/business-day.ts'
import { findById, isActive } from '../../shared/core/validate.ts'
import { isMailbox, type Store, splitMailboxes } from '../../shared/schemas/stores.ts'
import { isWarehouse } from '../../shared/stock/replenish.ts'
import { MAX_TICKET_NAMES, parseTicketNames, ticketSeries } from '../../shared/tickets/ticket-names.ts'
import type { Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { t } from '../i18n.ts'
import { FieldError } from '../shell/form-check.ts'
import { type FieldOptions, field, fieldGroup } from '../ui/fields.ts'
import { formValues } from '../ui/forms.ts'
import type { Content, Markup } from '../ui/html.ts'
import { ghost } from '../ui/kit.ts'
import type { EntityForm, FormField } from './entity-forms.ts'

/** The store form: name, charges, and what its tills may do without approval. */

const ROUNDINGS = [0, 100, 500, 1000]

export function createStoreForm(client: Pick<Client, 'state' | 'money'>) {
  const { money } = client
  const percent = { min: 0, max: 100, step: 0.01 }
  const amount = { min: 0, step: 1, money: true }

  /** The texts of label and help follow from the name. */
  const numberField = (
    name: 'maxDiscountPercent' | 'maxCashDifference' | 'cashOutPhotoThreshold',
    options: FieldOptions,
  ) =>
    ({
      name,
      label: t(`store.${name}`),
      type: 'number',
      options: { ...options, help: t(`store.${name}Help`) },
    }) as const
  const checkboxField = (name: 'ticketsVisibleToAll' | 'noSaleReasonRequired'): FormField => ({
    name,
    label: t(`store.${name}`),
    type: 'checkbox',
    start: false,
    options: { help: t(`store.${name}Help`) },
  })

  /** The start of the business day, and the time and recipients of the daily summary. */
  function daySummaryFields(store: Partial<Store>): Markup {
    const { dayStartsAt, digestTime, digestEnabled, digestRecipients = [] } = store
    const time = (name: 'dayStartsAt' | 'digestTime', value: string, help?: string) =>
      field(name, t(`store.${name}`), value, 'time', { required: true, help })
    // With `||` an empty time falls back to its default just like a missing one.
    return fieldGroup(t('store.digestLegend'), [
      time('dayStartsAt', dayStartsAt || DIGEST_DEFAULTS.dayStartsAt, t('store.dayStartsAtHelp')),
      time('digestTime', digestTime || DIGEST_DEFAULTS.time),
      field('digestEnabled', t('store.digestEnabled'), digestEnabled === true, 'checkbox'),
      field('digestRecipients', t('store.digestRecipients'), digestRecipients.join('\n'), 'textarea', {
        full: true,
        inputmode: 'email',
        help: t('store.digestRecipientsHelp'),
      }),
    ])
  }

  // Prefix, from and to are only input for the button: they lie in the same form, but `read`
  // doesn't return them. The action name given to the button must equal the key in `actions`
  // below.
  const ticketNamesTool = (): Markup =>
    fieldGroup(t('store.ticketBulk'), [
      field('ticketPrefix', t('store.ticketPrefix'), t('store.ticketPrefixDefault')),
      field('ticketFrom', t('store.ticketFrom'), 1, 'number', { min: 0, step: 1 }),
      field('ticketTo', t('store.ticketTo'), 12, 'number', { min: 0, step: 1 }),
      ghost(t('store.ticketGenerate'), 'generate-ticket-names'),
    ])

  // Adds a series to the names already in the list, instead of replacing them. Both errors are
  // thrown before the list is written, so a wrong range or too many names leave the text as it
  // was. Nothing is saved until the form is.
  function generateTicketNames(button: HTMLElement): void {
    const form = button.closest('form')
    const list = form?.querySelector<HTMLTextAreaElement>('[name="ticketNames"]')
    if (!form || !list) return
    const { ticketPrefix, ticketFrom, ticketTo } = formValues(form)
    const series = ticketSeries(String(ticketPrefix), Number(ticketFrom), Number(ticketTo))
    if (!series) throw new Error(t('store.ticketRange'))
    // Old and new names are parsed together, so the limit holds for the whole list and not just
    // for the series.
    const names = parseTicketNames([list.value, ...series].join('\n'))
    if (names.length > MAX_TICKET_NAMES) throw new Error(t('store.ticketTooMany'))
    list.value = names.join('\n')
  }

  /** Left out for the only active store, which can't be closed. */
  const activeField = ({ id, active }: Partial<Store>): Content =>
    client.state.stores.some((store) => store.id !== id && store.active !== false) &&
    field('active', t('common.active'), active !== false, 'checkbox', { help: t('store.activeHelp') })

  /** The menu is the same in all stores, so the prices of a new one include tax if those of all others do. */
  function newStorePricing(id: string): Pick<Store, 'pricesInclude'> {
    const { stores } = client.state
    // Closed stores and warehouses don't count. A warehouse without the setting thus can't keep a
    // new store from including tax.
    const sellingStores = stores.filter((store) => isActive(store) && !isWarehouse(store))
    // `every` is true for an empty list, so the length is checked too: without a store that sells,
    // nothing is preset.
    const isIncluded = sellingStores.length > 0 && sellingStores.every(({ pricesInclude }) => pricesInclude === 'all')
    // A store whose id is found already exists and gets an empty object, so editing it doesn't
    // change how its prices work.
    return isIncluded && !findById(stores, id) ? { pricesInclude: 'all' } : {}
  }

  const stores = (): EntityForm => ({
    label: t('common.store'),
    plural: t('schema.stores'),
    fields: [
      { name: 'name', label: t('common.name'), options: { required: true, full: true } },
      { name: 'address', label: t('common.address'), type: 'textarea' },
      { name: 'phone', label: t('common.phone'), type: 'tel' },
      {
        name: 'serviceChargeRate',
        label: t('charges.storeRate'),
        type: 'number',
        options: { ...percent, help: t('charges.storeRateHelp') },
      },
      { name: 'serviceChargeName', label: t('charges.storeName'), options: { placeholder: t('charges.service') } },
      checkboxField('ticketsVisibleToAll'),
      { ...numberField('maxDiscountPercent', percent), start: '' },
      checkboxField('noSaleReasonRequired'),
      {
        name: 'cashRounding',
        label: t('store.cashRounding'),
        type: 'select',
        options: {
          options: ROUNDINGS.map((id) => ({ id, name: id ? money(id) : t('store.roundingNone') })),
          help: t('store.cashRoundingHelp'),
        },
      },
      {
        name: 'cashRoundingMode',
        label: t('store.cashRoundingMode'),
        type: 'select',
        options: {
          options: (['nearest', 'down', 'up'] as const).map((id) => ({ id, name: t(`store.roundingMode.${id}`) })),
        },
      },
      numberField('maxCashDifference', amount),
      numberField('cashOutPhotoThreshold', amount),
    ],
    extraContent: (store: Partial<Store>) => [
      field('ticketNames', t('store.ticketNames'), (store.ticketNames ?? []).join('\n'), 'textarea', {
        full: true,
        help: t('store.ticketNamesHelp'),
      }),
      ticketNamesTool(),
      daySummaryFields(store),
      activeField(store),
    ],
    // Throws a FieldError that names the field at fault, or returns the values to save. `active`
    // has three states here: true, false, and undefined if the switch wasn't shown.
    read(record, form, { id }) {
      const { ticketNames, dayStartsAt, digestTime, digestEnabled, active, ...values } = formValues(form)
      const hasOpenShift = client.state.shifts.some(({ storeId, status }) => storeId === id && status === 'open')
      // Compared with false, as a missing switch must not count as closing the store. Only an open
      // shift of this very store stands in the way.
      if (active === false && hasOpenShift) throw new FieldError('active', t('store.shiftOpen'))
      const digestRecipients = splitMailboxes(String(values.digestRecipients))
      const invalidAddress = digestRecipients.find((address) => !isMailbox(address))
      if (invalidAddress) throw new FieldError('digestRecipients', t('error.INVALID_EMAIL', { detail: invalidAddress }))
      // The order matters: the preset pricing comes first, so that a `pricesInclude` in the record
      // wins, and the values below override those of the record. The chosen rounding becomes a
      // number, as in '500' to 500. An undefined `active` adds no key at all.
      return {
        ...newStorePricing(id),
        ...record,
        cashRounding: Number(record.cashRounding),
        ticketNames: parseTicketNames(String(ticketNames)),
        dayStartsAt,
        digestTime,
        digestEnabled,
        digestRecipients,
        ...(active !== undefined && { active }),
      }
    },
  })

  return { stores, actions: { 'generate-ticket-names': generateTicketNames } } satisfies Screen &
    Record<string, unknown>
}
