import { sum } from '../../shared/core/money.ts'
import type { Cashier } from './cashier.ts'
import { amountIn, words } from './hand.ts'
import { MONEY } from './shop.ts'

/** What the payment sheet shows of each payment, and which of them a share is made of. */

/** The payments that stand in the sheet, and whether their money is there already. */
export const rowsOf = ({ page }: Cashier) =>
  [...page().document.querySelectorAll<HTMLElement>('#payment-rows .payment-row')].map((row) => {
    const amount = row.querySelector<HTMLInputElement>('[name="amount"]')
    const way = row.querySelector<HTMLInputElement>('[name="methodId"]')?.value ?? ''
    const change = amountIn(words(row.querySelector('.payment-note .is-ok')))
    return {
      id: row.dataset.row ?? '',
      way,
      // What a guest of several gets back of their note is told beside it.
      amount: Number(amount?.value) - change,
      change,
      /** Beside it, for the bank. */
      fee: amountIn(/Fee .*?: (Rp [\d.]+)/.exec(words(row))?.[1] ?? ''),
      /** The card or the account that it names. */
      of: words(row.querySelector('.pay-account span')),
      isThere: amount?.readOnly === true,
      isActive: row.matches('.active'),
    }
  })

export type Row = ReturnType<typeof rowsOf>[number]
export const isMoney = ({ way }: Row) => MONEY.some(({ id }) => id === way)
/** Nobody is asked for it any more: it stands on a card, or was left ahead. */
export const wasPaid = ({ way }: Row) => way.startsWith('value:')
/** Its guest has yet to hand it over. */
export const isDue = (row: Row) => !row.isThere && isMoney(row)

/** Of notes that aren't one guest's own share, the change is told for all of them together. */
export const changeOfAll = ({ amount }: Cashier, rows: readonly Row[]): number =>
  Math.max(0, amount('.pay-change') - sum(rows, (row) => row.change))

/** What the payment at hand brings for the staff, also while a code lies over it. */
export function tippedAt({ page }: Cashier): number {
  const chosen = page().document.querySelector<HTMLElement>('[data-action="pay-tip"][aria-pressed="true"]')
  return Number(chosen?.dataset.id ?? 0)
}

/** What the bank takes for the payment at hand, and its guest pays. */
export const feeAt = (cashier: Cashier): number => rowsOf(cashier).find(({ isActive }) => isActive)?.fee ?? 0

/** Which payments a share may name together, but for small coins: of a divided bill, other guests pay theirs later. */
export function madeOf(rows: readonly Row[], total: number, coin: number): Row[][] {
  // The one at hand, then those who have said how they pay.
  const rank = ({ isActive, way }: Row) => (isActive ? 0 : way === 'cash' ? 2 : 1)
  const open = rows.filter(isDue).sort((one, other) => rank(one) - rank(other))
  // Others have paid since the note was on the table.
  const [only, another] = open
  if (only && !another && only.amount >= total + coin) return [[{ ...only, amount: total }]]
  const sets = Array.from({ length: 2 ** open.length - 1 }, (_, some) =>
    open.filter((_row, at) => Math.floor((some + 1) / 2 ** at) % 2),
  )
  const off = (set: readonly Row[]) => Math.abs(sum(set, (row) => row.amount) - total)
  const exact = sets.filter((set) => !off(set))
  return exact.length ? exact : sets.filter((set) => off(set) < coin)
}

/** Shares that this till took in cash, by their ids: also those that wait, or that the shop has refused since. */
export function sharesInCash({ page }: Cashier): string[] {
  const { state, envelope } = page().client
  const taken = state.ticketPayments?.filter(
    ({ kind, type, deviceId }) => kind === 'payment' && type === 'cash' && deviceId === envelope?.deviceId,
  )
  const commands = [...(envelope?.outbox ?? []), ...(envelope?.rejected ?? []).map(({ command }) => command)]
  const others = commands.filter(({ type, data }) => type === 'ticket.pay' && data.methodId === 'cash')
  const ids = [...(taken ?? []), ...others.map(({ data }) => data)].map(({ id }) => String(id))
  // What was too much of one, or of a sale, is called after it.
  return [...new Set(ids.filter((id) => !id.includes(':')))]
}
