/*
 * Drives the checkout sheet against the real command engine without a browser, and checks the
 * money that ends up booked. The `till` helper wires the sheet, the money in hand, the provider
 * row and the proof row to a fake client and view, and keeps the state, the clock, the last
 * painted parts and an event log in closure variables. A test taps, types and confirms as a
 * cashier would, reads the screen back as text, and compares the commands sent, the log and the
 * last sale. The checkout tap has to come first, because the submit handler and the input
 * listeners arrive with the opened sheet. Changes from another till replace the same state without
 * telling the sheet, so a test triggers the sync itself when the sheet should notice.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import type { EngineError } from '../../shared/core/errors.ts'
import { sum } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import { applyCommand } from '../../shared/engine/apply.ts'
import type { SaleRow } from '../../shared/receipts/rows.ts'
import type { OrderType } from '../../shared/schemas/order-types.ts'
import type { PaymentMethod } from '../../shared/schemas/payment-methods.ts'
import type { Approval, ClientCommand } from '../../shared/state/command.ts'
import type { State } from '../../shared/state/model.ts'
import { dice } from '../../shared/testing/random-day.ts'
import { command, item, NOON, openShift, run, shop } from '../../shared/testing/shop.ts'
import { ticketDue } from '../../shared/tickets/payments.ts'
import { type PickupLine, resetBasket, startNewOrder } from '../client/basket.ts'
import type { Client, CommandOptions, SheetListener, SheetOptions } from '../client/client.ts'
import { STUB_DEPS } from '../client/fake-deps.ts'
import { createPageMemory } from '../client/page-memory.ts'
import type { Envelope } from '../device/envelope.ts'
import { createAttemptStore } from '../device/store/attempt-store.ts'
import { setLanguage, t } from '../i18n.ts'
import { createMoneyInHand } from '../payments/money-in-hand.ts'
import { createProviderRow, type ProviderDeps } from '../payments/provider-row.ts'
import { createRowProof } from '../payments/row-proof.ts'
import { type Markup, plainText } from '../ui/html.ts'
import { createCheckoutUI } from './checkout-sheet.ts'
import type { PayExtra } from './pay-session.ts'
import type { PayView } from './pay-view.ts'
import { externalRefField } from './sheet-body.ts'
import { splitEvenly } from './split-draft.ts'
import { createTicketShares } from './ticket-shares.ts'

/**
 * The id doubles as the name, so an expected message such as "A proof photo is required for edc."
 * can be written from the id alone. The fee is zero unless a test is about fees.
 */
const method = (id: string, type: PaymentMethod['type'], surchargePercent = 0): PaymentMethod => ({
  id,
  name: id,
  type,
  active: true,
  surchargePercent,
})
/**
 * The fake camera returns this same constant, so a test can compare the booked photo by value. Its
 * content is filler after a JPEG data prefix, and the tests never look at the picture itself.
 */
const PHOTO = `data:image/jpeg;base64,${'A'.repeat(200)}`
/**
 * Cash comes first, and the tests that confirm without choosing a method expect a cash payment, so
 * the order matters. Only the wallet has a fee: 2% of a payment of 50000 is 1000.
 */
const METHODS = [method('cash', 'cash'), method('qris', 'qris'), method('edc', 'card'), method('wallet', 'ewallet', 2)]

/** Keeps its items when the page is closed. */
function fakeStorage() {
  // The map lives as long as the returned object. Two tills that get the same object therefore act
  // like one device before and after a reload, while a new call starts with nothing stored.
  const rows = new Map<string, string>()
  return {
    getItem: (key: string) => rows.get(key) ?? null,
    setItem: (key: string, text: string) => rows.set(key, text),
  }
}
type ItemStorage = Pick<Storage, 'getItem' | 'setItem'>

/** A till with the real engine, and without a page. */
function till(
  state: State,
  setup: {
    /**
     * Three coffees at 25000 are used if this is left out, which is why so many tests expect a
     * total of 75000.
     */
    basket?: PickupLine[]
    fast?: boolean
    /**
     * The next sync puts this state in place of the till's own. Without it, a sync leaves the
     * state as it is.
     */
    remoteState?: State
    /**
     * Joins the sheet's extras after the proof row, so a test can add methods, limits, tips,
     * providers or a slow check without touching the rest of the setup.
     */
    extra?: PayExtra
    storage?: ItemStorage
    /** The approval that a manager gives when asked. */
    approval?: Approval
    /**
     * Read from the setup object at each call and not copied, so a test that keeps the object can
     * change the cashier while the sheet is open.
     */
    actor?: string
    /** Added at this till to a ticket that another one closes. */
    newLines?: PickupLine[]
  } = {},
) {
  const page = createPageMemory()
  page.basket = setup.basket ?? [{ itemId: 'coffee', quantity: 3 }]
  // Collects openings, closings, QRIS codes, refusals, receipts and payouts in the order in which
  // they happen. Tests compare the whole list when nothing else may have happened, and only its
  // end when the earlier steps don't matter.
  const log: string[] = []
  // Each paint replaces the whole record, and closing the sheet doesn't clear it. A test can
  // therefore still read the last amounts after the sheet has closed.
  let shown: Record<string, Markup> = {}
  let shownSheet: SheetOptions = {}
  let inputListeners: readonly SheetListener[] = []
  // Does nothing until a sheet with a handler opens, so confirming before the checkout tap passes
  // without any effect.
  let submit: (form: HTMLFormElement) => unknown = () => {}
  // The cashier's answer on the QRIS code. It stays in place until the next `tickQris`, so one
  // answer can serve several confirmations.
  let tick: { verified: boolean; reference: string } | null = null
  // Stands still until a test moves it with `wait`. Commands, prices and the sheet read the same
  // variable, so a price can only change through time when a test says so.
  let clock = NOON
  let ids = 0
  // Holds the commands that changed the state through this till. Rehearsed commands go to `tried`,
  // and those of other tills appear in neither list.
  const sent: ClientCommand[] = []
  /** Types of the commands that were only tried. */
  const tried: string[] = []

  // Ignores calls that would only touch the page, such as focus or row changes, and records those
  // with an outcome. The painted parts are enough for the tests to read the screen.
  const view: PayView = {
    addFrameParts: () => {},
    paint: (parts) => {
      shown = parts
    },
    addRow: () => {},
    removeRow: () => {},
    setRows: () => {},
    writeAmount: () => {},
    focusAmount: () => {},
    focusWithoutTouch: () => {},
    // Only notes that the sheet wanted to submit. No form event follows, so a test that expects
    // `submit` in the log still has to call `confirm` itself to book the sale.
    submit: () => log.push('submit'),
    openQris: () => log.push('qris'),
    closeQris: () => {},
    qrisAnswer: () => tick,
    showQrisRefusal: (text) => log.push(text),
    // `push` returns the new length, which is at least 1, so the comparison tells the caller that
    // the refusal was shown.
    showRefusal: (text) => log.push(text) > 0,
    isCollecting: () => false,
  }
  const client = {
    // A getter is needed because commands, syncs and other tills reassign the variable. A plain
    // property would keep the state with which the till was opened.
    get state() {
      return state
    },
    get envelope() {
      // Built anew for each read, so it carries the current state too. The receipt prefix shows up
      // in the first sale's number, `A1-1`. The outbox is always empty here, as commands are
      // applied at once.
      return { state, shop: 'cafe', deviceId: 'till-1', receiptPrefix: 'A1', outbox: [] as ClientCommand[] } as Envelope
    },
    page,
    t,
    // Amounts appear as bare digits, which keeps the expected texts free of currency signs and
    // separators.
    money: (amount: number) => String(amount),
    sync: async () => {
      state = setup.remoteState ?? state
    },
    async command(type: string, data: object, { rehearse, approval }: CommandOptions = {}) {
      // The time comes from the till's clock, and an approval is added only if the caller passes
      // one. A test can thus see in `sent` whether the approval from a rehearsal was carried over
      // to the real command.
      const record = command(type, data as ClientCommand['data'], { at: clock, ...(approval && { approval }) })
      // A rehearsal runs the engine and throws its result away: a refusal still throws, but the
      // state stays as it was. The command is listed as tried only after the engine has accepted
      // it.
      if (rehearse) {
        applyCommand(state, record)
        tried.push(type)
        return { ...record, ...(setup.approval && { approval: setup.approval }) }
      }
      // The state is set before the command is recorded. If the engine throws, neither changes, so
      // `sent` never lists a refused command.
      state = applyCommand(state, record)
      sent.push(record)
      return record
    },
    persist: async () => undefined,
    // Passes the raw message on, so a test can look for an engine code such as INSUFFICIENT_STOCK
    // on the screen.
    errorText: (error: unknown) => (error as Error).message,
    render: () => {},
    showModal: (_title: string, _body: unknown, handler: typeof submit | null, options: SheetOptions = {}) => {
      log.push('open')
      shownSheet = options
      // A sheet that brings no input listeners or no handler leaves the earlier ones in place. The
      // options themselves are replaced each time, so syncing, leaving a field and closing go to
      // the sheet that opened last.
      inputListeners = options.input ?? inputListeners
      submit = handler ?? submit
    },
    closeModal() {
      log.push('close')
      shownSheet.onClose?.()
    },
    toast: () => {},
    showError: () => {},
    networkDown: () => false,
    can: () => true,
    role: () => 'owner',
    actor: () => setup.actor ?? 'owner',
    currentShift: () => state.shifts.find((shift) => shift.status === 'open'),
    mediaSrc: () => '',
    // Each call uses up one number, and each till counts from 1. The first id goes to the sale, as
    // the log entries with `sale-1` show.
    uid: () => `sale-${++ids}`,
    now: () => clock,
  }
  const store = createAttemptStore(setup.storage)
  // One instance is shared by the sheet, the provider row, the proof notes and `leaveOrder`. Money
  // received through one of them is thereby known to the others.
  const inHand = createMoneyInHand(client, store, STUB_DEPS.inHand)
  const ui = createCheckoutUI(client, {
    ...STUB_DEPS.checkout,
    inHand,
    requireBill: () => false,
    openDrawerFor: async () => ({ skipped: 'no_bridge' }),
    basket: {
      // Leaves `pickupEngagementId` out of the lines, so the engine doesn't get that page detail.
      // The expected version is sent only if the page holds one; without it the payload has no
      // such key at all.
      salePayload: () => ({
        lines: page.basket.map(({ pickupEngagementId: _, ...line }: PickupLine) => line),
        storeId: 'main',
        customerId: page.customerId || null,
        ticketId: page.currentTicket,
        ...(page.ticketVersion && { expectedVersion: page.ticketVersion }),
      }),
      basketPriceTime: () => clock,
      renewCatalog() {},
      offerChanges() {},
      catalogState: () => state,
      sellTo: (customerId) => void Object.assign(page, { customerId }),
    },
    preferences: { fastCheckout: () => setup.fast === true, saveFastCheckout: () => {} },
    resetBasket: () => resetBasket(page),
    pluginMethods: () => '',
    // Divides the bill among three guests at once, without asking for a number. Three coffees give
    // shares of 25000, and one soap gives shares of 7150.
    openSplit: (session) => splitEvenly(session, 3),
    // Must stay a function. `proof` and `provider` are constants created further down, because
    // they need the finished sheet, and reading them while the sheet is being created would throw.
    extras: () => [
      proof,
      ...(setup.extra ? [setup.extra] : []),
      {
        name: 'before',
        resumePayment: () => provider.extra.resumePayment?.() ?? false,
        refundExcess: (session) => provider.extra.refundExcess?.(session) ?? false,
      },
    ],
    ...createTicketShares(client as unknown as Client, {
      // Answers at once with a fixed reason, so no test waits for a dialog.
      askReason: (_type, _options, run) => void run({ reason: 'Cold' }),
      releaseClaim: async () => {},
    }),
    needPrice: () => false,
    needVoidReason: () => false,
    dropPaidLines() {
      // Begins the new order only when the page's ticket is no longer among the open ones. As long
      // as the ticket exists, the lines in `newLines` have no effect.
      if (setup.newLines && !findById(state.tickets, page.currentTicket)) startNewOrder(page, setup.newLines, '')
    },
    // Returns true for a changed ticket and logs it, and false for other errors, which tells the
    // sheet whether the error has been dealt with.
    settleConflict: (error) => (error as EngineError).code === 'TICKET_REVISION_CONFLICT' && log.push('conflict') > 0,
    openShift: () => log.push('shift'),
    showReceipt: (id, { change }) => log.push(`receipt ${id} ${change}`),
    printSale: () => {},
    view,
  })
  // Comes after the sheet because it takes `ui.sheet`. The sheet reaches it the other way round
  // through the extra named `before`, which looks it up only when a payment is resumed or an
  // excess is returned.
  const provider = createProviderRow(client as unknown as Client, {
    sheet: ui.sheet,
    inHand,
    announcedIds: () => [],
    payOut: ({ amount }) => log.push(`out ${amount}`),
    ...({} as Pick<ProviderDeps, 'status' | 'terminal' | 'psp'>),
    isBusy: () => false,
  })
  const proof = createRowProof(client, {
    sheet: ui.sheet,
    updateNotes: inHand.updateNotes,
    takePhoto: async () => PHOTO,
    showPhoto() {},
  })
  // Carries nothing but its dataset, which is all that the tapped actions get to work with here.
  const element = (dataset: Record<string, string>) => ({ dataset }) as unknown as HTMLElement
  return {
    log,
    sent,
    tried,
    page,
    // Returns what the action returns, so a test can await a tap that does asynchronous work or
    // expect it to throw. If both sets have an action of the same name, the proof row's wins. An
    // unknown name does nothing, so check the spelling when a new tap seems to have no effect.
    tap: (action: string, dataset: Record<string, string> = {}) =>
      ({ ...ui.actions, ...proof.actions })[action]?.(element(dataset)),
    // Runs the first input listener whose `on` contains `into`, which is the amount field by
    // default and the slip number with `edc` or `data-edc`. The fake `closest` gives the row
    // number, so the field belongs to that row whether or not it is drawn.
    type(row: number, value: string, into = 'amount') {
      const field = { value, validity: { badInput: false }, closest: () => ({ dataset: { row: String(row) } }) }
      inputListeners.find(({ on }) => on.includes(into))?.run(field as unknown as HTMLInputElement, {} as Event)
    },
    /** Leaves the field, as a tap anywhere else does. */
    leave(row: number, value: string) {
      const field = { value, closest: () => ({ dataset: { row: String(row) } }) }
      shownSheet.change?.[0]?.run(field as unknown as HTMLInputElement, {} as Event)
    },
    // Being async, it turns an error that the handler throws at once into a rejection, so both
    // kinds of refusal can be checked with `rejects`.
    confirm: async () => submit({} as HTMLFormElement),
    triggerSync: () => shownSheet.onSync?.(),
    closeSheet: () => client.closeModal(),
    /** Leaves the order, which books the money that was received for it. */
    leaveOrder() {
      // The page is emptied first, so the booking has to work from the money in hand and can't
      // lean on the basket.
      resetBasket(page)
      return inHand.bookPayments()
    },
    /** The till syncs once the sheet is drawn. */
    waitForSync: () => vi.waitFor(() => expect(state).toBe(setup.remoteState)),
    /** Runs a command on another till. */
    runElsewhere: (type: string, data: ClientCommand['data'], entity?: string) => {
      // Goes straight to the engine and past this till's client, so the sheet isn't told and
      // `sent` stays as it was. Call `triggerSync` afterwards if the sheet should react before the
      // next tap.
      state = run(state, command(type, data, { at: clock, ...(entity && { entity }) }))
    },
    tickQris: (verified: boolean, reference = '') => {
      tick = { verified, reference }
    },
    wait: (instant: string) => {
      clock = instant
    },
    // Gives the raw markup, for attributes such as a field's value that the plain text of `see`
    // drops. It is undefined if the last paint had no such part, which also tells whether a row
    // exists.
    drawn: (place: string) => shown[place]?.text,
    see: (place: string) => plainText(shown[place] as Markup).replace(/\s+/g, ' '),
    sale: () => state.sales.at(-1) as SaleRow,
  }
}

