import { createAtTill } from './at-till.ts'
import { createGivingBack } from './giving-back.ts'
import type { House } from './house.ts'
import { createPaying } from './paying.ts'
import { createTables } from './tables.ts'

/** Somebody at work, with their till and their guests. */
export async function createCashier(house: House, name: string) {
  const person = await createAtTill(house, name)
  const server = { ...person, ...createTables(house, person) }
  const seller = { ...server, ...createPaying(house, server) }
  return { ...seller, ...createGivingBack(house, seller) }
}
export type Cashier = Awaited<ReturnType<typeof createCashier>>
