/*
 * Checks the plugin registry through its exported functions: the order in which hooks run, the
 * switches per store, what becomes of a hook's result, and the message for each invalid
 * registration. The registry is module state that the tests share, so a test that needs plugins
 * installs its own list, and the list found at load is put back after every test. The test of item
 * kinds relies on that, since it first expects the built-in kinds alone.
 */
import { afterEach, expect, test } from 'vitest'
import { refusal } from '../testing/shop.ts'
import {
  definePlugins,
  type HookName,
  installPlugins,
  itemKinds,
  type PluginInput,
  paymentProviders,
  pluginActive,
  registeredPlugins,
  runHooks,
} from './hooks.ts'

const plugins = registeredPlugins()

afterEach(() => {
  installPlugins(plugins)
})

/** A plugin whose filter adds its id to the list it gets. */
const adds = (id: string, more: Partial<PluginInput> = {}): PluginInput => ({
  id,
  enabledByDefault: true,
  hooks: { 'report.section': (value: string[]) => [...value, id] },
  ...more,
})
const switches = (entries: object) => ({ settings: { plugins: entries } })

test('hooks run in the order of their plugins, and only in stores where the plugin is on', () => {
  installPlugins([adds('zeta', { order: 1 }), adds('trade', { order: 2 }), adds('l10n_id', { order: 2 })])
  const run = (state: object, storeId: string | null = null) =>
    runHooks<string[]>('report.section', { ...state }, [], { storeId })
  expect(run({})).toEqual(['zeta', 'l10n_id', 'trade'])
  // A plugin that is off for the business stays off even where a store says on, as with zeta in
  // store a. An entry that isn't an object, such as 'on', counts as off and doesn't fall back to
  // `enabledByDefault`.
  const state = switches({
    zeta: { enabled: false, stores: { a: { enabled: true } } },
    trade: { enabled: true, stores: { a: { enabled: false } } },
    l10n_id: 'on',
  })
  expect([run(state), run(state, 'a'), run(state, 'b')]).toEqual([['trade'], [], ['trade']])
  expect(pluginActive({}, 'unknown')).toBe(false)
})

test('only filter hooks change the value, and a filter without a result is refused', () => {
  const seen: unknown[] = []
  const note = (value: unknown, context: object) => seen.push([value, context])
  installPlugins([adds('salon', { hooks: { 'state.init': note, 'digest.section': () => undefined } })])
  // `note` returns the new length of `seen`, so getting 'same' back shows that an effect's result
  // is dropped. The forged plugin id loses because the registry sets `plugin` after spreading the
  // caller's context.
  expect(runHooks('state.init', {}, 'same', { storeId: 'a', plugin: 'forged' })).toBe('same')
  expect(seen).toEqual([['same', { storeId: 'a', state: {}, plugin: 'salon' }]])
  expect(refusal(() => runHooks('digest.section', {}, []))).toBe('Plugin salon: filter digest.section returned nothing')
  expect(refusal(() => runHooks('sale.paid' as HookName, {}, 1))).toBe('Unknown hook: sale.paid')
  // With no plugins the value is returned before the hook name is looked at, so even an unknown
  // name passes.
  installPlugins()
  expect(runHooks('sale.paid' as HookName, {}, 1)).toBe(1)
})

test('item kinds and payment providers of plugins are listed after the built-in ones', () => {
  expect(itemKinds()).toEqual(['product', 'service'])
  installPlugins([{ id: 'salon', itemKinds: ['salon.cut'], paymentProviders: ['salon.pay'] }])
  expect([itemKinds().at(-1), paymentProviders()]).toEqual(['salon.cut', ['manual', 'fake', 'salon.pay']])
})

test.each<[plugin: object, detail: string]>([
  [{ id: 'Salon' }, 'Invalid plugin registration: Salon'],
  [{ id: 'salon', colour: 1 }, 'Plugin salon: unknown key colour'],
  [{ id: 'twice' }, 'Plugin registered twice: twice'],
  [{ id: 'salon', order: Number.NaN }, 'Plugin salon: order must be a number'],
  [{ id: 'salon', hooks: { 'sale.paid': () => 1 } }, 'Plugin salon: unknown hook sale.paid'],
  [
    { id: 'salon', hooks: { 'server.worker': () => 1 } },
    'Plugin salon: hook server.worker runs on the server only (backend/plugins/salon/server)',
  ],
  [{ id: 'salon', ext: { shifts: {} } }, 'Plugin salon: invalid ext target shifts'],
  [{ id: 'salon', enabledByDefault: 'yes' }, 'Plugin salon: enabledByDefault must be a boolean'],
  [{ id: 'salon', itemKinds: ['salon.'] }, 'Plugin salon: salon. is outside its namespace'],
])('definePlugins refuses %o', (plugin, detail) => {
  // 'twice' stands in the first list, so the duplicate is found across lists and not just within
  // one.
  expect(refusal(() => definePlugins([{ id: 'twice' }], [plugin as PluginInput]))).toBe(detail)
})
