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
  ['nothing changed', { [commonField]: '10', [storeField]: '20' }, []],
  [
    'one store of two switched off',
    { 'plugin:restaurant:beach': false },
    [['plugins.disable', { id: 'restaurant', storeId: 'beach' }]],
  ],
  [
    'back to the common value, which changes too',
    { [commonField]: '15', [storeField]: '10', [resetField]: '1' },
    [
      ['plugins.configure', { id: 'restaurant', config: { claimMinutes: 15 } }],
      ['plugins.configure', { id: 'restaurant', storeId: 'beach', config: { claimMinutes: null } }],
    ],
  ],
  [
    'back to common, then a new value',
    { [storeField]: '30', [resetField]: '1' },
    [['plugins.configure', { id: 'restaurant', storeId: 'beach', config: { claimMinutes: 30 } }]],
  ],
  [
    'an emptied number',
    { [commonField]: '' },
    [['plugins.configure', { id: 'restaurant', config: { claimMinutes: 0 } }]],
  ],
])('%s', (_name, values, expected) => {
  expect(pluginChanges(state, values)).toEqual(expected)
})

test('only what was changed in the form is sent: another owner may have changed the rest meanwhile', async () => {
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
