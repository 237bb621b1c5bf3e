import { findById, roundQuantity } from '../../shared/core/validate.ts'
import { lineHeld, lineIdOf } from '../../shared/plugins/production/line-data.ts'
import { productionActive } from '../../shared/plugins/production/settings.ts'
import type { BasketLine } from '../../shared/sale/rows.ts'
import { lineSent } from '../../shared/tickets/kitchen-data.ts'
import type { ActionTable, Client } from '../app/client.ts'
import { formatNumber, t } from '../i18n.ts'
import { html } from '../ui/html.ts'
import { ghost } from '../ui/kit.ts'

/** Dishes that wait for a word to the kitchen: once their table is paid, nobody would give it. */

export interface HeldDeps {
  /** Sends what waits, and says to whom. */
  release(ticketId: string): Promise<unknown>
  /** The till goes on with the ticket as it is now. */
  followTicket(): void
}

type HeldClient = Pick<Client, 'state' | 'page' | 'showModal' | 'closeModal' | 'render'>

export function createHeldDishes(client: HeldClient, deps: HeldDeps) {
  const { page } = client
  /** Somebody decided for this basket to leave them. */
  let left: readonly BasketLine[] | null = null
  let goOn: () => unknown = () => undefined

  function heldLines(): BasketLine[] {
    const ticket = findById(client.state.tickets, page.currentTicket)
    if (!ticket || !productionActive(client.state, ticket.storeId ?? page.activeStore)) return []
    const waiting = new Set(ticket.lines.flatMap((line, at) => (lineHeld(line) ? lineIdOf(line, at) : [])))
    return page.basket.filter((line, at) => waiting.has(lineIdOf(line, at)))
  }

  const named = (line: BasketLine) =>
    `${formatNumber(line.quantity)} × ${findById(client.state.items, line.itemId)?.name ?? line.itemId}`

  function proceed(): unknown {
    client.closeModal()
    client.render()
    return goOn()
  }

  /** Asks what becomes of them; `then` runs again with the answer. True when it asked. */
  function askHeld(then: () => unknown): boolean {
    const lines = heldLines()
    const ticketId = page.currentTicket
    if (!lines.length || !ticketId || left === page.basket) return false
    goOn = then
    const body = html`<p>${t('checkout.heldBody')}</p><ul class="held-dishes">${lines.map((line) => html`<li><b>${named(line)}</b></li>`)}</ul>
      <div class="side-by-side">${ghost(t('checkout.heldRemove'), 'held-remove', { icon: 'trash' })}${ghost(t('checkout.heldLeave'), 'held-leave')}</div>`
    const send = async () => {
      await deps.release(ticketId)
      deps.followTicket()
      return proceed()
    }
    client.showModal(t('checkout.heldTitle'), body, send, {
      kind: 'sheet',
      cta: true,
      submit: t('checkout.heldSend'),
      name: 'held-dishes',
      autofocus: '[type="submit"]',
    })
    return true
  }

  /** What a station made of a line before the rest was held stays to be paid. */
  function takeOff(): void {
    for (const line of heldLines()) {
      const made = Math.min(line.quantity, lineSent(line)?.quantity ?? 0)
      const at = page.basket.indexOf(line)
      page.basket.splice(at, 1, ...(made > 0 ? [{ ...line, quantity: roundQuantity(made) }] : []))
    }
    left = page.basket
  }

  const actions: ActionTable = {
    'held-remove': () => {
      takeOff()
      return proceed()
    },
    'held-leave': () => {
      left = page.basket
      return proceed()
    },
  }
  return { askHeld, actions }
}
