import { shiftExpected } from '../../shared/cash/expected.ts'
import type { Shift } from '../../shared/cash/rows.ts'
import { findById } from '../../shared/core/validate.ts'
import type { State } from '../../shared/state/model.ts'
import type { Client } from '../app/client.ts'
import { formatDate, t } from '../i18n.ts'
import { fieldGroup } from '../ui/fields.ts'
import { type Content, html, type Markup } from '../ui/html.ts'
import { listGroup, listRow } from '../ui/kit.ts'
import { notice } from '../ui/states.ts'
import { isClosed, openingTime, shiftSales, staffName, verdict } from './shift-facts.ts'
import { differenceText } from './shift-review.ts'

/** One shift: what it took so far, or how its drawer was left. */

export type ShiftDetailClient = Pick<Client, 'state' | 'showModal' | 'money'>

export interface ShiftDetailDeps {
  /** The paper of a closed shift; without it the sheet lists how the count came out. */
  showZReport: ((shiftId: string) => unknown) | null
  cashOutList: ((shift: Shift) => Content) | null
  shiftAttendanceHtml: ((state: State, shift: Shift) => Content) | null
}

export function createShiftDetail(client: ShiftDetailClient, deps: ShiftDetailDeps) {
  const money = (amount: number) => client.money(amount)
  const fact = (title: string, amount: Content, className = '') =>
    listRow({ title, trailing: html`<span class="amount">${amount}</span>`, className })
  const remark = (title: string, text: string | undefined) =>
    Boolean(text?.trim()) && listRow({ title, subtitle: text })

  /** Receipts and sales, and the drawer's content where the shop lets it be seen before the count. */
  function shiftFacts(shift: Shift): Markup[] {
    const { receipts, total } = shiftSales(client.state, shift.id)
    const facts = [fact(t('shift.receipts'), receipts), fact(t('shift.salesTotal'), money(total))]
    if (client.state.settings.showExpectedAtClose === true) {
      facts.push(fact(t('shift.expected'), money(shiftExpected(client.state, shift)), 'is-total'))
    }
    return facts
  }

  function openDetail(shift: Shift): Markup {
    const hidden = client.state.settings.showExpectedAtClose !== true
    return html`${listGroup([shiftFacts(shift), remark(t('common.note'), shift.note)])}
      ${hidden && notice(t('shift.hiddenDuring'))}`
  }

  function closedDetail(shift: Shift): Markup {
    const { receipts, total } = shiftSales(client.state, shift.id)
    const { difference = 0, expectedCash, actualCash, methodCounts = [] } = shift
    const slips = methodCounts.map((row) =>
      listRow({
        title: t('shift.slipLabel', { name: row.name }),
        subtitle: t('shift.expectedNow', { amount: money(row.expected) }),
        trailing: html`<span class="amount">${money(row.actual)}</span>${row.difference !== 0 && differenceText(row.difference, money)}`,
      }),
    )
    return html`${verdict(difference, money)}
      ${listGroup([
        fact(t('zreport.counted'), money(actualCash ?? 0), 'is-total'),
        fact(t('zreport.expected'), money(expectedCash ?? 0)),
        fact(t('zreport.difference'), differenceText(difference, money)),
        remark(t('shift.differenceReason'), shift.differenceReason),
      ])}
      ${slips.length > 0 && fieldGroup(t('shift.slips'), listGroup(slips))}
      ${fieldGroup(
        t('shifts.session'),
        listGroup([
          fact(t('zreport.operator'), staffName(client.state, shift.staffId)),
          fact(t('zreport.opened'), openingTime(shift)),
          fact(t('zreport.closed'), formatDate(shift.closedAt)),
          fact(t('shift.receipts'), receipts),
          fact(t('shift.salesTotal'), money(total)),
          remark(t('common.note'), shift.note),
          remark(t('shift.closeNote'), shift.closeNote),
        ]),
      )}`
  }

  function shiftDetail(shiftId: string): unknown {
    const shift = findById(client.state.shifts, shiftId)
    if (!shift) throw new Error(t('error.UNKNOWN_SHIFT'))
    const closed = isClosed(shift)
    if (closed && deps.showZReport) return deps.showZReport(shift.id)
    const title = t(closed ? 'zreport.modalTitle' : 'shift.detailTitle')
    const body = html`<div class="shift-detail">${closed ? closedDetail(shift) : openDetail(shift)}
      ${deps.cashOutList?.(shift)}${deps.shiftAttendanceHtml?.(client.state, shift)}</div>`
    return client.showModal(title, body, null, { footer: false, name: 'shift-detail' })
  }

  return { shiftDetail, shiftFacts }
}
