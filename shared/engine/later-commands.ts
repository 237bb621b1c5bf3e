/*
 * Lists command types with the facts that decide who may send them: the permission needed, special
 * rules for single roles, the shops touched and the audit style. Each row runs the same handler,
 * `later`, so the rows differ only in those facts. Rows that agree share a constant, and some
 * spread one and override a field. Shops come from the command's data, from the stored order, or
 * from both. `satisfies` checks the rows against the table type without widening their literal
 * keys.
 */
import { customerApproval } from '../access/approval-rules.ts'
import {
  depositIntoOwnDrawer,
  fromOwnShop,
  ownTask,
  withDepositBack,
  withoutCarryOver,
  withoutTerms,
} from '../access/command-rules.ts'
import { unavailable } from '../core/errors.ts'
import type { CommandTable, ShopsOf } from '../state/command-table.ts'
import { later } from '../state/later.ts'
import { anyShop, MAIN_STORE, namedShop, ofData, ofSale } from '../state/shops.ts'

/**
 * Commands that are known and not built yet. Each moves to the table of its subject with the handler that runs it, and
 * takes what is said here of who may send it along.
 */

interface Order {
  id: string
  /**
   * Absent or empty means the main store; `ofOrder` fills that in.
   */
  storeId?: string
}

/**
 * Looks the order up by id, current list first and archive second, so the shop comes from the
 * stored row and not from what the sender states.
 */
const ofOrder: ShopsOf = ({ id }, state) => {
  // Either list can be missing from a state; anything that is not an array counts as empty.
  const rows = [state.engagements, state.engagementArchive].flatMap((list) => (Array.isArray(list) ? list : []))
  const order = (rows as Order[]).find((row) => row.id === id)
  // An unknown id gives `[undefined]`, not an empty list. A found order with `storeId: ''` gives
  // `[MAIN_STORE]`, because `||` also replaces the empty string.
  return [order && (order.storeId || MAIN_STORE)]
}
/**
 * A command that names another shop touches two: the one the order is stored under and the one in
 * the data. Without `storeId` in the data, only the order's own shop is listed.
 */
const ofOrderAndData: ShopsOf = (data, state) => [...ofOrder(data, state), ...(data.storeId ? [namedShop(data)] : [])]

const submitted = {
  run: later,
  needs: 'stock.submit',
  cashier: fromOwnShop,
  stock: fromOwnShop,
  shops: anyShop,
  audit: 'staff',
} as const
const reviews = { run: later, needs: 'stock.review', shops: anyShop, audit: 'staff' } as const
const soldAsValue = { run: later, needs: 'account.settle', cashier: 'money', shops: ofData } as const
/** For owners and managers, whatever their role holds. */
const office = { run: later, needs: null, shops: anyShop } as const

/**
 * In a spread row the later key wins: 'prepaid.batch' keeps the cashier rule and shops of
 * `soldAsValue` but needs 'sale.complete'.
 */
export const LATER_COMMANDS = {
  'account.settle': soldAsValue,
  'task.save': { run: later, needs: 'task.manage', shops: anyShop },
  'task.complete': {
    run: later,
    needs: 'task.complete',
    cashier: ownTask,
    waiter: ownTask,
    stock: ownTask,
    shops: anyShop,
  },
  'staff.count.submit': submitted,
  'staff.delivery.submit': submitted,
  'staff.stockop.submit': submitted,
  'staff.transfer.request': submitted,
  'staff.transfer.approve': reviews,
  'staff.transfer.ship': submitted,
  'staff.transfer.receive': submitted,
  'staff.transfer.cancel': reviews,
  'staff.document.review': reviews,
  'staff.task.complete': submitted,
  'staff.count.session': reviews,
  'staff.delivery.expect': reviews,
  'staff.config.update': reviews,
  'staff.*': { ...office, audit: 'staff' },
  'deposit.take': soldAsValue,
  'deposit.refund': { run: later, needs: 'sale.refund', shops: ofData },
  'prepaid.issue': soldAsValue,
  'prepaid.batch': { ...soldAsValue, needs: 'sale.complete' },
  'prepaid.adjust': { run: later, needs: 'sale.refund', shops: anyShop },
  'prepaid.expire': { run: later, needs: null, only: 'owner', shops: anyShop },
  'value.adjust': { run: later, needs: 'sale.refund', shops: anyShop },
  'value.expire': { run: later, needs: null, only: 'server', shops: anyShop },
  'account.open': { run: later, needs: 'account.settle', cashier: withoutTerms, shops: anyShop },
  'account.update': office,
  'account.transfer': office,
  'account.close': { run: later, needs: 'account.settle', cashier: withoutCarryOver, shops: anyShop },
  'account.reopen': office,
  'account.writeoff': { run: later, needs: null, only: 'owner', shops: anyShop },
  'account.post': { ...office, shops: ofData },
  'engagement.save': {
    run: later,
    needs: 'sale.complete',
    cashier: depositIntoOwnDrawer,
    // Unlike `ofOrderAndData`, this reads the named shop even when the data has no `storeId`. For
    // an id not stored yet, the second part adds `undefined`.
    shops: (data, state) => [namedShop(data), ...ofOrder(data, state)],
  },
  'engagement.status': { run: later, needs: 'sale.complete', cashier: 'self', shops: ofOrderAndData },
  'engagement.cancel': {
    run: later,
    needs: 'sale.refund',
    cashier: withDepositBack,
    shops: ofOrderAndData,
    // Only the outcome 'keep' gives nothing back; any other value, a missing one included, goes to
    // `unavailable`.
    givesBack: (_state, { outcome }) => (outcome === 'keep' ? null : unavailable('engagementHeld')),
  },
  'engagement.autocancel': { run: later, needs: null, only: 'server', shops: anyShop },
  'sale.paymentProof': { run: later, needs: 'sale.complete', cashier: 'free', shops: ofSale },
  'sale.setCustomer': {
    run: later,
    needs: 'sale.complete',
    cashier: 'free',
    shops: ofSale,
    approval: customerApproval,
  },
} satisfies CommandTable
