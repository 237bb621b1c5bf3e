import type { RowCells, StockCell, VariantCells } from '../../shared/catalogue/item-rows.ts'
import { findById } from '../../shared/core/validate.ts'
import type { Item, LegacyModifier, Variant } from '../../shared/schemas/items.ts'
import { pooledAt, stockOf } from '../../shared/stock/ledger.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { facet, SHOWN_WHEN_FOLDED } from '../ui/facet.ts'
import type { Content, Markup } from '../ui/html.ts'
import {
  cellText,
  fieldRow,
  findRows,
  isCellChecked,
  newRowButton,
  numberCell,
  rowList,
  rowTools,
  textCell,
  toolCheckbox,
} from './edit-rows.ts'

/** Variants and add-ons in the item form. */

const MAX_NAME_LENGTH = 120
const MAX_CODE_LENGTH = 64

type PricedRow = Partial<Pick<LegacyModifier, 'name' | 'price' | 'cost'>>

/** The cells that variants, add-ons and options have in common. */
export const commonCells = ({ name, price, cost }: PricedRow): Content => [
  // The style sheet finds blank cells by their placeholder.
  textCell({
    col: 'name',
    label: t('item.col.name'),
    value: name,
    attrs: { maxlength: MAX_NAME_LENGTH, placeholder: ' ', ...SHOWN_WHEN_FOLDED },
  }),
  numberCell({ col: 'price', label: t('item.col.price'), value: price, money: true, min: 0 }),
  numberCell({ col: 'cost', label: t('item.col.cost'), value: cost, money: true, min: 0 }),
]

export const readCommonCells = (row: HTMLElement): RowCells => ({
  id: row.dataset.row ?? '',
  name: cellText(row, 'name'),
  price: cellText(row, 'price'),
  cost: cellText(row, 'cost'),
})

/** Gives the item's new price to the variants that cost what the item cost, as most do. */
export function updateVariantPrices({ form, value, defaultValue, dataset }: HTMLInputElement): void {
  const { formerPrice = defaultValue } = dataset
  if (!form || !value) return
  for (const variant of findRows(form, 'variants')) {
    const price = variant.querySelector<HTMLInputElement>('[data-col="price"]')
    if (!price?.value) continue
    // A price of its own stays, even if the item costs the same for a moment.
    if (price.value !== formerPrice) price.dataset.own = ''
    else if (price.dataset.own === undefined) price.value = value
  }
  dataset.formerPrice = value
}

export interface RowsDeps {
  /** The store of this device, if it is a till. */
  boundStore(): string | null
}

export function createItemRows(client: Pick<Client, 'state' | 'uid' | 'can'>, { boundStore }: RowsDeps) {
  /** The stored item. Rows that are added later need it, too. */
  let openedItem: Item | undefined

  function stockCells(variant: Variant | undefined): Content {
    const boundStoreId = boundStore()
    const stores = client.state.stores.filter((store) => !boundStoreId || store.id === boundStoreId)
    const readOnlyAttrs = { readonly: true, tabindex: -1 }
    const canEdit = !openedItem || client.can('stock.write')
    return stores.map(({ id, name }) => {
      // Stock from before the item had variants belongs to all of them: a count for one variant would be added to it.
      const sharedStock = openedItem && pooledAt(openedItem, id) ? stockOf(openedItem, id) : 0
      if (sharedStock) {
        const label = t('item.col.sharedStock', { store: name })
        return numberCell({ col: 'stock', label, value: sharedStock, attrs: readOnlyAttrs })
      }
      const value = openedItem ? (variant ? stockOf(openedItem, id, variant.id) : 0) : ''
      return numberCell({
        col: 'stock',
        label: t(openedItem ? 'item.col.stock' : 'item.col.opening', { store: name }),
        value,
        step: 0.001,
        attrs: canEdit ? { 'data-store': id, 'data-shown': value, 'data-goods': true } : readOnlyAttrs,
      })
    })
  }

  function variantRow(variant?: Variant): Markup {
    const { id = client.uid(), sku, barcode, active = true } = variant ?? {}
    const hasStock = (item: Item, storeId: string) => !pooledAt(item, storeId) && stockOf(item, storeId, id) !== 0
    const mustStay = variant && client.state.stores.some((store) => openedItem && hasStock(openedItem, store.id))
    return fieldRow({ id, attrs: { 'data-stays': mustStay && t('item.row.hasStock') } }, [
      commonCells(variant ?? {}),
      textCell({ col: 'sku', label: t('item.col.sku'), value: sku, attrs: { maxlength: MAX_CODE_LENGTH } }),
      textCell({
        col: 'barcode',
        label: t('item.col.barcode'),
        value: barcode,
        attrs: { maxlength: MAX_CODE_LENGTH, inputmode: 'numeric' },
      }),
      stockCells(variant),
      rowTools({ leading: toolCheckbox({ col: 'active', label: t('item.col.active') }, active) }),
    ])
  }

  const modifierRow = (modifier?: LegacyModifier): Markup =>
    fieldRow({ id: modifier?.id ?? client.uid() }, [commonCells(modifier ?? {}), rowTools()])

  /** An empty list starts with a blank row, which isn't saved. */
  function variantsFacet(item: Item | undefined): Markup {
    openedItem = item
    const rows = item?.variants?.length ? item.variants.map(variantRow) : variantRow()
    return facet({ title: t('item.variants'), help: t('item.variantsHelp') }, [
      rowList('variants', rows),
      newRowButton('variants', t('item.addVariant')),
    ])
  }

  function modifiersFacet(item: Item | undefined): Markup {
    const rows = item?.modifiers?.length ? item.modifiers.map(modifierRow) : modifierRow()
    return facet({ title: t('item.modifiers'), help: t('item.modifiersHelp') }, [
      rowList('modifiers', rows),
      newRowButton('modifiers', t('item.addModifier')),
    ])
  }

  function readVariant(row: HTMLElement): VariantCells {
    const cells = [...row.querySelectorAll<HTMLInputElement>('[data-store]')]
    const stock = cells.map(
      ({ value, dataset }): StockCell => ({ storeId: dataset.store ?? '', value, shown: dataset.shown ?? '' }),
    )
    return {
      ...readCommonCells(row),
      sku: cellText(row, 'sku'),
      barcode: cellText(row, 'barcode'),
      active: isCellChecked(row, 'active'),
      stock,
    }
  }

  /** If a later step fails, saving again must not repeat this change of stock. */
  function markStockWritten(form: HTMLElement, variantId: string, storeId: string): void {
    const row = findById(
      findRows(form, 'variants').map((element) => ({ id: element.dataset.row ?? '', element })),
      variantId,
    )
    const cell = row?.element.querySelector<HTMLInputElement>(`[data-store="${CSS.escape(storeId)}"]`)
    if (cell) cell.dataset.shown = cell.value
  }

  return {
    variantsFacet,
    modifiersFacet,
    blank: { variants: () => variantRow(), modifiers: () => modifierRow() },
    readVariants: (form: HTMLElement) => findRows(form, 'variants').map(readVariant),
    readModifiers: (form: HTMLElement) => findRows(form, 'modifiers').map(readCommonCells),
    markStockWritten,
  }
}
