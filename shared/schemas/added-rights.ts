/**
 * Rights that were added later, the newest last, each on a line of its own. `bases` below the managers may hold it. A
 * role stored before the right existed holds it if its base does by default and the role held one of `impliedBy`; if
 * that is empty, every such role does. A right that is only a `view` covers no command.
 */
// biome-ignore format: a line each, so that of two that come at once both stay
export const ADDED_RIGHTS = [
  { id: 'price.override', group: 'sale', view: false, bases: ['cashier', 'waiter'], impliedBy: ['sale.complete', 'ticket.save'] },
  { id: 'sales.viewAll', group: 'sale', view: true, bases: ['cashier'], impliedBy: [] },
  { id: 'table.move', group: 'tickets', view: false, bases: ['cashier', 'waiter'], impliedBy: ['ticket.save'] },
  { id: 'ticket.cancel', group: 'tickets', view: false, bases: ['cashier'], impliedBy: ['ticket.delete'] },
  { id: 'drawer.noSale', group: 'money', view: false, bases: ['cashier'], impliedBy: ['drawer.open'] },
  { id: 'customers.view', group: 'customers', view: true, bases: ['cashier', 'waiter'], impliedBy: ['customers.write'] },
  { id: 'reports.view', group: 'reports', view: true, bases: [], impliedBy: [] },
] as const
