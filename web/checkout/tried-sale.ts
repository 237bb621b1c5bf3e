import { rehearseSale } from '../../shared/checkout/rehearse.ts'
import { findById } from '../../shared/core/validate.ts'
import type { Approval } from '../../shared/state/command.ts'
import { pricedCopy } from '../../shared/tickets/line-worth.ts'
import { receiptPrefix } from '../../shared/wire/receipt-prefix.ts'
import type { Client, CommandOptions } from '../client/client.ts'
import { moneyShift } from '../client/money-shift.ts'
import type { Envelope } from '../device/envelope.ts'
import { nextReceiptNumber } from '../device/sync/numbering.ts'
import { t } from '../i18n.ts'
import type { Basket } from '../till/basket.ts'
import { sharesTooMuch } from './pay-amounts.ts'
import { isThere, type PaySession, rowAttempt } from './pay-session.ts'
import { asIfCovered, payFigures } from './rehearsal.ts'
import { saleData } from './sale-data.ts'

/** How long a manager's PIN holds for a bill that they saw. */
const APPROVAL_LASTS = 2 * 3_600_000

export type TryingClient = Pick<
  Client,
  'state' | 'page' | 'money' | 'command' | 'errorText' | 'networkDown' | 'currentShift' | 'actor' | 'envelope' | 'now'
>

/** Tries a sale before anybody is asked for its money: the shop would refuse it later, or no manager would agree to it. */
export function createTriedSale(client: TryingClient, basket: Pick<Basket, 'salePayload' | 'catalogState'>) {
  const { page } = client
  /** What a manager approved before anybody was asked for money: for a sale, or for the table whose guests pay their shares. */
  const approved = new Map<string, { approval: Approval; at: number; sold: string }>()

  const sold = () => {
    const { lines, discount, expectedVersion } = basket.salePayload()
    return JSON.stringify([client.actor(), lines, discount, expectedVersion])
  }

  function nextNumber(): string {
    const envelope = client.envelope as Envelope
    return nextReceiptNumber(envelope, receiptPrefix(envelope))
  }

  /** The money that is there is more than the bill, as where a dish was taken off since: who gives it back, and how. */
  function overText(open: PaySession): string {
    const shares = sharesTooMuch(open)
    if (shares > 0) return t('checkout.overShares', { amount: client.money(shares) })
    const { over } = payFigures(open)
    const taken = open.rows.some(rowAttempt)
    return over > 0 ? t(taken ? 'checkout.overTaken' : 'checkout.over', { amount: client.money(over) }) : ''
  }

  /** Money came for the table as this till had loaded it: the shop takes that sale as one of a till that was offline. */
  function asLoaded(open: PaySession): object {
    const { currentTicket, ticketLines, ticketVersion } = page
    const isChanged = findById(client.state.tickets, currentTicket)?.version !== ticketVersion
    if (!currentTicket || !ticketLines || !isChanged || !open.rows.some(isThere)) return {}
    return { changedFrom: { lines: pricedCopy(client.state, ticketLines) } }
  }

  /** What would be sent, and is tried before: one function makes both. */
  const dataOf = (open: PaySession, tried = false) =>
    saleData(open, {
      // Photos of the money may follow it.
      networkDown: () => tried || client.networkDown(),
      payload: { ...basket.salePayload(), ...asLoaded(open), shiftId: moneyShift(client) },
      number: nextNumber(),
    })

  /** Why the shop would refuse this sale once its guests have paid; empty where it would take it. */
  function refusal(open: PaySession): string {
    const over = overText(open)
    // That others have paid stands over the button already.
    if (over || open.isOver) return over
    try {
      // An empty field for the number of a platform is no refusal yet: it stands above, and says itself that it is needed.
      const externalRef = open.externalRef.trim() || open.saleId
      const data = dataOf({ ...asIfCovered(open), externalRef }, true)
      const by = { actor: client.actor(), deviceId: client.envelope?.deviceId ?? '', at: open.pricedAt }
      rehearseSale(basket.catalogState(), { id: open.saleId, type: 'sale.complete', data, ...by })
      return ''
    } catch (error) {
      return client.errorText(error)
    }
  }

  /** With what a manager has agreed to for this sale, else for its table when the first share was taken. */
  function approvedFor({ saleId }: PaySession, options: CommandOptions): CommandOptions {
    const given = (id: string | null): Pick<CommandOptions, 'approval'> => {
      const known = approved.get(id ?? '')
      // Half off a coffee is not half off the table, and five steaks that came since were nobody's to strike out: what a
      // manager agreed to holds for the bill that they saw, and for whoever asked them.
      if (!known || known.sold !== sold()) return {}
      return Date.parse(client.now()) - known.at < APPROVAL_LASTS ? { approval: known.approval } : {}
    }
    return { ...given(page.currentTicket), ...options, ...given(saleId) }
  }

  /** Before anybody is asked for money: a sale that is refused later, or that no manager agrees to, would leave it without one. */
  async function rehearse(open: PaySession, options: CommandOptions = {}): Promise<void> {
    const sent = { ...approvedFor(open, options), rehearse: true }
    const { approval } = await client.command('sale.complete', dataOf(asIfCovered(open), true), sent)
    if (!approval) return
    const given = { approval, at: Date.parse(client.now()), sold: sold() }
    for (const id of [open.saleId, page.currentTicket]) if (id) approved.set(id, given)
  }

  return { nextNumber, overText, dataOf, approvedFor, refusal, rehearse }
}
