import type { CommandTable } from '../state/command-table.ts'
import { later } from '../state/later.ts'
import { anyShop, ofData } from '../state/shops.ts'

const soldAsValue = { run: later, needs: 'account.settle', cashier: 'money', shops: ofData } as const

/**
 * The commands that move deposits and prepaid value. They take money as sales do (`takeMoney`, `giveMoney`), so they stand
 * above them; what a sale asks of such value stands in shared/value.
 */
export const VALUE_COMMANDS = {
  'deposit.take': soldAsValue,
  'deposit.refund': { run: later, needs: 'sale.refund', shops: ofData },
  'prepaid.issue': soldAsValue,
  'prepaid.batch': { ...soldAsValue, needs: 'sale.complete' },
  'prepaid.adjust': { run: later, needs: 'sale.refund', shops: anyShop },
  'prepaid.expire': { run: later, needs: null, only: 'owner', shops: anyShop },
  'value.adjust': { run: later, needs: 'sale.refund', shops: anyShop },
  'value.expire': { run: later, needs: null, only: 'server', shops: anyShop },
} satisfies CommandTable
