import { isPlainObject, objectsIn, type PlainObject } from '../core/validate.ts'

/**
 * Which fields of a row name rows of other lists: a plan writes each after what it names, and leaves out what names
 * nothing. The values come from a file and may be anything.
 */

type Named = readonly [collection: string, id: string]
type Exists = (collection: string, id: string) => boolean

interface Reference {
  names(value: unknown): Named[]
  /** What is left of it without the rows that aren't there; without this, nothing is. */
  without?(value: unknown, exists: Exists): unknown
  /** The row means something else without it, so it isn't taken over at all. */
  needed?: true
}

const idsIn = (value: unknown): string[] =>
  (Array.isArray(value) ? value : [value]).filter((id): id is string => typeof id === 'string' && id !== '')

const ids = (collection: string, value: unknown) => idsIn(value).map((id): Named => [collection, id])
const one = (collection: string): Reference => ({ names: (value) => ids(collection, value) })
const many = (collection: string): Reference => ({
  names: (value) => ids(collection, value),
  without: (value, exists) => idsIn(value).filter((id) => exists(collection, id)),
})
const itemsOf = (rows: readonly PlainObject[]) => rows.flatMap((row) => ids('items', row.itemId))
const ingredientOf = ({ ingredient }: PlainObject) => (isPlainObject(ingredient) ? itemsOf([ingredient]) : [])

const REFERENCES: Readonly<Record<string, Readonly<Record<string, Reference>>>> = {
  stores: { replenishFrom: one('stores') },
  modifierGroups: {
    options: {
      names: (value) => objectsIn(value).flatMap(ingredientOf),
      without: (value, exists) =>
        objectsIn(value).map((option) => {
          const { ingredient, ...rest } = option
          return ingredientOf(option).every(([collection, id]) => exists(collection, id)) ? option : rest
        }),
    },
    stationIds: many('stations'),
  },
  categories: { modifierGroupIds: many('modifierGroups') },
  stations: { replaces: one('stations') },
  orderTypes: { paymentMethodIds: many('paymentMethods') },
  items: {
    categoryId: one('categories'),
    modifierGroupIds: many('modifierGroups'),
    taxIds: many('taxes'),
    components: { names: (value) => itemsOf(objectsIn(value)) },
    menu: {
      names: (value) =>
        objectsIn(isPlainObject(value) && value.steps).flatMap((step) => itemsOf(objectsIn(step.choices))),
      needed: true,
    },
    value: {
      names: (value) => {
        const targets = isPlainObject(value) && isPlainObject(value.targets) ? value.targets : {}
        return [...ids('items', targets.itemIds), ...ids('categories', targets.categoryIds)]
      },
      needed: true,
    },
  },
}

export function referencesIn(area: string, field: string, value: unknown): Named[] {
  return REFERENCES[area]?.[field]?.names(value) ?? []
}

/** The row without what names nothing, and the fields that lost something; `null` when it can't do without. */
export function resolveRow<T extends PlainObject>(
  area: string,
  row: T,
  exists: Exists,
): { row: T | null; lost: string[] } {
  const lost = Object.keys(row).filter((field) =>
    referencesIn(area, field, row[field]).some(([collection, id]) => !exists(collection, id)),
  )
  const rest: PlainObject = { ...row }
  for (const field of lost) {
    const reference = REFERENCES[area]?.[field]
    if (reference?.needed) return { row: null, lost: [field] }
    const value = reference?.without?.(row[field], exists)
    if (value === undefined) delete rest[field]
    else rest[field] = value
  }
  return { row: rest as T, lost }
}
