/*
 * Runs account commands on a test shop and checks two things that depend on a stay: the title of
 * its account and the due dates of its charges. Titles gain dates or contact details only where
 * another account or customer would read the same. Due dates are worked out when they are read, so
 * later changes to the account show up in earlier charges.
 */
import { expect, test } from 'vitest'
import { command, item, run, shop } from '../testing/shop.ts'
import { customerAccountId } from './account.ts'
import { accountTitle } from './describe-move.ts'
import { accountDuesOf } from './dues.ts'

const noon = (day: number) => `2026-03-${String(day).padStart(2, '0')}T04:00:00.000Z`
/**
 * `more` comes last so that it can replace the dates. The stay "third" needs this: day 33 would
 * give "2026-03-33", which its own `to` overrides.
 */
const room = (id: string, from: number, to: number, more = {}) =>
  command('account.open', { id, kind: 'folio', label: 'Villa 1', from: noon(from), to: noon(to), ...more })

test('accounts of one room are named after their guest, with dates if a guest comes again', () => {
  // One guest may stand twice among the customers.
  const customers = [...['Anna', 'Bo'].map((name) => ({ id: name, name })), { id: 'again', name: 'Anna' }]
  // Guests are compared by name, so "Anna" and "again" count as one. "walk-in" and "other" both
  // have no guest, which makes them twins as well; "other" is there only for that. Without an
  // arrival date, the title starts at the day of opening and stays open-ended.
  const state = run(
    shop({ customers } as never),
    room('first', 2, 5, { customerId: 'Anna' }),
    room('second', 5, 9, { customerId: 'Bo' }),
    room('third', 30, 33, { customerId: 'again', to: '2026-04-02T04:00:00.000Z' }),
    command('account.open', { id: 'walk-in', kind: 'folio', label: 'Villa 1' }, { at: noon(20) }),
    command('account.open', { id: 'other', kind: 'folio', label: 'Villa 1' }, { at: noon(21) }),
  )
  expect(['first', 'second', 'third', 'walk-in'].map((id) => accountTitle(state, id))).toEqual([
    'Villa 1 (Anna, 2–5/3/26)',
    'Villa 1 (Bo)',
    'Villa 1 (Anna, 30/3/26–2/4/26)',
    'Villa 1 (20/3/26–)',
  ])
})

test('accounts of customers with the same name are told apart by phone or e-mail', () => {
  const contacts = [{ phone: '0812' }, { email: 'sari@example.id' }, {}]
  const customers = contacts.map((contact, index) => ({ id: `${index}`, name: 'Ibu Sari', ...contact }))
  const state = shop({ customers: [...customers, { id: 'budi', name: 'Budi', phone: '0813' }] } as never)
  // The third has nothing to add and keeps the bare name. Budi's phone is left out because nobody
  // shares his name.
  expect(['0', '1', '2', 'budi'].map((id) => accountTitle(state, customerAccountId(id)))).toEqual([
    'Ibu Sari (0812)',
    'Ibu Sari (sari@example.id)',
    'Ibu Sari',
    'Budi',
  ])
})

test('a renamed customer’s account shows the phone number only while another customer has that name', () => {
  const customers = ['Budi', 'Ibu Sari', 'Made'].map((name, index) => ({ id: `${index}`, name, phone: `081${index}` }))
  let state = shop({ customers } as never)
  // Each call renames the same customer in the state that the last call left, so the order of the
  // names matters. The phone number survives, as the rename sends only the name.
  const titleAs = (name: string) => {
    state = run(state, command('entity.upsert', { id: '0', name }, { entity: 'customers' }))
    return accountTitle(state, customerAccountId('0'))
  }
  expect(['Budi', 'Budi Santoso', 'Ibu Sari'].map(titleAs)).toEqual(['Budi', 'Budi Santoso', 'Ibu Sari (0810)'])
})

test('charges of a stay are due on the day of departure, also after it changes', () => {
  const methods = [{ id: 'room', name: 'Room', type: 'account', active: true }]
  const payments = [{ methodId: 'room', amount: 25_000, accountId: 'villa', dueAt: noon(5) }]
  const sale = { lines: [{ itemId: 'coffee', quantity: 1 }], payments }
  const stays = run(
    shop({ items: [item('coffee', 25_000)], paymentMethods: methods, settings: { requireShift: false } } as never),
    ...[room('villa', 2, 5), room('friend', 2, 5)],
    command('sale.complete', sale, { at: noon(3) }),
    // An excursion, and a friend's dinner.
    command('account.post', { accountId: 'villa', amount: 90_000, reference: 'boat' }, { at: noon(4) }),
    command('account.post', { accountId: 'friend', amount: 40_000, reference: 'dinner' }, { at: noon(4) }),
    command('account.transfer', { fromAccountId: 'friend', toAccountId: 'villa', reason: 'Invited' }, { at: noon(4) }),
  )
  // Each case starts from the same `stays`, so the changes of departure don't add up.
  const daysLate = (to?: number) => {
    const state = to ? run(stays, command('account.update', { id: 'villa', to: noon(to) })) : stays
    return accountDuesOf(state, 'villa', noon(7)).rows.map((row) => row.overdueDays)
  }
  // Seen on the 7th, a departure on the 5th is 2 days late, and one on the 8th isn't late yet. A
  // departure on the 3rd isn't after any of the charges, so they count from their own days: 4 days
  // for the sale on the 3rd, 3 for the two entries on the 4th.
  expect([daysLate(), daysLate(8), daysLate(3)]).toEqual([
    [2, 2, 2],
    [0, 0, 0],
    [4, 3, 3],
  ])
})

test('longer payment terms also apply to earlier charges of a stay', () => {
  const methods = [{ id: 'room', name: 'Room', type: 'account', active: true }]
  const payments = [{ methodId: 'room', amount: 25_000, accountId: 'villa', dueAt: noon(5) }]
  const state = run(
    shop({ paymentMethods: methods } as never),
    room('villa', 2, 5),
    command('sale.complete', { lines: [{ itemId: 'coffee', quantity: 1 }], payments }, { at: noon(3) }),
    command('account.post', { accountId: 'villa', amount: 90_000, reference: 'boat' }, { at: noon(4) }),
    command('account.update', { id: 'villa', termsDays: 14 }, { at: noon(5) }),
  )
  // The later of the former due date and the charge's own day plus the terms wins: 3 + 14 = 17 and
  // 4 + 14 = 18, both after the 5th. With terms of 1 day, both would stay due on the 5th.
  expect(accountDuesOf(state, 'villa').rows.map((row) => row.dueAt)).toEqual([noon(17), noon(18)])
})
