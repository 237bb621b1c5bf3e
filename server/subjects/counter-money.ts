import { rowById } from '../../shared/core/row-index.ts'
import {
  assertId,
  assertMoney,
  assertString,
  findById,
  isPlainObject,
  type PlainObject,
} from '../../shared/core/validate.ts'
import { type Came, leftOf, paidWith } from '../../shared/payments/came.ts'
import { type PaidOrder, paidOrder } from '../../shared/payments/paid-order.ts'
import type { PaymentException } from '../../shared/payments/rows.ts'
import type { CounterMoney, PutAside, TillMoney } from '../../shared/wire/table-money.ts'
import { refuse } from '../call.ts'
import { keptList } from '../lists.ts'
import type { Shop } from '../shop.ts'
import { createLeftMoney } from './left-money.ts'
import { isClosed } from './table-charges.ts'

/**
 * Money that guests pay at the counter, by the shop's own code or a terminal of the bank: no provider tells of it. Each till
 * says all that it takes and has yet to book, so that a colleague at another till hears of it, and none is lost with a till.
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
const OPTIONAL = ['ticketId', 'storeId', 'shiftId'] as const

const idIn = (row: PlainObject) => (key: string) => assertId(row[key], `money.${key}`)

function counterMoney(row: PlainObject): CounterMoney {
  const id = idIn(row)
  return {
    id: id('id'),
    saleId: id('saleId'),
    methodId: id('methodId'),
    amount: assertMoney(row.amount, 'money.amount', { min: 1 }),
    ...(row.tip != null && { tip: assertMoney(row.tip, 'money.tip') }),
    ...(row.reference != null && { reference: assertString(row.reference, 'money.reference') }),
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

export const assertTillMoney = ({ money, aside = [], gone }: PlainObject): TillMoney => ({
  money: rowsOf(money).map(counterMoney),
  ...(Array.isArray(gone) && { gone: gone.slice(0, MOST).map((id) => assertId(id, 'gone')) }),
  aside: rowsOf(aside).map(putAside),
})

const toldBy = keptList<{ money: Told[] }>('counter-money')

/** What an entry of the list is about. */
const cameOf = ({ attemptId = '', attempt, detail }: PaymentException): Came => ({
  id: attemptId,
  methodId: attempt?.methodId ?? '',
  amount: attempt?.amount ?? 0,
  saleId: detail?.saleId,
})

/** All that its guest gave. */
const whole = <Row extends CounterMoney>(row: Row): Row => ({ ...row, amount: row.amount + (row.tip ?? 0) })

export function createCounterMoney(shop: Shop) {
  const tills = toldBy(shop)
  const left = createLeftMoney(shop)

  /** Each once: money of a till that broke may be used at another. */
  const all = (): Told[] => {
    const rows = tills.all().flatMap(({ money }) => money)
    return [...new Map(rows.map((row) => [row.id, row])).values()]
  }

  /** Somebody at another till, or in the office, has said what became of it. */
  const isResolved = (id: string) => left.about(id).some(({ resolved }) => resolved !== undefined)
  const isOpen = (row: CounterMoney): boolean => !isResolved(row.id) && leftOf(shop.state, whole(row)) > 0

  /** Each with the mark that no provider can return it. */
  const come = () =>
    all().flatMap((row) => (row.hasCome && isOpen(row) ? { ...whole(row), atCounter: true as const } : []))

  /** Its guests have paid their table once more, and somebody hears of it while they are still here. */
  function raiseClosed(): void {
    const isOver = (row: Told) => isClosed(shop.state, row) || rowById(shop.state.sales, row.saleId) !== undefined
    for (const row of come().filter(isOver)) left.raise('SETTLED_OTHERWISE', row)
  }

  /** What became of money that is no longer open. */
  const endOf = (came: Came) => (paidWith(shop.state, came) ? 'allocated' : 'refunded')

  /** Whoever says something new of it proves who they are. What a till has lost is still there: somebody looks for it. */
  function tell(deviceId: string, { money, gone }: TillMoney, sayer: (row: CounterMoney) => string): void {
    const before = tills.get(deviceId)?.money ?? []
    if (!money.length && !before.length) return
    const first = (row: CounterMoney) => ({ at: shop.now(), ...paidOrder(shop.state, row.ticketId) })
    const told = money.map((row): Told => {
      const known = findById(before, row.id)
      const now = { ...(known ?? first(row)), ...row }
      return JSON.stringify(now) === JSON.stringify(known) ? now : { ...now, staffId: sayer(row) }
    })
    const unnamed = before.filter(({ id }) => !findById(told, id))
    const lost = unnamed.filter((row) => row.hasCome && gone && !gone.includes(row.id) && isOpen(row))
    const rows = [...told, ...lost]
    if (JSON.stringify(rows) !== JSON.stringify(before)) tills.put(deviceId, rows.length ? { money: rows } : null)
    for (const { id } of unnamed.filter((row) => !lost.includes(row))) {
      for (const entry of left.about(id)) if (!entry.resolved) left.settle(entry.id, endOf(cameOf(entry)))
    }
    for (const row of lost) left.raise('WITHOUT_SALE', { ...whole(row), atCounter: true })
    raiseClosed()
  }

  const open = () =>
    all().filter(
      (row) => (row.hasCome || shop.now() - row.at < LONGEST_MS) && !isClosed(shop.state, row) && isOpen(row),
    )

  /** What is known of a sum, by its id. */
  function cameAs(id: string): Came | undefined {
    const [entry] = left.about(id)
    const told = findById(all(), id)
    return told ? whole(told) : entry && cameOf(entry)
  }

  /** An entry of the list as it stands now: with what is left of its money, or what became of all of it. */
  function now(entry: PaymentException): PaymentException | 'allocated' | 'refunded' {
    const came = cameOf(entry)
    const amount = leftOf(shop.state, came)
    if (amount <= 0) return endOf(came)
    return { ...entry, attempt: { methodId: came.methodId, amount } }
  }

  return { tell, come, isOpen, isResolved, open, raiseClosed, cameAs, now }
}
