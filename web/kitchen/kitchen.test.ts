/*
 * Runs commands on a test shop and checks what the kitchen reads, on the board and on paper. A
 * test usually builds a state with `run`, then matches the flattened text of `renderKitchen` or
 * the lines of `kitchenPrintDocument`. Slips are picked by their position in `kitchenOrders`, so
 * the order of the commands decides which slip is meant. States aren't shared between tests, but
 * the function given to `bindKitchenOrderTypes` is, so the test that sets it also takes it away.
 */
import { expect, test } from 'vitest'
import type { State } from '../../shared/state/model.ts'
import { command, NOON, run, shop } from '../../shared/testing/shop.ts'
import type { KitchenOrder } from '../../shared/tickets/rows.ts'
import { fakeForm } from '../ui/fake-form.ts'
import { plainText } from '../ui/html.ts'
import { renderKitchen } from './kitchen-page.ts'
import { createKitchenSend } from './send-kitchen.ts'
import { slipToPrint } from './slip-card.ts'
import { countColumns, slipColumns } from './slip-columns.ts'
import { kitchenPrintDocument } from './slip-print.ts'
import { bindKitchenOrderTypes } from './slip-words.ts'

/**
 * The line id stays `a`, so saving another quantity changes the same line: going from 3 to 1 sends
 * a slip with −2.
 */
const coffee = (quantity: number) => ({ id: 'a', itemId: 'coffee', quantity, modifierIds: [], note: 'Hot' })
const voidReason = { reason: 'Mistake' }
const save = (quantity: number) =>
  command('ticket.save', { id: 't4', name: 'Table 4', lines: [coffee(quantity)], voidReason })
const send = (stationId: string) => command('kitchen.send', { ticketId: 't4', stationId })
const slip = (state: State, index: number) => state.kitchenOrders[index] as KitchenOrder
/**
 * Neighbouring elements run together, hence patterns such as `Got itPrint`, and whitespace shrinks
 * to one space so that a pattern can cross line breaks. `options` comes last and can replace the
 * store and the time.
 */
const read = (state: State, options: object = {}) =>
  plainText(renderKitchen(state, { storeId: 'main', now: NOON, ...options })).replace(/\s+/g, ' ')

test('the display of a disabled station shows all other orders once its own are served', () => {
  const off = command('entity.upsert', { id: 'bar', active: false }, { entity: 'stations' })
  const busy = run(
    shop(),
    save(3),
    send('bar'),
    off,
    command('ticket.save', { id: 't5', name: 'Table 5', lines: [coffee(1)] }),
  )
  const both = run(busy, command('kitchen.send', { ticketId: 't5', stationId: 'kitchen' }))
  expect(read(both, { station: 'bar' })).not.toContain('Table 5')
  // Without its only slip, `bar` is neither active nor in `openSlips`, so `renderKitchen` falls
  // back to `all`. Before that, the slip of Table 4 kept the tab, and the filter hid Table 5.
  const served = { ...both, kitchenOrders: both.kitchenOrders.slice(1) }
  expect(read(served, { station: 'bar' })).toContain('Table 5')
})

test('a changed order sends the kitchen only the difference, on screen and on paper', () => {
  const state = run(shop(), save(3), send('kitchen'), save(1), send('kitchen'))
  expect(read(state)).toContain('CANCEL coffee')
  const named = { ...state, settings: { ...state.settings, businessName: 'Tea <b>& Co' } }
  const { text, html } = kitchenPrintDocument(named, slip(state, 1), { copy: 2 })
  // Lines with four digits in a row are left out, so the expected list doesn't depend on them.
  expect(text.split('\n').filter((line) => !/\d{4}/.test(line))).toEqual([
    'Tea <b>& Co',
    'KITCHEN · Table 4',
    'Dine in',
    'CHANGE 2',
    '*** COPY 2 ***',
    '-'.repeat(30),
    'CANCEL 2 x coffee',
    'NOTE: Hot',
    '',
  ])
  expect(html).toContain('Tea &lt;b&gt;&amp; Co')
})

