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
 * Tells the staff if a station cancelled a dish that guests are waiting for. The order shows it until the dish is
 * removed or paid for.
 */

export interface OpenPayment {
  isOpen(): boolean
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
  const storedMemo = createMemo<DishesNotMade[]>()
  const basketMemo = createMemo<DishesNotMade[]>()
  const notifiedIds = new Set<string>()
  /** Slips whose order was opened from the banner. */
  const openedIds = new Set<string>()
  let bannerIds: string[] = []

  /** Dishes that were already removed from the open basket no longer count. */
  function cancelledDishes(): DishesNotMade[] {
    const { state } = client
    const { activeStore, currentTicket, basket } = page
    const now = client.now()
    const stored = storedMemo([state, activeStore, toMinute(now)], () => dishesNotMade(state, activeStore, now))
    if (!stored.some(({ guestsId }) => guestsId === currentTicket)) return stored
    return basketMemo([stored, JSON.stringify(basket)], () => {
      const tickets = state.tickets.map((row) => (row.id === currentTicket ? { ...row, lines: [...basket] } : row))
      return dishesNotMade({ ...state, tickets }, activeStore, now)
    })
  }
  const cancelledDishesOf = (guestsId: string | null) => cancelledDishes().filter((row) => row.guestsId === guestsId)

  const cancelledText = ({ slip, lines }: DishesNotMade): string =>
    t('notMade.text', { station: stationLabel(slip), dishes: dishNames(lines) })

  function textWithTable(row: DishesNotMade): string {
    const { guestsId, hasPaid, slip } = row
    const name = hasPaid ? slip.ticketName : findById(client.state.tickets, guestsId)?.name
    return `${ticketTitle(name)} · ${cancelledText(row)}`
  }

  /** Names the dishes of an order that stations cancelled. Shown wherever the order is. */
  function cancelledNotice(guestsId: string | null): Markup | false {
    const texts = cancelledDishesOf(guestsId).map((row) => html`<div>${cancelledText(row)}</div>`)
    return texts.length > 0 && notice(texts, 'error')
  }

  /** Marks a table in lists and on the floor plan if a station cancelled some of its dishes. */
  const cancelledMark = (guestsId: string): string | undefined =>
    cancelledDishesOf(guestsId).length ? t('common.cancelled') : undefined

  /** Marks a line of the basket if a station cancelled some of it. */
  function lineMark(index: number): Markup | false {
    const line = page.basket[index]
    // A line added since, such as a replacement, hasn't been sent yet.
    const isStored = page.ticketLines?.some(({ id }) => id === line?.id)
    if (!line || !isStored || !cancelledDishes().length) return false
    const keys = slipDishes(client.state, [line]).map(({ key }) => key)
    const isCancelled = cancelledDishesOf(page.currentTicket).some(({ lines }) =>
      lines.some(({ key }) => keys.includes(key)),
    )
    return isCancelled && html`<b class="line-mark is-error">${t('common.cancelled')}</b>`
  }

  /** True if this till sent the slip, or took the payment and can refund it. */
  const concernsThisTill = ({ slip, guestsId }: DishesNotMade) =>
    [slip.deviceId, rowById(client.state.sales, guestsId)?.deviceId].includes(client.envelope?.deviceId)

  /** New dishes appear in the banner only while the basket is empty, so that nothing moves while somebody is typing. */
  function banner(): Markup | false {
    const ownRows = cancelledDishes().filter((row) => concernsThisTill(row) && !openedIds.has(row.slip.id))
    if (!page.basket.length) bannerIds = ownRows.map(({ slip }) => slip.id)
    const [first, ...remaining] = ownRows.filter(({ slip }) => bannerIds.includes(slip.id))
    if (!first) return false
    const open = ghost(t('common.open'), 'not-made', { id: first.guestsId, small: true })
    return html`<div class="banner is-error" role="status">${uiIcon('alert')}<span>${textWithTable(first)}${remaining.length > 0 && ` · +${remaining.length}`}</span>${open}</div>`
  }

  function notifyStaff(): void {
    if (!client.envelope) return
    const newRows = cancelledDishes().filter(({ slip }) => !notifiedIds.has(slip.id))
    for (const { slip } of newRows) notifiedIds.add(slip.id)
    for (const row of newRows.filter(concernsThisTill)) client.toast(textWithTable(row), { error: true })
    // The guests may be paying for it right now.
    if (deps.payment.isOpen() && newRows.some((row) => row.guestsId === page.currentTicket)) deps.payment.redraw()
  }

  function openOrder({ dataset: { id = '' } }: HTMLElement): void {
    const rows = cancelledDishesOf(id)
    if (rows.some(({ hasPaid }) => hasPaid)) void deps.showReceipt(id)
    else if (page.currentTicket === id) client.navigate('pos')
    else if (rows.length) deps.loadTicket(id)
    for (const { slip } of rows) openedIds.add(slip.id)
    client.render()
  }

  const payment: PayExtra = { name: 'notMade', headline: () => cancelledNotice(page.currentTicket) }
  return {
    cancelledNotice,
    cancelledMark,
    lineMark,
    banner,
    payment,
    session: { afterRender: notifyStaff },
    actions: { 'not-made': openOrder },
  } satisfies Screen & Record<string, unknown>
}
