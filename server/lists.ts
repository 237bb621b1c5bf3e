import type { Shop } from './shop.ts'

/**
 * A list that a subject of the server keeps beside the shop's data, by id: a payment attempt, say. Each change is a line of
 * the journal, so that a restart makes it again. `name` is the subject's alone.
 */
export function keptList<Row extends object>(shop: Pick<Shop, 'keep' | 'lists'>, name: string) {
  const rows = () => shop.lists.get(name) as ReadonlyMap<string, Row> | undefined
  return {
    get: (id: string): Row | undefined => rows()?.get(id),
    all: (): Row[] => [...(rows()?.values() ?? [])],
    /** Replaces the row whole; null drops it. */
    put: (id: string, row: Row | null): void => shop.keep({ kind: 'row', list: name, id, row }),
  }
}
