import { reasonGiven } from '../accounts/named.ts'
import { sum } from '../core/money.ts'
import { allowKeys, assertArray, assertMoney, isPlainObject, optionalText } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import type { TicketPart, TicketPartRefund } from '../tickets/rows.ts'
import { billOf } from './held-parts.ts'
import type { ShareOwed } from './receipt-rows.ts'
import type { PaymentInput, PaymentRow, SalePayload } from './rows.ts'

/**
 * Money that came for a table while one of its guests paid a share at another till. What a provider took, or a cashier saw
 * arrive, can't be left out of the sale: the share goes back in cash, by whoever makes the sale. Where they had not heard of it,
 * it is owed to its guests until somebody hands it out.
 */

/** What goes back of a part by a method: its tip too, its fee by its own alone, and its coins from cash to cash. */
export function partBack(part: TicketPart, method: Pick<PaymentRow, 'name' | 'type'> & { id: string }) {
  const { amount, surchargeRate: rate, surcharge, rounding, tip } = part
  return {
    methodId: method.id,
    name: method.name,
    type: method.type,
    amount,
    ...(method.id === part.methodId && surcharge && { surchargeRate: rate ?? 0, surcharge }),
    ...(method.type === 'cash' && part.type === 'cash' && rounding && { rounding }),
    ...(tip && { tip }),
  }
}

/** Whether the money of a payment is there: on the word of a provider, a cashier or a card terminal's slip. */
const isThere = ({ attemptId, verified, reference }: Partial<PaymentInput>): boolean =>
  Boolean(attemptId || reference) || verified === true

/** How much money is there, among payments that nobody has judged yet: what goes back decides what they have to pay. */
export const moneyThere = (payments: unknown = []): number =>
  sum(assertArray(payments, 'data.payments').filter(isPlainObject).filter(isThere), ({ amount }) =>
    assertMoney(amount, 'data.payments.amount'),
  )

/** How much of the shares on a ticket no longer fits beside money that is there. */
export const sharesOver = (held: number, due: number, there: number): number =>
  Math.min(held, Math.max(0, held + there - due))

type Trail = Pick<TicketPart, 'shiftId' | 'staffId' | 'actor' | 'deviceId' | 'at'>

const MAX_REASON = 300

/** A till says in words alone that a bill was paid twice. */
function whyBack(given: SalePayload['givesBack']): { reason: string; reasonId?: string } {
  if (isPlainObject(given)) return reasonGiven(allowKeys(given, ['reasonId', 'reason'], 'data.givesBack'))
  return { reason: optionalText(given, 'data.givesBack', { max: MAX_REASON }).trim() }
}

/** What is asked of each share, to tell which one goes back first. */
type Question = (part: TicketPart) => boolean

/** The staff would lose their tip too, so a share with one goes back last. */
const hasNoTip: Question = ({ tip }) => !tip

/** Puts those last that the first question is true of; where it doesn't tell two apart, the next one decides. */
const lastWhere = (questions: readonly Question[]) => (one: TicketPart, other: TicketPart) =>
  questions.map((is) => Number(is(one)) - Number(is(other))).find((order) => order !== 0) ?? 0

/** The shares that make up what a till knew of: its own, and of the others those that came first. */
function heardOf(parts: readonly TicketPart[], isOwn: Question, paid: number): ReadonlySet<string> {
  let left = paid
  const inOrder = parts.toSorted((one, other) => Number(isOwn(other)) - Number(isOwn(one)))
  return new Set(
    inOrder.flatMap(({ id, amount }) => {
      left -= amount
      return left >= 0 ? id : []
    }),
  )
}

/** As much of the shares goes back in cash as is too much: what is left of the last one pays as its guest had paid. */
export function sharesBack(
  state: State,
  { expectedPaid, offlineAt, payments, givesBack }: SalePayload,
  parts: readonly TicketPart[],
  due: number,
  saleId: string,
  trail: Trail,
) {
  // A till that doesn't say which shares it knew of gives none back: what is too much is refused.
  if (expectedPaid == null) return { amount: 0, owed: [], kept: [...parts], rows: [] }
  const held = sum(parts, (part) => part.amount)
  const there = moneyThere(payments)
  const why = whyBack(givesBack)
  const isWanted = there > 0 || why.reason !== ''
  const over = (shares: number) => (isWanted ? sharesOver(shares, due, there) : 0)
  // Guests who paid a till without its network are gone, with whatever change they had.
  const isTaken = there > 0 || offlineAt !== undefined
  const unheard = isTaken ? held - expectedPaid : 0
  const cash = state.paymentMethods.find(({ type, active }) => type === 'cash' && active !== false)
  const said = cash ? over(Math.min(held, expectedPaid)) : 0
  // The shares that the sale still settles.
  const kept = [...parts]
  const isOwn: Question = ({ deviceId }) => deviceId === trail.deviceId
  const heard = heardOf(parts, isOwn, expectedPaid)
  const isHeard: Question = ({ id }) => heard.has(id)

  /** Takes so much off the shares, part by part, and begins with those that the `first` questions are true of. */
  function takeOff(
    amount: number,
    first: readonly Question[],
  ): Array<{ part: TicketPart; isWhole: boolean; less: number }> {
    const off = []
    kept.sort(lastWhere([...first, hasNoTip]))
    for (let left = amount; left > 0; ) {
      const part = kept.pop()
      if (!part) break
      const less = Math.min(left, part.amount)
      const { tendered: _notes, change: _coins, ...paid } = part
      if (less < part.amount) kept.push({ ...paid, amount: part.amount - less })
      off.push({ part, less, isWhole: less === part.amount })
      left -= less
    }
    return off
  }

  // A till hands out what it took itself, as far as that goes, and nothing that it had not heard of.
  const rows = takeOff(said, [isHeard, isOwn]).flatMap(({ part, less, isWhole }, at): TicketPartRefund[] => {
    if (!cash) return []
    const { id, ticketId, storeId } = part
    const { id: methodId, name, type } = cash
    const money = isWhole ? partBack(part, cash) : { methodId, name, type, amount: less }
    const place = { ticketId, storeId, ...trail }
    return [{ id: `${saleId}:back${at + 1}`, kind: 'refund', refundOf: id, ...place, ...money, ...why }]
  })
  // Whoever makes the sale had read of this money, and hands it out.
  const amount = sum(rows, ({ amount, rounding = 0, tip = 0 }) => amount + rounding + tip)
  // Shares that the till had not heard of are others', and lie where guests had paid them, until somebody hands them out.
  const isNew: Question = (part) => !isHeard(part)
  const isOthers: Question = (part) => !isOwn(part)
  const owed = takeOff(Math.max(unheard, over(held)) - said, [isNew, isOthers]).map(
    ({ part, less, isWhole }): ShareOwed => {
      const { id: shareId, ticketId, methodId, rounding = 0, tip = 0 } = part
      const table = billOf(state, ticketId)?.name
      // Guests get back the coins that they had handed over.
      return { shareId, amount: less + (isWhole ? rounding + tip : 0), methodId, ...(table && { table }) }
    },
  )
  return { amount, owed, kept, rows }
}

export type SharesBack = ReturnType<typeof sharesBack>
