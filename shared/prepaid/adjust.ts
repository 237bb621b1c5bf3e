/*
 * Corrects the amount, the units or the expiry of one prepaid lot by adding a `PREPAID_ADJUST`
 * piece that names it. `adjustLot` serves two commands, and the command type decides which keys
 * are allowed. It first settles the account, then finds the lot among that account's lots, then
 * checks each change against what this lot has left. The piece is added last, after its fields
 * have been checked, so a refused command adds none.
 */
import { fail } from '../core/errors.ts'
import {
  allowKeys,
  assertId,
  assertInteger,
  assertISODate,
  assertString,
  optionalText,
  type PlainObject,
} from '../core/validate.ts'
import { type Command, traceOf } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { accountCode } from '../value/cards.ts'
import { prepaidLots } from '../value/lots.ts'
import { addPiece, pieceId } from '../value/new-piece.ts'
import type { PrepaidAdjustment, PrepaidLot } from '../value/rows.ts'
import { assertKnownCard, parseHolder } from './issue.ts'

const PREPAID_ADJUST_KEYS = ['id', 'customerId', 'code', 'lotId', 'amount', 'expiresAt', 'reason', 'note'] as const
const VALUE_ADJUST_KEYS = [...PREPAID_ADJUST_KEYS, 'accountId', 'units'] as const
const MAX_AMOUNT = 10_000_000_000_000
const MAX_UNITS = 1000

/**
 * Without `accountId`, the holder comes from `customerId` or `code`, and a card must be known to
 * this state. An `accountId` that belongs to a card is refused, so a card can't get past that
 * check by being named as an account.
 */
function parseAccountId(state: State, data: PlainObject): string {
  if (data.accountId == null) {
    const { account } = parseHolder(state, data)
    const code = accountCode(account)
    if (code !== null) assertKnownCard(state, code)
    return account
  }
  if (data.customerId != null || data.code != null) {
    fail('PREPAID_ACCOUNT_REQUIRED', 'name one of data.accountId, data.customerId or data.code')
  }
  const account = assertId(data.accountId, 'data.accountId')
  if (accountCode(account) !== null) fail('INVALID_PREPAID', 'data.accountId: a card is named by its code')
  return account
}

/** A correction may be negative, but can't take away more than is left. */
function parseChange(value: unknown, name: 'amount' | 'units', remaining: number, message: string): number {
  const limit = name === 'units' ? MAX_UNITS : MAX_AMOUNT
  const change = assertInteger(value, `data.${name}`, { min: -limit, max: limit })
  if (change === 0) fail('INVALID_PREPAID', `data.${name} cannot be 0`)
  // With 30 left, -30 passes and leaves 0, while -31 is refused. An increase is bounded by `limit`
  // alone.
  if (remaining + change < 0) fail('PREPAID_INSUFFICIENT', message)
  return change
}

function parseUnitChange({ remainingUnits }: PrepaidLot, value: unknown): number {
  // Compares with undefined because a punch card with 0 units left can still be given more.
  if (remainingUnits === undefined) return fail('INVALID_PREPAID', 'data.units is for a punch card')
  return parseChange(value, 'units', remainingUnits, `the punch card holds ${remainingUnits} units`)
}

/**
 * A device that only has the last weeks doesn't know the lot of an old refund's store credit. It sends an id made from
 * the account, which stands for the only credit there.
 */
function findLot(lots: readonly PrepaidLot[], account: string, lotId: string): PrepaidLot | undefined {
  const credits = lots.filter(({ source, remaining }) => source === 'refund' && remaining > 0)
  const isOnlyCredit = lotId.startsWith(`${account}:`) && credits.length === 1
  // An exact id wins. With two open credits the made-up id could mean either, so nothing is found
  // and the caller refuses the command.
  return lots.find((lot) => lot.lotId === lotId) ?? (isOnlyCredit ? credits[0] : undefined)
}

interface LotChange {
  id?: string
  /** `accountId` and `units` are for `value.adjust`. */
  accountId?: string | null
  customerId?: string | null
  code?: string | null
  lotId?: string | null
  amount?: number | null
  units?: number | null
  expiresAt?: string | null
  reason: string
  note?: string | null
}

/** `prepaid.adjust` and `value.adjust`: corrects one lot. */
export function adjustLot(state: State, command: Command<LotChange>): PrepaidAdjustment {
  const data: PlainObject = allowKeys(
    command.data,
    command.type === 'value.adjust' ? VALUE_ADJUST_KEYS : PREPAID_ADJUST_KEYS,
    'data',
  )
  const id = pieceId(state, data, command)
  const account = parseAccountId(state, data)
  const lotId = assertString(data.lotId, 'data.lotId', { min: 1, max: 200 })
  // Without `at`, so that expired lots are included: they can be corrected or extended.
  const lot = findLot(prepaidLots(state, { account }), account, lotId)
  if (!lot) return fail('UNKNOWN_LOT', `data.lotId: no lot "${lotId}" on this account`)
  // A null `expiresAt` counts as a change and is written as null, but a null amount or unit count
  // is the same as a missing one.
  if (data.amount == null && data.units == null && data.expiresAt === undefined) {
    fail('INVALID_PREPAID', 'an adjustment changes the amount, the units or the expiry')
  }
  const { remaining } = lot
  const amount = data.amount == null ? 0 : parseChange(data.amount, 'amount', remaining, `the lot holds ${remaining}`)
  // 0 stands for "not given", since `parseChange` refuses a real 0. The spread below then leaves
  // `units` out of the piece.
  const units = data.units == null ? 0 : parseUnitChange(lot, data.units)
  const expiresAt = data.expiresAt == null ? null : assertISODate(data.expiresAt, 'data.expiresAt')
  // Stores the id of the lot that was found, which may differ from the id that was sent.
  return addPiece(state, {
    id,
    type: 'PREPAID_ADJUST',
    account,
    lotId: lot.lotId,
    amount,
    ...(units && { units }),
    ...(data.expiresAt !== undefined && { expiresAt }),
    reason: assertString(data.reason, 'data.reason', { min: 1, max: 300 }),
    note: optionalText(data.note, 'data.note', { max: 1000 }),
    ...traceOf(command),
  })
}
