/*
 * Checks that a shop's configuration survives the trip from state to file and back. Most tests
 * start from one shared `sourceShop`: `file` exports it to a document, `configPlan` compares that
 * document with a target state, and `applyPlan` runs the resulting commands. A plan splits its
 * outcome into `commands` to run, `held` changes that wait for confirmation and `ignored` data
 * that is dropped, and `refs` flattens such rows to short strings. The usual proof of success is a
 * second plan against the new state that has nothing left to do. The last tests feed handwritten
 * documents to the plan, the diff and the validator.
 */
import { describe, expect, test } from 'vitest'
import type { State } from '../state/model.ts'
import { upsert } from '../testing/entities.ts'
import { applyPlan } from '../testing/plans.ts'
import { command, deepFreeze, refusal, run } from '../testing/shop.ts'
import { type ConfigDocument, validateConfig } from './config-document.ts'
import { exportConfig } from './config-export.ts'
import { configDiff, configPlan, diffByArea } from './config-plan.ts'
import { createState } from './new-shop.ts'

/**
 * Without a store the `storeId` key is absent, not undefined, because spreading undefined adds
 * nothing. The command then sets the value for the whole shop.
 */
const configure = (id: string, config: object, storeId?: string) =>
  command('plugins.configure', { id, config, ...(storeId && { storeId }) })

/** A shop in two places, whose rows name each other in every way that they can. */
const sourceShop: State = run(
  createState({ demo: true }),
  upsert('stores', { id: 'salt-house', name: 'Salt House', replenishFrom: 'warehouse' }),
  upsert('stores', { id: 'main', replenishFrom: 'salt-house', address: 'Jl. Raya 1', proofTags: ['QRIS'] }),
  upsert('stations', { id: 'grill', name: 'Grill' }),
  upsert('stations', { id: 'bar', replaces: 'grill', zoneIds: ['beach'] }),
  upsert('taxes', { id: 'pb1', name: 'PB1', rate: 10, kind: 'order', storeIds: ['main', 'salt-house'] }),
  upsert('taxes', { id: 'salt', name: 'Salt', rate: 1, kind: 'order', storeIds: ['salt-house'] }),
  upsert('taxes', { id: 'ppn', name: 'PPN', rate: 11 }),
  upsert('items', { id: 'oats', name: 'Oats "fresh"; =1+1', price: 0, cost: 900 }),
  upsert('modifierGroups', {
    id: 'milk',
    name: 'Milk',
    options: [{ id: 'oat', name: 'Oat', price: 5_000, cost: 2_000, ingredient: { itemId: 'oats', quantity: 0.1 } }],
    stationIds: ['grill'],
  }),
  upsert('categories', { id: 'drinks', modifierGroupIds: ['milk'] }),
  upsert('items', {
    id: 'latte',
    name: 'Latte',
    price: 30_000,
    taxIds: ['ppn'],
    modifierGroupIds: ['milk'],
    availability: { storeIds: ['main', 'salt-house'] },
    components: [{ itemId: 'oats', quantity: 1 }],
  }),
  upsert('items', {
    id: 'shirt',
    name: 'Shirt',
    price: 90_000,
    variants: [{ id: 's', name: 'S', price: 90_000, cost: 40_000 }],
  }),
  upsert('items', {
    id: 'brunch',
    name: 'Brunch',
    price: 60_000,
    trackStock: false,
    menu: { steps: [{ id: 'drink', name: 'Drink', choices: [{ itemId: 'latte' }] }] },
  }),
  upsert('orderTypes', { id: 'takeaway', serviceCharge: true, storeIds: ['main'] }),
  upsert('roles', { id: 'host', name: 'Host', base: 'waiter', permissions: ['ticket.save'] }),
  upsert('roles', { id: 'cashier', permissions: ['sale.complete'] }),
  command('plugins.enable', { id: 'restaurant', storeId: 'main' }),
  configure('restaurant', { claimMinutes: 12 }),
  configure('restaurant', { claimMinutes: 10 }, 'main'),
  configure('trade', { inventoryReady: true }, 'main'),
  configure('l10n_id', { npwp: '01.234', pkp: true }),
)

/**
 * The JSON round trip gives what a file on disk would hold: undefined fields vanish and nothing is
 * shared with `sourceShop`. Freezing makes a plan that writes to its input throw instead of
 * affecting later checks. The catalogue is included unless the options say otherwise, since they
 * are spread last.
 */
const file = (options: Parameters<typeof exportConfig>[1] = {}): ConfigDocument =>
  deepFreeze(validateConfig(JSON.parse(JSON.stringify(exportConfig(sourceShop, { catalogue: true, ...options })))))
