/*
 * Ties each cash command to the function that runs it, the rights it needs and the way to find its
 * shop. Movements and drawer openings need extra work: one may count as a refund, and the other
 * has to trace its shop through the operation behind it.
 */
import { objectsIn, type PlainObject } from '../core/validate.ts'
import type { MethodAmount } from '../payments/rows.ts'
import type { CommandTable, ShopsOf } from '../state/command-table.ts'
import type { State } from '../state/model.ts'
import { receiptShop, shopInData, shopOfRow, shopOfShift, storeIdOf } from '../state/shops.ts'
import { cashMove } from './cash-move.ts'
import { drawerCommand } from './drawer.ts'
import { totalGivenBack } from './expected.ts'
import { closeShift, differenceApproval } from './shift-close.ts'
import { openShift } from './shifts.ts'

/** Automatic openings name no shop: it is that of the operation that opened the drawer. */
const shopOfOpening: ShopsOf = (data, state) => {
  // A no-sale opening has no operation behind it, so its shop is read from the data itself.
  if (data.origin === 'no_sale') return [storeIdOf(data)]
  return data.origin === 'cash_move'
    ? shopOfRow('cashMovements', 'refId')(data, state)
    : [receiptShop(state, data.refId)]
}

/** Cash that is given back for a payment without a receipt counts as a refund. Null for other cash movements. */
function refundedAmount(state: State, { moneyId, came, amount }: PlainObject): number | null {
  // Either field is enough to mark the movement as money given back.
  if (!moneyId && !came) return null
  return totalGivenBack(state, { amount: Number(amount), came: objectsIn(came) as unknown as MethodAmount[] })
}

export const CASH_COMMANDS = {
  'shift.open': { run: openShift, needs: 'shift.manage', cashier: 'self', shops: shopInData, practised: true },
  'shift.close': {
    run: closeShift,
    needs: 'shift.manage',
    cashier: 'shift',
    shops: shopOfShift,
    approval: differenceApproval,
    practised: true,
  },
  'cash.move': {
    run: cashMove,
    needs: 'cash.move',
    cashier: 'money',
    shops: shopOfShift,
    givesBack: refundedAmount,
    practised: true,
  },
  'drawer.open': {
    run: drawerCommand,
    needs: 'drawer.open',
    // Opening without a sale takes this second right on top of `drawer.open`.
    alsoNeeds: ({ origin }) => (origin === 'no_sale' ? 'drawer.noSale' : null),
    cashier: 'self',
    shops: shopOfOpening,
  },
} satisfies CommandTable
