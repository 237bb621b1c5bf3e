import { typedPrice } from '../access/command-rules.ts'
import { findById } from '../core/validate.ts'
import { rowsOf } from '../schemas/fields.ts'
import type { CommandTable } from '../state/command-table.ts'
import { anyShop, ofData, ofDataAnd, ofRow } from '../state/shops.ts'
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

/** Whoever serves guests does it in their own name, and may practise it. */
const serving = { cashier: 'self', waiter: 'self', practised: true } as const

/** Whoever sends to a station also says what becomes of its slips. */
const ofSlip = {
  needs: 'kitchen.send',
  ...serving,
  shops: anyShop,
  relayed: { carried: true, ofSlip: true },
} as const

const ofMerged = ofRow('tickets')

export const TICKET_COMMANDS = {
  'ticket.save': {
    run: saveTicket,
    needs: 'ticket.save',
    alsoNeeds: typedPrice('id'),
    ...serving,
    shops: ofDataAnd('tickets'),
    approval: voidApproval,
    endsBasket: true,
    relayed: { carried: true, creates: true },
  },
  'ticket.delete': {
    run: deleteTicket,
    needs: 'ticket.delete',
    alsoNeeds: ({ id }, state) =>
      findById(rowsOf<Ticket>(state, 'tickets'), id)?.lines?.length ? 'ticket.cancel' : null,
    cashier: 'self',
    shops: ofRow('tickets'),
    approval: deletionApproval,
    practised: true,
    relayed: { carried: true, atomic: true },
  },
  'ticket.split': {
    run: splitTicket,
    needs: 'ticket.split',
    ...serving,
    shops: ofRow('tickets'),
    relayed: { carried: true, atomic: true },
  },
  'ticket.merge': {
    run: mergeTickets,
    needs: 'ticket.merge',
    ...serving,
    shops: ({ ids }, state) => (Array.isArray(ids) ? ids.flatMap((id) => ofMerged({ id }, state)) : []),
    relayed: { carried: true, atomic: true },
  },
  'ticket.lines.add': {
    run: addTicketLines,
    needs: 'ticket.save',
    alsoNeeds: typedPrice('id'),
    ...serving,
    shops: ofDataAnd('tickets'),
    endsBasket: true,
    relayed: { carried: true, creates: true },
  },
  'ticket.claim': {
    run: claimTicket,
    needs: 'ticket.save',
    ...serving,
    shops: ofDataAnd('tickets'),
    unasked: true,
    relayed: { carried: true },
  },
  'ticket.pay': {
    run: payTicket,
    needs: 'sale.complete',
    cashier: 'money',
    shops: ofDataAnd('tickets', 'ticketId'),
    relayed: { atomic: true, share: true },
  },
  'ticket.unseePayment': {
    run: unseeTicketPayment,
    needs: 'sale.complete',
    cashier: 'money',
    shops: ofDataAnd('ticketPayments', 'paymentId'),
    relayed: { atomic: true, share: true },
  },
  // Whatever shop it names, the money comes out of the one that took the share.
  'ticket.refundPayment': {
    run: refundTicketPayment,
    needs: 'sale.refund',
    shops: ofDataAnd('ticketPayments', 'paymentId'),
    relayed: { atomic: true, share: true },
  },
  'kitchen.send': {
    run: sendToKitchen,
    needs: 'kitchen.send',
    ...serving,
    shops: ofRow('tickets', 'ticketId'),
    relayed: { carried: true },
  },
  'kitchen.status': { run: changeKitchenStatus, ...ofSlip },
  'kitchen.cancel': { run: cancelDishes, ...ofSlip },
  'kitchen.clear': {
    run: clearSlips,
    needs: 'kitchen.send',
    ...serving,
    shops: ofData,
  },
} satisfies CommandTable
