/*
 * Binds `sale.setCustomer` to its handler, to the shop of its sale, and to the rule that asks
 * approval for cashiers.
 */
import type { CommandTable } from '../state/command-table.ts'
import { shopOfSale } from '../state/shops.ts'
import { customerApproval, saleCustomerCommand } from './sale-customer.ts'

export const CUSTOMER_COMMANDS = {
  'sale.setCustomer': {
    run: saleCustomerCommand,
    needs: 'sale.complete',
    cashier: 'free',
    shops: shopOfSale,
    approval: customerApproval,
  },
} satisfies CommandTable
