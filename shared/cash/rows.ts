import type { Came } from '../payments/rows.ts'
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

/** The period during which one member answers for a drawer. */
export interface Shift {
  id: string
  storeId: string
  staffId: string
  deviceId: string
  startingCash: number
  status: 'open' | 'closed'
  openedAt: string
  /** The time of its first receipt, where a clock had fallen back before the shift began. */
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
  /** The money without a receipt that went back with it. */
  moneyId?: string
  /** How that had come, and in which shift: its slips show it, though no receipt does. */
  came?: Came[]
  cameIn?: string
}

export const DRAWER_ORIGINS = ['sale', 'refund', 'cash_move', 'no_sale'] as const
export type DrawerOrigin = (typeof DRAWER_ORIGINS)[number]

/** The trace of one opening of the cash drawer; it never moves money. */
export interface DrawerOpening extends Trace {
  id: string
  origin: DrawerOrigin
  refId: string | null
  storeId: string
  shiftId: string | null
  reason?: string
  note?: string
}
