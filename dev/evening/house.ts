import type { KeptAttempt } from '../../server/subjects/attempts.ts'
import { opened } from '../../server/testing.ts'
import { shiftExpected } from '../../shared/cash/expected.ts'
import { sum } from '../../shared/core/money.ts'
import { rowById } from '../../shared/core/row-index.ts'
import type { PlainObject } from '../../shared/core/validate.ts'
import { moneyOf } from '../../shared/payments/came.ts'
import type { SalePayload } from '../../shared/sale/rows.ts'
import type { State } from '../../shared/state/model.ts'
import { dice } from '../../shared/testing/random-day.ts'
import { item } from '../../shared/testing/shop.ts'
import { createClock } from './clock.ts'
import { createGuests } from './guests.ts'
import { createNetwork } from './network.ts'
import type { TillPage } from './till.ts'

/** The café of an evening: its shop server, its guests, and what its books say of them. */

const FLOAT = 100_000
const FINE = 1_000_000
const PRICES = { coffee: 25_000, tea: 12_000, satay: 41_000, cake: 31_000 }
const person = (id: string, role: string) => ({ id, name: id, role, active: true })

export const PEOPLE = ['ana', 'budi', 'citra', 'mila']
/** Runs the shop. */
export const MANAGER = 'mila'

export interface Fault {
  kind: string
  detail: string
}

type Named = Pick<SalePayload, 'ticketId'> & { lines?: ReadonlyArray<{ id?: unknown }> }

