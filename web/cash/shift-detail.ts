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

/** The sheet of a shift: its sales so far or, once it is closed, its report. */

export type ShiftDetailClient = Pick<Client, 'state' | 'showModal' | 'money' | 'can' | 'actor' | 'role'>

export interface ShiftDetailDeps {
  /** Shows the report of a closed shift. */
  showZReport(shiftId: string): unknown
  cashOutList(shift: Shift): Content
  /** Sections that other subjects add. */
  pluginContent(shift: Shift): Content
}

export function createShiftDetail(client: ShiftDetailClient, deps: ShiftDetailDeps) {
  const money = (amount: number) => client.money(amount)
  const factRow = (title: string, amount: Content, className = '') =>
    listRow({ title, trailing: html`<span class="amount">${amount}</span>`, className })
  const remarkRow = (title: string, text: string | undefined) =>
    Boolean(text?.trim()) && listRow({ title, subtitle: text })

  /** Receipts and sales, and the expected cash if the shop shows it before the count. */
  function shiftFacts(shift: Shift): Markup[] {
    if (!hasAllReceipts(client.state, shift))
      return [listRow({ title: t('shift.salesTotal'), subtitle: t('shift.partial') })]
    const { receipts, total } = shiftSales(client.state, shift.id)
    const facts = [factRow(t('zreport.receipts'), receipts), factRow(t('shift.salesTotal'), money(total))]
    if (client.state.settings.showExpectedAtClose === true) {
      facts.push(factRow(t('shift.expected'), money(shiftExpected(client.state, shift)), 'is-total'))
    }
    return facts
  }

  /** Managers can close the shift here: if its keeper went home without a count, no other page may show it. */
  function renderOpenShift(shift: Shift): Markup {
    const isExpectedHidden = client.state.settings.showExpectedAtClose !== true
    const canClose = canCloseShift(client, shift) && client.can('shift.manage')
    return html`${listGroup([shiftFacts(shift), remarkRow(t('common.note'), shift.note)])}
      ${isExpectedHidden && notice(t('shift.hiddenDuring'))}
      ${canClose && primary(t('shifts.close'), 'close-shift', shift.id)}`
  }

  /** Opens the sheet of an open shift, or the report of a closed one. */
  function shiftDetail(shiftId: string): unknown {
    const shift = findById(client.state.shifts, shiftId)
    if (!shift) throw new Error(t('error.UNKNOWN_SHIFT'))
    if (isShiftClosed(shift)) return deps.showZReport(shift.id)
    const body = html`<div class="shift-detail stack">${renderOpenShift(shift)}
      ${deps.cashOutList(shift)}${deps.pluginContent(shift)}</div>`
    return client.showModal(t('shift.detailTitle'), body, null, { footer: false, name: 'shift-detail' })
  }

  return { shiftDetail, shiftFacts }
}
