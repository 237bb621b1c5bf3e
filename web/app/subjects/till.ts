import { sum } from '../../../shared/core/money.ts'
import { toCollect } from '../../../shared/sale/value-rows.ts'
import type { Approval } from '../../../shared/state/command.ts'
import type { StaffGrants } from '../../access/staff-grants.ts'
import { createCheckoutUI } from '../../checkout/checkout-sheet.ts'
import { createHeldDishes } from '../../checkout/held-dishes.ts'
import { createOrderNeeds } from '../../checkout/order-needs.ts'
import { createPayView } from '../../checkout/pay-view.ts'
import { createRefundUI } from '../../checkout/refund-sheet.ts'
import { createSaleNews } from '../../checkout/sale-news.ts'
import { createSplitBill } from '../../checkout/split-bill.ts'
import { createTicketShares } from '../../checkout/ticket-shares.ts'
import { createVoidRules } from '../../checkout/void-rules.ts'
import { createCustomerPicker } from '../../customers/customer-picker.ts'
import { createSettledNews } from '../../device/refused/tell-settled.ts'
import { createAttemptStore } from '../../device/store/attempt-store.ts'
import { createBills } from '../../documents/bills.ts'
import { createDispatch } from '../../documents/dispatch.ts'
import { createIssued } from '../../documents/issued.ts'
import { createReceiptsUI } from '../../documents/receipts.ts'
import { createShareText } from '../../documents/share-text.ts'
import { createChatSheet, createOpenExternal, createWhatsApp } from '../../documents/whatsapp.ts'
import { createKitchen } from '../../kitchen/kitchen.ts'
import { createMoneyInHand, hasCome } from '../../payments/money-in-hand.ts'
import { createProductionUI } from '../../plugins/production/production.ts'
import { createOlderReceipts } from '../../sales/older-receipts.ts'
import { createSalesUI } from '../../sales/sales.ts'
import { isCovered } from '../../shell/covered.ts'
import { createEntities } from '../../shell/entities.ts'
import { createPhotos } from '../../shell/photos.ts'
import { takenOffText } from '../../shell/refused-advice.ts'
import { createRefusedNews } from '../../shell/refused-news.ts'
import { createHeldTable } from '../../tickets/held-table.ts'
import { createOpenTotals } from '../../tickets/open-totals.ts'
import { createTickets } from '../../tickets/tickets.ts'
import { createAvailabilityUI } from '../../till/availability.ts'
import { createBasketController } from '../../till/basket.ts'
import { createBasketOptions } from '../../till/basket-options.ts'
import { createDiscounts } from '../../till/discounts.ts'
import { createTicketOps } from '../../till/line-editor.ts'
import { createMenuSuggestUI } from '../../till/menu-suggest.ts'
import { createOrderTypeUI } from '../../till/order-type.ts'
import { createTillPreferences } from '../../till/preferences.ts'
import { ranOutSince } from '../../till/ran-out.ts'
import { createReasons } from '../../till/reasons.ts'
import { createScan } from '../../till/scan.ts'
import { createPosUI } from '../../till/till-screen.ts'
import { createTrainingUI } from '../../training/training.ts'
import { notice } from '../../ui/states.ts'
import type { Core } from '../core.ts'
import { restoreCart } from '../saved-basket.ts'
import { createCashScreens } from './cash.ts'
import { createEquipment } from './equipment.ts'
import { newPerson } from './new-person.ts'
import { createUnmade } from './unmade.ts'

export interface TillHands {
  /** Does what a tap on a button with this data would. */
  act(action: string, data?: DOMStringMap): unknown
  askApproval(needs: readonly object[]): Promise<Approval>
  verifyStaffPin: StaffGrants['verifyStaffPin']
  /** What the shop has of an item, and how it came to be. */
  showStock(itemId: string): void
}

