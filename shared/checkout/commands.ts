/*
 * Connects the names of commands that concern sales to the functions that run them. Beside each
 * function stand the rules that apply to its command, such as the permission it needs and the
 * shops it concerns. `satisfies` checks the entries against the table type but keeps their exact
 * types.
 */
import {
  requireOpenOwnShift,
  requireRefundFromOwnDrawer,
  typedPrice,
  voidOfClosedShift,
} from '../access/command-rules.ts'
import { chargesPreset } from '../receipts/charges.ts'
import { saleTipTotal, tipCommand } from '../sale/tips.ts'
import type { CommandTable } from '../state/command-table.ts'
import { anyShop, shopInDataAndRow, shopOfSale } from '../state/shops.ts'
import { archiveCommand } from './archive.ts'
import { stateAsSeen } from './as-seen.ts'
import { saleApproval, saleComplete } from './complete.ts'
import { repaySale } from './corrections.ts'
import { surplusToReturn } from './pay-basket.ts'
import { refundableSale, refundPreview } from './refund-preview.ts'
import { refundSale } from './refunds.ts'

export const SALE_COMMANDS = {
  'sale.complete': {
    run: saleComplete,
    needs: 'sale.complete',
    alsoNeeds: typedPrice('ticketId'),
    cashier: 'money',
    shops: shopInDataAndRow('tickets', 'ticketId'),
    approval: saleApproval,
    givesBack: surplusToReturn,
    practised: true,
    endsBasket: true,
    relayed: { atomic: true },
  },
  'sale.refund': {
    run: refundSale,
    needs: 'sale.refund',
    cashier: requireRefundFromOwnDrawer,
    shops: shopOfSale,
    refuses: voidOfClosedShift,
    // Works out how much a refund hands back. The tip is added if `refundTip` is set, and is read
    // from the state that the refunding till knew: a refund of 12,000 with a known tip of 2,000
    // gives 14,000, while a tip added elsewhere in the meantime doesn't count.
    givesBack(state, data) {
      const { total, valueTotal = 0 } = refundPreview(state, data)
      if (!data.refundTip) return total + valueTotal
      const knownState = stateAsSeen(state, String(data.saleId), data.seen)
      return total + valueTotal + saleTipTotal(knownState, refundableSale(knownState, data.saleId))
    },
    practised: true,
  },
  'sale.repay': { run: repaySale, needs: 'sale.refund', shops: shopOfSale },
  'sale.archive': { run: archiveCommand, needs: null, only: 'owner', shops: anyShop },
  'sale.tip': { run: tipCommand, needs: 'sale.complete', cashier: requireOpenOwnShift, shops: shopOfSale },
  'settings.chargesPreset': { run: chargesPreset, needs: null, only: 'owner', shops: anyShop },
} satisfies CommandTable
