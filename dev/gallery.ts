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
import { ACCOUNT_SCENES, addDemoAccounts } from './gallery.accounts.ts'
import { addDemoFloor, FLOOR_SCENES } from './gallery.floor.ts'
import { drawKit } from './gallery.kit.ts'
import { addDemoOrders, ORDER_SCENES } from './gallery.orders.ts'
import { addDemoPrepaid, PREPAID_SCENES } from './gallery.prepaid.ts'
import { addDemoRefusals, REFUSAL_SCENES } from './gallery.refusals.ts'
import { addDemoSuppliers, RESTOCK_SCENES } from './gallery.restock.ts'
import { addDemoStations, SEND_SCENES } from './gallery.send.ts'
import { addDemoStaffWork, STAFF_SCENES } from './gallery.staff.ts'
import { addDemoTeam, TEAM_SCENES } from './gallery.team.ts'
import { addDemoTrade, TRADE_SCENES } from './gallery.trade.ts'

/** The first item of the demo asks for options. */
const FIRST_ITEM = '.item-card:nth-child(2)'
/**
 * The selector counts from 1, so this is the third card on the screen.
 */
const SECOND_ITEM = '.item-card:nth-child(3)'

/**
 * Steps from the till on, each a tap: on a button by its action, and by its id if there are several, or on anything by
 * a selector.
 */
const SCENES: Record<string, readonly string[]> = {
  ticket: [FIRST_ITEM, SECOND_ITEM, '.item-card:nth-child(4)'],
  line: [FIRST_ITEM, 'edit-line'],
  discount: [FIRST_ITEM, 'ticket-discount'],
  checkout: [FIRST_ITEM, SECOND_ITEM, 'checkout'],
  split: ['navigate:tickets', 'split-ticket'],
  merge: ['navigate:tickets', 'merge-tickets'],
  share: ['navigate:tickets', '.primary[data-action="load-ticket"]', 'checkout'],
  customer: [FIRST_ITEM, 'choose-customer'],
  options: [FIRST_ITEM, 'basket-options'],
  hold: [FIRST_ITEM, SECOND_ITEM, 'save-ticket'],
  payers: [FIRST_ITEM, SECOND_ITEM, 'checkout', 'split-open'],
  parts: [
    FIRST_ITEM,
    SECOND_ITEM,
    'checkout',
    'split-open',
    '[data-id="items"]',
    '[data-action="split-step"][data-step="1"]',
  ],
  'stock-document': ['[data-id="inventory"]', '[data-id="documents"]', 'new-document'],
  'stock-item': ['[data-id="inventory"]', '.item-open'],
  'stock-movements': ['[data-id="inventory"]', '[data-stock-tab="movements"]'],
  'stock-valuation': ['[data-id="inventory"]', '[data-stock-tab="valuation"]'],
  'stock-adjust': ['[data-id="inventory"]', 'stock-adjust'],
  receipt: [FIRST_ITEM, 'checkout', '#modal-form [type="submit"]'],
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

const params = new URLSearchParams(location.search)
/**
 * Stays empty without the parameter, which in the end leads to the index of links.
 */
const scene = params.get('show') ?? ''
const language = params.get('lang')
// Has to happen before the app is created further down, so that it starts in this language. A
// missing or unknown language fails the check and leaves the device's choice alone.
if (isLanguage(language)) saveDeviceLanguage(language)

/**
 * Turns "navigate:tickets" into [data-action="navigate"][data-id="tickets"], and "checkout" into
 * [data-action="checkout"]. A step that starts with a dot, a hash or a bracket does not fit the
 * pattern and is used as a selector unchanged. A bare tag name such as "button" would be taken for
 * an action.
 */
function stepSelector(step: string): string {
  const [, action, id] = /^([\w-]+)(?::(.+))?$/.exec(step) ?? []
  return action ? `[data-action="${action}"]${id ? `[data-id="${id}"]` : ''}` : step
}

/** True for pages that only the office has, and for scenes that begin at one. */
function isOfficeOnly(name: string): boolean {
  const start = SCENES[name]?.[0]
  // For a scene, the page is read from the selector of its first step: "stock-item" begins at
  // [data-id="inventory"], so its page is "inventory". Other names are pages, where
  // "settings/cash" counts as "settings". A scene that begins with an item card names no page and
  // belongs to the till.
  const page = start ? /data-(?:id|family)="(.+?)"/.exec(stepSelector(start))?.[1] : name.split('/')[0]
  return pageEntry(page ?? '')?.surface === 'dashboard'
}

function drawIndex(pages: readonly string[]): void {
  // Keeps the other parameters and replaces only the name, so from "?lang=id" the link to checkout
  // stays in that language.
  const link = (name: string) =>
    html`<a class="chip" href="?${new URLSearchParams({ ...Object.fromEntries(params), show: name }).toString()}">${name}</a>`
  const groups = Object.entries({ Pages: pages, Scenes: Object.keys(SCENES), Pieces: ['kit'] })
  fill(
    document.body,
    html`<main class="main">${groups.map(([title, names]) => html`<h2>${title}</h2><nav class="chips">${names.map(link)}</nav>`)}</main>`,
  )
}

/** Waits for an element as a person would. */
async function waitForElement(selector: string): Promise<HTMLElement> {
  // Gives up after 100 tries of 20 ms, so after two seconds or a little more.
  for (let tries = 0; tries < 100; tries++) {
    const element = document.querySelector<HTMLElement>(selector)
    if (element) return element
    await new Promise((resolve) => setTimeout(resolve, 20))
  }
  // The error passes through tap and openGallery and stops the module, so the mark that tests wait
  // for is not set.
  throw new Error(`Nothing like this on the screen: ${selector}`)
}

/** Adds tables with open tickets. */
async function addDemoTickets({ state, page, command }: Client): Promise<void> {
  const storeId = page.activeStore
  const store = state.stores.find((row) => row.id === storeId)
  const ticketNames = Array.from({ length: 8 }, (_, index) => `Table ${index + 1}`)
  // The store's present fields are spread in first, so that only the names of the tables change.
  await command('entity.upsert', { ...store, id: storeId, ticketNames }, { entity: 'stores' })
  // Ketut is not among the eight table names, which gives one open ticket under a person's name.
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
    // The item's id is also the id of its line, so an order may list an item only once.
    const lines = order.map(([itemId, quantity]) => ({ id: itemId, itemId, quantity, modifierIds: [] }))
    // "Table 2" becomes "Table-2", the id that addDemoParty uses later to merge tickets.
    const id = name.replace(' ', '-')
    // The ticket is saved before it is sent, since sending refers to it by id.
    await command('ticket.save', { id, name, storeId, lines })
    await command('kitchen.send', { ticketId: id, stationId: 'kitchen' })
  }
}

