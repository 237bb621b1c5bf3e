/*
 * Fills a demo shop with cake orders and names the steps that lead to each picture of them.
 * `addDemoOrders` sends its commands one after another, because later ones refer to records made
 * by earlier ones: the deposit policy, then a customer, then that customer's order. The scenes
 * reach those records by id, so the ids in the step lists and in the order table have to stay
 * equal.
 */
import { attachCustomer } from '../web/client/basket.ts'
import type { Client } from '../web/client/client.ts'

/** A small bakery before Saturday: cakes to make, some paid ahead, and one that nobody came for. */

const ORDERS = ['navigate:orders', 'order-filter:all']
/**
 * The id after the colon is that of Rina's row in `DEMO_ORDERS`. Changing it in one place only
 * would leave the scenes that open this order without a target.
 */
const RINA = 'order-open:o-4f21c8'

/**
 * Steps run from general to specific: the list is opened, then an order, then one of its dialogs.
 * `order-customer` goes through the customer page, whose id is the order's id with `c-` in front,
 * as `addDemoOrders` builds it.
 */
export const ORDER_SCENES: Readonly<Record<string, readonly string[]>> = {
  'orders-all': ORDERS,
  order: [...ORDERS, RINA],
  'order-ready': [...ORDERS, 'order-open:o-a1d940'],
  'order-cancel': [...ORDERS, RINA, 'order-cancel'],
  'order-deposit': [...ORDERS, RINA, 'order-deposit'],
  'order-voucher': [...ORDERS, RINA, 'order-voucher'],
  'order-pickup': [...ORDERS, RINA, 'order-pickup'],
  'order-customer': ['navigate:customers', 'customer-detail:c-o-4f21c8'],
  'order-new': ['.item-card:nth-child(3)', '.item-card:nth-child(4)', 'order-create'],
}

/**
 * `as const` keeps values such as `percent` and `keep` as literal types instead of widening them
 * to string. The `id` is used again as the default policy.
 */
const CAKES = {
  id: 'cake-30',
  name: 'Kue pesanan: DP 30%',
  deposit: { type: 'percent', value: 30, min: 0 },
  required: false,
  refundWindowHours: 24,
  beforeWindow: 'refund',
  afterWindow: { outcome: 'keep', percent: 50 },
  noShow: { outcome: 'keep', percent: 50 },
} as const

/**
 * Milliseconds in an hour. An order due in 3 hours lies 10,800,000 ms after the client's current
 * time.
 */
const HOUR = 3_600_000

/** Due in so many hours, with a deposit of `paid`. */
const DEMO_ORDERS: ReadonlyArray<readonly [id: string, name: string, hours: number, cakes: number, paid: number]> = [
  ['o-a1d940', 'Dewi Lestari', 1, 1, 0],
  ['o-4f21c8', 'Rina Kusumawati', 3, 4, 50_000],
  ['o-b52f07', 'Panitia Natal Gereja Kristen Protestan di Bali, jemaat Sanur', 4, 40, 500_000],
  ['o-d30b92', 'Ketut Sariani', 24, 2, 0],
  ['o-e7715a', 'Hartono Wijaya', 26, 12, 0],
  ['o-1b90d7', 'Klinik Gigi Senyum', 72, 6, 0],
  ['o-38d47c', 'Villa Kelapa', 144, 30, 300_000],
]

/**
 * Expects a client whose active store is already set, since the orders are booked there. It ends
 * by attaching Rina to the current basket and drawing the page again.
 */
export async function addDemoOrders(client: Client): Promise<void> {
  const { command, page, state } = client
  const orders = { enabled: true, layaway: true, policies: [CAKES], defaultPolicyId: CAKES.id }
  await command('settings.update', { orders })
  const storeId = page.activeStore
  // Uses the shop's first payment method of type cash, and the id `cash` if there is none.
  const methodId = state.paymentMethods.find(({ type }) => type === 'cash')?.id ?? 'cash'
  for (const [id, name, hours, quantity, amount] of DEMO_ORDERS) {
    const customerId = `c-${id}`
    await command('entity.upsert', { id: customerId, name, phone: '0812 4407 1925' }, { entity: 'customers' })
    const deposit = {
      id: `d-${id}`,
      amount,
      payments: [{ methodId, amount }],
      shiftId: client.currentShift()?.id ?? null,
    }
    // The deposit is included only if the amount is above zero and a shift is open. Dewi's 0
    // therefore gives an order without the key, and Rina's 50,000 is left out as well when no
    // shift is open.
    await command('engagement.save', {
      id,
      kind: 'order',
      customerId,
      storeId,
      note: 'Tulisan: Selamat ulang tahun Kakak Bima ke-7. Tanpa kacang!',
      dueAt: new Date(Date.parse(client.now()) + hours * HOUR).toISOString(),
      lines: [{ itemId: 'cake', quantity }],
      ...(amount > 0 && client.currentShift() && { deposit }),
    })
  }
  // Comes after the loop because the order must exist before its status can change. This is the
  // order that the `order-ready` scene opens.
  await command('engagement.status', { id: 'o-a1d940', status: 'ready' })
  attachCustomer(page, 'c-o-4f21c8')
  client.render()
}
