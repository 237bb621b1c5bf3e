import { ticketsWithDishesOf } from '../../shared/catalogue/past-orders.ts'
import { sum } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import { ticketPaid } from '../../shared/receipts/held-parts.ts'
import type { SaleRow } from '../../shared/receipts/rows.ts'
import type { BasketLine } from '../../shared/sale/rows.ts'
import type { State } from '../../shared/state/model.ts'
import { findDuplicateReceipt, findPaidRemoval, removedBeforePaid } from '../../shared/tickets/paid-anyway.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import {
  lineChanges,
  linesOf,
  ORDER_COMMANDS,
  ticketsHolding,
  UNAVAILABLE_CODES,
} from '../../shared/tickets/table-work.ts'
import type { Client } from '../client/client.ts'
import type { RejectedRow } from '../device/envelope.ts'
import { isRefundOf, moneyTaken } from '../device/refused/refused-money.ts'
import { isLateRound } from '../device/refused/send-again.ts'
import { compareText } from '../device/refused/similar-slip-texts.ts'
import { formatNumber, t } from '../i18n.ts'
import { valueAdvice } from './refused-value.ts'

/** Suggests what to do about refused commands if somebody else had changed the same table or drawer. */

/** The table was changed by another till. */
const TABLE_CODES: readonly string[] = ['TICKET_REVISION_CONFLICT', 'TICKET_CLOSED', 'UNKNOWN_TICKET']
/** Guests have already paid shares of the dishes that would be removed. */
const SHARE_CODES: readonly string[] = ['TICKET_HAS_PAYMENTS', 'TICKET_TOTAL_BELOW_PAID']
/** Somebody else has already refunded it. */
const ALREADY_REFUNDED_CODES: readonly string[] = ['REFUND_EXCEEDS_SOLD', 'VOID_NOT_ALLOWED']
const TABLE_MOVES: readonly string[] = [
  'restaurant.table.move',
  'restaurant.table.merge',
  'ticket.merge',
  'ticket.split',
]

export function dishesText(
  { items }: State,
  lines: ReadonlyArray<Pick<BasketLine, 'itemId' | 'variantId' | 'quantity'>>,
) {
  return lines
    .filter(({ itemId }) => itemId)
    .map(({ itemId, variantId, quantity }) => {
      const item = findById(items, itemId)
      const variant = findById(item?.variants, variantId)?.name
      return `${formatNumber(quantity)} × ${item?.name ?? itemId}${variant ? ` (${variant})` : ''}`
    })
    .join(', ')
}

const ticketNames = (tickets: readonly Ticket[]): string =>
  [...new Set(tickets.map(({ name }) => name || t('common.openTicket')))].join(', ')

/** Names the open tables that now have these dishes. */
const tablesWithDishes = (state: State, ticketId: unknown, dishes: readonly BasketLine[]): string =>
  ticketNames(
    ticketsWithDishesOf(state, ticketId).filter(({ lines }) =>
      lines.some(({ itemId }) => dishes.some((dish) => dish.itemId === itemId)),
    ),
  )

/** Names the dishes on a receipt that another till had removed before. */
export function removedDishesText({ state, money }: Pick<Client, 'state' | 'money'>, saleId: string): string {
  const removal = removedBeforePaid(state, saleId)
  return removal
    ? t('receipt.takenOffBefore', { dishes: dishesText(state, removal.dishes), amount: money(removal.amount) })
    : ''
}

const SHARE_REFUND_CODES: readonly string[] = ['TICKET_CLOSED', 'PAYMENT_ALREADY_REFUNDED']
/** The receipt that counts a share which another till had refunded. */
const receiptWithShare = ({ sales }: State, shareId: unknown) =>
  sales.find(
    (row): row is SaleRow =>
      row.type === 'SALE' && row.payments.some(({ ticketPaymentId }) => ticketPaymentId === shareId),
  )

interface Advice {
  text: string
  /** The receipt to look at. */
  receipt?: string
}

interface RefundNote {
  text: string
  /** True if all money was refunded, so that the table's state no longer matters. */
  isPast: boolean
}

/**
 * Says on a refused payment how much of it was refunded, and on a refused refund that its payment was refused too, so
 * that money isn't returned twice.
 */
export function ownRefundNote(
  { money, envelope }: Pick<Client, 'money' | 'envelope'>,
  row: RejectedRow,
): RefundNote | null {
  // If only one of the two was settled by itself, it is already deducted from the other.
  const isDeducted = ({ resolution }: RejectedRow) => resolution?.actor === null
  const refused = (envelope?.rejected ?? []).filter((refusal) => isDeducted(refusal) === isDeducted(row))
  const isRefundOfRefusedPayment = !row.resolution && refused.some((refusal) => isRefundOf(row, refusal))
  if (isRefundOfRefusedPayment) return { text: t('syncStatus.takenRefused'), isPast: false }
  const refundedAmount = -sum(refused, (refusal) => (isRefundOf(refusal, row) ? moneyTaken(refusal)?.amount : 0))
  const isPast = TABLE_CODES.includes(row.code) && refundedAmount >= (moneyTaken(row)?.amount ?? 0)
  return refundedAmount > 0 ? { text: t('syncStatus.refundedHere', { amount: money(refundedAmount) }), isPast } : null
}