/** Adds a ticket of sixty dishes, which is longer than the kitchen's screen, and merges two others. */
async function addDemoParty({ page, command }: Client): Promise<void> {
  const dishes = ['bowl', 'coffee', 'juice', 'cake']
  // The four dishes repeat in turn, 15 of each, and the seat in the note tells equal dishes apart.
  const lines = Array.from({ length: 60 }, (_, index) => {
    return { id: `${index}`, itemId: dishes[index % 4] ?? '', quantity: 1, modifierIds: [], note: `Seat ${index + 1}` }
  })
  await command('ticket.save', { id: 'party', name: 'Birthday party', storeId: page.activeStore, lines })
  await command('kitchen.send', { ticketId: 'party', stationId: 'kitchen' })
  // Makes Table 11, 12 and 13 with one, two and three lines, all sent to the bar instead of the
  // kitchen.
  for (const number of [1, 2, 3]) {
    const id = `late-${number}`
    await command('ticket.save', {
      id,
      name: `Table 1${number}`,
      storeId: page.activeStore,
      lines: lines.slice(0, number),
    })
    await command('kitchen.send', { ticketId: id, stationId: 'bar' })
  }
  // Needs the ticket of Table 2, so addDemoTickets must have run before.
  await command('ticket.merge', { ids: ['Table-2', 'late-3'], targetId: 'Table-2' })
}

/** Adds stock movements: low stock, a delivery, and higher costs. */
async function addDemoStock({ page, command }: Client): Promise<void> {
  const storeId = page.activeStore
  // Negative quantities take stock off.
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
  // Without "as const" the type and status would widen to plain strings once they are spread into
  // the document.
  const receipt = { id: 'received', type: 'purchase_receipt', status: 'received', reference: 'TRM-0188' } as const
  await command('document.save', { ...receipt, storeId, lines, charges, allocation: 'value' })
  // Comes after the delivery, so coffee goes down by 46, up by 20 and down by 21, which is 47
  // fewer in the end.
  await command('stock.adjust', { itemId: 'coffee', quantity: -21, reason: 'Stock count of the week', storeId })
}

