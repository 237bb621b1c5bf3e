import type { CommandTable, ShopsOf } from '../state/command-table.ts'
import { anyShop, shopInData, shopOfRow } from '../state/shops.ts'
import { adjustLot } from './adjust.ts'
import { issueBatch } from './batch.ts'
import { refundDeposit, takeDeposit } from './deposits.ts'
import { expireLots } from './expire.ts'
import { issuePrepaid } from './issue.ts'

const valueSaleRights = { needs: 'account.settle', cashier: 'money', shops: shopInData } as const

/** The shop that took the money gives it back, unless the command names another. */
const depositShop: ShopsOf = (data, state) =>
  (data.storeId ? shopInData : shopOfRow('valueReceipts', 'depositId'))(data, state)

/**
 * Commands that move deposits and prepaid value. They take money as sales do (`takeMoney`, `giveMoney`), so they stand
 * above shared/cash. What a sale asks of such value is in shared/value.
 */
export const VALUE_COMMANDS = {
  'deposit.take': { run: takeDeposit, ...valueSaleRights },
  'deposit.refund': { run: refundDeposit, needs: 'sale.refund', shops: depositShop },
  'prepaid.issue': { run: issuePrepaid, ...valueSaleRights },
  'prepaid.batch': { run: issueBatch, ...valueSaleRights, needs: 'sale.complete' },
  'prepaid.adjust': { run: adjustLot, needs: 'sale.refund', shops: anyShop },
  'prepaid.expire': { run: expireLots, needs: null, only: 'owner', shops: anyShop },
  'value.adjust': { run: adjustLot, needs: 'sale.refund', shops: anyShop },
  'value.expire': { run: expireLots, needs: null, only: 'server', shops: anyShop },
} satisfies CommandTable