/** The screens of the day at the till, each handed what it needs of the others. */
export function createTill(core: Core, hands: TillHands) {
  const { client, platform } = core
  const heldTable = createHeldTable(client)
  core.adds.add('session', heldTable.watcher)
  const inHand = createMoneyInHand(client, createAttemptStore(platform.preferences))
  function resetBasket(): void {
    const { currentTicket } = client.page
    core.resetBasket()
    void heldTable.giveBack(currentTicket)
    void inHand.toTables()
  }
  const { page, bridge } = platform
  const scheduleCart = core.cart.schedule
  const preferences = createTillPreferences({
    preferences: platform.preferences,
    viewport: page.defaultView ?? undefined,
    native: bridge.native,
  })
  const photos = createPhotos({ page, bridge, toast: client.toast, showError: client.showError })

  const reasons = createReasons(client)
  const basket = createBasketController(client, {
    availabilityCheck: (...asked) => availability.check(...asked),
    orderType: () => orderTypes.payload(),
    soldLines: (lines) => core.adds.to('soldLines').reduce((all, sold) => sold(all), lines),
    sellValue: (item) => core.adds.to('valueItem').map((sell) => sell(item)),
    editLine: (index, itemId, preset) => editor.editLine(index, itemId, preset),
    scheduleCart,
    resetBasket,
    moneyHere: () => sum(inHand.ofOrder(client.page.basket).filter(hasCome), ({ attempt }) => attempt.amount),
    checkout: () => checkout.checkout(),
  })
  const orderTypes = createOrderTypeUI(client, { basket, preferences })
  const discounts = createDiscounts(client, { ...basket, ...reasons })
  const editor = createTicketOps(client, {
    ...basket,
    ...discounts,
    itemVisual: (item) => pos.itemVisual(item),
    priceLabel: (item) => pos.priceLabel(item),
  })
  const { paper, ...equipment } = createEquipment(core, {
    slipsHere: () => production.slipsHere(),
    scanned: (event) => void scan.sources.accept(event, { source: 'integrated' }),
  })
  const { printers } = equipment
  const shareText = createShareText(client, bridge, globalThis.navigator, page)
  const older = createOlderReceipts(client)
  const dispatch = createDispatch(client, paper)
  const isBusy = () => client.page.busy || core.identity.locked()
  const production = createProductionUI(client, {
    ...paper,
    app: page.defaultView ?? page,
    isBusy,
    isSaving: () => ['ticket-save', 'ticket-conflict'].includes(core.sheets.modalName()),
    inRoom: core.syncer.inRoom,
    hasPrinter: () => printers.profiles().length > 0,
  })
  const kitchen = createKitchen(client, {
    productionSheet: production.send,
    handPrinted: production.handPrinted,
    dispatch,
    viewport: page.defaultView ?? undefined,
  })
  core.adds.add('basketLine', ranOutSince(client, basket.limitsBeside))
  const { cashOuts, zSheet, shifts, cash } = createCashScreens(core, {
    ...reasons,
    ...older,
    dispatch,
    shareText,
    checkout: () => checkout.checkout(),
    pickPhoto: photos.pickPhoto,
  })
  const availability = createAvailabilityUI(client, {
    document: page,
    askApproval: hands.askApproval,
    limitsBeside: basket.limitsBeside,
    showStock: hands.showStock,
    editItem: (id) => hands.act(id ? 'edit-entity' : 'new-entity', { entity: 'items', ...(id && { id }) }),
  })
  const sets = createMenuSuggestUI(client, { basket, scheduleCart })
  const pos = createPosUI(client, {
    panels: () => core.slots.render('till.panel'),
    menuChip: sets.chip,
    aboutLine: (index) => core.adds.to('basketLine').map((draw) => draw(index)),
    moreTools: () => core.adds.to('tillTool').map((draw) => draw()),
    availability,
    tilesIn: core.motion.tilesIn,
    orderTypeControl: orderTypes.control,
    basket,
    preferences,
    document: page,
    needsShift: shifts.needsShift,
    shiftGate: shifts.shiftGate,
    scheduleCart,
  })

  const scan = createScan(client, {
    basket,
    bridge,
    sheets: core.sheets,
    locked: () => core.identity.locked() || isCovered(page),
    needsShift: shifts.needsShift,
    tillShown: core.tillShown,
    scheduleCart,
    store: platform.preferences,
  })

  const openExternal = createOpenExternal(page, bridge)
  const chatSheet = createChatSheet(client, page, openExternal)
  const ticketTotal = createOpenTotals(client)
  const bills = createBills(client, {
    onBill(bill) {
      for (const told of core.adds.to('bill')) told(bill)
    },
    dispatch,
    chatSheet,
    ticketTotal,
  })
  const tickets = createTickets(client, {
    ...bills,
    ...basket,
    ...reasons,
    resetBasket,
    offerSend: production.offerSend,
  })
  const voidRules = createVoidRules(client)
  const issued = createIssued(client, { preferences: platform.preferences, isBusy })
  const receipts = createReceiptsUI(client, {
    issued,
    document: page,
    ...voidRules,
    ...paper,
    more: (sale) => core.adds.to('receipt').map((draw) => draw(sale)),
    moreActions: (sale) => core.adds.to('receiptAction').map((draw) => draw(sale)),
    reasonLabel: reasons.reasonLabel,
    shareText,
  })
  const whatsapp = createWhatsApp(client, { chatSheet, backToReceipt: receipts.backToReceipt })
  const split = createSplitBill(client, { document: page })
  const held = createHeldDishes(client, { release: production.release, followTicket: tickets.followTicket })
  const takenOff = (saleId: string) => takenOffText(client, saleId)
  core.adds.add('banner', older.banner)
  core.adds.add('receipt', ({ id }) => takenOff(id) && notice(takenOff(id), 'warn'))
  const refused = createRefusedNews(client, { locked: core.identity.locked, open: () => hands.act('sync-status') })
  const tellSettled = createSettledNews(client)
  core.adds.add('session', {
    afterSync() {
      refused.check()
      tellSettled().catch(console.error)
    },
  })
  core.adds.add('banner', refused.banner)
  const news = createSaleNews(client, {
    document: page,
    ticketTotal,
    takenOff,
    refusedText: refused.textOf,
    showRefused: refused.way,
  })
  core.adds.add('paymentWatcher', { update() {}, paid: ({ sale, table }) => news.follow(sale, table) })
  const checkout = createCheckoutUI(client, {
    watchers: () => core.adds.to('paymentWatcher'),
    more: () => core.slots.render('checkout.method'),
    requireBill: (ticketId) => held.askHeld(() => checkout.checkout()) || bills.requireBill(ticketId),
    inHand,
    ...createTicketShares(client, { ...heldTable, ...reasons }),
    openDrawerFor: printers.openDrawerFor,
    openSplit: split.openSplit,
    extras: () => core.adds.to('payment'),
    basket,
    preferences,
    resetBasket,
    needVoidReason: tickets.needVoidReason,
    settleConflict: tickets.settleConflict,
    openShift: shifts.openShift,
    showReceipt: (id, done) => receipts.showReceipt(id, done),
    printSale: receipts.printReceipt,
    view: createPayView(page),
  })
  const options = createBasketOptions(client, {
    orderTypes,
    basket,
    checkout: checkout.checkout,
    more: () => core.slots.render('basket.options', { basket: client.page.basket }),
  })
  const customers = createCustomerPicker(client, {
    editCustomer: (prefill, saved) => newPerson(client, 'customers', prefill, saved),
    document: page,
    total: () => toCollect(basket.safeSale()),
    sellTo: basket.sellTo,
    holdsAll: () => core.identity.profile() === 'till',
    async seek(text) {
      await client.request('POST', '/api/customers/seek', { text, grant: client.page.currentGrant?.grant })
      await client.sync(false)
    },
  })
  const needs = createOrderNeeds(client, {
    sheet: checkout.sheet,
    chooseCustomer: customers.chooseCustomer,
    nameOrder: tickets.saveTicket,
    loadTicket: tickets.loadTicket,
    checkout: checkout.checkout,
  })
  core.adds.add('payment', needs)
  const payment = {
    isOpen: () => core.sheets.modalName() === 'checkout',
    redraw: checkout.sheet.redraw,
    checkout: checkout.checkout,
  }
  const { unmade, unsent, kitchenNews } = createUnmade(core, production, {
    ...tickets,
    showReceipt: receipts.showReceipt,
    sendSheet: kitchen.sendKitchen,
    payment,
  })
  const refunds = createRefundUI(client, {
    document: page,
    ...reasons,
    ...voidRules,
    vouchers: () => core.adds.to('vouchers')[0],
    autoDrawer: checkout.autoDrawer,
    showReceipt: (id) => receipts.showReceipt(id),
  })
  const sales = createSalesUI(client, {
    ...bills,
    ticketTotal,
    unprintedMark: production.unprintedMark,
    ...kitchenNews,
    history: older,
    showReceipt: (id) => receipts.showReceipt(id),
  })
  const training = createTrainingUI(client, {
    page,
    online: platform.online,
    locked: core.identity.locked,
    restoreBasket: (envelope) => restoreCart(client.page, envelope),
  })

  const screens = [
    pos,
    basket,
    reasons,
    discounts,
    orderTypes,
    sets,
    availability,
    options,
    customers,
    tickets,
    bills,
    kitchen,
    production,
    checkout,
    held,
    unmade,
    unsent,
    needs,
    split,
    refunds,
    receipts,
    whatsapp,
    sales,
    shifts,
    cash,
    cashOuts,
    zSheet,
    scan,
    training,
    createEntities(client),
  ]
  return {
    screens,
    askApproval: hands.askApproval,
    verifyStaffPin: hands.verifyStaffPin,
    act: hands.act,
    tillBusy: shifts.tillBusy,
    payOut: cash.payOut,
    older,
    basket,
    chooseCustomer: customers.chooseCustomer,
    ...equipment,
    dispatch,
    chatSheet,
    openExternal,
    production,
    pos,
    payment: checkout.sheet,
    inHand,
    news,
    reasons,
    receipts,
    sales,
    photos,
    training,
    availability,
    tickets,
    billedGuard: bills.billedGuard,
    ticketTotal,
    kitchenNews,
    scan,
  }
}

/** What pages of the office may ask of the till's. */
export type Till = ReturnType<typeof createTill>
