/*
 * Shows which other stores hold an item and lets a member ask one of them for goods.
 * renderElsewhere returns a section with a loading text and starts the lookup, whose result is
 * turned into sorted rows and written into the container that carries the item's id. Each row's
 * button holds the store, variant and quantity as data attributes, from which openTransferSheet
 * builds its sheet. Nothing is cached here, so drawing the section again looks the stock up again.
 */
import { nameOfStore } from '../../shared/state/store-name.ts'
import '../ui/styles/restock.css'
import { findById, isPlainObject } from '../../shared/core/validate.ts'
import { type ElsewhereStores, POOLED_SLOT, stockElsewhereOf } from '../../shared/stock/stock-elsewhere.ts'
import type { Client } from '../client/client.ts'
import { withParams } from '../device/transport.ts'
import { formatNumber, t } from '../i18n.ts'
import { FieldError } from '../shell/form-check.ts'
import { field } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { attributes, fill, html, type Markup } from '../ui/html.ts'
import { listGroup, listRow, textButton } from '../ui/kit.ts'
import { quantityStep } from '../ui/number-field.ts'

/** Stock of an item in other stores, and a sheet to request a transfer. */

const TOLERANCE = 1e-9

type ElsewhereClient = Pick<
  Client,
  | 'state'
  | 'page'
  | 'envelope'
  | 'can'
  | 'networkDown'
  | 'request'
  | 'command'
  | 'uid'
  | 'toast'
  | 'showModal'
  | 'closeModal'
>

