import type { Shop } from './shop.ts'

const listNames = new Set<string>()

/**
 * Defines a list of rows by id that a subject keeps beside the shop's state, such as menu imports. Changes go
 * through the journal. Call it at the top level of a module, once per name.
 */
export function defineList<Row extends object>(name: string) {
  if (listNames.has(name)) throw new Error(`Two lists of the server are called ${name}`)
  listNames.add(name)
  return (shop: Pick<Shop, 'record' | 'lists'>) => {
    const rows = () => shop.lists.get(name) as ReadonlyMap<string, Row> | undefined
    return {
      get: (id: string): Row | undefined => rows()?.get(id),
      all: (): Row[] => [...(rows()?.values() ?? [])],
      /** Replaces the whole row. Null deletes it. */
      put: (id: string, row: Row | null): void => shop.record({ kind: 'row', list: name, id, row }),
    }
  }
}
