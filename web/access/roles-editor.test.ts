/*
 * Runs the roles editor against a fake client that applies its commands to a test shop. Opening a
 * sheet stores its markup and submit handler, `save` hands form values to that handler, and `role`
 * then looks the role up in the resulting state. A sheet must be opened before each save, because
 * the handler compares the form with the role as it was at opening.
 */
import { expect, test } from 'vitest'
import type { PlainObject } from '../../shared/core/validate.ts'
import { PERMISSION_IDS } from '../../shared/schemas/permissions.ts'
import { DEFAULT_ROLES } from '../../shared/schemas/role-rights.ts'
import { command, run, shop } from '../../shared/testing/shop.ts'
import type { Client, SubmitHandler } from '../client/client.ts'
import { fakeForm } from '../ui/fake-form.ts'
import { html } from '../ui/html.ts'
import { createRolesUI, readLimits } from './roles-editor.ts'

function office(state = shop()) {
  const sheet = { body: '', submit: null as SubmitHandler | null }
  const client = {
    state,
    // Replaces the state, as a sync would, so the editor sees later changes only if it reads
    // `client.state` again.
    async command(type: string, data: PlainObject, options: object) {
      client.state = run(client.state, command(type, data, options))
    },
    showModal(_title: string, body: never, submit: SubmitHandler | null) {
      Object.assign(sheet, { body: html`${body}`.text, submit })
    },
    render() {},
    closeModal() {},
    toast() {},
    uid: () => 'new',
    roleId: () => 'owner',
  }
  const roles = createRolesUI(client as unknown as Client)
  // Resolves without doing anything if no sheet with a handler was opened.
  const save = async (values: Record<string, string | boolean>) => sheet.submit?.(fakeForm(values))
  return { client, roles, sheet, save, role: (id: string) => client.state.roles?.find((role) => role.id === id) }
}

/** Every switch of a role as it stands, with what is changed of it. */
const switchValues = (id: string, changes: Record<string, string | boolean>) => {
  // The ticks come from the default roles, not from the current state, so a form can be older than
  // the role it is saved to.
  const rights = DEFAULT_ROLES.find((role) => role.id === id)?.permissions ?? []
  return { name: '', active: true, ...Object.fromEntries(rights.map((key) => [`permission-${key}`, true])), ...changes }
}

test('switching off a permission in the roles editor also removes its approval', async () => {
  const { roles, save, role } = office()
  roles.edit('cashier')
  // The form still asks for approval of a permission that it switches off. The approval must be
  // dropped on saving.
  await save(switchValues('cashier', { 'permission-sale.refund': false, 'approval-sale.refund': true }))
  expect(role('cashier')?.permissions).not.toContain('sale.refund')
  expect(role('cashier')?.approvals).toEqual([])
  roles.edit('cashier')
  await save(switchValues('cashier', { 'approval-sale.refund': true, limitRefundAmount: '50000' }))
  expect(role('cashier')).toMatchObject({ approvals: ['sale.refund'], limits: { refundAmount: 50_000 } })
  roles.edit('cashier')
  // Without limit fields `readLimits` gives null, which clears the 50000 saved before.
  await save(switchValues('cashier', {}))
  expect(role('cashier')).not.toHaveProperty('limits')
})

test('saving a role doesn’t restore a permission that somebody removed while the editor was open', async () => {
  const { client, roles, save, role } = office()
  roles.edit('waiter')
  // Leaves one permission while the sheet still shows the default ones. Their ticks equal the
  // opened role, so they count as unchanged, and only the newly ticked one is added.
  await client.command('entity.upsert', { id: 'waiter', permissions: ['ticket.save'] }, { entity: 'roles' })
  await save(switchValues('waiter', { 'permission-price.override': true }))
  expect(role('waiter')?.permissions).toEqual(['ticket.save', 'price.override'])
})

test('a copied role offers only the permissions of its template, and needs a name', async () => {
  const { roles, sheet, save, role } = office()
  roles.edit()
  expect(sheet.body).not.toMatch(/data-id="owner"/)
  roles.duplicate('waiter')
  expect(sheet.body).toContain('Waiter (copy)')
  expect(sheet.body).not.toMatch(/permission-(shift.manage|stock.write|reports.view)/)
  // The copy has the id `new`, which is not a seeded role, so an empty name is refused. The sheet
  // stays usable for the next attempt.
  await expect(save(switchValues('waiter', {}))).rejects.toThrow('Give the role a name.')
  await save(switchValues('waiter', { name: 'Terrace' }))
  expect(role('new')).toMatchObject({ name: 'Terrace', base: 'waiter' })
})

test('saving the owner role keeps all of its permissions', async () => {
  const { roles, save, role } = office()
  roles.edit('owner')
  // The owner's sheet has no switches. Missing values must not be read as switched off.
  await save({ name: 'Ibu' })
  expect(role('owner')).toMatchObject({ name: 'Ibu', active: true, permissions: PERMISSION_IDS })
})

// 12.346 becomes 12.35 and 999.5 becomes 1000. An empty text sets no limit, while 120 percent and
// negative amounts throw.
test.each<[Record<string, string>, unknown]>([
  [
    { limitDiscountPercent: ' 12.346 ', limitCompAmount: '999.5' },
    { discountPercent: 12.35, compAmount: 1000 },
  ],
  [{ limitDiscountPercent: '' }, null],
  [{ limitDiscountPercent: '120' }, 'refused'],
  [{ limitRefundAmount: '-1' }, 'refused'],
])('readLimits rounds the limits of a role, and refuses invalid ones: %j', (values, limits) => {
  if (limits === 'refused') expect(() => readLimits(values)).toThrow('Invalid ceiling')
  else expect(readLimits(values)).toEqual(limits)
})
