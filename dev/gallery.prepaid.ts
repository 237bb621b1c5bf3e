/*
 * Prepares a shop that sells value in advance and gives one customer some of each kind: a pass
 * partly used, a gift card, a balance, an issued amount with an expiry date and a deposit.
 * `addDemoPrepaid` first switches the features on, then saves the items and the customer, and only
 * then sells, since the sales refer to those ids. The scenes find the same items and customer
 * through selectors and action steps.
 */
import { cardRef } from '../shared/value/cards.ts'
import { attachCustomer } from '../web/client/basket.ts'
import type { Client } from '../web/client/client.ts'

/** A studio: classes, a pass for ten of them, balances and gift cards, some half spent. */

const GIFT_CODE = 'K7M2Q4WX9B1T7Q4M'
/**
 * Puts a class and a tea in the basket before checkout. The card scene continues from here by
 * choosing a payment method.
 */
const PAY = ['.item-card[data-id="class"]', '.item-card[data-id="tea"]', 'checkout']

/**
 * `sariani` is the customer id that `addDemoPrepaid` saves and sells to, so the steps depend on
 * that function having run.
 */
const SARIANI = ['navigate:customers', 'customer-detail:sariani']
const OFFICE = ['[data-family="accounts"]', 'navigate:prepaid']

export const PREPAID_SCENES: Readonly<Record<string, readonly string[]>> = {
  'prepaid-till': ['.item-card[data-id="class"]', '.item-card[data-id="tea"]'],
  'prepaid-sell': ['.item-card[data-id="gift"]'],
  'prepaid-pass': ['.item-card[data-id="class"]', '.item-card[data-id="pass"]'],
  'prepaid-pay': PAY,
  'prepaid-card': [...PAY, '.method[data-id="value:card"]'],
  'prepaid-receipt': [
    '.item-card[data-id="pass"]',
    '#modal-form [type="submit"]',
    'checkout',
    '#modal-form [type="submit"]',
  ],
  'prepaid-check': ['till-more', 'card-check'],
  'prepaid-batch': ['till-more', 'card-check', 'card-batch'],
  'prepaid-customer': SARIANI,
  'prepaid-deposit': [...SARIANI, 'deposit-take'],
  'prepaid-back': [...SARIANI, 'deposit-refund'],
  'prepaid-lot': [...OFFICE, 'prepaid-adjust'],
  'prepaid-item': [...OFFICE, 'prepaid-item'],
}

/**
 * Milliseconds in a day; the 20 days used below come to 1,728,000,000 ms.
 */
const DAY = 86_400_000

/**
 * Commands are awaited in turn. With `requireShift` set to false at the start, the sales below
 * don't depend on an open shift.
 */
export async function addDemoPrepaid(client: Client): Promise<void> {
  const { command, page, state } = client
  await command('settings.update', {
    requireShift: false,
    prepaid: { enabled: true, storeCredit: true },
    giftcards: { enabled: true },
  })
  await command('entity.upsert', { id: 'tab', name: 'Tagihan', type: 'account' }, { entity: 'paymentMethods' })
  await command('account.open', { id: 'acme', kind: 'company', label: 'PT Rimba Raya' })
  // `fields` is spread last, so a caller can override the defaults as well as add keys. The
  // promise is returned without waiting, which leaves the `await` to the caller.
  const saveItem = (id: string, name: string, price: number, fields: object = {}) =>
    command('entity.upsert', { id, name, price, active: true, trackStock: false, ...fields }, { entity: 'items' })
  // Here too the caller's fields win: the gift card passes `amountMode: 'free'` and so replaces
  // `fixed`, while the pass and the balance keep it.
  const valueFields = (fields: object) => ({ kind: 'value', value: { amountMode: 'fixed', ...fields } })
  // Ties the pass to the class alone, which is why the tea isn't covered by it.
  const targets = { itemIds: ['class'], categoryIds: [], tags: [] }
  await saveItem('class', 'Kelas yoga 60 menit', 150_000)
  await saveItem('tea', 'Teh jahe', 25_000)
  await saveItem('pass', '10 × kelas yoga', 1_200_000, valueFields({ type: 'units', units: 10, targets }))
  await saveItem('balance', 'Saldo 500 ribu', 500_000, valueFields({ type: 'stored' }))
  // The price is 0 because the amount is chosen at the sale. The 250,000 used below lies between
  // `min` and `max`.
  await saveItem('gift', 'Kartu hadiah Senja', 0, {
    ...valueFields({ type: 'giftcard', amountMode: 'free', min: 50_000, max: 2_000_000 }),
    variablePrice: true,
  })
  await command(
    'entity.upsert',
    { id: 'sariani', name: 'Ketut Sariani', phone: '0812 3711 4402' },
    { entity: 'customers' },
  )
  const methodId = state.paymentMethods.find(({ type }) => type === 'cash')?.id ?? ''
  const cash = (amount: number) => [{ methodId, amount }]
  const storeId = page.activeStore
  // Unless payments are given, the full amount is paid in cash. The cast to `never` turns off type
  // checking of the command's data, so a misspelt field here won't be reported by the compiler.
  const sell = (lines: object[], amount: number, payments: object[] = cash(amount)) =>
    command('sale.complete', { customerId: 'sariani', storeId, lines, payments } as never)
  const line = (itemId: string, fields: object = {}) => ({ itemId, quantity: 1, ...fields })
  await sell([line('pass')], 1_200_000)
  // Redeems four classes from the pass of ten sold just before, so the order of these two sales
  // matters. The empty list is passed explicitly; the default would add a cash payment of 0.
  await sell([line('class', { redeem: {}, quantity: 4 })], 0, [])
  await sell([line('gift', { price: 250_000, code: cardRef(GIFT_CODE) })], 250_000)
  await sell([line('balance')], 500_000)
  const expiresAt = new Date(Date.parse(client.now()) + 20 * DAY).toISOString()
  await command('prepaid.issue', {
    customerId: 'sariani',
    amount: 415_000,
    payments: cash(415_000),
    storeId,
    expiresAt,
  })
  const reference = 'Kue ulang tahun 24 Des'
  await command('deposit.take', { customerId: 'sariani', amount: 300_000, payments: cash(300_000), storeId, reference })
  // The records are complete by now. Without access to the till, attaching a customer to its
  // basket and drawing again are skipped.
  if (!client.canView('pos')) return
  attachCustomer(page, 'sariani')
  client.render()
}
