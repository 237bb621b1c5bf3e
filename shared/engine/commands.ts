import { drawerCommand } from '../cash/drawer.ts'
import { shiftCommand } from '../cash/shifts.ts'
import { availabilityCommand } from '../catalogue/availability.ts'
import { pluginCommandTables } from '../plugins/index.ts'
import { chargesPreset } from '../sale/charges.ts'
import { saleComplete } from '../sale/complete.ts'
import { repaySale } from '../sale/corrections.ts'
import { refundSale } from '../sale/refunds.ts'
import { tipCommand } from '../sale/tips.ts'
import { type CommandTable, defineCommands } from '../state/command-table.ts'
import { stockCommand } from '../stock/adjustments.ts'
import { costCorrectCommand } from '../stock/costing.ts'
import { kitchenCommand } from '../tickets/kitchen.ts'
import { ticketPaymentCommand } from '../tickets/payments.ts'
import { ticketCommand } from '../tickets/tickets.ts'
import { receiptEmail, statementEmail } from './emails.ts'
import { entityCommand, settingsCommand } from './entities.ts'
import { later } from './later.ts'
import { pluginsCommand } from './plugin-switches.ts'

export const STAFF_COMMANDS = [
  'staff.count.submit',
  'staff.delivery.submit',
  'staff.stockop.submit',
  'staff.transfer.request',
  'staff.transfer.approve',
  'staff.transfer.ship',
  'staff.transfer.receive',
  'staff.transfer.cancel',
  'staff.document.review',
  'staff.task.complete',
  'staff.count.session',
  'staff.delivery.expect',
  'staff.config.update',
] as const

/** Every command of the engine with the handler that runs it. The order is that of `COMMAND_TYPES`. */
export const CORE_COMMANDS: CommandTable = [
  [['entity.upsert', 'entity.delete', 'entity.import'], entityCommand],
  [['settings.update'], settingsCommand],
  [['settings.chargesPreset'], chargesPreset],
  [['items.barcodes'], later],
  [['sale.complete'], saleComplete],
  [['sale.refund'], refundSale],
  [['sale.archive'], later],
  [['kitchen.send', 'kitchen.status'], kitchenCommand],
  [['receipt.email'], receiptEmail],
  [['statement.email'], statementEmail],
  [['receipt.whatsapp'], later],
  [['receipt.issue', 'print.reprint', 'ticket.bill'], later],
  [['ticket.unbill'], later],
  [['account.settle'], later],
  [['shift.open', 'shift.close', 'cash.move'], shiftCommand],
  [['stock.adjust', 'stock.transfer'], stockCommand],
  [['stock.cost.correct'], costCorrectCommand],
  [['stock.rules.set'], later],
  [['ticket.save', 'ticket.delete', 'ticket.split', 'ticket.merge', 'ticket.lines.add', 'ticket.claim'], ticketCommand],
  [['ticket.pay', 'ticket.refundPayment'], ticketPaymentCommand],
  [['sale.repay'], repaySale],
  [['document.save', 'document.update'], later],
  [['task.save', 'task.complete'], later],
  [[...STAFF_COMMANDS, 'staff.*'], later, { audit: 'staff' }],
  [['plugins.enable', 'plugins.disable', 'plugins.configure'], pluginsCommand],
  [['drawer.open'], drawerCommand],
  [['training.configure', 'training.start', 'training.stop'], later],
  [['deposit.take', 'deposit.refund'], later],
  [['prepaid.issue', 'prepaid.adjust', 'prepaid.expire'], later],
  [['value.adjust', 'value.expire', 'prepaid.batch'], later],
  [
    [
      'account.open',
      'account.update',
      'account.transfer',
      'account.close',
      'account.reopen',
      'account.writeoff',
      'account.post',
    ],
    later,
  ],
  [['engagement.save', 'engagement.status', 'engagement.cancel', 'engagement.autocancel'], later],
  [['availability.pause', 'availability.resume', 'availability.portions', 'catalog.reorder'], availabilityCommand],
  [['sale.tip'], tipCommand],
  [['sale.paymentProof'], later],
  [['sale.setCustomer'], later],
]

export const COMMANDS = defineCommands(CORE_COMMANDS, ...pluginCommandTables())

export const COMMAND_TYPES: readonly string[] = [...COMMANDS.keys()].filter((type) => !type.endsWith('.*'))
