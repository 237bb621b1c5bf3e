import { rowById } from '../core/row-index.ts'
import type { Customer } from '../schemas/people.ts'

/** Finds customers by a part of their name, or by the last digits of their phone number. */

const ACCENTS = /[\u0300-\u036f]/g
/** Most names are plain ASCII and need no normalization. */
const ASCII_TEXT = /^[ -~]*$/
const PHONE_PATTERN = /^[\d\s+().-]*$/
const MIN_DIGITS = 3
const COUNTRY_CODE = '62'

type SearchableCustomer = Pick<Customer, 'id'> & Partial<Pick<Customer, 'name' | 'phone' | 'email' | 'note'>>

/** Converts a text to lower case without accents, for comparison. */
export function fold(value: unknown): string {
  const text = `${value ?? ''}`.toLowerCase()
  return ASCII_TEXT.test(text) ? text : text.normalize('NFD').replace(ACCENTS, '')
}
const digitsOf = (value: unknown): string => `${value ?? ''}`.replace(/\D/g, '')
const phoneLike = (text: string): boolean => PHONE_PATTERN.test(text) && digitsOf(text).length >= MIN_DIGITS

/** The digits of a phone number without country code or leading 0: +62 812… and 0812… are the same phone. */
export const phoneKey = (value: unknown): string => nationalPart(digitsOf(value))

function nationalPart(digits: string): string {
  if (digits.startsWith(COUNTRY_CODE)) return digits.slice(COUNTRY_CODE.length)
  return digits.startsWith('0') ? digits.slice(1) : digits
}

interface SearchEntry<Row extends SearchableCustomer = SearchableCustomer> {
  row: Row
  name: string
  email: string
  /** Name, e-mail and note. */
  text: string
  digits: string
  /** The phone key of `digits`. */
  phone: string
}

/** Search texts by customer row, since a shop may have tens of thousands. */
const entryCache = new WeakMap<object, SearchEntry>()

export function getSearchEntry<Row extends SearchableCustomer>(row: Row): SearchEntry<Row> {
  const cached = entryCache.get(row)
  if (cached) return cached as SearchEntry<Row>
  const [name, email] = [fold(row.name).trim(), fold(row.email)]
  const text = `${name} ${email} ${fold(row.note)}`
  const digits = digitsOf(row.phone)
  const entry = { row, name, email, text, digits, phone: nationalPart(digits) }
  entryCache.set(row, entry)
  return entry
}

const listCache = new WeakMap<readonly SearchableCustomer[], readonly SearchEntry[]>()

/** Returns the entries of a list, which is searched again at each typed letter. */
export function getSearchEntries<Row extends SearchableCustomer>(
  customers: readonly Row[],
): ReadonlyArray<SearchEntry<Row>> {
  const cached = listCache.get(customers)
  if (cached?.length === customers.length) return cached as ReadonlyArray<SearchEntry<Row>>
  const entries = customers.map((row) => getSearchEntry(row))
  listCache.set(customers, entries)
  return entries
}

/** A word of a query, which a customer must match by text or by phone digits. */
interface SearchTerm {
  text: string | null
  digits: string
  /** The phone key, if it has enough digits. */
  phone: string
}

function parseQuery(query: string): SearchTerm[] {
  const phoneTerm = (text: string) => {
    const key = phoneKey(text)
    return { digits: digitsOf(text), phone: key.length >= MIN_DIGITS ? key : '' }
  }
  if (phoneLike(query)) return [{ text: null, ...phoneTerm(query) }]
  const words = fold(query).split(/\s+/).filter(Boolean)
  return words.map((text) => ({ text, ...(/^\d{3,}$/.test(text) ? phoneTerm(text) : { digits: '', phone: '' }) }))
}

/** A plain loop, because it must be fast for the first letters too, before the browser has optimized it. */
function filterByTerm<Row extends SearchableCustomer>(
  customers: ReadonlyArray<SearchEntry<Row>>,
  { text, digits, phone }: SearchTerm,
) {
  const matches: Array<SearchEntry<Row>> = []
  for (const customer of customers) {
    if (text !== null && customer.text.includes(text)) matches.push(customer)
    else if (digits && (customer.digits.includes(digits) || (phone && customer.phone.includes(phone)))) {
      matches.push(customer)
    }
  }
  return matches
}

const filterByTerms = <Row extends SearchableCustomer>(
  customers: ReadonlyArray<SearchEntry<Row>>,
  terms: readonly SearchTerm[],
) => terms.reduce(filterByTerm, customers)

/** Returns a test for customers that parses the query only once. */
export function customerMatcher(query = ''): (customer: SearchableCustomer) => boolean {
  const terms = parseQuery(query.trim())
  return (customer) => filterByTerms([getSearchEntry(customer)], terms).length > 0
}

/** Returns the matching customers in list order. */
export function findCustomers<Row extends SearchableCustomer>(
  customers: readonly Row[],
  query: string,
): readonly Row[] {
  const terms = parseQuery(query.trim())
  return terms.length ? filterByTerms(getSearchEntries(customers), terms).map(({ row }) => row) : customers
}

interface SearchOptions {
  /** Ids of recent customers, the latest first. */
  recent?: readonly string[]
  limit?: number
}

