import { present } from '../../shared/core/json.ts'
import { sum } from '../../shared/core/money.ts'
import { rowsWith } from '../../shared/core/row-index.ts'
import { findById } from '../../shared/core/validate.ts'
import type { PaymentException } from '../../shared/payments/rows.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import { refuse } from '../call.ts'
import type { LoggedRefusal } from '../records.ts'
import type { Shop } from '../shop.ts'
import { createLeftMoney } from './left-money.ts'

/** Money of refused commands. The till that took it has it in its list of refusals; its guest may stand at any other. */

/** Its till sends most of it again by itself. */
const FOLLOWED_MS = 10_000

export function createRefusedMoney(shop: Shop) {
  const left = createLeftMoney(shop)
  const wentOut = (id: string) => rowsWith(shop.state.cashMovements, 'moneyId', id).length > 0
  /** What somebody at another till, or in the office, said of it. */
  const saidOf = (id: string) => left.about(id).find(({ resolved }) => resolved)?.resolved?.resolution

  function isOpen({ commandId: id, settled, money, rejectedAt }: LoggedRefusal): boolean {
    const isOver = settled || shop.accepted.has(id) || saidOf(id) || wentOut(id)
    return money !== undefined && !isOver && shop.now() - Date.parse(rejectedAt) > FOLLOWED_MS
  }

  function entryOf({ commandId: id, type, code, storeId, at, cash, money }: LoggedRefusal): PaymentException {
    const { came = [], staffId, shiftId, table, reference, like } = money ?? {}
    const [first] = came
    const notes = shop.state.paymentMethods.find((method) => method.type === 'cash')
    return {
      id,
      code: type === 'ticket.pay' ? 'SETTLED_OTHERWISE' : 'COMMAND_REFUSED_AFTER_PAYMENT',
      attemptId: id,
      ...(first && { attempt: { methodId: first.methodId, amount: sum(came, ({ amount }) => amount) } }),
      came,
      ...(cash && notes && { cash: { methodId: notes.id, amount: cash } }),
      detail: { code, ...present({ reference }) },
      storeId,
      at,
      atCounter: true,
      ...present({ shiftId, table, like, by: findById(shop.state.staff, staffId)?.name }),
    }
  }

  /** As all but its own till read it. */
  const waiting = (deviceId?: string): PaymentException[] =>
    [...shop.refusals.values()].filter((row) => row.deviceId !== deviceId && isOpen(row)).map(entryOf)

  /** What others said of the money of this till, which has yet to hear it. */
  const settledFor = (deviceId?: string) =>
    [...shop.refusals.values()].flatMap(({ commandId: id, settled, deviceId: own }) => {
      const said = own === deviceId && !settled && saidOf(id)
      return said ? { id, how: said === 'allocated' ? ('repaid' as const) : ('returned' as const) } : []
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

  return { waiting, settledFor, resolve, assertOwed }
}
