/*
 * Checks who may see sales and tickets, and which commands the access decision lets through for a
 * role. The visibility functions are called directly on small hand-made states. Reprints and
 * emails go through `decide`, and the permissions that a ticket needs come from
 * `commandPermissions`. The states hold just the rows that a rule reads, so a rule that starts to
 * read another row may need more data here.
 */
import { expect, test } from 'vitest'
import type { ReceiptRow } from '../receipts/rows.ts'
import type { Ticket } from '../tickets/rows.ts'
import '../engine/commands.ts'
import { commandPermissions } from './command-permissions.ts'
import { decide } from './decision.ts'
import { saleVisible, visibleTickets } from './visibility.ts'

test('a cashier sees their own sales, and colleagues’ sales only in their own open shift', () => {
  const sees = (row: object, status = 'open', role = 'cashier') => {
    const shifts = [{ id: 'mine', staffId: 'ana', status }]
    return saleVisible({ shifts }, { role, actorId: 'ana' }, row as ReceiptRow)
  }
  // Their own sale stays visible after the shift closes, because the staff id is compared before
  // any shift is looked up.
  expect(sees({ staffId: 'ana', shiftId: 'mine' }, 'closed')).toBe(true)
  expect(sees({ createdBy: 'ana' })).toBe(true)
  // Bob's sale is visible through Ana's shift while that is open. Closing it hides the sale again.
  expect(sees({ staffId: 'bob', shiftId: 'mine' })).toBe(true)
  expect(sees({ staffId: 'bob', shiftId: 'mine' }, 'closed')).toBe(false)
  // A manager holds `sales.viewAll`, which answers before the shift matters.
  expect(sees({ staffId: 'bob' }, 'closed', 'manager')).toBe(true)
})

test('a waiter doesn’t see the tickets of colleagues, unless the store shares all tickets', () => {
  const sees = (row: object, shared = false) => {
    const state = { stores: [{ id: 'main', ticketsVisibleToAll: shared }], tickets: [row as Ticket] }
    return visibleTickets(state, { role: 'waiter', actorId: 'ana' }, 'main').length > 0
  }
  // Creating the ticket is enough, even if a colleague changed it last.
  expect(sees({ createdBy: 'ana', updatedBy: 'bob' })).toBe(true)
  expect(sees({ createdBy: 'bob', updatedBy: 'bob' })).toBe(false)
  expect(sees({ createdBy: 'bob' }, true)).toBe(true)
  // The ticket belongs to another shop, so the store filter removes it although Ana created it.
  expect(sees({ createdBy: 'ana', storeId: 'beach' })).toBe(false)
})

test('a cashier can’t reprint a bill if the store requires a manager', () => {
  const state = {
    stores: [{ id: 'main', billReprintRole: 'manager' }],
    bills: [{ id: 'b', ticketId: 'T', storeId: 'main', revision: 3 }],
  }
  // The stored bill has revision 3. Asking for 3 again is a reprint and needs the manager, while
  // revision 4 isn't printed yet and stays open to a cashier.
  const refused = (base: 'cashier' | 'manager', revision: number) =>
    !decide({ role: base, type: 'ticket.bill', data: { ticketId: 'T', revision }, state }).ok
  expect([refused('cashier', 3), refused('cashier', 4), refused('manager', 3)]).toEqual([true, false, false])
})

test('a cashier can email a customer’s receipts and statements only to the customer’s own address', () => {
  // The capitals and the trailing space in the first address show that addresses are compared in
  // normalized form. The sale `corrected` was made for `d` and given to `c` afterwards.
  const state = {
    customers: [
      { id: 'c', email: 'Budi@Shop.id ' },
      { id: 'd', email: 'sari@shop.id' },
    ],
    accounts: [{ id: 'firm', customerId: 'c' }],
    sales: [{ id: 's', customerId: 'c' }, { id: 'walk-in' }, { id: 'corrected', customerId: 'd' }],
    saleCustomers: [{ id: 'change', saleId: 'corrected', from: 'd', to: 'c', points: { earned: 0 } }],
  }
  const sent = (type: string, data: object, thirdParty = false) =>
    decide({ role: 'cashier', type, data, state: { ...state, thirdParty }, boundStoreId: 'main' }).ok
  const receipt = (saleId: string, to: string) => sent('receipt.email', { saleId, to })
  const statement = (accountId: string, recipient: string) => sent('statement.email', { accountId, recipient })
  // A walk-in sale has no customer whose address could be compared, so any recipient is accepted.
  expect([receipt('s', 'budi@shop.id'), receipt('s', 'else@shop.id'), receipt('walk-in', 'else@shop.id')]).toEqual([
    true,
    false,
    true,
  ])
  // The customer that the sale was given to counts, not the one it was made for.
  expect([receipt('corrected', 'budi@shop.id'), receipt('corrected', 'sari@shop.id')]).toEqual([true, false])
  // With `thirdParty` set in the state, the same address that was just refused is accepted.
  expect(sent('receipt.email', { saleId: 'corrected', to: 'sari@shop.id' }, true)).toBe(true)
  // `firm` names its customer in a field and `cust:c` in the id itself. Both must lead to the same
  // address.
  for (const account of ['firm', 'cust:c']) {
    expect([statement(account, 'budi@shop.id'), statement(account, 'else@shop.id')]).toEqual([true, false])
  }
})

test('saving a ticket needs price.override only if a price was typed or changed', () => {
  const state = { tickets: [{ id: 'T', lines: [{ id: '1', itemId: 'coffee', price: 500 }] }] }
  const typed = (line: object) =>
    commandPermissions('ticket.save', undefined, { id: 'T', lines: [line] }, state).includes('price.override')
  // A line without an id has no stored price to compare with, so its price counts as typed even at
  // 500. A line without a price needs no permission.
  expect([typed({ id: '1', price: 500 }), typed({ id: '1', price: 400 }), typed({ price: 500 }), typed({})]).toEqual([
    false,
    true,
    true,
    false,
  ])
})
