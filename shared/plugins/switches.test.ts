/*
 * Runs the commands that enable, disable and configure plugins, then reads back the stored
 * entries, the stores where a plugin is active and the resolved settings. Most cases turn on how a
 * store's own row combines with the entry of the whole shop. The list of loaded plugins is shared
 * by the module, so the test that replaces it depends on the hook that puts it back.
 */
import { afterEach, expect, test } from 'vitest'
import { pluginActive } from '../schemas/hooks.ts'
import type { State } from '../state/model.ts'
import { command, refusal, run, shop } from '../testing/shop.ts'
import { loadedPlugins, loadPlugins, usePlugins } from './loader.ts'
import { manifest as production } from './production/manifest.ts'
import { manifest as restaurant } from './restaurant/manifest.ts'
import { pluginConfig, pluginStoreOverrides, settingScope } from './switches.ts'

const store = (id: string) => ({ id, name: id, active: true })
const stores = ['a', 'b', 'c'].map(store) as State['stores']
/**
 * Without a store the key is left out altogether, and the command counts for the whole shop.
 */
const enable = (id: string, storeId?: string) => command('plugins.enable', { id, ...(storeId && { storeId }) })
const disable = (id: string, storeId?: string) => command('plugins.disable', { id, ...(storeId && { storeId }) })
const configure = (id: string, config: unknown, storeId?: string) =>
  command('plugins.configure', { id, config, ...(storeId && { storeId }) })
const entryOf = (state: State, id: string) => state.settings.plugins?.[id]
const storesWith = (state: State, id: string) =>
  state.stores.filter((row) => pluginActive(state, id, row.id)).map((row) => row.id)

test('enabling a plugin for one store keeps it off in the others, and on in new stores', () => {
  const state = run(shop({ stores }), enable('restaurant', 'a'))
  // The plugin was off in the shop, so enabling it for a first gives b and c a switch of their own
  // that is off, then adds a. That explains the order of the keys.
  expect(Object.keys(entryOf(state, 'restaurant')?.stores ?? {})).toEqual(['b', 'c', 'a'])
  // Store d has no row, so it follows the shop, which is now on.
  expect(
    storesWith({ ...state, stores: [...state.stores, store('d') as State['stores'][number]] }, 'restaurant'),
  ).toEqual(['a', 'd'])
  // The shop's entry is already on at this point, so only c changes and b keeps its switch. The
  // commands without a store below remove the switches of all single stores.
  expect(storesWith(run(state, enable('restaurant', 'c')), 'restaurant')).toEqual(['a', 'c'])
  expect(storesWith(run(state, enable('restaurant')), 'restaurant')).toEqual(['a', 'b', 'c'])
  expect(storesWith(run(state, disable('restaurant')), 'restaurant')).toEqual([])
})

test('switching a plugin off and on keeps the settings of each store', () => {
  const set = run(
    shop({ stores }),
    configure('restaurant', { claimMinutes: 20 }),
    configure('restaurant', { claimMinutes: 5, askCovers: false }, 'b'),
    enable('restaurant', 'b'),
    disable('restaurant'),
    enable('restaurant'),
  )
  // Comparing the text also fixes the order of the keys. Enabling b had given a and c rows with
  // only a switch; the later commands for the whole shop removed the switches, and rows left empty
  // disappeared. Only b's settings remain.
  expect(JSON.stringify(entryOf(set, 'restaurant'))).toBe(
    '{"enabled":true,"dataVersion":1,"config":{"claimMinutes":20},' +
      '"stores":{"b":{"config":{"claimMinutes":5,"askCovers":false}}}}',
  )
  expect(pluginConfig(set, restaurant, 'b')).toEqual({ claimMinutes: 5, askCovers: false })
  // Store a has no values of its own: 20 comes from the shop, and `askCovers` from the default in
  // the manifest.
  expect(pluginConfig(set, restaurant, 'a')).toEqual({ claimMinutes: 20, askCovers: true })
  expect(pluginStoreOverrides(set, 'restaurant', 'b')).toEqual(['claimMinutes', 'askCovers'])

  // Null for each key empties the settings of b. Its row then holds nothing, so the row and
  // `stores` itself are removed.
  const reset = run(set, configure('restaurant', { claimMinutes: null, askCovers: null }, 'b'))
  expect(entryOf(reset, 'restaurant')).not.toHaveProperty('stores')
  // Null for all settings drops just those; the switch that turned b off has to stay.
  const dropped = run(set, disable('restaurant', 'b'), configure('restaurant', null, 'b'))
  expect(entryOf(dropped, 'restaurant')?.stores).toEqual({ b: { enabled: false } })
})

test('configuring a plugin changes no other plugin, and doesn’t turn it on or off', () => {
  // No loaded plugin has this id, yet its entry must come through unchanged, including the extra
  // field.
  const retired = { enabled: true, extra: 1 }
  const state = shop({ stores, settings: { plugins: { retired } } as unknown as State['settings'] })
  // Neither plugin has an entry yet, so each starts from the default of its manifest: team on,
  // trade off. Resetting store a of trade leaves no row behind, but the entry is still written.
  const set = run(state, configure('team', { shiftAttendance: false }), configure('trade', null, 'a'))
  expect(set.settings.plugins).toEqual({
    retired,
    team: { enabled: true, config: { shiftAttendance: false } },
    trade: { enabled: false },
  })
})

