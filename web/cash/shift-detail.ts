import { hasAllReceipts, shiftExpected } from '../../shared/cash/expected.ts'
import type { Shift } from '../../shared/cash/rows.ts'
import { findById } from '../../shared/core/validate.ts'
import type { Client } from '../client/client.ts'
import { canCloseShift } from '../client/money-shift.ts'
import { t } from '../i18n.ts'
import { type Content, html, type Markup } from '../ui/html.ts'
import { listGroup, listRow, primary } from '../ui/kit.ts'
import { notice } from '../ui/states.ts'
import { isShiftClosed, shiftSales } from './shift-facts.ts'

/** One shift: what it took so far or, once it is closed, its report. */

export type ShiftDetailClient = Pick<Client, 'state' | 'showModal' | 'money' | 'can' | 'actor' | 'role'>

export interface ShiftDetailDeps {
  /** The paper of a closed shift. */
  showZReport(shiftId: string): unknown
  cashOutList(shift: Shift): Content
  /** What other subjects tell of a shift. */
  more(shift: Shift): Content
}

export function createShiftDetail(client: ShiftDetailClient, deps: ShiftDetailDeps) {
  const money = (amount: number) => client.money(amount)
  const fact = (title: string, amount: Content, className = '') =>
    listRow({ title, trailing: html`<span class="amount">${amount}</span>`, className })
  const remark = (title: string, text: string | undefined) =>
    Boolean(text?.trim()) && listRow({ title, subtitle: text })

  /** Receipts and sales, and the drawer's content where the shop lets it be seen before the count. */
  function shiftFacts(shift: Shift): Markup[] {
    if (!hasAllReceipts(client.state, shift))
      return [listRow({ title: t('shift.salesTotal'), subtitle: t('shift.partial') })]
    const { receipts, total } = shiftSales(client.state, shift.id)
    const facts = [fact(t('zreport.receipts'), receipts), fact(t('shift.salesTotal'), money(total))]
    if (client.state.settings.showExpectedAtClose === true) {
      facts.push(fact(t('shift.expected'), money(shiftExpected(client.state, shift)), 'is-total'))
    }
    return facts
  }

  /** Whoever went home without counting their drawer may have a shift that the page of no other member shows. */
  function openDetail(shift: Shift): Markup {
    const hidden = client.state.settings.showExpectedAtClose !== true
    const closes = canCloseShift(client, shift) && client.can('shift.manage')
    return html`${listGroup([shiftFacts(shift), remark(t('common.note'), shift.note)])}
      ${hidden && notice(t('shift.hiddenDuring'))}
      ${closes && primary(t('shifts.close'), 'close-shift', shift.id)}`
  }

  function shiftDetail(shiftId: string): unknown {
    const shift = findById(client.state.shifts, shiftId)
    if (!shift) throw new Error(t('error.UNKNOWN_SHIFT'))
    if (isShiftClosed(shift)) return deps.showZReport(shift.id)
    const body = html`<div class="shift-detail stack">${openDetail(shift)}
      ${deps.cashOutList(shift)}${deps.more(shift)}</div>`
    return client.showModal(t('shift.detailTitle'), body, null, { footer: false, name: 'shift-detail' })
  }

  return { shiftDetail, shiftFacts }
}
