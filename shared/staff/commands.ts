import { fromOwnShop, ownTask } from '../access/command-rules.ts'
import type { CommandTable } from '../state/command-table.ts'
import { later } from '../state/later.ts'
import { anyShop } from '../state/shops.ts'

const submitted = {
  run: later,
  needs: 'stock.submit',
  cashier: fromOwnShop,
  stock: fromOwnShop,
  shops: anyShop,
  audit: 'staff',
} as const
const reviews = { run: later, needs: 'stock.review', shops: anyShop, audit: 'staff' } as const

export const STAFF_COMMANDS = {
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
  'staff.*': { run: later, needs: null, shops: anyShop, audit: 'staff' },
} satisfies CommandTable
