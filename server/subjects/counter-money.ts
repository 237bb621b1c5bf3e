import { rowById } from '../../shared/core/row-index.ts'
import { assertId, assertMoney, findById, isPlainObject, type PlainObject } from '../../shared/core/validate.ts'
import { type PaidOrder, paidOrder } from '../../shared/payments/paid-order.ts'
import type { CounterMoney, PutAside, TillMoney } from '../../shared/wire/table-money.ts'
import { refuse } from '../call.ts'
import { keptList } from '../lists.ts'
import type { Shop } from '../shop.ts'
import { createLeftMoney } from './left-money.ts'
import { isClosed } from './table-charges.ts'

/**
 * Money that guests pay at the counter, by the shop's own code or a terminal of the bank: no provider tells of it. Each till
 * says all that it takes for tables and has yet to book, so that a colleague at another till hears of it.
 */

interface Told extends CounterMoney, PaidOrder {
  /** When it was told first. */
  at: number
  /** Who said so. */
  staffId?: string
}

/** Nobody scans a code for longer: its till has died, or its cashier has gone. */
const LONGEST_MS = 10 * 60_000

const MOST = 100
const OPTIONAL = ['storeId', 'shiftId'] as const

const idIn = (row: PlainObject) => (key: string) => assertId(row[key], `money.${key}`)

function counterMoney(row: PlainObject): CounterMoney {
  const id = idIn(row)
  return {
    id: id('id'),
    ticketId: id('ticketId'),
    saleId: id('saleId'),
    methodId: id('methodId'),
    amount: assertMoney(row.amount, 'money.amount', { min: 1 }),
    hasCome: row.hasCome === true,
    ...Object.fromEntries(OPTIONAL.flatMap((key) => (row[key] == null ? [] : [[key, id(key)]]))),
  }
}

function putAside(row: PlainObject): PutAside {
  const id = idIn(row)
  return { id: id('id'), ticketId: id('ticketId') }
}

function rowsOf(rows: unknown): PlainObject[] {
  const isList = Array.isArray(rows) && rows.length <= MOST && rows.every(isPlainObject)
  return isList ? rows : refuse(400, 'INVALID_BODY', `money is told as lists of at most ${MOST} payments`)
}

export const assertTillMoney = ({ money, aside = [] }: PlainObject): TillMoney => ({
  money: rowsOf(money).map(counterMoney),
  aside: rowsOf(aside).map(putAside),
})

const toldBy = keptList<{ money: Told[] }>('counter-money')

export function createCounterMoney(shop: Shop) {
  const tills = toldBy(shop)
  const left = createLeftMoney(shop)

  const isBooked = ({ id, saleId = '' }: Pick<Told, 'id'> & { saleId?: string }): boolean =>
    rowById(shop.state.sales, saleId) !== undefined || rowById(shop.state.ticketPayments, id) !== undefined

  const all = () => tills.all().flatMap(({ money }) => money)

  /** Each with the mark that no provider can return it. */
  const come = () => all().flatMap((row) => (row.hasCome && !isBooked(row) ? { ...row, atCounter: true as const } : []))

  /** Its guests have paid their table once more, and somebody hears of it while they are still here. */
  function raiseClosed(): void {
    for (const row of come()) if (isClosed(shop.state, row)) left.raise('SETTLED_OTHERWISE', row)
  }

  /** What it no longer names was booked, went back, or wasn't there. Whoever says something new of it proves who they are. */
  function tell(deviceId: string, money: readonly CounterMoney[], sayer: (row: CounterMoney) => string): void {
    const before = tills.get(deviceId)?.money ?? []
    if (!money.length && !before.length) return
    const first = (row: CounterMoney) => ({ at: shop.now(), ...paidOrder(shop.state, row.ticketId) })
    const rows = money.map((row): Told => {
      const known = findById(before, row.id)
      const now = { ...(known ?? first(row)), ...row }
      return JSON.stringify(now) === JSON.stringify(known) ? now : { ...now, staffId: sayer(row) }
    })
    if (JSON.stringify(rows) !== JSON.stringify(before)) tills.put(deviceId, rows.length ? { money: rows } : null)
    raiseClosed()
  }

  const open = () =>
    all().filter(
      (row) => (row.hasCome || shop.now() - row.at < LONGEST_MS) && !isClosed(shop.state, row) && !isBooked(row),
    )

  /** What became of money that was told once: its till no longer names what went back. */
  function outcome(id: string, saleId?: string): 'allocated' | 'refunded' | undefined {
    if (isBooked({ id, ...(saleId && { saleId }) })) return 'allocated'
    return come().some((row) => row.id === id) ? undefined : 'refunded'
  }

  /** Somebody at another till, or in the office, has said what became of it. */
  const isSettled = (id: string) => left.about(id).some(({ resolved }) => resolved !== undefined)

  return {
    tell,
    come,
    isSettled,
    open,
    raiseClosed,
    outcome,
  }
}
