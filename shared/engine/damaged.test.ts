/*
 * Sends broken data to `applyCommand` and accepts two outcomes: it returns, or it throws an
 * `EngineError`. A first pass puts each odd value in each place of small commands, and a second
 * pass damages commands drawn from a simulated shop at random. Both passes start from the same
 * frozen shop, so no command sees the effect of another, and a failure can be repeated with its
 * one command alone.
 */
import { expect, it } from 'vitest'
import { EngineError } from '../core/errors.ts'
import { clone } from '../core/json.ts'
import { rowsOf } from '../schemas/fields.ts'
import { collectionNames } from '../state/collections.ts'
import type { Command } from '../state/command.ts'
import { busyShop, type Dice, dice, nextCommand } from '../testing/random-day.ts'
import { command, deepFreeze, NOON, run } from '../testing/shop.ts'
import { nextStep, type Till } from '../testing/table-day.ts'
import { applyCommand } from './apply.ts'
import { COMMAND_TYPES } from './commands.ts'

/** Values that a broken till or an attacker may send. */
const ODD_VALUES: readonly unknown[] = [
  ...[null, true, 0, -0, -1, 0.5, 1e21, Number.MAX_SAFE_INTEGER, Number.NaN],
  ...['', 'toString', '\u0000', '2026-02-30', 'x'.repeat(100_000)],
  ...[[], [null], [[]], {}, { toString: 1 }, JSON.parse('{"__proto__":{}}')],
]

/** A valid command of each type that the simulated days below don't include. */
const SAMPLES: ReadonlyArray<readonly [type: string, data: Command['data']]> = [
  ['settings.update', { businessName: 'Warung', loyaltyRate: 1, timeZone: 'Asia/Jakarta' }],
  ['settings.chargesPreset', { mode: 'cafe', serviceChargeRate: 5, pb1Rate: 10 }],
  ['receipt.email', { saleId: 'first', to: 'ana@example.com' }],
  ['statement.email', { accountId: 'cust:budi', from: '2026-01-01', recipient: 'ana@example.com' }],
  [
    'shift.close',
    { id: 'shift-main', denominations: [{ value: 500, count: 5 }], counts: [{ methodId: 'card', actual: 5 }] },
  ],
  ['drawer.open', { origin: 'no_sale', shiftId: 'shift-main', reason: 'Change' }],
  ['stock.adjust', { itemId: 'shirt', variantId: 's', quantity: -1, reason: 'Torn' }],
  ['stock.transfer', { fromStoreId: 'main', toStoreId: 'annex', lines: [{ itemId: 'cake', quantity: 1 }] }],
  ['stock.cost.correct', { itemId: 'cake', unitCost: 55.5, reason: 'Invoice' }],
  ['plugins.enable', { id: 'production', storeId: 'main' }],
  ['plugins.configure', { id: 'production', config: { defaultStationId: 'bar' } }],
  ['availability.pause', { storeId: 'main', itemId: 'cake', until: 'endOfDay' }],
  ['availability.portions', { storeId: 'main', itemId: 'cake', count: 5 }],
  ['catalog.reorder', { target: 'items', ids: ['cake', 'coffee'] }],
  ['engagement.status', { id: 'cakes', status: 'ready' }],
  ['engagement.cancel', { id: 'cakes', outcome: 'refund', reason: 'Ill' }],
  ['production.send', { ticketId: 'table', allergy: { allergens: ['nuts'], note: 'Severe' } }],
]

const CAKE = { itemId: 'cake', quantity: 2 }
const ORDER = { id: 'cakes', kind: 'special_order', customerId: 'eve', dueAt: '2027-01-01T00:00:00.000Z' }

/** Features that the simulated day doesn't use: orders, tables and stations. */
const EXTRA_SETUP: ReadonlyArray<Parameters<typeof command>> = [
  ['plugins.enable', { id: 'production' }],
  ['plugins.enable', { id: 'restaurant' }],
  ['settings.update', { orders: { enabled: true } }],
  ['entity.upsert', { id: 'eve', name: 'Eve' }, { entity: 'customers' }],
  ['engagement.save', { ...ORDER, lines: [CAKE] }],
]

/** Commands based on an outdated copy, which contain their lines twice. */
const STALE_COPY = { lines: [{ id: 'one', itemId: 'shirt', variantId: 's', quantity: 2 }], firstIds: { one: 'one' } }
/**
 * The lines stand both in `lines` and in `changedFrom`, so that the damage reaches either copy
 * while the other stays intact. The ids match the ticket and the order that the setup creates.
 */
const LATE_SAMPLES: typeof SAMPLES = [
  [
    'engagement.save',
    { ...ORDER, lines: [{ ...CAKE, id: 1, quantity: 3, toOrder: 1 }], changedFrom: { lines: [{ ...CAKE, id: 1 }] } },
  ],
  ['ticket.split', { id: 'table', newId: 'other', lines: [{ lineId: 'one', quantity: 1 }], changedFrom: STALE_COPY }],
  ['ticket.delete', { id: 'table', voidReason: { reason: 'Left' }, changedFrom: STALE_COPY }],
]

