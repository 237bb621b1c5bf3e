import { omitEmpty } from '../../shared/core/json.ts'
import { sum } from '../../shared/core/money.ts'
import { rowsWith } from '../../shared/core/row-index.ts'
import { findById } from '../../shared/core/validate.ts'
import type { PaymentException } from '../../shared/payments/rows.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import { withCashAmount } from '../../shared/wire/money-facts.ts'
import { remainderId } from '../../shared/wire/refusal-row.ts'
import { refuse } from '../call.ts'
import type { LoggedRefusal } from '../records.ts'
import type { Shop } from '../shop.ts'
import { createPaymentExceptions } from './payment-exceptions.ts'

/**
 * Money of refused commands, for the list "Payments to reconcile". The till that took it has its own list, but the
 * guest may ask at any other.
 */

/** Most refused commands are sent again within seconds. Other tills see only older ones. */
const RETRY_MS = 10_000

/** Refused commands whose money is settled: each question would otherwise look for them among years of rows. */
const closedRefusals = new WeakSet<LoggedRefusal>()

export function createRefusedMoney(shop: Shop) {
  const exceptions = createPaymentExceptions(shop)
  const findPayout = (id: string) => rowsWith(shop.state.cashMovements, 'moneyId', id).at(-1)

  /** How the money was settled in the list "Payments to reconcile". Undefined if it wasn't. */
  function findOutcome(id: string): Pick<LoggedRefusal, 'settled' | 'settledAt'> | undefined {
    const resolution = exceptions.findByPayment(id).find(({ resolved }) => resolved)?.resolved
    return (
      resolution && { settled: resolution.resolution === 'allocated' ? 'repaid' : 'returned', settledAt: resolution.at }
    )
  }

  /** The refused parts of a share that was divided, perhaps more than once. */
  function findRemainders({ commandId, deviceId }: LoggedRefusal): LoggedRefusal[] {
    const remainders: LoggedRefusal[] = []
    for (let count = 1; ; count++) {
      const remainder = shop.refusals.get(remainderId(commandId, count))
      if (remainder?.deviceId === deviceId) remainders.push(remainder)
      // A part that the shop accepted leaves a gap.
      else if (!shop.refusals.has(remainderId(commandId, count + 1))) return remainders
    }
  }

  /**
   * Subtracts what became a refusal of its own. A refused share of 72,000 may be split later: the table takes 41,000,
   * and the other 31,000 are refused apart.
   */
  function withoutRemainders(row: LoggedRefusal): LoggedRefusal {
    const remainderAmount = row.type === 'ticket.pay' ? sum(findRemainders(row), ({ amount }) => amount ?? 0) : 0
    if (!row.money || !remainderAmount || remainderAmount >= (row.amount ?? 0)) return row
    const came = row.money.came.map((part) => ({ ...part, amount: part.amount - remainderAmount }))
    const cash = row.cash && row.cash - remainderAmount
    return { ...row, amount: (row.amount ?? 0) - remainderAmount, cash, money: { ...row.money, came } }
  }

  /** Adds how the money was settled, even by another till. */
  function withOutcome(logged: LoggedRefusal): LoggedRefusal {
    const row = withoutRemainders(logged)
    if (row.settled || !row.money) return row
    const payout = findPayout(row.commandId)
    return { ...row, ...(payout ? { settled: 'returned', settledAt: payout.at } : findOutcome(row.commandId)) }
  }
  const all = () => [...shop.refusals.values()].map(withOutcome)

  /** True if the money still has to be settled. */
  function isOpen(row: LoggedRefusal): boolean {
    if (!row.money || closedRefusals.has(row) || shop.now() - Date.parse(row.rejectedAt) <= RETRY_MS) return false
    const isClosed = withOutcome(row).settled || shop.accepted.has(row.commandId)
    if (isClosed) closedRefusals.add(row)
    return !isClosed
  }

  function toException(row: LoggedRefusal): PaymentException {
    const { commandId: id, type, code, storeId, at, cash, money } = row
    const { came: cashless = [], staffId, shiftId, table, reference, like } = money ?? {}
    const [first] = cashless
    const came = withCashAmount(shop.state, cashless, Number(cash))
    return {
      id,
      code: type === 'ticket.pay' ? 'SETTLED_OTHERWISE' : 'COMMAND_REFUSED_AFTER_PAYMENT',
      attemptId: id,
      ...(first && { attempt: { methodId: first.methodId, amount: sum(came, ({ amount }) => amount) } }),
      came,
      detail: { code, ...omitEmpty({ reference }) },
      storeId,
      at,
      atCounter: true,
      ...omitEmpty({ shiftId, table, like, by: findById(shop.state.staff, staffId)?.name }),
    }
  }

  /** Money that still has to be settled, without the till's own refusals, which it lists itself. */
  const openEntries = (deviceId?: string): PaymentException[] =>
    [...shop.refusals.values()]
      .filter((row) => row.deviceId !== deviceId && isOpen(row))
      .map((row) => toException(withoutRemainders(row)))

  /** Refusals of this till that were settled elsewhere, and that it doesn't know about yet. */
  const settledFor = (deviceId?: string) =>
    [...shop.refusals.values()].flatMap(({ commandId: id, settled, money, deviceId: rowDeviceId }) => {
      const outcome = money && rowDeviceId === deviceId && !settled && findOutcome(id)?.settled
      return outcome ? { id, how: outcome } : []
    })

  /** Settles an entry in the same list as provider payments. Returns false if there is no such entry. */
  function resolve(id: string, ...resolution: [resolution: string, by: string, note: string]): boolean {
    const entry = openEntries().find((row) => row.id === id)
    if (!entry?.attempt) return false
    exceptions.add(entry.code, { ...entry, ...entry.attempt, id })
    for (const row of exceptions.findByPayment(id)) exceptions.settle(row.id, ...resolution)
    return true
  }

  /** Refuses to pay out money twice, and to accept a payment whose money was returned. */
  function assertOwed({ id, type, data, deviceId }: ClientCommand): void {
    const isPayout = type === 'cash.move'
    const row = shop.refusals.get(isPayout ? String(data.moneyId) : id)
    if (!row) return
    const isSettled =
      shop.accepted.has(row.commandId) || findOutcome(row.commandId) || (row.settled && row.deviceId !== deviceId)
    if (isPayout ? isSettled || findPayout(row.commandId) : !row.settled && findPayout(row.commandId)) {
      refuse(409, 'PAYMENT_ALREADY_REFUNDED', 'This money went back already')
    }
  }

  return { all, openEntries, settledFor, resolve, assertOwed }
}