/**
 * Gives each store the same step. Rounded to 1000, a soap at 21450 costs 21000 in cash, and two at
 * 42900 cost 43000.
 */
const rounding = (state: State, cashRounding: 100 | 1000): State => ({
  ...state,
  stores: state.stores.map((store) => ({ ...store, cashRounding })),
})

/**
 * Some tests assign to this themselves, so it is built anew before each one. Inside `till` the
 * parameter of the same name hides it, and the changes that a till makes never reach this
 * variable.
 */
let state: State
beforeEach(() => {
  setLanguage('en')
  // Coffees keep totals round, whatever the rounding. The soap's price isn't a multiple of 100 or
  // 1000, so rounding becomes visible with it.
  state = shop({ paymentMethods: METHODS, items: [item('coffee', 25_000), item('soap', 21_450)] })
})

describe('the payment page', () => {
  test('sells for exact cash, and gives change for a larger note', async () => {
    const exact = till(state)
    exact.tap('checkout')
    await exact.confirm()
    expect(exact.log).toEqual(['open', 'close', 'receipt sale-1 0'])

    const sold = till(state)
    // The basket is emptied under the open sheet, and the confirmation has to notice that instead
    // of selling what it had drawn.
    sold.tap('checkout')
    // Another window has sold the same basket.
    resetBasket(sold.page)
    await expect(sold.confirm()).rejects.toThrow('sold or saved in another window')

    const note = till(state)
    note.tap('checkout')
    note.tap('pay-amount', { amount: '100000' })
    expect(note.see('#pay-due')).toBe('Change due25000')
    await note.confirm()
    expect(note.sent[0]?.data).toMatchObject({ id: 'sale-1', number: 'A1-1', pricedAt: NOON })
    // The sent payment holds the whole note of 100000. The change of 25000 is worked out when the
    // sale is booked: 100000 − 75000.
    expect(note.sent[0]?.data.payments).toEqual([{ methodId: 'cash', amount: 100_000 }])
    expect([note.sale().change, note.log.at(-1), note.page.basket]).toEqual([25_000, 'receipt sale-1 25000', []])
  })

  test('refuses a card payment without the proof photo that its method requires', async () => {
    const asking = state.paymentMethods.map((row) => (row.id === 'edc' ? { ...row, proofPhoto: 'required' } : row))
    const stores = state.stores.map((store) => ({ ...store, proofTags: ['BCA', 'BRI'] }))
    const shop = { ...state, stores, paymentMethods: asking as PaymentMethod[] }
    const { tap, see, confirm, sale, log } = till(shop, { fast: true })
    tap('checkout')
    expect(see('#pay-proof-1')).toBe('')
    tap('pay-method', { id: 'edc' })
    // Fast checkout is on here, yet choosing the card submits nothing, because its photo is still
    // due.
    expect(log).toEqual(['open'])
    await expect(confirm()).rejects.toThrow('A proof photo is required for edc.')
    await tap('pay-proof-photo', { id: '1' })
    tap('pay-proof-tag', { id: '1', proofTag: 'BRI' })
    await confirm()
    expect(sale().payments[0]?.proof).toEqual({ photos: [PHOTO], label: null, tags: ['BRI'] })
  })

  test('offers a proof label only for methods without a slip number', () => {
    const { tap, see } = till(state)
    tap('checkout')
    // The card already has a field for its slip number, so the label would be a second note for
    // the same purpose. The wallet has no such field.
    const noted = ['wallet', 'edc'].map((id) => {
      tap('pay-method', { id })
      return see('#pay-proof-1').includes('Proof label')
    })
    expect(noted).toEqual([true, false])
  })

  test('divides a sale between a card and cash', async () => {
    const { tap, type, see, confirm, sale } = till(state)
    tap('checkout')
    tap('pay-method', { id: 'edc' })
    type(1, '50000')
    expect(see('#pay-due')).toBe('Left to pay25000')
    tap('add-payment')
    expect(see('.quick-amounts')).toContain('Exact amount 25000')
    // The cash row owes 75000 − 50000 = 25000. A note of 30000 books 25000 as the amount, keeps
    // 30000 as tendered and gives 5000 back. The card has no tendered amount because it is charged
    // exactly.
    tap('pay-amount', { amount: '30000' })
    await confirm()
    const payments = sale().payments.map(({ methodId, amount, tendered }) => [methodId, amount, tendered])
    expect([payments, sale().change]).toEqual([
      [
        ['edc', 50_000, undefined],
        ['cash', 25_000, 30_000],
      ],
      5_000,
    ])
  })

  // A card can't give change, so it takes no more than the rest. In the first case 60000 is cash
  // and the typed 70000 shrinks to 15000. In the second the card keeps its 25000, so 50000 of the
  // note goes back. In the third the untouched cash row follows the card and takes 50000.
  test.each<[string, [typed: string, other: string], object[], number]>([
    ['the typed card amount is more than the cash leaves', ['60000', '70000'], [{ cash: 60_000 }, { edc: 15_000 }], 0],
    ['the cash note covers the whole total', ['100000', '25000'], [{ cash: 50_000 }, { edc: 25_000 }], 50_000],
    ['only the card amount was typed', ['', '25000'], [{ cash: 50_000 }, { edc: 25_000 }], 0],
  ])('divides the total between cash and a card if %s', async (_, [typed, other], paid, change) => {
    const { tap, type, see, confirm, sale } = till(state)
    tap('checkout')
    // An empty entry leaves the cash row untouched, which isn't the same as typing nothing into
    // it: only an untouched row may follow the other amount.
    if (typed) type(1, typed)
    tap('add-payment')
    tap('pay-method', { id: 'edc' })
    type(2, other)
    expect(see('#pay-due')).toBe(`Change due${change}`)
    await confirm()
    expect(sale().payments.map(({ methodId, amount }) => ({ [methodId]: amount }))).toEqual(
      expect.arrayContaining(paid),
    )
    expect(sale().change).toBe(change)
  })

  test('sets the card amount to the rest if the cash amount is typed last', async () => {
    const { tap, type, leave, confirm, sale } = till(state)
    tap('checkout')
    tap('add-payment')
    tap('pay-method', { id: 'edc' })
    type(1, '50000')
    // A browser reports typing and leaving a field as two events, so the test sends both. The card
    // then has to take the 25000 that the cash leaves.
    leave(1, '50000')
    await confirm()
    expect(sale().payments.map(({ methodId, amount }) => [methodId, amount])).toEqual([
      ['cash', 50_000],
      ['edc', 25_000],
    ])
  })

  test('shows the full total as left to pay until a gift card is read', () => {
    const methods = () => [{ id: 'gift', type: 'prepaid', name: 'Gift card' }]
    // The extra names no limit, as no card has been read. The method must not count as payment
    // then, so the full 75000 stays due.
    const { tap, see } = till(state, { extra: { name: 'gift', methods } })
    tap('checkout')
    tap('pay-method', { id: 'gift' })
    expect(['#pay-due', '.submit-amount'].map(see)).toEqual(['Left to pay75000', '75000'])
  })

  test('limits a gift card payment to the balance of the card, and asks for the rest', () => {
    const giftCard: PayExtra = {
      name: 'gift',
      methods: () => [{ id: 'gift', type: 'prepaid', name: 'Gift card' }],
      // Undefined means no limit for the other methods. The typed 50000 counts as 20000 here,
      // which leaves 75000 − 20000 = 55000 to submit.
      maxAmount: ({ methodId }) => (methodId === 'gift' ? 20_000 : undefined),
    }
    const { tap, type, see } = till(state, { extra: giftCard })
    tap('checkout')
    tap('add-payment')
    tap('pay-method', { id: 'gift' })
    type(2, '50000')
    expect(['.quick-amounts', '.submit-amount'].map(see)).toEqual(['Quick amountsExact amount 20000', '55000'])
  })

  test('asks for the rest of an order with a deposit after a card paid part of it', () => {
    const ahead = { methodId: 'value:deposit', amount: 30_000 }
    const methods = () => [{ id: ahead.methodId, name: 'Deposit', type: 'deposit' }]
    const basket = [{ itemId: 'coffee', quantity: 3, pickupEngagementId: 'o' }]
    const { tap, type, see } = till(state, { basket, extra: { name: 'pickup', methods, prepayment: () => ahead } })
    tap('checkout')
    tap('pay-method', { id: 'edc' })
    // The deposit holds row 1, so the tapped card becomes row 2. With 30000 and 20000 paid, 25000
    // is open. Once the slip number confirms the card, a further payment covers that rest, and so
    // nothing is shown as left.
    type(2, '20000')
    type(2, '4711', 'edc')
    expect(see('#pay-due')).toBe('Change due0')
  })

  test('keeps the second payment and its tip if the order’s deposit is tapped again', () => {
    const ahead = { methodId: 'value:deposit', amount: 30_000 }
    const methods = () => [{ id: ahead.methodId, name: 'Deposit', type: 'deposit' }]
    const pickup: PayExtra = {
      name: 'pickup',
      methods,
      prepayment: () => ahead,
      maxAmount: ({ methodId }) => (methodId === ahead.methodId ? ahead.amount : undefined),
      tip: ({ id }) => (id === 2 ? 5_000 : 0),
    }
    const basket = [{ itemId: 'coffee', quantity: 3, pickupEngagementId: 'o' }]
    const { tap, see } = till(state, { basket, extra: pickup })
    tap('checkout')
    tap('pay-method', { id: 'value:deposit' })
    // The second payment owes 75000 − 30000 = 45000 and carries a tip of 5000, which makes 50000.
    // Tapping the deposit again must neither turn this row into a deposit nor drop its tip.
    expect(see('.quick-amounts')).toContain('Exact amount 50000')
  })

  test('refuses a gift card for a share of a ticket', async () => {
    const ticket = { id: 't1', name: 'Table 1', lines: [{ id: 'l1', itemId: 'coffee', quantity: 3 }] }
    const methods = () => [{ id: 'gift', type: 'prepaid', name: 'Gift card' }]
    const { tap, type, page, sent } = till(run(state, command('ticket.save', ticket)), {
      basket: ticket.lines,
      extra: { name: 'gift', methods },
    })
    page.currentTicket = 't1'
    tap('checkout')
    tap('pay-method', { id: 'gift' })
    type(1, '25000')
    await expect(tap('pay-part')).rejects.toThrow('gift cards pay when the ticket is paid in full')
    expect(sent).toEqual([])
  })

  test('keeps the typed card amount unrounded if the cash beside it is rounded', async () => {
    const { tap, type, confirm, sale } = till(rounding(state, 1000))
    tap('checkout')
    tap('add-payment')
    tap('pay-method', { id: 'edc' })
    // The first entry leaves exactly 55000 for cash. The second leaves 54600, which cash rounds to
    // 55000. That difference belongs to the cash alone, so the card has to stay at 20400.
    for (const typed of ['20000', '20400']) type(2, typed)
    await confirm()
    expect(sale().payments.find(({ methodId }) => methodId === 'edc')?.amount).toBe(20_400)
  })

  test('offers the unrounded rest for a card if the cash beside it is rounded', async () => {
    const { tap, see, confirm, sale } = till(rounding(state, 1000), { basket: [{ itemId: 'soap', quantity: 1 }] })
    tap('checkout')
    tap('add-payment')
    tap('pay-method', { id: 'edc' })
    expect(see('.quick-amounts')).toContain('21450')
    tap('pay-exact')
    await confirm()
    // The match on an array also checks its length. The empty cash row must therefore be gone, and
    // the card must pay 21450 and not the 21000 that cash would.
    expect(sale().payments).toMatchObject([{ methodId: 'edc', amount: 21_450 }])
  })

  test('gives change from the cash payments, and charges the card in full', async () => {
    const { tap, type, see, confirm, sale } = till(state)
    tap('checkout')
    type(1, '25000')
    tap('add-payment')
    type(2, '25000')
    tap('add-payment')
    tap('pay-method', { id: 'edc' })
    type(1, '50000')
    type(2, '100000')
    // 150000 in cash and 25000 by card make 175000 for a bill of 75000, so 100000 goes back. The
    // two cash rows end as one booked payment of 50000.
    expect(see('#pay-due')).toBe('Change due100000')
    await confirm()
    const payments = sale().payments.map(({ methodId, amount }) => [methodId, amount])
    expect([sale().change, payments]).toEqual([
      100_000,
      [
        ['edc', 25_000],
        ['cash', 50_000],
      ],
    ])
  })

  test.each(['1', '3'])('splits a bill evenly, with rounded cash shares, if payer %s has a card', async (id) => {
    const { tap, see, confirm, sale } = till(rounding(state, 1000), { basket: [{ itemId: 'soap', quantity: 3 }] })
    tap('checkout')
    tap('split-open')
    tap('pay-row', { id })
    tap('pay-method', { id: 'cash' })
    tap('pay-method', { id: 'edc' })
    // Three soaps cost 64350, or 21450 for each guest. The card pays its share exactly, and the
    // two cash shares of 42900 are collected as 43000. That adds 100, whichever guest has the
    // card.
    expect(see('#pay-summary')).toBe('Total64350Cash rounding+100To collect64450Left to pay0Change due0')
    await confirm()
    // A payment's amount is kept without its rounding, so both are added to get what the guest
    // handed over.
    const paid = (type: string) =>
      sum(sale().payments, (row) => (row.type === type ? row.amount + (row.rounding ?? 0) : 0))
    expect([sale().change, paid('card'), paid('cash')]).toEqual([0, 21_450, 43_000])
  })

  test('gives each guest of a split bill their own change, and keeps the other shares if one is removed', async () => {
    const { tap, type, see, confirm, sale } = till(state)
    tap('checkout')
    tap('split-open')
    type(2, '100000')
    tap('pay-row', { id: '3' })
    tap('pay-method', { id: 'edc' })
    tap('pay-exact')
    expect([see('#pay-note-2'), see('#pay-due')]).toEqual(['Change due 75000', 'Change due75000'])
    // The second guest's note of 100000 would cover the whole bill, but 75000 of it is that
    // guest's change. The missing share of 25000 therefore stays open until someone is added to
    // pay it.
    tap('remove-payment', { id: '1' })
    expect(see('#pay-due')).toBe('Left to pay25000')
    await expect(confirm()).rejects.toThrow('does not cover the total')
    tap('add-payment')
    await confirm()
    const byCard = sale().payments.find(({ methodId }) => methodId === 'edc')
    expect([sale().change, byCard?.amount]).toEqual([75_000, 25_000])
  })

  test('books the change of two guests with large notes', async () => {
    const { tap, type, see, confirm, sale } = till(state)
    tap('checkout')
    tap('split-open')
    type(1, '100000')
    type(3, '50000')
    expect([see('#pay-note-1'), see('#pay-note-3')]).toEqual(['Change due 75000', 'Change due 25000'])
    await confirm()
    expect(sale().change).toBe(100_000)
    // The booked order isn't the order of the rows: the exact payment comes first, and the larger
    // note comes last. Change is 75000 for the first guest and 25000 for the third.
    expect(sale().payments.map(({ amount, tendered }) => [amount, tendered])).toEqual([
      [25_000, undefined],
      [25_000, 50_000],
      [25_000, 100_000],
    ])
  })

  test('limits a QRIS payment to the amount due', async () => {
    const { tap, type, see } = till(state)
    tap('checkout')
    await tap('pay-method', { id: 'qris' })
    // A QRIS payment gives no change, so the typed 100000 counts as the 75000 due.
    type(1, '100000')
    await tap('qris-show', { id: '1' })
    expect(see('#pay-due')).toBe('Change due0')
  })

  test('rounds the total only for cash, also after the method was changed to a card and back', async () => {
    const { tap, see, confirm, sale } = till(rounding(state, 1000), { basket: [{ itemId: 'soap', quantity: 1 }] })
    tap('checkout')
    // Cash for 21450 is rounded down by 450 to 21000. The card in between pays the exact total,
    // and switching back must bring the rounding back once and not twice.
    expect(see('#pay-summary')).toBe('Total21450Cash rounding−450To collect21000Left to pay0Change due0')
    tap('pay-method', { id: 'edc' })
    expect(see('#pay-due')).toBe('Change due0')
    tap('pay-method', { id: 'cash' })
    await confirm()
    expect(sale()).toMatchObject({ total: 21_450, rounding: -450, tendered: 21_000, change: 0 })
  })

  test('charges a card without rounding if the cash payment beside it is empty', async () => {
    const { tap, see, confirm, sale } = till(rounding(state, 1000), { basket: [{ itemId: 'soap', quantity: 2 }] })
    tap('checkout')
    tap('add-payment')
    tap('pay-row', { id: '1' })
    tap('pay-method', { id: 'edc' })
    expect(see('#pay-due')).toBe('Change due0')
    await confirm()
    // 42900 is the exact price of two soaps. Cash would have been 43000, so that amount here would
    // mean that the empty cash row still had a say in the rounding.
    expect(sale().payments).toEqual([expect.objectContaining({ methodId: 'edc', amount: 42_900 })])
  })

  test('keeps the typed slip number of a card after another payment is added', () => {
    const { tap, type, drawn } = till(state)
    tap('checkout')
    tap('pay-method', { id: 'edc' })
    type(1, '4471', 'edc')
    tap('add-payment')
    expect(drawn('#pay-edc-1')).toContain('value="4471"')
  })

  test('keeps the typed order number of a delivery platform when it is redrawn', () => {
    const orderType = { id: 'app', name: 'App', kind: 'platform' } as OrderType
    expect(String(externalRefField({ orderType, externalRef: 'GF-12' }))).toContain('value="GF-12"')
  })

  test('adds the fee of a method only to the amount that it pays', async () => {
    const { tap, type, see, confirm, sale } = till(state)
    tap('checkout')
    tap('pay-method', { id: 'wallet' })
    type(1, '50000')
    expect(see('#pay-note-1')).toBe('Fee 2%: 1000 · charge 51000')
    // The fee is 2% of the 50000 paid by wallet, so 1000, and not 2% of the total. The remaining
    // 25000 is paid in cash without a fee, which makes 76000 to collect.
    expect(see('#pay-summary')).toContain('Payment fee1000To collect76000')
    tap('add-payment')
    await confirm()
    expect(sale()).toMatchObject({ total: 75_000, surcharge: 1_000 })
  })

  test('keeps its prices if a promotion begins while it is open', async () => {
    const happyHour = {
      id: 'happy',
      name: 'Happy',
      type: 'percent',
      value: 10,
      startTime: '12:01',
      endTime: '23:00',
      itemIds: ['coffee'],
    }
    const { tap, wait, see, confirm, sale } = till({ ...state, promotions: [happyHour as never] })
    tap('checkout')
    // Promotion times are wall-clock times of the shop, while the clock here gets an instant in
    // UTC. The instant has to fall after the promotion's start, or the unchanged price would prove
    // nothing.
    wait('2026-03-02T04:02:00.000Z')
    tap('pay-exact')
    expect(see('.quick-amounts')).toContain('Exact amount 75000')
    await confirm()
    expect(sale().total).toBe(75_000)
  })

  test.each([
    ['books an unchanged total at once', [], 75_000],
    ['shows a changed total before booking it', [{ id: 'late', name: 'Late', type: 'percent', value: 20 }], 60_000],
  ])('%s if it was open for half an hour', async (_, promotions, total) => {
    const later = promotions.map((row) => ({ ...row, startTime: '12:20', endTime: '23:00', itemIds: ['coffee'] }))
    const { tap, wait, confirm, sale, log } = till({ ...state, promotions: later as never })
    tap('checkout')
    wait(promotions.length ? '2026-03-02T04:52:00.000Z' : '2026-03-02T04:31:00.000Z')
    await confirm()
    // A discount of 20% takes 75000 down to 60000. The first confirmation then only opens the
    // sheet again with the new total, and the second one books it. With an unchanged total there
    // is nothing to show, so one confirmation is enough.
    if (promotions.length) {
      expect(log).toEqual(['open', 'open'])
      await confirm()
    }
    expect(sale()).toMatchObject({ total, change: 0 })
  })

  test('keeps the price of a ticket that was fully paid in shares, however late it is confirmed', async () => {
    const early = { id: 'early', name: 'Early', type: 'percent', value: 20, endTime: '12:10', itemIds: ['coffee'] }
    const ticket = { id: 't1', name: 'Table 1', lines: [{ id: 'l1', itemId: 'coffee', quantity: 3 }] }
    const table = run({ ...state, promotions: [early as never] }, command('ticket.save', ticket))
    const { tap, page, wait, runElsewhere, confirm, sale, log } = till(table, { basket: ticket.lines })
    page.currentTicket = 't1'
    // The guests paid 75000 less 20%, which is 60000, while the promotion ran. If the sale used
    // the later price, they would owe another 15000 for a bill that they had settled.
    runElsewhere('ticket.pay', { ticketId: 't1', methodId: 'cash', amount: 60_000 })
    tap('checkout')
    wait('2026-03-02T06:00:00.000Z')
    await confirm()
    expect(sale()).toMatchObject({ total: 60_000, paid: 60_000 })
    expect(log).toEqual(['open', 'close', 'receipt sale-1 0'])
  })

  test('completes a sale that was fully paid in shares at another till, also after an hour', async () => {
    const lines = [{ id: 'l1', itemId: 'coffee', quantity: 3 }]
    const table = run(state, command('ticket.save', { id: 't1', name: 'Table 1', lines }))
    const { tap, page, wait, runElsewhere, triggerSync, confirm, sale } = till(table, { basket: lines })
    page.currentTicket = 't1'
    tap('checkout')
    wait('2026-03-02T05:00:00.000Z')
    // The share arrives after the clock has moved on, so the sheet has been open for an hour with
    // an old price. As nothing is left to pay, one confirmation has to complete the sale.
    runElsewhere('ticket.pay', { ticketId: 't1', methodId: 'cash', amount: 75_000 })
    triggerSync()
    await confirm()
    expect(sale()).toMatchObject({ total: 75_000, paid: 75_000 })
  })

  test('keeps its prices if the customer joins a customer group with lower prices', async () => {
    const members = { id: 'members', name: 'Members' }
    const cheaper = {
      id: 'cheaper',
      name: 'Cheaper',
      customerGroupIds: ['members'],
      rule: { percent: -10 },
      entries: [],
    }
    const { tap, page, runElsewhere, confirm, sale } = till({
      ...state,
      customers: [{ id: 'sari', name: 'Sari' }],
      customerGroups: [members],
      priceLists: [cheaper as never],
    })
    page.customerId = 'sari'
    tap('checkout')
    tap('pay-method', { id: 'edc' })
    runElsewhere('entity.upsert', { id: 'sari', groupId: 'members' }, 'customers')
    await confirm()
    // The group's prices would make this 67500. The card method was chosen while the sheet said
    // 75000, so the sale has to keep that amount.
    expect(sale().total).toBe(75_000)
  })

  test('subtracts the paid shares of a ticket from the amount due', async () => {
    const ticket = { id: 't1', name: 'Table 1', lines: [{ id: 'l1', itemId: 'coffee', quantity: 3 }] }
    const part = { ticketId: 't1', methodId: 'cash', amount: 45_000, storeId: 'main' }
    const open = run(state, command('ticket.save', ticket), command('ticket.pay', part))
    const { tap, page, see, confirm, sale, log } = till(open, { basket: ticket.lines })
    page.currentTicket = 't1'
    tap('checkout')
    expect(see('.quick-amounts')).toContain('Exact amount 30000')
    // 45000 was paid before, so 30000 is due. The note of 50000 gives 20000 back, and the sale
    // counts 45000 + 30000 as paid.
    tap('pay-amount', { amount: '50000' })
    await confirm()
    expect([sale().paid, log.at(-1)]).toEqual([75_000, 'receipt sale-1 20000'])
  })

  test('rounds a cash share that pays the rest of a ticket', () => {
    const ticket = { id: 't1', name: 'Table 1', lines: [{ id: 'l1', itemId: 'soap', quantity: 2 }] }
    const { tap, page, see } = till(rounding(run(state, command('ticket.save', ticket)), 1000), {
      basket: ticket.lines,
    })
    page.currentTicket = 't1'
    tap('checkout')
    tap('pay-amount', { amount: '50000' })
    // The whole rest of 42900 is paid, so it may be rounded to 43000. The share shows this amount
    // and not the tapped note of 50000.
    expect(see('#pay-share')).toBe('43000')
  })

  test('asks for the new rest if a colleague takes a share of the same ticket', async () => {
    const ticket = { id: 't1', name: 'Table 1', lines: [{ id: 'l1', itemId: 'coffee', quantity: 3 }] }
    const { tap, page, see, confirm, sale, sent, runElsewhere } = till(run(state, command('ticket.save', ticket)), {
      basket: ticket.lines,
    })
    page.currentTicket = 't1'
    tap('checkout')
    runElsewhere('ticket.pay', { ticketId: 't1', methodId: 'cash', amount: 5_000 })
    // The colleague's 5000 changed the rest after the sheet was drawn, so this tap may only show
    // the new amount. The confirmation below meets the same situation after another 40000. The
    // last one finds the 30000 on screen still right and books it.
    await tap('pay-part')
    runElsewhere('ticket.pay', { ticketId: 't1', methodId: 'cash', amount: 40_000 })
    await confirm()
    expect([sent, see('#pay-due'), see('.quick-amounts')]).toEqual([
      [],
      'Change due0',
      expect.stringContaining('Exact amount 30000'),
    ])
    await confirm()
    expect(sale()).toMatchObject({ paid: 75_000, change: 0 })
  })

  describe('for a ticket that was paid on another till', () => {
    const mine = { id: 'mine', itemId: 'coffee', quantity: 3 }
    /** A table that was split. The second half stays open. */
    function dividedTable(newLines?: PickupLine[]) {
      const whole = command('ticket.save', { id: 't1', name: 'Table 1', lines: [mine, { ...mine, id: 'theirs' }] })
      // Moves the second line to a new ticket, so `t1` keeps three coffees worth 75000. Revision 1
      // is the one that the save before it has left.
      const half = { id: 't1', newId: 't2', name: 'Friend', lineIds: ['theirs'], expectedRevision: 1 }
      const setup = { basket: [mine], ...(newLines && { newLines }) }
      const opened = till(run(state, whole, command('ticket.split', half)), setup)
      Object.assign(opened.page, { currentTicket: 't1', pendingTicketName: 'Table 1' })
      opened.tap('checkout')
      // The sale covers this till's own line only, so the other half stays open on `t2` and must
      // not confuse the sheet.
      const payElsewhere = (payments: readonly object[]) =>
        opened.runElsewhere('sale.complete', { ticketId: 't1', lines: [mine], payments })
      return { ...opened, payElsewhere, button: () => opened.see('[type="submit"] > span:first-child') }
    }

    const message = 'Table 1 was paid or closed on another till. Take no money for it here.'

    test('says to take no money, and only closes', async () => {
      const { sent, confirm, payElsewhere, triggerSync, log, button } = dividedTable()
      payElsewhere([{ methodId: 'cash', amount: 75_000 }])
      triggerSync()
      expect([log.at(-1), button()]).toEqual([message, 'Close'])
      await confirm()
      expect([log.at(-1), sent]).toEqual(['close', []])
    })

    test.each(['confirm', 'closeSheet'] as const)(
      'leaves dishes that were added since in the basket (%s)',
      async (close) => {
        // The rest of the helpers is kept as one object so that the test can close the sheet by
        // name: through its button or by dismissing it. Both ways have to leave the one new coffee
        // in the basket, for which the next sheet asks 25000.
        const { tap, payElsewhere, triggerSync, see, log, page, ...ways } = dividedTable([
          { itemId: 'coffee', quantity: 1 },
        ])
        payElsewhere([{ methodId: 'cash', amount: 75_000 }])
        triggerSync()
        await ways[close]()
        expect([log.at(-1), page.basket]).toMatchObject(['close', [{ quantity: 1 }]])
        tap('checkout')
        expect(see('.submit-amount')).toBe('25000')
      },
    )

    test('also shows its warning on the QRIS code that a guest is about to scan', async () => {
      const { tap, payElsewhere, triggerSync, log } = dividedTable()
      await tap('pay-method', { id: 'qris' })
      payElsewhere([{ methodId: 'cash', amount: 75_000 }])
      triggerSync()
      // The text appears twice because the sheet and the QRIS code each show it. A warning on the
      // sheet alone would be hidden behind the code.
      expect(log.slice(-3)).toEqual(['qris', message, message])
    })

    test('doesn’t return a card payment that the other sale has counted', () => {
      const { tap, type, runElsewhere, payElsewhere, triggerSync, button } = dividedTable()
      tap('pay-method', { id: 'edc' })
      type(1, '4711', 'data-edc')
      // From another window of this device.
      runElsewhere('ticket.pay', { id: 'sale-2', ticketId: 't1', methodId: 'edc', amount: 75_000 })
      payElsewhere([])
      triggerSync()
      expect(button()).toBe('Close')
    })
  })

  test('reports a conflict if half of the ticket was split off and paid after a card paid here', async () => {
    const ticket = { id: 't1', name: 'Table 1', lines: [{ id: 'l1', itemId: 'coffee', quantity: 2 }] }
    const { tap, type, page, confirm, runElsewhere, log } = till(run(state, command('ticket.save', ticket)), {
      basket: ticket.lines,
    })
    Object.assign(page, { currentTicket: 't1', ticketLines: ticket.lines, ticketVersion: 'earlier' })
    tap('checkout')
    // Two coffees cost 50000, of which the card takes 25000. The slip number confirms that money,
    // so it can't be dropped silently when the other half of the ticket turns out to be sold.
    type(1, '25000')
    tap('pay-method', { id: 'edc' })
    type(1, '4711', 'data-edc')
    runElsewhere('ticket.split', { id: 't1', newId: 't2', name: 'Friend', lines: [{ lineId: 'l1', quantity: 1 }] })
    const lines = [{ id: 't2:line1', itemId: 'coffee', quantity: 1 }]
    runElsewhere('sale.complete', { ticketId: 't2', lines, payments: [{ methodId: 'cash', amount: 25_000 }] })
    await confirm()
    expect(log.at(-1)).toBe('conflict')
  })

  test('asks before a ticket is paid without the discount that another till gave since', async () => {
    const ticket = { id: 't1', name: 'Table 1', lines: [{ id: 'l1', itemId: 'coffee', quantity: 2 }] }
    const opened = run(state, command('ticket.save', ticket))
    const { tap, page, sent, log, confirm, runElsewhere } = till(opened, { basket: ticket.lines })
    const ticketVersion = opened.tickets[0]?.version ?? null
    Object.assign(page, { currentTicket: 't1', ticketLines: ticket.lines, ticketRevision: 1, ticketVersion })
    tap('checkout')
    const discount = { type: 'percent', value: 10, name: 'Regular' }
    const lines = [...ticket.lines, { id: 'l2', itemId: 'coffee', quantity: 1 }]
    runElsewhere('ticket.save', { ...ticket, lines, discount, expectedRevision: 1 })
    // The ticket now has a third coffee and a discount of 10%, but this page still holds the old
    // lines. The first confirmation must send nothing, so that the cashier can decide.
    await confirm()
    expect([log.at(-1), sent]).toEqual(['conflict', []])
    // A card terminal may have taken the old price already.
    await confirm()
    expect(sent.map(({ type }) => type)).toEqual(['sale.complete'])
  })

  test('refuses to take money for a ticket that was merged into another one', async () => {
    const [one, two] = ['t1', 't2'].map((id) => ({ id, name: id, lines: [{ id, itemId: 'coffee', quantity: 1 }] }))
    const { tap, page, sent, confirm, runElsewhere } = till(
      run(state, command('ticket.save', one), command('ticket.save', two)),
      { basket: one?.lines ?? [] },
    )
    // The page calls the ticket Table 1, although its stored name is `t1`. The refusal uses the
    // page's name for it and the stored name `t2` for the ticket that took it over.
    Object.assign(page, { currentTicket: 't1', pendingTicketName: 'Table 1' })
    tap('checkout')
    runElsewhere('ticket.merge', { ids: ['t1', 't2'], targetId: 't2' })
    await expect(confirm()).rejects.toThrow('Table 1 is part of t2 by now. Take no money for it here.')
    expect(sent).toEqual([])
  })

  test('takes shares by card and cash, and leaves the ticket open', async () => {
    const ticket = { id: 't1', name: 'Table 1', lines: [{ id: 'l1', itemId: 'coffee', quantity: 6 }] }
    const part = { ticketId: 't1', methodId: 'cash', amount: 50_000, storeId: 'main' }
    state = run(state, command('ticket.save', ticket), command('ticket.pay', part))
    const { tap, type, page, see, sent, log, tried } = till(state, { basket: state.tickets[0]?.lines ?? [] })
    page.currentTicket = 't1'
    tap('checkout')
    tap('pay-method', { id: 'edc' })
    type(1, '60000')
    tap('add-payment')
    tap('pay-method', { id: 'edc' })
    // Six coffees cost 150000, and 50000 is paid, so 100000 is due. The first card takes 60000,
    // which limits the second to 40000. As cash, the same 60000 is a note that gives 20000 back.
    type(2, '60000')
    expect(see('#pay-due')).toBe('Change due0')
    tap('pay-method', { id: 'cash' })
    type(2, '60000')
    await tap('pay-part')
    // The sale is rehearsed once although two shares follow, so a refusal would come before the
    // first of them is booked.
    expect(tried).toEqual(['sale.complete'])
    expect(sent.map(({ data }) => [data.methodId, data.amount, data.tendered])).toEqual([
      ['edc', 60_000, undefined],
      ['cash', 40_000, 60_000],
    ])
    expect([page.currentTicket, log.at(-1), see('#pay-due')]).toEqual([null, 'close', 'Change due20000'])

    page.currentTicket = 't1'
    // The saved ticket has six coffees, and the basket now has seven. A share is refused first
    // because no amount was entered, and then, with an amount, because the ticket doesn't yet
    // contain what is being paid for.
    page.basket = [{ itemId: 'coffee', quantity: 7 }]
    tap('checkout')
    await expect(tap('pay-part')).rejects.toThrow('Enter what this guest pays')
    tap('pay-exact')
    await expect(tap('pay-part')).rejects.toThrow('Save the ticket first')
  })

  test('refuses a share while the discount isn’t saved, so that the other guests get it too', async () => {
    const ticket = { id: 't1', name: 'Table 1', lines: [{ id: 'l1', itemId: 'coffee', quantity: 6 }] }
    state = run(state, command('ticket.save', ticket))
    const { tap, type, page, sent, tried } = till(state, { basket: state.tickets[0]?.lines ?? [] })
    Object.assign(page, { currentTicket: 't1', basketDiscount: { type: 'fixed', value: 50_000 } })
    tap('checkout')
    type(1, '60000')
    await expect(tap('pay-part')).rejects.toThrow('Save the ticket first')
    // No manager has to approve it for nothing.
    expect([tried, sent]).toEqual([[], []])
  })
})

