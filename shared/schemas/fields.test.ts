/*
 * Saves rows through the field tables of real collections and checks what is refused, kept, reset
 * or removed. Most cases depend on the difference between a field that is missing from the input,
 * which keeps its stored value, and one that is null. The last test installs a plugin of its own,
 * and the registered ones are put back after each test.
 */
import { afterEach, expect, test } from 'vitest'
import type { State } from '../state/model.ts'
import { savedRow } from '../testing/entities.ts'
import { item, NOON, refusal, shop } from '../testing/shop.ts'
import { FIELD } from './fields.ts'
import { installPlugins, registeredPlugins } from './hooks.ts'

const customers = [{ id: 'budi', name: 'Budi', phone: '0812345', creditLimit: 50_000, points: 12 }]

// The first case lacks name and price too. The unknown key is reported because all keys of the
// input are checked before the first field is read.
test.each<[name: string, entity: string, data: Record<string, unknown>, detail: string]>([
  [
    'an unknown field, even if required ones are missing',
    'items',
    { id: 'new', colour: 'red' },
    'UNKNOWN_FIELD: data.colour is not a known field',
  ],
  ['a new row without a required field', 'items', { id: 'new', name: 'New' }, 'REQUIRED_FIELD: data.price is required'],
  ['an emptied required field', 'items', { id: 'tea', name: null }, 'REQUIRED_FIELD: data.name is required'],
  [
    'an unknown category',
    'items',
    { id: 'tea', categoryId: 'hot' },
    'UNKNOWN_REFERENCE: data.categoryId references unknown categories "hot"',
  ],
  [
    'an email address without a top-level domain',
    'customers',
    { id: 'budi', email: 'budi@shop' },
    'INVALID_EMAIL: data.email',
  ],
  [
    'an unknown tax class',
    'items',
    { id: 'tea', taxClass: 'drink' },
    'TAX_CLASS_UNKNOWN: data.taxClass must be one of food',
  ],
  [
    'data of an unknown plugin',
    'items',
    { id: 'tea', ext: { salon: {} } },
    'UNKNOWN_FIELD: data.ext.salon is not a known field',
  ],
])('saving a row refuses %s', (_name, entity, data, detail) => {
  expect(refusal(() => savedRow(shop({ customers }), entity, data))).toContain(detail)
})

test('an edit keeps missing and read-only fields, and null resets or removes a field', () => {
  const state = shop({ customers: [{ ...customers[0]!, visits: 3, lastVisitAt: NOON }] })
  // Covers four rules in one edit: `phone` has a default and goes back to an empty text,
  // `creditLimit` is optional and disappears, `visits` is read-only and stays 3, and `createdBy`
  // is accepted but ignored.
  const row = savedRow(state, 'customers', { id: 'budi', phone: null, creditLimit: null, visits: 99, createdBy: 'ana' })
  // The text fixes the order of the keys as well, which follows the field table and not the input.
  expect(JSON.stringify(row)).toBe(
    JSON.stringify({
      id: 'budi',
      name: 'Budi',
      phone: '',
      email: '',
      address: '',
      note: '',
      active: true,
      points: 12,
      visits: 3,
      totalSpent: 0,
      lastVisitAt: NOON,
      updatedAt: NOON,
    }),
  )
})

test('a new customer has no date of a last visit', () => {
  expect(savedRow(shop(), 'customers', { id: 'budi', name: 'Budi' })).not.toHaveProperty('lastVisitAt')
})

test('saving a row keeps an invalid stored value unless the value is sent again', () => {
  const [main] = shop().stores
  // The favorite refers to an item that the shop lacks. Stored values are copied without
  // validation, so changing only the phone number still works; otherwise one outdated reference
  // would block every edit of the store.
  const state = shop({ stores: [{ ...main!, favorites: [{ itemId: 'gone' }] }] })
  expect(savedRow(state, 'stores', { id: 'main', phone: '021' })?.favorites).toEqual([{ itemId: 'gone' }])
  expect(refusal(() => savedRow(state, 'stores', { id: 'main', favorites: [{ itemId: 'gone' }] }))).toContain(
    'UNKNOWN_FAVORITE',
  )
})

test('an empty text removes the tax class of an item', () => {
  const state = shop({ items: [item('tea', 15_000, { taxClass: 'hotel' })] })
  expect(savedRow(state, 'items', { id: 'tea', taxClass: '' })).not.toHaveProperty('taxClass')
})

test('each new row gets its own default lists', () => {
  const [a, b] = ['a', 'b'].map((id) => savedRow(shop(), 'items', { id, name: id, price: 0 }))
  expect(a?.tags).toEqual([])
  // The default list belongs to the field table, which all rows share. Without a copy for each
  // row, adding a tag to one item would add it to others.
  expect(a?.tags).not.toBe(b?.tags)
})

const withExt = (ext: NonNullable<State['items'][number]['ext']>) => shop({ items: [item('cut', 90_000, { ext })] })

/**
 * Taken before a test installs its own plugins, since the registry is shared by the tests of this
 * module.
 */
const plugins = registeredPlugins()

afterEach(() => {
  installPlugins(plugins)
})

test('editing the plugin data of an item merges its fields, and keeps data of other plugins', () => {
  installPlugins([{ id: 'salon', ext: { items: { minutes: FIELD.int(0, 600, 30), room: FIELD.str(20) } } }])
  // `retired` has data on the item but isn't installed. Its data may stay, because only ids in the
  // input are looked up among the plugins.
  const state = withExt({ salon: { minutes: 45, room: 'A' }, retired: { x: 1 } })
  // Each call saves to the same starting state, so the removal of `salon` in one line doesn't
  // affect the next.
  const ext = (change: unknown) => savedRow(state, 'items', { id: 'cut', ext: change })?.ext
  // `minutes` keeps its stored 45 and doesn't fall back to the default of 30, since the stored
  // plugin data is passed on as the existing record.
  expect(ext({ salon: { room: 'B' } })).toEqual({ salon: { minutes: 45, room: 'B' }, retired: { x: 1 } })
  expect(ext({ salon: null })).toEqual({ retired: { x: 1 } })
  expect(ext({})).toEqual({ salon: { minutes: 45, room: 'A' }, retired: { x: 1 } })
  // Null for the whole field skips the plugin validator and drops the data of all plugins, even
  // `retired`. An empty object, as above, changes nothing.
  expect(ext(null)).toBeUndefined()
  expect(refusal(() => ext({ salon: { minutes: 900 } }))).toBe('INVALID_NUMBER: data.ext.salon.minutes must be <= 600')
})
