/**
 * A list that grows for years: its oldest rows stay on disk and are read when needed. It is used like any array. Code
 * that needs a few rows finds them through an index (`row-index.ts`) and reads no others.
 */

/**
 * The key of an index: a member of each row, or a function of it. Indexes are cached by this value, so the function
 * must be a constant.
 */
export type IndexKey = string | ((row: never) => unknown)

/** Positions in a list, ascending. */
export type Places = readonly number[]

/** The oldest rows of a list. */
export interface PastRows {
  readonly length: number
  /** Rows that were replaced after they had been moved to disk. */
  readonly changed: ReadonlyMap<number, object>
  at(place: number): object
  /** Places of the rows with this value. A few others may be among them, so check each row. */
  find(key: IndexKey, value: unknown): Places
  /** Places of the rows with a value that contains this text, in upper or lower case. Null if there are many. */
  containing(key: IndexKey, text: string): Places | null
  /** Every value of a key, with the places of its rows. */
  values(key: IndexKey): Iterable<readonly [value: unknown, places: Places]>
  /** Places of the rows between two days, by the member that holds their time. Others may be among them. */
  between(member: string, from: string, to: string): Places
  /** The first place that may have a row since a day, by the member that holds their time. */
  firstSince(member: string, day: string): number
  /** Returns a copy with the row in this place replaced. */
  with(place: number, row: object): PastRows
}

interface LongListParts {
  readonly past: PastRows
  readonly recent: object[]
}

const lists = new WeakMap<object, LongListParts>()

/** Returns undefined for a plain array. */
export const longListParts = (rows: object): LongListParts | undefined => lists.get(rows)

/** Rows in memory: for a plain array, all of them. */
export const recentRows = <T extends object>(rows: readonly T[]): T[] => (lists.get(rows)?.recent ?? rows) as T[]

const [CODE_OF_0, CODE_OF_9] = [48, 57]

/** Parses a property name that is an array index. */
function parsePlace(name: string | symbol): number | undefined {
  if (typeof name !== 'string') return undefined
  const code = name.charCodeAt(0)
  return code >= CODE_OF_0 && code <= CODE_OF_9 ? Number(name) : undefined
}

/** `readRecent` is called when the later rows are first needed. */
export function listWithPast<T extends object>(initialPast: PastRows, readRecent: () => T[]): T[] {
  let past = initialPast
  let loaded: T[] | undefined
  const recent = (): T[] => {
    loaded ??= readRecent()
    return loaded
  }
  const rows = new Proxy<T[]>([], {
    get(_, name) {
      if (name === 'length') return past.length + recent().length
      const place = parsePlace(name)
      if (place === undefined) return Reflect.get(recent(), name)
      return place < past.length ? past.at(place) : recent()[place - past.length]
    },
    has(_, name) {
      const place = parsePlace(name)
      return place === undefined ? name in recent() : place < past.length + recent().length
    },
    set(_, name, value) {
      const place = name === 'length' ? value : parsePlace(name)
      if (name === 'length') recent().length = place - past.length
      else if (place >= past.length) recent()[place - past.length] = value
      else past = past.with(place, value)
      return true
    },
    // Long lists only grow.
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