test('a sale returns the part of a paid share that exceeds the bill after a dish was removed', async () => {
  const lines = ['l1', 'l2'].map((id) => ({ id, itemId: 'coffee', quantity: 1 }))
  const paid = { id: 'p1', ticketId: 't1', methodId: 'edc', amount: 40_000 }
  const { tap, page, confirm, sale, see } = till(
    run(state, command('ticket.save', { id: 't1', name: 'Table 1', lines }), command('ticket.pay', paid)),
    { basket: lines.slice(1) },
  )
  page.currentTicket = 't1'
  tap('checkout')
  await confirm()
  // The surplus of 40000 − 25000 = 15000 was paid by card earlier. It isn't change for money taken
  // now, so it doesn't show up here, and the sale records it as `sharesBack` instead.
  expect(see('#pay-due')).toBe('Change due0')
  await confirm()
  expect(sale()).toMatchObject({ total: 25_000, sharesBack: 15_000 })
})

test('a card payment above an even share counts in full for the ticket', async () => {
  const ticket = { id: 't1', name: 'Table 1', lines: [{ id: 'l1', itemId: 'coffee', quantity: 3 }] }
  const { tap, type, page, sent } = till(run(state, command('ticket.save', ticket)), { basket: ticket.lines })
  page.currentTicket = 't1'
  tap('checkout')
  tap('split-open')
  tap('pay-method', { id: 'edc' })
  type(1, '40000')
  // With the other two guests removed, the remaining payment is no longer tied to a share of
  // 25000. The ticket has to get the 40000 that the card was charged.
  for (const id of ['2', '3']) tap('remove-payment', { id })
  await tap('pay-part')
  expect(sent.map(({ data }) => data.amount)).toEqual([40_000])
})

