/*
 * Draws the tables of the active store as tiles grouped by zone, with a row of chips to show a
 * single zone. Each draw takes a fresh plan from the state, narrows it to the chosen zone, and
 * asks `viewTable` what this user may see of each table. The chosen zone is the one thing kept
 * between draws. Taps on tiles and on the setup button are handled elsewhere, by action name.
 */
import { type FloorTable, type FloorZone, floorPlan } from '../../../shared/plugins/restaurant/floor.ts'
import type { Client } from '../../client/client.ts'
import { t } from '../../i18n.ts'
import type { KitchenNews } from '../../kitchen/kitchen-news.ts'
import { html, type Markup } from '../../ui/html.ts'
import { type IconName, uiIcon } from '../../ui/icons.ts'
import { chips, dataAttr, ghost, primary } from '../../ui/kit.ts'
import { type LiveMarkup, live, longList } from '../../ui/live.ts'
import { empty } from '../../ui/states.ts'
import { canEditFloor, type Tables, type TableView } from './tables.ts'

/** The floor page: every table of the store with its state. */

export type FloorPageClient = Pick<Client, 'state' | 'page' | 'money' | 'can' | 'render'>

const TILE = { width: 150, height: 76 }

const freeTablesText = (tables: readonly FloorTable[]): string =>
  t('plugin.restaurant.subtitle', {
    free: tables.filter(({ occupied }) => !occupied).length,
    total: tables.length,
  })

/**
 * The number of guests isn't held to the capacity: three guests at a table for two read as 3/2. A
 * capacity of 0 or none leaves the seats out.
 */
function seatsText({ table: { capacity }, covers, occupied }: FloorTable): string {
  if (!occupied) return capacity ? t('plugin.restaurant.freeSeats', { capacity }) : t('tickets.free')
  return capacity ? t('plugin.restaurant.coversOf', { covers, capacity }) : t('plugin.restaurant.covers', { covers })
}

export function createFloorPage(
  client: FloorPageClient,
  { viewTable, waiterName, claimText }: Tables,
  news: Pick<KitchenNews, 'cancelledMark' | 'unsent'>,
) {
  /** Empty for the whole floor. */
  let chosenZone = ''

  const noteMarkup = (icon: IconName, text: string, classSuffix = '') =>
    html`<span class="table-note${classSuffix}">${uiIcon(icon)}${text}</span>`

  // The order of the checks decides what is shown. A locked table tells just who opened it, and a
  // paid one drops its kitchen marks, claim and bill, which no longer matter to the guests' order.
  function tableNotes({ state, tickets, visible, claim, billed, paid }: TableView): Markup {
    if (state === 'locked') return noteMarkup('lock', t('plugin.restaurant.openedBy', { name: waiterName(tickets[0]) }))
    // Counts every ticket of the table, while the kitchen marks below come from the visible ones.
    const count = tickets.length > 1 && noteMarkup('tickets', t('tickets.groupCount', { count: tickets.length }))
    if (paid) return html`${count}${noteMarkup('check', t('plugin.restaurant.allPaid'))}`
    const bill = billed && noteMarkup('receipt', t('plugin.restaurant.billGiven'))
    // One mark of each kind is enough for a tile, so the first ticket that has one stands for the
    // others.
    const cancelled = visible.map(news.cancelledMark).find(Boolean)
    const unsent = visible.map((ticket) => news.unsent(ticket)?.mark).find(Boolean)
    const marks = html`${cancelled && noteMarkup('alert', cancelled, ' is-error')}${unsent && noteMarkup('kitchen', unsent)}`
    return html`${marks}${count}${claim && noteMarkup('lock', claimText(claim))}${bill}`
  }

  /** Facts are in reading order; the style sheet places them in the corners. */
  function tile(floorTable: FloorTable): Markup {
    const view = viewTable(floorTable)
    const { table, state, amount, minutes } = view
    // A locked table keeps its number of guests, but its amount and time are withheld along with
    // the ticket.
    const isOpen = state !== 'free' && state !== 'locked'
    // The hidden dot keeps a screen reader from running the seats and the amount together.
    const total = isOpen && html`<span class="visually-hidden"> · </span><b class="amount">${client.money(amount)}</b>`
    const time = isOpen && html`<span class="table-time">${t('plugin.restaurant.minutes', { minutes })}</span>`
    return html`<button type="button" class="table-tile" data-state="${state}" ${dataAttr('floor-table', table.id)}><b class="table-name">${table.name}</b> <span class="table-facts"><span>${seatsText(view)}</span>${total}</span> ${time} ${state !== 'free' && tableNotes(view)}</button>`
  }

  function zonePanel({ zone, tables }: FloorZone): LiveMarkup {
    const head = html`<header class="zone-head"><h2>${zone.name}</h2><span class="muted">${freeTablesText(tables)}</span></header>`
    return live('section', { class: 'zone' }, head, longList('div', { class: 'tables' }, tables, tile, TILE))
  }

  function floorHeader(plan: readonly FloorZone[], chosen: string): Markup {
    // The empty id of the first chip is the same value that `chosenZone` has for the whole floor.
    const options = [
      { id: '', label: t('plugin.restaurant.allZones') },
      ...plan.map(({ zone }) => ({ id: zone.id, label: zone.name })),
    ]
    const zones =
      plan.length > 1 && chips({ label: t('plugin.restaurant.zone'), action: 'floor-zone', value: chosen, options })
    const edit = canEditFloor(client) && ghost(t('plugin.restaurant.tables'), 'floor-settings', { icon: 'edit' })
    // Adds up the whole plan, so the figure stays the same when one zone is chosen. Each zone's
    // own header has its share.
    return html`<div class="floor-head">${zones}<p class="floor-free">${freeTablesText(plan.flatMap(({ tables }) => tables))}</p>${edit}</div>`
  }

  function emptyPage(): Markup {
    const action = canEditFloor(client) && primary(t('plugin.restaurant.setup'), 'floor-settings')
    const body = empty(t('plugin.restaurant.empty'), '', { icon: 'floor', action })
    return html`<main class="main floor">${floorHeader([], '')}<section class="panel">${body}</section></main>`
  }

  function renderPage(): Markup {
    const plan = floorPlan(client.state, client.page.activeStore)
    // The chosen zone may no longer exist.
    const chosen = plan.filter(({ zone }) => zone.id === chosenZone)
    // Zones without a single table count as an empty floor too, and lead to the setup.
    if (!plan.some(({ tables }) => tables.length)) return emptyPage()
    const zones = (chosen.length ? chosen : plan).map(zonePanel)
    // When the chosen zone isn't in the plan, the chips show the whole floor as chosen, in step
    // with the panels. `chosenZone` itself is kept, so the choice returns if the zone does.
    return live('main', { class: 'main floor' }, floorHeader(plan, chosen.length ? chosenZone : ''), zones)
  }

  function chooseZone({ dataset }: HTMLElement): void {
    chosenZone = dataset.id ?? ''
    client.render()
  }

  return { renderPage, actions: { 'floor-zone': chooseZone } }
}
