/*
 * Opens the till's sheets and submits them with plain values, then checks page memory, the
 * commands sent or the error thrown. The till helper wires a real basket, reasons, discounts, line
 * editor and basket options to one stub client. Its showModal keeps the latest sheet's markup and
 * submit handler, and submit passes a fake form to that handler. A sheet therefore has to be
 * opened first: without one, submit resolves to undefined and nothing is checked.
 */
import { beforeEach, expect, test } from 'vitest'
import type { State } from '../../shared/state/model.ts'
import { item, NOON, shop } from '../../shared/testing/shop.ts'
import type { Client, SubmitHandler } from '../client/client.ts'
import { STUB_DEPS } from '../client/fake-deps.ts'
import { createPageMemory } from '../client/page-memory.ts'
import { formatMoney, t } from '../i18n.ts'
import { fakeForm } from '../ui/fake-form.ts'
import type { Markup } from '../ui/html.ts'
import { createBasketController } from './basket.ts'
import { createBasketOptions } from './basket-options.ts'
import { createDiscounts } from './discounts.ts'
import { createTicketOps } from './line-editor.ts'
import { createReasons } from './reasons.ts'

/** Submits the till's sheets with given values, on a real basket. */
function till(more: Partial<State> = {}) {
  const page = createPageMemory()
  const sent: unknown[][] = []
  // Holds one sheet at a time. A successful save of a line closes it, after which body() gives an
  // empty text.
  let sheet: { body: string; submit: SubmitHandler | null } | null = null
  let next = 0
  const allowed = { pricing: true }
  const client = {
    state: shop(more),
    page,
    envelope: null,
    t,
    money: (amount: number) => formatMoney(amount),
    now: () => NOON,
    uid: () => `n${++next}`,
    render: () => {},
    toast: () => {},
    navigate: () => {},
    // One switch answers every permission question, so turning pricing off denies whatever is
    // asked through `can`.
    can: () => allowed.pricing,
    canView: () => false,
    roleId: () => 'owner',
    currentShift: () => undefined,
    command: async (...args: unknown[]) => sent.push(args),
    showModal: (_title: string, body: Markup, submit: SubmitHandler | null) => {
      sheet = { body: String(body), submit }
    },
    closeModal: () => {
      sheet = null
    },
  } as unknown as Client
  const basket = createBasketController(client, {
    ...STUB_DEPS.basket,
    askManager: () => false,
    orderType: () => ({}),
    soldLines: (given) => given,
    sellValue() {},
    editLine() {},
    scheduleCart() {},
    resetBasket() {},
  })
  const reasons = createReasons(client)
  const discounts = createDiscounts(client, { ...basket, ...reasons })
  const visual = { itemVisual: () => '', priceLabel: () => '' }
  // The controllers are built in this order because each takes functions of earlier ones:
  // discounts need the basket and the reasons, and the line editor needs the basket and the
  // discounts.
  const lines = createTicketOps(client, { ...basket, ...discounts, ...visual })
  const options = createBasketOptions(client, {
    basket,
    checkout() {},
    orderTypes: { optionsFields: () => null, saveOptions() {} },
    more: () => '',
  })
  // Async, so that a handler that throws at once still gives a rejected promise, which is what the
  // tests wait for.
  const submit = async (values: Parameters<typeof fakeForm>[0]) => sheet?.submit?.(fakeForm(values))
  return { page, basket, reasons, discounts, lines, options, submit, sent, allowed, body: () => sheet?.body ?? '' }
}

/**
 * The fields that line submissions here have in common. The empty discount counts as none, so no
 * reason has to be given with it.
 */
const PLAIN = { quantity: '1', discountType: 'percent', discount: '', note: '' }

const stock = { trackStock: true, variants: ['s', 'm'].map((id) => ({ id, name: id, price: 100 })) }
let shirts: ReturnType<typeof till>
beforeEach(() => {
  // Two of size s and one of size m are in stock, while the line below already holds four of size
  // s.
  shirts = till({ items: [item('shirt', 100, { ...stock, stockByStore: { main: { s: 2, m: 1 } } })] })
  // Stock fell after these were added.
  shirts.page.basket = [{ id: 'a', itemId: 'shirt', variantId: 's', quantity: 4 }]
})

