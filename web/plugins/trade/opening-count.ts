import { findById, isActive, roundQuantity } from '../../../shared/core/validate.ts'
import { countedItems } from '../../../shared/plugins/trade/figures.ts'
import type { Item } from '../../../shared/schemas/items.ts'
import { OPENING, openingStock } from '../../../shared/stock/counts.ts'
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

/** What lies in the shop, counted once: it starts from what is known, and only what differs is sent. */

type CountClient = SyncingClient & Pick<Client, 'state' | 'command' | 'now' | OpensSheets>

/** A shop may have thousands; the others are found by name or code. */
const SHOWN = 50
const ROWS = '[data-opening-rows]'
const SEARCH = '#opening-search'

interface Slot {
  name: string
  item: Item
  variantId?: string
}

/** Every quantity that the shop keeps: one for an item, or one for each of its variants. */
const slotsOf = (items: readonly Item[], storeId: string): Slot[] =>
  items.flatMap((item): Slot[] =>
    pooledAt(item, storeId)
      ? [{ name: item.name, item }]
      : (item.variants ?? [])
          .filter(isActive)
          .map(({ id, name }) => ({ name: `${item.name} · ${name}`, item, variantId: id })),
  )

export function openOpeningCount(
  client: CountClient,
  { document, done }: { document: Document; done(storeId: string): Promise<unknown> },
): void {
  const storeId = client.page.activeStore
  const slots = slotsOf(countedItems(client.state), storeId)
  /** By the place of its slot, also where the search hides it by now. The shop goes on selling: each has its time. */
  const typed = new Map<number, { text: string; at: string }>()

  const stockAt = ({ item, variantId }: Slot) =>
    stockOf(findById(client.state.items, item.id) ?? item, storeId, variantId)

  /** Of the others, nobody has said yet how much there is. */
  const isKnown = (slot: Slot) => stockAt(slot) > 0

  const stepOf = (slot: Slot) => quantityStep(slot.item.soldByWeight || !Number.isInteger(stockAt(slot)))

  /** Those that match: first the one that was scanned, or what was counted so far. */
  function rows(query: string, scanned?: Slot): Markup {
    const asked = query.trim().toLowerCase()
    const matching = [...slots.entries()].filter(([, { name }]) => name.toLowerCase().includes(asked))
    const isFirst = ([at, slot]: [number, Slot]) => Number(scanned ? slot === scanned : !asked && typed.has(at))
    const found = matching.sort((a, b) => isFirst(b) - isFirst(a))
    const drawn = found.slice(0, SHOWN).map(([at, slot]) => {
      const { name, item } = slot
      const known = typed.get(at)?.text ?? (isKnown(slot) ? stockAt(slot) : '')
      return field(`slot${at}`, item.unit ? `${name} · ${item.unit}` : name, known, 'number', {
        min: 0,
        step: stepOf(slot),
        attrs: { 'data-goods': stepOf(slot) === 1 },
      })
    })
    const rest = found.length > SHOWN && t('list.ofTotal', { shown: SHOWN, total: formatNumber(found.length) })
    return html`${drawn}${rest && html`<p class="muted">${rest}</p>`}${!found.length && html`<p class="muted">${t('list.noResults')}</p>`}`
  }

  const search = () => document.querySelector<HTMLInputElement>(`#modal-root ${SEARCH}`)

  function show(query: string, scanned?: Slot): HTMLInputElement | null {
    const list = document.querySelector<HTMLElement>(`#modal-root ${ROWS}`)
    if (!list) return null
    fill(list, rows(query, scanned))
    // A number that the search hides was typed all the same.
    if (typed.size) dispatchChange(list)
    return list.querySelector('input')
  }

  function scan(code: string, { lenient = false } = {}): boolean {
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
    const box = search()
    if (box) box.value = name
    const first = show(name, slot)
    first?.focus()
    first?.select()
    return true
  }

  const submit = async () => {
    const counted = (slot: Slot, place: number): number => {
      const text = typed.get(place)?.text.trim()
      return text ? Number(text) : Math.max(0, stockAt(slot))
    }
    const lying = (slot: Slot, place: number): number => {
      const quantity = counted(slot, place)
      const { text = '', at = '' } = typed.get(place) ?? {}
      const { item, variantId = null } = slot
      return text.trim() ? openingStock(client.state, storeId, { item, variantId, quantity, at }) : quantity
    }
    const isWrong = (slot: Slot, quantity: number, at: number) =>
      (!isKnown(slot) && !typed.get(at)?.text.trim()) ||
      !(quantity >= 0) ||
      (stepOf(slot) === 1 && !Number.isInteger(quantity))
    const wrong = slots.find((slot, at) => isWrong(slot, counted(slot, at), at))
    if (wrong) throw new Error(`${wrong.name}: ${t('plugin.trade.quantityInvalid')}`)
    // Two may count at once: what the other one found isn't added a second time.
    await syncBriefly(client)
    // What was sent before a refusal is right already: the next try sends the rest.
    for (const [at, slot] of slots.entries()) {
      const quantity = roundQuantity(lying(slot, at) - stockAt(slot))
      const { item, variantId } = slot
      const of = { itemId: item.id, ...(variantId && { variantId }), storeId }
      if (quantity) await client.command('stock.adjust', { ...of, quantity, reason: OPENING })
    }
    await done(storeId)
    client.closeModal()
    client.render()
  }

  const body = html`<div class="stack" data-scan-capture>${notice(t('plugin.trade.countHelp'))}
    ${searchBox('', t('staff.scanOrSearch'), SEARCH.slice(1))}<div class="stack" data-opening-rows>${rows('')}</div></div>`
  client.showModal(t('plugin.trade.count'), body, submit, {
    name: 'trade-count',
    cta: true,
    submit: t('plugin.trade.countConfirm'),
    scan,
    input: [
      { on: SEARCH, run: ({ value }) => show(value) },
      {
        on: `${ROWS} input`,
        run: ({ name, value }) => typed.set(Number(name.slice('slot'.length)), { text: value, at: client.now() }),
      },
    ],
    enter: [
      {
        on: SEARCH,
        run({ value }) {
          if (!scan(value, { lenient: true })) document.querySelector<HTMLElement>(`#modal-root ${ROWS} input`)?.focus()
          return true
        },
      },
      {
        // On to the next goods: the count is confirmed once, by its button.
        on: `${ROWS} input`,
        run() {
          search()?.select()
          return true
        },
      },
    ],
  })
}
