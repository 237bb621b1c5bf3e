import { shiftExpected, shiftMethodExpected } from '../../shared/cash/expected.ts'
import { sum, sumsBy } from '../../shared/core/money.ts'
import type { PaymentException } from '../../shared/payments/rows.ts'
import { amountWithExtras, isCredit } from '../../shared/receipts/records.ts'
import type { ReceiptRow } from '../../shared/receipts/rows.ts'
import type { PaymentRow } from '../../shared/sale/rows.ts'
import { PIECE_TYPES } from '../../shared/value/pieces.ts'
import { isSettled } from '../../web/device/envelope.ts'
import type { Fault, House } from './house.ts'
import { MONEY } from './shop.ts'

/** What is compared when the guests have gone: what they remember, what the books say, and what lies in the drawers. */

/** What a receipt asked its guests to hand over, or gave them back. */
function asked({ total, valueTotal = 0, rounding = 0, tip = 0, payments }: ReceiptRow): number {
  const others = payments.filter(isCredit)
  return total + valueTotal + rounding + tip - sum(others, ({ amount }) => amount)
}

/** Of each party, the money that the books say it paid, less what went back. */
function booked({ state, tables, guests }: House): Map<string, number> {
  const { sales, valueReceipts = [], accountPayments = [] } = state()
  const partyOf = (id: string) => guests.partyOf(tables.get(id) ?? id)
  const receipts = sales.map((row) =>
    row.type === 'SALE'
      ? ([partyOf(row.id), asked(row)] as const)
      : ([partyOf(row.originalSaleId), -asked(row)] as const),
  )
  const pieces = [...valueReceipts, ...accountPayments].map((row) => {
    const { customerId, payments = [] } = row as { customerId?: string | null; payments?: PaymentRow[] }
    const sign = PIECE_TYPES[row.type as keyof typeof PIECE_TYPES] ?? 0
    return [
      partyOf(customerId ?? ''),
      sign * sum(payments, (one) => (isCredit(one) ? 0 : amountWithExtras(one))),
    ] as const
  })
  return sumsBy([...receipts, ...pieces], (row) => row)
}

function* ofGuests(house: House): Generator<Fault> {
  const books = booked(house)
  for (const party of new Set([...books.keys(), ...house.guests.parties()])) {
    const [paid, total] = [house.guests.spent(party), books.get(party) ?? 0]
    if (paid !== total)
      yield {
        kind: `guests paid too ${paid > total ? 'much' : 'little'}`,
        detail: `${party}: ${paid}, and not ${total}`,
      }
  }
}

/** Where everybody needs a shift, all money lies in one. */
function* ofDrawers({ state, guests, shop }: House): Generator<Fault> {
  const { shifts, settings } = state()
  if (!settings.requireShift) return
  for (const shift of shifts) {
    const [came, expected] = [guests.cameBy('cash', shift.id), shiftExpected(state(), shift) - shift.startingCash]
    if (came !== expected) yield { kind: 'drawer', detail: `${shift.staffId}: ${came}, and not ${expected}` }
  }
  // A server that somebody else wrote isn't told how the money had come that went back in cash.
  for (const way of shop.isPlain ? [] : MONEY.filter((one) => one !== 'cash')) {
    const [came, expected] = [guests.cameBy(way), sum(shifts, (shift) => shiftMethodExpected(state(), shift, way))]
    if (came !== expected) yield { kind: `slips of ${way}`, detail: `${came}, and not ${expected}` }
  }
}

/** A dish costs what its guests have read on the menu. */
function* ofMenu({ state, shop }: House): Generator<Fault> {
  for (const sale of state().sales) {
    for (const line of sale.type === 'SALE' ? sale.lines : []) {
      const price = shop.menu.find(({ id }) => id === line.itemId)?.costs(line) ?? line.subtotal
      if (price !== line.subtotal)
        yield {
          kind: 'not the price of the menu',
          detail: `${line.quantity} ${line.name}: ${line.subtotal}, and not ${price}`,
        }
    }
  }
}

/** What is still open, anywhere. */
export async function unfinished({ state, tills, ask, shop }: House): Promise<Fault[]> {
  const { exceptions } = (await ask('GET /api/payments/exceptions')) as unknown as { exceptions: PaymentException[] }
  return [
    ...state().tickets.map(({ name = '' }) => ({ kind: 'table left open', detail: name })),
    ...exceptions
      // What our server behind its door worked out of refusals, no other knows.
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

export async function differences(house: House): Promise<Fault[]> {
  return [...ofGuests(house), ...ofDrawers(house), ...ofMenu(house), ...(await unfinished(house))]
}