/**
 * Gives "area ref detail", where the detail is the field if there is one, else the reason: "stores
 * main replenishFrom" or "taxes far store". Commands and held rows with neither give just "area
 * ref".
 */
const refs = (rows: ReadonlyArray<{ area: string; ref: string; field?: string; reason?: string }>) =>
  rows.map(({ area, ref, field, reason }) => [area, ref, field ?? reason].filter(Boolean).join(' '))
/**
 * Held changes count as remaining, so an empty result means that nothing is to be run and nothing
 * waits for the user. Ignored data doesn't count, so a file with references that can't be resolved
 * can still end with an empty result.
 */
const remainingChanges = (state: State, doc: ConfigDocument, storeId: string | null = null) => {
  const { commands, held } = configPlan(state, doc, storeId)
  return refs([...commands, ...held])
}

describe('the configuration file of a shop', () => {
  // The same store is used for the export and for the plan, so a file of one store returns to
  // where it came from.
  test.each([null, 'main', 'salt-house'])('changes nothing in the same shop (store %s)', (storeId) => {
    const diff = configDiff(sourceShop, file({ storeId }), storeId)
    expect(refs([...diff.add, ...diff.change])).toEqual([])
    expect(remainingChanges(sourceShop, file({ storeId }), storeId)).toEqual([])
  })

  test('leaves out costs, stock, addresses, tax numbers and PINs', () => {
    const text = JSON.stringify(file())
    // Costs, the address, the tax number and `inventoryReady` are all set in `sourceShop`, so
    // their absence comes from the export and not from an empty fixture. The closing quote in
    // `cost"` limits the match to text that ends there, such as the key itself.
    for (const word of ['cost"', 'stockByStore', 'Jl. Raya', '01.234', 'inventoryReady', 'createdAt', 'pin']) {
      expect(text).not.toContain(word)
    }
    // This setting was stored by the same command as the tax number, so it shows that the export
    // drops single settings and not the plugin's whole configuration.
    expect(text).toContain('"pkp":true')
  })

  test('has the default stations and no roles if the shop never changed them', () => {
    const fresh = exportConfig(createState())
    expect(fresh.stations?.map(({ id }) => id)).toEqual(['kitchen', 'bar'])
    expect([fresh.roles, fresh.permissions, fresh.pluginConfig]).toEqual([[], [], {}])
  })
})

describe('configuring a new shop from a file', () => {
  test('copies the whole configuration, and a second run changes nothing', () => {
    const state = applyPlan(createState(), configPlan(createState(), file()).commands)
    expect(remainingChanges(state, file())).toEqual([])
    const again = exportConfig(state, { catalogue: true })
    // Compares two exports, not the rows in the state, because a file has no costs and the copied
    // item therefore can't equal the source item.
    expect(again.catalogue?.items?.find(({ id }) => id === 'latte')).toEqual(
      file().catalogue?.items?.find(({ id }) => id === 'latte'),
    )
    expect(again.stores?.find(({ id }) => id === 'main')).toMatchObject({
      name: 'Main store',
      replenishFrom: 'salt-house',
    })
    expect(again.pluginConfig).toEqual(file().pluginConfig)
  })

  test('leaves out the surcharge of a payment method, which new methods can’t have', () => {
    // Put straight into the state, since `finalizePaymentMethod` refuses a card surcharge unless
    // the stored method already has the same one.
    const older = { id: 'edc', name: 'EDC', type: 'card' as const, surchargePercent: 2 }
    const shop = { ...sourceShop, paymentMethods: [older] }
    const doc = validateConfig(JSON.parse(JSON.stringify(exportConfig(shop))))
    expect(remainingChanges(shop, doc)).toEqual([])
    const { commands, ignored } = configPlan(createState(), doc)
    expect(refs(ignored)).toContain('paymentMethods edc surchargePercent')
    // The surcharge that was left out must not come back as a change on each later run.
    expect(remainingChanges(applyPlan(createState(), commands), doc)).toEqual([])
  })

  test('can be resumed after any of its commands', () => {
    const { commands } = configPlan(createState(), file())
    let state = createState()
    // `state` advances by one command per round, while the completed shop is used only for the
    // check. With n commands, this tries a fresh plan after the first 1, 2, up to n of them, as if
    // the run had stopped there.
    for (const next of commands) {
      state = applyPlan(state, [next])
      expect(remainingChanges(applyPlan(state, configPlan(state, file()).commands), file())).toEqual([])
    }
  })

  test('leaves out data of other stores if the file is of one store', () => {
    const doc = file({ storeId: 'salt-house' })
    const plan = configPlan(createState(), doc, 'main')
    // The row of `salt-house` lands on `main`, but it is replenished from `warehouse`, which the
    // new shop doesn't have.
    expect(refs(plan.ignored)).toEqual(['stores main replenishFrom'])
    const state = applyPlan(createState(), plan.commands)
    // Store lists are translated to the target: the tax for `['salt-house']` becomes `['main']`,
    // and the latte's `['main', 'salt-house']` shrinks to `['main']` in the next check.
    expect(state.taxes.find(({ id }) => id === 'salt')?.storeIds).toEqual(['main'])
    expect(state.items.find(({ id }) => id === 'latte')?.availability).toEqual({ storeIds: ['main'] })
    expect(state.stores).toHaveLength(1)
    expect(remainingChanges(state, doc, 'main')).toEqual([])
  })

  test('copies a catalogue of 4,000 items', () => {
    const items = Array.from({ length: 4_000 }, (_, index) => ({
      id: `i${index}`,
      name: `Item ${index}`,
      price: 1_000,
    }))
    // The items are placed in the state directly, so only the export, the plan and its commands
    // handle them.
    const many = { ...createState(), items }
    const doc = exportConfig(many, { catalogue: true })
    const state = applyPlan(createState(), configPlan(createState(), doc).commands)
    expect(state.items).toHaveLength(4_000)
  })

  test('leaves out the ingredients of options if the file has no catalogue', () => {
    const { catalogue: _items, ...doc } = file()
    const plan = configPlan(createState(), doc)
    // Only the `ingredient` of the oat option names a missing item. `removeMissing` takes out that
    // key and keeps the option, yet the report names the whole `options` field.
    expect(refs(plan.ignored)).toEqual(['modifierGroups milk options'])
    expect(remainingChanges(applyPlan(createState(), plan.commands), doc)).toEqual([])
  })
})