/**
 * Waits for its element first, so a step can follow at once on a tap that is still opening a
 * screen.
 */
const tap = async (step: string) => (await waitForElement(stepSelector(step))).click()

async function openGallery(): Promise<void> {
  // Being async, it rejects like a failed request instead of throwing at the place of the call.
  const offline = async () => {
    throw new Error('The gallery has no server')
  }
  // Decides the host and also the demo data: the office gets stock and suppliers, the till gets
  // open tickets.
  const isOffice = params.get('mode') === 'console' || isOfficeOnly(scene)
  const { client, start } = createApp(
    {
      page: document,
      host: isOffice ? 'console' : 'app',
      bridge: { native: () => false, offers: () => false, bridgeCall: () => null, config: () => ({}) },
      storage: createMemoryStorage(),
      transport: { request: offline, setReportGrant: () => undefined, unknownAddress: () => '', clockError: () => 0 },
      apiUrl: () => '',
      // The app believes it is online, while each request through the transport fails.
      online: () => true,
      preferences: undefined,
      channel: null,
    },
    { query: new URLSearchParams(), registerWorker: () => undefined, opened: () => undefined },
  )
  await start()
  // The demo shop has to be open before the commands below, which work on its active store. The
  // wait for a first element on either side makes sure of that.
  await tap('start-demo')
  if (isOffice) {
    await waitForElement('.main')
    await addDemoStock(client)
    await addDemoSuppliers(client)
  } else {
    await waitForElement('.item-card')
    await addDemoTickets(client)
  }
  // The parameter may be repeated to turn on several plugins. They come before the data of the
  // scenes and before the list of pages is made.
  for (const id of params.getAll('plugin'))
    await client.command('plugins.enable', { id, storeId: client.page.activeStore })
  // Removes the messages that the setup has raised so far, so that they do not cover the screen.
  document.getElementById('toasts')?.replaceChildren()
  // Without the parameter "tables" the number is 0. This and the lines below add data only for the
  // scene that is asked for, and before anything is opened.
  if (scene.startsWith('floor')) await addDemoFloor(client, Number(params.get('tables') ?? 0))
  // The names in the list are pages, not scenes, that show the same data.
  if (scene in ACCOUNT_SCENES || ['folios', 'accounts', 'receivables', 'customers'].includes(scene))
    await addDemoAccounts(client)
  if (scene in ORDER_SCENES || scene === 'orders') await addDemoOrders(client)
  if (scene in PREPAID_SCENES || scene === 'prepaid') await addDemoPrepaid(client)
  if (scene in SEND_SCENES) await addDemoStations(client, scene)
  if (scene in TEAM_SCENES || ['timeclock', 'service-pool'].includes(scene)) await addDemoTeam(client)
  // Passes the scene on, because two of the trade scenes need the plugin in an unfinished state.
  if (scene in TRADE_SCENES) await addDemoTrade(client, scene)
  if (scene.startsWith('staff') || scene === 'tasks') await addDemoStaffWork(client)
  if (scene === 'kitchen') await addDemoParty(client)
  if (scene in REFUSAL_SCENES) await addDemoRefusals(client)
  // Made late on purpose: what can be opened is read from the state, which the plugins and the
  // demo data have changed by now.
  const pages = PAGE_ROWS.filter((row) => !row.withoutScreen && canOpen(client.state, 'owner', row.key)).map(
    ({ key }) => key as string,
  )
  // "settings/cash" gives the page "settings" and the tab "cash", while a name without a slash has
  // no tab.
  const [view = '', tab] = scene.split('/')
  // A page goes before a scene of the same name. A name that is neither shows the index instead of
  // an error.
  if (pages.includes(view)) client.navigate(view, tab)
  else if (SCENES[scene]) for (const step of SCENES[scene]) await tap(step)
  else drawIndex(pages)
}

// The kit is drawn without starting the app. Otherwise the await holds back the mark below until
// the last tap is done.
if (scene === 'kit') fill(document.body, drawKit())
else await openGallery()
// Tests wait for this mark.
document.documentElement.dataset.opened = scene
