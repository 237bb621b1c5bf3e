/*
 * Ties the account commands to the functions that run them and to the conditions for running them:
 * a permission or a role, for some a rule for cashiers, and a function that finds the shops. The
 * work itself is left to the imported functions. `satisfies` checks the table against CommandTable
 * and still keeps the exact command names in its type.
 */
import { refuseAccountTerms, refuseCarryOver, requireRefundFromOwnDrawer } from '../access/command-rules.ts'
import type { CommandTable } from '../state/command-table.ts'
import { anyShop, shopInData, shopOfSale } from '../state/shops.ts'
import { closeAccount, reopenAccount, transferBalance, writeOffBalance } from './moves.ts'
import { openAccount, updateAccount } from './open.ts'
import { settlementRemaining } from './open-settlements.ts'
import { postAccountCharge } from './post.ts'
import { accountCommand } from './settle.ts'
import { refundSettlement } from './unsettle.ts'

/** For owners and managers, whatever permissions their role has. */
const FOR_MANAGERS = { needs: null, only: 'managers', shops: anyShop } as const

/**
 * In `account.post` the spread comes before `shops`, so shopInData replaces the anyShop of
 * FOR_MANAGERS.
 */
export const ACCOUNT_COMMANDS = {
  'account.settle': { run: accountCommand, needs: 'account.settle', cashier: 'money', shops: shopInData },
  'account.unsettle': {
    run: refundSettlement,
    needs: 'sale.refund',
    cashier: requireRefundFromOwnDrawer,
    shops: shopOfSale,
    // Only the type is tested, so an amount of 0 stays 0 and doesn't fall back to
    // settlementRemaining.
    givesBack: (state, { saleId, amount }) =>
      typeof amount === 'number' ? amount : settlementRemaining(state, saleId),
  },
  'account.open': { run: openAccount, needs: 'account.settle', cashier: refuseAccountTerms, shops: anyShop },
  'account.update': { run: updateAccount, ...FOR_MANAGERS },
  'account.transfer': { run: transferBalance, ...FOR_MANAGERS },
  'account.close': { run: closeAccount, needs: 'account.settle', cashier: refuseCarryOver, shops: anyShop },
  'account.reopen': { run: reopenAccount, ...FOR_MANAGERS },
  'account.writeoff': { run: writeOffBalance, needs: null, only: 'owner', shops: anyShop },
  'account.post': { run: postAccountCharge, ...FOR_MANAGERS, shops: shopInData },
} satisfies CommandTable
