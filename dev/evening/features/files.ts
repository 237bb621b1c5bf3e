import { sum, sumsBy } from '../../../shared/core/money.ts'
import { effectivePayments, moved } from '../../../shared/receipts/records.ts'
import type { PaymentRow } from '../../../shared/sale/rows.ts'
import type { State } from '../../../shared/state/model.ts'
import { PIECE_TYPES } from '../../../shared/value/pieces.ts'
import { moneyPaidOut } from '../../../shared/wire/own-words.ts'
import type { Fault } from '../books.ts'
import type { Cashier } from '../cashier.ts'
import type { Feature } from '../feature.ts'
import type { House } from '../house.ts'
import { MONEY } from '../shop.ts'

/** The files that an owner hands to their bookkeeper add up to what guests paid. */

type FileRow = Record<string, string>

const total = (rows: readonly FileRow[], name: string) => sum(rows, (row) => Number(row[name]))

/** What a receipt says of each payment: its method and its amount. */
const paymentsIn = (cell = '') =>
  cell.split(' + ').flatMap((text): Array<[string, number]> => {
    const [, name, amount] = /^(.*) (-?\d+)$/.exec(text) ?? []
    return name ? [[name, Number(amount)]] : []
  })

type Money = Pick<PaymentRow, 'methodId' | 'amount' | 'surcharge' | 'rounding' | 'tip'>

/** Money that came, or went back, and that the file of receipts doesn't name. */
function* beside(state: State): Generator<[sign: number, money: Money]> {
  const { sales, ticketPayments = [], valueReceipts = [], accountPayments = [], cashMovements } = state
  for (const sale of sales) {
    const sign = sale.type === 'SALE' ? 1 : -1
    // Tips and small coins come on top of what it names.
    for (const row of effectivePayments(state, sale)) yield [sign, { ...row, amount: 0 }]
    for (const row of sale.payments) if (sign > 0 && row.ticketPaymentId) yield [-1, row]
  }
  // Those of a sale were taken off above.
  for (const row of ticketPayments) yield [row.kind === 'payment' ? 1 : -1, row]
  for (const piece of [...valueReceipts, ...accountPayments]) {
    const { payments = [] } = piece as { payments?: Money[] }
    for (const row of payments) yield [PIECE_TYPES[piece.type as keyof typeof PIECE_TYPES] ?? 0, row]
  }
  for (const { type, amount } of cashMovements) yield [type === 'in' ? 1 : -1, { methodId: 'cash', amount }]
}

/** Money that may have come by card. */
export const wentBackInCash = ({ state, met }: House): boolean =>
  met.has('back out of no drawer') || state().cashMovements.some((row) => moneyPaidOut(row)[0] !== row.id)

/** By each way to pay, a paper names what guests handed over, less what they got back. */
export function* byWay(house: House, paper: string, payments: ReadonlyArray<[string, number]>): Generator<Fault> {
  const { shop, guests, state } = house
  if (!shop.isCalm || wentBackInCash(house)) return
  const told = sumsBy(payments, (row) => row)
  const others = sumsBy([...beside(state())], ([sign, row]) => [row.methodId, sign * moved(row as PaymentRow)])
  for (const { id, name } of shop.state.paymentMethods) {
    if (!MONEY.some((way) => way.id === id)) continue
    const [was, is] = [guests.cameBy(id) - (others.get(id) ?? 0), told.get(name) ?? 0]
    if (was !== is) yield { kind: `the ${paper} is off`, detail: `${name}: ${is}, and not ${was}` }
  }
}

/** Each row adds up, as its reader would do it. */
function* inRows({ state }: House, receipts: readonly FileRow[]): Generator<Fault> {
  const { taxes, sales } = state()
  for (const row of receipts) {
    const of = (name: string) => Number(row[name])
    const sign = row.Type === 'SALE' ? 1 : -1
    const isInside = row.prices_include === 'all'
    const isTaxInside = taxes.some(({ included, kind }) => included || (isInside && kind))
    const onTop = (isInside ? 0 : of('Service charge')) + (isTaxInside ? 0 : of('Tax'))
    // Cards that an office took at once have no receipt of their own, and so no number.
    const sale = sales.find((one) => row.Receipt === ((one.type === 'SALE' && one.number) || one.id))
    const paid = sum(paymentsIn(row.Payments), ([, amount]) => amount)
    // What a box or a ride costs has no column.
    const goods = of('Subtotal') - sign * (of('Discount') - (sale?.orderFee ?? 0))
    const sums = {
      'goods and what is on top': goods + onTop - of('Total'),
      // A gift card is money taken, and no sale.
      payments: paid - sign * (sale?.valueTotal ?? 0) - of('Total'),
      taxes: of('PB1') + of('Other tax') - of('Tax'),
    }
    for (const [what, off] of Object.entries(sums))
      if (off) yield { kind: `${what} in the receipts file`, detail: `off by ${off}: ${JSON.stringify(row)}` }
  }
}

/** Their file has a sum of all receipts. */
const REPORTS = ['employees', 'hours', 'categories']

export const files: Omit<Feature, 'odds'> = {
  async *reads(house: House, manager: Cashier): AsyncGenerator<Fault> {
    const { leave, goTo, saves, tap } = manager
    await leave()
    await goTo('dashboard')
    const receipts = await saves('[data-action="export-sales"]')
    const { length } = house.state().sales
    if (receipts.length !== length)
      yield { kind: 'receipts are missing in their file', detail: `${receipts.length} of ${length}` }
    const payments = receipts.flatMap((row) => paymentsIn(row.Payments))
    yield* byWay(house, 'receipts file', payments)
    yield* inRows(house, receipts)
    await goTo('reports')
    for (const id of REPORTS) {
      await tap(`[data-action="reports-tab"][data-id="${id}"]`)
      const rows = await saves('[data-action="reports-export"]')
      const [was, is] = [total(receipts, 'Total'), total(rows, 'Net incl. tax')]
      if (is !== was) yield { kind: `the file of ${id} is off`, detail: `${is}, and not ${was}` }
    }
  },
}