test('taking a share of an evenly split bill takes the payment of one guest', async () => {
  const ticket = { id: 't1', name: 'Table 1', lines: [{ id: 'l1', itemId: 'coffee', quantity: 3 }] }
  const { tap, page, sent } = till(run(state, command('ticket.save', ticket)), { basket: ticket.lines })
  page.currentTicket = 't1'
  tap('checkout')
  tap('split-open')
  await tap('pay-part')
  expect(sent.map(({ data }) => data.amount)).toEqual([25_000])
})

/**
 * Each step is an action, followed by a space and an id if it needs one. The list splits the bill
 * and then sets the exact amount for each of the three guests in turn.
 */
const THREE = ['split-open', ...['1', '2', '3'].flatMap((id) => [`pay-row ${id}`, 'pay-exact'])]

// The ticket costs 21450 and is rounded to 21000 in cash. Three shares of 7150 are rounded to 7000
// each, which gives the same sum. In the fourth case the note of 10000 returns 3000, and in the
// last the first guest's 21000 covers the whole ticket.
test.each<[string, string[], [row: number, amount: string]?]>([
  ['a single payment', ['pay-exact']],
  ['with an empty second payment', ['pay-exact', 'add-payment']],
  ['three guests', THREE],
  ['three guests, one with a larger note', THREE, [2, '10000']],
  ['three guests, of whom the first pays for all', THREE, [1, '21000']],
])('the last cash share clears its ticket although it is rounded down (%s)', async (_, taps, typed) => {
  const ticket = { id: 't1', name: 'Table 1', lines: [{ id: 'l1', itemId: 'soap', quantity: 1 }] }
  const open = run(rounding(state, 1000), command('ticket.save', ticket))
  const { tap, type, page, sent } = till(open, { basket: ticket.lines })
  page.currentTicket = 't1'
  tap('checkout')
  for (const [action = '', id = ''] of taps.map((step) => step.split(' '))) tap(action, { id })
  if (typed) type(...typed)
  await tap('pay-part')
  // Replays the sent shares on the state from before, to ask the engine what is still due. If the
  // ticket were missing, `due` would be undefined and the comparison with 0 would fail. The parts
  // count with their rounding, so the 450 that cash leaves out must not stay open.
  const { due, parts } = ticketDue(run(open, ...sent), 't1') ?? { parts: [] }
  expect([due, sum(parts, (part) => part.amount + (part.rounding ?? 0))]).toEqual([0, 21_000])
})

