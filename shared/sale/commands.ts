import type { CommandTable } from '../state/command-table.ts'
import { ofDataAnd, ofSale } from '../state/shops.ts'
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
  'sale.tip': { run: tipCommand, needs: 'sale.complete', shops: ofSale },
  'settings.chargesPreset': { run: chargesPreset, only: 'owner' },
} satisfies CommandTable
