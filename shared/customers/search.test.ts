/*
 * Checks how customers are found by name, phone digits or note, how the results are ordered, and
 * what a search text without a match becomes. The list is deliberately out of name order, so that
 * sorting shows.
 */
import { expect, test } from 'vitest'
import { customerDraft, customerStats, exactCustomer, recentCustomerIds, searchCustomers } from './search.ts'

const CUSTOMERS = [
  { id: 'albu', name: 'Albu' },
  { id: 'abu', name: 'Abu', email: 'abu@example.id' },
  { id: 'budi', name: 'Budi', phone: '+62 812-3456-7890' },
  { id: 'jose', name: 'José', note: 'Villa 12' },
]
const foundIds = (query: string, recent: string[] = []) =>
  searchCustomers(CUSTOMERS, query, { recent }).rows.map((row) => row.id)

// For "0812 3456" the leading 0 is dropped, and 8123456 is part of 81234567890. Numbers under
// three digits are compared with text only, so "12" finds José's note but not Budi's phone.
test.each([
  ['a phone number typed with 0 instead of its country code', '0812 3456', ['budi']],
  ['the last digits of a phone number', '7890', ['budi']],
  ['a name with the last digits of a phone number', 'budi 7890', ['budi']],
  ['nobody by a name with only two digits', 'budi 90', []],
  ['a name in another case and without its accent', 'JOSE', ['jose']],
  ['a number in a note', '12', ['jose']],
  ['names that begin with the text first, and then recent customers', 'bu', ['budi', 'abu', 'albu']],
])('a customer search finds %s', (_how, query, ids) => {
  expect(foundIds(query, ['abu'])).toEqual(ids)
})

test('an empty customer search lists recent customers first, and others by name', () => {
  const sales = ['albu', 'budi', null, 'albu', 'jose'].map((customerId) => ({ customerId, storeId: 'main' }))
  const recent = recentCustomerIds(sales, { storeId: 'main', limit: 2 })
  // Reading from the newest sale stops at two different ids, before Budi's sale is reached.
  expect([recent, foundIds('', recent)]).toEqual([
    ['jose', 'albu'],
    ['jose', 'albu', 'abu', 'budi'],
  ])
  // Albu's three rows add -5 each, but the refund is no purchase.
  const refunded = [...sales, { customerId: 'albu', storeId: 'main', type: 'REFUND' }]
  expect(customerStats(refunded, () => -5).get('albu')).toEqual({ count: 2, total: -15 })
})

test('a search text that finds nobody becomes the phone, email or name of a new customer', () => {
  expect(['0812-3456-7890', ' budi ', 'ABU@example.id', ''].map((text) => exactCustomer(CUSTOMERS, text)?.id)).toEqual([
    'budi',
    'budi',
    'abu',
    undefined,
  ])
  // The space before the @ makes the last text a name.
  expect(['0813 55', 'a@b', 'Made @home'].map(customerDraft)).toEqual([
    { phone: '0813 55' },
    { email: 'a@b' },
    { name: 'Made @home' },
  ])
})
