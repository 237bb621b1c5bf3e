/*
 * Checks when removed, cheaper or deleted dishes become voids, and for what amount. Tests build a
 * ticket by running commands in order: save, send to a station, then save, split or merge again.
 * They then either run the command that loses dishes and read `voids`, or pass the lines that
 * would remain to `kitchenVoids`, which gives the void lines without a command. One state often
 * serves as the start of several outcomes, so `run` must leave its input as it was.
 */
import { expect, test } from 'vitest'
import { sum } from '../core/money.ts'
import type { BasketLine } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { command, item, openShift, refusal, run, shop } from '../testing/shop.ts'
import { kitchenVoids } from './lost-dishes.ts'

const voidReason = { reasonId: 'void-entry-error', reason: 'Entry error' }
/**
 * Has no id unless the test gives one. Tests give ids where like lines must be told apart, or
 * where a line must be recognised after its price changed.
 */
const line = (itemId: string, quantity: number, more: Partial<BasketLine> = {}) => ({ itemId, quantity, ...more })
/**
 * Saves the full list of lines of ticket `t1`, so a line that is left out counts as removed.
 */
const save = (lines: BasketLine[], more = {}) => command('ticket.save', { id: 't1', name: 'Table 4', lines, ...more })
const send = (stationId = 'kitchen') => command('kitchen.send', { ticketId: 't1', stationId })

/**
 * Builds a set menu with one step for each dish. As a step has a single default choice, basket
 * lines for it need no `choices`.
 */
const set = (id: string, price: number, dishes: string[]) =>
  item(id, price, {
    menu: {
      allocation: 'list',
      steps: dishes.map((itemId) => ({
        id: itemId,
        name: itemId,
        min: 1,
        max: 1,
        choices: [{ itemId, supplement: 0, isDefault: true }],
      })),
    },
  })

/**
 * Amounts in the tests follow from these prices. A coffee with a shot is 30,000, the same as a
 * cake or a pie. `break` costs 45,000, less than its dishes by themselves (55,000), so a void
 * shows whether the menu or its dishes were counted. `open` takes its price from the basket line.
 */
const cafe = () =>
  shop({
    items: [
      item('coffee', 25_000, { modifiers: [{ id: 'shot', name: 'Shot', price: 5_000 }] }),
      item('cake', 30_000),
      item('pie', 30_000),
      item('open', 0, { variablePrice: true }),
      set('break', 45_000, ['coffee', 'cake']),
      set('treat', 50_000, ['coffee', 'pie']),
    ],
  })

/**
 * In both cases the kitchen has seen a coffee that isn't line `c`: inside a set menu, or as one of
 * two of which one was voided.
 */
const [coffee, breakfast] = [line('coffee', 1, { id: 'a' }), line('break', 1, { id: 'b' })]
test.each([
  ['the same dish was sent in a set menu', [save([breakfast]), send()], [breakfast]],
  [
    'the same dish was sent and removed before',
    [save([{ ...coffee, quantity: 2 }]), send(), save([coffee], { voidReason })],
    [coffee],
  ],
])('a third-party server needs a reason to remove an unsent dish if %s', (_case, made, left) => {
  const ordered = run(cafe(), ...made, save([...left, line('coffee', 1, { id: 'c' })]))
  // Leaves out line `c`, which came after the slip, and gives no reason. The two states below
  // differ only in `thirdParty`, so that flag alone decides whether the save is refused.
  const takeOff = (state: State) => refusal(() => run(state, save(left)))
  expect(takeOff({ ...ordered, thirdParty: true })).toContain('REASON_REQUIRED')
  expect(takeOff(ordered)).toContain('passed')
})

