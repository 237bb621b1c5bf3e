import { rehearseSale } from '../../shared/checkout/rehearse.ts'
import { findById } from '../../shared/core/validate.ts'
import type { Approval } from '../../shared/state/command.ts'
import { pricedCopy } from '../../shared/tickets/line-worth.ts'
import { receiptPrefix } from '../../shared/wire/receipt-prefix.ts'
import type { Client, CommandOptions } from '../client/client.ts'
import { requireOpenShift } from '../client/money-shift.ts'
import type { Envelope } from '../device/envelope.ts'
import { nextReceiptNumber } from '../device/sync/numbering.ts'
import { t } from '../i18n.ts'
import type { Basket } from '../till/basket.ts'
import { excessShares } from './pay-amounts.ts'
import { isReceived, type PaySession, rowAttempt } from './pay-session.ts'
import { asIfCovered, payFigures } from './rehearsal.ts'
import { saleData } from './sale-data.ts'

/** Time for which a manager's approval of a bill is valid. */
const APPROVAL_VALID_MS = 2 * 3_600_000

export type RehearsalClient = Pick<
  Client,
  'state' | 'page' | 'money' | 'command' | 'errorText' | 'networkDown' | 'currentShift' | 'actor' | 'envelope' | 'now'
>

/** Tries a sale before money is collected, since the shop or a manager may refuse it. */
export function createSaleRehearsal(client: RehearsalClient, basket: Pick<Basket, 'salePayload' | 'catalogState'>) {
  const { page } = client
  /**
   * Approvals that were given before money was collected, by the id of the sale or of the ticket whose guests pay
   * shares.
   */
  const approved = new Map<string, { approval: Approval; at: number; sold: string }>()

  const approvalKey = () => {
    const { lines, discount, expectedVersion } = basket.salePayload()
    return JSON.stringify([client.actor(), lines, discount, expectedVersion])
  }

  function nextNumber(): string {
    const envelope = client.envelope as Envelope
    return nextReceiptNumber(envelope, receiptPrefix(envelope))
  }

  /** Tells what to do if the received money exceeds the bill, for example after a dish was removed. */
  function excessText(session: PaySession): string {
    const shares = excessShares(session)
    if (shares > 0) return t('checkout.overShares', { amount: client.money(shares) })
    const { excess } = payFigures(session)
    const hasProviderPayment = session.rows.some(rowAttempt)
    return excess > 0
      ? t(hasProviderPayment ? 'checkout.overTaken' : 'checkout.over', { amount: client.money(excess) })
      : ''
  }

  /**
   * The `changedFrom` of the sale's data: if money was received before the ticket changed elsewhere, the sale is sent
   * with the loaded lines, like that of an offline till. Otherwise empty.
   */
  function changedFromData(session: PaySession): object {
    const { currentTicket, ticketLines, ticketVersion } = page
    const isChanged = findById(client.state.tickets, currentTicket)?.version !== ticketVersion
    if (!currentTicket || !ticketLines || !isChanged || !session.rows.some(isReceived)) return {}
    return { changedFrom: { lines: pricedCopy(client.state, ticketLines) } }
  }

  /** The data of the sale, and of its trial. */
  const buildSaleData = (session: PaySession, isTrial = false) =>
    saleData(session, {
      // A trial counts as offline, since photos may be added later.
      networkDown: () => isTrial || client.networkDown(),
      payload: { ...basket.salePayload(), ...changedFromData(session), shiftId: requireOpenShift(client) },
      number: nextNumber(),
    })

  /** Tells why the shop would refuse this sale. Empty if it would accept it. */
  function refusal(session: PaySession): string {
    const excess = excessText(session)
    // The sheet already shows if others have paid.
    if (excess || session.isOver) return excess
    try {
      // A missing platform number isn't reported here, since its field already says that it is required.
      const externalRef = session.externalRef.trim() || session.saleId
      const data = buildSaleData({ ...asIfCovered(session), externalRef }, true)
      const by = { actor: client.actor(), deviceId: client.envelope?.deviceId ?? '', at: session.pricedAt }
      rehearseSale(basket.catalogState(), { id: session.saleId, type: 'sale.complete', data, ...by })
      return ''
    } catch (error) {
      return client.errorText(error)
    }
  }

  /** Adds the approval for this sale, or else the one that was given for its table's first share. */
  function withApproval({ saleId }: PaySession, options: CommandOptions): CommandOptions {
    const approvalFor = (id: string | null): Pick<CommandOptions, 'approval'> => {
      const stored = approved.get(id ?? '')
      // The approval is valid only for the same cashier, lines and discount: half off a coffee isn't half off the whole
      // table.
      if (!stored || stored.sold !== approvalKey()) return {}
      return Date.parse(client.now()) - stored.at < APPROVAL_VALID_MS ? { approval: stored.approval } : {}
    }
    return { ...approvalFor(page.currentTicket), ...options, ...approvalFor(saleId) }
  }

  /** Tries the sale and gets its approvals before money is collected. */
  async function rehearse(session: PaySession, options: CommandOptions = {}): Promise<void> {
    const trialOptions = { ...withApproval(session, options), rehearse: true }
    const { approval } = await client.command('sale.complete', buildSaleData(asIfCovered(session), true), trialOptions)
    if (!approval) return
    const approvalRecord = { approval, at: Date.parse(client.now()), sold: approvalKey() }
    for (const id of [session.saleId, page.currentTicket]) if (id) approved.set(id, approvalRecord)
  }

  return { nextNumber, excessText, buildSaleData, withApproval, refusal, rehearse }
}
