/*
 * Tests the forms for stations and for the stations of an item against a small shop in memory.
 * `office` fakes the client: commands run through the shared engine and replace `world.state`, and
 * the latest modal leaves its submit function and text in `world`. `edit` opens a station's form
 * and submits it with given values. A successful save opens the list of stations again, so
 * `world.submit` then belongs to the list and no longer to the form.
 */
import { beforeEach, expect, test } from 'vitest'
import { applyCommand } from '../../../shared/engine/apply.ts'
import type { Command } from '../../../shared/state/command.ts'
import type { State } from '../../../shared/state/model.ts'
import { command, item, shop } from '../../../shared/testing/shop.ts'
import { setLanguage, t } from '../../i18n.ts'
import { fakeForm } from '../../ui/fake-form.ts'
import { pageWith } from '../../ui/fake-page.ts'
import { html } from '../../ui/html.ts'
import { createItemStations } from './item-stations.ts'
import { createStations } from './stations.ts'

/**
 * Also the expected value in the test of a default station that is switched off, so no test may
 * change it.
 */
const on = { plugins: { production: { enabled: true } } } as unknown as State['settings']

function office(role = 'owner') {
  const world = {
    state: shop({
      settings: on,
      categories: ['food', 'drinks'].map((id) => ({ id, name: id })),
      items: [item('tea', 1)],
    }),
    submit: null as ((form: HTMLFormElement) => unknown) | null,
    body: '',
  }
  const notices: string[] = []
  const bound: string[][] = []
  let ids = 0
  const client = {
    // A getter, because each command replaces the state. A plain property would keep showing the
    // forms the first one.
    get state() {
      return world.state
    },
    command: async (type: string, data: Command['data'], more?: object) => {
      world.state = applyCommand(world.state, command(type, data, more))
    },
    role: () => role,
    roleId: () => role,
    // Counts from `st1` in each office, so tests can name the first station they create.
    uid: () => `st${++ids}`,
    t,
    showModal(_title: string, body: { text: string }, submit: typeof world.submit) {
      Object.assign(world, { submit, body: body.text })
    },
    closeModal() {},
    render() {},
    toast: (text: string) => notices.push(text),
  }
  const ui = createStations(client as never, {
    available: () => true,
    choices: () => [],
    nameFor: () => '',
    profileFor: () => 'default',
    bind: (...binding) => bound.push(binding),
  })
  const open = () => ui.actions['production-stations']?.({} as never)
  // An empty id opens the form of a new station. `whileOpen` changes the state between opening and
  // submitting, as a colleague on another device would.
  const edit = async (
    id: string,
    values: Record<string, string | boolean | string[]>,
    whileOpen = (state: State) => state,
  ) => {
    ui.actions['production-station']?.({ dataset: { id } } as never)
    world.state = whileOpen(world.state)
    // Stands for a form in which nothing else was filled in. As `category` is empty by default, a
    // call that doesn't name a station's categories unticks them.
    const before = { active: true, copies: '1', network: '', profile: 'default', category: [], ...values }
    await world.submit?.(fakeForm(before))
  }
  const station = (id: string) => world.state.stations?.find((row) => row.id === id)
  const route = (id: string) => world.state.categories.find((row) => row.id === id)?.ext?.production
  return { open, world, notices, bound, edit, station, route }
}

beforeEach(() => setLanguage('en'))

test('the network printer of a station can be set and removed', async () => {
  const { edit, station, world } = office()
  await edit('bar', { name: 'Bar', network: ' 10.0.0.9 ', copies: '2' })
  expect(station('bar')).toMatchObject({
    name: 'Bar',
    copies: 2,
    target: 'printer',
    printer: { type: 'tcp', host: '10.0.0.9', port: 9100 },
  })
  // Still only `kitchen` and `bar`: saving changed the existing station and didn't add a third.
  expect(world.state.stations).toHaveLength(2)
  await expect(edit('bar', { name: 'Bar', network: 'http://printer' })).rejects.toThrow('STATION_PRINTER_INVALID')
  // Leaving out `network` submits an empty address, which removes the printer and sends the slips
  // back to the till.
  await edit('bar', { name: 'Bar' })
  expect(station('bar')).toMatchObject({ target: 'till' })
  expect(station('bar')?.printer).toBeUndefined()
})

