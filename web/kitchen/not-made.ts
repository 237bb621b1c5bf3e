import { rowById } from '../../shared/core/row-index.ts'
import { findById, roundQuantity } from '../../shared/core/validate.ts'
import type { BasketLine, ReasonSpec } from '../../shared/sale/rows.ts'
import { activeStationIds } from '../../shared/schemas/stations.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import type { State } from '../../shared/state/model.ts'
import { type NotMade, notMade } from '../../shared/tickets/not-made.ts'
import type { SlipLine } from '../../shared/tickets/rows.ts'
import { slipDishes } from '../../shared/tickets/slips.ts'
import type { Client, OpensSheets } from '../app/client.ts'
import { type HearingClient, hearOthers } from '../app/hear-others.ts'
import type { Screen } from '../app/screen.ts'
import type { PayExtra } from '../checkout/pay-session.ts'
import { formatDate, t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { ghost, primary } from '../ui/kit.ts'
import { minuteOf, remembered } from '../ui/remembered.ts'
import { staffName } from '../ui/staff-name.ts'
import { notice } from '../ui/states.ts'
import { dishNames, stationLabel, ticketTitle } from './slip-words.ts'

/** A station cancelled what guests wait for: whoever serves them hears of it, and says what becomes of it. */

export interface OpenPayment {
  isOpen(): boolean
  /** Draws it again as it is. */
  redraw(): void
  checkout(): void
}

export interface NotMadeDeps {
  locked(): boolean
  /** A sheet lies over the page. */
  covered(): boolean
  loadTicket(id: string): void
  deleteTicket(id: string): unknown
  /** Says why dishes were taken off the order at hand, so that nobody is asked. */
  explainVoids(reason: ReasonSpec): void
  showReceipt(id: string): unknown
  /** Shows what each station would get of an order. */
  sendSheet(ticketId: string): unknown
  /** A slip was written: says so, and prints it where its station reads paper. */
  sent(command: ClientCommand): void
  payment: OpenPayment
}

type NotMadeClient = HearingClient & Pick<Client, 'state' | 'page' | 'now' | 'command' | 'can' | OpensSheets>

const CLOCK: Intl.DateTimeFormatOptions = { hour: '2-digit', minute: '2-digit' }

/** Takes dishes off an order, the latest lines first. A set menu stays whole: its guest may choose another dish. */
function without(state: State, lines: readonly BasketLine[], rows: readonly NotMade[]): BasketLine[] {
  const due = new Map<string, number>()
  for (const { lines: dishes } of rows)
    for (const { key, quantity } of dishes) due.set(key, Math.max(due.get(key) ?? 0, quantity))
  return lines
    .toReversed()
    .flatMap((line) => {
      const [dish] = slipDishes(state, [line])
      const gone = dish?.itemId === line.itemId ? Math.min(line.quantity, due.get(dish.key) ?? 0) : 0
      if (!dish || gone <= 0) return line
      due.set(dish.key, roundQuantity((due.get(dish.key) ?? 0) - gone))
      const quantity = roundQuantity(line.quantity - gone)
      return quantity > 0 ? { ...line, quantity } : []
    })
    .reverse()
}

export function createNotMade(client: NotMadeClient, deps: NotMadeDeps) {
  const { page } = client
  const known = remembered<NotMade[]>()
  const knownAtHand = remembered<NotMade[]>()
  const told = new Set<string>()
  let inSight: string[] = []
  let asked = ''
  let wasPaying = false

  /** Of the order at hand, what somebody has taken off already is dealt with. */
  function rows(): NotMade[] {
    const { state } = client
    const { activeStore, currentTicket, basket } = page
    const now = client.now()
    const stored = known([state, activeStore, minuteOf(now)], () => notMade(state, activeStore, now))
    if (!stored.some(({ guests }) => guests === currentTicket)) return stored
    return knownAtHand([stored, JSON.stringify(basket)], () => {
      const tickets = state.tickets.map((row) => (row.id === currentTicket ? { ...row, lines: basket } : row))
      return notMade({ ...state, tickets }, activeStore, now)
    })
  }
  const of = (guests: string | null) => rows().filter((row) => row.guests === guests)

  const placeOf = ({ guests, hasPaid, slip }: NotMade): string =>
    ticketTitle(hasPaid ? slip.ticketName : findById(client.state.tickets, guests)?.name)

  const textOf = ({ slip, lines }: NotMade): string =>
    t('notMade.text', { station: stationLabel(slip), dishes: dishNames(lines) })

  // ---------- where it is said ----------

  const settle = (guests: string) => ghost(t('notMade.settle'), 'not-made', { id: guests, small: true })

  /** On an order, wherever it is shown. */
  function about(guests: string | null): Markup | false {
    const found = of(guests)
    const words = found.map((row) => html`<span>${textOf(row)}</span>`)
    return words.length > 0 && notice(words, 'error', { actions: settle(guests ?? '') })
  }

  /** On its table. */
  const mark = (guests: string): string | undefined => (of(guests).length ? t('common.cancelled') : undefined)

  /** On the line at the till. */
  function onLine(index: number): Markup | false {
    const line = page.basket[index]
    if (!line || !page.currentTicket || !rows().length) return false
    const keys = slipDishes(client.state, [line]).map(({ key }) => key)
    const isIt = of(page.currentTicket).some(({ lines }) => lines.some(({ key }) => keys.includes(key)))
    return isIt && html`<b class="line-mark is-error">${t('common.cancelled')}</b>`
  }

  /** Sent from here; or paid here, where its money can go back. */
  const isOwn = ({ slip, guests }: NotMade) =>
    [slip.deviceId, rowById(client.state.sales, guests)?.deviceId].includes(client.envelope?.deviceId)

  /** The till that sent it says so at once, and again with an empty basket until somebody dealt with it. */
  function banner(): Markup | false {
    const own = rows().filter(isOwn)
    if (!page.basket.length) inSight = own.map(({ slip }) => slip.id)
    const shown = own.filter(({ slip }) => inSight.includes(slip.id))
    const [first] = shown
    if (!first) return false
    const more = shown.length > 1 && ` · +${shown.length - 1}`
    return html`<div class="banner is-error" role="status">${uiIcon('alert')}<span><b>${placeOf(first)}</b> · ${textOf(first)}${more}</span>${settle(first.guests)}</div>`
  }

  function tell(): void {
    if (!client.envelope) return
    const fresh = rows().filter(({ slip }) => !told.has(slip.id))
    if (!fresh.length) return
    for (const { slip } of fresh) told.add(slip.id)
    const isInSight = ({ slip }: NotMade) => inSight.includes(slip.id) && !deps.covered()
    for (const row of fresh.filter((one) => isOwn(one) && !isInSight(one))) {
      const action = { label: t('notMade.settle'), run: () => deps.locked() || open(row.guests) }
      client.toast(`${placeOf(row)} · ${textOf(row)}`, { error: true, ...(!deps.locked() && { action }) })
    }
    // Its guests may be paying for it this very moment.
    if (deps.payment.isOpen() && fresh.some((row) => row.guests === page.currentTicket)) deps.payment.redraw()
  }

  // ---------- what becomes of it ----------

  function open(guests: string): void {
    const found = of(guests)
    const [first] = found
    if (!first) return
    asked = guests
    wasPaying = deps.payment.isOpen()
    const row = (one: NotMade) => {
      const last = one.slip.statusHistory.at(-1)
      const by = last && staffName(client.state, last.actor)
      const words = [by, last && formatDate(last.at, CLOCK)].filter(Boolean).join(' · ')
      return html`<li><b>${textOf(one)}</b>${words && html` <small class="muted">${words}</small>`}</li>`
    }
    const again = ghost(t('notMade.again'), 'not-made-again')
    const { hasPaid } = first
    const leave = ghost(t(hasPaid ? 'notMade.done' : 'notMade.leave'), 'not-made-leave')
    const next = hasPaid
      ? primary(t('notMade.receipt'), 'not-made-receipt')
      : primary(t('notMade.takeOff'), 'not-made-off')
    const paid = hasPaid && html`<p>${t('notMade.paid')}</p>`
    const body = html`<ul class="dish-list stack tight">${found.map(row)}</ul>${paid}<div class="answers stack tight">${next}<div class="side-by-side">${again}${leave}</div></div>`
    client.showModal(placeOf(first), body, null, { kind: 'sheet', footer: false, name: 'not-made' })
  }

  /** From the payment one goes back to it. */
  function goOn(): void {
    client.closeModal()
    client.render()
    if (wasPaying) deps.payment.checkout()
  }

  async function answer(again: boolean): Promise<void> {
    // A colleague may have dealt with it: asked for twice, it would come out on paper twice.
    await hearOthers(client)
    const slips = [...new Set(of(asked).map(({ slip }) => slip))]
    const commands: ClientCommand[] = []
    for (const { id } of slips) commands.push(await client.command('kitchen.answer', { id, ...(again && { again }) }))
    goOn()
    if (!again) return
    for (const command of commands) deps.sent(command)
    // Nobody is there any more: the order goes where it is made now.
    const isOff = slips.some(({ stationId }) => !activeStationIds(client.state).includes(stationId))
    if (isOff && findById(client.state.tickets, asked)) deps.sendSheet(asked)
  }

  function takeOff(): unknown {
    const found = of(asked)
    // A colleague has dealt with it, or its guests have paid.
    if (!found.length) return goOn()
    const stored = findById(client.state.tickets, asked)
    const lines = page.currentTicket === asked ? page.basket : (stored?.lines ?? [])
    if (!without(client.state, lines, found).length) return deps.deleteTicket(asked)
    if (page.currentTicket !== asked) deps.loadTicket(asked)
    page.basket = without(client.state, page.basket, found)
    if (!page.basketVoidReason) deps.explainVoids({ reason: t('notMade.reason') })
    const inSets = of(asked).flatMap((row) => row.lines)
    const stays = ({ key }: SlipLine) => inSets.some((line) => line.key === key)
    const off = found.flatMap((row) => row.lines.filter((line) => !stays(line)))
    goOn()
    const words = [
      off.length > 0 && !wasPaying && t('notMade.takenOff', { dishes: dishNames(off) }),
      inSets.length > 0 && t('notMade.inSet', { dishes: dishNames(inSets) }),
    ].filter(Boolean)
    if (words.length) client.toast(words.join(' '))
    return undefined
  }

  const payment: PayExtra = { name: 'notMade', headline: () => about(page.currentTicket) }

  const actions = {
    'not-made': ({ dataset }: HTMLElement) => open(dataset.id ?? ''),
    'not-made-off': takeOff,
    'not-made-again': () => answer(true),
    'not-made-leave': () => answer(false),
    'not-made-receipt': () => {
      client.closeModal()
      return deps.showReceipt(asked)
    },
  }
  return { about, mark, onLine, banner, payment, session: { shown: tell }, actions } satisfies Screen &
    Record<string, unknown>
}
