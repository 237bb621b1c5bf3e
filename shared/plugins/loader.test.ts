/*
 * Feeds small in-memory plugin bundles to the loader and compares either the loaded result or the
 * exact text of the refusal. The helpers start from a valid manifest, so that a case states only
 * what it changes. `loadPlugins` merely returns a list, while `setUpPlugins` also installs it in
 * state that the loader module keeps. That state is shared by all tests here, so the starting list
 * is put back after each of them.
 */
import { afterEach, expect, test } from 'vitest'
import type { RoleBase } from '../schemas/permissions.ts'
import { anyShop } from '../state/shops.ts'
import { refusal } from '../testing/shop.ts'
import { type CommandDeclaration, type PluginBundle, type PluginManifest, pluginLocales } from './bundle.ts'
import { PLUGINS, pluginCommands } from './index.ts'
import { loadedPlugins, loadPlugins, pluginDictionary, setUpPlugins, usePlugins } from './loader.ts'
import { satisfies } from './manifest.ts'

/**
 * Read while this module is evaluated, before a test can install anything else, so it is the right
 * list to restore.
 */
const delivered = loadedPlugins()

// A successful `setUpPlugins` replaces the whole list. Without this step, a later test would find
// `salon` where it expects the built-in plugins.
afterEach(() => {
  usePlugins(delivered)
})

/**
 * The overrides are spread last, so a case can replace any default. The cast lets manifests with
 * wrong types or unknown keys through to the runtime checks.
 */
const bundle = (manifest: object, parts: object = {}): PluginBundle => ({
  manifest: { id: 'salon', version: '1.0.0', engineApi: '^1.0.0', dataVersion: 1, ...manifest } as PluginManifest,
  ...parts,
})
/**
 * `only: 'managers'` doesn't shut out staff: `senderRoles` still adds cashier, waiter or stock if
 * the row has such a key. This row has none.
 */
const bookSpec = { run: () => null, needs: null, only: 'managers', shops: anyShop }
/** A plugin with the one command `salon.book`, declared as given; its row lets cashiers send it. */
const bookingPlugin = (declaration: Partial<CommandDeclaration>, row: object = {}) => {
  // `needs` follows the declared permission, so both sides agree by default. `row` comes last and
  // can break that, as in the case that declares `sale.complete` while the handler needs
  // `ticket.save`.
  const spec = { ...bookSpec, needs: declaration.permission ?? null, cashier: 'self', ...row }
  return bundle({ commands: { 'salon.book': declaration } }, { engine: { commands: { 'salon.book': spec } } })
}
const loadError = (...bundles: PluginBundle[]) => refusal(() => loadPlugins(bundles))

test('built-in plugins load with their declared hooks and commands', () => {
  const ids = PLUGINS.map((plugin) => plugin.id)
  expect(ids).toEqual(expect.arrayContaining(['team', 'production', 'restaurant', 'psp', 'l10n_id', 'trade']))
  // Compares identity, not content: the loader hands out the very array that was installed.
  expect(delivered).toBe(PLUGINS)
  // A manifest may list more hooks than the engine part implements, but not fewer, because
  // `completeManifest` adds the missing ones.
  for (const { engine, manifest } of PLUGINS)
    expect(manifest.hooks).toEqual(expect.arrayContaining(Object.keys(engine.hooks ?? {})))
  expect(pluginCommands()).toContainEqual({
    plugin: 'production',
    commands: expect.objectContaining({ 'production.send': expect.anything() }),
  })
  expect(pluginDictionary('id')['plugin.trade.home']).toBe('Transaksi')
})

// `1.2.10` proves that parts are compared as numbers, since as text `10` sorts before `3`. With
// major 0 a higher minor is already outside the range. The last row shows that a range without a
// caret fails even if it equals the version.
test.each([
  ['1.2.3', '^1.2.3', true],
  ['1.2.10', '^1.2.3', true],
  ['1.9.0', '^1.2.3', true],
  ['1.2.2', '^1.2.3', false],
  ['2.0.0', '^1.2.3', false],
  ['0.2.9', '^0.2.3', true],
  ['0.3.0', '^0.2.3', false],
  ['1.0.0', '1.0.0', false],
])('version %s satisfies %s: %s', (version, range, inside) => {
  expect(satisfies(version, range)).toBe(inside)
})

const text = { 'plugin.salon.name': 'Salon' }
const blank = { en: '', id: '', fr: '' }
/**
 * A well-formed declaration, but without a permission. It is refused only when a handler exists,
 * because a cashier may send only commands that a permission covers.
 */
const cashier: Partial<CommandDeclaration> = { roles: ['cashier'], offline: true }

