import type { DeviceProfile } from '../../shared/access/device-profile.ts'
import type { BasketLine, SaleLine } from '../../shared/sale/rows.ts'
import type { State } from '../../shared/state/model.ts'
import type { Dice } from '../../shared/testing/random-day.ts'
import { shop } from '../../shared/testing/shop.ts'
import type { Hand } from './hand.ts'

/** A shop as its owner has set it up, before its first evening. */

export const PEOPLE = ['ana', 'budi', 'citra', 'mila']
/** Runs the shop. */
export const MANAGER = 'mila'

/** A dish as somebody orders it, or as it stands on a receipt. */
export type Had = Pick<BasketLine, 'itemId' | 'quantity'> &
  Partial<Pick<BasketLine, 'variantId' | 'modifierIds' | 'choices'> & Pick<SaleLine, 'menu'>>

/** Something to order. */
export interface Dish {
  id: string
  /** Answers what its card asks, as a guest wants it. */
  choose?(hand: Hand, draw: Dice): Promise<void>
  /** What the menu says that such a line costs, before taxes and service: its receipt says the same. */
  costs(line: SaleLine): number
  /** What is gone from the shelves then, and how much of it, where that is something else than the dish. */
  takes?(line: Had): Array<[what: string, quantity: number]>
}

/** How guests pay. */
export interface Way {
  /** The shop's name for it, or the till's own for what was paid ahead. */
  id: string
  /** Answers what it asks, such as which card. */
  choose?(hand: Hand, draw: Dice): Promise<void>
}
/** Money changes hands for these. What is paid in any other way was paid before, or will be later. */
export const MONEY: readonly Way[] = [{ id: 'cash' }, { id: 'qris' }, { id: 'card' }, { id: 'terminal' }]

export interface Shop {
  state: State
  menu: Dish[]
  ways: Way[]
  /** What payments ask beside money, its cashier answers. */
  answers: Array<(hand: Hand, table: string, draw: Dice) => Promise<void>>
  /** What guests have with it beside money when the evening begins; less than nothing is owed. */
  kept: Map<string, number>
  /** Of the cards that guests carry. */
  codes: string[]
  /** Who has something else than a till, and what. */
  devices: Map<string, DeviceProfile>
  /** No till dies and no network drops there: whatever goes wrong is the program's own doing. */
  isCalm: boolean
}

/** Nobody hands over less. */
export const coinOf = ({ state }: Shop): number => state.stores[0]?.cashRounding || 1
/** A bank rounds its fee. Where a payment is divided, it does so for each part. */
export const feeCoins = ({ state }: Shop): number => (state.paymentMethods.some((row) => row.surchargePercent) ? 2 : 0)
/** What was left for an order that is handed over now. Where nobody orders ahead, a deposit pays like a balance. */
export const aheadIn = ({ state }: Shop) => (state.settings.orders?.enabled ? 'value:deposit' : undefined)

/** The agency pays for some of their guests. */
export const ROOMS = ['Villa 1', 'Villa 2', 'Villa 3', 'Agency']
export const roomIn = (text: string) => ROOMS.find((room) => text.includes(room))

const person = (id: string, role: string) => ({ id, name: id, role, active: true })

export const newShop = (isCalm: boolean): Shop => ({
  isCalm,
  menu: [],
  ways: [...MONEY],
  answers: [],
  kept: new Map(),
  codes: [],
  devices: new Map(),
  state: shop({
    settings: { onboarding: 'skipped', requireShift: true } as never,
    stores: [{ id: 'main', name: 'Main', tipsEnabled: true }],
    staff: [person('owner', 'owner'), ...PEOPLE.map((id) => person(id, id === MANAGER ? 'manager' : 'cashier'))],
    items: [],
    customers: ['Sari', 'Wayan', 'Rina', 'Joko', 'Dewi', 'Made', 'Tari', 'Putu'].map((name) => ({
      id: name.toLowerCase(),
      name,
    })),
    paymentMethods: [
      { id: 'cash', name: 'Cash', type: 'cash', active: true },
      { id: 'qris', name: 'QRIS', type: 'qris', active: true },
      { id: 'card', name: 'EDC', type: 'card', active: true },
      { id: 'terminal', name: 'Terminal', type: 'card', provider: 'fake', active: true },
    ],
  }),
})
