/** The commands by the rule that judges them. Every side reads the same lists. */

export const ENTITY_COMMANDS: readonly string[] = ['entity.upsert', 'entity.delete', 'entity.import']
/** Collections that only the owner writes. */
export const OWNER_ENTITIES: readonly string[] = ['staff', 'stores', 'settings', 'roles']
export const OWNER_COMMANDS: readonly string[] = ['team.commission.rule', 'prepaid.expire', 'account.writeoff']
export const PLUGIN_COMMANDS: readonly string[] = ['plugins.enable', 'plugins.disable', 'plugins.configure']
/** Sent by the shop server alone. */
export const SERVER_COMMANDS: readonly string[] = ['engagement.autocancel', 'value.expire']

/** Evidence that staff send for a manager's review. */
export const STAFF_SUBMISSIONS: readonly string[] = [
  'staff.count.submit',
  'staff.delivery.submit',
  'staff.stockop.submit',
  'staff.transfer.request',
  'staff.transfer.ship',
  'staff.transfer.receive',
  'staff.task.complete',
]
/**
 * These write stock or stock documents directly instead of handing in evidence. A stock member who
 * sends `stock.adjust` gets the reason 'stockReview', while a cashier gets 'roleDenied'.
 */
export const STOCK_DIRECT: readonly string[] = ['stock.adjust', 'stock.transfer', 'document.save', 'document.update']
/** Tasks that end by their own submission, never by ticking them off. */
export const WORKFLOW_TASKS: readonly string[] = ['inventory', 'recount', 'delivery']

/** What follows a kitchen send: held lines, a message, a print attempt. */
export const PRODUCTION_ROUTED: readonly string[] = ['production.release', 'production.message', 'production.printed']

/**
 * The spread copies `PRODUCTION_ROUTED` when the module loads, so that list has to stay declared
 * above this one. The entries are plain strings, so the compiler accepts a misspelt command.
 */
export const CASHIER_COMMANDS: readonly string[] = [
  'sale.complete',
  'ticket.save',
  'ticket.delete',
  'ticket.split',
  'ticket.merge',
  'shift.open',
  'shift.close',
  'cash.move',
  'kitchen.send',
  'kitchen.status',
  'receipt.email',
  'receipt.whatsapp',
  'account.settle',
  'statement.email',
  'receipt.issue',
  'print.reprint',
  'ticket.bill',
  'production.send',
  'ticket.unbill',
  ...PRODUCTION_ROUTED,
  'production.reprint',
]
/**
 * Each entry is also in `CASHIER_COMMANDS`, but both lists are written out, so a command added to
 * one doesn't reach the other. `ticket.delete` and `production.reprint` are left to the cashier
 * list.
 */
export const WAITER_COMMANDS: readonly string[] = [
  'ticket.save',
  'ticket.split',
  'ticket.merge',
  'kitchen.send',
  'kitchen.status',
  'ticket.bill',
  'production.send',
  'ticket.unbill',
  ...PRODUCTION_ROUTED,
]
/**
 * In neither the cashier nor the waiter list, but `STORE_WRITES` spreads it, so an addition here
 * is kept to the till's shop, too.
 */
export const FLOOR_COMMANDS: readonly string[] = [
  'ticket.lines.add',
  'ticket.claim',
  'restaurant.table.move',
  'restaurant.table.merge',
]
export const PART_COMMANDS: readonly string[] = ['ticket.pay']
export const PAYMENT_COMMANDS: readonly string[] = ['payment.start', 'payment.cancel']
export const VALUE_COMMANDS: readonly string[] = ['deposit.take', 'prepaid.issue', 'prepaid.batch']
/**
 * Unlike `VALUE_COMMANDS`, this list isn't spread into `STORE_WRITES`, which names only
 * `deposit.refund`. Another return that must stay in the till's shop has to be added there by
 * hand.
 */
export const VALUE_RETURNS: readonly string[] = ['deposit.refund', 'prepaid.adjust', 'value.adjust']
export const ENGAGEMENT_SALE: readonly string[] = ['engagement.save', 'engagement.status']
/**
 * Apart from `ENGAGEMENT_SALE` because its data decides more: a cashier may cancel with the
 * outcome 'refund', but 'keep' gives 'roleDenied'.
 */
export const ENGAGEMENT_CANCEL: readonly string[] = ['engagement.cancel']
/**
 * A cashier's data can still be refused: opening an account with `creditLimit: 5` gives
 * 'roleDenied'.
 */
export const ACCOUNT_CASHIER: readonly string[] = ['account.open', 'account.close']
export const ACCOUNT_MANAGER: readonly string[] = ['account.update', 'account.transfer', 'account.reopen']
export const ACCOUNT_EXTERNAL: readonly string[] = ['account.post']
export const AUDIT_COMMANDS: readonly string[] = ['drawer.open']
export const TIP_COMMANDS: readonly string[] = ['sale.tip']
/**
 * `CASHIER_COMMANDS` repeats both by name, so a new way to send receipts has to be added in both
 * places.
 */
export const RECEIPT_SENDS: readonly string[] = ['receipt.email', 'receipt.whatsapp']
/**
 * Not part of `STORE_WRITES`, yet a till of shop B that pauses a dish for 'main' is refused with
 * 'otherShop', even for the owner.
 */
export const AVAILABILITY_COMMANDS: readonly string[] = [
  'availability.pause',
  'availability.resume',
  'availability.portions',
]
export const PROOF_AFTER_COMMANDS: readonly string[] = ['sale.paymentProof', 'sale.setCustomer']
export const POOL_COMMANDS: readonly string[] = ['team.pool.validate', 'team.pool.void']
export const DEVICE_CONFIG_COMMANDS: readonly string[] = ['relay.designate']
export const TIMECLOCK_PUNCHES: readonly string[] = [
  'staff.clock.in',
  'staff.clock.breakStart',
  'staff.clock.breakEnd',
  'staff.clock.out',
]

/** Writes that a till bound to a shop keeps in that shop, whatever the role. */
export const STORE_WRITES: readonly string[] = [
  'shift.open',
  'shift.close',
  'cash.move',
  'sale.complete',
  'account.settle',
  'ticket.save',
  'ticket.delete',
  'ticket.split',
  'ticket.merge',
  'kitchen.send',
  'production.send',
  ...AUDIT_COMMANDS,
  ...FLOOR_COMMANDS,
  ...PART_COMMANDS,
  'ticket.refundPayment',
  ...PAYMENT_COMMANDS,
  'payment.refund',
  ...VALUE_COMMANDS,
  'deposit.refund',
  ...RECEIPT_SENDS,
  ...ACCOUNT_EXTERNAL,
  ...ENGAGEMENT_SALE,
  ...ENGAGEMENT_CANCEL,
  ...TIP_COMMANDS,
  ...PROOF_AFTER_COMMANDS,
  'stock.rules.set',
  ...POOL_COMMANDS,
  ...PRODUCTION_ROUTED,
  'production.reprint',
]
