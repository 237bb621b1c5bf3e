import { findById } from '../../../shared/core/validate.ts'
import { unsentOfSale } from '../../../shared/plugins/production/plan.ts'
import { productionSetting } from '../../../shared/plugins/production/settings.ts'
import { unsentDishes } from '../../../shared/plugins/production/unsent.ts'
import type { SaleRow } from '../../../shared/sale/receipt-rows.ts'
import type { State } from '../../../shared/state/model.ts'
import { ticketStore } from '../../../shared/state/shops.ts'
import { ranOut } from '../../../shared/tickets/ran-out.ts'
import type { SlipLine, Ticket } from '../../../shared/tickets/rows.ts'
import type { Client } from '../../app/client.ts'
import { type HearingClient, hearOthers } from '../../app/hear-others.ts'
import type { Screen } from '../../app/screen.ts'
import type { PaidSale, PaymentWatcher } from '../../checkout/complete-sale.ts'
import type { PayExtra } from '../../checkout/pay-session.ts'
import { t } from '../../i18n.ts'
import type { OpenPayment } from '../../kitchen/not-made.ts'
import { ranOutText } from '../../kitchen/ran-out.ts'
import { sentByOthers } from '../../kitchen/sent-by-others.ts'
import { dishNames, ticketTitle } from '../../kitchen/slip-words.ts'
import { html, type Markup } from '../../ui/html.ts'
import { uiIcon } from '../../ui/icons.ts'
import { ghost } from '../../ui/kit.ts'
import { notice } from '../../ui/states.ts'

/** Dishes of which no cook was told: a table that pays says whether they are still to come. */

export interface UnsentDeps {
  /** Both say to whom it went, and print it there. */
  sendTicket(ticketId: string): unknown
  sendSale(saleId: string): unknown
  payment: Pick<OpenPayment, 'redraw'>
}

type UnsentClient = HearingClient & Pick<Client, 'state' | 'page' | 'render' | 'now'>

/** They go to the kitchen. */
const SEND = 'send'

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
  /** What was said of a table here, also where it pays in shares: that, or the dishes that its guests have had. */
  const answers = new Map<string, string>()
  /** Tables that paid, and nobody said. */
  let open: Array<{ sale: SaleRow; place: string; dishes: SlipLine[] }> = []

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

  const question = (id: string): Markup =>
    html`${ghost(t('plugin.production.unsent.send'), 'unsent-send', { id, small: true })}${ghost(t('plugin.production.unsent.served'), 'unsent-served', { id, small: true })}`

  /** Where all that is paid goes to the kitchen, nobody has to ask. */
  const goesByItself = () => productionSetting(client.state, 'sendOnPayment')

  function outOf(found: readonly SlipLine[], order: Pick<Ticket, 'storeId'>): string | false {
    const gone = ranOut(client.state, ticketStore(order), found, client.now())
    return gone.length > 0 && ranOutText(gone)
  }

  function headline(): Markup | false {
    const ticket = findById(client.state.tickets, page.currentTicket)
    if (!ticket || goesByItself()) return false
    const found = dishes(client.state, ticket, page.basket)
    const names = dishNames(found)
    if (!names || [SEND, names].includes(answers.get(ticket.id) ?? '')) return false
    const out = outOf(found, ticket)
    const text = html`${names}${out && html`<p>${out}</p>`}${sentByOthers(client, ticket)}`
    return notice(text, 'warn', { title: t('plugin.production.unsent.title'), actions: question(ticket.id) })
  }

  function paid({ sale, table }: PaidSale): void {
    if (!table.id) return
    const answer = goesByItself() ? SEND : answers.get(table.id)
    answers.delete(table.id)
    const found = unsentOfSale(client.state, sale)
    if (!found.length || dishNames(found) === answer) return
    if (answer === SEND) deps.sendSale(sale.id)
    else open = [...open, { sale, place: ticketTitle(table.name), dishes: found }]
  }

  /** What its guests still wait for: some of it may have been given back. */
  function stillDue({ sale, dishes }: (typeof open)[number]): SlipLine[] {
    try {
      return unsentOfSale(client.state, sale)
    } catch {
      // One of them is no longer on the menu: they read what was ordered.
      return dishes
    }
  }

  function outOfPaid(saleId: string): string | false {
    const row = open.find(({ sale }) => sale.id === saleId)
    return row !== undefined && outOf(stillDue(row), row.sale)
  }

  function banner(): Markup | false {
    const first = open.find((one) => stillDue(one).length)
    if (!first) return false
    const { sale, place } = first
    const text = t('plugin.production.unsent.paid', { place, dishes: dishNames(stillDue(first)) })
    const out = outOfPaid(sale.id)
    return html`<div class="banner" role="status">${uiIcon('kitchen')}<span>${text}${out && ` · ${out}`}</span><div class="wrap">${question(sale.id)}</div></div>`
  }

  async function say(id: string, isToCome: boolean): Promise<unknown> {
    const told = outOfPaid(id)
    // What ran out meanwhile is named before it is ordered.
    if (isToCome) await hearOthers(client)
    const ticket = findById(client.state.tickets, id)
    if (ticket) {
      const found = dishes(client.state, ticket, page.basket)
      // Where one ran out, the sheet that sends them asks what becomes of it.
      if (!isToCome || !outOf(found, ticket)) answers.set(id, isToCome ? SEND : dishNames(found))
      deps.payment.redraw()
      return isToCome && deps.sendTicket(id)
    }
    const isNews = isToCome && outOfPaid(id) !== told
    if (!isNews) open = open.filter(({ sale }) => sale.id !== id)
    client.render()
    return isToCome && !isNews && deps.sendSale(id)
  }

  const payment: PayExtra = { name: 'unsent', headline }
  const watcher: PaymentWatcher = { update() {}, paid }
  return {
    plugin: 'production',
    about,
    payment,
    watcher,
    banner,
    actions: {
      'unsent-send': ({ dataset }) => say(dataset.id ?? '', true),
      'unsent-served': ({ dataset }) => say(dataset.id ?? '', false),
    },
  } satisfies Screen & Record<string, unknown>
}
