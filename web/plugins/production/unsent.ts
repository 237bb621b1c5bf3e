import { findById } from '../../../shared/core/validate.ts'
import { unsentDishes } from '../../../shared/plugins/production/unsent.ts'
import type { BasketLine } from '../../../shared/sale/rows.ts'
import type { State } from '../../../shared/state/model.ts'
import { storeIdOf } from '../../../shared/state/shops.ts'
import { unavailableLines } from '../../../shared/tickets/ran-out.ts'
import type { SlipLine, Ticket } from '../../../shared/tickets/rows.ts'
import { slipDelta } from '../../../shared/tickets/slips.ts'
import type { PaidSale, PaymentWatcher } from '../../checkout/complete-sale.ts'
import type { PayExtra } from '../../checkout/pay-session.ts'
import type { Client } from '../../client/client.ts'
import type { Screen } from '../../client/screen.ts'
import type { SyncingClient } from '../../client/sync-briefly.ts'
import { t } from '../../i18n.ts'
import type { OpenPayment } from '../../kitchen/not-made.ts'
import { ranOutText } from '../../kitchen/ran-out.ts'
import { sentByOthersNotice } from '../../kitchen/sent-by-others.ts'
import { dishNames } from '../../kitchen/slip-words.ts'
import { html } from '../../ui/html.ts'
import { ghost } from '../../ui/kit.ts'
import { notice } from '../../ui/states.ts'

/** Warns at the payment of a ticket about dishes that weren't sent to the kitchen, and sends them with one tap. */

interface UnsentDeps {
  /** Like `sendSale`, names the stations in a notice, and prints the slips. */
  sendTicket(ticketId: string): unknown
  sendSale(saleId: string): unknown
  payment: Pick<OpenPayment, 'redraw'>
}

type UnsentClient = SyncingClient & Pick<Client, 'state' | 'now'>

/** The parts of the state that decide which dishes are unsent: the slips, and what assigns dishes to stations. */
const unsentDependencies = ({ kitchenOrders, items, categories, stations, settings }: State): readonly unknown[] => [
  kitchenOrders,
  items,
  categories,
  stations,
  settings,
]

/** Held dishes count too: after the payment, nobody would release them. */
const withoutHolds = (lines: readonly BasketLine[]) => lines.map(({ ext: _waits, ...line }) => line)

export function createUnsent(client: UnsentClient, deps: UnsentDeps) {
  const { page } = client
  const cache = new WeakMap<Ticket, { facts: readonly unknown[]; dishes: SlipLine[] }>()
  /**
   * The basket that was sent from here. Dishes that were added to it since its ticket was saved can only be sent with
   * the sale.
   */
  let sentBasket: readonly BasketLine[] | null = null

  function findUnsent(state: State, ticket: Ticket, lines = ticket.lines): SlipLine[] {
    try {
      return unsentDishes(state, ticket, lines)
    } catch {
      // One of its dishes was deleted: the error shows when the ticket is sent.
      return []
    }
  }

  /** Unsent dishes of a saved ticket, cached until something relevant changes. */
  function cachedUnsent(ticket: Ticket): readonly SlipLine[] {
    const facts = unsentDependencies(client.state)
    const cached = cache.get(ticket)
    if (cached?.facts.every((fact, index) => fact === facts[index])) return cached.dishes
    const unsent = findUnsent(client.state, ticket)
    cache.set(ticket, { facts, dishes: unsent })
    return unsent
  }

  /**
   * Unsent dishes of the basket. Third-party servers don't record where sent dishes went when a ticket is split or
   * merged: there, only those that were added since the ticket was saved are known to be unsent.
   */
  function unsentInBasket(ticket: Ticket): SlipLine[] {
    const unsent = findUnsent(client.state, ticket, withoutHolds(page.basket))
    if (!client.state.thirdParty) return unsent
    const unsentBefore = findUnsent(client.state, ticket, withoutHolds(ticket.lines))
    return slipDelta(unsentBefore, unsent).filter(({ quantity }) => quantity > 0)
  }

  /** A mark for the ticket on the tickets page, with the names of the unsent dishes. */
  function unsentBadge(ticket: Ticket): { mark: string; dishes: string } | undefined {
    if (client.state.thirdParty) return undefined
    const unsent = cachedUnsent(ticket)
    return unsent.length ? { mark: t('plugin.production.unsent.mark'), dishes: dishNames(unsent) } : undefined
  }

  const payment: PayExtra = {
    name: 'unsent',
    headline() {
      const ticket = findById(client.state.tickets, page.currentTicket)
      if (!ticket || sentBasket === page.basket) return false
      const unsent = unsentInBasket(ticket)
      if (!unsent.length) return false
      const soldOut = unavailableLines(client.state, storeIdOf(ticket), unsent, client.now())
      // With the sale, a third-party server would send the whole table again: such dishes must be saved first.
      const { thirdParty } = client.state
      const saveFirst =
        thirdParty && t('plugin.production.unsent.saveFirst', { button: t('plugin.production.saveSend') })
      const text = html`${dishNames(unsent)}${saveFirst && html`<p>${saveFirst}</p>`}${soldOut.length > 0 && html`<p>${ranOutText(soldOut)}</p>`}${sentByOthersNotice(client, ticket)}`
      const sendButton =
        !thirdParty && ghost(t('plugin.production.unsent.send'), 'unsent-send', { id: ticket.id, small: true })
      return notice(text, 'warn', { title: t('plugin.production.unsent.title'), actions: sendButton })
    },
  }

  const watcher: PaymentWatcher = {
    update() {},
    paid({ sale, table }: PaidSale): void {
      if (table.id && sentBasket === page.basket) deps.sendSale(sale.id)
    },
  }

  function sendUnsent({ dataset: { id = '' } }: HTMLElement): void {
    sentBasket = page.basket
    deps.sendTicket(id)
    deps.payment.redraw()
  }
  return {
    plugin: 'production',
    unsentBadge,
    payment,
    watcher,
    actions: { 'unsent-send': sendUnsent },
  } satisfies Screen & Record<string, unknown>
}
