import type { CommandTable, ShopsOf } from '../state/command-table.ts'
import { later } from '../state/later.ts'
import { anyShop, ofData, ofRow } from '../state/shops.ts'
import { refundDeposit, takeDeposit } from './deposits.ts'

const soldAsValue = { run: later, needs: 'account.settle', cashier: 'money', shops: ofData } as const

/** Money goes back from the shop that took it, unless the command names another. */
const ofDeposit: ShopsOf = (data, state) => (data.storeId ? ofData : ofRow('valueReceipts', 'depositId'))(data, state)

/**
 * The commands that move deposits and prepaid value. They take money as sales do (`takeMoney`, `giveMoney`), so they stand
 * above them; what a sale asks of such value stands in shared/value.
 */
export const VALUE_COMMANDS = {
  'deposit.take': { ...soldAsValue, run: takeDeposit },
  'deposit.refund': { run: refundDeposit, needs: 'sale.refund', shops: ofDeposit },
  'prepaid.issue': soldAsValue,
  'prepaid.batch': { ...soldAsValue, needs: 'sale.complete' },
  'prepaid.adjust': { run: later, needs: 'sale.refund', shops: anyShop },
  'prepaid.expire': { run: later, needs: null, only: 'owner', shops: anyShop },
  'value.adjust': { run: later, needs: 'sale.refund', shops: anyShop },
  'value.expire': { run: later, needs: null, only: 'server', shops: anyShop },
} satisfies CommandTable
