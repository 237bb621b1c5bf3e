/*
 * Records cash put into or taken out of an open shift's drawer outside of a sale. `cashMove`
 * builds the movement from the shift and the command, and for a cash out adds the fields that
 * `parseCashOutFields` has checked. `parseCame` handles the payments behind money that has no
 * receipt. The row joins the state only after every check has passed, so a refused command leaves
 * no movement behind.
 */
import { fail } from '../core/errors.ts'
import { sum } from '../core/money.ts'
import { cashPhotos } from '../core/photos.ts'
import {
  allowKeys,
  assertEach,
  assertEnum,
  assertId,
  assertMoney,
  assertString,
  findById,
  isGiven,
  MAX_MONEY,
  type PlainObject,
} from '../core/validate.ts'
import type { MethodAmount } from '../payments/rows.ts'
import { type Command, type Trace, traceOf } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { parseReason } from '../state/reasons.ts'
import type { CashMovement } from './rows.ts'
import { assertOpenShift, newRowId, parseNote } from './shift-rows.ts'

/**
 * `cashMove` uses this list twice: to accept these keys, and to refuse them on a cash in. A new
 * key must also be copied in `parseCashOutFields`, or it is accepted and then dropped.
 */
const CASH_OUT_KEYS = [
  'reasonId',
  'reason',
  'supplierId',
  'supplierName',
  'photos',
  'moneyId',
  'came',
  'cameIn',
] as const
const MAX_METHODS = 20

/** The payments behind money without a receipt. Cash that a refused sale had handed out is negative. */
function parseCame(value: unknown): MethodAmount[] {
  // A single amount may be negative, but the sum may not: 50,000 by card with -20,000 in cash
  // passes as 30,000.
  const came = assertEach(value, 'data.came', { min: 1, max: MAX_METHODS }, (row, at) => {
    const { methodId, amount } = allowKeys(row, ['methodId', 'amount'], at)
    return {
      methodId: assertId(methodId, `${at}.methodId`),
      amount: assertMoney(amount, `${at}.amount`, { min: -MAX_MONEY }),
    }
  })
  const total = sum(came, ({ amount }) => amount)
  assertMoney(total, 'data.came', { min: 1 })
  return came
}

/**
 * Returns just the fields that were given, so the stored row carries no empty ones.
 */
function parseCashOutFields(state: State, data: PlainObject, movement: CashMovement): Partial<CashMovement> {
  const reason =
    isGiven(data.reasonId) || isGiven(data.reason)
      ? parseReason(state, { reasonId: data.reasonId, reason: data.reason }, 'cash_out', 'data', { note: false })
      : null
  if (isGiven(data.supplierId) && !findById(state.suppliers, assertId(data.supplierId, 'data.supplierId'))) {
    fail('UNKNOWN_SUPPLIER', 'Unknown supplier')
  }
  // A name of nothing but spaces is trimmed to an empty string and left out below.
  const supplierName = isGiven(data.supplierName)
    ? assertString(data.supplierName, 'data.supplierName', { max: 120 }).trim()
    : ''
  const photos = cashPhotos(data.photos)
  // Zero, or a shop without a threshold, means that no photo is needed. The limit itself still
  // passes: with 100,000 set, 100,001 is the first amount that needs one.
  const threshold = findById(state.stores, movement.storeId)?.cashOutPhotoThreshold ?? 0
  if (threshold > 0 && movement.amount > threshold && !photos.length) {
    fail('PHOTO_REQUIRED', `a cash out above ${threshold} needs a receipt photo`)
  }
  // `cameIn` is stored only along with `came`, and defaults to the shift that the cash is taken
  // from.
  return {
    ...(reason && { reasonId: reason.reasonId, reason: reason.reason }),
    ...(isGiven(data.supplierId) && { supplierId: data.supplierId as string }),
    ...(supplierName && { supplierName }),
    ...(photos.length && { photos }),
    ...(isGiven(data.moneyId) && { moneyId: assertId(data.moneyId, 'data.moneyId') }),
    ...(isGiven(data.came) && {
      came: parseCame(data.came),
      cameIn: isGiven(data.cameIn) ? assertId(data.cameIn, 'data.cameIn') : movement.shiftId,
    }),
  }
}

/**
 * The shop and the trace are left out because the caller doesn't choose them: they come from the
 * shift and the command.
 */
type CashMove = Pick<CashMovement, 'shiftId' | 'type' | 'amount'> & Partial<Omit<CashMovement, 'storeId' | keyof Trace>>

/** `cash.move` */
export function cashMove(state: State, command: Command<CashMove>): CashMovement {
  const data = allowKeys(command.data, ['id', 'shiftId', 'type', 'amount', 'note', ...CASH_OUT_KEYS], 'data')
  const shift = assertOpenShift(state, data.shiftId, 'data.shiftId')
  const id = newRowId(data, command)
  if (findById(state.cashMovements, id)) fail('CASH_MOVE_EXISTS', 'Cash movement already exists')
  const movement: CashMovement = {
    id,
    shiftId: shift.id,
    storeId: shift.storeId,
    type: assertEnum(data.type, ['in', 'out'], 'data.type'),
    amount: assertMoney(data.amount, 'data.amount', { min: 1 }),
    note: parseNote(data.note),
    ...traceOf(command),
  }
  // The photo check reads the movement's shop and amount, so the basic row has to be built first.
  if (movement.type === 'out') Object.assign(movement, parseCashOutFields(state, data, movement))
  else if (CASH_OUT_KEYS.some((key) => isGiven(data[key]))) {
    fail('INVALID_CASH_MOVE', 'Only a cash out carries a category, a supplier or a photo')
  }
  state.cashMovements.push(movement)
  return movement
}
