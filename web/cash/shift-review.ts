/*
 * Draws the figures of a shift count for a last look before the close is sent. closeReview is a
 * pure function of the count and its context: it compares the counted cash with the expected cash,
 * if that is given, and puts the rows into titled groups. Without `expected` the close is blind,
 * and the rows, subtitles and difference that would reveal it are left out.
 */
import type { PaymentMethod } from '../../shared/schemas/payment-methods.ts'
import { formatNumber, signedMoney, t } from '../i18n.ts'
import { fieldGroup } from '../ui/fields.ts'
import { type Content, html, type Markup } from '../ui/html.ts'
import { listGroup, listRow } from '../ui/kit.ts'
import { notice } from '../ui/states.ts'
import type { ShiftClose } from './shift-count.ts'
import { countResult, differenceLine } from './shift-facts.ts'

/** Shows exactly what a close will send, before it is final. */

export interface ReviewContext {
  slips: readonly PaymentMethod[]
  openTickets: number
  /** Absent in a blind close: the operator learns of it afterwards. */
  expected?: { cash: number; slip(methodId: string): number }
  /** Shown first if this device can't know the sums of the shift. */
  partial: Markup | false
  money(amount: number): string
}

/**
 * The class name follows the result of the count, while the text keeps the sign of the difference.
 */
const differenceMarkup = (difference: number, money: (amount: number) => string): Markup =>
  html`<span class="amount difference is-${countResult(difference)}">${signedMoney(difference, money)}</span>`

/** The last step before a shift is closed: all figures of the count. */
export function closeReview(data: ShiftClose, { slips, openTickets, expected, partial, money }: ReviewContext): Markup {
  const amount = (value: number) => html`<span class="amount">${money(value)}</span>`
  // Gives false for an empty list, so a group without rows gets no title either.
  const group = (title: string, rows: readonly Content[]) => rows.length > 0 && fieldGroup(title, listGroup(rows))
  // Undefined in a blind close. A difference of 0 is a real result, which is why the checks below
  // compare with undefined. Counting 120,000 against 125,000 gives -5,000.
  const difference = expected && data.actualCash - expected.cash

  // In a blind close two entries are undefined and false, but the length stays three, so this
  // group is drawn in any case.
  const cash = [
    listRow({ title: t('shift.counted'), trailing: amount(data.actualCash), className: 'is-total' }),
    expected && listRow({ title: t('shift.expected'), trailing: amount(expected.cash) }),
    difference !== undefined &&
      listRow({ title: t('zreport.difference'), trailing: differenceMarkup(difference, money) }),
  ]
  const notes = (data.denominations ?? []).map(({ value, count }) =>
    listRow({ title: `${formatNumber(value)} × ${formatNumber(count)}`, trailing: amount(value * count) }),
  )
  // A Map made from undefined is empty, so a close without counts shows each slip as not counted.
  // A counted 0 is found in the map and shown as an amount.
  const countedByMethod = new Map(data.counts?.map((row) => [row.methodId, row.actual]))
  const slipRows = slips.map(({ id, name }) => {
    const actual = countedByMethod.get(id)
    return listRow({
      title: t('shift.slipLabel', { name }),
      subtitle: expected && t('shift.expectedNow', { amount: money(expected.slip(id)) }),
      trailing: actual === undefined ? html`<span class="muted">${t('shift.slipNotCounted')}</span>` : amount(actual),
    })
  })
  // The falsy entries must go here, because `group` looks at the length and would otherwise draw a
  // title above nothing.
  const otherRows = [
    openTickets > 0 &&
      listRow({ title: t('shift.openTickets', { count: openTickets }), subtitle: t('shift.openTicketsConfirm') }),
    data.differenceReason && listRow({ title: t('shift.differenceReason'), subtitle: data.differenceReason }),
    data.note.trim() && listRow({ title: t('shift.closeNote'), subtitle: data.note }),
  ].filter(Boolean)

  // The blind text is used only if there is neither an expected sum nor a partial notice, since
  // the partial notice already explains why the sum is absent.
  return html`${partial}${notice(t(expected || partial ? 'shift.reviewShown' : 'shift.reviewBlind'))}
    ${difference !== undefined && differenceLine(difference, money)}
    ${group(t('shift.reviewCash'), cash)}
    ${group(t('shift.denominations'), notes)}
    ${group(t('shift.slips'), slipRows)}
    ${group(t('shift.reviewMore'), otherRows)}`
}