/** Yields copies of a value with each odd value in each place. */
function* everyDamage(value: unknown): Generator<unknown> {
  // Replaces the value as a whole first, then goes into its members. The 20 odd values give 60
  // variants for `{ id, storeId }`: 20 for the object and 20 for each of its two members.
  yield* ODD_VALUES
  if (value === null || typeof value !== 'object') return
  for (const [key, member] of Object.entries(value)) {
    // A fresh clone for each variant keeps the damage to one place. `Object.assign` with an index
    // as the key also works on an array, which stays an array.
    for (const odd of everyDamage(member)) yield Object.assign(clone(value), { [key]: odd })
  }
}

/** Replaces or removes one random member. */
function damage(value: unknown, draw: Dice): unknown {
  // For an array, the keys are its indexes.
  const keys = value !== null && typeof value === 'object' ? Object.keys(value) : []
  // Ends the descent: a primitive or an empty container is always replaced, and anything else in
  // one of five cases.
  if (!keys.length || draw.chance(0.2)) return draw.pick(ODD_VALUES)
  const key = draw.pick(keys)
  const copy = clone(value) as Record<string, unknown>
  // In an array, this leaves a hole and keeps the length.
  if (draw.chance(0.1)) delete copy[key]
  else copy[key] = damage(copy[key], draw)
  // Only the members on the path to the damage differ from the original.
  return copy
}

/**
 * The remainder keeps the seed below 1e9, so the product stays an exact integer. For example, 'a'
 * gives 7 × 31 + 97 = 314.
 */
const seedFor = (type: string) => [...type].reduce((seed, letter) => (seed * 31 + letter.charCodeAt(0)) % 1e9, 7)

it('a damaged command of any type is accepted or refused with a code, and never crashes the engine', () => {
  // Draws the valid commands only. Their damage has dice of its own, further below.
  const draw = dice(5)
  const sale = command(
    'sale.complete',
    {
      id: 'first',
      lines: [{ itemId: 'coffee', quantity: 1 }],
      payments: [{ methodId: 'cash', amount: 100_000 }],
    },
    { deviceId: 'till-main' },
  )
  const table = command('ticket.save', {
    id: 'table',
    lines: [{ id: 'one', itemId: 'shirt', variantId: 's', quantity: 2 }],
  })
  // Since the shop is frozen, a handler that writes to its input throws a `TypeError`. That isn't
  // an `EngineError`, so the test fails.
  const shop = deepFreeze(run(busyShop('average'), sale, table, ...EXTRA_SETUP.map((row) => command(...row))))
  const drawer = { shiftId: 'shift-main', cash: 0, card: 0, bank: 0 }
  const till: Till = { deviceId: 'till-main', actor: 'ana', drawer, seen: shop }

  // Samples must be valid, or their refusal would hide other faults.
  const samples = [...SAMPLES, ...LATE_SAMPLES]
  // Runs outside `apply`, so here even an `EngineError` fails the test. Each sample starts from
  // `shop` itself, which is why one can split the ticket and the next delete it.
  for (const [type, data] of samples) applyCommand(shop, command(type, data))

  // Replaces only the data. The type and the other fields of the command stay valid.
  const apply = (record: Command, data: unknown) => {
    try {
      applyCommand(shop, { ...record, data })
    } catch (error) {
      // JSON writes NaN as null and -0 as 0, so the message doesn't tell these values apart.
      if (!(error instanceof EngineError)) expect.fail(`${error} after ${record.type} ${JSON.stringify(data)}`)
    }
  }
  // A type without a sample is still tried, with an id and a shop as its data.
  for (const record of [
    ...COMMAND_TYPES.map((type) => command(type, { id: 'table', storeId: 'main' })),
    ...samples.map(([type, data]) => command(type, data)),
  ]) {
    for (const data of everyDamage(record.data)) apply(record, data)
  }

  // Each type has its own random numbers, so that a new command doesn't change those of others.
  const drawnCommands = [
    ...collectionNames('writable').flatMap((entity) =>
      rowsOf(shop, entity).map((row) => command('entity.upsert', { ...row }, { entity })),
    ),
    ...Array.from({ length: 200 }, () => nextCommand(shop, draw, NOON)),
    ...Array.from({ length: 200 }, () => nextStep(till, draw, NOON)),
  ]
  // A type occurs many times here, but its dice always get the same seed, so it doesn't matter
  // that the map keeps the last ones.
  const diceByType = new Map(drawnCommands.map(({ type }) => [type, dice(seedFor(type))]))
  // The dice continue from round to round, so the same command is damaged differently each time.
  for (let round = 0; round < 8; round++) {
    for (const record of drawnCommands) apply(record, damage(record.data, diceByType.get(record.type)!))
  }
})
