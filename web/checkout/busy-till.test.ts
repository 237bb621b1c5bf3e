/*
 * Builds a till out of its screens, on a stub client that applies commands to a local state, and
 * taps through it for random guests. `shopWith` prepares a shop, `till` joins the screens and
 * returns handles for tapping and reading, and the test compares basket, open payment, painted
 * amounts and booked row in turn. Each guest gets a new till, so no basket or page memory carries
 * over to the next.
 */
import { beforeAll, expect, test } from 'vitest'
import { clone } from '../../shared/core/json.ts'
import { sum } from '../../shared/core/money.ts'
import { applyCommand } from '../../shared/engine/apply.ts'
import type { SaleRow } from '../../shared/receipts/rows.ts'
import { amountToCollect } from '../../shared/sale/value-rows.ts'
import type { PriceList } from '../../shared/schemas/price-lists.ts'
import type { State } from '../../shared/state/model.ts'
import { busyShop, dice } from '../../shared/testing/random-day.ts'
import { command, item, NOON, run } from '../../shared/testing/shop.ts'
import { resetBasket } from '../client/basket.ts'
import type { Client, CommandOptions } from '../client/client.ts'
import { STUB_DEPS } from '../client/fake-deps.ts'
import { createPageMemory } from '../client/page-memory.ts'
import { createAttemptStore } from '../device/store/attempt-store.ts'
import { setLanguage, t } from '../i18n.ts'
import { createMoneyInHand } from '../payments/money-in-hand.ts'
import { createTipRow } from '../payments/tip-row.ts'
import { createPunchUses } from '../prepaid/punch-uses.ts'
import { createValueMethods } from '../prepaid/value-methods.ts'
import { createBasketController } from '../till/basket.ts'
import { createDiscounts } from '../till/discounts.ts'
import { createMenuSuggestUI } from '../till/menu-suggest.ts'
import { createOrderTypeUI } from '../till/order-type.ts'
import { fakeForm } from '../ui/fake-form.ts'
import { type Markup, plainText } from '../ui/html.ts'
import { createCheckoutUI } from './checkout-sheet.ts'
import type { PayExtra } from './pay-session.ts'

/**
 * Sells with everything that changes a price: punch cards, sets, groups, order types, discounts and tips. The sums on
 * screen must be those that the engine books.
 */

const GUESTS = 160
/** Each of the eight uses is worth less than a beer, and more than a set saves. */
const PASS = 224_000

const step = (itemId: string) => ({
  id: itemId,
  name: itemId,
  min: 1,
  max: 1,
  choices: [{ itemId, supplement: 0, isDefault: true as const }],
})
const targets = { itemIds: ['beer'], categoryIds: [], tags: [] }
/**
 * Eight uses for 224,000 make 28,000 each. That lies between a beer at 33,000 and the 9,450 that a
 * set saves: 21,450 + 33,000 - 45,000.
 */
const pass = { type: 'units', amountMode: 'fixed', units: 8, targets } as const
const members: Partial<PriceList> = {
  id: 'cheaper',
  name: 'Members',
  customerGroupIds: ['members'],
  rule: { percent: -10, roundTo: 100, roundMode: 'nearest' },
}

function shopWith(cashRounding: 0 | 500): State {
  const start = busyShop('standard')
  const sold = (customerId: string) =>
    command('sale.complete', {
      customerId,
      lines: [{ itemId: 'pass', quantity: 1 }],
      payments: [{ methodId: 'cash', amount: PASS }],
    })
  // The passes are sold last, as their item must exist by then. Both customers start with a pass
  // of their own. The till below reports no current shift, so the settings must not require one.
  return run(
    {
      ...start,
      settings: { ...start.settings, requireShift: false, prepaid: { enabled: true, autoRedeem: true } },
      stores: start.stores.map((store) => ({ ...store, cashRounding, tipsEnabled: true })),
      customerGroups: [{ id: 'members', name: 'Members', active: true }],
      customers: start.customers.map((row) => (row.id === 'citra' ? { ...row, groupId: 'members' } : row)),
      discounts: [{ id: 'ten', name: 'Neighbours', type: 'percent', value: 10, active: true }],
      items: [
        ...start.items,
        item('beer', 33_000),
        item('soup', 21_450),
        item('lunch', 45_000, { menu: { allocation: 'list', steps: [step('soup'), step('beer')] } }),
        item('pass', PASS, { kind: 'value', value: pass }),
      ],
    },
    command('entity.upsert', members, { entity: 'priceLists' }),
    sold('budi'),
    sold('citra'),
  )
}

