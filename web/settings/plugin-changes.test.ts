import { expect, test } from 'vitest'
import { command, run, shop } from '../../shared/testing/shop.ts'
import type { Client, SheetOptions, SubmitHandler } from '../client/client.ts'
import type { FormValues } from '../ui/forms.ts'
import { pluginChanges } from './plugin-changes.ts'
import { createPluginsUI } from './plugins-sheet.ts'

const configure = (data: object) => command('plugins.configure', { id: 'restaurant', ...data })
const beach = command('entity.upsert', { id: 'beach', name: 'Beach' }, { entity: 'stores' })
const state = run(
  shop(),
  beach,
  command('plugins.enable', { id: 'restaurant' }),
  configure({ config: { claimMinutes: 10 } }),
  configure({ storeId: 'beach', config: { claimMinutes: 20 } }),
)
const storeField = 'plugin-store-config:restaurant:beach:claimMinutes'
const resetField = 'plugin-store-reset:restaurant:beach:claimMinutes'
const commonField = 'plugin-config:restaurant:claimMinutes'

test.each<[string, FormValues, unknown[]]>([
  ['nothing', { [commonField]: '10', [storeField]: '20' }, []],
  [
    'the switch of one store',
    { 'plugin:restaurant:beach': false },
    [['plugins.disable', { id: 'restaurant', storeId: 'beach' }]],
  ],
  [
    'the common value, and a store reset to it',
    { [commonField]: '15', [storeField]: '10', [resetField]: '1' },
    [
      ['plugins.configure', { id: 'restaurant', config: { claimMinutes: 15 } }],
      ['plugins.configure', { id: 'restaurant', storeId: 'beach', config: { claimMinutes: null } }],
    ],
  ],
  [
    'a store reset, then given a new value',
    { [storeField]: '30', [resetField]: '1' },
    [['plugins.configure', { id: 'restaurant', storeId: 'beach', config: { claimMinutes: 30 } }]],
  ],
  [
    'a number that was emptied',
    { [commonField]: '' },
    [['plugins.configure', { id: 'restaurant', config: { claimMinutes: 0 } }]],
  ],
])('pluginChanges returns the commands for the changed fields: %s', (_name, values, expected) => {
  expect(pluginChanges(state, values)).toEqual(expected)
})

test('saving the plugins sends only the switches that were changed in the form', async () => {
  let save: SubmitHandler = () => {}
  let options: SheetOptions = {}
  const sent: string[] = []
  const client = {
    state: run(state, command('plugins.disable', { id: 'restaurant', storeId: 'beach' })),
    role: () => 'owner',
    showModal: (_title: string, _body: unknown, ...sheet: [SubmitHandler, SheetOptions]) => {
      ;[save, options] = sheet
    },
    command: async (type: string, { storeId }: { storeId?: string }) => sent.push(`${type} ${storeId}`),
    closeModal() {},
    render() {},
    toast() {},
  }
  createPluginsUI(client as unknown as Client).open()
  const switchOf = (storeId: string, checked: boolean) =>
    ({ name: `plugin:restaurant:${storeId}`, type: 'checkbox', checked, dataset: {} }) as unknown as HTMLInputElement
  const [main, beachAsDrawn] = [switchOf('main', false), switchOf('beach', true)]
  options.input?.[0]?.run(main, {} as Event)
  await save({ elements: [main, beachAsDrawn] } as unknown as HTMLFormElement)
  expect(sent).toEqual(['plugins.disable main'])
})
