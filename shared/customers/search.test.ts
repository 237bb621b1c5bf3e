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

test.each([
  ['the country code or the leading 0', '0812 3456', ['budi']],
  ['the last digits', '7890', ['budi']],
  ['a name and the last digits', 'budi 7890', ['budi']],
  ['a name and too few digits', 'budi 90', []],
  ['another case and no accent', 'JOSE', ['jose']],
  ['a note', '12', ['jose']],
  ['the beginning of a name before recent customers, and those before others', 'bu', ['budi', 'abu', 'albu']],
])('customers are found by %s', (_how, query, ids) => {
  expect(foundIds(query, ['abu'])).toEqual(ids)
})

test('without a search the latest lead, and the others follow by name', () => {
  const sales = ['albu', 'budi', null, 'albu', 'jose'].map((customerId) => ({ customerId, storeId: 'main' }))
  const recent = recentCustomerIds(sales, { storeId: 'main', limit: 2 })
  expect([recent, foundIds('', recent)]).toEqual([
    ['jose', 'albu'],
    ['jose', 'albu', 'abu', 'budi'],
  ])
  const refunded = [...sales, { customerId: 'albu', storeId: 'main', type: 'REFUND' }]
  expect(customerStats(refunded, () => -5).get('albu')).toEqual({ count: 2, total: -15 })
})

test('what names nobody yet becomes the start of a new customer', () => {
  expect(['0812-3456-7890', ' budi ', 'ABU@example.id', ''].map((text) => exactCustomer(CUSTOMERS, text)?.id)).toEqual([
    'budi',
    'budi',
    'abu',
    undefined,
  ])
  expect(['0813 55', 'a@b', 'Made @home'].map(customerDraft)).toEqual([
    { phone: '0813 55' },
    { email: 'a@b' },
    { name: 'Made @home' },
  ])
})