describe('a payment', () => {
  test('shows no QRIS code if the stock is too low for the sale', async () => {
    const scarce = { ...state, items: [item('coffee', 25_000, { trackStock: true, stockByStore: { main: 1 } })] }
    const { tap, see, log } = till(scarce)
    tap('checkout')
    // The sheet tries the sale without being asked, and the refusal appears some time after the
    // drawing, so the test waits for it. There is one coffee in stock and three in the basket.
    await vi.waitFor(() => expect(see('#pay-refusal')).toContain('INSUFFICIENT_STOCK'))
    await tap('pay-method', { id: 'qris' })
    expect(log).toEqual(['open'])
  })

  test('by QRIS shows its code only after it has an amount', async () => {
    const { tap, type, confirm, log } = till(state)
    tap('checkout')
    tap('add-payment')
    // The untouched cash row owes the full total, so the new QRIS row has nothing to ask for yet.
    // Once 30000 is typed, confirming opens the code and doesn't book the sale.
    await tap('pay-method', { id: 'qris' })
    expect(log).toEqual(['open'])
    type(2, '30000')
    await confirm()
    expect(log).toEqual(['open', 'qris'])
  })

  test('by QRIS shows no code for a free sale', async () => {
    // With a total of 0 there is nothing to scan. The confirmation still has to book the sale.
    const { tap, confirm, log, sent } = till({ ...state, items: [item('coffee', 0)] })
    tap('checkout')
    await tap('pay-method', { id: 'qris' })
    expect(log).toEqual(['open'])
    await confirm()
    expect(sent).toHaveLength(1)
  })

  test('by QRIS counts only after the cashier has ticked it as verified', async () => {
    const { tap, see, confirm, tickQris, log, sent } = till(state)
    tap('checkout')
    await tap('pay-method', { id: 'qris' })
    tickQris(false)
    tap('qris-confirm')
    expect(log).toEqual(['open', 'qris', 'Tick “Payment verified” once the payment has arrived.'])
    // The spaces around the reference are there on purpose: the note and the booked payment must
    // hold `8812` without them.
    tickQris(true, ' 8812 ')
    tap('qris-confirm')
    expect([see('#pay-note-1'), log.at(-1)]).toEqual(['✓ QRIS verified · 8812', 'submit'])

    await confirm()
    expect(sent[0]?.data.payments).toMatchObject([
      { methodId: 'qris', amount: 75_000, reference: '8812', verified: true },
    ])
  })

  test('by QRIS is kept after the page is reloaded, and the next guest pays the rest', async () => {
    const storage = fakeStorage()
    const { tap, type, tickQris } = till(state, { storage })
    tap('checkout')
    await tap('pay-method', { id: 'qris' })
    type(1, '40000')
    tickQris(true)
    tap('qris-confirm')
    // A second till with the same storage and the old state plays the reloaded page. It has to
    // find the verified 40000 again and ask for the remaining 35000.
    const phone = till(state, { storage })
    phone.tap('checkout')
    phone.tap('pay-method', { id: 'cash' })
    await phone.confirm()
    const payments = [
      { methodId: 'qris', amount: 40_000, verified: true },
      { methodId: 'cash', amount: 35_000 },
    ]
    expect(phone.sent[0]?.data.payments).toMatchObject(payments)
  })

  test('by QRIS can’t be changed or removed while it is ticked as verified', async () => {
    const { tap, type, see, confirm, tickQris, sale } = till(state)
    tap('checkout')
    type(1, '40000')
    await tap('pay-method', { id: 'qris' })
    tickQris(true)
    tap('qris-confirm')
    // Row 1 is locked at 40000, so these taps must leave it alone. The change to the card goes to
    // row 2 instead, which pays the other 35000.
    for (const [action, id] of [
      ['pay-row', '1'],
      ['pay-method', 'edc'],
      ['pay-exact'],
      ['remove-payment', '1'],
    ] as const)
      tap(action, { id: id ?? '' })
    type(1, '70000')
    expect([see('#pay-note-1'), see('#pay-due')]).toEqual(['✓ QRIS verified', 'Change due0'])

    tap('qris-show', { id: '1' })
    tickQris(false)
    tap('qris-confirm')
    expect(see('#pay-note-1')).toBe('▦ Show QR')
    // A slip number confirms a payment too.
    type(2, 'SLIP 7', 'data-edc')
    tap('pay-row', { id: '2' })
    tap('pay-method', { id: 'wallet' })
    await confirm()
    expect(sale().payments.map(({ methodId, amount, reference }) => [methodId, amount, reference])).toEqual([
      ['wallet', 40_000, undefined],
      ['edc', 35_000, 'SLIP 7'],
    ])
  })

  test('by card counts for the new basket if its guest takes another dish', async () => {
    const { tap, type, page, see } = till(state, { basket: [{ itemId: 'soap', quantity: 1 }], storage: fakeStorage() })
    tap('checkout')
    tap('pay-method', { id: 'edc' })
    type(1, 'SLIP 1', 'data-edc')
    page.basket = [{ itemId: 'coffee', quantity: 1 }]
    tap('checkout')
    // The card has paid 21450 for the soap. The coffee costs 25000, so 3550 is still due.
    expect(see('.submit-amount')).toBe('3550')
  })

  test('by card returns its excess in cash before the sale if the basket gets smaller', async () => {
    const two = [
      { itemId: 'coffee', quantity: 1, id: 'l1' },
      { itemId: 'coffee', quantity: 2, id: 'l2' },
    ]
    const { tap, type, page, confirm } = till(state, { basket: two, storage: fakeStorage() })
    tap('checkout')
    type(1, '40000')
    tap('pay-method', { id: 'edc' })
    type(1, 'SLIP 1', 'data-edc')
    tap('pay-method', { id: 'edc' })
    type(2, 'SLIP 2', 'data-edc')
    page.basket = two.slice(0, 1)
    tap('checkout')
    tap('add-payment')
    // Of the 75000, one card paid 40000 and the other 35000, and the smaller basket costs 25000.
    // The excess of 50000 is larger than either payment, and the sale is refused.
    await expect(confirm()).rejects.toThrow('50000 more than the bill')

    const one = till(state, { basket: two, storage: fakeStorage() })
    one.tap('checkout')
    one.tap('pay-method', { id: 'edc' })
    one.type(1, 'SLIP 1', 'data-edc')
    one.page.basket = two.slice(0, 1)
    one.tap('checkout')
    await one.confirm()
    // Here a single card paid the whole 75000, so 50000 can come out of that one payment. The
    // payout is the last entry in the log, and no receipt follows it yet.
    expect(one.log.at(-1)).toBe('out 50000')
  })

  test.each([
    ['at once', 'optional', ['ticket.pay']],
    ['once the photo is there that the shop asks for', 'required', []],
  ] as const)('by QRIS is saved as a share of the ticket %s', async (_, proofPhoto, kept) => {
    const ticket = { id: 't1', name: 'Table 1', lines: [{ id: 'l1', itemId: 'coffee', quantity: 3 }] }
    const paymentMethods = METHODS.map((each) => ({ ...each, proofPhoto }))
    const { tap, type, page, tickQris, sent } = till(
      run({ ...state, paymentMethods }, command('ticket.save', ticket)),
      {
        basket: ticket.lines,
      },
    )
    page.currentTicket = 't1'
    tap('checkout')
    type(1, '25000')
    await tap('pay-method', { id: 'qris' })
    tickQris(true)
    await tap('qris-confirm')
    expect(sent.map(({ type }) => type)).toEqual(kept)
    await tap('pay-proof-photo', { id: '1' })
    // In both cases there is one share in the end. With an optional photo it was sent before the
    // photo came, so its proof isn't checked. With a required one, the photo has to be part of the
    // command.
    expect(sent).toMatchObject([{ type: 'ticket.pay', data: kept.length ? {} : { proof: { photos: [PHOTO] } } }])
  })

  test('by QRIS keeps its photo if the cashier leaves the payment, to save a discount first', async () => {
    const ticket = { id: 't1', name: 'Table 1', lines: [{ id: 'l1', itemId: 'coffee', quantity: 3 }] }
    const { tap, type, page, tickQris, sent, leaveOrder } = till(run(state, command('ticket.save', ticket)), {
      basket: ticket.lines,
    })
    // The discount isn't saved on the ticket, so the verified payment can't become a share
    // straight away. It waits with its photo until the order is left.
    Object.assign(page, { currentTicket: 't1', basketDiscount: { type: 'fixed', value: 5_000 } })
    tap('checkout')
    type(1, '25000')
    await tap('pay-method', { id: 'qris' })
    tickQris(true)
    await tap('qris-confirm')
    await tap('pay-proof-photo', { id: '1' })
    // The shop has removed this tag meanwhile, and refuses it.
    await tap('pay-proof-tag', { id: '1', proofTag: 'BCA' })
    await leaveOrder()
    expect(sent).toMatchObject([{ type: 'ticket.pay', data: { amount: 25_000, proof: { photos: [PHOTO], tags: [] } } }])
  })

  test('by QRIS pays the whole ticket after a code for a share was left unpaid', async () => {
    const ticket = { id: 't1', name: 'Table 1', lines: [{ id: 'l1', itemId: 'coffee', quantity: 3 }] }
    const { tap, page, confirm, tickQris, log, sent } = till(run(state, command('ticket.save', ticket)), {
      basket: ticket.lines,
    })
    page.currentTicket = 't1'
    tap('checkout')
    await tap('pay-method', { id: 'qris' })
    tap('pay-exact')
    await tap('pay-part')
    // The code for the share was shown but never ticked, so no money came from it. The
    // confirmation starts over with the whole ticket, and the verified code then leads to a submit
    // and not to a saved share.
    await confirm()
    tickQris(true)
    tap('qris-confirm')
    expect([log.at(-1), sent]).toEqual(['submit', []])
  })

  test('is refused if it is too small or negative, and the page stays open', async () => {
    const { tap, type, confirm, log, page, sent, see } = till(state)
    tap('checkout')
    type(1, '50000')
    await expect(confirm()).rejects.toThrow('The amount received does not cover the total.')
    type(1, '-1')
    await expect(confirm()).rejects.toThrow('Payments must have positive amounts.')
    type(1, '75000')
    // After both refusals the sheet is still open, nothing was sent, and the basket keeps its
    // line. Typing the right amount is enough to go on.
    expect([log, sent, page.basket.length, see('#pay-due')]).toEqual([['open'], [], 1, 'Change due0'])
  })
})

