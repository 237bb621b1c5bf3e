import { customerApproval } from '../access/approval-rules.ts'
import type { CommandTable } from '../state/command-table.ts'
import { later } from '../state/later.ts'
import { ofSale } from '../state/shops.ts'

export const PAYMENT_COMMANDS = {
  'sale.paymentProof': { run: later, needs: 'sale.complete', cashier: 'free', shops: ofSale },
  'sale.setCustomer': {
    run: later,
    needs: 'sale.complete',
    cashier: 'free',
    shops: ofSale,
    approval: customerApproval,
  },
} satisfies CommandTable
