/*
 * Maps the name of each sale command to the function that runs it and to the terms of its use:
 * `needs` names a permission, `only` a role. Repaying shares the permission of refunds, and tips
 * that of completing. `satisfies` checks the table while its type keeps the exact keys.
 */
import type { CommandTable } from '../state/command-table.ts'
import { ofDataAnd, ofSale } from '../state/shops.ts'
import { archiveCommand } from './archive.ts'
import { chargesPreset } from './charges.ts'
import { saleComplete } from './complete.ts'
import { repaySale } from './corrections.ts'
import { refundSale } from './refunds.ts'
import { tipCommand } from './tips.ts'

export const SALE_COMMANDS = {
  'sale.complete': {
    run: saleComplete,
    needs: 'sale.complete',
    cashier: 'money',
    shops: ofDataAnd('tickets', 'ticketId'),
  },
  'sale.refund': { run: refundSale, needs: 'sale.refund', cashier: 'money' },
  'sale.repay': { run: repaySale, needs: 'sale.refund' },
  'sale.archive': { run: archiveCommand, only: 'owner' },
  'sale.tip': { run: tipCommand, needs: 'sale.complete', shops: ofSale },
  'settings.chargesPreset': { run: chargesPreset, only: 'owner' },
} satisfies CommandTable