test.each<[name: string, record: ReturnType<typeof command>, detail: string]>([
  ['an unknown plugin', enable('elsewhere'), 'UNKNOWN_PLUGIN: No plugin elsewhere in this version'],
  ['an unknown store', enable('team', 'z'), 'UNKNOWN_STORE: Unknown store'],
  ['an unknown field', command('plugins.enable', { id: 'team', config: {} }), 'UNKNOWN_FIELD: data.config is not a'],
  ['an unknown setting', configure('team', { pay: 1 }), 'UNKNOWN_FIELD: data.config.pay is not a setting of team'],
  ['null instead of settings', configure('team', null), 'INVALID_TYPE: data.config must be an object'],
  [
    'a store’s value of a setting of the whole shop',
    configure('production', { autoPrint: false }, 'a'),
    'PLUGIN_SETTING_SHOP_ONLY: data.config.autoPrint is one setting for the whole shop',
  ],
  ['too large a number', configure('psp', { expiryMinutes: 61 }), 'data.config.expiryMinutes must be <= 60'],
  ['a fraction', configure('psp', { expiryMinutes: 10.5 }), 'data.config.expiryMinutes must be an integer'],
  ['a choice outside its list', configure('l10n_id', { serviceInBase: 'maybe' }), 'must be one of rule, yes, no'],
  ['too long a text', configure('l10n_id', { npwp: 'x'.repeat(41) }), 'must have at most 40 characters'],
  [
    'a plugin that is off in the store',
    command('restaurant.zone.save', { storeId: 'a' }),
    'PLUGIN_DISABLED: The restaurant plugin is turned off for this store',
  ],
])('a plugin command is refused for %s', (_name, record, detail) => {
  // Only a part of the message is compared, so some rows give the code and others just the text
  // that names the limit.
  expect(refusal(() => run(shop({ stores }), record))).toContain(detail)
})

test('a setting of the whole shop ignores values of single stores', () => {
  // The value is placed in the state directly, because the configure command would refuse it for a
  // single store.
  const plugins = { production: { enabled: true, stores: { a: { config: { autoPrint: false } } } } }
  const state = shop({ stores, settings: { plugins } as unknown as State['settings'] })
  expect(pluginConfig(state, production, 'a').autoPrint).toBe(true)
  expect(pluginStoreOverrides(state, 'production', 'a')).toEqual([])
  // A key that the manifest doesn't declare counts as a setting of the store.
  expect([settingScope('production', 'autoPrint'), settingScope('production', 'colour')]).toEqual(['shop', 'store'])
})

test('a slip is marked as printed even after its store switched the plugin off', () => {
  const kitchenOrders = [{ id: 'slip', storeId: 'b', printStatus: 'failed' }] as State['kitchenOrders']
  // The command names no store, so the plugin is checked for the whole shop, where it is on, and
  // not for store b of the slip.
  const out = command('production.printed', { orderId: 'slip', ok: true, transport: 'tcp' })
  const state = run(shop({ stores, kitchenOrders }), enable('production', 'a'), out)
  expect(state.kitchenOrders[0]?.printStatus).toBe('printed')
})

/**
 * Read while the module loads, before a test can replace the list.
 */
const delivered = loadedPlugins()

afterEach(() => {
  usePlugins(delivered)
})

test('a required plugin must be enabled first and disabled last, and enabling it migrates old data', () => {
  // Collects the version that each migration starts from, so the test can tell both whether it ran
  // and with what number.
  const migrated: number[] = []
  const manifest = { version: '1.0.0', engineApi: '^1.0.0' }
  usePlugins(
    loadPlugins([
      { manifest: { ...manifest, id: 'rooms', dataVersion: 3 }, engine: { migrate: (_, from) => migrated.push(from) } },
      { manifest: { ...manifest, id: 'spa', dataVersion: 1, requires: { rooms: '^1.0.0' } } },
    ]),
  )
  expect(refusal(() => run(shop({ stores }), enable('spa')))).toBe('PLUGIN_REQUIRED: Turn on rooms first')
  // Rooms is on everywhere, but spa only in b. Rooms therefore can't be turned off for the shop or
  // for b, while a is free to do so.
  const both = run(shop({ stores }), enable('rooms'), enable('spa', 'b'))
  expect(refusal(() => run(both, disable('rooms')))).toBe('PLUGIN_REQUIRED_BY: spa still uses rooms')
  expect(refusal(() => run(both, disable('rooms', 'b')))).toContain('PLUGIN_REQUIRED_BY')
  expect(storesWith(run(both, disable('rooms', 'a')), 'rooms')).toEqual(['b', 'c'])

  // A new entry has no data version and counts as current, so enabling it migrates nothing.
  expect(migrated).toEqual([])
  // The stored version 2 is below the manifest's 3, so enabling calls the migration once with 2
  // and then records 3.
  const old = { rooms: { enabled: false, dataVersion: 2 } }
  const updated = run(shop({ stores, settings: { plugins: old } as unknown as State['settings'] }), enable('rooms'))
  expect(entryOf(updated, 'rooms')).toEqual({ enabled: true, dataVersion: 3 })
  expect(migrated).toEqual([2])
})
