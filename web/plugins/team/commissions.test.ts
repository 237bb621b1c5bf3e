import { expect, test } from 'vitest'
import { NOON, shop } from '../../../shared/testing/shop.ts'
import type { Client } from '../../client/client.ts'
import { t } from '../../i18n.ts'
import { fakeForm } from '../../ui/fake-form.ts'
import { formWith } from '../../ui/fake-page.ts'
import { html } from '../../ui/html.ts'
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

test('the commissions of a period with receipts that only the server has are refused offline', async () => {
  const form = formWith(html`<input name="from" value="2020-01-01"><input name="to" value="2020-01-31">`)
  form.id = 'modal-form'
  const client = {
    state: shop({ history: { partial: true, from: NOON } }),
    page: { activeStore: 'main', presses: 0 },
    networkDown: () => true,
    errorText: String,
  }
  const { actions } = createCommissionsUI(client as never, { document: form.ownerDocument })
  const button = { dataset: { commissionAction: 'preview' } } as unknown as HTMLElement
  await expect(actions.commission(button)).rejects.toThrow(t('plugin.team.commission.unavailable'))
})
