import type { AccessSpec } from '../state/command-table.ts'
import { anyShop, shopInDataAndRow } from '../state/shops.ts'

/** Operations of the shop server that follow the access rules of commands: payments at a provider, and the relay. */

const shopInDataAndTicket = shopInDataAndRow('tickets', 'ticketId')

export const SERVER_OPERATIONS = {
  'payment.start': { needs: 'sale.complete', cashier: 'money', shops: shopInDataAndTicket },
  'payment.cancel': { needs: 'sale.complete', cashier: 'self', shops: shopInDataAndTicket },
  'payment.refund': { needs: 'sale.refund', shops: shopInDataAndTicket },
  'payment.resolve': { needs: 'sale.refund', shops: anyShop },
  'relay.designate': { needs: null, only: 'managers', shops: anyShop },
} satisfies Readonly<Record<string, AccessSpec>>
