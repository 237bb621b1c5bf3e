import { expect, test, vi } from 'vitest'
import type { State } from '../../shared/state/model.ts'
import { command, run, shop } from '../../shared/testing/shop.ts'
import { pageWith } from '../ui/fake-page.ts'
import { html } from '../ui/html.ts'
import { createStoreForm } from './store-form.ts'

/** Saves the form of a store with its switch off, as far as it has one. */
async function closeStore(state: State, id: string): Promise<unknown> {
  const { extraContent, read } = createStoreForm({ state, money: String }).stores()
  const page = pageWith(html`<form>${extraContent?.({ id })}</form>`)
  vi.stubGlobal('FormData', (page.defaultView as Window & typeof globalThis).FormData)
  page.querySelector('[name="active"]')?.removeAttribute('checked')
  return (await read?.({}, page.querySelector('form') as HTMLFormElement, { id }))?.active
}

test('a store can be closed by its switch, unless it has an open shift or is the only one', async () => {
  const state = run(shop(), command('entity.upsert', { id: 'beach', name: 'Beach' }, { entity: 'stores' }))
  expect(await closeStore(state, 'beach')).toBe(false)
  const selling = run(state, command('shift.open', { id: 's1', storeId: 'beach' }))
  await expect(closeStore(selling, 'beach')).rejects.toThrow('shift')
  expect(await closeStore(shop(), 'main')).toBeUndefined()
})
