// The real screens on the demo shop, each one link away, and the pieces they are made of.
// `?show=checkout` or `?show=settings/cash` opens one, `&lang=id` in a language, `&plugin=restaurant` with a plugin on
// that the demo leaves off, and `&mode=console` as the office what the till has too.
import '../web/ui/styles/index.css'
import { createApp } from '../web/app/wiring.ts'
import type { Client } from '../web/client/client.ts'
import { createMemoryStorage } from '../web/device/store/memory-storage.ts'
import { isLanguage, saveDeviceLanguage } from '../web/i18n.ts'
import { PAGE_ROWS } from '../web/shell/page-list.ts'
import { canOpen, pageEntry } from '../web/shell/pages.ts'
import { fill, html } from '../web/ui/html.ts'
import { ACCOUNT_SCENES, openAccounts } from './gallery.accounts.ts'
import { FLOOR_SCENES, openFloor } from './gallery.floor.ts'
import { kit } from './gallery.kit.ts'
import { ORDER_SCENES, openOrders } from './gallery.orders.ts'
import { openStudio, PREPAID_SCENES } from './gallery.prepaid.ts'
import { REFUSAL_SCENES, refuseWork } from './gallery.refusals.ts'
import { nameSuppliers, RESTOCK_SCENES } from './gallery.restock.ts'
import { openStations, SEND_SCENES } from './gallery.send.ts'
import { openStoreRoom, STAFF_SCENES } from './gallery.staff.ts'
import { openTeam, TEAM_SCENES } from './gallery.team.ts'
import { openTrade, TRADE_SCENES } from './gallery.trade.ts'

/** The first item of the demo asks for options. */
const ITEM = '.item-card:nth-child(2)'
const OTHER_ITEM = '.item-card:nth-child(3)'

/**
 * What to tap, one after the other, from the till on: a button by its action, and by its id where there are several, or anything
 * by a selector.
 */
const SCENES: Record<string, readonly string[]> = {
  ticket: [ITEM, OTHER_ITEM, '.item-card:nth-child(4)'],
  line: [ITEM, 'edit-line'],
  discount: [ITEM, 'ticket-discount'],
  checkout: [ITEM, OTHER_ITEM, 'checkout'],
  split: ['navigate:tickets', 'split-ticket'],
  merge: ['navigate:tickets', 'merge-tickets'],
  share: ['navigate:tickets', '.primary[data-action="load-ticket"]', 'checkout'],
  customer: [ITEM, 'choose-customer'],
  options: [ITEM, 'basket-options'],
  hold: [ITEM, OTHER_ITEM, 'save-ticket'],
  payers: [ITEM, OTHER_ITEM, 'checkout', 'split-open'],
  parts: [ITEM, OTHER_ITEM, 'checkout', 'split-open', '[data-id="items"]', '[data-action="split-step"][data-step="1"]'],
  'stock-document': ['[data-id="inventory"]', '[data-id="documents"]', 'new-document'],
  'stock-item': ['[data-id="inventory"]', '.item-open'],
  'stock-movements': ['[data-id="inventory"]', '[data-stock-tab="movements"]'],
  'stock-valuation': ['[data-id="inventory"]', '[data-stock-tab="valuation"]'],
  'stock-adjust': ['[data-id="inventory"]', 'stock-adjust'],
  receipt: [ITEM, 'checkout', '#modal-form [type="submit"]'],
  'order-type': ['[data-id="settings"]', '[data-id="orderTypes"]', 'order-type-edit'],
  plugins: ['[data-id="settings"]', 'plugins-open'],
  bill: ['navigate:tickets', 'print-bill'],
  'bill-chat': ['navigate:tickets', 'whatsapp-bill'],
  billed: ['navigate:tickets', 'print-bill', '[data-bill-state]', 'split-ticket'],
  ...ACCOUNT_SCENES,
  ...FLOOR_SCENES,
  ...ORDER_SCENES,
  ...PREPAID_SCENES,
  ...REFUSAL_SCENES,
  ...RESTOCK_SCENES,
  ...SEND_SCENES,
  ...TEAM_SCENES,
  ...TRADE_SCENES,
  ...STAFF_SCENES,
}

