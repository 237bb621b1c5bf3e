import { shiftMethodExpected } from '../../shared/cash/expected.ts'
import type { Shift } from '../../shared/cash/rows.ts'
import { type ShiftClosing, sumDenominations } from '../../shared/cash/shift-close.ts'
import type { PaymentMethod } from '../../shared/schemas/payment-methods.ts'
import { DEFAULT_DENOMINATIONS } from '../../shared/schemas/settings.ts'
import type { State } from '../../shared/state/model.ts'
import { storeIdOf } from '../../shared/state/shops.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import { t } from '../i18n.ts'
import { FieldError } from '../shell/form-check.ts'

/** The count at the end of a shift, as the operator types it and as it is sent. */

export type CountValues = Readonly<Record<string, string | boolean>>

export type ShiftClose = ShiftClosing & { actualCash: number; note: string }

export interface CountSheet {
  shift: Shift
  /** Values of the notes and coins to count. */
  grid: readonly number[]
  /** Payment methods that are counted by their slips. */
  slips: readonly PaymentMethod[]
  tickets: readonly Ticket[]
  money(amount: number): string
}

export const countFieldName = (value: number): string => `denomination-${value}`
export const slipFieldName = (methodId: string): string => `slip-${methodId}`

export function shopDenominations(state: State): readonly number[] {
  const { cashDenominations } = state.settings
  return cashDenominations?.length ? cashDenominations : DEFAULT_DENOMINATIONS
}

/**
 * Methods to count by their slips: active card methods always, others once they took money. A method that gave back
 * more than it took is left out: nobody can type a count below zero, and 0 would accuse whoever gave the money back.
 */
export function slipMethods(state: State, shift: Shift): PaymentMethod[] {
  return state.paymentMethods.filter(({ id, type, active }) => {
    if (type === 'cash' || type === 'account') return false
    const expected = shiftMethodExpected(state, shift, id)
    return expected > 0 || (expected === 0 && type === 'card' && active !== false)
  })
}

/** Includes those that others opened: they stay with the shop when the shift ends. */
export function openTickets(state: State, storeId: string): Ticket[] {
  return state.tickets.filter((ticket) => storeIdOf(ticket) === storeId && ticket.lines.length > 0)
}

export const parseCount = (value: unknown): number => Math.max(0, Math.trunc(Number(value) || 0))

/** Reads the form. Throws if its figures contradict each other, or if open tickets aren't confirmed. */
export function readCount(sheet: CountSheet, values: CountValues): ShiftClose {
  const { shift, grid, slips, tickets, money } = sheet
  const text = (name: string) => String(values[name] ?? '').trim()
  if (tickets.length && values.ticketsChecked !== true)
    throw new FieldError('ticketsChecked', t('shift.openTicketsRequired'))

  const actualCash = Number(text('actualCash'))
  const denominations = grid
    .map((value) => ({ value, count: parseCount(text(countFieldName(value))) }))
    .filter((row) => row.count > 0)
  const denominationTotal = sumDenominations(denominations)
  if (denominations.length && denominationTotal !== actualCash) {
    throw new FieldError(
      'actualCash',
      t('shift.gridMismatch', { grid: money(denominationTotal), counted: money(actualCash) }),
    )
  }

  const counts = slips
    .filter(({ id }) => text(slipFieldName(id)) !== '')
    .map(({ id }) => ({ methodId: id, actual: Number(text(slipFieldName(id))) }))
  const differenceReason = text('differenceReason')
  return {
    id: shift.id,
    actualCash,
    note: String(values.note ?? ''),
    ...(denominations.length && { denominations }),
    ...(counts.length && { counts }),
    ...(differenceReason && { differenceReason }),
  }
}
