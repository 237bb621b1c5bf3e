/*
 * Sets up a shop that sells prepaid value and builds the commands and lines to buy, spend and
 * refund it. A test starts from the studio state, passes lines and payments to a builder, and
 * applies the command that comes back.
 */
import type { Item, ValueConfig } from '../schemas/items.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { cardRef } from '../value/cards.ts'
import { command, item, shop } from './shop.ts'

/** A studio that sells classes, passes for them, balances and gift cards. */

export const valueItem = (id: string, price: number, value: Partial<ValueConfig> & Pick<ValueConfig, 'type'>): Item =>
  item(id, price, { kind: 'value', value: { amountMode: 'fixed', ...value } })

/**
 * Shared by the pass, the voucher and `yoga`, so these three all cover the class and not the tea.
 */
const TARGETS = { itemIds: ['class'], categoryIds: [], tags: [] }

/**
 * Fixed amounts are the default of `valueItem`. The balance costs 90,000 and holds 100,000, while
 * the gift card leaves its amount open between the two limits.
 */
export const STUDIO: Partial<State> = {
  settings: {
    prepaid: { enabled: true, rechargeBonus: true, storeCredit: true },
    giftcards: { enabled: true },
  } as State['settings'],
  customers: [
    { id: 'sari', name: 'Sari' },
    { id: 'budi', name: 'Budi' },
  ],
  items: [
    item('class', 50_000),
    item('tea', 15_000),
    valueItem('pass', 95_000, { type: 'units', units: 10, targets: TARGETS }),
    valueItem('voucher', 50_000, { type: 'units', units: 1, bearer: true, targets: TARGETS }),
    valueItem('balance', 90_000, { type: 'stored', facial: 100_000 }),
    valueItem('yoga', 80_000, { type: 'stored', targets: TARGETS }),
    valueItem('gift', 0, { type: 'giftcard', amountMode: 'free', min: 10_000, max: 1_000_000 }),
  ],
}

/**
 * Overrides replace whole fields, so passing `settings` drops the prepaid and gift card settings
 * above.
 */
export const studio = (overrides: Partial<State> = {}): State => shop({ ...STUDIO, ...overrides })

/**
 * The two codes differ in their last character alone.
 */
export const GIFT = cardRef('0123456789ABCDEF')
export const OTHER_GIFT = cardRef('0123456789ABCDEG')

/**
 * `at` and `deviceId` go to the command itself. The rest goes into its data, so `id` is the sale's
 * and not the command's.
 */
interface SaleOptions {
  id?: string
  customerId?: string | null
  at?: string
  deviceId?: string
}

/** A sale of lines such as `pass`, or `[{ itemId: 'gift', price: 100_000, code }]`, with its payments. */
export function sell(
  lines: ReadonlyArray<string | object>,
  payments: readonly object[] | number,
  options: SaleOptions = {},
): Command {
  const { at, deviceId, ...data } = options
  return command(
    'sale.complete',
    {
      customerId: 'sari',
      ...data,
      lines: lines.map((line) => ({ quantity: 1, ...(typeof line === 'string' ? { itemId: line } : line) })),
      payments: typeof payments === 'number' ? [{ methodId: 'cash', amount: payments }] : payments,
    },
    { ...(at && { at }), ...(deviceId && { deviceId }) },
  )
}

/**
 * `overrides` can add fields or replace the method.
 */
export const balancePayment = (amount: number, overrides: object = {}) => ({
  methodId: 'value:prepaid',
  amount,
  ...overrides,
})
/**
 * Uses the first card unless the test gives another code.
 */
export const giftCardLine = (price: number, code = GIFT) => ({ itemId: 'gift', price, code })
/** A line that a punch card pays. */
export const passLine = (itemId: string, overrides: object = {}) => ({ itemId, redeem: {}, ...overrides })

export const refundLines = (
  saleId: string,
  lines: Array<[lineId: number, quantity: number]>,
  overrides: Command['data'] = {},
) =>
  command('sale.refund', {
    saleId,
    reason: 'Changed plans',
    lines: lines.map(([lineId, quantity]) => ({ lineId, quantity })),
    ...overrides,
  })
