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

/**
 * Turns the item form into the groups, the item and the stock changes to write, or into the errors to correct first.
 */

export interface ItemEntry {
  /** The plain fields, as they are stored. */
  fields: PlainObject & Pick<Item, 'name' | 'price'> & { sku: string; barcode: string; soldByWeight: boolean }
  trackStock: boolean
  /** For a new item without variants, in the active store. */
  openingStock: number
  variants: readonly VariantCells[]
  modifiers: readonly RowCells[]
  groups: readonly GroupCells[]
  /** Null if the item has none. */
  recipe: readonly Component[] | null
  selling: SellingCells
  /** Null if it isn't a value item, such as a gift card. */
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

const WEIGHT_PRECISION = 1000

/** Names by code: all other items and variants, then the edited item, without its variants. */
function codeOwners(items: readonly Item[], id: string, editedFields: ItemEntry['fields']): Map<string, string> {
  const owners = new Map<string, string>()
  const addCodes = ({ sku = '', barcode = '' }: { sku?: string; barcode?: string }, name: string) => {
    for (const code of [sku.trim(), barcode.trim()]) if (code && !owners.has(code)) owners.set(code, name)
  }
  for (const item of items) {
    if (item.id === id || item.deleted) continue
    addCodes(item, item.name)
    for (const variant of item.variants ?? []) addCodes(variant, `${item.name} · ${variant.name}`)
  }
  addCodes(editedFields, editedFields.name)
  return owners
}

/** Fields that value items, such as gift cards, don't have. */
const CLEARED_FOR_VALUE = {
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
  const isTracked = entry.trackStock && !recipe && !selling.menu && !value
  const variantCells = filledRows(entry.variants, stored?.variants).map((row) =>
    isTracked ? row : { ...row, stock: [] },
  )
  const variants = readVariants(variantCells, stored?.variants ?? [], {
    codeOwners: codeOwners(state.items, id, fields),
    wholeStock: !fields.soldByWeight,
  })
  const modifiers = readOptions(filledRows(entry.modifiers, stored?.modifiers), stored?.modifiers)
  const groups = readGroups(entry.groups, state.modifierGroups ?? [])
  // Several faults of a card count as one.
  const cardErrors = groups.errors.flatMap(({ rows, faults }) => [rows, faults.slice(0, 1)])
  const errorLists = [variants.errors, modifiers.errors, ...cardErrors]
  const count = errorLists.reduce((total, errors) => total + errors.length, 0)
  if (count) return { variants: variants.errors, modifiers: modifiers.errors, groups: groups.errors, count }

  if (recipe) assertRecipe(state, recipe, stored)
  const rules = sellingFields(selling, stored, recipe !== null || variants.rows.length > 0)
  const stock = planStock(variantCells, {
    isNew: !stored,
    activeStore: storeId,
    precision: fields.soldByWeight ? WEIGHT_PRECISION : 1,
  })
  const openingStock: StockMap =
    variants.rows.length && !value ? stock.opening : { [storeId]: isTracked ? entry.openingStock : 0 }
  const item = {
    ...fields,
    trackStock: isTracked,
    variants: variants.rows,
    modifiers: modifiers.rows,
    modifierGroupIds: groups.groups.map((group) => group.id),
    components: recipe ?? [],
    ...(recipe && { cost: recipeCost(state, recipe) }),
    ...rules,
    ...(stored?.kind === 'value' && { kind: null, value: null }),
    ...(value && { ...CLEARED_FOR_VALUE, ...valueFields(value, stored) }),
    // Only for a new item: later, only sales and stock commands change the stock.
    ...(!stored && { stockByStore: openingStock }),
    id,
  }
  return { groups: groups.groups, item, adjustments: stock.adjustments }
}
