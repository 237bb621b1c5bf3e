import { withoutCarryOver, withoutTerms } from '../access/command-rules.ts'
import type { CommandTable } from '../state/command-table.ts'
import { later } from '../state/later.ts'
import { anyShop, ofData } from '../state/shops.ts'

/** For owners and managers, whatever their role holds. */
const office = { run: later, needs: null, shops: anyShop } as const

export const ACCOUNT_COMMANDS = {
  'account.settle': { run: later, needs: 'account.settle', cashier: 'money', shops: ofData },
  'account.open': { run: later, needs: 'account.settle', cashier: withoutTerms, shops: anyShop },
  'account.update': office,
  'account.transfer': office,
  'account.close': { run: later, needs: 'account.settle', cashier: withoutCarryOver, shops: anyShop },
  'account.reopen': office,
  'account.writeoff': { run: later, needs: null, only: 'owner', shops: anyShop },
  'account.post': { ...office, shops: ofData },
} satisfies CommandTable