function till(start: State) {
  let state = start
  let ids = 0
  let shown: Record<string, Markup> = {}
  let submit: ((form: HTMLFormElement) => unknown) | null = null
  const page = createPageMemory()
  const client = {
    get state() {
      // A getter, because the screens keep this client for good and must see the state after each
      // command, not the one at the start.
      return state
    },
    get envelope() {
      return { state, deviceId: 'till-1', receiptPrefix: 'A1', outbox: [] }
    },
    page,
    t,
    money: String,
    now: () => NOON,
    uid: () => `u${++ids}`,
    can: () => true,
    hidden: () => false,
    role: () => 'owner',
    actor: () => 'owner',
    networkDown: () => false,
    sync: async () => undefined,
    render: () => undefined,
    currentShift: () => undefined,
    errorText: (error: Error) => error.message,
    // Applies a command at once to the local state. A rehearsal runs through the engine as well,
    // so it fails with the same errors, but its result is dropped and the state stays.
    async command(type: string, data: object, { rehearse }: CommandOptions = {}) {
      const record = command(type, clone(data) as never, { id: `till-c${++ids}` })
      const next = applyCommand(state, record)
      if (!rehearse) state = next
      return record
    },
    // Keeps just the handler of the sheet opened last, which `submit` below calls in place of a
    // button.
    showModal: (_: string, _body: unknown, handler: typeof submit) => {
      submit = handler
    },
    closeModal: () => undefined,
    toast: () => undefined,
  } as unknown as Client
  const preferences = {
    phoneWidth: () => false,
    isCramped: () => false,
    defaultOrderType: () => '',
    saveDefaultOrderType: () => true,
    fastCheckout: () => false,
    saveFastCheckout: () => undefined,
  }
  const nothing = () => undefined
  const paint = (parts: typeof shown) => {
    shown = parts
  }
  const punches = createPunchUses(client, { open: nothing })
  const basket = createBasketController(client, {
    ...STUB_DEPS.basket,
    askManager: () => false,
    // Basket and order types need each other. `orderTypes` is declared further down, so it may
    // only be read inside this callback: passing its payload directly would throw, as the constant
    // isn't set yet.
    orderType: () => orderTypes.payload(),
    soldLines: punches.soldLines,
    sellValue: nothing,
    editLine: nothing,
    scheduleCart: nothing,
    resetBasket: () => resetBasket(page),
  })
  const orderTypes = createOrderTypeUI(client, { basket, preferences })
  const sets = createMenuSuggestUI(client, { basket, scheduleCart: nothing })
  const reasons = { reasonChoices: () => '' as never, readReason: () => ({ reason: 'Regular' }) as never }
  const discounts = createDiscounts(client, { ...basket, ...reasons })
  // Starts empty, since tips and value methods need the sheet of the checkout that is created with
  // this list. They are pushed into the same array afterwards, and `extras` hands it out when
  // asked.
  const extras: PayExtra[] = []
  const checkout = createCheckoutUI(client, {
    ...STUB_DEPS.checkout,
    basket,
    preferences,
    inHand: createMoneyInHand(client, createAttemptStore(undefined), STUB_DEPS.inHand),
    extras: () => extras,
    resetBasket: () => resetBasket(page),
    requireBill: () => false,
    needPrice: () => false,
    needVoidReason: () => false,
    dropPaidLines: () => {},
    settleConflict: () => false,
    pluginMethods: () => '',
    openDrawerFor: async () => ({ skipped: 'none' }),
    openShift: nothing,
    openSplit: nothing,
    takeShares: async () => 0,
    askRefundReason: nothing,
    refundPart: nothing,
    askCancelShare: nothing,
    showReceipt: nothing,
    printSale: nothing,
    view: new Proxy({} as never, {
      // Any call on the view does nothing, except `paint`, which stores the parts for `see`.
      get: (_, name) => (name === 'paint' ? paint : nothing),
    }),
  })
  const tips = createTipRow(client, checkout.sheet)
  const value = createValueMethods(client, { sheet: checkout.sheet, cards: { open: nothing }, sale: basket.safeSale })
  extras.push(...tips, value)
  // One table of all actions, so that `tap` finds them by name. If two screens used the same name,
  // the later one would win.
  const actions = Object.assign(
    {},
    ...[basket, orderTypes, sets, punches, discounts, checkout, value, ...tips].map((screen) => screen.actions),
  )
  return {
    page,
    basket,
    sets,
    tap: (action: string, dataset: Record<string, string | undefined> = {}) => actions[action]({ dataset }),
    // Being async, it turns an error thrown by the handler into a rejected promise, which the test
    // can catch as a refusal.
    submit: async () => submit?.(fakeForm({})),
    charge: () => amountToCollect(basket.safeSale()),
    session: checkout.sheet.session,
    // Reads the digits at the very end of a painted part. This works because `money` is String
    // here and adds no separators or currency; text that doesn't end in digits gives 0.
    see: (place: string) => Number(/(\d+)$/.exec(plainText(shown[place] as Markup))?.[1] ?? 0),
    sold: () => state.sales.at(-1) as SaleRow,
  }
}

