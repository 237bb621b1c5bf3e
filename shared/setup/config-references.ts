import { isPlainObject, objectsIn, type PlainObject } from '../core/validate.ts'

/**
 * Fields that refer to other rows: a plan writes a row after those that it refers to, and leaves out references to
 * missing rows. The values come from a file and may be of any type.
 */

type RowReference = readonly [collection: string, id: string]
type Exists = (collection: string, id: string) => boolean

interface FieldReferences {
  find(value: unknown): RowReference[]
  /** Returns the value without references to missing rows. A field without this function is dropped whole. */
  removeMissing?(value: unknown, exists: Exists): unknown
  /** Without this field the row would mean something else, so the whole row is left out. */
  isEssential?: true
}

const idsIn = (value: unknown): string[] =>
  (Array.isArray(value) ? value : [value]).filter((id): id is string => typeof id === 'string' && id !== '')

const idReferences = (collection: string, value: unknown) => idsIn(value).map((id): RowReference => [collection, id])
const singleReference = (collection: string): FieldReferences => ({ find: (value) => idReferences(collection, value) })
const referenceList = (collection: string): FieldReferences => ({
  find: (value) => idReferences(collection, value),
  removeMissing: (value, exists) => idsIn(value).filter((id) => exists(collection, id)),
})
const itemReferences = (rows: readonly PlainObject[]) => rows.flatMap((row) => idReferences('items', row.itemId))
const ingredientReferences = ({ ingredient }: PlainObject) =>
  isPlainObject(ingredient) ? itemReferences([ingredient]) : []

const REFERENCES: Readonly<Record<string, Readonly<Record<string, FieldReferences>>>> = {
  stores: { replenishFrom: singleReference('stores') },
  modifierGroups: {
    options: {
      find: (value) => objectsIn(value).flatMap(ingredientReferences),
      removeMissing: (value, exists) =>
        objectsIn(value).map((option) => {
          const { ingredient, ...rest } = option
          return ingredientReferences(option).every(([collection, id]) => exists(collection, id)) ? option : rest
        }),
    },
    stationIds: referenceList('stations'),
  },
  categories: { modifierGroupIds: referenceList('modifierGroups') },
  stations: { replaces: singleReference('stations') },
  orderTypes: { paymentMethodIds: referenceList('paymentMethods') },
  items: {
    categoryId: singleReference('categories'),
    modifierGroupIds: referenceList('modifierGroups'),
    taxIds: referenceList('taxes'),
    components: { find: (value) => itemReferences(objectsIn(value)) },
    menu: {
      find: (value) =>
        objectsIn(isPlainObject(value) && value.steps).flatMap((step) => itemReferences(objectsIn(step.choices))),
      isEssential: true,
    },
    value: {
      find: (value) => {
        const targets = isPlainObject(value) && isPlainObject(value.targets) ? value.targets : {}
        return [...idReferences('items', targets.itemIds), ...idReferences('categories', targets.categoryIds)]
      },
      isEssential: true,
    },
  },
}

export function referencesIn(area: string, field: string, value: unknown): RowReference[] {
  return REFERENCES[area]?.[field]?.find(value) ?? []
}

/**
 * Removes references to missing rows. The row is null if it makes no sense without them; `unresolved` names the fields
 * that had any.
 */
export function resolveRow<T extends PlainObject>(
  area: string,
  row: T,
  exists: Exists,
): { row: T | null; unresolved: string[] } {
  const unresolved = Object.keys(row).filter((field) =>
    referencesIn(area, field, row[field]).some(([collection, id]) => !exists(collection, id)),
  )
  const rest: PlainObject = { ...row }
  for (const field of unresolved) {
    const reference = REFERENCES[area]?.[field]
    if (reference?.isEssential) return { row: null, unresolved: [field] }
    const value = reference?.removeMissing?.(row[field], exists)
    if (value === undefined) delete rest[field]
    else rest[field] = value
  }
  return { row: rest as T, unresolved }
}
