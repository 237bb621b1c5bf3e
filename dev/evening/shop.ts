import type { DeviceProfile } from '../../shared/access/device-profile.ts'
import type { SaleLine } from '../../shared/sale/rows.ts'
import type { State } from '../../shared/state/model.ts'
import type { Dice } from '../../shared/testing/random-day.ts'
import { shop } from '../../shared/testing/shop.ts'
import type { Hand } from './hand.ts'

/** A shop before its first evening. */

export const PEOPLE = ['ana', 'budi', 'citra', 'mila']
export const MANAGER = 'mila'

export interface Dish {
  id: string
  /** Fills in the sheet that opens when the dish is tapped. */
  choose?(hand: Hand, draw: Dice): Promise<unknown>
  /** The price of a line on the menu, before taxes and service. */
  linePrice(line: SaleLine): number
}

/** Payment methods that move money now, by their names on the till. All others were paid before, or will be later. */
export const METHODS_BY_NAME: Readonly<Record<string, string>> = {
  Cash: 'cash',
  QRIS: 'qris',
  EDC: 'card',
  Terminal: 'terminal',
}
export const MONEY_METHODS = Object.values(METHODS_BY_NAME)

export interface Shop {
  state: State
  menu: Dish[]
  /** Fill in what the till asks before a payment opens. */
  paymentQuestions: Array<(hand: Hand) => Promise<unknown>>
  /** Methods that use a balance or an account, by their names on the till. */
  valueMethods: Map<string, string>
  /** Device profiles of the people who don't have a till. */
  devices: Map<string, DeviceProfile>
  /** No till crashes and no network fails, so that every fault is the program's own. */
  isCalm: boolean
  /** The shop server is a third party's, which knows only what every server does. */
  isPlain: boolean
}

const staffMember = (id: string, role: string) => ({ id, name: id, role, active: true })

export const newShop = (isCalm: boolean, isPlain: boolean): Shop => ({
  isCalm,
  isPlain,
  menu: [],
  paymentQuestions: [],
  valueMethods: new Map(),
  devices: new Map(),
  state: shop({
    ...(isPlain && { thirdParty: true }),
    settings: { onboarding: 'skipped', requireShift: true, receiptLanguage: 'en' } as never,
    stores: [{ id: 'main', name: 'Main', tipsEnabled: true }],
    staff: [
      staffMember('owner', 'owner'),
      ...PEOPLE.map((id) => staffMember(id, id === MANAGER ? 'manager' : 'cashier')),
    ],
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
