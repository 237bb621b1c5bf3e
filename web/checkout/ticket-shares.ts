import { sum } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import { isOnWord } from '../../shared/payments/came.ts'
import { canPayOut, partCommands, type ShareRow } from '../../shared/sale/payment-rules.ts'
import type { ReasonSpec } from '../../shared/sale/rows.ts'
import { partRefund } from '../../shared/sale/shares-back.ts'
import { withKitchenData } from '../../shared/tickets/kitchen-data.ts'
import type { Ticket, TicketPart } from '../../shared/tickets/rows.ts'
import { namesOfLines, paidSoFar } from '../../shared/tickets/ticket-shares.ts'
import type { Client, OpensSheets } from '../client/client.ts'
import { moneyShift } from '../client/money-shift.ts'
import { sheetDone } from '../client/sheet-done.ts'
import { isOwnServer } from '../device/envelope.ts'
import { t } from '../i18n.ts'
import type { AskReason } from '../till/reasons.ts'
import { switchRow } from '../ui/fields.ts'
import { html } from '../ui/html.ts'
import { handedOver, moneyBackRows, waysText } from '../ui/money-back.ts'
import { cashLast, oweLess, payDue, roundShares, rowDue, tipWith } from './pay-amounts.ts'
import { isSeen, isThere, type PayRow, type PaySession, proofOf, rowMethod } from './pay-session.ts'
import { payFigures } from './rehearsal.ts'
import { paymentInput } from './sale-data.ts'

/** Guests who leave early pay their share; the ticket stays open with what is left. */

type SharesClient = Pick<
  Client,
  'state' | 'envelope' | 'page' | 'role' | 'command' | 'money' | 'currentShift' | 'uid' | OpensSheets
>

export interface SharesDeps {
  askReason: AskReason
  /** Lets other tills edit the ticket: those who stay may order anywhere. */
  giveBack(): Promise<void>
}

/** The ticket as everybody sees it: what this till added to it has to be saved before anybody pays a share. */
export function savedTicket({ state, page }: Pick<Client, 'state' | 'page'>): Ticket {
  const ticket = findById(state.tickets, page.currentTicket)
  // Slips that the kitchen has got since then are no change of the order.
  const lines = ticket && withKitchenData(ticket, { lines: [...page.basket] }).lines
  const sameLines = ticket && JSON.stringify(ticket.lines) === JSON.stringify(lines)
  if (!sameLines || (ticket.customerId || '') !== page.customerId) throw new Error(t('ticketPay.saveFirst'))
  return ticket
}