test('removing a sent dish needs a reason, and is recorded as a void once', () => {
  const shots = { modifierIds: ['shot'] }
  // Goes to two stations, yet the removal below must give one void: 2 coffees with a shot at
  // 30,000 are 60,000.
  const sent = run(cafe(), save([line('coffee', 3, shots), line('cake', 1)]), send('kitchen'), send('bar'))
  const fewer = [line('coffee', 1, shots), line('cake', 1)]
  expect(refusal(() => run(sent, save(fewer)))).toBe('REASON_REQUIRED: data.voidReason: a void reason is required')
  const reduced = run(sent, save(fewer, { voidReason }))
  expect(reduced.voids).toMatchObject([
    {
      kind: 'line',
      ticketName: 'Table 4',
      sent: true,
      amount: 60_000,
      lines: [{ itemId: 'coffee', name: 'coffee', quantity: 2, amount: 60_000 }],
      ...voidReason,
    },
  ])
  // `reduced` already lacks the two coffees, so saving the same lines again needs no reason and
  // adds no row.
  expect(run(reduced, save(fewer)).voids).toHaveLength(1)

  // Each is worth what it cost, whatever else is called the same.
  const [plain, strong] = [line('coffee', 1, { id: 'a' }), line('coffee', 1, { id: 'b', ...shots })]
  // Sends both coffees, keeps only the given lines and returns the amount of the first void.
  const gone = (...left: BasketLine[]) =>
    run(cafe(), save([plain, strong]), send(), save(left, { voidReason })).voids[0]?.amount
  // Keeping the plain one loses 30,000, keeping the strong one loses 25,000, and keeping neither
  // loses 55,000.
  expect([gone(plain), gone(strong), gone(line('cake', 1))]).toEqual([30_000, 25_000, 55_000])

  // Pays for the cake alone. The coffee with a shot that was still on the ticket becomes the
  // second void, after the one from the save.
  const payments = [{ methodId: 'cash', amount: 30_000 }]
  const sale = command('sale.complete', { ticketId: 't1', lines: [line('cake', 1)], payments, voidReason })
  expect(run(reduced, sale).voids[1]).toMatchObject({ kind: 'line', amount: 30_000, lines: [{ quantity: 1 }] })
})

test('making a sent dish cheaper is a void of the price difference', () => {
  const shot = line('coffee', 1, { id: 'a', modifierIds: ['shot'] })
  const dear = line('open', 1, { id: 'b', price: 80_000 })
  // The shot is chosen inside the menu and adds its 5,000 to the 45,000, so this line is worth
  // 50,000.
  const lunch = line('break', 1, { id: 'c', choices: [{ stepId: 'coffee', itemId: 'coffee', modifierIds: ['shot'] }] })
  const sent = run(cafe(), save([shot, dear, lunch]), send())
  // A quantity of 0 means that the dish stayed and only its price fell; the amount is then the
  // difference.
  const lost = (...next: BasketLine[]) =>
    kitchenVoids(sent, sent.tickets[0]!, next).map((row) => [row.name, row.quantity, row.amount])
  const plain = { modifierIds: [] }
  const cheaper = [
    ['coffee', 0, 5_000],
    ['open', 0, 79_000],
  ]
  // The coffee falls from 30,000 to 25,000 and the open dish from 80,000 to 1,000.
  expect(lost({ ...shot, ...plain }, { ...dear, price: 1_000 }, lunch)).toEqual(cheaper)
  // Others of the same name took their place.
  expect(lost(lunch, line('coffee', 1), line('open', 1, { price: 1_000 }))).toEqual(cheaper)
  // Takes the shot out of the menu's choice and leaves the dish itself, so only 5,000 is lost.
  const choices = lunch.choices!.map((pick) => ({ ...pick, ...plain }))
  expect(lost(shot, dear, { ...lunch, choices })).toEqual([['coffee', 0, 5_000]])
  // With the whole line gone, the menu is void at its full price, including the shot.
  expect(lost(shot, dear)).toEqual([['break', 1, 50_000]])
  // Only their places and notes changed.
  expect(lost(lunch, { ...dear, id: 'd', note: 'Well done' }, { ...shot, id: 'e' })).toEqual([])

  // What no station had yet may go as it came.
  const two = run(cafe(), save([line('coffee', 1)]), send(), save([line('coffee', 1), shot]))
  expect(kitchenVoids(two, two.tickets[0]!, [line('coffee', 1)])).toEqual([])
})

