import { omitEmpty } from '../../shared/core/json.ts'
import { sum } from '../../shared/core/money.ts'
import { rowsWith } from '../../shared/core/row-index.ts'
import { findById } from '../../shared/core/validate.ts'
import type { PaymentException } from '../../shared/payments/rows.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import { withCash } from '../../shared/wire/money-facts.ts'
import { restId } from '../../shared/wire/refusal-row.ts'
import { refuse } from '../call.ts'
import type { LoggedRefusal } from '../records.ts'
import type { Shop } from '../shop.ts'
import { createLeftMoney } from './left-money.ts'

/**
 * Money of refused commands, as all tills and the office read it in "Payments to reconcile". The till that took it has its own list
 * of refusals, but its guest may ask for it at any other.
 */

/** Most refusals go again by themselves within seconds: other tills only hear of those that are older. */
const FOLLOWED_MS = 10_000

export function createReconcilingRefusals(shop: Shop) {
  const left = createLeftMoney(shop)
  const wentOut = (id: string) => rowsWith(shop.state.cashMovements, 'moneyId', id).at(-1)

  /** What somebody said in that list of this money. */
  function saidOf(id: string): Pick<LoggedRefusal, 'settled' | 'settledAt'> | undefined {
    const said = left.about(id).find(({ resolved }) => resolved)?.resolved
    return said && { settled: said.resolution === 'allocated' ? 'repaid' : 'returned', settledAt: said.at }
  }

  /** Of a refused share of 72.000, the table may have taken 41.000 later. The other 31.000 are a refusal of their own. */
  function withoutRest(row: LoggedRefusal): LoggedRefusal {
    const rest = row.type === 'ticket.pay' ? shop.refusals.get(restId(row.commandId)) : undefined
    const less = rest?.deviceId === row.deviceId ? (rest.amount ?? 0) : 0
    if (!row.money || !less || less >= (row.amount ?? 0)) return row
    const came = row.money.came.map((part) => ({ ...part, amount: part.amount - less }))
    const cash = row.cash && row.cash - less
    return { ...row, amount: (row.amount ?? 0) - less, cash, money: { ...row.money, came } }
  }

  /** A refusal with what became of its money, also where other tills say so and its own is off. */
  function asItStands(logged: LoggedRefusal): LoggedRefusal {
    const row = withoutRest(logged)
    if (row.settled || !row.money) return row
    const back = wentOut(row.commandId)
    return { ...row, ...(back ? { settled: 'returned', settledAt: back.at } : saidOf(row.commandId)) }
  }
  const all = () => [...shop.refusals.values()].map(asItStands)

  /** Whether its money waits for somebody. The quick questions come first, for there may be refusals of years. */
  const isOpen = (row: LoggedRefusal): boolean =>
    row.money !== undefined &&
    !shop.accepted.has(row.commandId) &&
    shop.now() - Date.parse(row.rejectedAt) > FOLLOWED_MS &&
    !asItStands(row).settled

  function entryOf(row: LoggedRefusal): PaymentException {
    const { commandId: id, type, code, storeId, at, cash, money } = row
    const { came: atBank = [], staffId, shiftId, table, reference, like } = money ?? {}
    const [first] = atBank
    const came = withCash(shop.state, atBank, Number(cash))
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

  /** The entries for a till: all but its own, which it has in its own list. */
  const waiting = (deviceId?: string): PaymentException[] =>
    [...shop.refusals.values()]
      .filter((row) => row.deviceId !== deviceId && isOpen(row))
      .map((row) => entryOf(withoutRest(row)))

  /** What others said of this till's money, and it hasn't heard yet. */
  const settledFor = (deviceId?: string) =>
    [...shop.refusals.values()].flatMap(({ commandId: id, settled, money, deviceId: own }) => {
      const how = money && own === deviceId && !settled && saidOf(id)?.settled
      return how ? { id, how } : []
    })

  /** Records who settled it and why, in the same list as money of providers. */
  function resolve(id: string, ...said: [resolution: string, by: string, note: string]): boolean {
    const entry = waiting().find((row) => row.id === id)
    if (!entry?.attempt) return false
    left.raise(entry.code, { ...entry, ...entry.attempt, id })
    for (const row of left.about(id)) left.settle(row.id, ...said)
    return true
  }

  /** Refuses to hand out the same money twice, and to count a payment whose money went back already. */
  function assertOwed({ id, type, data, deviceId }: ClientCommand): void {
    const isOut = type === 'cash.move'
    const row = shop.refusals.get(isOut ? String(data.moneyId) : id)
    if (!row) return
    const isSettled =
      shop.accepted.has(row.commandId) || saidOf(row.commandId) || (row.settled && row.deviceId !== deviceId)
    if (isOut ? isSettled || wentOut(row.commandId) : !row.settled && wentOut(row.commandId)) {
      refuse(409, 'PAYMENT_ALREADY_REFUNDED', 'This money went back already')
    }
  }

  return { all, waiting, settledFor, resolve, assertOwed }
}