const asked = new URLSearchParams(location.search)
const shown = asked.get('show') ?? ''
const language = asked.get('lang')
if (isLanguage(language)) saveDeviceLanguage(language)

function selectorOf(step: string): string {
  const [, action, id] = /^([\w-]+)(?::(.+))?$/.exec(step) ?? []
  return action ? `[data-action="${action}"]${id ? `[data-id="${id}"]` : ''}` : step
}

/** What only the office has: a page, or a scene that begins at one. */
function isOfficeOnly(name: string): boolean {
  const start = SCENES[name]?.[0]
  const page = start ? /data-(?:id|family)="(.+?)"/.exec(selectorOf(start))?.[1] : name.split('/')[0]
  return pageEntry(page ?? '')?.surface === 'dashboard'
}

function list(pages: readonly string[]): void {
  const link = (name: string) =>
    html`<a class="chip" href="?${new URLSearchParams({ ...Object.fromEntries(asked), show: name }).toString()}">${name}</a>`
  const groups = Object.entries({ Pages: pages, Scenes: Object.keys(SCENES), Pieces: ['kit'] })
  fill(
    document.body,
    html`<main class="main">${groups.map(([title, names]) => html`<h2>${title}</h2><nav class="chips">${names.map(link)}</nav>`)}</main>`,
  )
}

/** Waits for an element as a person would. */
async function find(selector: string): Promise<HTMLElement> {
  for (let tries = 0; tries < 100; tries++) {
    const element = document.querySelector<HTMLElement>(selector)
    if (element) return element
    await new Promise((resolve) => setTimeout(resolve, 20))
  }
  throw new Error(`Nothing like this on the screen: ${selector}`)
}

/** Tables, some taken, as on a busy evening. */
async function seatGuests({ state, page, command }: Client): Promise<void> {
  const storeId = page.activeStore
  const store = state.stores.find((row) => row.id === storeId)
  const ticketNames = Array.from({ length: 8 }, (_, at) => `Table ${at + 1}`)
  await command('entity.upsert', { ...store, id: storeId, ticketNames }, { entity: 'stores' })
  const orders: Record<string, readonly [string, number][]> = {
    'Table 2': [
      ['coffee', 2],
      ['cake', 1],
    ],
    'Table 5': [
      ['bowl', 3],
      ['juice', 2],
      ['water', 1],
    ],
    Ketut: [['coffee', 1]],
  }
  for (const [name, order] of Object.entries(orders)) {
    const lines = order.map(([itemId, quantity]) => ({ id: itemId, itemId, quantity, modifierIds: [] }))
    const id = name.replace(' ', '-')
    await command('ticket.save', { id, name, storeId, lines })
    await command('kitchen.send', { ticketId: id, stationId: 'kitchen' })
  }
}

/** Sixty guests at one table: their order is longer than the kitchen's screen. Another table joins friends. */
async function seatParty({ page, command }: Client): Promise<void> {
  const dishes = ['bowl', 'coffee', 'juice', 'cake']
  const lines = Array.from({ length: 60 }, (_, at) => {
    return { id: `${at}`, itemId: dishes[at % 4] ?? '', quantity: 1, modifierIds: [], note: `Seat ${at + 1}` }
  })
  await command('ticket.save', { id: 'party', name: 'Birthday party', storeId: page.activeStore, lines })
  await command('kitchen.send', { ticketId: 'party', stationId: 'kitchen' })
  for (const at of [1, 2, 3]) {
    const id = `late-${at}`
    await command('ticket.save', { id, name: `Table 1${at}`, storeId: page.activeStore, lines: lines.slice(0, at) })
    await command('kitchen.send', { ticketId: id, stationId: 'bar' })
  }
  await command('ticket.merge', { ids: ['Table-2', 'late-3'], targetId: 'Table-2' })
}

