/*
 * Checks that the plugins form sends the right commands and leaves alone what the user didn't
 * touch. The table feeds form values straight into `pluginChanges` and compares the returned
 * commands. The last two tests go through the real sheet instead: `saveSwitches` opens it with a
 * stub client, marks switches as the sheet's own listener would, and submits a fake form. Commands
 * are applied by `run`, so the assertions rest on the state they really lead to.
 */
import { expect, test } from 'vitest'
import { pluginActive } from '../../shared/schemas/hooks.ts'
import type { State } from '../../shared/state/model.ts'
import { command, run, shop } from '../../shared/testing/shop.ts'
import type { Client, SheetOptions, SubmitHandler } from '../client/client.ts'
import type { FormValues } from '../ui/forms.ts'
import { pluginChanges } from './plugin-changes.ts'
import { createPluginsUI } from './plugins-sheet.ts'

const configure = (data: object) => command('plugins.configure', { id: 'restaurant', ...data })
const beach = command('entity.upsert', { id: 'beach', name: 'Beach' }, { entity: 'stores' })
/**
 * The later commands build on the earlier ones: the store `beach` must exist before it gets a
 * value of its own. The result is a common `claimMinutes` of 10 and 20 in `beach`, the numbers
 * that the cases below compare with.
 */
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

// In the case with a common value of 15, the store's field holds 10, the common value before the
// save. It still counts as a reset and gives null, because `pluginChanges` compares with the old
// state and not with the 15 sent just before.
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

/** Saves the form after a press on each switch of `pressed`, and returns the sent commands and the state after them. */
async function saveSwitches(first: State, pressed: string[], untouched: string[] = []) {
  // Placeholders until `open` calls `showModal`, which hands over the real submit handler and
  // sheet options.
  let save: SubmitHandler = () => {}
  let options: SheetOptions = {}
  const sent: string[] = []
  const client = {
    state: first,
    role: () => 'owner',
    showModal: (_title: string, _body: unknown, ...sheet: [SubmitHandler, SheetOptions]) => {
      ;[save, options] = sheet
    },
    command: async (type: string, data: { storeId?: string }) => {
      // A command for the whole shop has no `storeId`, so it is listed as `plugins.disable
      // undefined`.
      sent.push(`${type} ${data.storeId}`)
      // The state has to move on with each command, since the sheet's save reads `client.state`
      // again after each one.
      client.state = run(client.state, command(type, data))
    },
    closeModal() {},
    render() {},
    toast() {},
  }
  createPluginsUI(client as unknown as Client).open()
  const switchOf = (storeId: string, checked: boolean) =>
    ({ name: `plugin:restaurant:${storeId}`, type: 'checkbox', checked, dataset: {} }) as unknown as HTMLInputElement
  const changed = pressed.map((storeId) => switchOf(storeId, false))
  // Runs the sheet's own input listener, which marks the field as changed. The untouched switches
  // below skip this and so must be left out on saving.
  for (const field of changed) options.input?.[0]?.run(field, {} as Event)
  const elements = [...changed, ...untouched.map((storeId) => switchOf(storeId, true))]
  await save({ elements } as unknown as HTMLFormElement)
  return { sent, state: client.state }
}

test('saving the plugins sends only the switches that were changed in the form', async () => {
  // The form still shows `beach` as on while the state has it off. If unmarked switches were read,
  // saving would turn `beach` on again.
  const changedMeanwhile = run(state, command('plugins.disable', { id: 'restaurant', storeId: 'beach' }))
  const { sent } = await saveSwitches(changedMeanwhile, ['main'], ['beach'])
  expect(sent).toContain('plugins.disable main')
  expect(sent.join()).not.toContain('beach')
})

test('a plugin that was turned off in all open stores is off in a new store', async () => {
  const closed = command('entity.upsert', { id: 'closed', name: 'Closed', active: false }, { entity: 'stores' })
  // `closed` is inactive and gets no switch, so turning off `main` and `beach` covers all open
  // stores. The save should then turn off the plugin for the whole shop too, which is what a later
  // store such as `ubud` goes by.
  const saved = await saveSwitches(run(state, closed), ['main', 'beach'])
  const ubud = command('entity.upsert', { id: 'ubud', name: 'Ubud' }, { entity: 'stores' })
  expect(pluginActive(run(saved.state, ubud), 'restaurant', 'ubud')).toBe(false)
})
