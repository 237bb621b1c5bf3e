import { itemSearchText } from '../../../shared/catalogue/item-text.ts'
import { goodsText } from '../../../shared/core/search-text.ts'
import { findById, isActive, roundQuantity } from '../../../shared/core/validate.ts'
import { trackedItems } from '../../../shared/plugins/trade/figures.ts'
import type { Item } from '../../../shared/schemas/items.ts'
import { OPENING_REASON, openingStock } from '../../../shared/stock/counts.ts'
import { pooledAt, stockOf } from '../../../shared/stock/ledger.ts'
import { codeEntry } from '../../../shared/stock/stock-entries.ts'
import type { Client, OpensSheets } from '../../client/client.ts'
import { type SyncingClient, syncBriefly } from '../../client/sync-briefly.ts'
import { formatNumber, t } from '../../i18n.ts'
import { dispatchChange } from '../../ui/dispatch-change.ts'
import { field } from '../../ui/fields.ts'
import { fill, html, type Markup } from '../../ui/html.ts'
import { quantityStep } from '../../ui/number-field.ts'
import { notice, searchBox } from '../../ui/states.ts'
import '../../ui/styles/trade.css'

/** The opening count of the stock. Fields start with the known quantities, and only differences are sent. */

type CountClient = SyncingClient & Pick<Client, 'state' | 'command' | 'now' | OpensSheets>

/** A shop may have thousands of goods; the search finds the rest. */
const MAX_ROWS = 50
const ROWS = '[data-opening-rows]'
const SEARCH = '#opening-search'

interface Slot {
  name: string
  item: Item
  variantId?: string
}

/** A slot per stored quantity: that of an item, or of each variant that is sold or of which some are left. */
const listSlots = (items: readonly Item[], storeId: string): Slot[] =>
  items.flatMap((item): Slot[] =>
    pooledAt(item, storeId)
      ? [{ name: item.name, item }]
      : (item.variants ?? [])
          .filter((variant) => isActive(variant) || stockOf(item, storeId, variant.id) > 0)
          .map(({ id, name }) => ({ name: `${item.name} · ${name}`, item, variantId: id })),
  )