/** A week's work in the stock room: what ran low, what came in, and what costs more than before. */
async function moveStock({ page, command }: Client): Promise<void> {
  const storeId = page.activeStore
  const changes: Record<string, readonly [number, string]> = {
    coffee: [-46, 'Spilled'],
    cake: [-50, 'Past its day'],
    fruit: [-2.45, 'Bruised'],
  }
  for (const [itemId, [quantity, reason]] of Object.entries(changes)) {
    await command('stock.adjust', { itemId, quantity, reason, storeId })
  }
  const lines = [
    { itemId: 'coffee', quantity: 20, cost: 11_000 },
    { itemId: 'water', quantity: 48, cost: 4_800 },
  ]
  const charges = [{ label: 'Ongkir', amount: 30_000 }]
  const receipt = { id: 'received', type: 'purchase_receipt', status: 'received', reference: 'TRM-0188' } as const
  await command('document.save', { ...receipt, storeId, lines, charges, allocation: 'value' })
  await command('stock.adjust', { itemId: 'coffee', quantity: -21, reason: 'Stock count of the week', storeId })
}

const tap = async (step: string) => (await find(selectorOf(step))).click()

async function open(): Promise<void> {
  const offline = async () => {
    throw new Error('The gallery has no server')
  }
  const office = asked.get('mode') === 'console' || isOfficeOnly(shown)
  const { client, start } = createApp(
    {
      page: document,
      host: office ? 'console' : 'app',
      bridge: { native: () => false, offers: () => false, bridgeCall: () => null, config: () => ({}) },
      storage: createMemoryStorage(),
      transport: { request: offline, setReportGrant: () => undefined, unknownAddress: () => '', clockError: () => 0 },
      apiUrl: () => '',
      online: () => true,
      preferences: undefined,
      channel: null,
    },
    { query: new URLSearchParams(), registerWorker: () => undefined, opened: () => undefined },
  )
  await start()
  await tap('start-demo')
  if (office) {
    await find('.main')
    await moveStock(client)
    await nameSuppliers(client)
  } else {
    await find('.item-card')
    await seatGuests(client)
  }
  for (const id of asked.getAll('plugin'))
    await client.command('plugins.enable', { id, storeId: client.page.activeStore })
  document.getElementById('toasts')?.replaceChildren()
  if (shown.startsWith('floor')) await openFloor(client, Number(asked.get('tables') ?? 0))
  if (shown in ACCOUNT_SCENES || ['folios', 'accounts', 'receivables', 'customers'].includes(shown))
    await openAccounts(client)
  if (shown in ORDER_SCENES || shown === 'orders') await openOrders(client)
  if (shown in PREPAID_SCENES || shown === 'prepaid') await openStudio(client)
  if (shown in SEND_SCENES) await openStations(client, shown)
  if (shown in TEAM_SCENES || ['timeclock', 'service-pool'].includes(shown)) await openTeam(client)
  if (shown in TRADE_SCENES) await openTrade(client, shown)
  if (shown.startsWith('staff') || shown === 'tasks') await openStoreRoom(client)
  if (shown === 'kitchen') await seatParty(client)
  if (shown in REFUSAL_SCENES) await refuseWork(client)
  const pages = PAGE_ROWS.filter((row) => !row.withoutScreen && canOpen(client.state, 'owner', row.key)).map(
    ({ key }) => key as string,
  )
  const [view = '', tab] = shown.split('/')
  if (pages.includes(view)) client.navigate(view, tab)
  else if (SCENES[shown]) for (const step of SCENES[shown]) await tap(step)
  else list(pages)
}

if (shown === 'kit') fill(document.body, kit())
else await open()
// Tests wait for this mark.
document.documentElement.dataset.opened = shown
