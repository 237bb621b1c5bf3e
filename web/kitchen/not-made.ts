import { rowById } from '../../shared/core/row-index.ts'
import { findById } from '../../shared/core/validate.ts'
import { type DishesNotMade, dishesNotMade } from '../../shared/tickets/not-made.ts'
import { slipDishes } from '../../shared/tickets/slips.ts'
import type { PayExtra } from '../checkout/pay-session.ts'
import type { Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { ghost } from '../ui/kit.ts'
import { createMemo, toMinute } from '../ui/memo.ts'
import { notice } from '../ui/states.ts'
import { dishNames, stationLabel, ticketTitle } from './slip-words.ts'

/**
 * A station cancelled what guests wait for: whoever serves them hears of it, and reads it on the order until the dish is taken
 * off or paid.
 */

export interface OpenPayment {
  isOpen(): boolean
  /** Draws it again as it is. */
  redraw(): void
}

export interface NotMadeDeps {
  loadTicket(id: string): void
  showReceipt(id: string): unknown
  payment: OpenPayment
}

type NotMadeClient = Pick<Client, 'state' | 'envelope' | 'page' | 'now' | 'toast' | 'render' | 'navigate'>

export function createNotMade(client: NotMadeClient, deps: NotMadeDeps) {
  const { page } = client
  const known = createMemo<DishesNotMade[]>()
  const knownAtHand = createMemo<DishesNotMade[]>()
  const told = new Set<string>()
  /** Somebody went from here to its order. */
  const seen = new Set<string>()
  let inSight: string[] = []

  /** Of the order at hand, what somebody has taken off already is dealt with. */
  function rows(): DishesNotMade[] {
    const { state } = client
    const { activeStore, currentTicket, basket } = page
    const now = client.now()
    const stored = known([state, activeStore, toMinute(now)], () => dishesNotMade(state, activeStore, now))
    if (!stored.some(({ guestsId }) => guestsId === currentTicket)) return stored
    return knownAtHand([stored, JSON.stringify(basket)], () => {
      const tickets = state.tickets.map((row) => (row.id === currentTicket ? { ...row, lines: [...basket] } : row))
      return dishesNotMade({ ...state, tickets }, activeStore, now)
    })
  }
  const of = (guests: string | null) => rows().filter((row) => row.guestsId === guests)

  const textOf = ({ slip, lines }: DishesNotMade): string =>
    t('notMade.text', { station: stationLabel(slip), dishes: dishNames(lines) })

  function withPlace(row: DishesNotMade): string {
    const { guestsId, hasPaid, slip } = row
    const name = hasPaid ? slip.ticketName : findById(client.state.tickets, guestsId)?.name
    return `${ticketTitle(name)} · ${textOf(row)}`
  }

  /** On an order, wherever it is shown. */
  function about(guests: string | null): Markup | false {
    const words = of(guests).map((row) => html`<div>${textOf(row)}</div>`)
    return words.length > 0 && notice(words, 'error')
  }

  /** On its table. */
  const mark = (guests: string): string | undefined => (of(guests).length ? t('common.cancelled') : undefined)

  /** On the line at the till. */
  function onLine(index: number): Markup | false {
    const line = page.basket[index]
    // One that was ordered in its place is still to be sent.
    const isOld = page.ticketLines?.some(({ id }) => id === line?.id)
    if (!line || !isOld || !rows().length) return false
    const keys = slipDishes(client.state, [line]).map(({ key }) => key)
    const isIt = of(page.currentTicket).some(({ lines }) => lines.some(({ key }) => keys.includes(key)))
    return isIt && html`<b class="line-mark is-error">${t('common.cancelled')}</b>`
  }

  /** Sent from here; or paid here, where its money can go back. */
  const isOwn = ({ slip, guestsId }: DishesNotMade) =>
    [slip.deviceId, rowById(client.state.sales, guestsId)?.deviceId].includes(client.envelope?.deviceId)

  /** Nothing moves under the fingers of who rings up: it comes with an empty basket. */
  function banner(): Markup | false {
    const own = rows().filter((row) => isOwn(row) && !seen.has(row.slip.id))
    if (!page.basket.length) inSight = own.map(({ slip }) => slip.id)
    const [first, ...more] = own.filter(({ slip }) => inSight.includes(slip.id))
    if (!first) return false
    const open = ghost(t('common.open'), 'not-made', { id: first.guestsId, small: true })
    return html`<div class="banner is-error" role="status">${uiIcon('alert')}<span>${withPlace(first)}${more.length > 0 && ` · +${more.length}`}</span>${open}</div>`
  }

  function tell(): void {
    if (!client.envelope) return
    const fresh = rows().filter(({ slip }) => !told.has(slip.id))
    for (const { slip } of fresh) told.add(slip.id)
    for (const row of fresh.filter(isOwn)) client.toast(withPlace(row), { error: true })
    // Its guests may be paying for it this very moment.
    if (deps.payment.isOpen() && fresh.some((row) => row.guestsId === page.currentTicket)) deps.payment.redraw()
  }

  function open({ dataset: { id = '' } }: HTMLElement): void {
    const found = of(id)
    if (found.some(({ hasPaid }) => hasPaid)) void deps.showReceipt(id)
    else if (page.currentTicket === id) client.navigate('pos')
    else if (found.length) deps.loadTicket(id)
    for (const { slip } of found) seen.add(slip.id)
    client.render()
  }

  const payment: PayExtra = { name: 'notMade', headline: () => about(page.currentTicket) }
  return {
    about,
    mark,
    onLine,
    banner,
    payment,
    session: { shown: tell },
    actions: { 'not-made': open },
  } satisfies Screen & Record<string, unknown>
}
