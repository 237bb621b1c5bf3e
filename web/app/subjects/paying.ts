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
import { reportSettled } from '../../device/refused/tell-settled.ts'
import { createPaperInHand } from '../../documents/paper-in-hand.ts'
import { takenOffText } from '../../shell/refused-advice.ts'
import { createRefusedNews } from '../../shell/refused-news.ts'
import type { createTickets } from '../../tickets/tickets.ts'
import { createBasketOptions } from '../../till/basket-options.ts'
import type { Reasons } from '../../till/reasons.ts'
import { notice } from '../../ui/states.ts'
import type { Core } from '../core.ts'
import { newPerson } from './new-person.ts'
import type { Papers } from './papers.ts'
import type { Selling } from './selling.ts'

type PayingDeps = Reasons &
  Pick<CheckoutDeps, 'inHand' | 'openDrawerFor' | 'openShift' | 'resetBasket'> &
  Pick<SharesDeps, 'releaseClaim'> & { selling: Selling; papers: Papers; tickets: ReturnType<typeof createTickets> }

/** What becomes of sales once they are made: the shop may refuse some, or part of them. */
export function followSales({ client, platform, adds, identity }: Core, { ticketTotal }: Papers, open: () => unknown) {
  const paidThoughRemoved = (saleId: string) => takenOffText(client, saleId)
  const refused = createRefusedNews(client, { locked: identity.locked, open })
  const news = createSaleNews(client, {
    document: platform.page,
    ticketTotal,
    paidThoughRemoved,
    refusedText: refused.textOf,
    showRefused: refused.way,
  })
  adds.add('receipt', ({ id }) => paidThoughRemoved(id) && notice(paidThoughRemoved(id), 'warn'))
  adds.add('session', {
    afterSync() {
      refused.check()
      reportSettled(client).catch(console.error)
    },
  })
  adds.add('banner', refused.banner)
  adds.add('paymentWatcher', { update() {}, paid: ({ sale, table }) => news.followSale(sale, table) })
  return news
}

/** The payment, what it has to know first, and how money goes back. */
export function createPaying({ client, platform, adds, slots, identity }: Core, deps: PayingDeps) {
  const { selling, papers, tickets } = deps
  const { basket } = selling
  const { receipts } = papers
  const { page: document } = platform
  adds.add('session', {
    // Whoever takes no money shows no code.
    afterSync: () => void (identity.profile() === 'till' && cacheQrisImages(client).catch(() => undefined)),
  })
  const split = createSplitBill(client, { document })
  const checkout = createCheckoutUI(client, {
    ...deps,
    ...selling,
    ...tickets,
    ...createTicketShares(client, deps),
    watchers: () => adds.to('paymentWatcher'),
    pluginMethods: () => slots.render('checkout.method'),
    requireBill: papers.bills.requireBill,
    openSplit: split.openSplit,
    extras: () => adds.to('payment'),
    showReceipt: (id, done) => receipts.showReceipt(id, done),
    printSale: receipts.printReceipt,
    view: createPayView(document),
  })
  const options = createBasketOptions(client, {
    ...selling,
    checkout: checkout.checkout,
    more: () => slots.render('basket.options', { basket: client.page.basket }),
  })
  const customers = createCustomerPicker(client, {
    editCustomer: (prefill, saved) => newPerson(client, 'customers', { prefill, saved }),
    document,
    total: () => amountToCollect(basket.safeSale()),
    sellTo: basket.sellTo,
    holdsAll: () => identity.profile() === 'till',
    async seek(text) {
      await client.request('POST', '/api/customers/seek', { text, grant: client.page.currentGrant?.grant })
      await client.sync(false)
    },
  })
  const needs = createOrderNeeds(client, {
    ...checkout,
    chooseCustomer: customers.chooseCustomer,
    nameOrder: tickets.saveTicket,
    loadTicket: tickets.loadTicket,
  })
  adds.add('payment', needs)
  const inHand = createPaperInHand(client, { ...papers, ...papers.bills, ...basket, ...tickets, ...checkout })
  adds.add('payment', inHand)
  const refunds = createRefundUI(client, {
    document,
    ...deps,
    ...papers.voidRules,
    vouchers: () => adds.to('vouchers')[0],
    autoDrawer: checkout.autoDrawer,
    showReceipt: (id) => receipts.showReceipt(id),
  })
  return { checkout, customers, parts: [options, customers, checkout, needs, inHand, split, refunds] }
}
