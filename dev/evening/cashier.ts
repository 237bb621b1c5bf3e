import { createAtTill } from './at-till.ts'
import type { House } from './house.ts'
import { createTables } from './tables.ts'

/** Somebody at work, with their guests. */
export async function createCashier(house: House, name: string) {
  const person = await createAtTill(house, name)
  return { ...person, ...createTables(house, person) }
}
export type Cashier = Awaited<ReturnType<typeof createCashier>>
