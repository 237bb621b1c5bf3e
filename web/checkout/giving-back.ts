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
import { type HearingClient, hearOthers } from '../client/hear-others.ts'
import { moneyShift } from '../client/money-shift.ts'
import { sheetDone } from '../client/sheet-done.ts'
import type { DrawerMoney } from '../device/hardware/printers.ts'
import { t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { fill, html, type Markup } from '../ui/html.ts'
import { handedOver, moneyBackRows, waysText } from '../ui/money-back.ts'
import { nameAmount } from '../ui/submit-amount.ts'
import { othersBills } from './others-bills.ts'
import type { RefundEntry, RefundMethods } from './refund-data.ts'

export type GivingClient = HearingClient &
  Pick<Client, 'state' | 'money' | 'command' | 'now' | 'currentShift' | OpensSheets>

export interface Vouchers {
  /** Makes up a card's code, which never leaves this till, and returns what stands for it. */
  draw(): string
  /** Shows it this once, to be printed. */
  show(ref: string, amount: number): void
}

export interface GivingDeps {
  /** New cards for the credit of customers whom nobody knows; none where the shop has no cards. */
  vouchers(): Vouchers | undefined
  showReceipt(id: string): unknown
  autoDrawer(origin: DrawerMoney, refId: string): Promise<void>
}

export function saleNamed(state: State, id: string | undefined): EffectiveSale {
  const row = findById(state.sales, id)
  if (row?.type !== 'SALE') throw new Error(t('receipt.notFound'))
  return effectiveSale(state, row)
}

/** How a sale's money goes back to the customer, whether some of its goods came back or nothing of it counts any more. */
export function createGivingBack(client: GivingClient, deps: GivingDeps) {
  const { money } = client

  /** Whether the money for these goods can go back `by` this way. While no goods are named, it can by any. */
  const opens =
    (state: State, sale: EffectiveSale, lines: readonly RefundEntry[], voided = false) =>
    (by: string): boolean =>
      !lines.length ||
      canRefundBy(state, sale, { lines, by, at: client.now(), voided }, by === STORE_CREDIT && Boolean(deps.vouchers()))

  function viaField(sale: EffectiveSale, { qris, selected, options }: RefundMethods): Markup {
    const byCode = sale.payments.some((row) => isQris(client.state, row))
    const help = qris ? t(byCode ? 'refund.qrisHelp' : 'refund.providerHelp') : undefined
    return field('refundMethod', t('refund.via'), selected, 'select', { options, help, full: true })
  }

  /** Whose drawer gives the money back. A void takes it out of the one that it came into. */
  function drawerOf(sale: EffectiveSale, voided: boolean) {
    if (sale.storeId !== client.page.activeStore || (voided && sale.shiftId)) return {}
    return { shiftId: moneyShift(client) }
  }

  /** The same drawer, as the sheet names it. */
  function givingShift(sale: EffectiveSale, voided: boolean) {
    const { state, envelope } = client
    return nullIfRefused(() =>
      resolveRefundShift(state, sale, voided, drawerOf(sale, voided).shiftId, envelope?.deviceId ?? ''),
    )
  }

  const backRows = (sale: EffectiveSale, back: RefundPlan, voided: boolean) =>
    html`${moneyBackRows(client, back.rows, givingShift(sale, voided))}${othersBills(client, sale, back)}`

  function amountOf({ rows }: RefundPlan): string {
    const amount = handedOver(rows)
    return amount > 0 ? money(amount) : ''
  }

  /** Shows what goes back. The button names only what is handed over, and nothing that goes to a card or off an account. */
  function showBack(form: HTMLFormElement | null, sale: EffectiveSale, back: RefundPlan | null, voided = false): void {
    const place = form?.querySelector('[data-refund-back]')
    if (place) fill(place, back ? backRows(sale, back, voided) : html``)
    nameAmount(form, back ? amountOf(back) : '')
  }

  /** The credit of a customer whom nobody knows goes on a new card. */
  function paymentsOf(sale: EffectiveSale, { payments }: RefundPlan, by: string): Pick<Refunding, 'payments'> {
    if (!payments) return {}
    const code = by === STORE_CREDIT && !sale.customerId ? deps.vouchers()?.draw() : undefined
    return { payments: code ? payments.map((row) => ({ ...row, code, issue: true })) : payments }
  }

  /** Books what the sheet said, whatever other tills did to the receipt since it opened on this state. */
  async function recorded(
    sale: EffectiveSale,
    state: State,
    data: Omit<Refunding, 'saleId'>,
    done: string,
  ): Promise<void> {
    // Another till may have given it back already: that has to be known before money leaves the drawer.
    await hearOthers(client)
    if (wasDebtPaid(client.state, sale, data.payments ?? [])) throw new Error(t('refund.paidMeanwhile'))
    if (isOwedAgain(state, client.state, sale)) throw new Error(t('refund.owedAgain'))
    if (hasNewWriteOff(state, client.state, sale)) throw new Error(t('refund.writtenOffSince'))
    const drawer = drawerOf(sale, data.void === true)
    const seen = knownChangeIds(state, sale.id)
    const { id } = await client.command('sale.refund', { saleId: sale.id, ...drawer, ...data, seen })
    const ways = waysText(client, findById(client.state.sales, id)?.payments ?? [])
    sheetDone(client, ways ? `${done} ${ways}` : done)
    await deps.showReceipt(sale.id)
    const issued = data.payments?.find((row) => row.issue)
    if (issued?.code) deps.vouchers()?.show(issued.code, issued.amount)
    await deps.autoDrawer('refund', id)
  }

  return { opens, viaField, backRows, amountOf, showBack, paymentsOf, recorded }
}

export type GivingBack = ReturnType<typeof createGivingBack>
