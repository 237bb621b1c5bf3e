import { findById } from '../../shared/core/validate.ts'
import { kitchenVoids } from '../../shared/tickets/lost-dishes.ts'
import type { VoidLine } from '../../shared/tickets/rows.ts'
import { setVoidReason } from '../client/basket.ts'
import type { Client } from '../client/client.ts'
import { formatNumber, t } from '../i18n.ts'
import type { AskReason } from '../till/reasons.ts'
import { html } from '../ui/html.ts'
import { notice } from '../ui/states.ts'

/** Removing dishes that the kitchen already has requires a reason. */

/** A text such as "2 × Soup (Large), 1 × Cake". */
export const voidList = (lines: readonly Pick<VoidLine, 'quantity' | 'name' | 'variantName'>[]): string =>
  lines
    .map(({ quantity, name, variantName }) => {
      return `${formatNumber(quantity)}\u00a0× ${name}${variantName ? ` (${variantName})` : ''}`
    })
    .join(', ')

type VoidsClient = Pick<Client, 'state' | 'page' | 'closeModal' | 'money'>

export function createKitchenVoids(client: VoidsClient, askReason: AskReason) {
  const { page } = client

  /**
   * Dishes that were removed here. One that a colleague added isn't missing, since it was never in this basket. @public
   */
  function pendingVoids(): VoidLine[] {
    const ticket = findById(client.state.tickets, page.currentTicket)
    if (!ticket) return []
    const lines = [...(page.ticketLines ?? ticket.lines)]
    return kitchenVoids(client.state, { ...ticket, lines }, page.basket)
  }

  /** The changes that need a reason: removed dishes, and dishes that cost less. */
  function voidQuestions(): string[] {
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

  /** The changes that the current reason was given for. */
  let answeredQuestions = ''

  /** Asks for a reason, once for the same changes, and then calls `onReason`. Returns true if it asked. */
  function needVoidReason(onReason: () => unknown): boolean {
    const questions = voidQuestions()
    if (!questions.length || (page.basketVoidReason && questions.join() === answeredQuestions)) return false
    const lines = questions.map((text) => html`<div>${text}</div>`)
    const options = { title: t('voids.title'), notice: notice(lines, 'warn'), note: true }
    askReason('void', options, (reason) => {
      setVoidReason(page, reason)
      answeredQuestions = questions.join()
      client.closeModal()
      return onReason()
    })
    return true
  }

  return { pendingVoids, needVoidReason }
}
