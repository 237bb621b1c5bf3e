/*
 * Plays commands on a small shop and checks which slips the stations get, and which sends are
 * refused. `run` applies commands in order and returns the resulting state, so one state such as
 * `sent` can be the start of several outcomes. Most tests save ticket `t1`, send it, change it and
 * send again, then compare the new slips as short texts. The order of commands matters in each
 * test, as does the number of slips that came before, since expectations skip those by index.
 */
import { expect, test } from 'vitest'
import type { State } from '../../state/model.ts'
import { command, item, NOON, refusal, run, shop } from '../../testing/shop.ts'
import { dishesNotMade } from '../../tickets/not-made.ts'
import { unavailableLines } from '../../tickets/ran-out.ts'
import { findStruckOut } from '../../tickets/struck-out.ts'
import { planSend } from './plan.ts'
import { unsentDishes } from './unsent.ts'

/**
 * The three dishes cover the three kinds of route: tea has its own list, bread has an empty one
 * and is served directly, and soup has none here, so it ends at the default station. `more` is
 * spread last: an `items` list given there replaces all three dishes instead of adding to them.
 */
const kitchen = (config: object = {}, more: Partial<State> = {}): State =>
  shop({
    settings: { plugins: { production: { enabled: true, config } } } as unknown as State['settings'],
    items: [
      item('soup', 30_000, { allergens: ['peanuts', 'milk'] }),
      item('tea', 15_000, { ext: { production: { stationIds: ['bar'] } } }),
      item('bread', 5_000, { ext: { production: { stationIds: [] } } }),
    ],
    stations: [
      { id: 'kitchen', name: 'Kitchen', active: true },
      { id: 'bar', name: 'Bar', active: true, copies: 2 },
      { id: 'pass', name: 'Pass', active: true, kind: 'expo' },
    ],
    ...more,
  })
/**
 * The item's id doubles as the line's id, so tests can name a line in `hold`, `lineIds` or
 * `changedFrom`. Listing one item twice would give two lines the same id.
 */
const lines = (...order: [string, number][]) => order.map(([itemId, quantity]) => ({ id: itemId, itemId, quantity }))
/**
 * Takes the whole ticket each time. A dish that has a lower quantity than before, or is left out,
 * counts as voided, which is why a reason is sent along.
 */
const save = (...order: [string, number][]) =>
  command('ticket.save', { id: 't1', name: 'T1', lines: lines(...order), voidReason: { reason: 'Mistake' } })
/**
 * The fixed command id makes slip ids predictable, such as `send:kitchen`. Use it for the first
 * send of a state, and `resend` for later ones, as their slips need other ids.
 */
const send = (data: object = {}) => command('production.send', { ticketId: 't1', ...data }, { id: 'send' })
const resend = (data: object = {}) => command('production.send', { ticketId: 't1', ...data })
/**
 * `from` skips slips of earlier steps. A first send to kitchen, bar and pass writes three, so 3
 * shows what came after it.
 */
const slipTexts = ({ kitchenOrders }: State, from = 0) =>
  kitchenOrders.slice(from).map((slip) => {
    // A slip without lines gives just its station and kind, such as `kitchen move`.
    return [slip.stationId, slip.kind, ...slip.lines.map((line) => `${line.quantity} ${line.name}`)].join(' ')
  })

test('sending a ticket gives each station its own dishes, and the pass all of them', () => {
  const state = run(
    kitchen(),
    save(['soup', 2], ['tea', 1], ['bread', 3]),
    send({ allergy: { allergens: ['peanuts'] } }),
  )
  // Bread appears nowhere, not even at the pass, because no station prepares it.
  expect(slipTexts(state)).toEqual(['kitchen items 2 soup', 'bar items 1 tea', 'pass expo 2 soup 1 tea'])
  const [soup, tea, pass] = state.kitchenOrders
  expect(soup).toMatchObject({ id: 'send:kitchen', sendId: 'send', allergy: { allergens: ['peanuts'], note: '' } })
  // Soup contains peanuts and milk, but its line names just the peanuts that the guest can't have.
  // The 2 copies come from the bar's own record, and the pass is told which station makes each
  // dish.
  expect([soup?.lines[0]?.allergens, tea?.copies, pass?.lines[1]?.stationName]).toEqual([['peanuts'], 2, 'Bar'])
  expect(refusal(() => run(state, resend()))).toContain('KITCHEN_NO_CHANGES')
  // The codes differ: above, the stations already have everything; here, no dish has a station at
  // all.
  expect(refusal(() => run(kitchen(), save(['bread', 1]), send()))).toContain('KITCHEN_NOTHING_TO_SEND')
})

