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
import { type Content, fill, html, type Markup } from '../ui/html.ts'
import { textButton } from '../ui/kit.ts'
import { tickRows } from '../ui/tick-rows.ts'
import { draftRecord, PREVIEW_BASE, previewTotal } from './order-type-draft.ts'

/** The form of an order type, which shows all the while what an item costs with it. */

export type OrderTypeClient = Pick<
  Client,
  'state' | 'page' | 'command' | 'roleId' | 'errorText' | 'money' | 'uid' | OpensSheets
>

export interface OrderTypeDeps {
  /** Opens the form of a new customer, and tells who was saved. */
  newCustomer(prefill: object, saved: (id: string) => unknown): unknown
}

export function createOrderTypeForm(client: OrderTypeClient, deps: OrderTypeDeps) {
  /** What the open form is about: a stored type, or a new one. */
  let opened: OrderType | null = null
  const isNew = (type: OrderType) => !findById(orderTypeList(client.state), type.id)
  const methods = () => client.state.paymentMethods.filter(isActive)

  function readForm(form: HTMLFormElement, base: OrderType): OrderType {
    const paid = checkedValues(form, 'paymentMethodIds')
    return draftRecord(
      {
        ...formValues(form),
        requires: checkedValues(form, 'requires'),
        // All of them means those to come as well.
        paymentMethodIds: paid.length < methods().length ? paid : [],
      },
      base,
    )
  }

  function preview(type: OrderType): Content {
    try {
      const { total, commission } = previewTotal(client.state, type, client.page.activeStore)
      return html`${client.money(PREVIEW_BASE)} → <b class="amount">${client.money(total)}</b>${
        commission > 0 && html`<br>${t('orderTypes.previewCommission', { amount: client.money(commission) })}`
      }`
    } catch (error) {
      const unsettled = (error as { code?: string }).code === 'ORDER_TYPE_FIELD_REQUIRED'
      return unsettled || (type.kind === 'platform' && !type.settlementCustomerId)
        ? t('orderTypes.previewNeedsCustomer')
        : client.errorText(error)
    }
  }

  function priceGroup(type: OrderType): Markup {
    const { fee } = type
    const lists = (client.state.priceLists ?? []).filter(isActive)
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
      const always = kind === 'platform' && key === 'externalRef'
      return switchRow({
        name: 'requires',
        id: `field-requires-${key}`,
        label: t(`orderTypes.requires.${key}`),
        checked: always || requires.includes(key),
        disabled: always,
        attrs: { value: key },
      })
    })
    return fieldGroup(t('orderTypes.group.requires'), rows)
  }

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

  function methodsGroup({ paymentMethodIds = [] }: OrderType): Markup {
    const all = methods()
    const taken = paymentMethodIds.length ? paymentMethodIds : all.map(({ id }) => id)
    const rows = tickRows('paymentMethodIds', all, taken)
    return fieldGroup(t('orderTypes.group.methods'), rows, { help: t('orderTypes.methodsHelp') })
  }

  function body(type: OrderType, fresh: boolean): Content {
    const kinds = ORDER_TYPE_KINDS.map((id) => ({ id, name: t(`orderTypes.kind.${id}`) }))
    return [
      field('name', t('orderTypes.f.name'), type.name || (type.key ? orderTypeLabel(type, t) : ''), 'text', {
        required: !type.key,
        attrs: { maxlength: 80 },
      }),
      field('kind', t('orderTypes.f.kind'), type.kind, 'select', { options: kinds, attrs: { disabled: !fresh } }),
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
      !fresh && textButton(t('orderTypes.delete'), 'order-type-delete', { id: type.id, danger: true, icon: 'trash' }),
    ]
  }

  /** A seeded type keeps showing in each device's own language, unless the shop gave it words of its own. */
  const ownName = ({ id, key, name = '' }: OrderType) =>
    key && isSeededOrderType(id) && name === orderTypeLabel({ id, key }, t) ? '' : name

  /** With `shown` in its fields, where somebody goes on with what they had typed. */
  function openForm(type: OrderType, shown = type): void {
    opened = type
    const fresh = isNew(type)
    const save = async (form: HTMLFormElement) => {
      const draft = readForm(form, type)
      if (!draft.name && !draft.key) throw new FieldError('name', t('orderTypes.nameRequired'))
      const { storeIds: _stores, color: _color, key, ...said } = draft
      const row = { ...said, name: ownName(draft), ...(key && { key }) }
      // A shop stores none of the types that it begins with until it saves one of them, changed or not.
      const stored = findById(client.state.orderTypes, type.id) && type
      await saveEntity(client, 'orderTypes', stored, row)
      finishSheet(client, t('settings.applied'))
    }
    const title = fresh ? t('orderTypes.new') : orderTypeLabel(type, t, t('orderTypes.unnamed'))
    client.showModal(title, body(shown, fresh), save, {
      name: 'order-type',
      input: [{ on: 'input[name]', run: follow }],
      change: [{ on: 'select[name]', run: follow }],
    })
  }

  function openNew(): void {
    const places = orderTypeList(client.state).map(({ sortOrder }) => sortOrder ?? 0)
    const sortOrder = Math.max(-10, ...places) + 10
    openForm({ id: `ot-${client.uid().slice(-8)}`, name: '', key: '', kind: 'dine_in', active: true, sortOrder })
  }

  /** Another kind has other groups: the form opens anew with what was typed. */
  function follow(control: HTMLInputElement): void {
    const { form } = control
    if (!form || !opened) return
    const draft = readForm(form, opened)
    if (control.name === 'kind') {
      openForm({ ...draft, active: true })
      return
    }
    const place = form.querySelector('[data-order-type-preview]')
    if (place) fill(place, html`${preview(draft)}`)
  }

  /** A new shop has no reason to know a platform as its customer yet. */
  function addCustomer(button: HTMLElement): void {
    const form = button.closest('form')
    if (!form || !opened) return
    const type = opened
    const draft = readForm(form, type)
    const goOn = (settlementCustomerId: string) => openForm(type, { ...draft, settlementCustomerId })
    void deps.newCustomer({ name: draft.name }, goOn)
  }

  return { openForm, openNew, addCustomer }
}