test('after random changes, the full price of sent dishes is either charged or void', () => {
  // A fixed start makes the rounds the same on each run, so a failure can be repeated.
  let seed = 7
  const upTo = (count: number) => {
    // The product stays far below the largest exact integer of a number, so no digits are lost.
    // The first step gives 7 × 48,271 = 337,897, and `upTo(3)` then returns 1.
    seed = (seed * 48_271) % 2_147_483_647
    return seed % count
  }
  const random = (id: string): BasketLine => {
    const quantity = 1 + upTo(3)
    // Drawn even when the line turns out to be a coffee, which ignores it. Moving this call
    // changes the sequence for the lines that follow.
    const price = (1 + upTo(4)) * 20_000
    if (upTo(2)) return line('open', quantity, { id, price })
    return line('coffee', quantity, { id, modifierIds: upTo(2) ? ['shot'] : [] })
  }
  // Lists one price for each piece of a dish, dearest first. Two at 60,000 and one at 20,000 give
  // 60,000, 60,000, 20,000.
  const worth = (lines: readonly BasketLine[], dish: string) =>
    lines
      .filter(({ itemId }) => itemId === dish)
      .flatMap(({ quantity, price, modifierIds }) =>
        Array<number>(quantity).fill(price ?? (modifierIds?.length ? 30_000 : 25_000)),
      )
      .sort((a, b) => b - a)

  for (let table = 0; table < 60; table++) {
    const served = ['a', 'b', 'c'].map(random)
    // What came after the slip goes again, whatever it cost.
    const state = run(cafe(), save(served), send(), save([...served, random('later')]))
    // Some stay, in another order; others come in their place.
    const next = [...served.filter(() => upTo(2)), random('d'), random('e')].reverse()
    // Works out the expected loss without `kitchenVoids`: the dearest served piece is paired with
    // the dearest that remains, and so on. If 80,000 and 40,000 were served and one at 60,000
    // remains, the loss is 20,000 + 40,000. A dearer replacement counts as no loss, never as a
    // credit for another piece.
    const lost = ['open', 'coffee'].flatMap((dish) => {
      const paid = worth(next, dish)
      return worth(served, dish).map((price, at) => Math.max(0, price - (paid[at] ?? 0)))
    })
    const voids = kitchenVoids(state, state.tickets[0]!, next)
    expect(sum(voids, (row) => row.amount)).toBe(sum(lost))
  }
})

test('removing an unsent dish is no void, even if the same item was sent at a lower price', () => {
  const open = (id: string, price: number, more = {}) => line('open', 1, { id, price, ...more })
  const lost = (state: State, ...next: BasketLine[]) =>
    kitchenVoids(state, state.tickets[0]!, next).map((row) => [row.quantity, row.amount])
  const fish = open('a', 30_000)
  // Only `a` at 30,000 was sent. `b` is the same item, but was added after the slip.
  const both = run(cafe(), save([fish]), send(), save([fish, open('b', 80_000)]))
  expect([lost(both, fish), lost(both, fish, open('b', 1_000))]).toEqual([[], []])
  expect(lost(both)).toEqual([[1, 30_000]])

  // Its price was put right, and goes down again.
  const dearer = run(both, save([open('a', 60_000)]))
  // A sent line that was raised to 60,000 counts as sent at that price, so going back to 30,000
  // loses 30,000.
  expect(lost(dearer, fish)).toEqual([[0, 30_000]])
  // The new one took over what the other cost.
  const swapped = run(both, save([open('a', 1_000), open('b', 30_000)]))
  // `b` at 30,000 now stands for the sent dish. What remains is `a` at 1,000, hence 29,000.
  expect(lost(swapped, open('a', 1_000))).toEqual([[0, 29_000]])
  // Both went out, and look alike on the slip.
  expect(lost(run(both, send()), fish)).toEqual([[1, 80_000]])
})

test('making a sent dish cheaper is still a void after it was split off', () => {
  const strong = line('coffee', 2, { id: 'a', modifierIds: ['shot'] })
  const split = run(
    cafe(),
    save([strong]),
    send(),
    save([{ ...strong, note: 'Hot' }, line('coffee', 1, { id: 'b' })]),
    command('ticket.split', { id: 't1', newId: 't2', lines: [{ lineId: 'a', quantity: 1 }] }),
  )
  const apart = split.tickets[1]!
  const plain = apart.lines.map((row) => ({ ...row, modifierIds: [] }))
  // The new ticket got one of the two sent coffees. Without its shot it falls from 30,000 to
  // 25,000, so it must still count as sent there.
  expect(kitchenVoids(split, apart, plain)).toMatchObject([{ quantity: 0, amount: 5_000 }])
})

/**
 * `dear` and `cheap` are the same item, so a slip can't tell them apart. Taking the wrong one for
 * the sent dish would make the void 1,000 instead of 80,000.
 */
const dear = line('open', 1, { id: 'a', price: 80_000 })
const cheap = line('open', 1, { id: 'b', price: 1_000 })
const cake = line('cake', 1, { id: 'k' })
const split = (newId: string, more: object) => command('ticket.split', { id: 't1', newId, ...more })

