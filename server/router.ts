import { type Routes, refuse } from './call.ts'

/** Finds the route for an address. `:id` in a route matches any text between two slashes. */

type Params = Readonly<Record<string, string>>
type RouteRow = Routes[string]

const PARAM = /:[^/]+/g

/** Merges tables, and throws if two have the same key. */
export function mergeTables<T>(tables: readonly Readonly<Record<string, T>>[], keyOf = (name: string) => name) {
  const rows = new Map<string, readonly [name: string, row: T]>()
  for (const [name, row] of tables.flatMap((table) => Object.entries(table))) {
    const key = keyOf(name)
    if (rows.has(key)) throw new Error(`Two subjects answer ${name}`)
    rows.set(key, [name, row])
  }
  return rows
}

function decodePart(part: string): string {
  try {
    return decodeURIComponent(part)
  } catch {
    return refuse(400, 'INVALID_ID', 'This address is not valid')
  }
}

export function createRouter(tables: readonly Routes[]) {
  // Routes that differ only in the name of a parameter have the same address.
  const routes = mergeTables(tables, (name) => name.replace(PARAM, ':'))
  const patterns = [...routes.values()]
    .filter(([name]) => name.includes(':'))
    .map(([name, row]) => {
      const names = (name.match(PARAM) ?? []).map((param) => param.slice(1))
      return { row, names, address: new RegExp(`^${name.replace(PARAM, '([^/]+)')}$`) }
    })

  return function find(route: string): { row: RouteRow; params: Params } | null {
    const exact = routes.get(route)
    if (exact) return { row: exact[1], params: {} }
    for (const { row, names, address: pattern } of patterns) {
      const parts = pattern.exec(route)?.slice(1)
      if (parts)
        return { row, params: Object.fromEntries(parts.map((part, index) => [names[index], decodePart(part)])) }
    }
    return null
  }
}
