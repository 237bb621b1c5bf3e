/**
 * A list of years: its oldest rows stand elsewhere, and are read when somebody asks for them. It is used like any other.
 * Whoever looks for a few rows finds them by what is read of them (`row-index.ts`), and reads no others.
 */

/** One member of a row, or what a function makes of it; the function is a constant, since an index is kept by it. */
export type Reading = string | ((row: never) => unknown)

/** Where rows stand, in their order. */
export type Places = readonly number[]

/** The oldest rows of a list. */
export interface PastRows {
  readonly length: number
  /** Rows that are others by now than those that were put away. */
  readonly changed: ReadonlyMap<number, object>
  at(place: number): object
  /** Where rows with a value stand, and perhaps a few others. */
  find(reading: Reading, value: unknown): Places
  /** All that a reading gives, each with its rows. */
  values(reading: Reading): Iterable<readonly [value: unknown, places: Places]>
  /** The rows between two days, by the member that holds their time, and perhaps others. */
  between(member: string, from: string, to: string): Places
  /** The same with another row in one place. */
  with(place: number, row: object): PastRows
}

interface Parts {
  readonly past: PastRows
  readonly recent: object[]
}

const lists = new WeakMap<object, Parts>()

/** What a list of years is made of; nothing where it is a usual one. */
export const partsOf = (rows: object): Parts | undefined => lists.get(rows)

/** Those of its rows that are at hand: all of a usual one. */
export const recentOf = <T extends object>(rows: readonly T[]): T[] => (lists.get(rows)?.recent ?? rows) as T[]

const [ZERO, NINE] = [48, 57]

/** The place that a name stands for, as in an array. */
function placeIn(name: string | symbol): number | undefined {
  if (typeof name !== 'string') return undefined
  const first = name.charCodeAt(0)
  return first >= ZERO && first <= NINE ? Number(name) : undefined
}

/** `read` gives the rows that came later, once somebody needs them. */
export function listWithPast<T extends object>(first: PastRows, read: () => T[]): T[] {
  let past = first
  let known: T[] | undefined
  const recent = (): T[] => {
    known ??= read()
    return known
  }
  const rows = new Proxy<T[]>([], {
    get(_, name) {
      if (name === 'length') return past.length + recent().length
      const place = placeIn(name)
      if (place === undefined) return Reflect.get(recent(), name)
      return place < past.length ? past.at(place) : recent()[place - past.length]
    },
    has(_, name) {
      const place = placeIn(name)
      return place === undefined ? name in recent() : place < past.length + recent().length
    },
    set(_, name, value) {
      const place = name === 'length' ? value : placeIn(name)
      if (name === 'length') recent().length = place - past.length
      else if (place >= past.length) recent()[place - past.length] = value
      else past = past.with(place, value)
      return true
    },
    // Such a list only grows.
    deleteProperty: () => false,
  })
  lists.set(rows, {
    get past() {
      return past
    },
    get recent() {
      return recent()
    },
  })
  return rows
}