test.each([
  ['split off after another dish', [split('t2', { lineIds: ['k'] }), split('t3', { lineIds: ['b'] })]],
  [
    'split off after a merge',
    [
      command('ticket.save', { id: 't2', lines: [cake] }),
      command('ticket.merge', { ids: ['t1', 't2'], targetId: 't1' }),
      split('t3', { lineIds: ['t1:line3'] }),
    ],
  ],
  [
    'split off as part of its line',
    [save([dear, cake, { ...cheap, quantity: 2 }]), split('t2', { lines: [{ lineId: 'b', quantity: 1 }] })],
  ],
  [
    'split off after their prices were swapped',
    [save([{ ...dear, price: 1_000 }, cake, { ...cheap, price: 80_000 }]), split('t2', { lineIds: ['a'] })],
  ],
  [
    'paid at a till with an older copy',
    [
      command('sale.complete', {
        ticketId: 't1',
        lines: [cheap],
        payments: [{ methodId: 'cash', amount: 1_000 }],
        expectedVersion: 'older',
        changedFrom: { lines: [cheap] },
      }),
    ],
  ],
  [
    'split off while it waited for its course',
    [
      save([dear, cheap, cake, line('pie', 1)]),
      command('production.send', { ticketId: 't1', hold: ['b'] }),
      split('t2', { lineIds: ['b'] }),
    ],
  ],
])('removing a sent dish voids its full price, even if a cheaper unsent one was %s', (_name, steps) => {
  const start = cafe()
  const plugins = { production: { enabled: true, config: {} } }
  const kitchens = {
    settings: { ...start.settings, plugins },
    stations: [{ id: 'kitchen', name: 'Kitchen', active: true }],
  }
  const sent = run({ ...start, ...kitchens }, save([dear, cake]), command('production.send', { ticketId: 't1' }))
  // `cheap` is added after the slip, so it is unsent when the steps of the case begin.
  const state = run(sent, save([dear, cake, cheap]), ...steps)
  // No lines remain, so whatever still counts as sent on `t1` is lost. The ticket is found by id
  // because the steps may add others.
  const lost = kitchenVoids(state, state.tickets.find(({ id }) => id === 't1')!, [])
  // The cake was sent too and may have its own row, so only the open dish is looked up.
  expect(lost.find(({ itemId }) => itemId === 'open')?.amount).toBe(80_000)
})

// The lists are, in order, the lines that are sent, the lines saved after that, the lines that
// remain, and the expected voids as item, quantity and amount. In the last case 2 were sent, 5 are
// stored and 1 remains: one is void, not four, since three were never sent.
test.each<[string, BasketLine[], BasketLine[], BasketLine[], Array<[string, number, number]>]>([
  [
    'is a void if it was sent',
    [line('break', 1, { note: 'Warm' })],
    [line('break', 1, { note: 'Warm' })],
    [],
    [['break', 1, 45_000]],
  ],
  ['is no void if it wasn’t sent', [line('pie', 1)], [line('pie', 1), line('break', 1)], [line('pie', 1)], []],
  [
    'is no void if only another set menu with the same dish was sent',
    [line('break', 1)],
    [line('break', 1), line('treat', 1)],
    [line('break', 1)],
    [],
  ],
  [
    'is no void if only one of its dishes was sent by itself',
    [line('coffee', 1)],
    [line('coffee', 1), line('break', 1)],
    [line('coffee', 1)],
    [],
  ],
  [
    'voids only the quantity that was sent',
    [line('break', 2)],
    [line('break', 5)],
    [line('break', 1)],
    [['break', 1, 45_000]],
  ],
])('removing a set menu %s', (_name, first, stored, next, lost) => {
  const state = run(cafe(), save(first), send(), save(stored))
  const voids = kitchenVoids(state, state.tickets[0]!, next)
  expect(voids.map((row) => [row.itemId, row.quantity, row.amount])).toEqual(lost)
})

test('the void of a set menu lists the dishes that were chosen in it', () => {
  const choices = ['coffee', 'cake'].map((itemId) => ({ itemId, supplement: 0 }))
  const menu = { allocation: 'list' as const, steps: [{ id: 'one', name: 'One', min: 1, max: 1, choices }] }
  // These hide the outer `coffee` and `cake`: both are `lunch` lines, with the chosen dish as
  // their id. They cost the same, so only the choice tells which one was cancelled.
  const [coffee, cake] = ['coffee', 'cake'].map((itemId) =>
    line('lunch', 1, { id: itemId, choices: [{ stepId: 'one', itemId }] }),
  ) as [BasketLine, BasketLine]
  const start = cafe()
  const state = run(
    { ...start, items: [...start.items, item('lunch', 40_000, { menu })] },
    save([coffee, cake]),
    send(),
  )
  const cancelled = (next: BasketLine[]) =>
    kitchenVoids(state, state.tickets[0]!, next).flatMap(({ components = [] }) => components.map((row) => row.itemId))
  expect([cancelled([coffee]), cancelled([])]).toEqual([['cake'], ['coffee', 'cake']])
})