describe('settings that the shop has changed', () => {
  const changedShop = run(
    createState(),
    upsert('paymentMethods', { id: 'transfer', name: 'Bank BCA' }),
    upsert('roles', { id: 'cashier', permissions: ['ticket.save'] }),
    configure('restaurant', { claimMinutes: 30 }),
    upsert('items', { id: 'shirt', name: 'Kaos', price: 1, variants: [{ id: 's', name: 'Kecil', price: 1, cost: 7 }] }),
  )

  test('are kept until the user confirms to overwrite them', () => {
    // The shop-wide `claimMinutes` of 30 conflicts with two values in the file, 12 for the shop
    // and 10 for `main`, so one changed setting yields two held keys.
    const plan = configPlan(changedShop, file())
    const keys = [
      'paymentMethods:transfer',
      'permissions:cashier',
      'config:restaurant.claimMinutes',
      'config:restaurant.claimMinutes@main',
      'items:shirt',
    ]
    expect(plan.held.map(({ area, ref }) => `${area}:${ref}`)).toEqual(keys)
    const kept = applyPlan(changedShop, plan.commands)
    expect(kept.items.find(({ id }) => id === 'shirt')?.name).toBe('Kaos')
    // The plan is made anew from `kept`, and the keys built from the held rows, as "area:ref", are
    // what confirms them.
    const taken = applyPlan(kept, configPlan(kept, file(), null, { overwrite: keys }).commands)
    // Name and price come from the file, but the variant keeps its cost of 7: the file carries no
    // costs, so overwriting must not erase the shop's own.
    expect(taken.items.find(({ id }) => id === 'shirt')).toMatchObject({
      name: 'Shirt',
      variants: [{ id: 's', name: 'S', price: 90_000, cost: 7 }],
    })
    expect(remainingChanges(taken, file())).toEqual([])
  })

  test('keep their other stores if a file for one store overwrites them', () => {
    const doc = file({ storeId: 'salt-house' })
    const state = applyPlan(sourceShop, configPlan(sourceShop, doc, 'main', { overwrite: true }).commands)
    // Here the target already has the tax for `salt-house`, so `main` is added to its stores. In a
    // new shop the same file gives `['main']` alone.
    expect(state.taxes.find(({ id }) => id === 'salt')?.storeIds).toEqual(['salt-house', 'main'])
  })
})

test('QRIS images and recipients of summaries in a configuration file are ignored', () => {
  const doc = {
    format: 'tobrena-config/v1',
    stores: [{ id: 'main', digestTime: '08:00', digestRecipients: [{ channel: 'email', to: 'them@example.com' }] }],
    paymentMethods: [{ id: 'qris', name: 'QRIS Dana', type: 'qris', qrImage: 'data:image/png;base64,THEIRS' }],
  }
  // Even with `overwrite: true` these two fields are dropped, while the rest of their rows is
  // still applied.
  const { commands, ignored } = configPlan(createState(), doc, null, { overwrite: true })
  expect(refs(ignored)).toEqual(['stores main digestRecipients', 'paymentMethods qris qrImage'])
  expect(commands.map(({ data }) => data)).toEqual([
    { id: 'main', digestTime: '08:00' },
    { id: 'qris', name: 'QRIS Dana' },
  ])
})

