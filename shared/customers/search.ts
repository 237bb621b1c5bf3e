import { rowById } from '../core/row-index.ts'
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

interface Searched<Row extends Known = Known> {
  row: Row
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

export function searched<Row extends Known>(row: Row): Searched<Row> {
  const before = known.get(row)
  if (before) return before as Searched<Row>
  const [name, email] = [fold(row.name).trim(), fold(row.email)]
  const text = `${name} ${email} ${fold(row.note)}`
  const digits = digitsOf(row.phone)
  const made = { row, name, email, text, digits, phone: nationalPart(digits) }
  known.set(row, made)
  return made
}

const lists = new WeakMap<readonly Known[], readonly Searched[]>()

/** The same of a whole list, which is gone through at each letter. */
export function searchedIn<Row extends Known>(customers: readonly Row[]): ReadonlyArray<Searched<Row>> {
  const before = lists.get(customers)
  if (before?.length === customers.length) return before as ReadonlyArray<Searched<Row>>
  const made = customers.map((row) => searched(row))
  lists.set(customers, made)
  return made
}

/** What a customer must have, each word of it: a text, or the digits of a phone. */
interface Asked {
  text: string | null
  digits: string
  /** The digits without the country's code or a leading 0: +62 812 and 0812 are one phone. */
  phone: string
}

function askedFor(query: string): Asked[] {
  const phone = (text: string) => {
    const key = phoneKey(text)
    return { digits: digitsOf(text), phone: key.length >= MIN_DIGITS ? key : '' }
  }
  if (phoneLike(query)) return [{ text: null, ...phone(query) }]
  const words = fold(query).split(/\s+/).filter(Boolean)
  return words.map((text) => ({ text, ...(/^\d{3,}$/.test(text) ? phone(text) : { digits: '', phone: '' }) }))
}

/** One loop with little in it: the first letters are searched by a program that isn't compiled yet. */
function having<Row extends Known>(customers: ReadonlyArray<Searched<Row>>, { text, digits, phone }: Asked) {
  const found: Array<Searched<Row>> = []
  for (const customer of customers) {
    if (text !== null && customer.text.includes(text)) found.push(customer)
    else if (digits && (customer.digits.includes(digits) || (phone && customer.phone.includes(phone)))) {
      found.push(customer)
    }
  }
  return found
}

const matching = <Row extends Known>(customers: ReadonlyArray<Searched<Row>>, asked: readonly Asked[]) =>
  asked.reduce(having, customers)

/** The query is read once for a whole list. */
export function customerMatcher(query = ''): (customer: Known) => boolean {
  const asked = askedFor(query.trim())
  return (customer) => matching([searched(customer)], asked).length > 0
}

/** All that match, in the order of their list. */
export function findCustomers<Row extends Known>(customers: readonly Row[], query: string): readonly Row[] {
  const asked = askedFor(query.trim())
  return asked.length ? matching(searchedIn(customers), asked).map(({ row }) => row) : customers
}

interface SearchOptions {
  /** The latest first. */
  recent?: readonly string[]
  limit?: number
}

/** The first of the alphabet: sorting tens of thousands takes longer than a picker may take to open. */
function firstByName<Row extends Known>(rows: readonly Row[], limit: number): Row[] {
  const first: Row[] = []
  const after = (a: Row, b: Row) => searched(a).name.localeCompare(searched(b).name) > 0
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
  if (!asked) {
    const latest = recent.flatMap((id) => rowById(customers, id) ?? [])
    const others = firstByName(customers, limit + latest.length).filter((row) => !latest.includes(row))
    return { rows: [...latest, ...others].slice(0, limit), total: customers.length }
  }
  const start = phoneLike(asked) ? null : fold(asked)
  const found = matching(searchedIn(customers), askedFor(asked))
  const [first, others]: [Row[], Row[]] = [[], []]
  const latest = new Map<string, Row>()
  for (const { row, name } of found) {
    if (first.length === limit) break
    if (start !== null && name.startsWith(start)) first.push(row)
    else if (recent.includes(row.id)) latest.set(row.id, row)
    else if (others.length < limit) others.push(row)
  }
  const rows = [...first, ...recent.flatMap((id) => latest.get(id) ?? []), ...others]
  return { rows: rows.slice(0, limit), total: found.length }
}

/** Whose a sale is, where it may have become another's since. */
type CustomerOf<Sale> = (sale: Sale) => string | null | undefined

interface SoldTo {
  type?: string
  customerId?: string | null
  storeId?: string
}

const ownCustomer: CustomerOf<SoldTo> = ({ customerId }) => customerId

export function recentCustomerIds<Sale extends SoldTo>(
  sales: readonly Sale[] = [],
  { storeId, limit = 5 }: { storeId?: string; limit?: number } = {},
  customerOf: CustomerOf<Sale> = ownCustomer,
): string[] {
  const ids = new Set<string>()
  for (let at = sales.length - 1; at >= 0 && ids.size < limit; at--) {
    const sale = sales[at] as Sale
    const customerId = customerOf(sale)
    if (customerId && (!storeId || sale.storeId === storeId)) ids.add(customerId)
  }
  return [...ids]
}

/** Whom the typed text already names in full. */
export function exactCustomer<Row extends Known>(customers: readonly Row[] = [], query = ''): Row | null {
  const asked = query.trim()
  if (!asked) return null
  const text = fold(asked)
  const key = phoneLike(asked) ? phoneKey(asked) : ''
  const isSame = ({ name, phone, email }: Searched) => name === text || (key !== '' && phone === key) || email === text
  return searchedIn(customers).find(isSame)?.row ?? null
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

/** Both together, or with a sign the first without the second. */
export const addStats = (one: CustomerStats | undefined, other: CustomerStats, sign = 1): CustomerStats => ({
  count: (one?.count ?? 0) + sign * other.count,
  total: (one?.total ?? 0) + sign * other.total,
})

/** Purchases and money of every customer, in one pass over the receipts. What came back lowers the money only. */
export function customerStats<Sale extends SoldTo>(
  sales: readonly Sale[] = [],
  signedTotal: (sale: Sale) => number,
  customerOf: CustomerOf<Sale> = ownCustomer,
): Map<string, CustomerStats> {
  const stats = new Map<string, CustomerStats>()
  for (const sale of sales) {
    const customerId = customerOf(sale)
    if (!customerId) continue
    const before = stats.get(customerId) ?? { count: 0, total: 0 }
    stats.set(customerId, {
      count: before.count + (sale.type === 'REFUND' ? 0 : 1),
      total: before.total + signedTotal(sale),
    })
  }
  return stats
}
