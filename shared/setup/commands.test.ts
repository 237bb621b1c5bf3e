/*
 * Runs the commands that save, import and delete rows on small shops held in memory, and compares
 * the resulting lists or the text of the refusal. Commands go through run in order, so earlier
 * ones prepare the state that the last one is tested on. Many cases try to delete something that a
 * ticket, document, task or rule still refers to, and some repeat it without the reference to show
 * that it then passes. The registered plugins are shared by the tests, so they are put back after
 * each one.
 */
import { afterEach, expect, test } from 'vitest'
import { fail } from '../core/errors.ts'
import { DAY_MS } from '../core/time.ts'
import { installPlugins, registeredPlugins } from '../schemas/hooks.ts'
import { DEFAULT_ROLES } from '../schemas/role-rights.ts'
import type { Role } from '../schemas/roles.ts'
import type { State } from '../state/model.ts'
import { savedRow, upsert } from '../testing/entities.ts'
import { command, item, NOON, refusal, run, shop } from '../testing/shop.ts'

const remove = (entity: string, id: string) => command('entity.delete', { id }, { entity })
const importCommand = (entity: string, rows: unknown[]) => command('entity.import', { entity, rows })
const ids = (rows: ReadonlyArray<{ id: string }> | undefined) => rows?.map((row) => row.id)

test('saving a row keeps its time of creation, which default rows don’t have', () => {
  const later = '2026-03-03T04:00:00.000Z'
  const state = run(
    shop(),
    upsert('suppliers', { id: 'farm', name: 'Farm' }),
    upsert('suppliers', { id: 'farm' }, later),
  )
  expect(state.suppliers[0]).toMatchObject({ createdAt: NOON, updatedAt: later })
  const cash = savedRow(shop(), 'paymentMethods', { id: 'cash', name: 'Tunai' })
  expect(cash).toMatchObject({ name: 'Tunai', updatedAt: NOON })
  // cash is a default row, so saving it adds a time of change but makes up no time of creation.
  expect(cash).not.toHaveProperty('createdAt')
})

test('the first change in a list stores its default rows too', () => {
  const state = run(
    shop(),
    upsert('stations', { id: 'grill', name: 'Grill' }),
    upsert('orderTypes', { id: 'dine_in', color: 'red' }),
  )
  // Had only the new row been stored, the list would be grill alone, and kitchen and bar would be
  // lost.
  expect(ids(state.stations)).toEqual(['kitchen', 'bar', 'grill'])
  expect(ids(state.orderTypes)).toEqual(['dine_in', 'takeaway', 'delivery'])
  expect(state.orderTypes?.[0]).toMatchObject({ key: 'dine_in', color: 'red', name: '' })

  // Without its list of reasons, the shop gets a copy of the default ones at the first write: 26
  // of them and the new one make 27.
  const { reasons, promotions, ...older } = shop()
  const added = run(older as State, upsert('reasons', { id: 'rain', type: 'void', name: 'Rain' }))
  expect(added.reasons).toHaveLength(27)
})

test('an item’s opening stock may be one number, at the main store', () => {
  const apple = { id: 'apple', name: 'Apple', price: 5_000 }
  expect(savedRow(shop(), 'items', { ...apple, stock: 12 })?.stockByStore).toEqual({ main: 12 })
  // Even an empty stockByStore counts as given, so the two fields conflict.
  expect(refusal(() => savedRow(shop(), 'items', { ...apple, stock: 12, stockByStore: {} }))).toBe(
    'INVALID_STOCK: data: use either stock or stockByStore, not both',
  )
  expect(refusal(() => savedRow(shop({ stores: [] }), 'items', { ...apple, stock: 12 }))).toContain('UNKNOWN_REFERENCE')
})

test('an import is written whole or not at all', () => {
  const hot = { id: 'hot', name: 'Hot drinks' }
  const cold = { id: 'cold', name: 'Cold drinks' }
  expect(ids(run(shop(), importCommand('categories', [hot, cold])).categories)).toEqual(['hot', 'cold'])
  // In the first three cases the first row is valid and already handled when the second one fails.
  // run then returns no state, so no half import remains.
  const refused = (rows: unknown[]) => refusal(() => run(shop(), importCommand('categories', rows)))
  expect(refused([hot, hot])).toBe('DUPLICATE: Duplicate import id')
  expect(refused([hot, { id: 'cold' }])).toBe('REQUIRED_FIELD: data.name is required')
  expect(refused([hot, 'cold'])).toBe('INVALID_TYPE: data must be an object')
  // These rows have no name either, but the answer is about their number: the size is checked
  // before the first row is read. 10,001 is one above the limit.
  expect(refused(Array.from({ length: 10_001 }, (_, index) => ({ id: `c${index}` })))).toBe(
    'INVALID_ARRAY: data.rows may hold at most 10000 items',
  )
})

