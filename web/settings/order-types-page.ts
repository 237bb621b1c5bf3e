/*
 * Shows the order types in their sort order and handles the buttons and switches of that list.
 * Rows carry the id of their type in data attributes, and the handlers look the type up again in
 * the current state, so a row that is out of date does nothing or acts on fresh data. Moves,
 * switches and presets are saved at once as upserts, while editing and adding go through the form
 * of createOrderTypeForm. Its delete and customer buttons are also handled here.
 */
import { orderTypeLabel } from '../../shared/catalogue/order-type-label.ts'
import { PLATFORM_PRESETS } from '../../shared/catalogue/order-types.ts'
import { findById, isActive, type PlainObject } from '../../shared/core/validate.ts'
import { type OrderType, orderTypeList } from '../../shared/schemas/order-types.ts'
import type { ActionTable } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import type { FieldListener, Screen } from '../client/screen.ts'
import { formatNumber, t } from '../i18n.ts'
import { deleteRow, type RemovingClient } from '../shell/entities.ts'
import { fieldGroup } from '../ui/fields.ts'
import { attributes, type Content, html, joinFacts, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { dataAttr, iconButton, listGroup, listRow, primary } from '../ui/kit.ts'
import { notice } from '../ui/states.ts'
import { applyAtOnce, inTurn } from './apply-at-once.ts'
import { createOrderTypeForm, type OrderTypeClient, type OrderTypeDeps } from './order-type-form.ts'
import type { SettingsPage } from './settings-page.ts'

/** The page of order types, listed as the till offers them. */

const SORT_STEP = 10

/**
 * The inherited newCustomer is passed on to the form.
 */
interface PageDeps extends OrderTypeDeps {
  /** Shown if the till can't charge accounts yet, as the orders of a platform need. */
  chargingNotice(): Markup | false
}

export function createOrderTypeSettings(client: OrderTypeClient & RemovingClient, deps: PageDeps) {
  const form = createOrderTypeForm(client, deps)
  const nameOf = (type: OrderType) => orderTypeLabel(type, t, t('orderTypes.unnamed'))
  // Breaks ties by the stored text, not by the translated label that the row shows.
  const sortText = ({ name, key, id }: OrderType) => name || key || id

  // Sorts a copy, since sort works in place and would reorder the list it was given. The page and
  // swapWithNeighbour both use this order, so that a move swaps the rows which the user sees next
  // to each other.
  const sortedTypes = () =>
    [...orderTypeList(client.state)].sort(
      (a, b) => (a.sortOrder ?? 0) - (b.sortOrder ?? 0) || sortText(a).localeCompare(sortText(b)),
    )

  function summaryText(type: OrderType): string {
    const { kind, serviceCharge, serviceChargeRate, fee, priceListId, active } = type
    // Null and undefined both mean the rate of the store. A rate of 0 is a rate of its own and is
    // shown as such.
    const rate = serviceChargeRate ?? null
    const service =
      rate === null ? t('orderTypes.service.store') : t('orderTypes.service.rate', { rate: formatNumber(rate) })
    return joinFacts([
      t(`orderTypes.kind.${kind}`),
      serviceCharge === false ? t('orderTypes.service.none') : service,
      fee && t('orderTypes.feeBrief', { amount: client.money(fee.amount) }),
      findById(client.state.priceLists, priceListId)?.name,
      active === false && t('orderTypes.inactive'),
    ])
  }

  function typeRow(type: OrderType, index: number, types: readonly OrderType[]): Markup {
    const { id, active } = type
    const name = nameOf(type)
    // Both buttons use the same icon, turned by a class for up. The direction travels as text in
    // `data-direction`, and swapWithNeighbour adds it to the position.
    const moveButton = (icon: 'up' | 'down', direction: 1 | -1, disabled: boolean) =>
      iconButton('expand', `${t(`orderTypes.${icon}`)} · ${name}`, 'order-type-move', {
        id,
        disabled,
        className: icon === 'up' ? 'turned' : '',
        attrs: { 'data-direction': direction },
      })
    // The listener in `change` finds the switch by `data-order-type` and reads the id from it. A
    // type without an `active` value counts as switched on.
    const switchAttrs = {
      'data-order-type': id,
      'aria-label': `${t('common.active')} ${name}`,
      checked: active !== false,
    }
    return listRow({
      className: 'order-type-row',
      title: html`<button type="button" class="row-open" ${dataAttr('order-type-edit', id)}>${name}</button>`,
      subtitle: summaryText(type),
      trailing: html`${moveButton('up', -1, index === 0)}${moveButton('down', 1, index === types.length - 1)}<input type="checkbox" role="switch" ${attributes(switchAttrs)}>`,
    })
  }

  function body(): Content {
    const types = sortedTypes()
    // A preset counts as added while its id is in the list, even if the type is switched off or
    // renamed.
    const missing = PLATFORM_PRESETS.filter(({ id }) => !findById(types, id))
    const addRow = (title: string, action: string, id = '', subtitle = '') =>
      listRow({ leading: uiIcon('plus'), title, subtitle, action, id, chevron: false })
    return [
      notice(t(client.state.orderTypes?.length ? 'orderTypes.help' : 'orderTypes.helpSeed')),
      types.some((type) => type.kind === 'platform' && isActive(type)) && deps.chargingNotice(),
      fieldGroup(
        t('orderTypes.group.types'),
        listGroup([types.map(typeRow), addRow(t('orderTypes.add'), 'order-type-new')]),
      ),
      missing.length > 0 &&
        fieldGroup(
          t('orderTypes.group.platforms'),
          listGroup(
            missing.map(({ id, name }) =>
              addRow(t('orderTypes.presetAdd', { name }), 'order-type-preset', id, t('orderTypes.presetOff')),
            ),
          ),
          { help: t('orderTypes.platformsHelp') },
        ),
    ]
  }

  function subtitle(): string {
    const active = orderTypeList(client.state).filter(isActive)
    return t('orderTypes.sub', { count: formatNumber(active.length) })
  }

  const page: SettingsPage = {
    icon: 'orderTypes',
    title: () => t('orderTypes.title'),
    summary: subtitle,
    action: () => primary(t('common.add'), 'order-type-new', '', { icon: 'plus' }),
    body,
  }

  // Takes partial rows: a move sends the id and the sort order, a switch the id and `active`.
  const saveType = (row: PlainObject & { id: string }) => client.command('entity.upsert', row, { entity: 'orderTypes' })

  // The swap is passed as a function, so it reads the order when its turn comes and not when the
  // button is tapped. Two quick taps then build on each other.
  const moveType = (button: HTMLElement): Promise<void> => inTurn(() => swapWithNeighbour(button))

  // Swaps two rows and renumbers the list in steps of 10, saving just the rows whose number
  // changes. With A 0, B 10 and C 20, moving C up gives A, C, B: C is saved with 10 and B with 20,
  // while A is skipped.
  async function swapWithNeighbour({ dataset }: HTMLElement): Promise<void> {
    const types = sortedTypes()
    const from = types.findIndex(({ id }) => id === dataset.id)
    const to = from + Number(dataset.direction)
    const [type, neighbour] = [types[from], types[to]]
    // Covers both ends of the list and an unknown id, for which `from` is -1.
    if (!type || !neighbour) return
    types[from] = neighbour
    types[to] = type
    try {
      for (const [index, { id, sortOrder = 0 }] of types.entries()) {
        if (sortOrder !== index * SORT_STEP) await saveType({ id, sortOrder: index * SORT_STEP })
      }
    } finally {
      // Runs after a failure too. Rows saved before the error keep their new number, so the page
      // has to show the order as it now is.
      client.render()
    }
  }

  async function addPreset({ dataset }: HTMLElement): Promise<void> {
    const preset = findById(PLATFORM_PRESETS, dataset.id)
    if (!preset) return
    // Copies `requires`, so that the row doesn't share its array with the preset constant.
    await saveType({ ...preset, requires: [...preset.requires] })
    client.render()
    client.toast(t('settings.applied'))
  }

  // Opens a confirmation and deletes nothing by itself. The button sits in the form of the type,
  // and the deletion runs when the dialog is submitted.
  function askDeleteType({ dataset }: HTMLElement): void {
    const type = findById(orderTypeList(client.state), dataset.id)
    if (!type) return
    const deleteConfirmed = async () => {
      await deleteRow(client, 'orderTypes', type.id)
      finishSheet(client, t('settings.applied'))
    }
    const text = html`<p>${t('orderTypes.deleteBody', { name: nameOf(type) })}</p>`
    const options = { kind: 'dialog', danger: true, submit: t('orderTypes.delete') } as const
    client.showModal(t('orderTypes.deleteTitle'), text, deleteConfirmed, options)
  }

  function editType({ dataset }: HTMLElement): void {
    const type = findById(orderTypeList(client.state), dataset.id)
    if (type) form.openForm(type)
  }

  const toggleTypeActive = (control: HTMLInputElement) =>
    applyAtOnce(client, control, ({ checked }) => saveType({ id: control.dataset.orderType ?? '', active: checked }))

  // The keys must match the action names on the buttons, including the two that the form renders:
  // `order-type-delete` and `order-type-customer`.
  const actions: ActionTable = {
    'order-type-edit': editType,
    'order-type-new': form.openNew,
    'order-type-preset': addPreset,
    'order-type-move': moveType,
    'order-type-delete': askDeleteType,
    'order-type-customer': form.addCustomer,
  }
  const change: readonly FieldListener[] = [{ in: 'page:settings', on: '[data-order-type]', run: toggleTypeActive }]
  return { page, subtitle, actions, change } satisfies Screen & Record<string, unknown>
}