test('cancelling a dish at the pass doesn’t report it as not made', () => {
  const state = run(kitchen(), save(['soup', 2], ['tea', 1]), send())
  const pass = state.kitchenOrders.at(-1)
  const without = run(state, command('kitchen.cancel', { id: pass?.id, keys: [pass?.lines[0]?.key] }))
  // The pass had one slip with both dishes. Cancelling the key of the soup leaves two: one for the
  // tea, and one for the soup.
  expect(slipTexts(without, 2)).toEqual(['pass expo 1 tea', 'pass expo 2 soup'])
  // The slips of the kitchen and the bar still stand, so the soup is still being made.
  expect(dishesNotMade(without, 'main', NOON)).toEqual([])
})

test.each(['all', 'changes'])('a removed dish is struck out once on the slip of the pass (mode: %s)', (mode) => {
  const { kitchenOrders } = run(
    kitchen(),
    save(['soup', 2], ['tea', 1]),
    send(),
    save(['soup', 1], ['tea', 1]),
    resend({ mode }),
  )
  const off = findStruckOut(kitchenOrders)
  // `find` takes the first slip of the pass, which lists 2 soup and 1 tea. Going from 2 soup to 1
  // strikes out 1; counting the same change twice would give 2.
  const pass = kitchenOrders.find(({ kind }) => kind === 'expo')
  expect(pass?.lines.map(off.quantityOf)).toEqual([1, 0])
})

test('held dishes are sent when they are released, and others aren’t sent again', () => {
  const waiting = run(kitchen(), save(['soup', 2], ['tea', 1]), send({ hold: ['soup'] }))
  // The kitchen gets no slip at all: a held line orders nothing new, and the station had no soup
  // before that it could keep.
  expect(slipTexts(waiting)).toEqual(['bar items 1 tea', 'pass expo 1 tea'])
  const released = run(waiting, command('production.release', { ticketId: 't1' }))
  expect(slipTexts(released, 2)).toEqual(['kitchen items 2 soup', 'pass expo 2 soup'])
  // After the release nothing is held any more, so naming the soup line again is refused.
  expect(refusal(() => run(released, command('production.release', { ticketId: 't1', lineIds: ['soup'] })))).toContain(
    'KITCHEN_RELEASE_INVALID',
  )
})

test('a late change from an offline phone keeps held dishes and allergies that were set meanwhile', () => {
  const later = { at: '2026-03-02T04:05:00.000Z' }
  const waits = { ...send({ hold: ['soup'], allergy: { allergens: ['peanuts'] } }), ...later }
  const changed = save(['soup', 2], ['tea', 2])
  // The late save carries an empty `ext`, as its phone knew neither the hold nor the allergy.
  // Taken literally, it would erase what the send before it had stored.
  const late = { ...changed, data: { ...changed.data, ext: {} } }
  const state = run(kitchen(), save(['soup', 2], ['tea', 1]), waits, late)
  // Tea grew from 1 to 2, so 1 more is sent. Soup is absent, which shows that the hold survived.
  expect(slipTexts(run(state, resend()), 2)).toEqual(['bar items 1 tea', 'pass expo 1 tea'])
  expect(state.tickets[0]?.ext).toEqual({ production: { allergens: ['peanuts'] } })
})

/**
 * The other id and the note make this a line of its own, apart from the tea that the offline till
 * knows.
 */
const hot = [{ id: 'new', itemId: 'tea', quantity: 3, note: 'Hot' }]
const add = command('ticket.lines.add', { id: 't1', lines: hot })
const instead = command('ticket.save', { id: 't1', lines: hot })
/**
 * Bread goes to no station, so this second ticket adds nothing to the expected dishes.
 */
