import { expect, test } from 'vitest'
import { command, run, shop } from '../../shared/testing/shop.ts'
import type { FormValues } from '../ui/forms.ts'
import { pluginChanges } from './plugin-changes.ts'

const configure = (data: object) => command('plugins.configure', { id: 'restaurant', ...data })
const beach = command('entity.upsert', { id: 'beach', name: 'Beach' }, { entity: 'stores' })
const state = run(
  shop(),
  beach,
  command('plugins.enable', { id: 'restaurant' }),
  configure({ config: { claimMinutes: 10 } }),
  configure({ storeId: 'beach', config: { claimMinutes: 20 } }),
)
const asItIs = pluginChanges({ opened: state, state }, {}).map(([, { id, storeId }]) => [
  `plugin:${id}:${storeId}`,
  true,
])
const own = 'plugin-store-config:restaurant:beach:claimMinutes'
const reset = 'plugin-store-reset:restaurant:beach:claimMinutes'
const common = 'plugin-config:restaurant:claimMinutes'

test.each<[string, FormValues, unknown[]]>([
  ['nothing changed', { [common]: '10', [own]: '20' }, []],
  [
    'one store of two switched off',
    { 'plugin:restaurant:beach': false },
    [['plugins.disable', { id: 'restaurant', storeId: 'beach' }]],
  ],
  [
    'back to the common value, which changes too',
    { [common]: '15', [own]: '10', [reset]: '1' },
    [
      ['plugins.configure', { id: 'restaurant', config: { claimMinutes: 15 } }],
      ['plugins.configure', { id: 'restaurant', storeId: 'beach', config: { claimMinutes: null } }],
    ],
  ],
  [
    'back to common, then a new value',
    { [own]: '30', [reset]: '1' },
    [['plugins.configure', { id: 'restaurant', storeId: 'beach', config: { claimMinutes: 30 } }]],
  ],
  ['an emptied number', { [common]: '' }, [['plugins.configure', { id: 'restaurant', config: { claimMinutes: 0 } }]]],
])('%s', (_name, values, expected) => {
  expect(pluginChanges({ opened: state, state }, { ...Object.fromEntries(asItIs), ...values })).toEqual(expected)
})

test('what another owner changed while the form was open stays as they set it', () => {
  const theirs = [
    command('plugins.disable', { id: 'restaurant', storeId: 'beach' }),
    configure({ config: { claimMinutes: 12 } }),
  ]
  const now = run(state, ...theirs)
  const values = { ...Object.fromEntries(asItIs), [common]: '10', 'plugin:restaurant:main': false }
  expect(pluginChanges({ opened: state, state: now }, values)).toEqual([
    ['plugins.disable', { id: 'restaurant', storeId: 'main' }],
  ])
})