test.each<[name: string, record: unknown, detail: string]>([
  [
    'to write directly to the list of sales',
    upsert('sales', { id: 'x' }),
    'UNKNOWN_ENTITY: Unknown writable collection',
  ],
  [
    'to delete a row if the data has an unknown field',
    command('entity.delete', { id: 'tea', entity: 'items' }),
    'UNKNOWN_FIELD: data.entity is not a known field',
  ],
  ['to delete an unknown row', remove('items', 'x'), 'DELETE_BLOCKED: unknown items "x"'],
  ['to delete the last store', remove('stores', 'main'), 'DELETE_BLOCKED: the last store cannot be deleted'],
  ['to delete the last owner', remove('staff', 'owner'), 'DELETE_BLOCKED: the last active owner cannot be deleted'],
  [
    'to delete an ingredient of a recipe',
    remove('items', 'beans'),
    'DELETE_BLOCKED: a recipe still references this ingredient',
  ],
  [
    'to delete an item in stock',
    remove('items', 'mug'),
    'DELETE_BLOCKED: the item still has stock (adjust it to zero first)',
  ],
  [
    'to delete a category with items',
    remove('categories', 'hot'),
    'DELETE_BLOCKED: items still belong to this category',
  ],
  ['to delete a default role', remove('roles', 'cashier'), 'DELETE_BLOCKED: a seeded role cannot be deleted'],
  [
    'to delete a role that a staff member has in one store',
    remove('roles', 'host'),
    'DELETE_BLOCKED: staff members still have this role',
  ],
  [
    'to delete a default order type',
    remove('orderTypes', 'takeaway'),
    'ORDER_TYPE_IN_USE: order type "takeaway" is seeded',
  ],
])('the engine refuses %s', (_name, record, detail) => {
  // One state serves all the refusals in the table. host is held only through storeRoles, since
  // wayan's main role is cashier. beans is an ingredient of latte, and mug has 2 red and -1 blue,
  // so neither variant is at zero.
  const state = shop({
    roles: [...DEFAULT_ROLES, { ...(DEFAULT_ROLES[0] as Role), id: 'host', name: 'Host', base: 'cashier' }],
    staff: [...shop().staff, { id: 'wayan', name: 'Wayan', role: 'cashier', storeRoles: { main: 'host' } }],
    categories: [{ id: 'hot', name: 'Hot' }],
    items: [
      item('latte', 30_000, { categoryId: 'hot', components: [{ itemId: 'beans', quantity: 0.02 }] }),
      item('beans', 0),
      item('mug', 80_000, { stockByStore: { main: { red: 2, blue: -1 } } }),
    ],
  })
  expect(refusal(() => run(state, record))).toContain(detail)
})

test.each([
  ['can’t be deleted while it has open slips of today', 0, true],
  ['can be deleted if its open slips are four days old', 4, false],
])('a station %s', (_, days, stays) => {
  // The slip's age is counted back from the time that a delete command carries: 0 days gives the
  // same moment, 4 days gives 96 hours earlier.
  const { at } = remove('stations', 'bar')
  const createdAt = new Date(Date.parse(at) - days * DAY_MS).toISOString()
  const kitchenOrders = [{ id: 'k1', stationId: 'bar', status: 'new', createdAt, lines: [] }] as never
  const deleted = () => run(shop({ kitchenOrders }), remove('stations', 'bar')).stations
  if (stays) expect(refusal(deleted)).toContain('open preparation slips use this station')
  else expect(ids(deleted())).toEqual(['kitchen'])
})

test('a category can’t be deleted while a punch card or a commission rule refers to it', () => {
  // Saving the same id again with another category retargets the card, which the cases below use
  // to drop its reference to cuts.
  const card = (categoryId: string) => {
    const value = { type: 'units', units: 5, targets: { categoryIds: [categoryId] } }
    return upsert('items', { id: 'card', name: 'Card', price: 200_000, kind: 'value', trackStock: false, value })
  }
  const bought = command('sale.complete', {
    customerId: 'budi',
    lines: [{ itemId: 'card', quantity: 1 }],
    payments: [{ methodId: 'cash', amount: 200_000 }],
  })
  const rule = { id: 'r', name: 'Cuts', effectiveFrom: '2026-03-02', type: 'percent', value: 30, categoryIds: ['cuts'] }
  const earning = (active: boolean) => command('team.commission.rule', { ...rule, active })
  const state = run(
    shop(),
    command('settings.update', { prepaid: { enabled: true } }),
    upsert('customers', { id: 'budi', name: 'Budi' }),
    ...['cuts', 'hair'].map((id) => upsert('categories', { id, name: id })),
  )
  // When nothing is refused, refusal gives "passed: " and the result, so the last case also shows
  // which categories are left.
  const refusalAfter = (...before: object[]) =>
    refusal(() => ids(run(state, ...before, remove('categories', 'cuts')).categories))
  expect(refusalAfter(card('cuts'))).toContain('still pays for')
  // The customer bought the card while it paid for cuts. Pointing the card to hair later doesn't
  // change what was sold, so the deletion is still refused.
  expect(refusalAfter(card('cuts'), bought, card('hair'))).toContain('prepaid value left')
  expect(refusalAfter(earning(true))).toContain('a commission is paid')
  // Here the card was never bought and the rule was saved again as inactive, so no reference to
  // cuts is left.
  expect(refusalAfter(card('cuts'), card('hair'), earning(true), earning(false))).toBe('passed: ["hair"]')
})

