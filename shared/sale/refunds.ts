/*
 * Refund entry points that read neither state nor input: each hands its own name to `unavailable`
 * and returns that call's result as its own.
 */
import { unavailable } from '../core/errors.ts'
import type { Command } from '../engine/command.ts'
import type { State } from '../engine/model.ts'
import type { PaymentRow, RefundRow } from './rows.ts'

export interface RefundPreview {
  total: number
  asPaid: PaymentRow[] | null
}

export function refundSale(_state: State, _command: Command): RefundRow {
  return unavailable('refundSale')
}

export function refundPreview(_state: State, _data: unknown): RefundPreview {
  return unavailable('refundPreview')
}