test('the kitchen screen tells that new orders don’t arrive, and not that all are done, while it is offline', () => {
  expect(read(shop())).toContain('All caught up')
  // `aloneSince` makes `renderKitchen` draw the columns even without a slip, which leaves out the
  // panel that says all is done.
  const offline = read(shop(), { aloneSince: NOON })
  expect(offline).toContain('new orders don’t arrive here')
  expect(offline).not.toContain('All caught up')
})

test('a waiter who sends an order offline is told that the kitchen doesn’t see it', async () => {
  const notices: string[] = []
  let submit = async (_form: HTMLFormElement): Promise<unknown> => undefined
  const client = {
    state: run(shop(), save(1)),
    page: { busy: false },
    networkDown: () => true,
    now: () => NOON,
    command: async () => ({ unheard: true }),
    // Keeps the handler of the form instead of opening a dialog. Until `sendKitchen` has called
    // this, `submit` does nothing.
    showModal: (_title: string, _body: unknown, send: typeof submit) => {
      submit = send
    },
    closeModal() {},
    render() {},
    toast: (text: string) => notices.push(text),
  }
  createKitchenSend(client as never, {} as never).sendKitchen('t4')
  await submit(fakeForm({ stationId: 'bar' }))
  expect(notices.at(-1)).toMatch(/^No connection: Bar will only see this/)
})

test('an order that was sent late warns that the kitchen may know of it already', () => {
  const late = run(shop(), save(1), { ...send('kitchen'), unheard: true })
  // No device id is given, so the slip counts as sent by another device. The warning needs both
  // that and the `unheard` flag.
  expect(read(late)).toContain('Sent late: you may have been told already')
  // On the till itself it stood there at once.
  expect(read(late, { deviceId: 'till-1' })).not.toContain('Sent late')
  expect(read(run(shop(), save(1), send('kitchen')))).not.toContain('Sent late')
})

test('a cancelled dish is struck out on its first slip until that slip is done', () => {
  const state = run(shop(), save(3), send('kitchen'), save(1), send('kitchen'))
  // Slip 1 holds −2 coffee, struck out on slip 0, which leaves 3 − 2 = 1 to make. That is its only
  // line and slip 0 is pending, so slip 1 gets no card and the count is 1, not 2.
  expect(read(state)).toMatch(/1 To start.*PARTLY CANCELLED1 ×coffee.*2 ×CANCEL coffee.*Start/)
  const paper = (shop: State) => kitchenPrintDocument(shop, slipToPrint(shop, slip(shop, 0))).text
  expect(paper(state)).toMatch(/^1 x coffee/m)
  // Replacing the last coffee with tea cancels 1 more, so slip 0 has 2 + 1 = 3 struck out and
  // nothing left to make.
  const none = run(
    state,
    command('ticket.save', { id: 't4', lines: [{ ...coffee(1), itemId: 'tea' }], voidReason }),
    send('kitchen'),
  )
  expect(paper(none)).toMatch(/^CANCEL 3 x coffee/m)
  const done = (id: string, status: string) => command('kitchen.status', { id, status })
  const served = run(state, done(slip(state, 0).id, 'ready'), done(slip(state, 0).id, 'served'))
  // The cook who served all three still reads it, and has nothing to start.
  expect(read(served)).toMatch(/CANCEL coffee.*Got itPrint/)
  // The kitchen was last told of 1 coffee, so saving 2 sends only 1 more.
  const later = run(served, save(2), send('kitchen'))
  expect(read(later)).toMatch(/1 ×coffee ↳ HotStart/)
})

test('a dish that the kitchen cancelled isn’t cancelled again on the next slip', () => {
  const sent = run(shop(), save(1), send('kitchen'))
  const cancel = command('kitchen.status', { id: slip(sent, 0).id, status: 'cancelled' })
  const lines = [{ ...coffee(1), itemId: 'tea' }]
  const tea = command('ticket.save', { id: 't4', name: 'Table 4', lines, voidReason })
  // The tea must follow `to add or cancel` directly, so a cancelled coffee between them would fail
  // the match.
  expect(read(run(sent, cancel, tea, send('kitchen')))).toMatch(/to add or cancel1 ×tea ↳ HotStart/)
})