export async function openHouse(seed: number) {
  const log: string[] = []
  const faults: Fault[] = []
  const server = opened({
    settings: { onboarding: 'skipped', requireShift: true } as never,
    stores: [{ id: 'main', name: 'Main', tipsEnabled: true }],
    staff: [person('owner', 'owner'), ...PEOPLE.map((id) => person(id, id === MANAGER ? 'manager' : 'cashier'))],
    items: Object.entries(PRICES).map(([id, price]) => item(id, price)),
    paymentMethods: [
      { id: 'cash', name: 'Cash', type: 'cash', active: true },
      { id: 'qris', name: 'QRIS', type: 'qris', active: true },
      { id: 'card', name: 'EDC', type: 'card', active: true },
      { id: 'terminal', name: 'Terminal', type: 'card', provider: 'fake', active: true },
    ],
  })
  const note = (text: string) => void log.push(`${new Date(server.clock.now).toISOString().slice(11, 19)} ${text}`)
  function fault(kind: string, detail: unknown): void {
    faults.push({ kind, detail: String(detail) })
    note(`!! ${kind}: ${detail}`)
  }
  const failed = (error: unknown) => fault(`uncaught: ${(error as Error)?.message}`, (error as Error)?.stack)
  const clock = createClock(server.clock, failed)
  clock.install()
  const luck = dice(seed)
  Math.random = () => luck.below(FINE) / FINE
  const { weather, newLine } = createNetwork(clock, luck)
  const met = new Set<string>()
  const guests = createGuests(note, met)

  const owner = server.browser()
  await owner('POST /api/session', { token: server.key })
  const ask = async (call: string, body?: object): Promise<PlainObject> => (await clock.during(owner(call, body)))[1]

  // ---------- what the books say ----------

  /** By the id of an order, and of its dishes: they may outlive it. */
  const tables = new Map<string, string>()
  const tableOf = ({ ticketId, lines = [] }: Named): string =>
    [ticketId, ...lines.map(({ id }) => id)].flatMap((id) => tables.get(String(id)) ?? [])[0] ?? '?'

  function partyOf(saleId: string): string {
    const made = server.journal.rows.find((row) => row.kind === 'command' && row.command.data.id === saleId)
    return made?.kind === 'command' ? guests.partyOf(tableOf(made.command.data as unknown as Named)) : '?'
  }

  /** What each party's receipts come to, less what was refunded. */
  function receipts(): Map<string, number> {
    const sold = new Map<string, number>()
    for (const row of server.shop().state.sales) {
      const party = partyOf(row.type === 'SALE' ? row.id : row.originalSaleId)
      const total = row.total + (row.tip ?? 0)
      sold.set(party, (sold.get(party) ?? 0) + (row.type === 'SALE' ? total : -total))
    }
    return sold
  }

  /** Whose money lies there, where a list names no table: of those who may have paid it, whoever is most above their receipts. */
  function ownerOf(amount: number, id?: string): string {
    const sold = receipts()
    const above = (party: string) => guests.spent(party) - (sold.get(party) ?? 0)
    return guests.whoPaid(amount, id).sort((one, other) => above(other) - above(one))[0] ?? '?'
  }

  /** Of each sum, what came is what receipts and shares name and what went back: nothing is open when the guests have gone. */
  function compareSums(): void {
    const { state, lists } = server.shop()
    const asked = [...(lists.get('payment-attempts')?.values() ?? [])] as KeptAttempt[]
    const done = asked.filter((row) => row.state === 'succeeded')
    const shares = (state.ticketPayments ?? []).filter(({ kind }) => kind === 'payment')
    const came = [...shares, ...done.filter(({ kind }) => kind === 'payment')]
    const named: Array<{ id: string | undefined; amount: number; tip?: number }> = [
      ...state.cashMovements.map(({ moneyId, amount }) => ({ id: moneyId, amount })),
      ...done.map(({ refundOf, amount }) => ({ id: refundOf, amount })),
      ...(state.ticketPayments ?? []).flatMap((row) => (row.kind === 'refund' ? { ...row, id: row.refundOf } : [])),
      ...state.sales.flatMap((sale) =>
        sale.type === 'SALE' ? sale.payments.map((row) => ({ ...row, id: row.ticketPaymentId ?? moneyOf(row) })) : [],
      ),
    ]
    const whole = ({ amount, tip = 0 }: { amount: number; tip?: number }) => amount + tip
    const namedAs = (id: string) =>
      sum(
        named.filter((one) => one.id === id),
        whole,
      )
    // Of shares that the till which closed their table had not heard of, it says what goes back, under a name of its own.
    let back = sum(
      state.sales.map(({ id }) => namedAs(`${id}:owed`)),
      (amount) => amount,
    )
    for (const [id, row] of new Map(came.map((each) => [each.id, each]))) {
      const left = whole(row) - namedAs(id)
      const isOwed = left > 0 && left <= back && rowById(state.ticketPayments, id) !== undefined
      if (isOwed) back -= left
      else if (left) fault('a sum', `${whole(row)} came as ${id}, and ${namedAs(id)} is named`)
    }
  }

  function compare(): void {
    compareSums()
    const { state } = server.shop()
    for (const shift of state.shifts) {
      const [cash, expected] = [guests.cashIn(shift.id), shiftExpected(state, shift) - shift.startingCash]
      if (cash !== expected) fault('drawers', `${cash} came to ${shift.staffId}, whose shift expects ${expected}`)
    }
    const sold = receipts()
    for (const party of new Set([...sold.keys(), ...guests.parties()])) {
      const [paid, owed] = [guests.spent(party), sold.get(party) ?? 0]
      if (paid === owed || guests.isUnsure(party)) continue
      fault(`guests paid too ${paid > owed ? 'much' : 'little'}`, `${party}: ${paid} for ${owed}`)
    }
    for (const { name } of state.tickets) fault('table left open', name)
  }

  /** The tills as they stand now. */
  const tills: Array<() => TillPage> = []
  const isIn = (reference: string, { sales, ticketPayments }: Pick<State, 'sales' | 'ticketPayments'>) =>
    JSON.stringify([sales, ticketPayments]).includes(`"${reference}"`)
  const isBooked = (reference: string): boolean => isIn(reference, server.shop().state)
  /** Somebody can still find it: of what only a broken till knew, its guest tells. */
  const isKnown = (reference: string): boolean =>
    isBooked(reference) ||
    tills.some((till) => {
      const { isAlive, client, kept } = till()
      if (!isAlive || !client.envelope) return false
      return (
        isIn(reference, client.state) ||
        kept().includes(reference) ||
        JSON.stringify(client.envelope.rejected ?? []).includes(reference)
      )
    })

  let parties = 0
  return {
    tills,
    isBooked,
    isKnown,
    clock,
    weather,
    newLine: () => newLine(server.newFetch()),
    guests,
    note,
    fault,
    ask,
    tables,
    tableOf,
    ownerOf,
    partyOf,
    compare,
    dishes: Object.keys(PRICES),
    float: FLOAT,
    setupCode: async () => String((await ask('POST /api/devices/enroll-code', { storeId: 'main' })).code),
    nextTable: () => `T${++parties}`,
    state: () => server.shop().state,
    log,
    faults,
    met,
  }
}
export type House = Awaited<ReturnType<typeof openHouse>>