const other = command('ticket.save', { id: 't2', name: 'T2', lines: lines(['bread', 1]) })
const apart = command('ticket.split', { id: 't1', newId: 't2', lineIds: ['tea'] })
/**
 * The target is `t2`, so `t1` is gone when the late send asks for it. Its dishes must be found in
 * the other ticket.
 */
const join = command('ticket.merge', { ids: ['t2', 't1'], targetId: 't2' })
/**
 * This is itself a send: the kitchen gets its 2 soup here, which is why the late send has just the
 * tea left to ask for.
 */
const stop = send({ hold: ['tea'] })
// Each row holds the commands that came in between, the dishes that the late send asks for, and
// those that a normal send of every ticket asks for afterwards. If all dishes were replaced, the
// late send asks for none, since its lines no longer exist, and the 3 new teas follow in the
// second step.
test.each([
  ['another till added dishes', [add], ['2 soup', '1 tea'], ['3 tea']],
  ['the ticket was split', [apart], ['2 soup', '1 tea'], []],
  ['another till replaced all dishes', [instead], [], ['3 tea']],
  ['the ticket was merged into another', [other, join], ['2 soup', '1 tea'], []],
  ['another till held a dish', [stop], ['1 tea'], []],
])('an offline till sends only dishes that are still due, after %s', (_name, meanwhile, late, next) => {
  // What the offline till had on its screen when it sent: 2 soup and 1 tea.
  const known = ['soup', 'tea'].map((id) => ({ id, quantity: id === 'soup' ? 2 : 1 }))
  // Slips of the pass are left out, as they would list the same dishes a second time.
  const asked = ({ kitchenOrders }: State, from: State) =>
    kitchenOrders
      .slice(from.kitchenOrders.length)
      .flatMap((slip) => (slip.kind === 'expo' ? [] : slip.lines.map((line) => `${line.quantity} ${line.name}`)))
  const sendIn = (state: State, data: object) => {
    // Built once, so that the trial run and the real one use the same command. A refusal with a
    // `KITCHEN` code counts as nothing to send and leaves the state as it was; any other error
    // surfaces in the second run and fails the test.
    const order = resend(data)
    return refusal(() => run(state, order)).startsWith('KITCHEN') ? state : run(state, order)
  }
  const before = run(kitchen(), save(['soup', 2], ['tea', 1]), ...meanwhile)
  const sent = sendIn(before, { changedFrom: { lines: known } })
  expect(asked(sent, before)).toEqual(late)
  // Sends every ticket that is left, each on top of the state that the one before it produced.
  const all = sent.tickets.reduce((state, { id }) => sendIn(state, { ticketId: id }), sent)
  expect(asked(all, sent)).toEqual(next)
  // Slip ids are built from the command and the station, so two slips for one station from one
  // command would clash.
  expect(new Set(all.kitchenOrders.map(({ id }) => id)).size).toBe(all.kitchenOrders.length)
})

test('dishes of tables that only an offline till had merged are sent from their own ticket', () => {
  const meanwhile = command('ticket.delete', { id: 't1', voidReason: { reason: 'Left' } })
  const apart = command('ticket.save', { id: 't2', name: 'T2', lines: lines(['tea', 1]) })
  // The send names `t1`, which has been deleted in between. `joined` leads it to `t2`, where the
  // tea still stands. The soup isn't in the known lines and went with its ticket.
  const late = resend({ changedFrom: { lines: [{ id: 'tea', quantity: 1 }], joined: ['t2'] } })
  expect(slipTexts(run(kitchen(), save(['soup', 1]), apart, meanwhile, late))).toEqual([
    'bar items 1 tea',
    'pass expo 1 tea',
  ])
})

