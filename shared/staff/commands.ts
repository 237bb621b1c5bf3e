import { requireOwnShop, requireOwnTask } from '../access/command-rules.ts'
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

const staffCommand = {
  needs: 'stock.submit',
  cashier: requireOwnShop,
  stock: requireOwnShop,
  shops: anyShop,
  audit: 'staff',
} as const
const managerCommand = { needs: 'stock.review', shops: anyShop, audit: 'staff' } as const
const failUnknown = () => fail('UNKNOWN_STAFF_COMMAND', 'Unknown staff operation')

export const STAFF_COMMANDS = {
  'task.save': { run: saveTask, needs: 'task.manage', shops: anyShop },
  'task.complete': {
    run: completeTask,
    needs: 'task.complete',
    cashier: requireOwnTask,
    waiter: requireOwnTask,
    stock: requireOwnTask,
    shops: anyShop,
  },
  'staff.count.submit': { run: submitCount, ...staffCommand },
  'staff.delivery.submit': { run: submitDelivery, ...staffCommand },
  'staff.stockop.submit': { run: submitStockOperation, ...staffCommand },
  'staff.transfer.request': { run: requestTransfer, ...staffCommand },
  'staff.transfer.approve': { run: approveTransfer, ...managerCommand },
  'staff.transfer.ship': { run: shipTransfer, ...staffCommand },
  'staff.transfer.receive': { run: receiveTransfer, ...staffCommand },
  'staff.transfer.cancel': { run: cancelTransfer, ...managerCommand },
  'staff.document.review': { run: reviewDocument, ...managerCommand },
  'staff.task.complete': { run: reportTask, ...staffCommand },
  'staff.count.session': { run: openCountSession, ...managerCommand },
  'staff.delivery.expect': { run: expectDelivery, ...managerCommand },
  'staff.config.update': { run: updateStaffConfig, ...managerCommand },
  'staff.*': { run: failUnknown, needs: null, only: 'managers', shops: anyShop, audit: 'staff' },
} satisfies CommandTable