// A number is the quantity expected after saving, a string is the expected error. 4 and 3 pass
// with only 2 in stock because the line held 4 before; 5 would take more than that.
test.each([
  ['accepts the same quantity', { quantity: '4', variantId: 's' }, 4],
  ['accepts a lower quantity that is still too high', { quantity: '3', variantId: 's' }, 3],
  ['refuses a higher quantity', { quantity: '5', variantId: 's' }, 'Only 2 “shirt” left in stock'],
  ['accepts another variant in stock', { quantity: '1', variantId: 'm' }, 1],
  ['refuses more of another variant than its stock', { quantity: '2', variantId: 'm' }, 'Only 1 “shirt” left in stock'],
  ['refuses a quantity of 0', { quantity: '0', variantId: 's' }, 'Quantity must be above zero.'],
])('editing a line that exceeds the stock %s', async (_name, values, expected) => {
  shirts.lines.editLine(0)
  const saved = shirts.submit({ ...PLAIN, ...values })
  if (typeof expected === 'string') await expect(saved).rejects.toThrow(expected)
  else await saved
  // After a refusal the line must still hold its earlier 4, since a failed save may not change the
  // basket.
  expect(shirts.page.basket[0]?.quantity).toBe(typeof expected === 'number' ? expected : 4)
})

test('a set menu hides deleted choices, and disables choices that are out of stock or lack a size', () => {
  const sizes = ['s', 'm'].map((id) => ({ id, name: id, price: 1 }))
  // Each entry is an item with an optional size. “gone” isn't in the catalogue, and the juice
  // choice names no size although juice has sizes.
  const picks = [['tea'], ['gone'], ['juice'], ['cola', 's'], ['cola', 'm']].map(([itemId = '', variantId]) => {
    return { itemId, supplement: 0, ...(variantId && { variantId }) }
  })
  const steps = [{ id: 'drink', name: 'Drink', min: 1, max: 1, choices: picks }]
  const { lines, body } = till({
    items: [
      item('set', 30_000, { menu: { allocation: 'list', steps } }),
      item('tea', 1),
      item('juice', 1, { variants: sizes }),
      item('cola', 1, { variants: sizes, trackStock: true, stockByStore: { main: { s: 4, m: 0 } } }),
    ],
  })
  lines.editLine(null, 'set')
  // A choice's value joins step, item and variant with bars. `drink|cola|m` followed by “disabled”
  // becomes `cola|m` with false, and a choice that isn't rendered gives no match at all.
  const offered = [...body().matchAll(/value="drink\|([^"]*)"( disabled)?/g)].map(([, choice, off]) => [choice, !off])
  expect(offered).toEqual([
    ['tea|', true],
    ['juice|', false],
    ['cola|s', true],
    ['cola|m', false],
  ])
})

test('opening the line editor freezes the prices, and a plain line merges with the next tap', async () => {
  const { page, lines, submit, basket } = till()
  lines.editLine(null, 'coffee')
  expect(page.basketCatalog).not.toBeNull()
  await submit({ ...PLAIN, quantity: '2' })
  basket.addItem('coffee')
  // 2 typed and 1 tapped make 3 on a single line. The id is still n1, the first one handed out, so
  // the tap extended the saved line.
  expect(page.basket).toEqual([{ id: 'n1', itemId: 'coffee', quantity: 3, variantId: null, modifierIds: [], note: '' }])
  expect(page.touchedLine).toBe(0)
  expect(() => lines.editLine(null, 'gone')).toThrow('Item not found.')
})

test('an open price can’t be changed without the permission for prices', async () => {
  const { page, lines, submit, allowed, body } = till({ items: [item('work', 0, { variablePrice: true })] })
  lines.editLine(null, 'work')
  await submit({ ...PLAIN, price: '75000' })
  allowed.pricing = false
  lines.editLine(0)
  expect(body()).not.toContain('name="price"')
  // The form brings no price this time, so the saved line has to carry over the 75000 from the
  // line before it.
  await submit({ ...PLAIN, quantity: '2' })
  expect(page.basket[0]).toMatchObject({ quantity: 2, price: 75_000 })
})