export function openOpeningCount(
  client: CountClient,
  { document, finish }: { document: Document; finish(storeId: string): Promise<unknown> },
): void {
  const storeId = client.page.activeStore
  const slots = listSlots(trackedItems(client.state), storeId)
  /**
   * Typed quantities by index of their slot, even if the search hides it. Sales go on meanwhile, so each has its time.
   */
  const typed = new Map<number, { text: string; at: string }>()

  const currentStock = ({ item, variantId }: Slot) =>
    stockOf(findById(client.state.items, item.id) ?? item, storeId, variantId)

  /** Without stock, the quantity is unknown until somebody types it. */
  const hasStock = (slot: Slot) => currentStock(slot) > 0

  const slotStep = (slot: Slot) => quantityStep(slot.item.soldByWeight || !Number.isInteger(currentStock(slot)))

  /** Slots that match the query. First comes the scanned one or, without a query, those that were already counted. */
  function slotRows(query: string, scanned?: Slot): Markup {
    const searchText = goodsText(query)
    const matching = [...slots.entries()].filter(([, { name, item }]) =>
      goodsText(`${name} ${itemSearchText(item)}`).includes(searchText),
    )
    const priority = ([index, slot]: [number, Slot]) =>
      Number(scanned ? slot === scanned : !searchText && typed.has(index))
    const sorted = matching.sort((a, b) => priority(b) - priority(a))
    const fields = sorted.slice(0, MAX_ROWS).map(([index, slot]) => {
      const { name, item } = slot
      const value = typed.get(index)?.text ?? (hasStock(slot) ? currentStock(slot) : '')
      return field(`slot${index}`, item.unit ? `${name} · ${item.unit}` : name, value, 'number', {
        min: 0,
        step: slotStep(slot),
        attrs: { 'data-goods': slotStep(slot) === 1 },
      })
    })
    const hiddenText =
      sorted.length > MAX_ROWS && t('list.ofTotal', { shown: MAX_ROWS, total: formatNumber(sorted.length) })
    return html`${fields}${hiddenText && html`<p class="muted">${hiddenText}</p>`}${!sorted.length && html`<p class="muted">${t('list.noResults')}</p>`}`
  }

  const findSearchInput = () => document.querySelector<HTMLInputElement>(`#modal-root ${SEARCH}`)

  function showRows(query: string, scanned?: Slot): HTMLInputElement | null {
    const list = document.querySelector<HTMLElement>(`#modal-root ${ROWS}`)
    if (!list) return null
    fill(list, slotRows(query, scanned))
    // Hidden numbers are unsaved changes too.
    if (typed.size) dispatchChange(list)
    return list.querySelector('input')
  }

  /**
   * Returns true if the code was dealt with, be it by an error. A `lenient` text may also be the beginning of a name:
   * without a match, it returns false and shows nothing.
   */
  function selectScanned(code: string, { lenient = false } = {}): boolean {
    const match = codeEntry(client.state, code)
    const slot = slots.find(
      ({ item, variantId }) =>
        item.id === match?.itemId && (!variantId || match.ambiguous || variantId === match.variantId),
    )
    if (!match || !slot) {
      if (!lenient) client.toast(t('scan.noCode', { code }), { error: true })
      return !lenient
    }
    const name = match.ambiguous ? match.item.name : slot.name
    const searchInput = findSearchInput()
    if (searchInput) searchInput.value = name
    const firstField = showRows(name, slot)
    firstField?.focus()
    firstField?.select()
    return true
  }

  const submit = async () => {
    const countedQuantity = (slot: Slot, index: number): number => {
      const text = typed.get(index)?.text.trim()
      return text ? Number(text) : Math.max(0, currentStock(slot))
    }
    const expectedStock = (slot: Slot, index: number): number => {
      const quantity = countedQuantity(slot, index)
      const { text = '', at = '' } = typed.get(index) ?? {}
      const { item, variantId = null } = slot
      return text.trim() ? openingStock(client.state, storeId, { item, variantId, quantity, at }) : quantity
    }
    const isInvalid = (slot: Slot, quantity: number, index: number) =>
      (!hasStock(slot) && !typed.get(index)?.text.trim()) ||
      !(quantity >= 0) ||
      (slotStep(slot) === 1 && !Number.isInteger(quantity))
    const invalidSlot = slots.find((slot, index) => isInvalid(slot, countedQuantity(slot, index), index))
    if (invalidSlot) throw new Error(`${invalidSlot.name}: ${t('plugin.trade.quantityInvalid')}`)
    // Two people may count at once: what the other one found must not be added a second time.
    await syncBriefly(client)
    // After a refusal, the next try sends only the remaining differences.
    for (const [index, slot] of slots.entries()) {
      const quantity = roundQuantity(expectedStock(slot, index) - currentStock(slot))
      const { item, variantId } = slot
      const target = { itemId: item.id, ...(variantId && { variantId }), storeId }
      if (quantity) await client.command('stock.adjust', { ...target, quantity, reason: OPENING_REASON })
    }
    await finish(storeId)
    client.closeModal()
    client.render()
  }

  const body = html`<div class="stack" data-scan-capture>${notice(t('plugin.trade.countHelp'))}
    ${searchBox('', t('staff.scanOrSearch'), SEARCH.slice(1))}<div class="stack" data-opening-rows>${slotRows('')}</div></div>`
  client.showModal(t('plugin.trade.count'), body, submit, {
    name: 'trade-count',
    cta: true,
    submit: t('plugin.trade.countConfirm'),
    scan: selectScanned,
    input: [
      { on: SEARCH, run: ({ value }) => showRows(value) },
      {
        on: `${ROWS} input`,
        run: ({ name, value }) => typed.set(Number(name.slice('slot'.length)), { text: value, at: client.now() }),
      },
    ],
    enter: [
      {
        on: SEARCH,
        run({ value }) {
          if (!selectScanned(value, { lenient: true }))
            document.querySelector<HTMLElement>(`#modal-root ${ROWS} input`)?.focus()
          return true
        },
      },
      {
        // Enter leads to the next goods; only the button confirms the count.
        on: `${ROWS} input`,
        run() {
          findSearchInput()?.select()
          return true
        },
      },
    ],
  })
}
