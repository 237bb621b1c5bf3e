/*
 * Builds the sheet that edits an order type, reads it back into a record and saves that through
 * saveEntity. openForm remembers the edited type in `editedType`, which the field listeners and
 * the customer button use as the base when they read the form. A draft therefore goes in a circle:
 * fields to readForm, then to the preview, to a reopened form or to the save. The listeners do
 * nothing until openForm has run once.
 */
import { orderTypeLabel } from '../../shared/catalogue/order-type-label.ts'
import { isSeededOrderType } from '../../shared/catalogue/order-types.ts'
import { findById, isActive } from '../../shared/core/validate.ts'
import {
  ORDER_TYPE_KINDS,
  ORDER_TYPE_REQUIRES,
  type OrderType,
  orderTypeList,
} from '../../shared/schemas/order-types.ts'
import type { Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { t } from '../i18n.ts'
import { saveEntity } from '../shell/entities.ts'
import { FieldError } from '../shell/form-check.ts'
import { field, fieldGroup, switchRow } from '../ui/fields.ts'
import { checkedValues, formValues } from '../ui/forms.ts'
import { type Content, fill, html, joinFacts, type Markup } from '../ui/html.ts'
import { textButton } from '../ui/kit.ts'
import { tickRows } from '../ui/tick-rows.ts'
import { draftRecord, PREVIEW_BASE, previewTotal } from './order-type-draft.ts'

/** The form of an order type, with a live preview of what an item costs. */

export type OrderTypeClient = Pick<
  Client,
  'state' | 'page' | 'command' | 'roleId' | 'errorText' | 'money' | 'uid' | OpensSheets
>

export interface OrderTypeDeps {
  /** Opens the form of a new customer. `onSaved` receives the id. */
  newCustomer(prefill: object, onSaved: (id: string) => unknown): unknown
}

export function createOrderTypeForm(client: OrderTypeClient, deps: OrderTypeDeps) {
  /** The type that the open form edits: a stored, a default or a new one. */
  let editedType: OrderType | null = null
  // Asks orderTypeList, whereas openForm looks for `stored` in client.state.orderTypes. The two
  // differ for a default type that isn't stored yet: it isn't new, but it has no stored row
  // either.
  const isNew = (type: OrderType) => !findById(orderTypeList(client.state), type.id)
  /** A type that accepts some methods only also decides about those that are switched off for now. */
  const offeredMethods = ({ paymentMethodIds = [] }: OrderType) =>
    client.state.paymentMethods.filter((method) => isActive(method) || paymentMethodIds.length > 0)

  // Lays the fields over `base`, which also decides how many methods were on offer. With six
  // offered, six ticks give an empty list and five ticks give those five ids. The form of a
  // platform has no method rows, so its list comes out empty.
  function readForm(form: HTMLFormElement, base: OrderType): OrderType {
    const chosenIds = checkedValues(form, 'paymentMethodIds')
    return draftRecord(
      {
        ...formValues(form),
        requires: checkedValues(form, 'requires'),
        // An empty list stands for all methods, including future ones.
        paymentMethodIds: chosenIds.length < offeredMethods(base).length ? chosenIds : [],
      },
      base,
    )
  }

  // Runs the real calculation on the unsaved draft. Half-filled input can make it throw, so an
  // error becomes text in the preview instead of breaking the form.
  function preview(type: OrderType): Content {
    try {
      const { total, commission } = previewTotal(client.state, type, client.page.activeStore)
      return html`${client.money(PREVIEW_BASE)} → <b class="amount">${client.money(total)}</b>${
        commission > 0 && html`<br>${t('orderTypes.previewCommission', { amount: client.money(commission) })}`
      }`
    } catch (error) {
      // A platform without a settlement customer gets the hint about the customer whatever the
      // error was, because that field is the first thing to fill in.
      const lacksCustomer = (error as { code?: string }).code === 'ORDER_TYPE_FIELD_REQUIRED'
      return lacksCustomer || (type.kind === 'platform' && !type.settlementCustomerId)
        ? t('orderTypes.previewNeedsCustomer')
        : client.errorText(error)
    }
  }

  function priceGroup(type: OrderType): Markup {
    const { fee } = type
    // A switched-off price list stays on offer if this type uses it. Otherwise the select would
    // have no option for the current value, and saving could silently drop the list.
    const lists = (client.state.priceLists ?? []).filter((list) => isActive(list) || list.id === type.priceListId)
    return fieldGroup(t('orderTypes.group.price'), [
      field('serviceCharge', t('orderTypes.f.serviceCharge'), type.serviceCharge !== false, 'checkbox'),
      field('serviceChargeRate', t('orderTypes.f.serviceRate'), type.serviceChargeRate, 'number', {
        min: 0,
        max: 100,
        step: 0.01,
        full: true,
        help: t('orderTypes.f.serviceRateHelp'),
      }),
      field('feeName', t('orderTypes.f.feeName'), fee?.name, 'text', { attrs: { maxlength: 60 } }),
      field('feeAmount', t('orderTypes.f.feeAmount'), fee?.amount, 'number', { min: 0, step: 1, money: true }),
      field('feePb1', t('orderTypes.f.feePb1'), fee?.pb1 !== false, 'checkbox'),
      field('priceListId', t('orderTypes.f.priceList'), type.priceListId, 'select', {
        options: [{ id: '', name: t('orderTypes.priceListNone') }, ...lists],
        full: true,
      }),
    ])
  }

  function requiresGroup({ kind, requires = [] }: OrderType): Markup {
    const rows = ORDER_TYPE_REQUIRES.map((key) => {
      // A platform order needs its external reference, so this switch is shown as on and can't be
      // turned off.
      const isAlwaysRequired = kind === 'platform' && key === 'externalRef'
      return switchRow({
        name: 'requires',
        id: `field-requires-${key}`,
        label: t(`orderTypes.requires.${key}`),
        checked: isAlwaysRequired || requires.includes(key),
        disabled: isAlwaysRequired,
        attrs: { value: key },
      })
    })
    return fieldGroup(t('orderTypes.group.requires'), rows)
  }

  // Takes the place of the payment methods for a platform. The button that creates a customer
  // shows while no settlement customer is chosen, and it must stay inside the form, since
  // addCustomer finds the draft through the enclosing form.
  function platformGroup({ settlementCustomerId, commission }: OrderType): Markup {
    const { customers } = client.state
    return fieldGroup(
      t('orderTypes.group.platform'),
      [
        field('settlementCustomerId', t('orderTypes.f.settlement'), settlementCustomerId, 'select', {
          options: [{ id: '', name: t('orderTypes.settlementNone') }, ...customers],
          full: true,
          help: t('orderTypes.f.settlementHelp'),
        }),
        !settlementCustomerId && textButton(t('customer.create'), 'order-type-customer', { icon: 'plus' }),
        field('commissionPercent', t('orderTypes.f.commissionPercent'), commission?.percent, 'number', {
          min: 0,
          max: 100,
          step: 0.01,
        }),
        field('commissionFixed', t('orderTypes.f.commissionFixed'), commission?.fixed, 'number', {
          min: 0,
          step: 1,
          money: true,
          help: t('orderTypes.f.commissionHelp'),
        }),
      ],
      { help: t('orderTypes.platformMethods') },
    )
  }

  function methodsGroup(type: OrderType): Markup {
    const { paymentMethodIds = [] } = type
    const methods = offeredMethods(type).map((method) => ({
      id: method.id,
      name: joinFacts([method.name, !isActive(method) && t('roles.inactive')]),
    }))
    // The reverse of readForm: an empty list ticks all rows. With two methods on offer both are
    // ticked, and reading them back gives an empty list again, so an untouched form changes
    // nothing.
    const acceptedIds = paymentMethodIds.length ? paymentMethodIds : methods.map(({ id }) => id)
    const rows = tickRows('paymentMethodIds', methods, acceptedIds)
    return fieldGroup(t('orderTypes.group.methods'), rows, { help: t('orderTypes.methodsHelp') })
  }

  // A type with a key may leave its name blank, since its label comes from the key. That label is
  // filled in here, and customName removes it again on saving if it is unchanged. The kind can be
  // chosen for a new type only, and it decides whether the platform fields or the payment methods
  // appear.
  function body(type: OrderType, isNewType: boolean): Content {
    const kinds = ORDER_TYPE_KINDS.map((id) => ({ id, name: t(`orderTypes.kind.${id}`) }))
    return [
      field('name', t('orderTypes.f.name'), type.name || (type.key ? orderTypeLabel(type, t) : ''), 'text', {
        required: !type.key,
        attrs: { maxlength: 80 },
      }),
      field('kind', t('orderTypes.f.kind'), type.kind, 'select', { options: kinds, attrs: { disabled: !isNewType } }),
      field('active', t('orderTypes.f.active'), isActive(type), 'checkbox'),
      priceGroup(type),
      requiresGroup(type),
      type.kind === 'platform' ? platformGroup(type) : methodsGroup(type),
      fieldGroup(
        t('orderTypes.group.slip'),
        field('slipBanner', t('orderTypes.f.slipBanner'), type.slipBanner, 'text', {
          full: true,
          help: t('orderTypes.f.slipBannerHelp'),
          attrs: { maxlength: 12 },
        }),
      ),
      fieldGroup(
        t('orderTypes.group.preview'),
        html`<p class="order-type-preview" data-order-type-preview role="status">${preview(type)}</p>`,
        { help: t('orderTypes.previewOn', { amount: client.money(PREVIEW_BASE) }) },
      ),
      !isNewType &&
        textButton(t('orderTypes.delete'), 'order-type-delete', { id: type.id, danger: true, icon: 'trash' }),
    ]
  }

  /** Empty if a default type still has its default name: each device then shows it in its own language. */
  const customName = ({ id, key, name = '' }: OrderType) =>
    key && isSeededOrderType(id) && name === orderTypeLabel({ id, key }, t) ? '' : name

  /** `initialValues` fills the fields, if somebody continues with earlier input. */
  function openForm(type: OrderType, initialValues = type): void {
    // Set before the sheet opens, so that the listeners read the form against this type and not
    // against the one edited before.
    editedType = type
    const isNewType = isNew(type)
    // A default type may not be stored yet: then all its fields are saved, even if none has changed.
    const stored = findById(client.state.orderTypes, type.id) && type
    // Compares with `stored` as it was when the sheet opened. If the row is deleted meanwhile, the
    // save still sends just the changes and doesn't turn into a new, complete row.
    const save = async (form: HTMLFormElement) => {
      const draft = readForm(form, type)
      if (!draft.name && !draft.key) throw new FieldError('name', t('orderTypes.nameRequired'))
      // The stores and the colour are left out of the saved row, and an empty key is dropped
      // instead of being stored as an empty string.
      const { storeIds: _stores, color: _color, key, ...fields } = draft
      const row = { ...fields, name: customName(draft), ...(key && { key }) }
      // Must succeed before the sheet is finished: if it throws, finishSheet isn't reached.
      await saveEntity(client, 'orderTypes', stored, row)
      finishSheet(client, t('settings.applied'))
    }
    const title = isNewType ? t('orderTypes.new') : orderTypeLabel(type, t, t('orderTypes.unnamed'))
    client.showModal(title, body(initialValues, isNewType), save, {
      name: 'order-type',
      input: [{ on: 'input[name]', run: updatePreview }],
      change: [{ on: 'select[name]', run: updatePreview }],
    })
  }

  function openNew(): void {
    const sortOrders = orderTypeList(client.state).map(({ sortOrder }) => sortOrder ?? 0)
    // Puts the new type last. Orders 0, 10 and 20 give 30, and an empty list gives -10 + 10 = 0.
    const sortOrder = Math.max(-10, ...sortOrders) + 10
    openForm({ id: `ot-${client.uid().slice(-8)}`, name: '', key: '', kind: 'dine_in', active: true, sortOrder })
  }

  /** Reopens the form if the kind has changed, since each kind has other fields. */
  function updatePreview(control: HTMLInputElement): void {
    const { form } = control
    if (!form || !editedType) return
    const draft = readForm(form, editedType)
    if (control.name === 'kind') {
      // The draft becomes both the base and the initial values, so input in the fields that both
      // kinds share carries over. It keeps its id, which isn't in the list, so the form still
      // counts as new.
      openForm({ ...draft, active: true })
      return
    }
    // Replaces the preview alone. Rendering the whole form on each keystroke would disturb the
    // field that is being typed in.
    const previewElement = form.querySelector('[data-order-type-preview]')
    if (previewElement) fill(previewElement, html`${preview(draft)}`)
  }

  /** Creates the customer account that a delivery platform settles, and returns to the form. */
  function addCustomer(button: HTMLElement): void {
    const form = button.closest('form')
    if (!form || !editedType) return
    // Kept in a constant, because `editedType` can change before the customer is saved.
    const type = editedType
    const draft = readForm(form, type)
    // The draft goes in as initial values and `type` stays the base. With the draft as the base,
    // the save would compare the input with itself and miss what was typed before the customer was
    // added.
    const reopenForm = (settlementCustomerId: string) => openForm(type, { ...draft, settlementCustomerId })
    void deps.newCustomer({ name: draft.name }, reopenForm)
  }

  return { openForm, openNew, addCustomer }
}