test('a payment provider is asked for money only if nothing else would refuse the sale', async () => {
  const paymentMethods = [
    { ...method('terminal', 'card'), provider: 'acme' },
    { ...method('transfer', 'card'), proofPhoto: 'required' as const },
  ]
  const ticket = { id: 't1', name: 'Table 1', lines: [{ id: 'l1', itemId: 'coffee', quantity: 3 }] }
  // Counts the requests to the provider. A request may take money from a guest, so it has to come
  // after the checks for the total and for the other row's photo.
  const asked: number[] = []
  const { tap, type, page, confirm, sent, runElsewhere } = till(
    run({ ...state, paymentMethods }, command('ticket.save', ticket)),
    {
      basket: ticket.lines,
      extra: {
        name: 'provider',
        provider: { takes: ({ provider }) => provider === 'acme', collect: ({ amount }) => asked.push(amount) },
      },
    },
  )
  page.currentTicket = 't1'
  tap('checkout')
  type(1, '50000')
  await expect(confirm()).rejects.toThrow('does not cover the total')
  tap('add-payment')
  tap('pay-method', { id: 'transfer' })
  type(2, '25000')
  await expect(confirm()).rejects.toThrow('A proof photo is required for transfer.')
  await tap('pay-proof-photo', { id: '2' })
  expect(asked).toEqual([])
  await confirm()
  // The provider is asked for its own 50000 only, and not for the total. It has been asked but has
  // reported no money, so nothing is booked yet.
  expect([asked, sent]).toEqual([[50_000], []])

  runElsewhere('ticket.delete', { id: 't1', voidReason: { reason: 'left' } })
  await expect(confirm()).rejects.toThrow('paid or closed on another till')
  // The deleted ticket is noticed before the provider is asked a second time, so the count stays
  // at one.
  expect(asked).toHaveLength(1)
})

