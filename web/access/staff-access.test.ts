/*
 * Builds the access rows and sheets of staff members on a hand-made client, and checks who is
 * offered what and what is sent. `office` takes the principal that the device is signed in as, and
 * keeps each command's data in `sent` and the latest sheet's handler in `submit`. A test calls an
 * action with a fake element, which opens a sheet, and then `save`, which passes form values to
 * that handler. The server request fails by default, so password sheets can't open here.
 */
import { expect, test } from 'vitest'
import { shop } from '../../shared/testing/shop.ts'
import type { Principal } from '../../shared/wire/principal.ts'
import type { Client, SubmitHandler } from '../client/client.ts'
import { fakeForm } from '../ui/fake-form.ts'
import { pageWith } from '../ui/fake-page.ts'
import { html } from '../ui/html.ts'
import { createStaffAccess } from './staff-access.ts'

const staff = [
  { id: 'wayan', name: 'Wayan', role: 'owner' },
  { id: 'mia', name: 'Mia', role: 'manager' },
  { id: 'ana', name: 'Ana', role: 'cashier' },
]
const stores = ['main', 'beach'].map((id) => ({ id, name: id, active: true }))

function office(principal: Principal, fields: object = {}) {
  const sent: object[] = []
  let submit: SubmitHandler | null = null
  const client = {
    state: shop({ staff, stores }),
    envelope: { principal },
    page: { activeStore: 'main' },
    // The fallback id `owner` matches no staff row, as with the owner key. Role checks then find
    // no acting member and decide by the kind of principal.
    actor: () => principal.staffId ?? 'owner',
    role: () => staff.find(({ id }) => id === principal.staffId)?.role ?? 'owner',
    command: async (_type: string, data: object) => sent.push(data),
    // The error has no `status`, which is how the code recognises that no server answered.
    request: async () => {
      throw new Error('no answer')
    },
    showModal: (_title: string, _body: unknown, handler: SubmitHandler) => {
      submit = handler
    },
    closeModal() {},
    render() {},
    toast() {},
    ...fields,
  }
  const access = createStaffAccess(client as unknown as Client)
  // Looks for the action names in the markup, so the result doesn't depend on the wording of the
  // rows.
  const rows = (id: string) => {
    const member = client.state.staff.find((row) => row.id === id)
    const text = member ? access.accessRows(member).join('') : ''
    return [text.includes('store-roles') && 'roles', text.includes('account-password') && 'password'].filter(Boolean)
  }
  return { access, rows, sent, save: async (values: Record<string, string>) => submit?.(fakeForm(values)) }
}

const account = (staffId: string): Principal => ({ kind: 'staff', staffId, deviceId: 'desk' })
const element = (id: string, form: unknown = null) =>
  ({ dataset: { id }, closest: () => form }) as unknown as HTMLElement

// Mia gets a password row on her own account, but none on the owner's device, where her PIN role
// is manager and the key isn't hers.
test.each<[who: string, principal: Principal, wayan: string[], mia: string[], ana: string[]]>([
  ['the owner’s key', { kind: 'owner' }, ['password'], ['roles', 'password'], ['roles']],
  ['the owner’s account', account('wayan'), ['password'], ['roles', 'password'], ['roles']],
  ['a manager’s account', account('mia'), [], ['password'], []],
  ['a manager on the owner’s device', { kind: 'owner', staffId: 'mia' }, [], [], []],
  ['a till', { kind: 'device', deviceId: 'till-1' }, [], [], []],
])('%s sees buttons only for the roles and passwords that it may change', (_who, principal, ...expected) => {
  const { rows } = office(principal)
  expect(['wayan', 'mia', 'ana'].map(rows)).toEqual(expected)
})

test('roles per store are saved only for stores that differ, and as null if none does', async () => {
  const { access, save, sent } = office({ kind: 'owner' })
  access.actions['store-roles'](element('mia'))
  // Field numbers follow the order of the shops: 0 is `main`, 1 is `beach`. An empty value stands
  // for the main role, so `main` is left out of the saved record.
  await save({ storeRole0: '', storeRole1: 'cashier' })
  await save({ storeRole0: '', storeRole1: '' })
  expect(sent).toEqual([
    { id: 'mia', storeRoles: { beach: 'cashier' } },
    { id: 'mia', storeRoles: null },
  ])
})

test('opening the roles per store from an edited form asks first', () => {
  const titles: string[] = []
  const showModal = (title: string) => void titles.push(title)
  const { access } = office({ kind: 'owner' }, { showModal })
  const form = pageWith(html`<form><input name="name" value="Mia"></form>`).querySelector('form') as HTMLFormElement
  access.actions['store-roles'](element('mia', form))
  // The value now differs from the one in the markup, which makes the form count as edited.
  for (const field of form.querySelectorAll('input')) field.value = 'Mia Sari'
  access.actions['store-roles'](element('mia', form))
  expect(titles).toEqual(['Role per shop · Mia', 'Discard changes?'])
})

test('setting a password is refused without a connection to the server', async () => {
  const { access } = office({ kind: 'owner' })
  await expect(access.actions['account-password'](element('mia'))).rejects.toThrow('A connection to the server')
})
