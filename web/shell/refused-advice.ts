import { ticketsWith } from '../../shared/catalogue/as-ordered.ts'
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
import { compareText } from '../device/refused/like-slip-words.ts'
import { isRefundOf, moneyTaken } from '../device/refused/refused-money.ts'
import { isLateRound } from '../device/refused/send-again.ts'
import { formatNumber, t } from '../i18n.ts'
import { valueAdvice } from './refused-value.ts'

/** What somebody can do about work that the server refused, where others had changed the same table or drawer. */

/** What another till changed at the table meanwhile. */
const TABLE_CODES: readonly string[] = ['TICKET_REVISION_CONFLICT', 'TICKET_CLOSED', 'UNKNOWN_TICKET']
/** Guests have paid shares of what would leave the table. */
const SHARE_CODES: readonly string[] = ['TICKET_HAS_PAYMENTS', 'TICKET_TOTAL_BELOW_PAID']
/** Somebody else gave back the same meanwhile. */
const TWICE_CODES: readonly string[] = ['REFUND_EXCEEDS_SOLD', 'VOID_NOT_ALLOWED']
const MOVES: readonly string[] = ['restaurant.table.move', 'restaurant.table.merge', 'ticket.merge', 'ticket.split']

export function refusedDishes(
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

const namesOf = (tickets: readonly Ticket[]): string =>
  [...new Set(tickets.map(({ name }) => name || t('common.openTicket')))].join(', ')

/** The open tables that hold these dishes by now. */
const tablesWith = (state: State, ticketId: unknown, dishes: readonly BasketLine[]): string =>
  namesOf(
    ticketsWith(state, ticketId).filter(({ lines }) =>
      lines.some(({ itemId }) => dishes.some((dish) => dish.itemId === itemId)),
    ),
  )

/** What an open receipt holds that another till had taken off before. */
export function takenOffText({ state, money }: Pick<Client, 'state' | 'money'>, saleId: string): string {
  const paid = removedBeforePaid(state, saleId)
  return paid
    ? t('receipt.takenOffBefore', { dishes: refusedDishes(state, paid.dishes), amount: money(paid.amount) })
    : ''
}

const BACK_CODES: readonly string[] = ['TICKET_CLOSED', 'PAYMENT_ALREADY_REFUNDED']
/** The receipt that was closed with a share which had gone back at another till. */
const receiptWith = ({ sales }: State, shareId: unknown) =>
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
  /** All of the money went back: what became of the table no longer matters. */
  isPast: boolean
}

/** What its own till had given back before the shop refused that too: nobody should give that money back again. */
export function refundedHere(
  { money, envelope }: Pick<Client, 'money' | 'envelope'>,
  row: RejectedRow,
): RefundNote | null {
  const refused = envelope?.rejected ?? []
  const isOpen = !row.resolution && refused.some((other) => isRefundOf(row, other))
  if (isOpen) return { text: t('syncStatus.takenRefused'), isPast: false }
  const given = -sum(refused, (back) => (isRefundOf(back, row) ? moneyTaken(back)?.amount : 0))
  const isPast = TABLE_CODES.includes(row.code) && given >= (moneyTaken(row)?.amount ?? 0)
  return given > 0 ? { text: t('syncStatus.refundedHere', { amount: money(given) }), isPast } : null
}

