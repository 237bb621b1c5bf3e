import { fromOwnShop, ownTask } from '../access/command-rules.ts'
import { fail } from '../core/errors.ts'
import type { CommandTable } from '../state/command-table.ts'
import { anyShop } from '../state/shops.ts'
import { openCountSession, submitCount } from './counts.ts'
import { expectDelivery, submitDelivery } from './deliveries.ts'
import { reviewDocument } from './review.ts'
import { updateStaffConfig } from './rules.ts'
import { submitStockOperation } from './stock-operations.ts'
import { completeTask, reportTask, saveTask } from './tasks.ts'
import { approveTransfer, cancelTransfer, receiveTransfer, requestTransfer, shipTransfer } from './transfers.ts'

const submitted = {
  needs: 'stock.submit',
  cashier: fromOwnShop,
  stock: fromOwnShop,
  shops: anyShop,
  audit: 'staff',
} as const
const reviews = { needs: 'stock.review', shops: anyShop, audit: 'staff' } as const
const unknown = () => fail('UNKNOWN_STAFF_COMMAND', 'Unknown staff operation')

export const STAFF_COMMANDS = {
  'task.save': { run: saveTask, needs: 'task.manage', shops: anyShop },
  'task.complete': {
    run: completeTask,
    needs: 'task.complete',
    cashier: ownTask,
    waiter: ownTask,
    stock: ownTask,
    shops: anyShop,
  },
  'staff.count.submit': { run: submitCount, ...submitted },
  'staff.delivery.submit': { run: submitDelivery, ...submitted },
  'staff.stockop.submit': { run: submitStockOperation, ...submitted },
  'staff.transfer.request': { run: requestTransfer, ...submitted },
  'staff.transfer.approve': { run: approveTransfer, ...reviews },
  'staff.transfer.ship': { run: shipTransfer, ...submitted },
  'staff.transfer.receive': { run: receiveTransfer, ...submitted },
  'staff.transfer.cancel': { run: cancelTransfer, ...reviews },
  'staff.document.review': { run: reviewDocument, ...reviews },
  'staff.task.complete': { run: reportTask, ...submitted },
  'staff.count.session': { run: openCountSession, ...reviews },
  'staff.delivery.expect': { run: expectDelivery, ...reviews },
  'staff.config.update': { run: updateStaffConfig, ...reviews },
  'staff.*': { run: unknown, needs: null, only: 'managers', shops: anyShop, audit: 'staff' },
} satisfies CommandTable