export function createRefusalAdvice({ money }: Pick<Client, 'money'>) {
  /**
   * Asks to refund shares first, if the table would otherwise cost less than they cover, or if its guests paid the
   * whole bill at a till that didn't know of them.
   */
  function refundSharesAdvice(state: State, { code, command: { data } }: RejectedRow): string | null {
    const ids = Array.isArray(data.ids) ? data.ids : [data.ticketId ?? data.id, data.targetId]
    const holding = [...new Set(ids.flatMap((id) => ticketsWithDishesOf(state, id)))].filter(
      ({ id }) => ticketPaid(state, id) > 0,
    )
    const heldTotal = sum(holding, ({ id }) => ticketPaid(state, id))
    const isUnknown = data.expectedPaid !== undefined && heldTotal > Number(data.expectedPaid)
    if (!heldTotal || !(SHARE_CODES.includes(code) || isUnknown)) return null
    return t('syncStatus.giveBackFirst', { amount: money(heldTotal), tables: ticketNames(holding) })
  }

  /** Says what happened to the table, and what to do with unsettled money. */
  function paymentAdvice(state: State, row: RejectedRow): string {
    const { command, part } = row
    const adviceText = (
      topic: 'shareLeft' | 'shareAlone' | 'paidElsewhere' | 'collectAt' | 'collectNowhere',
      facts = {},
    ) => {
      const { amount, resolved } = moneyTaken(row) ?? { amount: 0 }
      const todo = amount > 0 && !resolved && (compareText(state, row, money) || t(`syncStatus.${topic}.money`))
      return [t(`syncStatus.${topic}`, facts), todo].filter(Boolean).join(' ')
    }
    if (part) return adviceText(row.code === 'UNKNOWN_TICKET' ? 'shareAlone' : 'shareLeft')
    const duplicate = findDuplicateReceipt(state, command)
    if (duplicate) return adviceText('paidElsewhere', { number: duplicate.number ?? duplicate.id })
    const tables = tablesWithDishes(state, command.data.ticketId, linesOf(command.data))
    return tables ? adviceText('collectAt', { tables }) : adviceText('collectNowhere')
  }

  function tableAdvice(state: State, row: RejectedRow): string | null {
    const { command, sale, part } = row
    const { type, data } = command
    if (part || sale) return paymentAdvice(state, row)
    if (TABLE_MOVES.includes(type)) return t('syncStatus.tableChanged')
    if (isLateRound(row)) return t('syncStatus.nextOrder')
    const tables = ticketNames(ticketsHolding(state, data.id, lineChanges(command).removed))
    return tables ? t('syncStatus.changeAt', { tables }) : null
  }

  /** Returns null if the error text is enough. */
  return function adviceOn(state: State, row: RejectedRow): Advice | null {
    const { code, command } = row
    const { type, data } = command
    const asAdvice = (text: string | null) => (text ? { text } : null)
    const removal = findPaidRemoval(state, command)
    if (removal) {
      const { sale, dishes, amount } = removal
      const facts = { dishes: dishesText(state, dishes), number: sale.number ?? sale.id, amount: money(amount) }
      return { text: t('syncStatus.paidAnyway', facts), receipt: sale.id }
    }
    const receipt =
      type === 'ticket.refundPayment' && SHARE_REFUND_CODES.includes(code)
        ? receiptWithShare(state, data.paymentId)
        : // A sale that only refunded excess shares.
          Number(moneyTaken(row)?.amount) < 0 && findDuplicateReceipt(state, command)
    if (receipt) {
      return { text: t('syncStatus.shareCounts', { number: receipt.number ?? receipt.id }), receipt: receipt.id }
    }
    if (type === 'sale.refund' && ALREADY_REFUNDED_CODES.includes(code)) return asAdvice(t('syncStatus.givenTwice'))
    if (type === 'shift.close' && code === 'SHIFT_CLOSED') {
      const countedHere = money(Number(data.actualCash))
      const countedBefore = findById(state.shifts, data.id)?.actualCash
      return asAdvice(
        countedBefore === undefined
          ? t('syncStatus.countedApart', { here: countedHere })
          : t('syncStatus.countedTwice', { here: countedHere, before: money(countedBefore) }),
      )
    }
    if (code === 'PAYMENT_ALREADY_ALLOCATED') return asAdvice(compareText(state, row, money))
    if (code === 'TABLE_OCCUPIED') return asAdvice(t('syncStatus.twoBills'))
    const isOff = UNAVAILABLE_CODES.includes(code) && ORDER_COMMANDS.includes(type)
    if (isOff || code === 'KITCHEN_ITEM_UNAVAILABLE') return asAdvice(t('syncStatus.switchedOff'))
    return asAdvice(
      valueAdvice(state, row, money) ??
        refundSharesAdvice(state, row) ??
        (TABLE_CODES.includes(code) || findDuplicateReceipt(state, command) ? tableAdvice(state, row) : null),
    )
  }
}
