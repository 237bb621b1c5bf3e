import { shiftExpected, shiftMethodExpected } from '../../shared/cash/expected.ts'
import { sum, sumsBy } from '../../shared/core/money.ts'
import type { PaymentException } from '../../shared/payments/rows.ts'
import { amountWithExtras, isCredit } from '../../shared/receipts/records.ts'
import type { ReceiptRow } from '../../shared/receipts/rows.ts'
import type { PaymentRow } from '../../shared/sale/rows.ts'
import { PIECE_TYPES } from '../../shared/value/pieces.ts'
import { isSettled } from '../../web/device/envelope.ts'
import type { Fault, House } from './house.ts'
import { MONEY_METHODS } from './shop.ts'

/** Compares what guests remember, what the books say, and what lies in the drawers. */

/** The money of a receipt, without credits: handed over by its guests, or given back. */
function receiptMoney({ total, valueTotal = 0, rounding = 0, tip = 0, payments }: ReceiptRow): number {
  const credits = payments.filter(isCredit)
  return total + valueTotal + rounding + tip - sum(credits, ({ amount }) => amount)
}

/** The money that each party paid according to the books, less refunds. */
function sumMoneyByParty({ state, tables, guests }: House): Map<string, number> {
  const { sales, valueReceipts = [], accountPayments = [] } = state()
  const findPartyById = (id: string) => guests.findParty(tables.get(id) ?? id)
  const receipts = sales.map((row) =>
    row.type === 'SALE'
      ? ([findPartyById(row.id), receiptMoney(row)] as const)
      : ([findPartyById(row.originalSaleId), -receiptMoney(row)] as const),
  )
  const pieces = [...valueReceipts, ...accountPayments].map((row) => {
    const { customerId, payments = [] } = row as { customerId?: string | null; payments?: PaymentRow[] }
    const sign = PIECE_TYPES[row.type as keyof typeof PIECE_TYPES] ?? 0
    return [
      findPartyById(customerId ?? ''),
      sign * sum(payments, (payment) => (isCredit(payment) ? 0 : amountWithExtras(payment))),
    ] as const
  })
  return sumsBy([...receipts, ...pieces], (row) => row)
}

function* compareGuests(house: House): Generator<Fault> {
  const books = sumMoneyByParty(house)
  for (const party of new Set([...books.keys(), ...house.guests.parties()])) {
    const [paid, total] = [house.guests.netPaid(party), books.get(party) ?? 0]
    if (paid !== total)
      yield {
        kind: `guests paid too ${paid > total ? 'much' : 'little'}`,
        detail: `${party}: ${paid}, and not ${total}`,
      }
  }
}

/** If shifts are required, all money belongs to one. */
function* compareShifts({ state, guests, shop }: House): Generator<Fault> {
  const { shifts, settings } = state()
  if (!settings.requireShift) return
  for (const shift of shifts) {
    const [received, expected] = [guests.received('cash', shift.id), shiftExpected(state(), shift) - shift.startingCash]
    if (received !== expected) yield { kind: 'drawer', detail: `${shift.staffId}: ${received}, and not ${expected}` }
  }
  // Third-party servers aren't told by which method the money had come that went back in cash.
  for (const method of shop.isPlain ? [] : MONEY_METHODS.filter((name) => name !== 'cash')) {
    const [received, expected] = [
      guests.received(method),
      sum(shifts, (shift) => shiftMethodExpected(state(), shift, method)),
    ]
    if (received !== expected) yield { kind: `slips of ${method}`, detail: `${received}, and not ${expected}` }
  }
}

/** Dishes must cost what the menu says. */
function* comparePrices({ state, shop }: House): Generator<Fault> {
  for (const sale of state().sales) {
    for (const line of sale.type === 'SALE' ? sale.lines : []) {
      const price = shop.menu.find(({ id }) => id === line.itemId)?.linePrice(line) ?? line.subtotal
      if (price !== line.subtotal)
        yield {
          kind: 'not the price of the menu',
          detail: `${line.quantity} ${line.name}: ${line.subtotal}, and not ${price}`,
        }
    }
  }
}

/** Tickets, payment exceptions, and queued or refused commands that are still open. */
export async function findOpenBusiness({ state, tills, request, shop }: House): Promise<Fault[]> {
  const { exceptions } = (await request('GET /api/payments/exceptions')) as unknown as {
    exceptions: PaymentException[]
  }
  return [
    ...state().tickets.map(({ name = '' }) => ({ kind: 'table left open', detail: name })),
    ...exceptions
      // Our server derives these from refusals, which a third-party server doesn't.
      .filter((row) => !(shop.isPlain && row.atCounter))
      .map((row) => ({ kind: 'still listed', detail: JSON.stringify(row) })),
    ...tills.flatMap((till) => {
      const { outbox = [], rejected = [] } = till().client.envelope ?? {}
      return [
        ...outbox.map(({ type }) => ({ kind: 'still queued', detail: type })),
        ...rejected
          .filter((row) => !isSettled(row))
          .map(({ code, message }) => ({ kind: `refused for good: ${code}`, detail: message })),
      ]
    }),
  ]
}

export async function findDifferences(house: House): Promise<Fault[]> {
  return [...compareGuests(house), ...compareShifts(house), ...comparePrices(house), ...(await findOpenBusiness(house))]
}
