/*
 * Joins selling, papers and tickets into checkout, customer choice, splitting and refunds, and
 * follows each sale after it is paid. Checkout is built first, since basket options, order needs,
 * the bill check and refunds borrow functions from it. Contributions from other subjects are
 * passed as functions that look up the extensions when called, so the order in which subjects
 * register doesn't matter to them. After a sync, one session hook announces refusals and another
 * caches payment code images on tills.
 */
import { amountToCollect } from '../../../shared/sale/value-rows.ts'
import { type CheckoutDeps, createCheckoutUI } from '../../checkout/checkout-sheet.ts'
import { createOrderNeeds } from '../../checkout/order-needs.ts'
import { createPayView } from '../../checkout/pay-view.ts'
import { cacheQrisImages } from '../../checkout/qris-screen.ts'
import { createRefundUI } from '../../checkout/refunds.ts'
import { createSaleNews } from '../../checkout/sale-news.ts'
import { createSplitBill } from '../../checkout/split-bill.ts'
import { createTicketShares, type SharesDeps } from '../../checkout/ticket-shares.ts'
import { createCustomerPicker } from '../../customers/customer-picker.ts'
import { reportSettled } from '../../device/refused/report-settled.ts'
import { createBillMismatch } from '../../documents/bill-mismatch.ts'
import { removedDishesText } from '../../shell/refused-advice.ts'
import { createRefusedNews } from '../../shell/refused-news.ts'
import type { createTickets } from '../../tickets/tickets.ts'
import { createBasketOptions } from '../../till/basket-options.ts'
import type { Reasons } from '../../till/reasons.ts'
import { notice } from '../../ui/states.ts'
import type { Core } from '../core.ts'
import { openPersonForm } from './new-person.ts'
import type { Papers } from './papers.ts'
import type { Selling } from './selling.ts'

type PayingDeps = Reasons &
  Pick<CheckoutDeps, 'inHand' | 'openDrawerFor' | 'openShift' | 'resetBasket'> &
  Pick<SharesDeps, 'releaseClaim'> & { selling: Selling; papers: Papers; tickets: ReturnType<typeof createTickets> }

/** Follows sales after they are made, since the shop may refuse them or parts of them. */
export function followSales(
  { client, platform, extensions, identity }: Core,
  { ticketTotal }: Papers,
  open: () => unknown,
) {
  // Gives the text about dishes of this sale that were removed, used both for the news after
  // payment and for the notice on the receipt.
  const removedDishes = (saleId: string) => removedDishesText(client, saleId)
  const refused = createRefusedNews(client, { locked: identity.locked, open })
  const news = createSaleNews(client, {
    document: platform.page,
    ticketTotal,
    paidThoughRemoved: removedDishes,
    refusedText: refused.refusalText,
    showRefused: refused.noticeOptions,
  })
  // An empty text makes the whole expression falsy, so a receipt without removed dishes gets no
  // notice.
  extensions.add('receipt', ({ id }) => removedDishes(id) && notice(removedDishes(id), 'warn'))
  extensions.add('session', {
    afterSync() {
      refused.announceNew()
      reportSettled(client).catch(console.error)
    },
  })
  extensions.add('banner', refused.banner)
  // The watcher must have both methods, but following a sale needs only the moment it is paid, so
  // `update` does nothing.
  extensions.add('paymentWatcher', { update() {}, paid: ({ sale, table }) => news.followSale(sale, table) })
  return news
}

/** Wires payments and refunds. */
export function createPaying({ client, platform, extensions, slots, identity }: Core, deps: PayingDeps) {
  const { selling, papers, tickets } = deps
  const { basket } = selling
  const { receipts } = papers
  const { page: document } = platform
  extensions.add('session', {
    // Only tills show payment codes.
    afterSync: () => void (identity.profile() === 'till' && cacheQrisImages(client).catch(() => undefined)),
  })
  const split = createSplitBill(client, { document })
  // Later spreads win over earlier ones, and the members named below win over all of them. Check
  // for equal names before adding a member to deps, selling, tickets or the ticket shares.
  const checkout = createCheckoutUI(client, {
    ...deps,
    ...selling,
    ...tickets,
    ...createTicketShares(client, deps),
    watchers: () => extensions.at('paymentWatcher'),
    pluginMethods: () => slots.render('checkout.method'),
    requireBill: papers.bills.requireBill,
    openSplit: split.openSplit,
    extras: () => extensions.at('payment'),
    // Passes on just the id and the callback, so that checkout depends on no more of showReceipt
    // than these two.
    showReceipt: (id, onClose) => receipts.showReceipt(id, onClose),
    printSale: receipts.printReceipt,
    view: createPayView(document),
  })
  const options = createBasketOptions(client, {
    ...selling,
    checkout: checkout.checkout,
    more: () => slots.render('basket.options', { basket: client.page.basket }),
  })
  const customers = createCustomerPicker(client, {
    // The form's code is imported when this is called, so opening it the first time can take a
    // moment. The callback onSaved returns the saved customer to the picker's flow.
    editCustomer: (prefill, onSaved) => openPersonForm(client, 'customers', { prefill, onSaved }),
    document,
    // Computed from the current basket at each call, because the basket can change while the
    // picker is in use.
    total: () => amountToCollect(basket.safeSale()),
    sellTo: basket.sellTo,
    hasAllCustomers: () => identity.profile() === 'till',
    async fetchCustomers(text) {
      // The answer to the search is not read here. The sync has to come after it, as that is the
      // step that can bring the found customers into the local state. A failed request throws
      // before the sync.
      await client.request('POST', '/api/customers/seek', { text, grant: client.page.currentGrant?.grant })
      await client.sync(false)
    },
  })
  // Needs the customer picker and the checkout to exist already, since it sends the user to either
  // one for what an order still lacks.
  const needs = createOrderNeeds(client, {
    ...checkout,
    chooseCustomer: customers.chooseCustomer,
    nameOrder: tickets.saveTicket,
    loadTicket: tickets.loadTicket,
  })
  extensions.add('payment', needs)
  // The till knows this part as `inHand`. It is registered after the order needs, so its extension
  // comes later in the list.
  const inHand = createBillMismatch(client, { ...papers, ...papers.bills, ...basket, ...tickets, ...checkout })
  extensions.add('payment', inHand)
  const refunds = createRefundUI(client, {
    document,
    ...deps,
    ...papers.voidRules,
    // Takes the first registered source of vouchers, or undefined when no subject offers any.
    vouchers: () => extensions.at('vouchers')[0],
    autoDrawer: checkout.autoDrawer,
    showReceipt: (id) => receipts.showReceipt(id),
  })
  return { checkout, customers, parts: [options, customers, checkout, needs, inHand, split, refunds] }
}
