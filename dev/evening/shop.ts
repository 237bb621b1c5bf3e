import type { DeviceProfile } from '../../shared/access/device-profile.ts'
import type { SaleLine } from '../../shared/sale/rows.ts'
import type { State } from '../../shared/state/model.ts'
import type { Dice } from '../../shared/testing/random-day.ts'
import { shop } from '../../shared/testing/shop.ts'
import type { Hand } from './hand.ts'

/** A shop as its owner has set it up, before its first evening. */

export const PEOPLE = ['ana', 'budi', 'citra', 'mila']
/** Runs the shop. */
export const MANAGER = 'mila'

/** Something to order. */
export interface Dish {
  id: string
  /** Answers what its card asks, as a guest wants it. */
  choose?(hand: Hand, draw: Dice): Promise<unknown>
  /** What the menu says that such a line costs, before taxes and service: its receipt says the same. */
  costs(line: SaleLine): number
}

/** Money changes hands for these, by the names that tills show. What is paid in any other way was paid before, or will be later. */
export const WAYS: Readonly<Record<string, string>> = { Cash: 'cash', QRIS: 'qris', EDC: 'card', Terminal: 'terminal' }
export const MONEY = Object.values(WAYS)

export interface Shop {
  state: State
  menu: Dish[]
  /** What is asked before a payment opens, its cashier answers. */
  answers: Array<(hand: Hand) => Promise<unknown>>
  /** What guests may have with it beside money, as its tills name it. */
  values: Map<string, string>
  /** Who has something else than a till, and what. */
  devices: Map<string, DeviceProfile>
  /** No till dies and no network drops there: whatever goes wrong is the program's own doing. */
  isCalm: boolean
  /** Its server is somebody else's, and knows only what any of them does. */
  isPlain: boolean
}

const person = (id: string, role: string) => ({ id, name: id, role, active: true })

export const newShop = (isCalm: boolean, isPlain: boolean): Shop => ({
  isCalm,
  isPlain,
  menu: [],
  answers: [],
  values: new Map(),
  devices: new Map(),
  state: shop({
    settings: { onboarding: 'skipped', requireShift: true, receiptLanguage: 'en' } as never,
    stores: [{ id: 'main', name: 'Main', tipsEnabled: true }],
    staff: [person('owner', 'owner'), ...PEOPLE.map((id) => person(id, id === MANAGER ? 'manager' : 'cashier'))],
    items: [],
    customers: ['Sari', 'Wayan', 'Rina', 'Joko', 'Dewi', 'Made'].map((name) => ({ id: name.toLowerCase(), name })),
    paymentMethods: [
      { id: 'cash', name: 'Cash', type: 'cash', active: true },
      { id: 'qris', name: 'QRIS', type: 'qris', active: true },
      { id: 'card', name: 'EDC', type: 'card', active: true },
      { id: 'terminal', name: 'Terminal', type: 'card', provider: 'fake', active: true },
    ],
  }),
})