test('a cancelled dish is struck out on its first slip also after tables were merged', () => {
  const other = command('ticket.save', { id: 't5', name: 'Table 5', lines: [{ ...coffee(1), id: 'b', note: 'Iced' }] })
  const joined = run(
    shop(),
    save(2),
    send('kitchen'),
    other,
    command('ticket.merge', { ids: ['t5', 't4'], targetId: 't5' }),
  )
  // Only the hot coffee, sent from Table 4, goes from 2 to 1. The iced one was never sent, so the
  // next slip holds 1 hot less and 1 iced more.
  const lines = (joined.tickets[0]?.lines ?? []).map((line) => (line.note === 'Hot' ? { ...line, quantity: 1 } : line))
  const saved = command('ticket.save', { id: 't5', name: 'Table 5', lines, expectedRevision: 2, voidReason })
  const state = run(joined, saved, command('kitchen.send', { ticketId: 't5', stationId: 'kitchen' }))
  // The second slip keeps its card because of the iced coffee: a slip is hidden only if every line
  // of it is covered elsewhere.
  expect(read(state)).toMatch(
    /2 To start.*Table 5New.*1 ×coffee ↳ Hot2? ?1 ×CANCEL coffee ↳ HotStart.*Table 5New.*1 ×coffee ↳ IcedStart/,
  )
})

test('the kitchen page filters by store and station, also for a disabled station with open orders', () => {
  const sent = run(shop(), save(1), send('kitchen'), send('bar'))
  const stations = [
    { id: 'kitchen', name: 'Kitchen', active: true },
    { id: 'bar', name: 'Beach bar', active: false },
  ]
  const state = { ...sent, stations }
  expect(read(state)).toMatch(/All stations2.*Kitchen1.*Beach bar1.*2 To start/)
  expect(read(state, { station: 'bar' })).toMatch(/1 To start/)
  expect(read(state, { storeId: 'other' })).toContain('All caught up')
  const served = run(
    state,
    command('kitchen.status', { id: slip(state, 1).id, status: 'ready' }),
    command('kitchen.status', { id: slip(state, 1).id, status: 'served' }),
  )
  // An inactive station gets its tab from its open slips, and serving slip 1 leaves none. With
  // `history`, the served slip is still listed under `all`.
  expect(read(served)).not.toContain('Beach bar')
  expect(read(served, { history: true })).toContain('Served')
})

test('open orders show the table to which their guests moved, and allergies that were added later', () => {
  const other = command('ticket.save', { id: 't5', name: 'Table 5', lines: [coffee(2)] })
  const join = command('ticket.merge', { ids: ['t5', 't4'], targetId: 't5' })
  // Adds the allergy after the slip was sent. Nothing is sent after the merge either, so the card
  // has to look at the order as it is now.
  const tell = (state: State) => {
    const [ticket] = state.tickets
    return { ...state, tickets: [{ ...ticket, ext: { production: { allergens: ['nuts'] } } }] } as unknown as State
  }
  const state = tell(run(shop(), save(1), send('kitchen'), other, join))
  expect(read(state)).toMatch(/Table 5New.*MOVED: Table 4 → Table 5.*ALLERGY · Tree nuts/)
})

test('orders from earlier days are listed last, and can be marked as served together', () => {
  const ordered = (id: string, at: string) => [
    command('ticket.save', { id, name: id, lines: [coffee(1)] }, { at }),
    command('kitchen.send', { ticketId: id }, { at }),
  ]
  const midnight = '2026-03-02T16:00:00.000Z'
  // Late is ten minutes older than the time of the board and still counts as current. Only Lunch
  // is listed as earlier, and `kitchen.clear` draws the same line.
  const orders = [...ordered('Lunch', NOON), ...ordered('Late', '2026-03-02T15:50:00.000Z')]
  const state = run(shop(), ...orders, ...ordered('Early', midnight))
  const board = read(state, { now: midnight })
  expect(board).toMatch(/2 To start.*Late.*Early.*Mark all as served1 order from earlier days.*Lunch/)
  const cleared = run(state, command('kitchen.clear', { storeId: 'main' }, { at: midnight }))
  expect(cleared.kitchenOrders.map(({ status }) => status)).toEqual(['served', 'new', 'new'])
})

