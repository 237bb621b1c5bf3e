import { knownChangeIds } from '../../shared/checkout/as-seen.ts'
import { isQris } from '../../shared/checkout/refund-payments.ts'
import type { Refunding } from '../../shared/checkout/refunds.ts'
import {
  canRefundBy,
  hasNewWriteOff,
  isOwedAgain,
  type RefundPlan,
  STORE_CREDIT,
  wasDebtPaid,
} from '../../shared/checkout/way-back.ts'
import { nullIfRefused } from '../../shared/core/errors.ts'
import { findById } from '../../shared/core/validate.ts'
import { effectiveSale } from '../../shared/receipts/records.ts'
import type { EffectiveSale } from '../../shared/receipts/rows.ts'
import { resolveRefundShift } from '../../shared/receipts/shift.ts'
import type { State } from '../../shared/state/model.ts'
import type { Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { receiptShift } from '../client/money-shift.ts'
import { type SyncingClient, syncBriefly } from '../client/sync-briefly.ts'
import type { DrawerMoney } from '../device/hardware/printers.ts'
import { t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { fill, html, type Markup } from '../ui/html.ts'
import { amountsByMethodText, amountToHandOver, moneyBackRows } from '../ui/money-back.ts'
import { setSubmitAmount } from '../ui/submit-amount.ts'
import { accountRefundRows } from './account-refund-rows.ts'
import type { RefundEntry, RefundMethods } from './refund-data.ts'

export type RefundFlowClient = SyncingClient &
  Pick<Client, 'state' | 'money' | 'command' | 'now' | 'currentShift' | OpensSheets>

export interface Vouchers {
  /** Generates a card code, which never leaves this till, and returns a reference to it. */
  draw(): string
  /** Shows the code once, to print it. */
  show(ref: string, amount: number): void
}

export interface RefundFlowDeps {
  /** New gift cards for the credit of unknown customers. Undefined if the shop has no cards. */
  vouchers(): Vouchers | undefined
  showReceipt(id: string): unknown
  autoDrawer(origin: DrawerMoney, refId: string): Promise<void>
}

export function requireSale(state: State, id: string | undefined): EffectiveSale {
  const row = findById(state.sales, id)
  if (row?.type !== 'SALE') throw new Error(t('receipt.notFound'))
  return effectiveSale(state, row)
}

/** Refunds money of a sale, after a return of goods or a void. */
export function createRefundFlow(client: RefundFlowClient, deps: RefundFlowDeps) {
  const { money } = client

  /** Returns a filter for the methods by which these goods can be refunded. Without goods it accepts all. */
  const openWayFilter =
    (state: State, sale: EffectiveSale, lines: readonly RefundEntry[], voided = false) =>
    (way: string): boolean =>
      !lines.length ||
      canRefundBy(
        state,
        sale,
        { lines, way, at: client.now(), voided },
        way === STORE_CREDIT && Boolean(deps.vouchers()),
      )

  function methodField(sale: EffectiveSale, { needsOtherMethod, selected, options }: RefundMethods): Markup {
    const paidByQris = sale.payments.some((row) => isQris(client.state, row))
    const help = needsOtherMethod ? t(paidByQris ? 'refund.qrisHelp' : 'refund.providerHelp') : undefined
    return field('refundMethod', t('refund.via'), selected, 'select', { options, help, full: true })
  }

  /**
   * Names the shift that pays the refund, in the data of the command. Empty for a sale of another shop, and for a void
   * that the shift of the sale pays.
   */
  function refundShiftData(sale: EffectiveSale, voided: boolean) {
    return voided && sale.shiftId ? {} : receiptShift(client, sale)
  }

  /** The shift whose drawer pays the refund, to name it in the sheet. */
  function payingShift(sale: EffectiveSale, voided: boolean) {
    const { state, envelope } = client
    return nullIfRefused(() =>
      resolveRefundShift(state, sale, voided, refundShiftData(sale, voided).shiftId, envelope?.deviceId ?? ''),
    )
  }

  const refundRows = (sale: EffectiveSale, refund: RefundPlan, voided: boolean) =>
    html`${moneyBackRows(client, refund.rows, payingShift(sale, voided))}${accountRefundRows(client, sale, refund)}`

  function cashText({ rows }: RefundPlan): string {
    const amount = amountToHandOver(rows)
    return amount > 0 ? money(amount) : ''
  }

  /**
   * Shows the refund. The button shows only the amount that is handed over, without refunds to a card or an account.
   */
  function showRefund(
    form: HTMLFormElement | null,
    sale: EffectiveSale,
    refund: RefundPlan | null,
    voided = false,
  ): void {
    const place = form?.querySelector('[data-refund-back]')
    if (place) fill(place, refund ? refundRows(sale, refund, voided) : html``)
    setSubmitAmount(form, refund ? cashText(refund) : '')
  }

  /**
   * The payments to send with the refund. Credit of an unknown customer goes on a new gift card, whose code is
   * generated here.
   */
  function refundPayments(sale: EffectiveSale, { payments }: RefundPlan, way: string): Pick<Refunding, 'payments'> {
    if (!payments) return {}
    const code = way === STORE_CREDIT && !sale.customerId ? deps.vouchers()?.draw() : undefined
    return { payments: code ? payments.map((row) => ({ ...row, code, issue: true })) : payments }
  }

  /** Books the refund as the sheet showed it. `state` is the state that the sheet was opened on. */
  async function recordRefund(
    sale: EffectiveSale,
    state: State,
    data: Omit<Refunding, 'saleId'>,
    doneText: string,
  ): Promise<void> {
    // Another till may have refunded it already, which has to be known before money leaves the drawer.
    await syncBriefly(client)
    if (wasDebtPaid(client.state, sale, data.payments ?? [])) throw new Error(t('refund.paidMeanwhile'))
    if (isOwedAgain(state, client.state, sale)) throw new Error(t('refund.owedAgain'))
    if (hasNewWriteOff(state, client.state, sale)) throw new Error(t('refund.writtenOffSince'))
    const drawer = refundShiftData(sale, data.void === true)
    const seen = knownChangeIds(state, sale.id)
    const { id } = await client.command('sale.refund', { saleId: sale.id, ...drawer, ...data, seen })
    const ways = amountsByMethodText(client, findById(client.state.sales, id)?.payments ?? [])
    finishSheet(client, ways ? `${doneText} ${ways}` : doneText)
    await deps.showReceipt(sale.id)
    const issued = data.payments?.find((row) => row.issue)
    if (issued?.code) deps.vouchers()?.show(issued.code, issued.amount)
    await deps.autoDrawer('refund', id)
  }

  return { openWayFilter, methodField, refundRows, cashText, showRefund, refundPayments, recordRefund }
}

export type RefundFlow = ReturnType<typeof createRefundFlow>
