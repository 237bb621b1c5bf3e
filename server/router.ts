import { type Routes, refuse } from './call.ts'

/** Finds the route of an address. `:id` in a route's name stands for any text between two slashes. */

type Params = Readonly<Record<string, string>>
type RouteRow = Routes[string]

const PARAM = /:[^/]+/g

/** One table of several, none of whose rows hides another. */
export function oneTable<T>(tables: readonly Readonly<Record<string, T>>[], nameOf = (name: string) => name) {
  const rows = new Map<string, readonly [name: string, row: T]>()
  for (const [name, row] of tables.flatMap((table) => Object.entries(table))) {
    const key = nameOf(name)
    if (rows.has(key)) throw new Error(`Two subjects answer ${name}`)
    rows.set(key, [name, row])
  }
  return rows
}

function textOfPart(part: string): string {
  try {
    return decodeURIComponent(part)
  } catch {
    return refuse(400, 'INVALID_ID', 'This address is not valid')
  }
}

export function createRouter(tables: readonly Routes[]) {
  // Two routes that differ only in what they call their parameter answer the same addresses.
  const routes = oneTable(tables, (name) => name.replace(PARAM, ':'))
  const open = [...routes.values()]
    .filter(([name]) => name.includes(':'))
    .map(([name, row]) => {
      const names = (name.match(PARAM) ?? []).map((param) => param.slice(1))
      return { row, names, address: new RegExp(`^${name.replace(PARAM, '([^/]+)')}$`) }
    })

  return function find(asked: string): { row: RouteRow; params: Params } | null {
    const exact = routes.get(asked)
    if (exact) return { row: exact[1], params: {} }
    for (const { row, names, address } of open) {
      const parts = address.exec(asked)?.slice(1)
      if (parts) return { row, params: Object.fromEntries(parts.map((part, at) => [names[at], textOfPart(part)])) }
    }
    return null
  }
}
