import { objectsIn, type PlainObject } from '../core/validate.ts'
import type { Came } from '../payments/rows.ts'
import type { CommandTable, ShopsOf } from '../state/command-table.ts'
import type { State } from '../state/model.ts'
import { namedShop, ofData, ofRow, ofShift, receiptShop } from '../state/shops.ts'
import { cashMove } from './cash-move.ts'
import { drawerCommand } from './drawer.ts'
import { allGivenBack } from './expected.ts'
import { closeShift, differenceApproval } from './shift-close.ts'
import { openShift } from './shifts.ts'

/** An automatic opening names no shop: it is that of the operation which opened the drawer. */
const ofOpening: ShopsOf = (data, state) => {
  if (data.origin === 'no_sale') return [namedShop(data)]
  return data.origin === 'cash_move' ? ofRow('cashMovements', 'refId')(data, state) : [receiptShop(state, data.refId)]
}

/** A guest gets back what came another way, or once too often. */
function givenBack(state: State, { moneyId, came, amount }: PlainObject): number | null {
  if (!moneyId && !came) return null
  return allGivenBack(state, { amount: Number(amount), came: objectsIn(came) as unknown as Came[] })
}

export const CASH_COMMANDS = {
  'shift.open': { run: openShift, needs: 'shift.manage', cashier: 'self', shops: ofData, practised: true },
  'shift.close': {
    run: closeShift,
    needs: 'shift.manage',
    cashier: 'shift',
    shops: ofShift,
    approval: differenceApproval,
    practised: true,
  },
  'cash.move': {
    run: cashMove,
    needs: 'cash.move',
    cashier: 'money',
    shops: ofShift,
    givesBack: givenBack,
    practised: true,
  },
  'drawer.open': {
    run: drawerCommand,
    needs: 'drawer.open',
    alsoNeeds: ({ origin }) => (origin === 'no_sale' ? 'drawer.noSale' : null),
    cashier: 'self',
    shops: ofOpening,
  },
} satisfies CommandTable
