import { present } from '../../shared/core/json.ts'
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

/** Money of refused commands. The till that took it has it in its list of refusals; its guest may stand at any other. */

/** Within seconds its till sends most of it again by itself: others needn't hear of that. */
const FOLLOWED_MS = 10_000

export function createReconcilingRefusals(shop: Shop) {
  const left = createLeftMoney(shop)
  const wentOut = (id: string) => rowsWith(shop.state.cashMovements, 'moneyId', id).at(-1)

  /** What somebody at another till, or in the office, said of it. */
  function saidOf(id: string): Pick<LoggedRefusal, 'settled' | 'settledAt'> | undefined {
    const said = left.about(id).find(({ resolved }) => resolved)?.resolved
    return said && { settled: said.resolution === 'allocated' ? 'repaid' : 'returned', settledAt: said.at }
  }

  /** Its table took a part of a share, or was asked for it again: the rest has a row of its own. */
  function withoutRest(row: LoggedRefusal): LoggedRefusal {
    const rest = row.type === 'ticket.pay' ? shop.refusals.get(restId(row.commandId)) : undefined
    const less = rest?.deviceId === row.deviceId ? (rest.amount ?? 0) : 0
    if (!row.money || !less || less >= (row.amount ?? 0)) return row
    const came = row.money.came.map((part) => ({ ...part, amount: part.amount - less }))
    const cash = row.cash && row.cash - less
    return { ...row, amount: (row.amount ?? 0) - less, cash, money: { ...row.money, came } }
  }

  /** With what became of its money, also where its own till is off and never says so. */
  function asItStands(logged: LoggedRefusal): LoggedRefusal {
    const row = withoutRest(logged)
    if (row.settled || !row.money) return row
    const back = wentOut(row.commandId)
    return { ...row, ...(back ? { settled: 'returned', settledAt: back.at } : saidOf(row.commandId)) }
  }
  const all = () => [...shop.refusals.values()].map(asItStands)

  /** Most refusals of years took no money, or were taken after all: that is asked first. */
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
      detail: { code, ...present({ reference }) },
      storeId,
      at,
      atCounter: true,
      ...present({ shiftId, table, like, by: findById(shop.state.staff, staffId)?.name }),
    }
  }

  /** As all but its own till read it. */
  const waiting = (deviceId?: string): PaymentException[] =>
    [...shop.refusals.values()]
      .filter((row) => row.deviceId !== deviceId && isOpen(row))
      .map((row) => entryOf(withoutRest(row)))

  /** What others said of the money of this till, which has yet to hear it. */
  const settledFor = (deviceId?: string) =>
    [...shop.refusals.values()].flatMap(({ commandId: id, settled, money, deviceId: own }) => {
      const how = money && own === deviceId && !settled && saidOf(id)?.settled
      return how ? { id, how } : []
    })

  /** From now on it is an entry like those of providers, with who settled it and why. */
  function resolve(id: string, ...said: [resolution: string, by: string, note: string]): boolean {
    const entry = waiting().find((row) => row.id === id)
    if (!entry?.attempt) return false
    left.raise(entry.code, { ...entry, ...entry.attempt, id })
    for (const row of left.about(id)) left.settle(row.id, ...said)
    return true
  }

  /** Two tills may hand out the same, or the one that took it sends it again before it has heard that it went back. */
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