export function createTicketShares(client: SharesClient, { askReason, giveBack }: SharesDeps) {
  function shareOf(session: PaySession, row: PayRow, due: number | undefined): ShareRow {
    const method = rowMethod(session, row)
    // Where only a coin that doesn't exist is missing, the share pays the ticket off, and the rounding is noted.
    const clears = !payFigures({ ...session, rows: [row] }).remaining
    return {
      methodId: row.methodId,
      type: method?.type ?? '',
      amount: clears ? Math.max(row.amount, payDue(session)) : row.amount,
      ...proofOf(method, row),
      payer: row.part?.label,
      // Cash above a share is change; what is transferred above it leaves the next guest less to pay.
      ...(!clears && method?.type === 'cash' && { due }),
    }
  }

  /** The dishes that a payment was for; none where it is less than they cost, since the others still owe the rest. */
  function dishesOf(session: PaySession, row: PayRow, paid: number, due = 0) {
    const { lineShares = [] } = row.part ?? {}
    if (!lineShares.length || paid < Math.min(row.share ?? 0, due)) return {}
    const names = namesOfLines(session.basket, session.priced.sale.lines)
    return {
      lineShares: lineShares.map(({ lineId, quantity }) => ({ lineId: names.get(lineId) ?? '', quantity })),
      asSeen: true,
    }
  }

  /**
   * Takes each payment as a share, and returns what they come to. A share leaves the sheet as soon as it is taken: after a
   * refusal, only the others are taken again.
   */
  async function takeShares(session: PaySession, rows: readonly PayRow[]): Promise<number> {
    const ticket = savedTicket(client)
    const place = {
      ticketId: ticket.id,
      storeId: ticket.storeId || client.page.activeStore,
      shiftId: moneyShift(client),
    }
    const others = rows.filter((row) => rowMethod(session, row)?.type !== 'cash')
    // Only cash can be too much: what a guest has transferred must count in full.
    if (sum(others, (row) => row.amount || 0) > payDue(session)) throw new Error(t('error.OVERPAYMENT'))
    const together = { ...session, rows: [...rows] }
    if (!payFigures(together).remaining) roundShares(together)
    // Worked out before the first share is taken, since that changes the rounding of the next.
    const dues = new Map(rows.flatMap((row) => (row.share === null ? [] : [[row, rowDue(session, row)]])))
    // Amounts that the till proposed to the guests who stay: afterwards they follow what is left.
    const proposed = session.rows.filter(
      (row) => !rows.includes(row) && !isThere(row) && row.amount === rowDue(session, row),
    )
    let taken = 0
    for (const row of cashLast(session, rows)) {
      const [share] = partCommands([shareOf(session, row, dues.get(row))], payDue(session), place)
      if (!share) continue
      const clears = share.amount === payDue(session)
      const dishes = dishesOf(session, row, share.amount, dues.get(row))
      const id = row.came?.id ?? client.uid()
      const { onTop: heldTip, tipStaff } = tipWith(session, row)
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
      taken += share.amount + (findById(client.state.ticketPayments, id)?.rounding ?? 0)
      session.rows = session.rows.filter((each) => each !== row)
      Object.assign(session, paidSoFar(client.state, ticket.id, session.basket, session.priced.sale.lines))
    }
    oweLess(session)
    for (const row of proposed) row.amount = rowDue(session, row)
    if (!taken) throw new Error(t('ticketPay.nothing'))
    void giveBack()
    return taken
  }

  /** Asks why shares go back. */
  function askWhyBack(amount: number, then: (reason: ReasonSpec) => unknown): void {
    // At a server that somebody else wrote, no share goes back with a sale: somebody gives it back before.
    if (!isOwnServer(client.envelope)) throw new Error(t('checkout.overShares', { amount: client.money(amount) }))
    const title = t('payBack.cash', { amount: client.money(amount) })
    const options = { title, submit: title, over: true } as const
    askReason('void', options, then)
  }

  const neverCame = ({ amount, name: method }: TicketPart): string =>
    t('ticketPay.neverCameBody', { amount: client.money(amount), method })

  const undoing = ({ id: paymentId, storeId }: TicketPart, reason: string) => {
    return { paymentId, reason, storeId, shiftId: moneyShift(client) }
  }

  async function unsee(share: TicketPart, reason: string, then = client.closeModal): Promise<void> {
    await client.command('ticket.unseePayment', undoing(share, reason))
    then()
    client.render()
  }

  function refundPart(id: string): void {
    const share = client.state.ticketPayments?.find((row): row is TicketPart => row.kind === 'payment' && row.id === id)
    if (!share) return
    const methods = client.state.paymentMethods
    const own = findById(methods, share.methodId)
    const cash = methods.find(({ type, active }) => type === 'cash' && active !== false)
    // Nothing goes back by QRIS or a provider's terminal, nor by a method that the shop has deleted since.
    const method = own && canPayOut(own) ? own : (cash ?? { id: share.methodId, name: share.name, type: share.type })
    const back = [partRefund(share, method)]
    const title = t('ticketPay.refund')
    // A share that was ticked by mistake takes no money out of a drawer.
    const label = t('ticketPay.neverCame')
    const unseen =
      isOnWord(share) && isOwnServer(client.envelope) && switchRow({ label, name: 'unseen', help: neverCame(share) })
    const backRows = html`${unseen}<div class="refund-back">${moneyBackRows(client, back, client.currentShift())}</div>`
    const amount = client.money(handedOver(back))
    askReason('void', { title, notice: backRows, submit: title, amount }, async (why, { unseen } = {}) => {
      if (unseen) return unsee(share, why.reason)
      const data = {
        id: client.uid(),
        methodId: method.id,
        ...undoing(share, why.reason),
        reasonId: why.reasonId ?? null,
      }
      await client.command('ticket.refundPayment', data)
      sheetDone(client, `${t('ticketPay.refunded')} · ${waysText(client, back)}`)
    })
  }

  /** Takes back a share that was ticked by mistake, as whoever takes money may while the table is open. */
  function unseePart(id: string, then: () => void): void {
    const share = client.state.ticketPayments?.find((row): row is TicketPart => row.kind === 'payment' && row.id === id)
    if (!share) return
    const reason = t('ticketPay.neverCame')
    client.showModal(reason, html`<p>${neverCame(share)}</p>`, () => unsee(share, reason, then), {
      kind: 'dialog',
      submit: reason,
    })
  }

  return { takeShares, refundPart, unseePart, askWhyBack }
}
