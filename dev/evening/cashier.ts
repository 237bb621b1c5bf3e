/*
 * Builds a person in layers, each made from the finished one before it: till user, table service,
 * payments, refunds. A layer is handed only what earlier layers offer, so their order matters.
 */
import type { House } from './house.ts'
import { createPayments } from './payments.ts'
import { createRefunds } from './refunds.ts'
import { createTableService } from './tables.ts'
import { createTillUser } from './till-user.ts'

/** Simulates a person at work, with their till and their guests. */
export async function createCashier(house: House, name: string) {
  const person = await createTillUser(house, name)
  const server = { ...person, ...createTableService(house, person) }
  const seller = { ...server, ...createPayments(house, server) }
  return { ...seller, ...createRefunds(house, seller) }
}
export type Cashier = Awaited<ReturnType<typeof createCashier>>
