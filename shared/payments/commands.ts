/*
 * Registers `sale.paymentProof` with its handler, its access rules and the lookup of its shop.
 */
import type { CommandTable } from '../state/command-table.ts'
import { shopOfSale } from '../state/shops.ts'
import { paymentProofCommand } from './proof-history.ts'

export const PAYMENT_COMMANDS = {
  'sale.paymentProof': { run: paymentProofCommand, needs: 'sale.complete', cashier: 'free', shops: shopOfSale },
} satisfies CommandTable