test('an item that was switched off doesn’t block sending other dishes', () => {
  const off = command('entity.upsert', { id: 'soup', active: false }, { entity: 'items' })
  const add = (itemId: string) => command('ticket.lines.add', { id: 't1', lines: [{ itemId, quantity: 1 }] })
  // The kitchen already has the 2 soup, so the difference for it is 0 and the check for dishes on
  // sale has no soup to refuse.
  const state = run(kitchen(), save(['soup', 2]), send(), off, add('tea'), resend())
  expect(slipTexts(state, 2)).toEqual(['bar items 1 tea', 'pass expo 1 tea'])
  // Here the soup was never sent, so it is a new dish and the whole send is refused.
  expect(refusal(() => run(kitchen(), save(['soup', 1]), off, send()))).toContain('KITCHEN_ITEM_UNAVAILABLE')

  // A till without its network sent it without knowing: it waits, and goes out once it is on sale again.
  const late = (...ids: string[]) => resend({ changedFrom: { lines: ids.map((id) => ({ id, quantity: 1 })) } })
  // The tea goes out at once, while the soup is put on hold instead of blocking it.
  const sent = run(kitchen(), save(['soup', 1], ['tea', 1]), off, late('soup', 'tea'))
  expect(slipTexts(sent)).toEqual(['bar items 1 tea', 'pass expo 1 tea'])
  const on = command('entity.upsert', { id: 'soup', active: true }, { entity: 'items' })
  const released = run(sent, on, command('production.release', { ticketId: 't1' }))
  expect(slipTexts(released, 2)).toEqual(['kitchen items 1 soup', 'pass expo 1 soup'])
  // With the soup alone there is nothing left to send, so the till gets a refusal even though it
  // was offline.
  expect(refusal(() => run(kitchen(), save(['soup', 1]), off, late('soup')))).toContain('KITCHEN_ITEM_UNAVAILABLE')
})

test('voiding the sale of a split ticket cancels only its dishes that are not ready', () => {
  const served = (id: string) => command('kitchen.status', { id, status: 'ready' })
  // Leaves 1 of the 3 soups on `t1`. The other 2 and the tea go to `t2`.
  const split = command('ticket.split', {
    id: 't1',
    newId: 't2',
    lines: [
      { lineId: 'soup', quantity: 2 },
      { lineId: 'tea', quantity: 1 },
    ],
  })
  const pay = command('sale.complete', {
    id: 's',
    ticketId: 't2',
    lines: lines(['soup', 2], ['tea', 1]),
    payments: [{ methodId: 'cash', amount: 75_000 }],
  })
  const refund = {
    saleId: 's',
    void: true,
    lines: [1, 2].map((lineId) => ({ lineId, quantity: lineId === 1 ? 2 : 1 })),
    reason: 'Left',
  }
  const paid = run(kitchen(), save(['soup', 3], ['tea', 1]), send(), split, served('send:bar'), pay)
  const voided = run(paid, command('sale.refund', refund))
  // The bar's slip was marked ready, so the tea isn't cancelled. Of the 3 soups that the kitchen
  // has, 2 belong to the voided sale and 1 stays for `t1`.
  expect(slipTexts(voided, 3)).toEqual(['kitchen cancel -2 soup'])
  // The cancelled soups must not look as if they were due again for the ticket that they were
  // split from.
  expect(refusal(() => run(voided, resend()))).toContain('KITCHEN_NO_CHANGES')
})

test('sending changes cancels removed dishes with their reason, but sends no added ones', () => {
  const sent = run(kitchen(), save(['soup', 2], ['tea', 1]), send())
  const fewer = run(sent, save(['soup', 1], ['tea', 2]), resend({ mode: 'changes' }))
  // Soup went from 2 to 1 and that 1 was voided, so it is cancelled. Tea went from 1 to 2: nothing
  // of it is gone, and this mode doesn't order the added one.
  expect(slipTexts(fewer, 3)).toEqual(['kitchen cancel -1 soup'])
  expect(fewer.kitchenOrders.at(-1)).toMatchObject({ reason: 'Mistake', snapshot: [{ quantity: 1 }] })

  const gone = run(
    sent,
    command('ticket.delete', { id: 't1', voidReason: { reason: 'Left' } }),
    resend({ mode: 'changes' }),
  )
  // The ticket no longer exists, so the plan starts from its last slip with no lines. Since the
  // void is of the whole ticket, everything that the stations had is cancelled.
  expect(slipTexts(gone, 3)).toEqual(['kitchen cancel -2 soup', 'bar cancel -1 tea'])
})