test('unusable rows of a configuration file are listed with a reason', () => {
  const doc = {
    format: 'tobrena-config/v1',
    stores: [{ id: 'main', name: 'Main' }],
    taxes: [{ id: 'far', name: 'Far', rate: 1, kind: 'order', storeIds: ['moon'] }],
    orderTypes: [{ id: 'app', name: 'App', kind: 'platform' }],
    permissions: [{ role: 'owner', permissions: [] }],
    plugins: [{ id: 'constructor', stores: ['main'] }],
    pluginConfig: { constructor: { config: {} }, l10n_id: { config: { npwp: '1' }, stores: { moon: { pkp: true } } } },
  }
  // The id `constructor` is a property that ordinary objects inherit, so a plain lookup by id
  // would find something. It must still be reported as unknown.
  const diff = configDiff(createState(), doc)
  expect(refs(diff.ignored)).toEqual([
    'taxes far store',
    'orderTypes app customer',
    'permissions owner owner',
    'plugin constructor unknown',
    'config constructor unknown',
    'config l10n_id.npwp setting',
    'config l10n_id@moon store',
  ])
  // Each area appears once, so the three ignored `config` rows share one entry.
  expect(diffByArea(diff).map(([area]) => area)).toEqual([
    'stores',
    'taxes',
    'orderTypes',
    'permissions',
    'plugin',
    'config',
  ])
})

test('a starting profile can be applied like a configuration file', () => {
  const retail = {
    id: 'retail',
    version: 1,
    businessType: 'shop',
    plugins: [],
    roles: [],
    paymentMethods: [],
    orderTypes: [],
  }
  // A profile has no `format` and holds its store settings in a single `store` instead of a
  // `stores` list. Its other lists are empty, and the plan comes to one command.
  expect(configPlan(createState(), { ...retail, store: { proofTags: { en: ['Transfer'] } } }).commands).toHaveLength(1)
})

// Each detail needs to be only a part of the refusal. The pair `tier` and `tierScope` shows that a
// forbidden word must match the whole field name: the longer name is refused merely as unknown.
test.each<[doc: unknown, detail: string]>([
  [[], 'CONFIG_INVALID: an object is expected'],
  [{}, 'CONFIG_VERSION_UNSUPPORTED: format undefined (version ?) is not tobrena-config/v1'],
  [{ format: 'tobrena-config/v2' }, 'CONFIG_VERSION_UNSUPPORTED: format tobrena-config/v2 (version 2)'],
  [{ format: 'tobrena-config/v1', version: '1' }, 'CONFIG_VERSION_UNSUPPORTED'],
  [{ sales: [] }, 'CONFIG_INVALID: sales is not a configuration field'],
  [
    { catalogue: { items: [{ id: 'a', variants: [{ pinSalt: 1 }] }] } },
    'catalogue.items.0.variants.0.pinSalt: no secret in',
  ],
  [{ stores: [{ id: 'a', tier: 1 }] }, 'stores.0.tier: no price, plan or offer in a configuration'],
  [{ stores: [{ id: 'a', tierScope: 1 }] }, 'stores.a.tierScope is not a known field'],
  [{ taxes: {} }, 'taxes: a list is expected'],
  [{ taxes: [{ id: 'a' }, { id: 'a' }] }, 'taxes: duplicate a'],
  [{ taxes: [{ id: 'a', createdAt: '' }] }, 'taxes.a.createdAt is not a known field'],
  [{ roles: [{ id: 'a', limits: {} }] }, 'roles.a.limits is not a role field'],
  [{ permissions: [{ role: 'a' }] }, 'permissions.a: lists expected'],
  [{ plugins: [{ id: 'a' }] }, 'plugins: { id, stores } expected'],
  [{ pluginConfig: { a: { stores: { main: 1 } } } }, 'CONFIG_INVALID: pluginConfig.a'],
])('the configuration file %j is refused', (doc, detail) => {
  // Adds the supported format so that a row reaches the check it is meant for; a row's own
  // `format` wins, being spread last. The list and the empty object stay as they are, because
  // their refusal depends on having no format.
  const whole =
    Array.isArray(doc) || !Object.keys(doc as object).length ? doc : { format: 'tobrena-config/v1', ...(doc as object) }
  expect(refusal(() => validateConfig(whole))).toContain(detail)
})
