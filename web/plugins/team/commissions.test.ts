import { expect, test } from 'vitest'
import { shop } from '../../../shared/testing/shop.ts'
import type { Client } from '../../client/client.ts'
import { fakeForm } from '../../ui/fake-form.ts'
import { createCommissionsUI } from './commissions.ts'

test('the commissions of a store don’t show the preview of another store', async () => {
  let sheet = ''
  const page = { activeStore: 'main' }
  const client = {
    state: shop(),
    envelope: { demo: true },
    page,
    role: () => 'owner',
    now: () => '2027-01-03T04:00:00Z',
    money: String,
    showModal: (_title: string, body: unknown) => {
      sheet = String(body)
    },
  }
  const form = Object.assign(fakeForm({ from: '2027-01-01', to: '2027-01-02' }), { isConnected: true })
  const document = { querySelector: () => form } as unknown as Document
  const { actions } = createCommissionsUI(client as unknown as Client, { document })
  await actions.commission({ dataset: { commissionAction: 'preview' } } as unknown as HTMLElement)
  expect(sheet).toContain('Validate the statement')
  page.activeStore = 'beach'
  actions['commissions-open']()
  expect(sheet).not.toContain('Validate the statement')
})
