/*
 * Draws only the extra content of the store form on a fake page, changes it there and hands the
 * form to `read`, so that what is drawn and what is saved are checked together. `read` gets an
 * empty record for the main fields.
 */
import { expect, test, vi } from 'vitest'
import type { PlainObject } from '../../shared/core/validate.ts'
import type { State } from '../../shared/state/model.ts'
import { command, run, shop } from '../../shared/testing/shop.ts'
import { pageWith } from '../ui/fake-page.ts'
import { html } from '../ui/html.ts'
import { createStoreForm } from './store-form.ts'

/** Returns what the form of a store saves, after `edit` changed its fields. */
async function readStoreForm(state: State, id: string, edit = (_page: Document) => {}) {
  const { extraContent, read } = createStoreForm({ state, money: String }).stores()
  const page = pageWith(html`<form>${extraContent?.({ id })}</form>`)
  // The form belongs to the window of the fake page, so FormData has to come from that window too.
  vi.stubGlobal('FormData', (page.defaultView as Window & typeof globalThis).FormData)
  edit(page)
  return read?.({}, page.querySelector('form') as HTMLFormElement, { id })
}

/** Saves the form of a store with its switch off, as far as it has one. */
const closeStore = async (state: State, id: string): Promise<unknown> =>
  (await readStoreForm(state, id, (page) => page.querySelector('[name="active"]')?.removeAttribute('checked')))?.active

test('a store can be closed by its switch, unless it has an open shift or is the only one', async () => {
  const state = run(shop(), command('entity.upsert', { id: 'beach', name: 'Beach' }, { entity: 'stores' }))
  expect(await closeStore(state, 'beach')).toBe(false)
  const selling = run(state, command('shift.open', { id: 's1', storeId: 'beach' }))
  await expect(closeStore(selling, 'beach')).rejects.toThrow('shift')
  // Without a second store there is no switch to turn off, and `active` is left out of the result.
  expect(await closeStore(shop(), 'main')).toBeUndefined()
})

test('the prices of a new store include tax if those of all stores that sell do', async () => {
  const store = (data: PlainObject) => command('entity.upsert', data, { entity: 'stores' })
  const included = run(
    shop(),
    store({ id: 'main', pricesInclude: 'all' }),
    store({ id: 'store-room', name: 'Store room', kind: 'warehouse' }),
  )
  // No store has the id beach yet, so it counts as new. The warehouse lacks the setting but
  // doesn't sell.
  expect(await readStoreForm(included, 'beach')).toHaveProperty('pricesInclude', 'all')
  const mixed = run(included, store({ id: 'beach', name: 'Beach' }))
  // Now beach exists, so nothing is preset for it. As it sells without the setting, airport gets
  // nothing either.
  expect(await readStoreForm(mixed, 'beach')).not.toHaveProperty('pricesInclude')
  expect(await readStoreForm(mixed, 'airport')).not.toHaveProperty('pricesInclude')
})