test('changing the choice in a sent set menu, or the unit of a sent drink, is a void', () => {
  const drinks = ['coffee', 'tea'].map((itemId) => ({ itemId, supplement: 0 }))
  const menu = {
    allocation: 'list' as const,
    steps: [{ id: 'drink', name: 'Drink', min: 1, max: 1, choices: drinks }],
  }
  const bucket = {
    id: 'bucket',
    name: 'Bucket',
    factor: 5,
    price: 150_000,
    sellable: true,
    purchasable: false,
    active: true,
  }
  const start = cafe()
  const items = [
    ...start.items,
    item('tea', 15_000),
    item('lunch', 40_000, { menu }),
    item('beer', 35_000, { units: [bucket] }),
  ]
  const lunch = (itemId: string) => line('lunch', 1, { id: 'l', choices: [{ stepId: 'drink', itemId }] })
  const beer = line('beer', 1, { id: 'b', unitId: 'bucket' })
  const sent = run({ ...start, items }, save([lunch('coffee'), beer]), send())
  // The slip names the unit as a variant, which sets a bucket apart from a single beer.
  expect(sent.kitchenOrders[0]?.lines.map((row) => [row.name, row.variantName])).toContainEqual(['beer', 'Bucket'])

  const lost = (next: BasketLine[]) =>
    kitchenVoids(sent, sent.tickets[0]!, next).map((row) => [row.name, row.variantName, row.quantity, row.amount])
  // The menu stays and keeps its price, so the void is the replaced coffee at its own 25,000.
  expect(lost([lunch('tea'), beer])).toEqual([['coffee', null, 1, 25_000]])
  // Another unit is another dish: the bucket is void at its full 150,000, not at the difference
  // from a single beer.
  expect(lost([lunch('coffee'), line('beer', 1, { id: 'b' })])).toEqual([['beer', 'Bucket', 1, 150_000]])
  // With the menu itself gone, it is void as one line at 40,000, and its coffee isn't listed by
  // itself.
  expect(lost([])).toEqual([
    ['beer', 'Bucket', 1, 150_000],
    ['lunch', null, 1, 40_000],
  ])
})

test('deleting a ticket needs a reason, and records all its lines as void', () => {
  const open = run(cafe(), save([line('coffee', 1), line('cake', 2), line('coffee', 1, { note: 'Hot' })]))
  expect(refusal(() => run(open, command('ticket.delete', { id: 't1' })))).toContain('REASON_REQUIRED')
  const after = run(open, command('ticket.delete', { id: 't1', voidReason }))
  expect(after.tickets).toEqual([])
  // Nothing was sent, yet the lines are recorded. The two coffees become one row despite the note
  // on one of them: 2 × 25,000 + 2 × 30,000 = 110,000.
  expect(after.voids).toMatchObject([
    { kind: 'ticket', sent: false, amount: 110_000, lines: [{ quantity: 2 }, { quantity: 2 }], shiftId: null },
  ])
})

/**
 * Ends one shift and starts the next. The last case needs the command's own time to be earlier
 * than this.
 */
const AN_HOUR_LATER = '2026-03-02T05:00:00.000Z'

test.each<[string, State['shifts'], string | null]>([
  ['the only open shift', [openShift('a', { deviceId: 'till-9' })], 'a'],
  ['the shift that its cashier opened on its till', [openShift('a'), openShift('b', { staffId: 'owner' })], 'b'],
  ['the shift of its till', [openShift('a', { deviceId: 'till-9' }), openShift('b')], 'b'],
  [
    'no shift if two other tills have one open',
    [openShift('a', { deviceId: 'till-8' }), openShift('b', { deviceId: 'till-9' })],
    null,
  ],
  [
    'the shift that was open at its time, even if it arrives in the next one',
    [openShift('a', { status: 'closed', closedAt: AN_HOUR_LATER }), openShift('b', { openedAt: AN_HOUR_LATER })],
    'a',
  ],
])('a void belongs to %s', (_name, shifts, shiftId) => {
  // The shifts are put into the state directly, so a case can combine tills, staff and times
  // without running shift commands.
  const open = run({ ...cafe(), shifts }, save([line('coffee', 1)]))
  expect(run(open, command('ticket.delete', { id: 't1', voidReason })).voids[0]?.shiftId).toBe(shiftId)
})
