import type { CommandTable, ShopsOf } from '../state/command-table.ts'
import { later } from '../state/later.ts'
import { MAIN_STORE, namedShop, ofData, ofSale } from '../state/shops.ts'

/**
 * Commands that are known and not built yet. Each moves to the table of its subject with the handler that runs it, and
 * takes what is said here of who may send it along.
 */

interface Order {
  id: string
  storeId?: string
}

const ofOrder: ShopsOf = ({ id }, state) => {
  const rows = [state.engagements, state.engagementArchive].flatMap((list) => (Array.isArray(list) ? list : []))
  const order = (rows as Order[]).find((row) => row.id === id)
  return [order && (order.storeId || MAIN_STORE)]
}
const ofOrderAndData: ShopsOf = (data, state) => [...ofOrder(data, state), ...(data.storeId ? [namedShop(data)] : [])]

const submitted = { run: later, needs: 'stock.submit', submission: true, audit: 'staff' } as const
const reviews = { run: later, needs: 'stock.review', audit: 'staff' } as const
const soldAsValue = { run: later, needs: 'account.settle', cashier: 'money', shops: ofData } as const

export const LATER_COMMANDS = {
  'account.settle': soldAsValue,
  'task.save': { run: later, needs: 'task.manage' },
  'task.complete': { run: later, needs: 'task.complete' },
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
  'staff.*': { run: later, audit: 'staff' },
  'deposit.take': soldAsValue,
  'deposit.refund': { run: later, needs: 'sale.refund', shops: ofData },
  'prepaid.issue': soldAsValue,
  'prepaid.batch': { ...soldAsValue, needs: 'sale.complete' },
  'prepaid.adjust': { run: later, needs: 'sale.refund' },
  'prepaid.expire': { run: later, only: 'owner' },
  'value.adjust': { run: later, needs: 'sale.refund' },
  'value.expire': { run: later, only: 'server' },
  'account.open': { run: later, needs: 'account.settle' },
  'account.update': { run: later },
  'account.transfer': { run: later },
  'account.close': { run: later, needs: 'account.settle' },
  'account.reopen': { run: later },
  'account.writeoff': { run: later, only: 'owner' },
  'account.post': { run: later, shops: ofData },
  'engagement.save': {
    run: later,
    needs: 'sale.complete',
    cashier: 'shift',
    shops: (data, state) => [namedShop(data), ...ofOrder(data, state)],
  },
  'engagement.status': { run: later, needs: 'sale.complete', cashier: 'shift', shops: ofOrderAndData },
  'engagement.cancel': { run: later, needs: 'sale.refund', shops: ofOrderAndData },
  'engagement.autocancel': { run: later, only: 'server' },
  'sale.paymentProof': { run: later, needs: 'sale.complete', cashier: 'free', shops: ofSale },
  'sale.setCustomer': { run: later, needs: 'sale.complete', cashier: 'free', shops: ofSale },
} satisfies CommandTable