export function createStockElsewhere(client: ElsewhereClient, page: Document) {
  const storeName = (id: string) => nameOfStore(client.state, id)

  /** Null if it can't be found out, such as without a network. */
  async function fetchStores(itemId: string): Promise<ElsewhereStores | null> {
    const { state } = client
    const receivedMap: unknown = Reflect.get(state, 'stockElsewhere')
    // A map in the state takes precedence over the calculation and the request below. An item
    // without an entry in it gets {}, which reads as "no other store has any", not as "unknown".
    if (isPlainObject(receivedMap)) return (receivedMap[itemId] as ElsewhereStores | undefined) ?? {}
    if (client.can('reports.view')) {
      return stockElsewhereOf(state, itemId, { exceptStoreId: client.page.activeStore }).stores
    }
    // Null leads to the offline text and {} to the text that there is none, so the two mustn't be
    // swapped. An answer without a usable stores object counts as {}.
    if (client.envelope?.demo || client.networkDown()) return null
    const answer = await client.request('GET', withParams('/api/stock/elsewhere', { itemId }))
    return isPlainObject(answer) && isPlainObject(answer.stores) ? (answer.stores as ElsewhereStores) : {}
  }

  function slotRows(itemId: string, slots: ElsewhereStores) {
    const item = findById(client.state.items, itemId)
    // The outer keys are slots and the inner ones stores: { v1: { ubud: 3 } } gives one row with
    // variantId 'v1', storeId 'ubud' and quantity 3. Pooled stock gets an empty variantId, which
    // later keeps the variant out of both the row's name and the request.
    const rows = Object.entries(slots).flatMap(([slot, stores]) =>
      Object.entries(stores).map(([storeId, quantity]) => {
        const label = slot === POOLED_SLOT ? item?.name : findById(item?.variants, slot)?.name
        return { storeId, variantId: slot === POOLED_SLOT ? '' : slot, label: label ?? slot, quantity }
      }),
    )
    // Applied whatever the source was, as a map from the state or the server may name the active
    // store too. Rows are ordered by the store's id, not by its displayed name, and then by label.
    return rows
      .filter(({ storeId, quantity }) => quantity > 0 && storeId !== client.page.activeStore)
      .sort((a, b) => a.storeId.localeCompare(b.storeId) || a.label.localeCompare(b.label))
  }

  const quantityInStock = (quantity: number) => t('rp.elsewhere.qty', { qty: formatNumber(quantity) })

  function renderList(itemId: string, slots: ElsewhereStores | null): Markup {
    if (!slots) return html`<p class="muted">${t('rp.elsewhere.offline')}</p>`
    const rows = slotRows(itemId, slots)
    if (!rows.length) return html`<p class="muted">${t('rp.elsewhere.none')}</p>`
    const canAsk = client.can('stock.submit')
    return html`<div class="slots">${rows.map(({ storeId, variantId, label, quantity }) => {
      const attrs = { 'data-store': storeId, 'data-variant': variantId, 'data-quantity': quantity }
      const name = variantId ? `${storeName(storeId)} · ${label}` : storeName(storeId)
      const ask = canAsk && textButton(t('rp.ask'), 'rp-ask-transfer', { id: itemId, small: true, attrs })
      return html`<div class="slot"><span class="slot-name">${name}</span>${ask}<span class="muted">${quantityInStock(quantity)}</span></div>`
    })}</div>`
  }

  /** When the answer arrives, the panel may be closed or show another item. */
  async function loadStores(itemId: string): Promise<void> {
    // A failed request becomes null and so shows the offline text. Since renderElsewhere doesn't
    // wait for this promise, the error would otherwise go unhandled.
    const slots = await fetchStores(itemId).catch(() => null)
    const containers = [...page.querySelectorAll<HTMLElement>('[data-elsewhere]')]
    // Ids are compared in code, so they need no escaping as they would inside a selector.
    const container = containers.find(({ dataset }) => dataset.elsewhere === itemId)
    if (container) fill(container, renderList(itemId, slots))
  }

  /** Renders a placeholder, which the stock of the other stores replaces once it is known. */
  function renderElsewhere(itemId: string): Markup {
    // Even if the state already has the answer, the container is only looked up in a later
    // microtask. The caller therefore has to put the returned markup into the page without
    // waiting, or the loading text stays.
    void loadStores(itemId)
    return html`<section class="stock-elsewhere stack tight"><p class="slots-title">${t('rp.elsewhere.title')}</p><div ${attributes({ 'data-elsewhere': itemId })}><p class="muted">${t('rp.loading')}</p></div></section>`
  }

  function openTransferSheet({ dataset }: HTMLElement): void {
    const { id: itemId = '', store = '', variant = '', quantity = '' } = dataset
    const item = findById(client.state.items, itemId)
    if (!item) return
    // This is the quantity from when the row was drawn. It isn't looked up again, so the limit in
    // submit is as old as the list.
    const available = Number(quantity)
    const attrs = { 'data-goods': !item.soldByWeight }
    const options = { min: 0, max: available, step: quantityStep(item.soldByWeight), required: true, attrs }
    const from = `${storeName(store)} · ${quantityInStock(available)}`
    const body = html`${listGroup(listRow({ title: item.name, subtitle: from }))}${field('quantity', t('common.quantity'), 1, 'number', options)}`

    // Runs when the sheet is submitted. A FieldError names the field it belongs to, and either
    // check stops the request before a command is sent.
    async function submit(form: HTMLFormElement): Promise<void> {
      const requested = Number(formText(form, 'quantity'))
      if (requested <= 0) throw new FieldError('quantity', t('rp.err.nothingToSend'))
      // The tolerance absorbs floating-point remainders. If 0.3 - 0.1 left 0.19999999999999998 in
      // stock, a request for 0.2 would otherwise be refused.
      if (requested > available + TOLERANCE) {
        throw new FieldError('quantity', t('rp.err.aboveSource', { name: item?.name, max: formatNumber(available) }))
      }
      // The active store receives and the store of the row gives. The sheet closes only after the
      // command has succeeded, so a rejected one leaves the entered quantity in place.
      await client.command('staff.transfer.request', {
        id: client.uid(),
        storeId: client.page.activeStore,
        sourceStoreId: store,
        lines: [{ itemId, ...(variant && { variantId: variant }), quantity: requested }],
      })
      client.closeModal()
      client.toast(t('rp.asked'))
    }
    client.showModal(t('rp.ask'), body, submit, { kind: 'dialog', name: 'replenish-ask', submit: t('rp.ask') })
  }

  return { renderElsewhere, actions: { 'rp-ask-transfer': openTransferSheet } }
}
