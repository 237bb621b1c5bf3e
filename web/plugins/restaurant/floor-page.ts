import { type FloorTable, type FloorZone, floorPlan } from '../../../shared/plugins/restaurant/floor.ts'
import type { Client } from '../../client/client.ts'
import { t } from '../../i18n.ts'
import type { KitchenNews } from '../../kitchen/kitchen-news.ts'
import { html, type Markup } from '../../ui/html.ts'
import { type IconName, uiIcon } from '../../ui/icons.ts'
import { chips, dataAttr, ghost, primary } from '../../ui/kit.ts'
import { type LiveMarkup, live, longList } from '../../ui/live.ts'
import { empty } from '../../ui/states.ts'
import { laysOutFloor, type SeenTable, type Tables } from './tables.ts'

/** The room at a glance: every table of the shop, and how it stands with its guests. */

export type FloorPageClient = Pick<Client, 'state' | 'page' | 'money' | 'can' | 'render'>

const TILE = { width: 150, height: 76 }

const freeOf = (tables: readonly FloorTable[]): string =>
  t('plugin.restaurant.subtitle', {
    free: tables.filter(({ occupied }) => !occupied).length,
    total: tables.length,
  })

function seats({ table: { capacity }, covers, occupied }: FloorTable): string {
  if (!occupied) return capacity ? t('plugin.restaurant.freeSeats', { capacity }) : t('tickets.free')
  return capacity ? t('plugin.restaurant.coversOf', { covers, capacity }) : t('plugin.restaurant.covers', { covers })
}

export function createFloorPage(
  client: FloorPageClient,
  { see, servedBy, claimText }: Tables,
  news: Pick<KitchenNews, 'cancelled' | 'unsent'>,
) {
  /** Empty for the whole floor. */
  let chosenZone = ''

  const note = (icon: IconName, text: string, kind = '') =>
    html`<span class="table-note${kind}">${uiIcon(icon)}${text}</span>`

  function notes({ state, tickets, visible, claim, billed, paid }: SeenTable): Markup {
    if (state === 'locked') return note('lock', t('plugin.restaurant.openedBy', { name: servedBy(tickets[0]) }))
    const count = tickets.length > 1 && note('tickets', t('tickets.groupCount', { count: tickets.length }))
    if (paid) return html`${count}${note('check', t('plugin.restaurant.allPaid'))}`
    const bill = billed && note('receipt', t('plugin.restaurant.billGiven'))
    const cancelled = visible.map(news.cancelled).find(Boolean)
    const unsent = visible.map((ticket) => news.unsent(ticket)?.mark).find(Boolean)
    const marks = html`${cancelled && note('alert', cancelled, ' is-error')}${unsent && note('kitchen', unsent)}`
    return html`${marks}${count}${claim && note('lock', claimText(claim))}${bill}`
  }

  /** The facts come in the order of reading; the style sheet gives each its corner. */
  function tile(place: FloorTable): Markup {
    const seen = see(place)
    const { table, state, amount, minutes } = seen
    const open = state !== 'free' && state !== 'locked'
    const total = open && html`<span class="visually-hidden"> · </span><b class="amount">${client.money(amount)}</b>`
    const time = open && html`<span class="table-time">${t('plugin.restaurant.minutes', { minutes })}</span>`
    return html`<button type="button" class="table-tile" data-state="${state}" ${dataAttr('floor-table', table.id)}><b class="table-name">${table.name}</b> <span class="table-facts"><span>${seats(seen)}</span>${total}</span> ${time} ${state !== 'free' && notes(seen)}</button>`
  }

  function zonePanel({ zone, tables }: FloorZone): LiveMarkup {
    const head = html`<header class="zone-head"><h2>${zone.name}</h2><span class="muted">${freeOf(tables)}</span></header>`
    return live('section', { class: 'zone' }, head, longList('div', { class: 'tables' }, tables, tile, TILE))
  }

  function head(plan: readonly FloorZone[], chosen: string): Markup {
    const options = [
      { id: '', label: t('plugin.restaurant.allZones') },
      ...plan.map(({ zone }) => ({ id: zone.id, label: zone.name })),
    ]
    const zones =
      plan.length > 1 && chips({ label: t('plugin.restaurant.zone'), action: 'floor-zone', value: chosen, options })
    const edit = laysOutFloor(client) && ghost(t('plugin.restaurant.tables'), 'floor-settings', { icon: 'edit' })
    return html`<div class="floor-head">${zones}<p class="floor-free">${freeOf(plan.flatMap(({ tables }) => tables))}</p>${edit}</div>`
  }

  function noTables(): Markup {
    const action = laysOutFloor(client) && primary(t('plugin.restaurant.setup'), 'floor-settings')
    const body = empty(t('plugin.restaurant.empty'), '', { icon: 'floor', action })
    return html`<main class="main floor">${head([], '')}<section class="panel">${body}</section></main>`
  }

  function renderPage(): Markup {
    const plan = floorPlan(client.state, client.page.activeStore)
    // The zone may be gone since.
    const shown = plan.filter(({ zone }) => zone.id === chosenZone)
    if (!plan.some(({ tables }) => tables.length)) return noTables()
    const zones = (shown.length ? shown : plan).map(zonePanel)
    return live('main', { class: 'main floor' }, head(plan, shown.length ? chosenZone : ''), zones)
  }

  function chooseZone({ dataset }: HTMLElement): void {
    chosenZone = dataset.id ?? ''
    client.render()
  }

  return { renderPage, actions: { 'floor-zone': chooseZone } }
}
