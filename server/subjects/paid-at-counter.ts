import { rowById } from '../../shared/core/row-index.ts'
import { findById, isPlainObject, type PlainObject } from '../../shared/core/validate.ts'
import { leftOf } from '../../shared/payments/came.ts'
import { paidOrder } from '../../shared/payments/paid-order.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import type { CounterMoney } from '../../shared/wire/table-money.ts'
import { refuse } from '../call.ts'
import type { Shop } from '../shop.ts'
import { createCounterMoney } from './counter-money.ts'
import { createLeftMoney } from './left-money.ts'
import { isClosed, isOwnShare } from './table-charges.ts'

/** Receipts, shares and drawers that name money which came at the counter: each sum counts once, whatever becomes of them. */

/** Payments of a receipt or a share that name such money, or the cash that went out for it. */
function namedIn({ type, data }: ClientCommand): Array<PlainObject & { moneyId: string }> {
  const rows: unknown[] = type === 'sale.complete' && Array.isArray(data.payments) ? data.payments : [data]
  return rows.filter((row): row is PlainObject & { moneyId: string } => isPlainObject(row) && Boolean(row.moneyId))
}

export function createPaidAtCounter(shop: Shop) {
  const counter = createCounterMoney(shop)
  const left = createLeftMoney(shop)

  /** No money pays for two things, nor goes back twice. */
  function assertLeft(command: ClientCommand): void {
    for (const { moneyId: id, amount } of namedIn(command)) {
      const isSaidAgain = findById(shop.state.cashMovements, command.data.id)?.moneyId === id
      if (isSaidAgain || isOwnShare(shop.state, id, command)) continue
      const came = counter.cameAs(id)
      if (counter.isResolved(id) || (came && Number(amount) > leftOf(shop.state, came))) {
        refuse(409, 'PAYMENT_ALREADY_ALLOCATED', 'This money was used, or went back, already')
      }
    }
  }

  /** Money whose receipt the shop refused. Where its table is open, that still has it. */
  function refused(command: ClientCommand): void {
    if (command.type === 'cash.move') return
    const { ticketId, storeId, shiftId, id: saleId = command.id } = command.data as Partial<CounterMoney>
    for (const { moneyId: id, methodId, ...paid } of namedIn(command)) {
      const tip = Number(paid.tip ?? paid.heldTip ?? 0)
      const row = { id, methodId: String(methodId), amount: Number(paid.amount) + tip, saleId }
      const isAtTable = ticketId && !isClosed(shop.state, { ticketId })
      if (isAtTable || counter.isResolved(id) || leftOf(shop.state, row) <= 0) continue
      const place = { storeId, shiftId, ...paidOrder(shop.state, ticketId) }
      left.raise('COMMAND_REFUSED_AFTER_PAYMENT', { ...place, ...counter.cameAs(id), ...row, atCounter: true })
    }
  }

  /** What came is what receipts, shares and drawers name, and what is open: if they ever name more, the office looks into it. */
  function checkSums(command: ClientCommand): void {
    for (const { moneyId } of namedIn(command)) {
      const came = counter.cameAs(moneyId)
      const more = came ? -leftOf(shop.state, came) : 0
      if (came && more > 0) left.raise('DUPLICATE_ALLOCATION', came, { amount: more })
    }
  }

  /** Guests have paid too much between them: it is theirs until somebody hands it out. */
  function accepted(command: ClientCommand): void {
    const { id, type, data } = command
    checkSums(command)
    const sale = type === 'sale.complete' ? rowById(shop.state.sales, data.id ?? id) : undefined
    if (sale?.type !== 'SALE' || !sale.sharesOwed) return
    const { storeId, shiftId, sharesOwed } = sale
    left.raise('SETTLED_OTHERWISE', { id: `${sale.id}:owed`, storeId, shiftId, ...sharesOwed, atCounter: true })
  }

  return { assertLeft, refused, accepted }
}
