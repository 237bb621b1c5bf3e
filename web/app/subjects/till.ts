/*
 * Creates the till's screens in dependency order and connects them through callbacks. Equipment,
 * production, selling, tickets and paying refer to each other in a circle, so earlier ones receive
 * arrow functions that read later constants when called. State is shared through `client.page`,
 * and hooks for saving and syncing go into the `session` extensions. The returned object gathers
 * what other subjects may use, while `screens` lists the screens themselves.
 */
import { sum } from '../../../shared/core/money.ts'
import type { AskApproval } from '../../access/approval-sheet.ts'
import type { StaffGrants } from '../../access/staff-grants.ts'
import { isBasketUnchanged } from '../../client/basket.ts'
import { createAttemptStore } from '../../device/store/attempt-store.ts'
import { createWindows } from '../../device/windows.ts'
import { createKitchen } from '../../kitchen/kitchen.ts'
import { createMoneyInHand } from '../../payments/money-in-hand.ts'
import { hasCome } from '../../payments/money-place.ts'
import { createProductionUI } from '../../plugins/production/production.ts'
import { createOlderReceipts } from '../../sales/older-receipts.ts'
import { createSalesUI } from '../../sales/sales.ts'
import { createEntityActions } from '../../shell/entities.ts'
import { createPhotos } from '../../shell/photos.ts'
import { createTicketClaim } from '../../tickets/ticket-claim.ts'
import { createTickets } from '../../tickets/tickets.ts'
import { createReasons } from '../../till/reasons.ts'
import { createTrainingUI } from '../../training/training.ts'
import type { Core } from '../core.ts'
import { restoreCart } from '../saved-basket.ts'
import { createCashScreens } from './cash.ts'
import { createEquipment } from './equipment.ts'
import { createPapers } from './papers.ts'
import { createPaying, followSales } from './paying.ts'
import { createSelling } from './selling.ts'
import { createUnmade } from './unmade.ts'

/**
 * What the till can't build itself. The object is also spread into the result, so other subjects
 * reach these services through `Till`.
 */
export interface TillServices {
  /** Runs an action as a button with this data would. */
  act(action: string, data?: DOMStringMap): unknown
  askApproval: AskApproval
  verifyStaffPin: StaffGrants['verifyStaffPin']
  /** Shows an item's stock and its history. */
  showStock(itemId: string): void
}

/** Wires the screens of the till with each other. */
export function createTill(core: Core, services: TillServices) {
  const { client, platform, extensions, identity, sheets } = core
  const { page, bridge } = platform
  const reasons = createReasons(client)
  const photos = createPhotos({ page, bridge, toast: client.toast, showError: client.showError })
  const older = createOlderReceipts(client)
  extensions.add('banner', older.banner)
  // Asked on each call, since both values change while the till runs.
  const isBusy = () => client.page.busy || identity.locked()
  const checkout = () => paying.checkout.checkout()

  const claimedTable = createTicketClaim(client)
  extensions.add('session', claimedTable.watcher)
  const inHand = createMoneyInHand(client, createAttemptStore(platform.preferences), {
    windows: createWindows(page.defaultView?.navigator.locks),
    // Comparing with `true` turns the `undefined` of a page without focus into `false`.
    isTyping: () => page.activeElement?.matches('[data-edc]') === true,
  })
  extensions.add('session', {
    async saveDrafts() {
      // Book payments before another member signs in, so that they see the table like everyone else. With unsaved
      // dishes, order and money stay at this till.
      if (isBasketUnchanged(client.page)) await inHand.bookPayments(true)
    },
  })
  function resetBasket(): void {
    // Read before the reset, since afterwards the page may no longer know which order was open and
    // its claim would stay.
    const { currentTicket } = client.page
    core.resetBasket()
    // Neither promise is awaited, so the caller can go on at once while the claim and the payments
    // are settled in the background.
    void claimedTable.releaseClaim(currentTicket)
    void inHand.bookPayments()
  }

  const { paper, ...equipment } = createEquipment(core, {
    slipsToPrint: () => production.slipsToPrint(),
    // `selling` is created below, so it is read when a scan arrives. Passing `selling.scan`
    // directly would throw during wiring.
    scanned: (event) => void selling.scan.sources.accept(event, { source: 'integrated' }),
  })
  const papers = createPapers(core, { ...paper, isBusy })
  const { dispatch, bills } = papers
  const { showReceipt } = papers.receipts
  const production = createProductionUI(client, {
    ...paper,
    app: page.defaultView ?? page,
    isBusy,
    isSaving: () => ['ticket-save', 'ticket-conflict'].includes(sheets.modalName()),
    hasPrinter: () => equipment.printers.profiles().length > 0,
    alone: core.alone,
  })
  extensions.add('session', { afterSync: production.sendLateVoids })
  const kitchen = createKitchen(client, {
    ...production,
    productionSheet: production.send,
    dispatch,
    viewport: page.defaultView ?? undefined,
    inRoom: core.syncer.inRoom,
  })
  const money = createCashScreens(core, { ...reasons, ...older, ...papers, ...photos })
  const { shifts, cash } = money

  const selling = createSelling(core, {
    ...services,
    ...reasons,
    ...shifts,
    resetBasket,
    // Counts only payments for the current basket that `hasCome` accepts. With attempts of 50 and
    // 30, where just the first is accepted, the result is 50.
    unbookedMoney: () =>
      sum(inHand.paymentsForOrder(client.page.basket).filter(hasCome), ({ attempt }) => attempt.amount),
    pendingVoids: () => tickets.pendingVoids(),
    checkout,
    // An empty id also counts as none, and opens the form for a new item.
    editItem: (id) =>
      id ? services.act('edit-entity', { entity: 'items', id }) : services.act('new-entity', { id: 'items' }),
  })
  // `resetBasket` stands last so that the version above, which also releases the claim and books
  // payments, wins over one from the spreads.
  const tickets = createTickets(client, { ...production, ...bills, ...selling.basket, ...reasons, resetBasket })
  const news = followSales(core, papers, () => services.act('sync-status'))
  const paying = createPaying(core, {
    ...reasons,
    ...claimedTable,
    ...shifts,
    ...equipment.printers,
    selling,
    papers,
    tickets,
    inHand,
    resetBasket,
  })
  const { sheet } = paying.checkout
  // The checkout sheet counts as open only while it is the current modal, which is why `isOpen`
  // asks for its name each time.
  const unmade = createUnmade(core, production, {
    ...tickets,
    showReceipt,
    payment: { ...sheet, isOpen: () => sheets.modalName() === 'checkout' },
  })
  const sales = createSalesUI(client, {
    ...production,
    ...papers,
    ...bills,
    ...unmade.kitchenNews,
    history: older,
    showReceipt,
  })
  const training = createTrainingUI(client, {
    page,
    online: platform.online,
    locked: identity.locked,
    restoreBasket: (envelope) => restoreCart(client.page, envelope),
  })

  const otherScreens = [reasons, tickets, kitchen, production, sales, training, createEntityActions(client)]
  // Where two spreads share a name, the later one wins, so the order of these entries matters.
  return {
    screens: [selling, papers, paying, money, unmade, ...otherScreens],
    ...services,
    ...equipment,
    ...papers,
    ...selling,
    payOut: cash.payOut,
    older,
    shifts,
    chooseCustomer: paying.customers.chooseCustomer,
    production,
    payment: sheet,
    inHand,
    news,
    reasons,
    sales,
    photos,
    training,
    tickets,
    kitchenNews: unmade.kitchenNews,
  }
}

/** Passed to all other subjects. */
export type Till = ReturnType<typeof createTill>
