import { findById } from '../core/validate.ts'

interface Named {
  id: string
  name: string
}

/** Returns the id if this device doesn't have the shop, and a dash without an id. */
export const nameOfStore = ({ stores }: { stores?: readonly Named[] }, id: string | null | undefined): string =>
  findById(stores, id)?.name || id || '—'
