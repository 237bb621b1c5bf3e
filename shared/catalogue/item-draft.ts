import type { PlainObject } from '../core/validate.ts'
import type { Item, StockMap } from '../schemas/items.ts'
import type { ModifierGroup } from '../schemas/modifiers.ts'
import type { Component } from '../schemas/recipes.ts'
import type { State } from '../state/model.ts'
import { type GroupCells, type GroupError, readGroups } from './group-cards.ts'
import {
  filledRows,
  planStock,
  type RowCells,
  type RowError,
  readOptions,
  readVariants,
  type StockPlan,
  type VariantCells,
} from './item-rows.ts'
import { assertRecipe, recipeCost } from './recipe-draft.ts'
import { type SellingCells, sellingFields } from './selling-rules.ts'
import { type ValueCells, valueFields } from './value-fields.ts'

/** What the form of an item comes to: the groups, the item and the stock to write, or the rows to mend first. */

export interface ItemEntry {
  /** The plain fields, as they are stored. */
  fields: PlainObject & Pick<Item, 'name' | 'price'> & { sku: string; barcode: string; soldByWeight: boolean }
  trackStock: boolean
  /** Of a new item without variants, in the shop at work. */
  openingStock: number
  variants: readonly VariantCells[]
  modifiers: readonly RowCells[]
  groups: readonly GroupCells[]
  /** Null while it has none. */
  recipe: readonly Component[] | null
  selling: SellingCells
  /** Null while it isn't sold as value. */
  value: ValueCells | null
}

export interface ItemErrors {
  variants: RowError[]
  modifiers: RowError[]
  groups: GroupError[]
  count: number
}

export interface ItemPlan {
  groups: ModifierGroup[]
  item: PlainObject & { id: string }
  adjustments: StockPlan['adjustments']
}

export interface DraftOptions {
  id: string
  /** The item that the form was opened with. */
  stored: Item | undefined
  storeId: string
}

const WEIGHT_PARTS = 1000

/** Who has each code of the catalogue, this item's own codes included. */
function takenCodes(items: readonly Item[], id: string, own: ItemEntry['fields']): Map<string, string> {
  const taken = new Map<string, string>()
  const take = ({ sku = '', barcode = '' }: { sku?: string; barcode?: string }, name: string) => {
    for (const code of [sku.trim(), barcode.trim()]) if (code && !taken.has(code)) taken.set(code, name)
  }
  for (const item of items) {
    if (item.id === id || item.deleted) continue
    take(item, item.name)
    for (const variant of item.variants ?? []) take(variant, `${item.name} · ${variant.name}`)
  }
  take(own, own.name)
  return taken
}

/** Value that is spent later has no parts, no taxes and no stock of its own. */
const ONLY_VALUE = {
  variants: [],
  modifiers: [],
  modifierGroupIds: [],
  components: [],
  taxIds: [],
  menu: null,
  negotiable: null,
  taxClass: null,
}

export function planItem(state: State, entry: ItemEntry, options: DraftOptions): ItemPlan | ItemErrors {
  const { fields, recipe, selling, value } = entry
  const { id, stored, storeId } = options
  const tracked = entry.trackStock && !recipe && !selling.menu && !value
  const cells = filledRows(entry.variants, stored?.variants).map((row) => (tracked ? row : { ...row, stock: [] }))
  const variants = readVariants(cells, stored?.variants ?? [], {
    taken: takenCodes(state.items, id, fields),
    wholeStock: !fields.soldByWeight,
  })
  const modifiers = readOptions(filledRows(entry.modifiers, stored?.modifiers), stored?.modifiers)
  const groups = readGroups(entry.groups, state.modifierGroups ?? [])
  // A card is one place to mend, whatever is wrong with it.
  const cards = groups.errors.flatMap(({ rows, faults }) => [rows, faults.slice(0, 1)])
  const wrong = [variants.errors, modifiers.errors, ...cards]
  const count = wrong.reduce((total, errors) => total + errors.length, 0)
  if (count) return { variants: variants.errors, modifiers: modifiers.errors, groups: groups.errors, count }

  if (recipe) assertRecipe(state, recipe, stored)
  const rules = sellingFields(selling, stored, recipe !== null || variants.rows.length > 0)
  const stock = planStock(cells, {
    isNew: !stored,
    activeStore: storeId,
    precision: fields.soldByWeight ? WEIGHT_PARTS : 1,
  })
  const opening: StockMap =
    variants.rows.length && !value ? stock.opening : { [storeId]: tracked ? entry.openingStock : 0 }
  const item = {
    ...fields,
    trackStock: tracked,
    variants: variants.rows,
    modifiers: modifiers.rows,
    modifierGroupIds: groups.groups.map((group) => group.id),
    components: recipe ?? [],
    ...(recipe && { cost: recipeCost(state, recipe) }),
    ...rules,
    ...(stored?.kind === 'value' && { kind: null, value: null }),
    ...(value && { ...ONLY_VALUE, ...valueFields(value, stored) }),
    // Stock moves by itself from the first sale on: an edit never sends it.
    ...(!stored && { stockByStore: opening }),
    id,
  }
  return { groups: groups.groups, item, adjustments: stock.adjustments }
}