test('an item can be deleted in an old shop without lists of promotions and option groups', () => {
  // This state lacks both lists, so the checks before a deletion have to cope with undefined.
  const { promotions: _promotions, modifierGroups: _groups, ...older } = shop()
  expect(ids(run(older as State, remove('items', 'tea')).items)).toEqual(['coffee'])
})

test('an item or variant can’t be deleted while an open ticket has it, even in a set menu', () => {
  const sizes = ['s', 'l'].map((id) => ({ id, name: id, price: 1 }))
  // tea is only a choice inside the line of lunch, so a check of the line's own itemId would miss
  // it.
  const line = { id: 'l1', itemId: 'lunch', quantity: 1, choices: [{ stepId: 'drink', itemId: 'tea', variantId: 's' }] }
  const tickets = [{ id: 't1', storeId: 'main', revision: 1, lines: [line] }] as State['tickets']
  const state = shop({ items: [item('lunch', 1), item('tea', 1, { variants: sizes })], tickets })
  // Saving the item with a single size deletes the other one: keep('l') drops s, which the ticket
  // has, and keep('s') drops l, which it doesn't.
  const keep = (id: string) => upsert('items', { id: 'tea', variants: sizes.filter((size) => size.id === id) })
  expect(refusal(() => run(state, remove('items', 'tea')))).toBe('DELETE_BLOCKED: open tickets contain this item')
  expect(refusal(() => run(state, keep('l')))).toBe('DELETE_BLOCKED: open tickets contain this variant')
  expect(run(state, keep('s')).items[1]?.variants).toHaveLength(1)
})

test('a customer group can’t be deleted while an open ticket uses its prices', () => {
  // The ticket has no lines, so its group alone must block the deletion.
  const tickets = [{ id: 't1', lines: [], customerGroupId: 'vip' }]
  const state = shop({ customerGroups: [{ id: 'vip', name: 'VIP' }], tickets })
  expect(refusal(() => run(state, remove('customerGroups', 'vip')))).toContain('open tickets are priced for this group')
})

test('a variant can’t be deleted while a shipment of it is under way', () => {
  const sizes = ['s', 'l'].map((id) => ({ id, name: id, price: 1 }))
  const hat = item('hat', 1, { trackStock: true, variants: sizes, stockByStore: { main: { s: 3 } } })
  const stores = ['main', 'annex'].map((id) => ({ id, name: id }))
  const lines = [{ itemId: 'hat', variantId: 's', quantity: 3 }]
  const parcel = { id: 'd1', type: 'transfer_shipment', status: 'sent', toStoreId: 'annex', lines }
  const sent = run(shop({ items: [hat], stores }), command('document.save', parcel))
  // slice(1) leaves only l, so this save deletes s, the size in the parcel.
  const removal = upsert('items', { id: 'hat', variants: sizes.slice(1) })
  expect(refusal(() => run(sent, removal))).toBe('DELETE_BLOCKED: pending documents contain this variant')
  const returned = run(sent, command('document.save', { id: 'd1', status: 'cancelled' }))
  // A request already received isn't pending, and neither is the cancelled shipment. The refusal
  // is now about stock, which shows that the documents no longer block.
  const asked = command('document.save', { ...parcel, id: 'd2', type: 'transfer_request', status: 'received' })
  expect(refusal(() => run(returned, asked, removal))).toMatch(/^VARIANT_HAS_STOCK/)
})

test('a staff member can be deleted after all their tasks are finished', () => {
  const task = { id: 't1', assignedTo: 'ana', status: 'completed' } as const
  expect(ids(run(shop({ tasks: [task] }), remove('staff', 'ana')).staff)).toEqual(['owner'])
  // The same task blocks once it is pending, so its status decides and not the assignment alone.
  expect(refusal(() => run(shop({ tasks: [{ ...task, status: 'pending' }] }), remove('staff', 'ana')))).toBe(
    'DELETE_BLOCKED: open tasks are assigned to this staff member',
  )
})

/**
 * Read while the module loads, before a test installs its own plugins. Read later, it could hold
 * the guard from the test below, and afterEach would restore that.
 */
const plugins = registeredPlugins()

afterEach(() => {
  installPlugins(plugins)
})

test('a plugin can refuse to save or delete a row with its own error code', () => {
  // For other ids this returns false, which the hooks let pass: coffee can still be deleted below.
  const guard = (_row: unknown, { id }: { id: string }) => id === 'tea' && fail('ITEM_INACTIVE')
  installPlugins([
    { id: 'guard', enabledByDefault: true, hooks: { 'entity.validate': guard, 'entity.beforeDelete': guard } },
  ])
  expect(refusal(() => savedRow(shop(), 'items', { id: 'tea', price: 1 }))).toBe('ITEM_INACTIVE')
  expect(refusal(() => run(shop(), remove('items', 'tea')))).toBe('ITEM_INACTIVE')
  expect(ids(run(shop(), remove('items', 'coffee')).items)).toEqual(['tea'])
})