// The loader stops at the first broken rule, so each row has to pass the checks that run before
// the one it is about. In the last row `salon` comes before `spa` and still gets the version
// error, since requirements are compared after all bundles are loaded.
test.each<[bundles: PluginBundle[], detail: string]>([
  [[bundle({ id: 'Salon' })], 'Invalid plugin manifest: Salon'],
  [[bundle({}), bundle({})], 'Plugin loaded twice: salon'],
  [[bundle({ offers: [] })], 'Plugin salon: unknown manifest key offers'],
  [[bundle({ engineApi: '1.0.0' })], 'Plugin salon: needs engine API 1.0.0, this engine is 1.0.0'],
  [[bundle({ dataVersion: 0 })], 'Plugin salon: dataVersion must be a positive integer'],
  [
    [bundle({ settings: { size: { kind: 'enum', default: 'xl', values: ['s'] } } })],
    'Plugin salon: invalid setting size',
  ],
  [[bundle({ legacyCommands: ['cut.hair'] })], 'Plugin salon: legacy command cut.hair must be a namespace'],
  [
    [bundle({}, { engine: { commands: { 'sale.book': bookSpec } } })],
    'Plugin salon: command sale.book is outside its namespace',
  ],
  [
    [bundle({}, { engine: { commands: { 'salon.book': bookSpec } } })],
    'Plugin salon: command salon.book is not declared in its manifest',
  ],
  [[bundle({ commands: { 'salon.book': cashier } })], 'Plugin salon: declared command salon.book has no handler'],
  [
    [bookingPlugin({ roles: ['barber'] as unknown as RoleBase[], offline: true })],
    'Plugin salon: command salon.book needs roles and offline',
  ],
  [[bookingPlugin(cashier)], 'Plugin salon: command salon.book is open to cashier without a permission'],
  [
    [bookingPlugin({ ...cashier, permission: 'reports.view' })],
    'Plugin salon: command salon.book declares an unknown permission reports.view',
  ],
  [
    [bookingPlugin({ ...cashier, permission: 'stock.write' })],
    'Plugin salon: command salon.book: the cashier base cannot hold stock.write',
  ],
  [
    [bookingPlugin({ ...cashier, permission: 'sale.complete' }, { needs: 'ticket.save' })],
    'Plugin salon: command salon.book declares sale.complete, its handler ticket.save',
  ],
  [
    [bookingPlugin({ roles: ['owner'], offline: true }, { needs: 'sale.complete' })],
    'Plugin salon: command salon.book is open to owner, its handler to owner, manager, cashier',
  ],
  [
    [bundle({}, { locales: { id: text, en: text } })],
    'Plugin salon: its dictionaries do not have the same keys in id, en, fr',
  ],
  [
    [bundle({}, { locales: { id: { name: '' }, en: { name: '' }, fr: { name: '' } } })],
    'Plugin salon: string name must start with plugin.salon.',
  ],
  [[bundle({ requires: { spa: '^1.1.0' } }), bundle({ id: 'spa' })], 'Plugin salon: requires spa ^1.1.0'],
])('loadPlugins refuses %j', (bundles, detail) => {
  expect(loadError(...bundles)).toBe(detail)
})

// The first two rows add one text at a time, and the message moves on to the next missing key. The
// third has all texts, but its key in the record, `saloon`, differs from the manifest id `salon`.
test.each<[name: string, keys: readonly string[], detail: string]>([
  ['salon', ['name'], 'Plugin salon: plugin.salon.description has no text'],
  ['salon', ['name', 'description'], 'Plugin salon: plugin.salon.setting.chairs has no text'],
  ['saloon', ['name', 'description', 'setting.chairs'], 'Plugin salon: the list of plugins has it under another name'],
])('setUpPlugins refuses a plugin named %s with the texts %j', (name, keys, detail) => {
  const locales = pluginLocales(Object.fromEntries(keys.map((key) => [`plugin.salon.${key}`, blank])))
  const salon = bundle({ settings: { chairs: { kind: 'int', default: 2 } } }, { locales })
  expect(refusal(() => setUpPlugins({ [name]: salon }))).toBe(detail)
})

test('a plugin command loads if its manifest matches its handler', () => {
  const roles = ['owner', 'manager', 'cashier'] as const
  // Loaded without `completeManifest`, so the declaration must name exactly the roles that the row
  // gives: owner and manager from the dashboard bases, cashier from its own key.
  const [salon] = loadPlugins([bookingPlugin({ roles, offline: true, permission: 'sale.complete' })])
  expect(salon?.engine.commands?.['salon.book']).toMatchObject({ needs: 'sale.complete', cashier: 'self' })
})

test('a built-in plugin command that is missing in the manifest is declared from its handler', () => {
  // `setUpPlugins` demands a name and a description, so both keys must exist for the command to be
  // reached.
  const locales = pluginLocales({ 'plugin.salon.name': blank, 'plugin.salon.description': blank })
  const commands = { 'salon.book': { ...bookSpec, needs: 'sale.complete', cashier: 'self' } } as const
  const [salon] = setUpPlugins({ salon: bundle({}, { locales, engine: { commands } }) })
  // The added declaration has roles and `offline` but no `permission`. It still passes, because
  // the handler's own `needs` covers the cashier.
  expect(salon?.manifest.commands).toEqual({ 'salon.book': { roles: ['owner', 'manager', 'cashier'], offline: true } })
})
