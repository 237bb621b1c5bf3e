import type { Category } from '../schemas/catalogue.ts'
import type { Item } from '../schemas/items.ts'
import type { Staff } from '../schemas/people.ts'
import type { State } from '../state/model.ts'

/** A small, believable business that a prospect tries on their own device, without a server. */

/** Every member's PIN in a demo, where there is nothing to protect. A real workspace never accepts it. */
export const DEMO_PIN = '8062'

/** Names for the demo workspace in the device's language, by key. */
export type DemoLabels = Readonly<Record<string, string>>

export const DEMO_SEED_DEFAULTS = {
  footer: 'Merci de votre visite !',
  'store.main': 'Main store',
  'store.warehouse': 'Warehouse',
  'category.drinks': 'Boissons',
  'category.retail': 'Boutique',
  'category.food': 'Cuisine',
  'item.coffee': 'Café latte',
  'item.water': 'Eau minérale',
  'item.juice': 'Jus frais',
  'item.tshirt': 'T-shirt Tobrena',
  'item.tote': 'Sac en toile',
  'item.bowl': 'Bowl du jour',
  'item.cake': 'Gâteau maison',
  'item.fruit': 'Fruits au poids',
  'modifier.oat': 'Lait avoine',
} as const

type SeedKey = keyof typeof DEMO_SEED_DEFAULTS

/** The names in the device's language, from the interface's own texts. */
export function demoSeedLabels(t: (key: `demo.seed.${SeedKey}`) => string): DemoLabels {
  const keys = Object.keys(DEMO_SEED_DEFAULTS) as SeedKey[]
  return Object.fromEntries(keys.map((key) => [key, t(`demo.seed.${key}`)]))
}

const CATEGORIES = [
  ['drinks', '#e2eadb'],
  ['retail', '#e9dfcf'],
  ['food', '#f1dfd4'],
] as const

const ITEMS = [
  ['coffee', 35_000, 10_000, 'drinks', '\u2615'],
  ['water', 15_000, 5_000, 'drinks', '\u{1F4A7}'],
  ['juice', 40_000, 12_000, 'drinks', '\u{1F34A}'],
  ['tshirt', 150_000, 60_000, 'retail', '\u{1F455}'],
  ['tote', 85_000, 30_000, 'retail', '\u{1F45C}'],
  ['bowl', 65_000, 22_000, 'food', '\u{1F957}'],
  ['cake', 35_000, 10_000, 'food', '\u{1F370}'],
  ['fruit', 40_000, 15_000, 'food', '\u{1F96D}'],
] as const

/** Lets a prospect try a barcode scanner. */
const WATER_BARCODE = '5901234123457'

const staffMember = (id: string, name: string): Staff => ({ id, name, role: id, pin: DEMO_PIN, active: true })

/** Turns a new business into the demo's, with names as the device gives them. */
export function demoWorkspace(state: State, labels: DemoLabels): State {
  const label = (key: SeedKey) => labels[key] || DEMO_SEED_DEFAULTS[key]
  const categories = CATEGORIES.map(([id, color]): Category => ({ id, name: label(`category.${id}`), color }))
  const items = ITEMS.map(
    ([id, price, cost, categoryId, emoji]): Item => ({
      id,
      name: label(`item.${id}`),
      price,
      cost,
      categoryId,
      emoji,
      sku: id.toUpperCase(),
      barcode: id === 'water' ? WATER_BARCODE : '',
      active: true,
      trackStock: true,
      soldByWeight: id === 'fruit',
      stockByStore: { main: 50, warehouse: 100 },
      variants: [],
      modifiers: id === 'coffee' ? [{ id: 'oat', name: label('modifier.oat'), price: 5000 }] : [],
      taxIds: [],
    }),
  )
  return {
    ...state,
    settings: {
      ...state.settings,
      businessName: 'Tobrena Demo',
      pointsValue: 1000,
      blindClose: true,
      receiptFooter: label('footer'),
    },
    stores: [
      ...state.stores.map((store) => ({ ...store, name: label('store.main') })),
      { id: 'warehouse', name: label('store.warehouse'), active: true },
    ],
    categories,
    items,
    customers: [
      {
        id: 'member',
        name: 'Member',
        email: '',
        phone: '',
        note: '',
        points: 100,
        visits: 0,
        totalSpent: 0,
        active: true,
      },
    ],
    staff: [staffMember('owner', 'Owner'), staffMember('cashier', 'Cashier'), staffMember('stock', 'Stock')],
  }
}
