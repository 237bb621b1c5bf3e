/*
 * Ties each command on tickets, their payments and kitchen slips to the function that carries it
 * out, and to the conditions that go with it. An entry is mostly data: the right it needs, how
 * cashiers and waiters may use it, and how it is relayed. Its functions are handed the command's
 * data and the state, and work out from them which shops are concerned or whether a further right
 * is due. Settings that several entries share are spread in from constants, so a change to one of
 * those reaches every entry that spreads it.
 */
import { typedPrice } from '../access/command-rules.ts'
import { findById } from '../core/validate.ts'
import { rowsOf } from '../schemas/fields.ts'
import type { CommandTable } from '../state/command-table.ts'
import { shopInData, shopInDataAndRow, shopOfRow } from '../state/shops.ts'
import { clearSlips } from './earlier-slips.ts'
import { changeKitchenStatus, sendToKitchen } from './kitchen.ts'
import { mergeTickets } from './merge.ts'
import { payTicket, refundTicketPayment, unseeTicketPayment } from './payments.ts'
import type { Ticket } from './rows.ts'
import { splitTicket } from './split.ts'
import { cancelDishes } from './station-cancels.ts'
import { claimTicket } from './ticket-claim.ts'
import { deleteTicket } from './ticket-delete.ts'
import { addTicketLines } from './ticket-lines.ts'
import { saveTicket } from './ticket-save.ts'
import { deletionApproval, voidApproval } from './void-approval.ts'

/** Cashiers and waiters act in their own name, and may use it in training. */
const BY_SERVERS = { cashier: 'self', waiter: 'self', practised: true } as const

/** The right to send to a station includes changing its slips. */
const ON_SLIP = {
  needs: 'kitchen.send',
  ...BY_SERVERS,
  shops: shopOfRow('kitchenOrders'),
  relayed: { carried: true, ofSlip: true },
} as const

/**
 * Built once because a merge calls it for each of its tickets. It takes an object with an `id`,
 * like the data of a command on a single ticket.
 */
const shopOfTicket = shopOfRow('tickets')

/**
 * `satisfies` checks the entries but keeps the exact command names in the type, which an
 * annotation with `CommandTable` could widen. Within an entry, a member written after a spread
 * replaces the spread one.
 */
export const TICKET_COMMANDS = {
  'ticket.save': {
    run: saveTicket,
    needs: 'ticket.save',
    alsoNeeds: typedPrice('id'),
    ...BY_SERVERS,
    shops: shopInDataAndRow('tickets'),
    approval: voidApproval,
    endsBasket: true,
    relayed: { carried: true, opensTicket: true },
  },
  'ticket.delete': {
    run: deleteTicket,
    needs: 'ticket.delete',
    // Counts the lines of the stored ticket, not anything the command says about them. A ticket
    // with two lines also needs `ticket.cancel`; one with no lines, or an id that isn't found,
    // gives null and so adds no right.
    alsoNeeds: ({ id }, state) =>
      findById(rowsOf<Ticket>(state, 'tickets'), id)?.lines?.length ? 'ticket.cancel' : null,
    cashier: 'self',
    shops: shopOfRow('tickets'),
    approval: deletionApproval,
    practised: true,
    relayed: { carried: true, atomic: true },
  },
  'ticket.split': {
    run: splitTicket,
    needs: 'ticket.split',
    ...BY_SERVERS,
    shops: shopOfRow('tickets'),
    relayed: { carried: true, atomic: true },
  },
  'ticket.merge': {
    run: mergeTickets,
    needs: 'ticket.merge',
    ...BY_SERVERS,
    // A merge names several tickets, so the shops of all of them go into one flat list, and two
    // tickets of the same shop aren't reduced to one entry. `ids` may be anything here: without
    // the array test, a missing list would throw instead of giving no shops.
    shops: ({ ids }, state) => (Array.isArray(ids) ? ids.flatMap((id) => shopOfTicket({ id }, state)) : []),
    relayed: { carried: true, atomic: true },
  },
  'ticket.lines.add': {
    run: addTicketLines,
    needs: 'ticket.save',
    alsoNeeds: typedPrice('id'),
    ...BY_SERVERS,
    shops: shopInDataAndRow('tickets'),
    endsBasket: true,
    relayed: { carried: true, opensTicket: true },
  },
  'ticket.claim': {
    run: claimTicket,
    needs: 'ticket.save',
    ...BY_SERVERS,
    shops: shopInDataAndRow('tickets'),
    unasked: true,
    relayed: { carried: true },
  },
  'ticket.pay': {
    run: payTicket,
    needs: 'sale.complete',
    cashier: 'money',
    shops: shopInDataAndRow('tickets', 'ticketId'),
    relayed: { atomic: true, partialPayment: true },
  },
  'ticket.unseePayment': {
    run: unseeTicketPayment,
    needs: 'sale.complete',
    cashier: 'money',
    shops: shopInDataAndRow('ticketPayments', 'paymentId'),
    relayed: { atomic: true, partialPayment: true },
  },
  // The money leaves the drawer of the shop that took the share, whatever shop the command names.
  'ticket.refundPayment': {
    run: refundTicketPayment,
    needs: 'sale.refund',
    shops: shopInDataAndRow('ticketPayments', 'paymentId'),
    relayed: { atomic: true, partialPayment: true },
  },
  'kitchen.send': {
    run: sendToKitchen,
    needs: 'kitchen.send',
    ...BY_SERVERS,
    shops: shopOfRow('tickets', 'ticketId'),
    relayed: { carried: true },
  },
  'kitchen.status': { run: changeKitchenStatus, ...ON_SLIP },
  'kitchen.cancel': { run: cancelDishes, ...ON_SLIP },
  'kitchen.clear': {
    run: clearSlips,
    needs: 'kitchen.send',
    ...BY_SERVERS,
    shops: shopInData,
  },
} satisfies CommandTable
