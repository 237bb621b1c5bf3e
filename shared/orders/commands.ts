import { depositIntoOwnDrawer, withDepositBack } from '../access/command-rules.ts'
import { unavailable } from '../core/errors.ts'
import type { CommandTable, ShopsOf } from '../state/command-table.ts'
import { later } from '../state/later.ts'
import { anyShop, MAIN_STORE, namedShop } from '../state/shops.ts'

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

export const ORDER_COMMANDS = {
  'engagement.save': {
    run: later,
    needs: 'sale.complete',
    cashier: depositIntoOwnDrawer,
    shops: (data, state) => [namedShop(data), ...ofOrder(data, state)],
  },
  'engagement.status': { run: later, needs: 'sale.complete', cashier: 'self', shops: ofOrderAndData },
  'engagement.cancel': {
    run: later,
    needs: 'sale.refund',
    cashier: withDepositBack,
    shops: ofOrderAndData,
    givesBack: (_state, { outcome }) => (outcome === 'keep' ? null : unavailable('engagementHeld')),
  },
  'engagement.autocancel': { run: later, needs: null, only: 'server', shops: anyShop },
} satisfies CommandTable
