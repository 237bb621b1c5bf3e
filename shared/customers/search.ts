import type { Customer } from '../schemas/people.ts'

/** Finds customers as people ask for them: a part of a name, or the last digits of a phone number. */

const MARKS = /[\u0300-\u036f]/g
const PHONE = /^[\d\s+().-]*$/
const MIN_DIGITS = 3
const COUNTRY = '62'

type Known = Pick<Customer, 'id'> & Partial<Pick<Customer, 'name' | 'phone' | 'email' | 'note'>>

/** As names are compared: without marks, in small letters. */
export const fold = (value: unknown): string => `${value ?? ''}`.toLowerCase().normalize('NFD').replace(MARKS, '')
const digitsOf = (value: unknown): string => `${value ?? ''}`.replace(/\D/g, '')
const phoneLike = (text: string): boolean => PHONE.test(text) && digitsOf(text).length >= MIN_DIGITS

/** The digits that a number has wherever it is written: +62 812… and 0812… are one phone. */
export function phoneKey(value: unknown): string {
  const digits = digitsOf(value)
  if (digits.startsWith(COUNTRY)) return digits.slice(COUNTRY.length)
  return digits.startsWith('0') ? digits.slice(1) : digits
}

function phoneHas({ phone }: Known, query: string): boolean {
  const digits = digitsOf(phone)
  if (!digits) return false
  const key = phoneKey(query)
  return digits.includes(digitsOf(query)) || (key.length >= MIN_DIGITS && phoneKey(phone).includes(key))
}

/** What is searched of a customer, kept as long as their row is: a shop may know tens of thousands. */
const texts = new WeakMap<object, string>()

export function searchText(customer: Known): string {
  const known = texts.get(customer)
  if (known !== undefined) return known
  const text = fold(`${customer.name ?? ''} ${customer.email ?? ''} ${customer.note ?? ''}`)
  texts.set(customer, text)
  return text
}

/** The query is read once for a whole list. */
export function customerMatcher(query = ''): (customer: Known) => boolean {
  const asked = query.trim()
  if (!asked) return () => true
  if (phoneLike(asked)) return (customer) => phoneHas(customer, asked)
  const words = fold(asked).split(/\s+/)
  return (customer) => {
    const text = searchText(customer)
    return words.every((word) => text.includes(word) || (/^\d{3,}$/.test(word) && phoneHas(customer, word)))
  }
}

export const customerMatches = (customer: Known, query?: string): boolean => customerMatcher(query)(customer)

export interface SearchOptions {
  /** The latest first. */
  recent?: readonly string[]
  limit?: number
}

export function searchCustomers<Row extends Known>(
  customers: readonly Row[] = [],
  query = '',
  { recent = [], limit = 50 }: SearchOptions = {},
): { rows: Row[]; total: number } {
  const asked = query.trim()
  const start = asked && !phoneLike(asked) ? fold(asked) : ''
  const rank = (row: Row, name: string): number => {
    if (start && name.startsWith(start)) return 0
    const place = recent.indexOf(row.id)
    return place < 0 ? 2 : 1 + place / 100
  }
  const found = customers.filter(customerMatcher(query)).map((row) => {
    const name = fold(row.name)
    return { row, name, rank: rank(row, name) }
  })
  found.sort((one, other) => one.rank - other.rank || (asked ? 0 : one.name.localeCompare(other.name)))
  return { rows: found.slice(0, limit).map(({ row }) => row), total: found.length }
}

interface SoldTo {
  customerId?: string | null
  storeId?: string
}

export function recentCustomerIds(
  sales: readonly SoldTo[] = [],
  { storeId, limit = 5 }: { storeId?: string; limit?: number } = {},
): string[] {
  const ids = new Set<string>()
  for (let at = sales.length - 1; at >= 0 && ids.size < limit; at--) {
    const sale = sales[at] as SoldTo
    if (sale.customerId && (!storeId || sale.storeId === storeId)) ids.add(sale.customerId)
  }
  return [...ids]
}

/** Whom the typed text already names in full. */
export function exactCustomer<Row extends Known>(customers: readonly Row[] = [], query = ''): Row | null {
  const asked = query.trim()
  if (!asked) return null
  const text = fold(asked)
  const key = phoneLike(asked) ? phoneKey(asked) : ''
  const isSame = ({ name, phone, email }: Row) =>
    fold(name).trim() === text || (key !== '' && phoneKey(phone) === key) || (email ? fold(email) === text : false)
  return customers.find(isSame) ?? null
}

/** What a new customer starts with, of what was typed to find them. */
export function customerDraft(query = ''): { phone: string } | { email: string } | { name: string } {
  const asked = query.trim()
  if (phoneLike(asked)) return { phone: asked }
  return /^[^\s@]+@\S+$/.test(asked) ? { email: asked } : { name: asked }
}

export interface CustomerStats {
  count: number
  total: number
}

/** Receipts and money of every customer, in one pass over the sales. */
export function customerStats<Sale extends SoldTo>(
  sales: readonly Sale[] = [],
  signedTotal: (sale: Sale) => number,
): Map<string, CustomerStats> {
  const stats = new Map<string, CustomerStats>()
  for (const sale of sales) {
    if (!sale.customerId) continue
    const before = stats.get(sale.customerId) ?? { count: 0, total: 0 }
    stats.set(sale.customerId, { count: before.count + 1, total: before.total + signedTotal(sale) })
  }
  return stats
}