export function createAdvice({ money }: Pick<Client, 'money'>) {
  /** Shares that have to go back before the table may lose its dishes, or its guests pay all of it. */
  function sharesFirst(state: State, { code, command: { data } }: RejectedRow): string | null {
    const ids = Array.isArray(data.ids) ? data.ids : [data.ticketId ?? data.id, data.targetId]
    const holding = [...new Set(ids.flatMap((id) => ticketsWith(state, id)))].filter(
      ({ id }) => ticketPaid(state, id) > 0,
    )
    const held = sum(holding, ({ id }) => ticketPaid(state, id))
    const isUnknown = data.expectedPaid !== undefined && held > Number(data.expectedPaid)
    if (!held || !(SHARE_CODES.includes(code) || isUnknown)) return null
    return t('syncStatus.giveBackFirst', { amount: money(held), tables: namesOf(holding) })
  }

  /** What became of the table, and what to do with the money where that is still to be settled here. */
  function paidAt(state: State, row: RejectedRow): string {
    const { command, part } = row
    const told = (about: 'shareLeft' | 'shareAlone' | 'paidElsewhere' | 'collectAt' | 'collectNowhere', facts = {}) => {
      const { amount, resolved } = moneyTaken(row) ?? { amount: 0 }
      const todo = amount > 0 && !resolved && (compareText(state, row, money) || t(`syncStatus.${about}.money`))
      return [t(`syncStatus.${about}`, facts), todo].filter(Boolean).join(' ')
    }
    if (part) return told(row.code === 'UNKNOWN_TICKET' ? 'shareAlone' : 'shareLeft')
    const elsewhere = findDuplicateReceipt(state, command)
    if (elsewhere) return told('paidElsewhere', { number: elsewhere.number ?? elsewhere.id })
    const tables = tablesWith(state, command.data.ticketId, linesOf(command.data))
    return tables ? told('collectAt', { tables }) : told('collectNowhere')
  }

  function atTable(state: State, row: RejectedRow): string | null {
    const { command, sale, part } = row
    const { type, data } = command
    if (part || sale) return paidAt(state, row)
    if (MOVES.includes(type)) return t('syncStatus.tableChanged')
    if (isLateRound(row)) return t('syncStatus.nextOrder')
    const tables = namesOf(ticketsHolding(state, data.id, lineChanges(command).removed))
    return tables ? t('syncStatus.changeAt', { tables }) : null
  }

  /** Nothing where the refusal's own text says it all. */
  return function adviceOn(state: State, row: RejectedRow): Advice | null {
    const { code, command } = row
    const { type, data } = command
    const told = (text: string | null) => (text ? { text } : null)
    const paid = findPaidRemoval(state, command)
    if (paid) {
      const { sale, dishes, amount } = paid
      const facts = { dishes: refusedDishes(state, dishes), number: sale.number ?? sale.id, amount: money(amount) }
      return { text: t('syncStatus.paidAnyway', facts), receipt: sale.id }
    }
    const counted =
      type === 'ticket.refundPayment' && BACK_CODES.includes(code)
        ? receiptWith(state, data.paymentId)
        : // A sale that only gave back what was too much of the shares.
          Number(moneyTaken(row)?.amount) < 0 && findDuplicateReceipt(state, command)
    if (counted) {
      return { text: t('syncStatus.shareCounts', { number: counted.number ?? counted.id }), receipt: counted.id }
    }
    if (type === 'sale.refund' && TWICE_CODES.includes(code)) return told(t('syncStatus.givenTwice'))
    if (type === 'shift.close' && code === 'SHIFT_CLOSED') {
      const here = money(Number(data.actualCash))
      const before = findById(state.shifts, data.id)?.actualCash
      return told(
        before === undefined
          ? t('syncStatus.countedApart', { here })
          : t('syncStatus.countedTwice', { here, before: money(before) }),
      )
    }
    if (code === 'PAYMENT_ALREADY_ALLOCATED') return told(compareText(state, row, money))
    if (code === 'TABLE_OCCUPIED') return told(t('syncStatus.twoBills'))
    const isOff = UNAVAILABLE_CODES.includes(code) && ORDER_COMMANDS.includes(type)
    if (isOff || code === 'KITCHEN_ITEM_UNAVAILABLE') return told(t('syncStatus.switchedOff'))
    return told(
      valueAdvice(state, row, money) ??
        sharesFirst(state, row) ??
        (TABLE_CODES.includes(code) || findDuplicateReceipt(state, command) ? atTable(state, row) : null),
    )
  }
}
