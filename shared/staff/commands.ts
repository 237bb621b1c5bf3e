/*
 * Ties the names of the staff commands to the functions that run them and to the rights that the
 * caller needs. Two shared sets of rights cover most entries: one for staff who report their work,
 * one for managers who decide on it. The task commands spell out their own. A new command needs an
 * entry here besides its function.
 */
import { requireOwnShop, requireOwnTask } from '../access/command-rules.ts'
import { fail } from '../core/errors.ts'
import type { CommandTable } from '../state/command-table.ts'
import { anyShop } from '../state/shops.ts'
import { openCountSession, submitCount } from './counts.ts'
import { expectDelivery, submitDelivery } from './deliveries.ts'
import { reviewDocument } from './review.ts'
import { submitStockOperation } from './stock-operations.ts'
import { completeTask, reportTask, saveTask } from './tasks.ts'
import { approveTransfer, cancelTransfer, receiveTransfer, requestTransfer, shipTransfer } from './transfers.ts'
import { updateStaffConfig } from './update-config.ts'

/**
 * Spread into several entries below, so a change here reaches all of them at once. Unlike
 * task.complete, it has no rule for waiters.
 */
const staffRights = {
  needs: 'stock.submit',
  cashier: requireOwnShop,
  stock: requireOwnShop,
  shops: anyShop,
  audit: 'staff',
} as const
/**
 * Holds no cashier or stock rule. A cashier who opens a count session, for example, is refused
 * with STAFF_MANAGER_REQUIRED.
 */
const managerRights = { needs: 'stock.review', shops: anyShop, audit: 'staff' } as const
const failUnknown = () => fail('UNKNOWN_STAFF_COMMAND', 'Unknown staff operation')

/**
 * The check with satisfies keeps the literal command names in the type, which an annotation would
 * widen. Where an entry needs a right of its own, put it after the spread, or the shared one
 * overwrites it.
 */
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
  'staff.count.submit': { run: submitCount, ...staffRights },
  'staff.delivery.submit': { run: submitDelivery, ...staffRights },
  'staff.stockop.submit': { run: submitStockOperation, ...staffRights },
  'staff.transfer.request': { run: requestTransfer, ...staffRights },
  'staff.transfer.approve': { run: approveTransfer, ...managerRights },
  'staff.transfer.ship': { run: shipTransfer, ...staffRights },
  'staff.transfer.receive': { run: receiveTransfer, ...staffRights },
  'staff.transfer.cancel': { run: cancelTransfer, ...managerRights },
  'staff.document.review': { run: reviewDocument, ...managerRights },
  'staff.task.complete': { run: reportTask, ...staffRights },
  'staff.count.session': { run: openCountSession, ...managerRights },
  'staff.delivery.expect': { run: expectDelivery, ...managerRights },
  'staff.config.update': { run: updateStaffConfig, ...managerRights },
  'staff.*': { run: failUnknown, needs: null, only: 'managers', shops: anyShop, audit: 'staff' },
} satisfies CommandTable
