import type { Shop } from './shop.ts'

const names = new Set<string>()

/**
 * Names a list that a subject of the server keeps beside the shop's data, by id: its payment attempts, say. Each change is a
 * line of the journal, so that a restart makes it again. It is named once, as its file loads: rows of two lists never mix.
 */
export function keptList<Row extends object>(name: string) {
  if (names.has(name)) throw new Error(`Two lists of the server are called ${name}`)
  names.add(name)
  return (shop: Pick<Shop, 'keep' | 'lists'>) => {
    const rows = () => shop.lists.get(name) as ReadonlyMap<string, Row> | undefined
    return {
      get: (id: string): Row | undefined => rows()?.get(id),
      all: (): Row[] => [...(rows()?.values() ?? [])],
      /** Replaces the row whole; null drops it. */
      put: (id: string, row: Row | null): void => shop.keep({ kind: 'row', list: name, id, row }),
    }
  }
}
