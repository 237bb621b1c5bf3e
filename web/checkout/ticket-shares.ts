import { isEqualJson } from '../../shared/core/json.ts'
import { sum } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import { isConfirmedByCashier } from '../../shared/payments/received-money.ts'
import { canPayOut, partCommands, type ShareRow } from '../../shared/sale/payment-rules.ts'
import type { ReasonSpec } from '../../shared/sale/rows.ts'
import { partRefund } from '../../shared/sale/shares-back.ts'
import { withKitchenData } from '../../shared/tickets/kitchen-data.ts'
import type { Ticket, TicketPart } from '../../shared/tickets/rows.ts'
import { lineKeysBySaleLine, paidSoFar } from '../../shared/tickets/ticket-shares.ts'
import type { Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { requireOpenShift } from '../client/money-shift.ts'
import { t } from '../i18n.ts'
import type { AskReason } from '../till/reasons.ts'
import { switchRow } from '../ui/fields.ts'
import { html } from '../ui/html.ts'
import { amountsByMethodText, amountToHandOver, moneyBackRows } from '../ui/money-back.ts'
import { cashLast, payDue, reduceShares, roundShares, rowDue, tipDetails } from './pay-amounts.ts'
import { isReceived, isSeen, type PayRow, type PaySession, paymentConfirmation, rowMethod } from './pay-session.ts'
import { payFigures } from './rehearsal.ts'
import { paymentInput } from './sale-data.ts'

/** Lets guests who leave early pay their share, while the ticket stays open. */

type SharesClient = Pick<Client, 'state' | 'page' | 'command' | 'money' | 'currentShift' | 'uid' | OpensSheets>

export interface SharesDeps {
  askReason: AskReason
  /** Releases the claim on the ticket, so that the other guests can order at any till. */
  releaseClaim(): Promise<void>
}

/** Returns the stored ticket. Throws if the basket has unsaved changes. */
export function savedTicket({ state, page }: Pick<Client, 'state' | 'page'>): Ticket {
  const ticket = findById(state.tickets, page.currentTicket)
  // Slips that were sent to the kitchen meanwhile don't count as a change.
  const lines = ticket && withKitchenData(ticket, { lines: [...page.basket] }).lines
  const sameLines = ticket && JSON.stringify(ticket.lines) === JSON.stringify(lines)
  // The basket is emptied after the share: the other guests would lose a discount, and the kitchen a note.
  const hasSameTerms =
    ticket &&
    (ticket.customerId || '') === page.customerId &&
    isEqualJson(ticket.discount ?? 0, page.basketDiscount) &&
    (ticket.redeemedPoints ?? 0) === page.redeemedPoints &&
    (ticket.note ?? '') === page.basketNote &&
    (!page.orderTypePick || page.orderTypePick === ticket.orderTypeId)
  if (!sameLines || !hasSameTerms) throw new Error(t('ticketPay.saveFirst'))
  return ticket
}

export function createTicketShares(client: SharesClient, { askReason, releaseClaim }: SharesDeps) {
  function shareRow(session: PaySession, row: PayRow, due: number | undefined): ShareRow {
    const method = rowMethod(session, row)
    // If only a rounding difference is left, the share pays off the ticket.
    const clears = !payFigures({ ...session, rows: [row] }).remaining
    return {
      methodId: row.methodId,
      type: method?.type ?? '',
      amount: clears ? Math.max(row.amount, payDue(session)) : row.amount,
      ...paymentConfirmation(method, row),
      payer: row.part?.label,
      // Cash above a share is change. Other money above it reduces the next guest's share.
      ...(!clears && method?.type === 'cash' && { due }),
    }
  }

  /** The dishes that a payment covers. None if it is too low, since the others still owe the rest. */
  function paidDishes(session: PaySession, row: PayRow, paid: number, due = 0) {
    const { lineShares = [] } = row.part ?? {}
    if (!lineShares.length || paid < Math.min(row.share ?? 0, due)) return {}
    const names = lineKeysBySaleLine(session.basket, session.priced.sale.lines)
    return {
      lineShares: lineShares.map(({ lineId, quantity }) => ({ lineId: names.get(lineId) ?? '', quantity })),
      asSeen: true,
    }
  }

  /**
   * Books the payments as shares, and returns their total. Booked payments leave the session at once, so that after an
   * error only the others are tried again.
   */
  async function takeShares(session: PaySession, rows: readonly PayRow[]): Promise<number> {
    const ticket = savedTicket(client)
    const target = {
      ticketId: ticket.id,
      storeId: ticket.storeId || client.page.activeStore,
      shiftId: requireOpenShift(client),
    }
    const cashless = rows.filter((row) => rowMethod(session, row)?.type !== 'cash')
    // Only cash may exceed the bill, since it has change.
    if (sum(cashless, (row) => row.amount || 0) > payDue(session)) throw new Error(t('error.OVERPAYMENT'))
    const combined = { ...session, rows: [...rows] }
    if (!payFigures(combined).remaining) roundShares(combined)
    // Computed before the first share is booked, which changes the rounding of the next.
    const dues = new Map(rows.flatMap((row) => (row.share === null ? [] : [[row, rowDue(session, row)]])))
    // Proposed amounts of the other guests, to be updated afterwards.
    const proposed = session.rows.filter(
      (row) => !rows.includes(row) && !isReceived(row) && row.amount === rowDue(session, row),
    )
    let total = 0
    for (const row of cashLast(session, rows)) {
      const [share] = partCommands([shareRow(session, row, dues.get(row))], payDue(session), target)
      if (!share) continue
      const clears = share.amount === payDue(session)
      const dishes = paidDishes(session, row, share.amount, dues.get(row))
      const id = row.came?.id ?? client.uid()
      const { onTop: heldTip, tipStaff } = tipDetails(session, row)
      const tip = isSeen(row) && heldTip && { heldTip, ...(tipStaff && { tipStaff }) }
      const { proof } = paymentInput(session, row)
      await client.command('ticket.pay', {
        id,
        ...share,
        ...dishes,
        ...(clears && { clears }),
        ...tip,
        ...(proof && { proof }),
      })
      total += share.amount + (findById(client.state.ticketPayments, id)?.rounding ?? 0)
      session.rows = session.rows.filter((other) => other !== row)
      Object.assign(session, paidSoFar(client.state, ticket.id, session.basket, session.priced.sale.lines))
    }
    reduceShares(session)
    for (const row of proposed) row.amount = rowDue(session, row)
    if (!total) throw new Error(t('ticketPay.nothing'))
    void releaseClaim()
    return total
  }

  /** Asks why shares are refunded with the sale, and then calls `then` with the reason. */
  function askRefundReason(amount: number, then: (reason: ReasonSpec) => unknown): void {
    // Other shop servers can't refund shares with a sale: they must be refunded first.
    if (client.state.thirdParty) throw new Error(t('checkout.overShares', { amount: client.money(amount) }))
    const title = t('payBack.cash', { amount: client.money(amount) })
    const options = { title, submit: title, over: true } as const
    askReason('void', options, then)
  }

  const neverCameText = ({ amount, name: method }: TicketPart): string =>
    t('ticketPay.neverCameBody', { amount: client.money(amount), method })

  const reversalData = ({ id: paymentId, storeId }: TicketPart, reason: string) => {
    return { paymentId, reason, storeId, shiftId: requireOpenShift(client) }
  }

  async function cancelShare(share: TicketPart, reason: string, then = client.closeModal): Promise<void> {
    await client.command('ticket.unseePayment', reversalData(share, reason))
    then()
    client.render()
  }

  /** Opens the sheet that asks for the reason, and then refunds a share. */
  function refundPart(id: string): void {
    const share = client.state.ticketPayments?.find((row): row is TicketPart => row.kind === 'payment' && row.id === id)
    if (!share) return
    const methods = client.state.paymentMethods
    const ownMethod = findById(methods, share.methodId)
    const cash = methods.find(({ type, active }) => type === 'cash' && active !== false)
    // Payments by QRIS, by a provider or by a deleted method are refunded in cash.
    const method =
      ownMethod && canPayOut(ownMethod)
        ? ownMethod
        : (cash ?? { id: share.methodId, name: share.name, type: share.type })
    const refund = [partRefund(share, method)]
    const title = t('ticketPay.refund')
    // If the share was confirmed by mistake, no money leaves the drawer.
    const label = t('ticketPay.neverCame')
    const unseen =
      isConfirmedByCashier(share) &&
      !client.state.thirdParty &&
      switchRow({ label, name: 'unseen', help: neverCameText(share) })
    const content = html`${unseen}<div class="refund-back">${moneyBackRows(client, refund, client.currentShift())}</div>`
    const amount = client.money(amountToHandOver(refund))
    askReason('void', { title, notice: content, submit: title, amount }, async (why, { unseen } = {}) => {
      if (unseen) return cancelShare(share, why.reason)
      const data = {
        id: client.uid(),
        methodId: method.id,
        ...reversalData(share, why.reason),
        reasonId: why.reasonId ?? null,
      }
      await client.command('ticket.refundPayment', data)
      finishSheet(client, `${t('ticketPay.refunded')} · ${amountsByMethodText(client, refund)}`)
    })
  }

  /** Asks whether to cancel a share that was confirmed by mistake. Allowed for cashiers while the table is open. */
  function askCancelShare(id: string, then: () => void): void {
    const share = client.state.ticketPayments?.find((row): row is TicketPart => row.kind === 'payment' && row.id === id)
    if (!share) return
    const reason = t('ticketPay.neverCame')
    client.showModal(reason, html`<p>${neverCameText(share)}</p>`, () => cancelShare(share, reason, then), {
      kind: 'dialog',
      submit: reason,
    })
  }

  return { takeShares, refundPart, askCancelShare, askRefundReason }
}
