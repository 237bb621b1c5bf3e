import { findById } from '../core/validate.ts'

interface Named {
  id: string
  name: string
}

/** How people know a shop: its id where this copy of the data lacks it, and a dash where a row names none. */
export const nameOfStore = ({ stores }: { stores?: readonly Named[] }, id: string | null | undefined): string =>
  findById(stores, id)?.name || id || '—'
