import { nameOfStore } from '../../shared/state/store-name.ts'
import '../ui/styles/restock.css'
import { findById, isPlainObject } from '../../shared/core/validate.ts'
import { type ElsewhereStores, POOLED, stockElsewhereOf } from '../../shared/stock/elsewhere.ts'
import type { Client } from '../client/client.ts'
import { withParams } from '../device/transport.ts'
import { formatNumber, t } from '../i18n.ts'
import { FieldError } from '../shell/form-check.ts'
import { field } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { attributes, fill, html, type Markup } from '../ui/html.ts'
import { listGroup, listRow, textButton } from '../ui/kit.ts'
import { quantityStep } from '../ui/number-field.ts'

/** Which other store has what a customer asks for, and a way to have it brought over. */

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

  /** Null where nobody can tell. */
  async function storesOf(itemId: string): Promise<ElsewhereStores | null> {
    const { state } = client
    const sent: unknown = Reflect.get(state, 'stockElsewhere')
    if (isPlainObject(sent)) return (sent[itemId] as ElsewhereStores | undefined) ?? {}
    if (client.can('reports.view')) {
      return stockElsewhereOf(state, itemId, { exceptStoreId: client.page.activeStore }).stores
    }
    if (client.envelope?.demo || client.networkDown()) return null
    const answer = await client.request('GET', withParams('/api/stock/elsewhere', { itemId }))
    return isPlainObject(answer) && isPlainObject(answer.stores) ? (answer.stores as ElsewhereStores) : {}
  }

  function rowsOf(itemId: string, slots: ElsewhereStores) {
    const item = findById(client.state.items, itemId)
    const rows = Object.entries(slots).flatMap(([slot, stores]) =>
      Object.entries(stores).map(([storeId, quantity]) => {
        const label = slot === POOLED ? item?.name : findById(item?.variants, slot)?.name
        return { storeId, variantId: slot === POOLED ? '' : slot, label: label ?? slot, quantity }
      }),
    )
    return rows
      .filter(({ storeId, quantity }) => quantity > 0 && storeId !== client.page.activeStore)
      .sort((a, b) => a.storeId.localeCompare(b.storeId) || a.label.localeCompare(b.label))
  }

  const inStock = (quantity: number) => t('rp.elsewhere.qty', { qty: formatNumber(quantity) })

  function list(itemId: string, slots: ElsewhereStores | null): Markup {
    if (!slots) return html`<p class="muted">${t('rp.elsewhere.offline')}</p>`
    const rows = rowsOf(itemId, slots)
    if (!rows.length) return html`<p class="muted">${t('rp.elsewhere.none')}</p>`
    const asks = client.can('stock.submit')
    return html`<div class="slots">${rows.map(({ storeId, variantId, label, quantity }) => {
      const attrs = { 'data-store': storeId, 'data-variant': variantId, 'data-quantity': quantity }
      const name = variantId ? `${storeName(storeId)} · ${label}` : storeName(storeId)
      const ask = asks && textButton(t('rp.ask'), 'rp-ask-transfer', { id: itemId, small: true, attrs })
      return html`<div class="slot"><span class="slot-name">${name}</span>${ask}<span class="muted">${inStock(quantity)}</span></div>`
    })}</div>`
  }

  /** The panel it stands in may be gone, or be about another item, when the answer comes. */
  async function load(itemId: string): Promise<void> {
    const slots = await storesOf(itemId).catch(() => null)
    const places = [...page.querySelectorAll<HTMLElement>('[data-elsewhere]')]
    const place = places.find(({ dataset }) => dataset.elsewhere === itemId)
    if (place) fill(place, list(itemId, slots))
  }

  function elsewhere(itemId: string): Markup {
    void load(itemId)
    return html`<section class="stock-elsewhere stack tight"><p class="slots-title">${t('rp.elsewhere.title')}</p><div ${attributes({ 'data-elsewhere': itemId })}><p class="muted">${t('rp.loading')}</p></div></section>`
  }

  function askTransfer({ dataset }: HTMLElement): void {
    const { id: itemId = '', store = '', variant = '', quantity = '' } = dataset
    const item = findById(client.state.items, itemId)
    if (!item) return
    const available = Number(quantity)
    const attrs = { 'data-goods': !item.soldByWeight }
    const own = { min: 0, max: available, step: quantityStep(item.soldByWeight), required: true, attrs }
    const from = `${storeName(store)} · ${inStock(available)}`
    const body = html`${listGroup(listRow({ title: item.name, subtitle: from }))}${field('quantity', t('common.quantity'), 1, 'number', own)}`

    async function submit(form: HTMLFormElement): Promise<void> {
      const asked = Number(formText(form, 'quantity'))
      if (asked <= 0) throw new FieldError('quantity', t('rp.err.nothingToSend'))
      if (asked > available + TOLERANCE) {
        throw new FieldError('quantity', t('rp.err.aboveSource', { name: item?.name, max: formatNumber(available) }))
      }
      await client.command('staff.transfer.request', {
        id: client.uid(),
        storeId: client.page.activeStore,
        sourceStoreId: store,
        lines: [{ itemId, ...(variant && { variantId: variant }), quantity: asked }],
      })
      client.closeModal()
      client.toast(t('rp.asked'))
    }
    client.showModal(t('rp.ask'), body, submit, { kind: 'dialog', name: 'replenish-ask', submit: t('rp.ask') })
  }

  return { elsewhere, actions: { 'rp-ask-transfer': askTransfer } }
}