test('a removed dish is cancelled once, also by a phone whose clock is behind', () => {
  const later = { at: '2026-03-02T04:05:00.000Z' }
  const sent = run(kitchen(), save(['soup', 3]), { ...send(), ...later })
  // This time lies before the 04:05 of the first send. A void can therefore look older than the
  // slip that it corrects, and filtering by time alone would lose it.
  const changes = { ...resend({ mode: 'changes' }), at: '2026-03-02T04:00:01.000Z' }
  const fewer = run(sent, save(['soup', 2]), changes)
  // Voided 1, cancelled 0 so far: 1 is still unreported, whatever the clocks say.
  expect(slipTexts(fewer, 2)).toEqual(['kitchen cancel -1 soup'])
  expect(fewer.kitchenOrders.at(-1)?.reason).toBe('Mistake')

  // Another note makes it another line: the cook has the dish already, and nothing was voided.
  const hot = command('ticket.save', { id: 't1', name: 'T1', lines: [{ itemId: 'soup', quantity: 2, note: 'Hot' }] })
  // The plain soup is gone from the ticket, so 2 of it look removed. But the 1 that was voided has
  // been cancelled already, which leaves 0 to cancel.
  expect(refusal(() => run(fewer, hot, resend({ mode: 'changes' })))).toContain('KITCHEN_NO_CHANGES')
})

test('voiding a dish cancels all its options at the station that prepares them', () => {
  // Both option groups belong to the bar, while the steak itself has no route and goes to the
  // default station. One steak thus becomes three parts.
  const modifierGroups = ['side', 'sauce'].map((id) => {
    return { id, name: id, min: 0, max: 1, stationIds: ['bar'], options: [{ id: `${id}-1`, name: id, price: 0 }] }
  })
  const items = [item('steak', 90_000, { modifierGroupIds: ['side', 'sauce'] }), item('tea', 15_000)]
  const steak = { itemId: 'steak', quantity: 1, modifierIds: ['side-1', 'sauce-1'] }
  const shown = kitchen({}, { items, modifierGroups })
  const sent = run(
    shown,
    command('ticket.save', { id: 't1', lines: [{ itemId: 'tea', quantity: 1 }, steak] }),
    send(),
    save(['tea', 1]),
    resend({ mode: 'changes' }),
  )
  // Both options carry the name of their dish, hence the same text twice. Each set of options has
  // its own budget of voids: a shared one of 1 would be used up by the first option and leave the
  // second uncancelled.
  expect(slipTexts(sent, 3)).toEqual(['kitchen cancel -1 steak', 'bar cancel -1 steak -1 steak'])

  // Also where a plain one is paid.
  const two = run(shown, command('ticket.save', { id: 't1', lines: [{ itemId: 'steak', quantity: 1 }, steak] }), send())
  const payments = [{ methodId: 'cash', amount: 90_000 }]
  const bill = { ticketId: 't1', lines: [{ itemId: 'steak', quantity: 1 }], payments, voidReason: { reason: 'Cold' } }
  const paid = run(two, command('sale.complete', bill), resend({ mode: 'changes' }))
  // Both steaks are the same item, but just the one with options was dropped from the bill. The
  // kitchen keeps the plain one, and the bar loses both of its parts.
  expect(slipTexts(paid, 3)).toEqual(['kitchen cancel -1 steak', 'bar cancel -1 steak -1 steak'])
})

test('paying a ticket without one of its dishes cancels only this dish', () => {
  const sent = run(kitchen(), save(['soup', 2], ['tea', 1]), send())
  const bill = {
    id: 's1',
    ticketId: 't1',
    lines: lines(['soup', 1], ['tea', 1]),
    expectedVersion: sent.tickets[0]?.version,
  }
  const payments = [{ methodId: 'cash', amount: 45_000 }]
  const paid = run(sent, command('sale.complete', { ...bill, payments, voidReason: { reason: 'Cold' } }))
  // After payment the ticket is gone, so 2 soup and 1 tea look removed. The void allows 1 soup, so
  // just that is cancelled and the paid dishes stand.
  expect(slipTexts(run(paid, resend({ mode: 'changes' })), 3)).toEqual(['kitchen cancel -1 soup'])
})