test('guests of a split bill can pay by provider, QRIS and cash in turn', async () => {
  const paymentMethods = [{ ...method('terminal', 'card'), provider: 'acme' }, ...METHODS]
  const { tap, confirm, sale, tickQris, log } = till(
    { ...state, paymentMethods },
    {
      extra: {
        name: 'provider',
        provider: {
          takes: ({ provider }) => provider === 'acme',
          // Marks the row as paid in full at once, as if the provider had answered during the
          // request. The first guest is then done, and the next tap applies to the second guest.
          collect: (row) => Object.assign(row, { came: { id: 'attempt-1', amount: row.amount } }),
        },
      },
    },
  )
  tap('checkout')
  tap('split-open')
  await confirm()
  await tap('pay-method', { id: 'qris' })
  tickQris(true)
  tap('qris-confirm')
  // Two of three shares are paid at this point. A verified code normally submits the sale, but
  // here it has to leave room for the last guest.
  expect(log).not.toContain('submit')
  tap('pay-method', { id: 'cash' })
  await confirm()
  expect(sale().payments.map(({ methodId, amount }) => [methodId, amount])).toEqual([
    ['terminal', 25_000],
    ['qris', 25_000],
    ['cash', 25_000],
  ])
})

test.each<[string, 'order' | 'cashier' | null]>([
  ['is kept if only the method changes', null],
  ['is dropped if the ticket has changed', 'order'],
  ['is dropped if another cashier confirms the sale', 'cashier'],
])('a manager’s approval of a payment %s', async (_, other) => {
  const lines = [{ id: 'l1', itemId: 'coffee', quantity: 3 }]
  const approval: Approval = { staffId: 'mila', actions: [{ action: 'void', amount: 10_000 }] }
  const saved = run(state, command('ticket.save', { id: 't1', name: 'Table 1', lines }))
  // Kept in a variable because the till reads the cashier from this object again at each call.
  // Changing it later plays another person at the same open sheet.
  const more = { basket: lines, approval, actor: 'ana' }
  const { page, tap, confirm, sent, log } = till(saved, more)
  Object.assign(page, { currentTicket: 't1', ticketVersion: saved.tickets[0]?.version })
  tap('checkout')
  // The code is shown only after a rehearsal of the sale, and that is where the manager's approval
  // comes from. The change to cash below doesn't alter what was approved, but a different ticket
  // version or cashier does.
  await tap('pay-method', { id: 'qris' })
  expect(log).toContain('qris')
  // Reopening the ticket, or another cashier, needs a new approval.
  if (other === 'order') page.ticketVersion = null
  if (other === 'cashier') more.actor = 'budi'
  tap('pay-method', { id: 'cash' })
  await confirm()
  expect(sent.map((record) => record.approval)).toEqual([other ? undefined : approval])
})

