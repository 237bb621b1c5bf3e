import type { MethodAmount } from '../payments/rows.ts'
import type { FrozenApproval, Trace } from '../state/command.ts'

export interface DenominationCount {
  value: number
  count: number
}

export interface MethodCount {
  methodId: string
  name: string
  type: string
  expected: number
  actual: number
  difference: number
}

/** The time during which one member of staff is responsible for a drawer. */
export interface Shift {
  id: string
  storeId: string
  staffId: string
  deviceId: string
  startingCash: number
  status: 'open' | 'closed'
  openedAt: string
  /** Time of the first receipt, if a wrong clock put it before `openedAt`. */
  soldFrom?: string
  actor: string
  note: string
  expectedCash?: number
  actualCash?: number
  difference?: number
  variance?: number
  denominations?: DenominationCount[]
  methodCounts?: MethodCount[]
  differenceReason?: string
  closedAt?: string
  closeNote?: string
  approval?: FrozenApproval
}

export interface CashMovement extends Trace {
  id: string
  shiftId: string
  storeId: string
  type: 'in' | 'out'
  amount: number
  note: string
  reasonId?: string | null
  reason?: string
  supplierId?: string
  supplierName?: string
  photos?: string[]
  /** The payment without a receipt that was given back. */
  moneyId?: string
  /**
   * The methods of that payment, and the shift that received it: no receipt shows them, but the terminals' slips do.
   */
  came?: MethodAmount[]
  cameIn?: string
}

export const DRAWER_ORIGINS = ['sale', 'refund', 'cash_move', 'no_sale'] as const
export type DrawerOrigin = (typeof DRAWER_ORIGINS)[number]

/** Records that the cash drawer was opened. It never moves money. */
export interface DrawerOpening extends Trace {
  id: string
  origin: DrawerOrigin
  refId: string | null
  storeId: string
  shiftId: string | null
  reason?: string
  note?: string
}