test.each([true, false])(
  'splitting or merging tickets neither repeats nor cancels sent dishes (counters: %s)',
  (on) => {
    const split = command('ticket.split', {
      id: 't1',
      newId: 't2',
      name: 'T2',
      lines: [{ lineId: 'soup', quantity: 1 }],
    })
    const state = run(kitchen({ sentCounters: on }), save(['soup', 4]), send(), split)
    // `t1` now has 3 soups of the 4 that were sent. The fourth counts for `t2`, so it isn't
    // cancelled here.
    expect(refusal(() => run(state, resend()))).toContain('KITCHEN_NO_CHANGES')
    const moved = run(state, resend({ ticketId: 't2' }))
    // The kitchen has the soup already. It just learns the new ticket, on a slip without lines.
    expect(slipTexts(moved, 2)).toEqual(['kitchen move'])
    expect(moved.kitchenOrders.at(-1)).toMatchObject({ movedFrom: 't1', previousTicketName: 'T1' })
    const grown = run(moved, save(['soup', 4]), resend())
    // `t1` held 3 after the split, so saving 4 orders 1 more. Counting the 4 that were first sent
    // for it would order none.
    expect(slipTexts(grown, 3)).toEqual(['kitchen items 1 soup', 'pass expo 1 soup'])

    // Taken off before anybody told the stations of the merge.
    const merged = run(moved, command('ticket.merge', { ids: ['t1', 't2'], targetId: 't1' }), save(['soup', 3]))
    expect(merged.voids).toMatchObject([{ lines: [{ name: 'soup', quantity: 1 }] }])
    // The merge brings 3 and 1 together and the save leaves 3, so the void of 1 must reach the
    // kitchen although the dish arrived from `t2`.
    expect(slipTexts(run(merged, resend({ mode: 'changes' })), 3)).toEqual(['kitchen cancel -1 soup'])
    const gone = run(merged, command('ticket.delete', { id: 't1', voidReason: { reason: 'Left' } }))
    // The 1 that was voided before was never reported, so it is cancelled along with the 3 that
    // were deleted.
    expect(slipTexts(run(gone, resend({ mode: 'changes' })), 3)).toEqual(['kitchen cancel -4 soup'])
  },
)

test.each([
  ['ready', 'pass expo 1 tea'],
  ['to_make', 'pass expo 1 soup 1 tea'],
])('picking up an order with the status %s sends: %s', (status, asked) => {
  const state = run(
    kitchen({}, { customers: [{ id: 'rina', name: 'Rina', active: true }] as State['customers'] }),
    command('settings.update', { orders: { enabled: true } }),
    command('engagement.save', {
      id: 'o1',
      kind: 'order',
      customerId: 'rina',
      dueAt: '2026-03-07T09:30:00.000Z',
      lines: [{ itemId: 'soup', quantity: 1 }],
    }),
    command('engagement.status', { id: 'o1', status }),
    command('sale.complete', {
      id: 's1',
      customerId: 'rina',
      engagementId: 'o1',
      payments: [{ methodId: 'cash', amount: 45_000 }],
      lines: [{ itemId: 'soup', quantity: 1, engagementLineId: 1 }, ...lines(['tea', 1])],
    }),
    command('production.send', { saleId: 's1' }),
  )
  // The last slip is that of the pass, which lists everything sent. The soup is tied to a line of
  // the order and is left out if that was ready; the tea was added at the till, so it is made in
  // both cases.
  expect(slipTexts(state).at(-1)).toBe(asked)
})

test('a counter sale is sent to the kitchen once, and slips record prints and reprints', () => {
  const payments = [{ methodId: 'cash', amount: 60_000 }]
  const sale = command('sale.complete', { id: 's1', lines: lines(['soup', 2]), payments })
  const toKitchen = () => command('production.send', { saleId: 's1' })
  // A basket keeps the menu of when it was begun: a dish may be switched off before it is paid.
  const off = command('entity.upsert', { id: 'soup', active: false }, { entity: 'items' })
  // The soup is switched off between payment and sending, yet still goes out, because the guest
  // has paid for it.
  const state = run(kitchen(), sale, off, toKitchen())
  expect(state.kitchenOrders[0]).toMatchObject({ ticketId: null, saleId: 's1', source: 'sale' })
  expect(refusal(() => run(state, toKitchen()))).toContain('KITCHEN_ALREADY_SENT')

  const text = ' Table 4 is in a hurry '
  // The bar is named twice but gets one slip, whose id `note:bar` is used below.
  const message = command('production.message', { stationIds: ['bar', 'bar'], text }, { id: 'note' })
  const orderId = 'note:bar'
  const print = (ok: boolean) =>
    command('production.printed', { orderId, ok, transport: 'tcp', error: ok ? null : 'Paper' })
  const reprint = () => command('production.reprint', { orderId })
  const done = run(state, message, print(false), print(true), print(false), reprint(), reprint())
  // One successful print is enough: the status stays `printed` although the last attempt failed.
  // Reprints count on from the first copy, so they are 2 and 3.
  expect(done.kitchenOrders.at(-1)).toMatchObject({
    text: text.trim(),
    printStatus: 'printed',
    prints: [{ error: 'Paper' }, { ok: true }, { ok: false }],
    reprints: [{ copy: 2 }, { copy: 3 }],
  })
})

