import type { CommandTable } from '../state/command-table.ts'
import { ofSale } from '../state/shops.ts'
import { paymentProofCommand } from './proof-history.ts'

export const PAYMENT_COMMANDS = {
  'sale.paymentProof': { run: paymentProofCommand, needs: 'sale.complete', cashier: 'free', shops: ofSale },
} satisfies CommandTable