test('a missing open price is asked for before the payment', async () => {
  const { page, lines, submit, allowed } = till({
    items: [item('buffet', 0, { variablePrice: true }), item('tea', 5_000)],
  })
  page.basket = ['tea', 'buffet', 'buffet'].map((itemId, at) => ({ id: `${at}`, itemId, quantity: 1 }))
  const asked: boolean[] = []
  // Passes itself as the callback, so each save runs it again. It notes whether a price was still
  // missing at that moment.
  const pay = () => asked.push(lines.needPrice(pay))
  pay()
  // The first run opens the first buffet. Saving 0 leads to the second buffet, so 0 counts as a
  // price and isn't asked for again. Saving 35000 leads to a last run that finds nothing missing,
  // which makes two times true and one false.
  for (const price of ['0', '35000']) await submit({ ...PLAIN, price })
  expect([asked.sort(), page.basket.map(({ price }) => price)]).toEqual([
    [false, true, true],
    [undefined, 0, 35_000],
  ])
  page.basket = [{ id: 'a', itemId: 'buffet', quantity: 1 }]
  allowed.pricing = false
  // Without the permission there is no sheet to open, so the payment is stopped by an error
  // instead.
  expect(pay).toThrow('“buffet” has no price yet')
})

test('the line editor refuses missing options, discounts without a reason and discounts above the price', async () => {
  const options = [{ id: 'oat', name: 'Oat', price: 0 }]
  const { page, lines, submit } = till({
    items: [item('coffee', 25_000, { modifierGroupIds: ['milk'] })],
    modifierGroups: [{ id: 'milk', name: 'Milk', selection: 'single', min: 1, max: 1, options }],
  })
  lines.editLine(null, 'coffee')
  // The line is read in a fixed order: options first, then the discount. Each submission below
  // repairs the previous problem to reach the next check.
  await expect(submit(PLAIN)).rejects.toThrow('Still to choose: Milk')
  const chosen = { ...PLAIN, modifiers: ['oat'] }
  await expect(submit({ ...chosen, discount: '10' })).rejects.toThrow('Choose a reason.')
  const staff = { ...chosen, discountReason: 'discount-staff' }
  await expect(submit({ ...staff, discount: '101' })).rejects.toThrow('Maximum discount: 100%.')
  // A percentage can be judged on its own, but a fixed discount needs the price: 25001 is one more
  // than the coffee's 25000.
  await expect(submit({ ...staff, discountType: 'fixed', discount: '25001' })).rejects.toThrow(
    'DISCOUNT_EXCEEDS_AMOUNT',
  )
  await submit({ ...staff, discount: '10' })
  const discount = { type: 'percent', value: 10, name: 'Staff', reasonId: 'discount-staff' }
  expect(page.basket[0]).toMatchObject({ modifierIds: ['oat'], discount })
})

// ---------- discounts and reasons ----------

test.each([
  ['of 0 needs no reason', { value: '0' }, { type: 'percent', value: 0 }],
  ['without a reason is refused', { value: '5' }, 'Choose a reason.'],
  [
    'with an empty “Other” reason is refused',
    { value: '5', valueReason: 'other', valueReasonOther: ' ' },
    'Type the reason or pick one',
  ],
  [
    'with a typed reason is named after it',
    { value: '5', valueReason: 'other', valueReasonOther: ' Friend ' },
    { type: 'percent', value: 5, name: 'Friend' },
  ],
  [
    'on the house keeps its reason and note',
    { type: 'comp', valueReason: 'comp-staff-meal', valueNote: ' Budi ' },
    { comp: true, name: 'Staff meal', reasonId: 'comp-staff-meal', note: 'Budi' },
  ],
])('a discount %s', (_name, values, expected) => {
  // Calls discountValue directly, without a sheet. The reason and note fields are named after the
  // value field, hence valueReason and valueNote here, but discountReason in the line editor.
  const read = () => till().discounts.discountValue({ type: 'percent', ...values }, 'type', 'value')
  if (typeof expected === 'string') expect(read).toThrow(expected)
  else expect(read()).toEqual(expected)
})

