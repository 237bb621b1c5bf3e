import type { CommandTable } from '../state/command-table.ts'
import { ofSale } from '../state/shops.ts'
import { paymentProofCommand } from './proof-history.ts'
import { customerApproval, saleCustomerCommand } from './sale-customer.ts'

export const PAYMENT_COMMANDS = {
  'sale.paymentProof': { run: paymentProofCommand, needs: 'sale.complete', cashier: 'free', shops: ofSale },
  'sale.setCustomer': {
    run: saleCustomerCommand,
    needs: 'sale.complete',
    cashier: 'free',
    shops: ofSale,
    approval: customerApproval,
  },
} satisfies CommandTable