test('a category keeps its other stations, and uses the default one if none is left', async () => {
  const { edit, route } = office()
  await edit('', { name: 'Grill', category: ['food'] })
  await edit('bar', { name: 'Bar', category: ['food', 'drinks'] })
  // `bar` is appended to the route that food already had, and drinks gets its first one.
  expect([route('food'), route('drinks')]).toEqual([{ stationIds: ['st1', 'bar'] }, { stationIds: ['bar'] }])
  await edit('bar', { name: 'Bar', category: ['food'] })
  // Unticking drinks removes its only station, so its whole route disappears instead of staying as
  // an empty list.
  expect([route('food'), route('drinks')]).toEqual([{ stationIds: ['st1', 'bar'] }, undefined])
})

test('saving a default station doesn’t store its translated name, unless it was changed', async () => {
  const { edit, station } = office()
  setLanguage('id')
  // `Dapur` is what the form shows for the seeded kitchen in this language. Typing the same name
  // counts as no change, so `Kitchen` stays stored while the copies are saved.
  await edit('kitchen', { name: 'Dapur', copies: '3' })
  expect(station('kitchen')).toMatchObject({ name: 'Kitchen', copies: 3 })
  await edit('kitchen', { name: 'Dapur belakang', copies: '3' })
  expect(station('kitchen')?.name).toBe('Dapur belakang')
})

test('saving a station keeps the name that a colleague gave it meanwhile, and is refused if they deleted it', async () => {
  const { edit, station } = office()
  await edit('', { name: 'Grill' })
  // Applies the command directly to the state, past the client, so that the open form doesn't
  // learn of it.
  const changeGrill = (type: string, data: object) => (state: State) =>
    applyCommand(state, command(type, { id: 'st1', ...data }, { entity: 'stations' }))
  // The form was opened with `Grill` and submits `Grill`, so the name counts as untouched and the
  // colleague's `Barbecue` wins. The copies did change and are saved.
  await edit('st1', { name: 'Grill', copies: '2' }, changeGrill('entity.upsert', { name: 'Barbecue' }))
  expect(station('st1')).toMatchObject({ name: 'Barbecue', copies: 2 })
  const saveDeleted = edit('st1', { name: 'Barbecue', copies: '3' }, changeGrill('entity.delete', {}))
  await expect(saveDeleted).rejects.toThrow('DELETED_MEANWHILE')
})

test('managers see the stations, waiters don’t, and only owners choose the default one', async () => {
  const manager = office('manager')
  manager.open()
  // Managers get the list without a submit function and without the field for the default station.
  expect([manager.world.submit, manager.world.body.includes('defaultStationId')]).toEqual([null, false])
  const owner = office()
  owner.open()
  await owner.world.submit?.(fakeForm({ defaultStationId: 'bar' }))
  expect(owner.world.state.settings.plugins).toMatchObject({ production: { config: { defaultStationId: 'bar' } } })
  const waiter = office('waiter')
  waiter.open()
  // Waiters get no modal at all, but a single notice.
  expect([waiter.world.body, waiter.notices.length]).toEqual(['', 1])
})

test('saving the list of stations keeps a default station that is switched off', async () => {
  const { edit, world } = office()
  await edit('kitchen', { name: 'Kitchen', active: false })
  // Saving the kitchen has opened the list again, so this submits the list. The settings stay as
  // they were, although the form names `bar`.
  await world.submit?.(fakeForm({ defaultStationId: 'bar' }))
  expect(world.state.settings.plugins).toEqual(on.plugins)
})

test('saving an item keeps a station of its route that is switched off', async () => {
  const { edit, world } = office()
  await edit('bar', { name: 'Bar', active: false })
  const tea = item('tea', 1, { ext: { production: { stationIds: ['bar'] } } })
  const { itemSection, applyItem } = createItemStations(world)
  const form = pageWith(html`<form>${itemSection(tea)}</form>`).querySelector('form')
  const changes = {}
  if (form) applyItem(form, changes, tea)
  // The inactive station is still shown, marked as such, and applying the untouched form records
  // no change, so the route isn't lost.
  expect([form?.textContent.includes('Bar · inactive'), changes]).toEqual([true, {}])
})

test('the item form names the stations of the category that is chosen', () => {
  const { world } = office()
  // Set directly, since this test only reads the route and needs no command.
  world.state.categories = [{ id: 'drinks', name: 'Drinks', ext: { production: { stationIds: ['bar'] } } }]
  const { itemSection, syncCategory } = createItemStations(world)
  const form = pageWith(html`<form>${itemSection(undefined)}</form>`).querySelector('form')
  // No category is chosen yet, so the text names the default station. `syncCategory` then replaces
  // it with the station of drinks.
  expect(form?.textContent).toContain('category (Kitchen)')
  if (form) syncCategory?.(form, 'drinks')
  expect(form?.textContent).toContain('category (Bar)')
})
