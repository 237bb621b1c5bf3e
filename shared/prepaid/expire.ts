import { fail } from '../core/errors.ts'
import { sum } from '../core/money.ts'
import { allowKeys } from '../core/validate.ts'
import { type Command, traceOf } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { prepaidLots } from '../value/lots.ts'
import { addPiece, pieceId } from '../value/new-piece.ts'
import type { ExpiredLot, PrepaidExpiry, PrepaidLot } from '../value/rows.ts'

export const VALUE_SERVER_ACTOR = 'server:value'

/** For `prepaid.expire`: the row of an expired lot that still holds money. */
function expiredMoney({ lotId, account, remaining, remainingUnits = 0, expired }: PrepaidLot): ExpiredLot[] {
  if (!expired || remaining <= 0) return []
  return [{ lotId, account, amount: remaining, ...(remainingUnits > 0 && { units: remainingUnits }) }]
}

/**
 * For `value.expire`: also the row of a lot whose expired uses have no value, and of a punch card that has money left
 * after its last use.
 */
function expiredValue({ lotId, account, remaining, remainingUnits, expired }: PrepaidLot): ExpiredLot[] {
  const [amount, units] = [Math.max(0, remaining), Math.max(0, remainingUnits ?? 0)]
  const isUsedUp = !expired && remainingUnits !== undefined && units === 0
  if (!(expired && (amount || units)) && !(isUsedUp && amount)) return []
  const uses = remainingUnits !== undefined && { units }
  return [{ lotId, account, amount, ...uses, ...(isUsedUp && { residual: true as const }) }]
}

interface LotExpiry {
  id?: string
}

/**
 * `prepaid.expire` by the owner, and `value.expire` by the server every night: value that nobody can spend any more
 * leaves its lot, and becomes income.
 */
export function expireLots(state: State, command: Command<LotExpiry>): PrepaidExpiry {
  const isServer = command.type === 'value.expire'
  const data = allowKeys(command.data, ['id'], 'data')
  if (isServer && command.actor !== VALUE_SERVER_ACTOR) {
    fail('SERVER_COMMAND', 'value.expire is run by the server only')
  }
  const id = pieceId(state, data, command)
  const lots = prepaidLots(state, { at: command.at }).flatMap(isServer ? expiredValue : expiredMoney)
  if (!lots.length) fail('PREPAID_NOTHING_TO_EXPIRE', 'no expired lot holds value')
  return addPiece(state, {
    id,
    type: 'PREPAID_EXPIRE',
    lots,
    amount: sum(lots, (lot) => lot.amount),
    ...traceOf(command),
  })
}

/** The id contains the business day, so that the command runs once a night. */
export const valueExpireCommand = (day: string, at: string): Command => ({
  id: `server:value-expire:${day}`,
  type: 'value.expire',
  data: {},
  actor: VALUE_SERVER_ACTOR,
  deviceId: 'server',
  at,
})