test('a slip with many dishes gets a column of its own', () => {
  const [order] = run(shop(), save(1), send('kitchen')).kitchenOrders as [KitchenOrder]
  const dishes = (id: string, count: number) => ({ ...order, id, lines: Array(count).fill(order.lines[0]) })
  const slips = [dishes('party', 60), ...['a', 'b', 'c', 'd'].map((id) => dishes(id, 2))]
  const columns = (width: number) =>
    slipColumns(slips, countColumns(width)).map((column) => column.map(({ id }) => id).join(''))
  // The widths give one, two and three columns. With three, the 60 dishes take the first, and the
  // short slips alternate between the others: a and c, b and d.
  expect([columns(390), columns(820), columns(1280)]).toEqual([['partyabcd'], ['party', 'abcd'], ['party', 'ac', 'bd']])
})

test('a slip names the reason for a cancelled dish in the language of the device that shows it', () => {
  const state = run(shop(), save(1), send('kitchen'))
  const cancel: KitchenOrder = {
    ...slip(state, 0),
    kind: 'cancel',
    reasonId: 'void-unavailable',
    reason: 'Sudah habis',
  }
  // A known `reasonId` decides the text, so the words saved with the slip aren't used. Without an
  // id, they are printed as they stand.
  expect(kitchenPrintDocument(state, cancel).text).toContain('*** CANCELLED · Reason: No longer available ***')
  const typed = { ...cancel, reasonId: null }
  expect(kitchenPrintDocument(state, typed).text).toContain('*** CANCELLED · Reason: Sudah habis ***')
})

test('a message to a station names no dining option', () => {
  const state = run(shop(), save(1), send('kitchen'))
  const message: KitchenOrder = { ...slip(state, 0), kind: 'message', text: 'Hurry', lines: [], diningOption: '' }
  // A message has no lines, and `every` is true for an empty list. The check of `lines.length` in
  // `renderKitchen` keeps the message from being hidden.
  const board = read({ ...state, kitchenOrders: [message] })
  expect(board).toMatch(/MESSAGE ?Hurry/)
  expect(`${board}${kitchenPrintDocument(state, message).text}`).not.toContain('Takeaway')
})

test('a printed slip shows allergies, table moves and delivery platforms above its dishes', () => {
  const state = run(shop(), save(1), send('kitchen'))
  const plain = slip(state, 0)
  // Applies to every slip from here on, not just to `moved`, so it has to be undone with `null` at
  // the end.
  bindKitchenOrderTypes(() => ({ id: 'go', name: 'GoKirim', kind: 'platform' }))
  const moved: KitchenOrder = {
    ...plain,
    kind: 'move',
    previousTicketName: 'Table 1',
    allergy: { allergens: ['peanuts'], note: 'Severe' },
  }
  const { text } = kitchenPrintDocument(state, moved)
  for (const band of ['*** GOKIRIM ***', '*** MOVED: Table 1 → Table 4 ***', '!!! ALLERGY · Peanuts · Severe !!!']) {
    expect(text).toContain(band)
  }
  // What they order there tells it as well: the move itself sends no slip.
  expect(kitchenPrintDocument(state, { ...moved, kind: 'items' }).text).toContain('*** MOVED: Table 1 → Table 4 ***')
  const { text: cancelled } = kitchenPrintDocument(state, { ...moved, kind: 'cancel', reason: 'Cold' })
  expect(cancelled).toContain('*** CANCELLED · Reason: Cold · MOVED: Table 1 → Table 4 ***')
  bindKitchenOrderTypes(null)
  expect(kitchenPrintDocument(state, plain).text).not.toContain('***')
})