describe('a payment during a sync', () => {
  const ticket = { id: 't1', name: 'Table 1', lines: [{ id: 'l1', itemId: 'coffee', quantity: 3 }] }
  /** Opens a payment whose sync doesn't finish until `answer` is called. */
  function slowTable(storage: ItemStorage = fakeStorage()) {
    let answer = () => {}
    // The promise runs its function at once, so `answer` already holds the real resolver when it
    // is returned below. Tests that call it late must not await a tap before that, or they would
    // never finish.
    const news = new Promise<void>((resolve) => {
      answer = resolve
    })
    const extra: PayExtra = { name: 'news', checkOthers: () => news }
    const opened = till(run(state, command('ticket.save', ticket)), { basket: ticket.lines, extra, storage })
    opened.page.currentTicket = 't1'
    opened.tap('checkout')
    return { ...opened, answer }
  }

  test('shows no QRIS code if the guest changes to cash', async () => {
    const { tap, answer, log } = slowTable()
    const code = tap('pay-method', { id: 'qris' })
    tap('pay-method', { id: 'cash' })
    answer()
    // The promise is kept and awaited only after the answer. By then cash is selected, and the
    // older QRIS tap must see this and stop.
    await code
    expect(log).toEqual(['open'])
  })

  test('keeps the till busy until the sale is saved', async () => {
    const { page, answer, confirm, sale } = slowTable()
    const paying = confirm()
    expect(page.busy).toBe(true)
    answer()
    await paying
    expect([page.busy, sale().total]).toEqual([false, 75_000])
  })

  test('shows no QRIS code for a share that a colleague has just taken', async () => {
    const { tap, runElsewhere, answer, see, log } = slowTable()
    const code = tap('pay-method', { id: 'qris' })
    runElsewhere('ticket.pay', { ticketId: 't1', methodId: 'cash', amount: 50_000 })
    answer()
    await code
    // Two openings and no code: the sheet is drawn again with the new rest of 25000, so the guest
    // never sees a code for the old 75000.
    expect([log, see('.submit-amount')]).toEqual([['open', 'open'], '25000'])
  })

  const payments = [{ methodId: 'cash', amount: 75_000 }]
  const share = { id: 'all', ticketId: 't1', ...payments[0] }
  const sale = { ticketId: 't1', lines: ticket.lines, payments }
  type Pay = (opened: ReturnType<typeof till>) => unknown
  const chooseQris: Pay = ({ tap }) => tap('pay-method', { id: 'qris' })
  const confirmPayment: Pay = ({ confirm }) => confirm()
  const payPart: Pay = ({ tap }) => tap('pay-part')

  test.each<[string, ClientCommand['data'], Pay]>([
    ['ticket.pay', share, chooseQris],
    ['ticket.pay', share, confirmPayment],
    ['ticket.pay', share, payPart],
    ['sale.complete', sale, chooseQris],
    ['sale.complete', sale, confirmPayment],
  ])(
    'shows no QRIS code if a colleague takes the whole bill while a manager approves the sale (%s, %#)',
    async (type, data, pay) => {
      let isPaidNext = false
      // Reads `opened`, which is declared below it. That works because it runs only after the till
      // exists and the test has armed it.
      const payElsewhere = () => {
        opened.runElsewhere(type, data)
        opened.triggerSync()
      }
      const extra: PayExtra = {
        name: 'slow approval',
        saleData() {
          // The payment is queued and not made at once, so it lands right after the sale data is
          // built, while the sheet waits for the rehearsal. Disarming it makes it happen once,
          // however often the data is asked for.
          if (isPaidNext) queueMicrotask(payElsewhere)
          isPaidNext = false
          return {}
        },
      }
      const opened = till(run(state, command('ticket.save', ticket)), { basket: ticket.lines, extra })
      opened.page.currentTicket = 't1'
      opened.tap('checkout')
      await chooseQris(opened)
      opened.type(1, '75000')
      isPaidNext = true
      // The sheet may either refuse or stop quietly, and both are fine. The check that follows
      // makes sure that the colleague's payment did happen and that the one code in the log is the
      // one from before it.
      await Promise.resolve(pay(opened)).catch(() => undefined)
      expect([isPaidNext, opened.log.filter((entry) => entry === 'qris').length]).toEqual([false, 1])
    },
  )

  test('saves a confirmed card share although a colleague has taken another one', async () => {
    const { tap, type, runElsewhere, answer, sent } = slowTable()
    answer()
    await tap('pay-method', { id: 'edc' })
    type(1, '25000')
    type(1, '4711', 'data-edc')
    runElsewhere('ticket.pay', { ticketId: 't1', methodId: 'cash', amount: 25_000 })
    // The slip number says that the card was charged, so the changed rest must not hold this share
    // back. There is enough room for it: 75000 − 25000 leaves 50000.
    await tap('pay-part')
    expect(sent).toMatchObject([{ type: 'ticket.pay', data: { methodId: 'edc', amount: 25_000 } }])
  })

  test('keeps a confirmed card share after a restart, and asks for the rest', () => {
    const kept = fakeStorage()
    const { tap, type } = slowTable(kept)
    tap('pay-method', { id: 'edc' })
    type(1, '25000')
    type(1, '4711', 'data-edc')
    // The second till starts from the same saved ticket, in which no share was booked. The 25000
    // can therefore only come from the storage, and 50000 is left.
    const { see, sent } = slowTable(kept)
    expect([see('.submit-amount'), sent]).toEqual(['50000', []])
  })

  // Reading finds nothing and writing fails, as on a device without free space. A payment must
  // then still work from memory.
  const full: ItemStorage = {
    getItem: () => null,
    setItem() {
      throw new Error('QuotaExceededError')
    },
  }
  test.each([
    ['a card', 'edc', fakeStorage()],
    ['QRIS', 'qris', fakeStorage()],
    ['a card on a device with full storage', 'edc', full],
  ])('returns a colleague’s share if the whole ticket was paid by %s', async (_, id, kept) => {
    const { tap, type, runElsewhere, answer, tickQris, confirm, sale } = slowTable(kept)
    answer()
    await tap('pay-method', { id })
    if (id === 'edc') type(1, '4711', 'data-edc')
    runElsewhere('ticket.pay', { ticketId: 't1', methodId: 'cash', amount: 50_000 })
    tickQris(true)
    if (id === 'qris') tap('qris-confirm')
    await confirm()
    await confirm()
    // The card or code took the full 75000 while a colleague took 50000 in cash. The guests paid
    // 125000 for a bill of 75000, so the shares of 50000 go back.
    expect(sale()).toMatchObject({ total: 75_000, sharesBack: 50_000 })
  })
})

test('a payment is refused if its shift was closed on another till', async () => {
  const settings = { ...state.settings, requireShift: true }
  const open = { ...state, settings, shifts: [openShift('s1')] }
  // There is no browser here to call back after drawing. The replacement calls back at once, which
  // lets the sync that follows the drawing of the sheet run.
  vi.stubGlobal('requestAnimationFrame', (seen: () => void) => seen())
  const { tap, confirm, sent, log, waitForSync } = till(open, {
    remoteState: run(open, command('shift.close', { id: 's1', actualCash: 0 })),
  })
  tap('checkout')
  // Without this wait the confirmation could still use the open shift, and the refusal would
  // depend on timing.
  await waitForSync()
  await expect(confirm()).rejects.toThrow('SHIFT_REQUIRED')
  await expect(tap('pay-method', { id: 'qris' })).rejects.toThrow('SHIFT_REQUIRED')
  expect([sent, log]).toEqual([[], ['open']])
})

test('a verified payment asks for a new shift if its own was closed meanwhile', async () => {
  const open = { ...state, settings: { ...state.settings, requireShift: true }, shifts: [openShift('s1')] }
  const { tap, confirm, tickQris, runElsewhere, sent, log } = till(open)
  tap('checkout')
  await tap('pay-method', { id: 'qris' })
  tickQris(true)
  tap('qris-confirm')
  runElsewhere('shift.close', { id: 's1', actualCash: 0 })
  await confirm()
  await tap('pay-part')
  // The money has arrived, so the sheet doesn't throw as it does for an unpaid sale. It offers to
  // open a shift both times and keeps the payment out of the books until then.
  expect([sent, log.slice(-2)]).toEqual([[], ['shift', 'shift']])
})

test('fast checkout sells when an amount is tapped, but not with several payments', () => {
  const { tap, log } = till(state, { fast: true })
  tap('checkout')
  tap('pay-amount', { amount: '100000' })
  expect(log).toEqual(['open', 'submit'])
  tap('add-payment')
  tap('pay-exact')
  // With a second payment on the sheet, tapping an exact amount may be one step of several. It
  // must not submit, so the log doesn't grow.
  expect(log).toHaveLength(2)
})

const TAPS = ['pay-row', 'pay-method', 'pay-amount', 'pay-exact', 'add-payment', 'remove-payment', 'split-open']

test.each([1, 2, 3])('the change on screen equals the booked change after random taps (seed %s)', async (seed) => {
  const { below, pick } = dice(seed)
  // Row ids go up with each added payment and can have gaps after a removal. The list offers
  // candidates, and the loop below picks from those that are on the screen.
  const names = Array.from({ length: 20 }, (_, at) => String(at + 1))
  let sold = 0
  for (let guest = 0; guest < 100; guest++) {
    const basket = [{ itemId: 'soap', quantity: 1 + below(5) }]
    // A new till for each guest starts from the same state, so a failed or unusual sale can't
    // affect the next guest.
    const { tap, see, drawn, confirm, sale } = till(rounding(state, pick([100, 1000])), { basket })
    tap('checkout')
    for (let left = below(10); left > 0; left--) {
      const action = pick(TAPS)
      const row = pick(names.filter((id) => drawn(`#pay-method-${id}`)))
      const id = action === 'pay-method' ? pick(['cash', 'edc', 'wallet']) : row
      tap(action, { id, amount: pick(['5000', '50000', '100000']) })
    }
    tap('pay-exact')
    // If the sheet shows that money is missing, the pattern doesn't match and this becomes NaN. A
    // sale that is booked anyway then fails the comparison, as its change is a number.
    const message = Number(/^Change due(\d+)/.exec(see('#pay-due'))?.[1])
    const isSold = await confirm().then(
      () => true,
      () => false,
    )
    // Random taps can end in a payment that the sheet rightly refuses. Such guests have no booked
    // change to compare.
    if (!isSold) continue
    sold++
    expect(sale().change).toBe(message)
  }
  // Makes sure that enough of the 100 guests got through. If the sheet refused nearly everything,
  // the comparison above would hardly ever run and the test would pass without showing much.
  expect(sold).toBeGreaterThan(30)
})

test('the payment page opens only with a shift, a payment method and a filled basket', () => {
  const noShift = till({ ...state, settings: { ...state.settings, requireShift: true } })
  noShift.tap('checkout')
  expect(noShift.log).toEqual(['shift'])
  // The shop has a method, but it is switched off, and that has to count as having none. An empty
  // basket, in contrast, is ignored without a message.
  const noMethod = till({ ...state, paymentMethods: [{ ...method('cash', 'cash'), active: false }] })
  expect(() => noMethod.tap('checkout')).toThrow('Add a payment method in the catalog.')
  const nothing = till(state, { basket: [] })
  nothing.tap('checkout')
  expect([noMethod.log, nothing.log]).toEqual([[], []])
})