// Refusals are matched against an English word below.
beforeAll(() => setLanguage('en'))

test('the total, payment and change on screen equal those of the booked sale, for random baskets', async () => {
  const { below, chance, pick } = dice(56)
  // Both shops are built once and shared by all guests, as a booking replaces only the `state`
  // inside its own till.
  const [exact, rounded] = [shopWith(0), shopWith(500)]
  const counts = { sets: 0, cards: 0, tips: 0, change: 0 }
  for (let guest = 0; guest < GUESTS; guest++) {
    const { page, basket, sets, tap, submit, charge, session, see, sold } = till(pick([exact, rounded]))
    basket.freezeCatalog()
    for (let taps = 2 + below(4); taps > 0; taps--) {
      const line = { id: `l${taps}`, itemId: pick(['beer', 'soup', 'cake']), quantity: 1 + below(2), modifierIds: [] }
      basket.putLine(line, null)
    }
    if (chance(0.3)) tap('preset-discount', { id: 'ten' })
    if (chance(0.6)) basket.sellTo(pick(['budi', 'citra']))
    if (chance(0.2)) tap('punch-off', { id: '0' })
    const [offer] = sets.candidates()
    if (offer) {
      const before = charge()
      tap('menu-convert', { id: offer.itemId })
      // The guest's number stands on both sides so that a failure shows which basket caused it.
      expect([guest, before - charge()]).toEqual([guest, offer.saving])
      counts.sets++
    }
    const due = charge()
    const priced = basket.safeSale()
    // Included charges are already part of the prices, so adding them would count them twice.
    const charges = basket.chargeList(priced).filter((row) => !('included' in row))
    expect([guest, priced.subtotal - priced.discount + sum(charges, ({ amount }) => amount)]).toEqual([guest, due])
    tap('checkout')
    const open = session()
    expect([guest, open?.total]).toEqual([guest, due])
    if (!open) continue
    for (let taps = below(5); taps > 0; taps--) {
      const action = pick(['pay-method', 'pay-amount', 'pay-tip', 'add-payment', 'pay-exact'])
      const id = action === 'pay-tip' ? pick(['2000', '5000']) : pick(['cash', 'card', 'bank'])
      // Worked out anew at each call, so that the amounts before and after a tap can be compared.
      const others = () => open.rows.filter(({ id }) => id !== open.activeId).map(({ amount }) => amount)
      const before = others()
      tap(action, { id, amount: pick(['10000', '50000', '200000']) })
      // A tip changes only its own payment.
      if (action === 'pay-tip') expect([guest, others()]).toEqual([guest, before])
    }
    tap('add-payment')
    tap('pay-exact')
    // Read before submitting, while the parts painted for this payment are still there.
    const displayed = { paid: see('.submit-amount'), change: see('#pay-due') }
    const before = page.basket
    // Only tips may be refused here, with a reason.
    const refused = await submit().then(
      () => null,
      (error: Error) => error.message,
    )
    if (refused) {
      expect([guest, refused]).toEqual([guest, expect.stringMatching(/tip/i)])
      continue
    }
    // Compares identity: a booked sale must leave a new basket object, not the one just sold.
    expect(page.basket).not.toBe(before)
    const { payments, change, tip = 0 } = sold()
    // Rows with `redeem` are paid by a card and not with money, so they are missing from the
    // amount on screen. They only count as a card used.
    const money = payments.filter((row) => row.redeem === undefined)
    // The screen shows what is handed over, so surcharge, rounding and tip are added: a row of
    // 33,200 with a rounding of -200 counts as 33,000.
    const paid = sum(money, (row) => row.amount + (row.surcharge ?? 0) + (row.rounding ?? 0)) + tip
    expect([guest, { paid, change }]).toEqual([guest, displayed])
    counts.cards += payments.length > money.length ? 1 : 0
    counts.tips += tip > 0 ? 1 : 0
    counts.change += change > 0 ? 1 : 0
  }
  // Sets, cards, tips and change must each have occurred at least nine times. Otherwise the test
  // could pass without having tried one of them.
  expect(Math.min(...Object.values(counts))).toBeGreaterThan(8)
})
