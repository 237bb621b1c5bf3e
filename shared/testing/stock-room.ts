/*
 * Sets up a small shop with stock and gives tests short ways to act in it as a certain member of
 * staff. Overrides replace whole lists, so a test that passes `items` loses all the goods defined
 * here. The builders return commands without applying them, and stock can be read from the state
 * afterwards. Times count in minutes from 01:00 UTC, so `NOON` in shop.ts is minute 180 on this
 * scale.
 */
import { findById } from '../core/validate.ts'
import type { Item } from '../schemas/items.ts'
import type { State } from '../state/model.ts'
import { stockOf } from '../stock/ledger.ts'
import { command, item, shop } from './shop.ts'

/** Two shops and a depot with a manager, two members of staff who count, and a few goods. */
export const stockRoom = (overrides: Partial<State> = {}): State =>
  shop({
    stores: [
      { id: 'main', name: 'Sanur' },
      { id: 'ubud', name: 'Ubud' },
      { id: 'depot', name: 'Depot' },
    ],
    staff: [
      { id: 'owner', name: 'Owner', role: 'owner', active: true },
      { id: 'mia', name: 'Mia', role: 'manager', active: true },
      { id: 'ana', name: 'Ana', role: 'cashier', active: true },
      { id: 'budi', name: 'Budi', role: 'stock', active: true },
    ],
    suppliers: [{ id: 'agung', name: 'Agung' }],
    categories: [{ id: 'bar', name: 'Bar' }],
    items: [
      item('beer', 40_000, {
        trackStock: true,
        categoryId: 'bar',
        cost: 20_000,
        stockByStore: { main: 12, ubud: 0 },
        unit: 'bottle',
        units: [{ id: 'crate', name: 'Crate', factor: 12, sellable: false, purchasable: true, active: true }],
      }),
      item('rice', 15_000, { trackStock: true, soldByWeight: true, cost: 10_000, stockByStore: { main: 5 } }),
      item('shirt', 90_000, {
        trackStock: true,
        cost: 40_000,
        stockByStore: { main: { s: 4, m: 6 } },
        variants: ['s', 'm'].map((id) => ({ id, name: id.toUpperCase(), price: 90_000 })),
      }),
      item('lesson', 100_000),
    ],
    ...overrides,
  })

/** A photo as a data URL. Different letters give different photos. */
export const photo = (letter = 'A'): string => `data:image/jpeg;base64,${letter.repeat(40)}`

/** The time `value` minutes after 01:00 UTC. */
export const minute = (value: number): string => new Date(Date.UTC(2026, 2, 2, 1, value)).toISOString()

/** A command by a staff member. `at` is in minutes after 01:00 UTC. */
export const staffCommand = (actor: string, type: string, data: object, at = 0) =>
  command(type, { ...data }, { actor, at: minute(at), deviceId: `phone-${actor}` })

/**
 * The item must exist. Shirts are kept by size, so they need a variant: `main` starts with 4 of
 * `s` and 6 of `m`.
 */
export const stockIn = (state: State, itemId: string, storeId = 'main', variantId?: string): number =>
  stockOf(findById(state.items, itemId) as Item, storeId, variantId)

/**
 * Acts as the manager. The overrides come last, so a test can replace the decision or add fields.
 */
export const approveDocument = (id: string, at: number, overrides: object = {}) =>
  staffCommand('mia', 'staff.document.review', { id, decision: 'apply', ...overrides }, at)

/**
 * Acts as the cashier and pays a fixed amount in cash whatever the goods cost, so the total has to
 * stay within 9,000,000, such as 90 lessons at 100,000.
 */
export const sellItem = (itemId: string, quantity: number, at: number) =>
  staffCommand(
    'ana',
    'sale.complete',
    { lines: [{ itemId, quantity }], payments: [{ methodId: 'cash', amount: 9_000_000 }] },
    at,
  )
