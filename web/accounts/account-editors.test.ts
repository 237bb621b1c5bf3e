/*
 * Drives the account editors through a fake client: one test reads which accounts the transfer
 * sheet offers, the other submits the settings sheet. Both run real commands on a shop's state, so
 * a sheet is checked together with the command it leads to. The fakes hold just the client members
 * that these sheets touch, hence the casts.
 */
import { expect, test } from 'vitest'
import type { PlainObject } from '../../shared/core/validate.ts'
import { command, run, shop } from '../../shared/testing/shop.ts'
import { accountBalance } from '../../shared/value/ledger.ts'
import type { Client } from '../client/client.ts'
import { formWith } from '../ui/fake-page.ts'
import { type Content, html } from '../ui/html.ts'
import { createAccountEditors } from './account-editors.ts'

test('the debt of a company’s account can be moved to the customer who bought the goods', () => {
  const start = shop({ customers: ['sari', 'budi'].map((id) => ({ id, name: id })) })
  const account = { id: 'account', name: 'Account', type: 'account', active: true } as const
  // The payment method must be in the state before the sale can charge it. Sari buys, but the
  // insurer's account is charged the 25,000.
  const state = run(
    { ...start, paymentMethods: [...start.paymentMethods, account] },
    command('account.open', { id: 'insurer', kind: 'company', label: 'Insurer' }),
    command('sale.complete', {
      customerId: 'sari',
      lines: [{ itemId: 'coffee', quantity: 1 }],
      payments: [{ methodId: 'account', amount: 25_000, accountId: 'insurer' }],
    }),
  )
  const shown: string[] = []
  const client = {
    state,
    page: { activeStore: 'main' },
    role: () => 'owner',
    showModal: (_title: string, body: Content) => void shown.push(html`${body}`.text),
  } as unknown as Client
  const { actions } = createAccountEditors(client, { openSheet() {}, onChange() {} })
  actions['folio-transfer']?.({ dataset: { id: 'insurer' } } as unknown as HTMLElement)
  // Budi bought nothing on this account, so one option remains. That it is Sari shows below, where
  // the transfer without an amount brings her the whole 25,000.
  const offered = [...(shown[0] ?? '').matchAll(/<option value="([^"]*)"/g)].map(([, id]) => id)
  expect(offered).toHaveLength(1)
  const refused = { fromAccountId: 'insurer', toAccountId: offered[0], reason: 'Not insured' }
  expect(accountBalance(run(state, command('account.transfer', refused)), 'sari')).toBe(25_000)
})

test('saving a store’s payment terms sends only edited ones, also if one of its favourite items was deleted', async () => {
  const store = { id: 'main', name: 'Main', active: true, favorites: [{ itemId: 'deleted' }] }
  let state = shop({ stores: [store] })
  let saved: unknown
  const client = {
    state,
    page: { activeStore: 'main' },
    role: () => 'owner',
    roleId: () => 'owner',
    // Updates the outer variable; `client.state` stays the shop as it was when the sheet opened.
    command: (type: string, data: PlainObject, fields: object) => (state = run(state, command(type, data, fields))),
    showModal(_title: string, body: Content, submit: (form: HTMLFormElement) => unknown) {
      const form = formWith(body)
      form.querySelector('[name="businessTermsDays"]')?.setAttribute('value', '45')
      saved = submit(form)
    },
    closeModal() {},
    render() {},
    toast() {},
  } as unknown as Client
  const { actions } = createAccountEditors(client, { openSheet() {}, onChange() {} })
  actions['folio-settings']?.({} as HTMLElement)
  // The fake submits while the modal opens, so the save has to be awaited here.
  await saved
  expect(state.stores[0]).toMatchObject({ businessTermsDays: 45, favorites: store.favorites })
  // The sheet showed 0 days as a default, and nobody edited it.
  expect(state.stores[0]).not.toHaveProperty('accountTermsDays')
})
