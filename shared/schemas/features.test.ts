/*
 * Runs the settings readers on their own, with plain objects as saved settings. The first tests
 * fix which members are filled in and which stay absent, and the table at the end fixes what is
 * refused and with which text. The plugin cases need the import of the command table, because the
 * reader looks up each id among the registered plugins.
 */
import { expect, test } from 'vitest'
// The plugins are registered with the command table.
import '../engine/commands.ts'
import { refusal } from '../testing/shop.ts'
import {
  normalizeGiftcardSettings,
  normalizeOrderSettings,
  normalizePluginSettings,
  normalizePrepaidSettings,
} from './features.ts'

test('a saved order policy gets defaults for its missing terms', () => {
  expect(normalizeOrderSettings({})).toEqual({ enabled: false })
  // The 5000 has to become 0, because a deposit of type `none` has no value. The `noShow` rule
  // lacks a percent and gets 100.
  const policy = { id: 'strict', deposit: { type: 'none', value: 5000 }, noShow: { outcome: 'keep' } }
  // Comparing text also checks the order of the keys, which `toEqual` would ignore. `layaway:
  // null` counts as not set, so the result has no such key.
  expect(JSON.stringify(normalizeOrderSettings({ defaultPolicyId: 'strict', policies: [policy], layaway: null }))).toBe(
    '{"enabled":false,"policies":[{"id":"strict","name":"","deposit":{"type":"none","value":0,"min":0},' +
      '"required":false,"refundWindowHours":24,"beforeWindow":"refund",' +
      '"afterWindow":{"outcome":"refund","percent":100},"noShow":{"outcome":"keep","percent":100}}],' +
      '"defaultPolicyId":"strict"}',
  )
  // The id `default` is accepted although no policy in the settings has it.
  expect(normalizeOrderSettings({ defaultPolicyId: 'default' })).toEqual({ enabled: false, defaultPolicyId: 'default' })
})

test('settings of prepaid value, gift cards and plugins get no default except enabled', () => {
  expect(normalizePrepaidSettings({ autoRedeem: true })).toEqual({ enabled: false, autoRedeem: true })
  // 0 is within the allowed range of 0 to 120 and must be kept, not taken for a missing value.
  expect(normalizeGiftcardSettings({ enabled: true, expiryMonths: 0 })).toEqual({ enabled: true, expiryMonths: 0 })
  // `enabled` comes last here but first in the expected text: the reader sets the order, not the
  // input.
  const entry = { stores: { main: { enabled: false } }, config: { any: [1] }, enabled: true }
  expect(JSON.stringify(normalizePluginSettings({ team: entry }))).toBe(
    '{"team":{"enabled":true,"config":{"any":[1]},"stores":{"main":{"enabled":false}}}}',
  )
})

/**
 * The generated id precedes `...row`, so a case can replace it, as the one with two ids `a` does.
 * Other cases get `p0`, `p1` and so on.
 */
const policies = (...rows: object[]) => ({ policies: rows.map((row, index) => ({ id: `p${index}`, ...row })) })

// `detail` needs to be only a part of the refusal, so some cases give just the code.
test.each<[read: (value: unknown) => unknown, value: unknown, detail: string]>([
  [normalizeOrderSettings, { color: 'red' }, 'UNKNOWN_FIELD: data.orders.color is not a known field'],
  [normalizeOrderSettings, { layawayDays: 366 }, 'INVALID_NUMBER'],
  [normalizeOrderSettings, policies({ id: 'a' }, { id: 'a' }), 'DUPLICATE: data.orders.policies: duplicate id "a"'],
  [
    normalizeOrderSettings,
    { defaultPolicyId: 'gone' },
    'UNKNOWN_POLICY: data.orders.defaultPolicyId references an unknown policy',
  ],
  [normalizeOrderSettings, policies({ deposit: { type: 'percent', value: 150 } }), 'INVALID_NUMBER'],
  [normalizeOrderSettings, policies({ deposit: { value: 10 } }), 'INVALID_ENUM'],
  [normalizeOrderSettings, policies({ noShow: { outcome: 'scold' } }), 'INVALID_ENUM'],
  [normalizeGiftcardSettings, { expiryMonths: 121 }, 'INVALID_NUMBER'],
  [normalizePrepaidSettings, { enabled: 1 }, 'INVALID_TYPE'],
  [normalizePluginSettings, { team: {} }, 'INVALID_TYPE: data.plugins.team.enabled must be a boolean'],
  [
    normalizePluginSettings,
    { elsewhere: { enabled: true } },
    'UNKNOWN_FIELD: data.plugins.elsewhere is not a registered plugin',
  ],
  [
    normalizePluginSettings,
    { team: { enabled: true, stores: { main: { enabled: true, config: {} } } } },
    'UNKNOWN_FIELD: data.plugins.team.stores.main.config',
  ],
])('invalid settings are refused by %o: %j', (read, value, detail) => {
  expect(refusal(() => read(value))).toContain(detail)
})
