import { findById } from '../../shared/core/validate.ts'
import { kitchenVoids } from '../../shared/tickets/lost-dishes.ts'
import type { VoidLine } from '../../shared/tickets/rows.ts'
import { explainVoids } from '../client/basket.ts'
import type { Client } from '../client/client.ts'
import { formatNumber, t } from '../i18n.ts'
import type { AskReason } from '../till/reasons.ts'
import { html } from '../ui/html.ts'
import { notice } from '../ui/states.ts'

/** What the kitchen already got and the ticket no longer holds: somebody has to say why. */

export const voidList = (lines: readonly Pick<VoidLine, 'quantity' | 'name' | 'variantName'>[]): string =>
  lines
    .map(({ quantity, name, variantName }) => {
      return `${formatNumber(quantity)}\u00a0× ${name}${variantName ? ` (${variantName})` : ''}`
    })
    .join(', ')

type VoidsClient = Pick<Client, 'state' | 'page' | 'closeModal' | 'money'>

export function createKitchenVoids(client: VoidsClient, askReason: AskReason) {
  const { page } = client

  /** What somebody took off here: a dish that a colleague added since was never in this basket. @public */
  function pendingVoids(): VoidLine[] {
    const ticket = findById(client.state.tickets, page.currentTicket)
    if (!ticket) return []
    const lines = [...(page.ticketLines ?? ticket.lines)]
    return kitchenVoids(client.state, { ...ticket, lines }, page.basket)
  }

  /** What somebody has to say why: dishes that go, and those that stay and cost less. */
  function questions(): string[] {
    const voids = pendingVoids()
    const lines = voidList(voids.filter(({ quantity }) => quantity > 0))
    const cheaper = voids
      .filter(({ quantity }) => !quantity)
      .map(({ name, amount }) => t('voids.less', { name, amount: client.money(amount) }))
    return [
      ...(lines ? [t('voids.notice', { lines })] : []),
      ...(cheaper.length ? [t('voids.cheaper', { lines: cheaper.join(', ') })] : []),
    ]
  }

  /** What the reason at hand was given for. */
  let explained = ''

  /** Asks once for the same dishes; `then` runs again with the answer. True when it asked. */
  function needVoidReason(then: () => unknown): boolean {
    const asked = questions()
    if (!asked.length || (page.basketVoidReason && asked.join() === explained)) return false
    const lines = asked.map((text) => html`<div>${text}</div>`)
    const options = { title: t('voids.title'), notice: notice(lines, 'warn'), note: true }
    askReason('void', options, (reason) => {
      explainVoids(page, reason)
      explained = asked.join()
      client.closeModal()
      return then()
    })
    return true
  }

  return { pendingVoids, needVoidReason }
}