test('dishes that were never sent are listed, and are sent after the ticket is paid', () => {
  const sent = run(kitchen(), save(['soup', 1], ['tea', 1], ['bread', 1]), send())
  const added = run(sent, save(['soup', 3], ['tea', 1], ['bread', 2]))
  const unsent = (state: State) => state.tickets.map((ticket) => unsentDishes(state, ticket).map(({ name }) => name))
  // The second state adds 2 soup and 1 bread. Bread isn't listed, as no station is waiting for it.
  expect([unsent(sent), unsent(added), unsent(run(added, resend()))]).toEqual([[[]], [['soup']], [[]]])
  const payments = [{ methodId: 'cash', amount: 115_000 }]
  const sale = { id: 's1', ticketId: 't1', lines: added.tickets[0]?.lines ?? [], payments }
  const paid = run(added, command('sale.complete', sale), command('production.send', { saleId: 's1' }))
  // The receipt has 3 soups and the ticket had sent 1, so 2 are due.
  expect(slipTexts(paid, 3)).toEqual(['kitchen items 2 soup', 'pass expo 2 soup'])
  const back = { saleId: 's1', lines: [{ lineId: 1, quantity: 1 }], reason: 'Left' }
  const fewer = run(added, command('sale.complete', sale), command('sale.refund', back))
  // One of the 3 soups was refunded and 1 was sent before, which leaves 1.
  expect(slipTexts(run(fewer, command('production.send', { saleId: 's1' })), 3)[0]).toBe('kitchen items 1 soup')
  const nothing = run(sent, command('sale.complete', { ...sale, lines: sent.tickets[0]?.lines ?? [] }))
  expect(refusal(() => run(nothing, command('production.send', { saleId: 's1' })))).toContain('KITCHEN_NOTHING_TO_SEND')
})

test('only the missing portions of a dish are listed as unavailable', () => {
  const portions = command('availability.portions', { storeId: 'main', itemId: 'soup', count: 2 })
  const state = run(kitchen(), portions, save(['soup', 3], ['tea', 1]))
  const due = state.tickets.flatMap((ticket) => unsentDishes(state, ticket))
  // 3 are wanted and 2 portions are left, so 1 can't be served. Tea has no count and isn't listed.
  expect(unavailableLines(state, 'main', due, NOON).map(({ name, quantity }) => `${quantity} ${name}`)).toEqual([
    '1 soup',
  ])
})

test.each([
  ['an allergy', { production: { allergens: ['milk'] } }],
  ['the table of a named ticket', { restaurant: { tableId: 'a5' } }],
])('stations are told of %s, except with a third-party server', (_case, ext) => {
  const table = { id: 'a5', name: 'Table 5', zoneId: 'room', storeId: 'main', capacity: 4, sortOrder: 0, active: true }
  const sent = run(kitchen({}, { restaurantTables: [table] }), save(['soup', 1]), send())
  // Changes `ext` directly in the state, so no dish is added or voided, and any slip can come just
  // from the header.
  const state = { ...sent, tickets: sent.tickets.map((ticket) => ({ ...ticket, ext })) }
  const toldStations = (shop: State) => planSend(shop, 't1', 'changes').slips.map(({ station }) => station.id)
  // The bar has neither dishes nor an earlier slip of this ticket, so it isn't told. With
  // `thirdParty` set, the same change plans no slip.
  expect([state, { ...state, thirdParty: true } as const].map(toldStations)).toEqual([['kitchen'], []])
})
