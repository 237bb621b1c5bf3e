/*
 * Checks who may approve an operator's action, when no PIN is asked for, and how a request is
 * worded. `createTestApproval` puts a team of four behind a client stub, with dependencies that
 * are offline, hold no sealed grant and confirm no PIN. Tests that open a sheet pass a happy-dom
 * document and don't await the request, which stays pending until the sheet is answered; the
 * others do with an empty object as the page.
 */
import { GlobalWindow } from 'happy-dom'
import { afterEach, expect, test, vi } from 'vitest'
import { shop } from '../../shared/testing/shop.ts'
import type { Client } from '../client/client.ts'
import { formatMoney } from '../i18n.ts'
import { createApproval } from './approval-sheet.ts'

// Without this, the stubbed globals would remain in place for later tests.
afterEach(() => vi.unstubAllGlobals())

function createTestApproval(operator: string, roleId: string, inactiveIds: string[] = [], page = {} as Document) {
  const member = (id: string, role: string, fields = {}) => ({
    id,
    name: id.toUpperCase(),
    role,
    active: !inactiveIds.includes(id),
    ...fields,
  })
  // In `main`, `sari` counts as a manager and `made` as a cashier, the reverse of their general
  // roles, so ignoring the store's roles would change the results.
  const staff = [
    member('wayan', 'owner'),
    member('dewi', 'manager'),
    member('sari', 'cashier', { storeRoles: { main: 'manager' } }),
    member('made', 'manager', { storeRoles: { main: 'cashier' } }),
  ]
  const notices: string[] = []
  const client = {
    envelope: null,
    state: shop({ staff }),
    page: { activeStore: 'main' },
    actor: () => operator,
    roleId: () => roleId,
    money: (amount: number) => formatMoney(amount),
    toast: (text: string) => notices.push(text),
    errorText: String,
  } as unknown as Client
  const deps = {
    page,
    online: () => false,
    // Being offline without a sealed grant makes `verifyManager` refuse before it calls
    // `verifyStaffPin`.
    hasSealedGrant: () => false,
    verifyStaffPin: async () => null,
  }
  return { notices, client, approval: createApproval(client, deps) }
}

test('the approvers are the owners and managers of this store, except the manager who asks', () => {
  const approvers = (operator: string) =>
    createTestApproval(operator, 'manager')
      .approval.approvers()
      .map(({ id, role }) => `${id}: ${role}`)
  // `made` is absent as a cashier of this store, not because of asking.
  expect(approvers('made')).toEqual(['wayan: owner', 'dewi: manager', 'sari: manager'])
  expect(approvers('dewi')).toEqual(['wayan: owner', 'sari: manager'])
  expect(approvers('wayan')).toContain('wayan: owner')
})

test('an owner’s own request is approved at once, and a cashier’s fails if no manager is active', async () => {
  const owner = createTestApproval('wayan', 'owner')
  const need = { action: 'comp', amount: 5000 } as const
  expect(await owner.approval.ask([need])).toEqual({ staffId: 'wayan', self: true, actions: [need], offline: true })
  expect(owner.notices).toEqual(['Approved by WAYAN'])

  // Leaves only `made` active, who is a cashier here, so no approver remains.
  const everybody = ['wayan', 'dewi', 'sari']
  const nobody = { code: 'APPROVAL_INVALID' }
  await expect(createTestApproval('made', 'cashier', everybody).approval.ask([need])).rejects.toMatchObject(nobody)
  // The business's key acts as "owner", who is nobody on the team.
  expect(await createTestApproval('owner', 'owner', everybody).approval.ask([need])).toMatchObject({ staffId: 'owner' })
})

test('the approval sheet clears the offline PIN of a manager who never signed in on this device', async () => {
  const { document, FormData, MutationObserver } = new GlobalWindow()
  // These constructors come from the window that owns the document, so that they fit its elements.
  vi.stubGlobal('FormData', FormData)
  vi.stubGlobal('MutationObserver', MutationObserver)
  // With `wayan` and `sari` inactive, `dewi` is the only approver left.
  const { approval } = createTestApproval('made', 'cashier', ['wayan', 'sari'], document as unknown as Document)
  // The `catch` keeps a later rejection from being reported as unhandled.
  approval.ask([{ action: 'comp', amount: 5000 }]).catch(() => undefined)
  const [field, message] = [document.querySelector('input'), document.querySelector('[role="alert"]')]
  if (field) field.value = '4711'
  document.querySelector('form')?.requestSubmit()
  // The PIN check is asynchronous, so the message has to appear before the field is examined.
  await vi.waitFor(() => expect(message?.textContent).toContain('sign in once online'))
  expect(field?.value).toBe('')
})

test('an approval request names the action, its amount and its ceiling', () => {
  const { describe } = createTestApproval('made', 'cashier').approval
  expect(describe({ action: 'discount', percent: 33.33, limit: 20 })).toBe('Discount of 33,33 % (ceiling 20 %)')
  expect(describe({ action: 'availability' })).toBe('Selling a paused or sold-out item')
  // Also in a blind close: nobody agrees to a sum that they don't know.
  expect(describe({ action: 'cash.difference', amount: -5000 })).toMatch(/^Cash difference of Rp\s5\.000$/)
  // Without an `amount`, the text says that the sum was unknown, and the limit is not mentioned.
  const unknown = describe({ action: 'cash.difference', limit: 10_000 })
  expect(unknown).toBe('Cash difference that the till did not know yet')
})

test.each([
  ['table.move', 'restaurant.table.move', 'Table move'],
  ['price.override', 'sale.complete', 'Type the price of an open-price item'],
])('an approval request for the permission %s names what is done with it', (permission, type, name) => {
  // The row names the command if `permissionOf` gives this permission for its type, and otherwise
  // the permission itself, as for `price.override` with `sale.complete`.
  const page = new GlobalWindow().document as unknown as Document
  const { approval } = createTestApproval('made', 'cashier', ['wayan', 'sari'], page)
  // The sheet is built before the request first waits, so the dialog can be queried on the next
  // line.
  approval.ask([{ action: 'permission', permissions: [permission] }], { author: 'made', type }).catch(String)
  expect(page.querySelector('[role="dialog"]')?.textContent).toContain(name)
})
