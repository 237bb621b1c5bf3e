/*
 * Lists the commands for orders and ties each to the function that runs it and to the rules around
 * it: the permission it needs, the cashier rule, the shops it concerns and any approval. Looking
 * up the stored order by its id gives the shop where the data alone can't.
 */
import { requireDepositIntoOwnDrawer, requireDepositRefund } from '../access/command-rules.ts'
import type { CommandTable, ShopsOf } from '../state/command-table.ts'
import type { State } from '../state/model.ts'
import { anyShop, storeIdOf } from '../state/shops.ts'
import { engagementHeld, findEngagement } from '../value/orders.ts'
import { cancelEngagement } from './cancel.ts'
import { orderApproval, readyApproval, saveEngagement } from './save.ts'
import { setEngagementStatus } from './status.ts'
import { autocancelEngagement } from './unpaid.ts'

const orderShop: ShopsOf = ({ id }, state) => [findEngagement(state as State, id)?.storeId]
/**
 * The order's own shop comes first, as undefined if no order has this id. A storeId in the data
 * adds a second entry rather than replacing it.
 */
const orderAndNamedShop: ShopsOf = (data, state) => [
  ...orderShop(data, state),
  ...(data.storeId ? [storeIdOf(data)] : []),
]

export const ORDER_COMMANDS = {
  'engagement.save': {
    run: saveEngagement,
    endsBasket: true,
    approval: (state, sending) => [...orderApproval(state, sending), ...readyApproval(state, sending)],
    needs: 'sale.complete',
    cashier: requireDepositIntoOwnDrawer,
    shops: (data, state) => [storeIdOf(data), ...orderShop(data, state)],
    relayed: { atomic: true },
  },
  'engagement.status': { run: setEngagementStatus, needs: 'sale.complete', cashier: 'self', shops: orderAndNamedShop },
  'engagement.cancel': {
    run: cancelEngagement,
    needs: 'sale.refund',
    cashier: requireDepositRefund,
    shops: orderAndNamedShop,
    // Null if the deposit is kept, otherwise the whole amount still held for the order.
    givesBack: (state, { id, outcome }) => (outcome === 'keep' ? null : engagementHeld(state, String(id))),
  },
  'engagement.autocancel': { run: autocancelEngagement, needs: null, only: 'server', shops: anyShop },
} satisfies CommandTable