test('a ticket discount replaces redeemed points, and can’t exceed the basket', async () => {
  const { page, basket, discounts, submit } = till()
  basket.addItem('coffee')
  Object.assign(page, { basketDiscount: { type: 'fixed', value: 5000 }, redeemedPoints: 5 })
  discounts.ticketDiscount()
  const fixed = { type: 'fixed', valueReason: 'discount-staff' }
  await expect(submit({ ...fixed, value: '25001' })).rejects.toThrow('larger than the amount')
  // The refused discount must leave the points alone. They go back to 0 only when a discount is
  // really saved.
  expect(page.redeemedPoints).toBe(5)
  await submit({ ...fixed, value: '2000' })
  expect(page).toMatchObject({ basketDiscount: { value: 2000, name: 'Staff' }, redeemedPoints: 0 })
  discounts.ticketDiscount()
  // An empty value removes the discount, which is then stored as the number 0 and not as an
  // object.
  await submit({ type: 'percent', value: '' })
  expect(page.basketDiscount).toBe(0)
})

test('redeeming points uses no more than the goods cost, and leaves no service charge to pay', async () => {
  const customers = [{ id: 'ana', name: 'Ana', points: 900 }]
  const settings = { ...shop().settings, pointsValue: 100 }
  const stores = shop().stores.map((store) => ({ ...store, serviceChargeRate: 10 }))
  const { page, basket, options, submit } = till({ customers, settings, stores })
  page.customerId = 'ana'
  basket.addItem('coffee')
  options.redeemPoints()
  await submit({ points: '900' })
  // 900 points at 100 each would be worth 90000, but the coffee costs 25000, so only 250 are used.
  // The service charge of 10% then adds nothing to the total of 0.
  expect([page.redeemedPoints, basket.safeSale()]).toMatchObject([250, { discount: 25_000, total: 0 }])
})

test('a saved discount is offered only if the basket’s catalogue has it', () => {
  const { page, basket, discounts, body } = till({
    discounts: [{ id: 'old', name: 'Member', type: 'percent', value: 10 }],
  })
  basket.addItem('coffee')
  // Removes the discount from the basket's frozen catalogue only; the state still has it.
  page.basketCatalog = { ...page.basketCatalog, discounts: [] }
  discounts.ticketDiscount()
  expect(body()).not.toContain('preset-discount')
  // With no lines left, the frozen catalogue no longer counts, and the discount from the current
  // state is offered again.
  page.basket = []
  discounts.ticketDiscount()
  expect(body()).toContain('preset-discount')
})

test('hiding a built-in reason doesn’t save its translated name', async () => {
  const { reasons, submit, sent } = till()
  reasons.editReason('void-entry-error')
  await submit({ name: 'Entry error', active: false })
  reasons.editReason(null, 'comp')
  await submit({ name: ' Neighbour ', active: true })
  // The second argument of each command is the row it saves. The built-in reason goes out without
  // a name, while the new one has its name trimmed and its id made from the type and the next id,
  // n1.
  expect(sent.map(([, row]) => row)).toEqual([
    { id: 'void-entry-error', active: false, known: {} },
    { id: 'comp-n1', type: 'comp', name: 'Neighbour' },
  ])
})

test('saving a line is refused if another window has sold its basket', async () => {
  const { page, lines, submit } = shirts
  // Another line goes in front, so the shirt from the setup is now at place 1.
  page.basket.unshift({ id: 'b', itemId: 'shirt', variantId: 'm', quantity: 1 })
  lines.editLine(1)
  // The new array no longer contains the line object being edited, so looking it up fails and the
  // save throws before it writes anything.
  page.basket = []
  await expect(submit({ ...PLAIN, variantId: 's' })).rejects.toThrow('sold or saved in another window')
  expect(page.basket).toEqual([])
})