/** Returns the first `limit` customers by name. Sorting tens of thousands would take too long. */
function firstByName<Row extends SearchableCustomer>(rows: readonly Row[], limit: number): Row[] {
  const first: Row[] = []
  const isAfter = (a: Row, b: Row) => getSearchEntry(a).name.localeCompare(getSearchEntry(b).name) > 0
  for (const row of rows) {
    const last = first[limit - 1]
    if (last && !isAfter(last, row)) continue
    const index = first.findIndex((candidate) => isAfter(candidate, row))
    first.splice(index < 0 ? first.length : index, 0, row)
    if (last) first.pop()
  }
  return first
}

/**
 * Puts names that begin with the query first, then recent customers, then the others in list order. Without a query,
 * recent customers come first, and the others by name.
 */
export function searchCustomers<Row extends SearchableCustomer>(
  customers: readonly Row[] = [],
  query = '',
  { recent = [], limit = 50 }: SearchOptions = {},
): { rows: Row[]; total: number } {
  const trimmed = query.trim()
  if (!trimmed) {
    const recentCustomers = recent.flatMap((id) => rowById(customers, id) ?? [])
    const otherCustomers = firstByName(customers, limit + recentCustomers.length).filter(
      (row) => !recentCustomers.includes(row),
    )
    return { rows: [...recentCustomers, ...otherCustomers].slice(0, limit), total: customers.length }
  }
  const namePrefix = phoneLike(trimmed) ? null : fold(trimmed)
  const matches = filterByTerms(getSearchEntries(customers), parseQuery(trimmed))
  const [prefixMatches, otherCustomers]: [Row[], Row[]] = [[], []]
  const recentCustomers = new Map<string, Row>()
  for (const { row, name } of matches) {
    if (prefixMatches.length === limit) break
    if (namePrefix !== null && name.startsWith(namePrefix)) prefixMatches.push(row)
    else if (recent.includes(row.id)) recentCustomers.set(row.id, row)
    else if (otherCustomers.length < limit) otherCustomers.push(row)
  }
  const rows = [...prefixMatches, ...recent.flatMap((id) => recentCustomers.get(id) ?? []), ...otherCustomers]
  return { rows: rows.slice(0, limit), total: matches.length }
}

/** Finds the current customer of a sale, who may have been changed since. */
type CustomerLookup<Sale> = (sale: Sale) => string | null | undefined

interface CustomerSale {
  type?: string
  customerId?: string | null
  storeId?: string
}

const originalCustomer: CustomerLookup<CustomerSale> = ({ customerId }) => customerId

export function recentCustomerIds<Sale extends CustomerSale>(
  sales: readonly Sale[] = [],
  { storeId, limit = 5 }: { storeId?: string; limit?: number } = {},
  customerOf: CustomerLookup<Sale> = originalCustomer,
): string[] {
  const ids = new Set<string>()
  for (let index = sales.length - 1; index >= 0 && ids.size < limit; index--) {
    const sale = sales[index] as Sale
    const customerId = customerOf(sale)
    if (customerId && (!storeId || sale.storeId === storeId)) ids.add(customerId)
  }
  return [...ids]
}

/** Finds the customer whose full name, phone number or e-mail was typed. */
export function exactCustomer<Row extends SearchableCustomer>(customers: readonly Row[] = [], query = ''): Row | null {
  const trimmed = query.trim()
  if (!trimmed) return null
  const text = fold(trimmed)
  const typedPhone = phoneLike(trimmed) ? phoneKey(trimmed) : ''
  const isSame = ({ name, phone, email }: SearchEntry) =>
    name === text || (typedPhone !== '' && phone === typedPhone) || email === text
  return getSearchEntries(customers).find(isSame)?.row ?? null
}

/** Turns a search text into the first field of a new customer. */
export function customerDraft(query = ''): { phone: string } | { email: string } | { name: string } {
  const trimmed = query.trim()
  if (phoneLike(trimmed)) return { phone: trimmed }
  return /^[^\s@]+@\S+$/.test(trimmed) ? { email: trimmed } : { name: trimmed }
}

export interface CustomerStats {
  count: number
  total: number
}

/** Adds `b` to `a`, or subtracts it if `sign` is -1. */
export const addStats = (a: CustomerStats | undefined, b: CustomerStats, sign = 1): CustomerStats => ({
  count: (a?.count ?? 0) + sign * b.count,
  total: (a?.total ?? 0) + sign * b.total,
})

/** Counts purchases and spending by customer. Refunds lower the spending, and not the number of purchases. */
export function customerStats<Sale extends CustomerSale>(
  sales: readonly Sale[] = [],
  signedTotal: (sale: Sale) => number,
  customerOf: CustomerLookup<Sale> = originalCustomer,
): Map<string, CustomerStats> {
  const stats = new Map<string, CustomerStats>()
  for (const sale of sales) {
    const customerId = customerOf(sale)
    if (!customerId) continue
    const previous = stats.get(customerId) ?? { count: 0, total: 0 }
    stats.set(customerId, {
      count: previous.count + (sale.type === 'REFUND' ? 0 : 1),
      total: previous.total + signedTotal(sale),
    })
  }
  return stats
}
