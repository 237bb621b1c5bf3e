import type { RowCells, StockCell, VariantCells } from '../../shared/catalogue/item-rows.ts'
import { findById } from '../../shared/core/validate.ts'
import type { Item, LegacyModifier, Variant } from '../../shared/schemas/items.ts'
import { pooledAt, stockOf } from '../../shared/stock/ledger.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { facet, SHOWN_WHEN_FOLDED } from '../ui/facet.ts'
import type { Content, Markup } from '../ui/html.ts'
import {
  addButton,
  cellOn,
  cellText,
  numberCell,
  rowList,
  rowOfFields,
  rowsIn,
  rowTools,
  textCell,
  toolBox,
} from './edit-rows.ts'

/** The sizes an item comes in, and what the cashier may add to it. */

const MAX_NAME = 120
const MAX_CODE = 64

type PricedRow = Partial<Pick<LegacyModifier, 'name' | 'price' | 'cost'>>

/** What every row says: a name and what it costs. */
export const priceCells = ({ name, price, cost }: PricedRow): Content => [
  // A blank cell shows its placeholder, by which the style sheet knows it.
  textCell({
    col: 'name',
    label: t('item.col.name'),
    value: name,
    attrs: { maxlength: MAX_NAME, placeholder: ' ', ...SHOWN_WHEN_FOLDED },
  }),
  numberCell({ col: 'price', label: t('item.col.price'), value: price, money: true, min: 0 }),
  numberCell({ col: 'cost', label: t('item.col.cost'), value: cost, money: true, min: 0 }),
]

export const readPriceCells = (row: HTMLElement): RowCells => ({
  id: row.dataset.row ?? '',
  name: cellText(row, 'name'),
  price: cellText(row, 'price'),
  cost: cellText(row, 'cost'),
})

export interface RowsDeps {
  /** The only shop of this device, when it is a till. */
  boundStore(): string | null
}

export function createItemRows(client: Pick<Client, 'state' | 'uid' | 'can'>, { boundStore }: RowsDeps) {
  /** The item that the form was opened with: a row added later gets the same cells. */
  let opened: Item | undefined

  function stockCells(variant: Variant | undefined): Content {
    const bound = boundStore()
    const stores = client.state.stores.filter((store) => !bound || store.id === bound)
    const shownOnly = { readonly: true, tabindex: -1 }
    const counts = !opened || client.can('stock.write')
    return stores.map(({ id, name }) => {
      // Counted before the item had variants: what somebody typed for one of them would count on top.
      const shared = opened && pooledAt(opened, id) ? stockOf(opened, id) : 0
      if (shared) {
        const label = t('item.col.sharedStock', { store: name })
        return numberCell({ col: 'stock', label, value: shared, attrs: shownOnly })
      }
      const value = opened ? (variant ? stockOf(opened, id, variant.id) : 0) : ''
      return numberCell({
        col: 'stock',
        label: t(opened ? 'item.col.stock' : 'item.col.opening', { store: name }),
        value,
        step: 0.001,
        attrs: counts ? { 'data-store': id, 'data-shown': value, 'data-goods': true } : shownOnly,
      })
    })
  }

  function variantRow(variant?: Variant): Markup {
    const { id = client.uid(), sku, barcode, active = true } = variant ?? {}
    const holds = (item: Item, storeId: string) => !pooledAt(item, storeId) && stockOf(item, storeId, id) !== 0
    const stays = variant && client.state.stores.some((store) => opened && holds(opened, store.id))
    return rowOfFields({ id, attrs: { 'data-stays': stays && t('item.row.hasStock') } }, [
      priceCells(variant ?? {}),
      textCell({ col: 'sku', label: t('item.col.sku'), value: sku, attrs: { maxlength: MAX_CODE } }),
      textCell({
        col: 'barcode',
        label: t('item.col.barcode'),
        value: barcode,
        attrs: { maxlength: MAX_CODE, inputmode: 'numeric' },
      }),
      stockCells(variant),
      rowTools({ more: toolBox({ col: 'active', label: t('item.col.active') }, active) }),
    ])
  }

  const modifierRow = (modifier?: LegacyModifier): Markup =>
    rowOfFields({ id: modifier?.id ?? client.uid() }, [priceCells(modifier ?? {}), rowTools()])

  /** Blank rows are left out of what is saved, so an empty list can offer its first. */
  function variantsFacet(item: Item | undefined): Markup {
    opened = item
    const rows = item?.variants?.length ? item.variants.map(variantRow) : variantRow()
    return facet({ title: t('item.variants'), help: t('item.variantsHelp') }, [
      rowList('variants', rows),
      addButton('variants', t('item.addVariant')),
    ])
  }

  function modifiersFacet(item: Item | undefined): Markup {
    const rows = item?.modifiers?.length ? item.modifiers.map(modifierRow) : modifierRow()
    return facet({ title: t('item.modifiers'), help: t('item.modifiersHelp') }, [
      rowList('modifiers', rows),
      addButton('modifiers', t('item.addModifier')),
    ])
  }

  function readVariant(row: HTMLElement): VariantCells {
    const cells = [...row.querySelectorAll<HTMLInputElement>('[data-store]')]
    const stock = cells.map(
      ({ value, dataset }): StockCell => ({ storeId: dataset.store ?? '', value, shown: dataset.shown ?? '' }),
    )
    return {
      ...readPriceCells(row),
      sku: cellText(row, 'sku'),
      barcode: cellText(row, 'barcode'),
      active: cellOn(row, 'active'),
      stock,
    }
  }

  /** What was written already must not be written again by the next try to save. */
  function stockWritten(form: HTMLElement, variantId: string, storeId: string): void {
    const row = findById(
      rowsIn(form, 'variants').map((element) => ({ id: element.dataset.row ?? '', element })),
      variantId,
    )
    const cell = row?.element.querySelector<HTMLInputElement>(`[data-store="${CSS.escape(storeId)}"]`)
    if (cell) cell.dataset.shown = cell.value
  }

  return {
    variantsFacet,
    modifiersFacet,
    blank: { variants: () => variantRow(), modifiers: () => modifierRow() },
    readVariants: (form: HTMLElement) => rowsIn(form, 'variants').map(readVariant),
    readModifiers: (form: HTMLElement) => rowsIn(form, 'modifiers').map(readPriceCells),
    stockWritten,
  }
}
