import type { Customer } from '../schemas/people.ts'

/** Finds customers as people ask for them: a part of a name, or the last digits of a phone number. */

const MARKS = /[\u0300-\u036f]/g
/** Most names have no marks, and needn't be taken apart. */
const PLAIN = /^[ -~]*$/
const PHONE = /^[\d\s+().-]*$/
const MIN_DIGITS = 3
const COUNTRY = '62'

type Known = Pick<Customer, 'id'> & Partial<Pick<Customer, 'name' | 'phone' | 'email' | 'note'>>

/** As names are compared: without marks, in small letters. */
export function fold(value: unknown): string {
  const text = `${value ?? ''}`.toLowerCase()
  return PLAIN.test(text) ? text : text.normalize('NFD').replace(MARKS, '')
}
const digitsOf = (value: unknown): string => `${value ?? ''}`.replace(/\D/g, '')
const phoneLike = (text: string): boolean => PHONE.test(text) && digitsOf(text).length >= MIN_DIGITS

/** The digits that a number has wherever it is written: +62 812… and 0812… are one phone. */
export const phoneKey = (value: unknown): string => nationalPart(digitsOf(value))

function nationalPart(digits: string): string {
  if (digits.startsWith(COUNTRY)) return digits.slice(COUNTRY.length)
  return digits.startsWith('0') ? digits.slice(1) : digits
}

interface Searched {
  name: string
  email: string
  /** Name, e-mail and note. */
  text: string
  digits: string
  /** The same as one phone is known everywhere. */
  phone: string
}

/** What is searched of a customer, kept as long as their row is: a shop may know tens of thousands. */
const known = new WeakMap<object, Searched>()

export function searched(customer: Known): Searched {
  const before = known.get(customer)
  if (before) return before
  const [name, email] = [fold(customer.name), fold(customer.email)]
  const text = `${name} ${email} ${fold(customer.note)}`
  const digits = digitsOf(customer.phone)
  const made = { name, email, text, digits, phone: nationalPart(digits) }
  known.set(customer, made)
  return made
}

function phoneMatcher(query: string): (customer: Known) => boolean {
  const [asked, key] = [digitsOf(query), phoneKey(query)]
  return (customer) => {
    const { digits, phone } = searched(customer)
    return digits !== '' && (digits.includes(asked) || (key.length >= MIN_DIGITS && phone.includes(key)))
  }
}

/** The query is read once for a whole list. */
export function customerMatcher(query = ''): (customer: Known) => boolean {
  const asked = query.trim()
  if (!asked) return () => true
  if (phoneLike(asked)) return phoneMatcher(asked)
  const words = fold(asked)
    .split(/\s+/)
    .map((word) => ({ word, hasPhone: /^\d{3,}$/.test(word) ? phoneMatcher(word) : () => false }))
  return (customer) => {
    const { text } = searched(customer)
    return words.every(({ word, hasPhone }) => text.includes(word) || hasPhone(customer))
  }
}

export const customerMatches = (customer: Known, query?: string): boolean => customerMatcher(query)(customer)

export interface SearchOptions {
  /** The latest first. */
  recent?: readonly string[]
  limit?: number
}

/** The first of the alphabet: sorting tens of thousands takes longer than a picker may take to open. */
function firstByName<Row extends Known>(rows: readonly Row[], limit: number): Row[] {
  const first: Row[] = []
  const after = (one: Row, other: Row) => searched(one).name.localeCompare(searched(other).name) > 0
  for (const row of rows) {
    const last = first[limit - 1]
    if (last && !after(last, row)) continue
    const place = first.findIndex((other) => after(other, row))
    first.splice(place < 0 ? first.length : place, 0, row)
    if (last) first.pop()
  }
  return first
}

/** First whose name begins so, then who came last, then the others: by name, or as the list has them. */
export function searchCustomers<Row extends Known>(
  customers: readonly Row[] = [],
  query = '',
  { recent = [], limit = 50 }: SearchOptions = {},
): { rows: Row[]; total: number } {
  const asked = query.trim()
  const start = asked && !phoneLike(asked) ? fold(asked) : ''
  const found = customers.filter(customerMatcher(query))
  const first: Row[] = []
  const latest = new Map<string, Row>()
  const others: Row[] = []
  for (const row of found) {
    if (start && searched(row).name.startsWith(start)) first.push(row)
    else if (recent.includes(row.id)) latest.set(row.id, row)
    else others.push(row)
  }
  const rest = asked ? others : firstByName(others, limit)
  const rows = [...first, ...recent.flatMap((id) => latest.get(id) ?? []), ...rest]
  return { rows: rows.slice(0, limit), total: found.length }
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
  const isSame = (row: Row) => {
    const { name, phone, email } = searched(row)
    return name.trim() === text || (key !== '' && phone === key) || email === text
  }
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
