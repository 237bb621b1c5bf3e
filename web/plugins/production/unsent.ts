import { findById } from '../../../shared/core/validate.ts'
import { unsentDishes } from '../../../shared/plugins/production/unsent.ts'
import type { BasketLine } from '../../../shared/sale/rows.ts'
import type { State } from '../../../shared/state/model.ts'
import { ticketStore } from '../../../shared/state/shops.ts'
import { ranOut } from '../../../shared/tickets/ran-out.ts'
import type { SlipLine, Ticket } from '../../../shared/tickets/rows.ts'
import type { PaidSale, PaymentWatcher } from '../../checkout/complete-sale.ts'
import type { PayExtra } from '../../checkout/pay-session.ts'
import type { Client } from '../../client/client.ts'
import type { Screen } from '../../client/screen.ts'
import type { SyncingClient } from '../../client/sync-briefly.ts'
import { t } from '../../i18n.ts'
import type { OpenPayment } from '../../kitchen/not-made.ts'
import { ranOutText } from '../../kitchen/ran-out.ts'
import { sentByOthers } from '../../kitchen/sent-by-others.ts'
import { dishNames } from '../../kitchen/slip-words.ts'
import { html } from '../../ui/html.ts'
import { ghost } from '../../ui/kit.ts'
import { notice } from '../../ui/states.ts'

/** Dishes of which no cook was told: who takes their table's money reads them, and sends them with one tap. */

interface UnsentDeps {
  /** Both say to whom it went, and print it there. */
  sendTicket(ticketId: string): unknown
  sendSale(saleId: string): unknown
  payment: Pick<OpenPayment, 'redraw'>
}

type UnsentClient = SyncingClient & Pick<Client, 'state' | 'now'>

/** What decides where a dish is made, and whether it is. */
const factsOf = ({ kitchenOrders, items, categories, stations, settings }: State): readonly unknown[] => [
  kitchenOrders,
  items,
  categories,
  stations,
  settings,
]

export function createUnsent(client: UnsentClient, deps: UnsentDeps) {
  const { page } = client
  const known = new WeakMap<Ticket, { facts: readonly unknown[]; dishes: SlipLine[] }>()
  /** The basket that goes to the kitchen: what was added to it since its table was saved can only follow with the sale. */
  let sent: readonly BasketLine[] | null = null

  function dishes(state: State, ticket: Ticket, lines = ticket.lines): SlipLine[] {
    try {
      return unsentDishes(state, ticket, lines)
    } catch {
      // It holds a dish that is gone: whoever sends it reads that.
      return []
    }
  }

  /** Of an open order as it was saved; worked out again only where something changed. */
  function ofTicket(ticket: Ticket): readonly SlipLine[] {
    const facts = factsOf(client.state)
    const before = known.get(ticket)
    if (before?.facts.every((fact, at) => fact === facts[at])) return before.dishes
    const found = dishes(client.state, ticket)
    known.set(ticket, { facts, dishes: found })
    return found
  }

  /** For a word on its table, and what it is about. */
  function about(ticket: Ticket): { mark: string; dishes: string } | undefined {
    const found = ofTicket(ticket)
    return found.length ? { mark: t('plugin.production.unsent.mark'), dishes: dishNames(found) } : undefined
  }

  const payment: PayExtra = {
    name: 'unsent',
    headline() {
      const ticket = findById(client.state.tickets, page.currentTicket)
      if (!ticket || sent === page.basket) return false
      // Once they have paid, nobody gives the word that a dish on hold waits for.
      const lines = page.basket.map(({ ext: _waits, ...line }) => line)
      const found = dishes(client.state, ticket, lines)
      if (!found.length) return false
      const gone = ranOut(client.state, ticketStore(ticket), found, client.now())
      const text = html`${dishNames(found)}${gone.length > 0 && html`<p>${ranOutText(gone)}</p>`}${sentByOthers(client, ticket)}`
      const send = ghost(t('plugin.production.unsent.send'), 'unsent-send', { id: ticket.id, small: true })
      return notice(text, 'warn', { title: t('plugin.production.unsent.title'), actions: send })
    },
  }

  const watcher: PaymentWatcher = {
    update() {},
    paid({ sale, table }: PaidSale): void {
      if (table.id && sent === page.basket) deps.sendSale(sale.id)
    },
  }

  function send({ dataset: { id = '' } }: HTMLElement): void {
    sent = page.basket
    deps.sendTicket(id)
    deps.payment.redraw()
  }
  return { plugin: 'production', about, payment, watcher, actions: { 'unsent-send': send } } satisfies Screen &
    Record<string, unknown>
}
