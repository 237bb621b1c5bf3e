import { unlessRefused } from '../../shared/core/errors.ts'
import { findById } from '../../shared/core/validate.ts'
import { refundRestockDefault } from '../../shared/documents/bills.ts'
import { receiptNumber } from '../../shared/documents/source.ts'
import { seenOf } from '../../shared/sale/as-seen.ts'
import { listedTotal } from '../../shared/sale/receipt-lists.ts'
import type { EffectiveSale } from '../../shared/sale/receipt-rows.ts'
import { effectiveSale } from '../../shared/sale/records.ts'
import { comesInParts } from '../../shared/sale/refund-lines.ts'
import { isCredit, isQris } from '../../shared/sale/refund-payments.ts'
import { restOfSale } from '../../shared/sale/refund-preview.ts'
import type { Refunding } from '../../shared/sale/refunds.ts'
import type { SaleLine, ValueLine } from '../../shared/sale/rows.ts'
import { shiftGivingBack } from '../../shared/sale/shift.ts'
import { saleTipTotal } from '../../shared/sale/tips.ts'
import {
  AS_PAID,
  isOpenWay,
  openWays,
  paidMeanwhile,
  STORE_CREDIT,
  type WayBack,
  wayBack,
} from '../../shared/sale/way-back.ts'
import { paymentProvider } from '../../shared/state/hooks.ts'
import type { State } from '../../shared/state/model.ts'
import { MAX_REASON_NOTE } from '../../shared/state/reasons.ts'
import type { ActionTable, Client, OpensSheets } from '../client/client.ts'
import { type HearingClient, hearOthers } from '../client/hear-others.ts'
import { moneyShift } from '../client/money-shift.ts'
import { sheetDone } from '../client/sheet-done.ts'
import type { DrawerMoney } from '../device/hardware/printers.ts'
import { formatNumber, t } from '../i18n.ts'
import { dishTitle, lineWords } from '../tickets/ticket-words.ts'
import type { Reasons } from '../till/reasons.ts'
import { field, fieldGroup, numberInput, switchRow } from '../ui/fields.ts'
import { formValues } from '../ui/forms.ts'
import { fill, html, type Markup } from '../ui/html.ts'
import { ghost } from '../ui/kit.ts'
import { methodChoice } from '../ui/method-choice.ts'
import { handedOver, moneyBackRows, waysText } from '../ui/money-back.ts'
import { soldName } from '../ui/sold-name.ts'
import { notice } from '../ui/states.ts'
import { nameAmount } from '../ui/submit-amount.ts'
import { namesTaken } from '../ui/taken-money.ts'
import { payMethods } from './open-session.ts'
import { othersBills } from './others-bills.ts'
import {
  type RefundEntry,
  type RefundMethods,
  refundEntries,
  refundMethods,
  repayment,
  touchesStock,
  wholeSale,
} from './refund-data.ts'
import type { createVoidRules } from './void-rules.ts'

export type RefundClient = HearingClient &
  Pick<Client, 'state' | 'money' | 'command' | 'uid' | 'now' | 'currentShift' | OpensSheets>

export interface RefundDeps
  extends Pick<Reasons, 'reasonChoices' | 'readReason'>,
    Pick<ReturnType<typeof createVoidRules>, 'canVoid' | 'canRepay'> {
  document: Document
  /** New cards for the credit of customers whom nobody knows; none where the shop has no cards. */
  vouchers(): Vouchers | undefined
  showReceipt(id: string): unknown
  autoDrawer(origin: DrawerMoney, refId: string): Promise<void>
}

export interface Vouchers {
  /** Makes up a card's code, which never leaves this till, and returns what stands for it. */
  draw(): string
  /** Shows it this once, to be printed. */
  show(ref: string, amount: number): void
}

const REASON = 'reasonId'
const NO_TOTAL = '—'

/** What can still be done about a recorded sale: give goods back, void it whole, or correct how it was paid. */
export function createRefundUI(client: RefundClient, deps: RefundDeps) {
  const { money } = client

  function saleOf(id: string | undefined): EffectiveSale {
    const row = findById(client.state.sales, id)
    if (row?.type !== 'SALE') throw new Error(t('receipt.notFound'))
    return effectiveSale(client.state, row)
  }

  /** Whether the money for these goods can go back `by` this way. While no goods are named, it can by any. */
  const opens =
    (state: State, sale: EffectiveSale, lines: readonly RefundEntry[], voided = false) =>
    (by: string): boolean =>
      !lines.length ||
      isOpenWay(state, sale, { lines, by, at: client.now(), voided }, by === STORE_CREDIT && Boolean(deps.vouchers()))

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
    return unlessRefused(() =>
      shiftGivingBack(state, sale, voided, drawerOf(sale, voided).shiftId, envelope?.deviceId ?? ''),
    )
  }

  const backRows = (sale: EffectiveSale, back: WayBack, voided: boolean) =>
    html`${moneyBackRows(client, back.rows, givingShift(sale, voided))}${othersBills(client, sale, back)}`

  /** The credit of a customer whom nobody knows goes on a new card. */
  function paymentsOf(sale: EffectiveSale, { payments }: WayBack, by: string): Pick<Refunding, 'payments'> {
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
    if (paidMeanwhile(client.state, sale, data.payments ?? [])) throw new Error(t('refund.paidMeanwhile'))
    const drawer = drawerOf(sale, data.void === true)
    const seen = seenOf(state, sale.id)
    const { id } = await client.command('sale.refund', { saleId: sale.id, ...drawer, ...data, seen })
    const ways = waysText(client, findById(client.state.sales, id)?.payments ?? [])
    sheetDone(client, ways ? `${done} ${ways}` : done)
    await deps.showReceipt(sale.id)
    const issued = data.payments?.find((row) => row.issue)
    if (issued?.code) deps.vouchers()?.show(issued.code, issued.amount)
    await deps.autoDrawer('refund', id)
  }

  // ---------- part of a sale ----------

  function lineBlock(sale: EffectiveSale, line: SaleLine, index: number, left: number): Markup {
    const own = {
      name: `refund-${index}`,
      id: `refund-${index}`,
      placeholder: 0,
      min: 0,
      max: left,
      disabled: !left,
      step: comesInParts(line) ? 0.001 : 1,
      inputmode: comesInParts(line) ? 'decimal' : 'numeric',
      'aria-label': t('receipt.refundQty', { name: soldName(line) }),
    }
    const restocks = refundRestockDefault(client.state, sale.storeId)
    return html`<div class="refund-line">
      <div class="refund-name"><b>${dishTitle(soldName(line), lineWords(line))}</b><small>× ${formatNumber(line.quantity)} · <span class="amount">${money(line.total)}</span>${!left && ` · ${t('sales.refunded')}`}</small></div>
      <div class="field tf tf-input"><div class="tf-box">${numberInput({ value: '', own })}</div><label for="refund-${index}">${t('refund.qty')}</label></div>
      ${
        touchesStock(client.state, line) &&
        switchRow({ label: t('refund.restock'), name: `restock-${index}`, checked: restocks })
      }</div>`
  }

  /** Value goes back whole, as far as nobody has spent it. */
  const valueBlock = ({ id, name, amount }: ValueLine, isLeft: boolean): Markup =>
    switchRow({ label: name, help: money(amount), name: `refund-value-${id}`, checked: false, disabled: !isLeft })

  function refundSale(id: string | undefined): void {
    const { state } = client
    const sale = saleOf(id)
    const reasons = deps.reasonChoices('refund', REASON, {}, { open: true })
    const rest = restOfSale(state, sale, client.now())
    // One dish may go back by a way that doesn't take them all.
    const pieces = [rest, ...rest.map((line) => [{ ...line, quantity: Math.min(1, line.quantity) }])]
    const leftOf = (lineId: SaleLine['id']) => rest.find((entry) => entry.lineId === lineId)?.quantity ?? 0
    const stocked = sale.lines.some((line) => touchesStock(state, line))
    const isOpen = (by: string) => pieces.some((goods) => opens(state, sale, goods)(by))
    const body = html`${notice(t(stocked ? 'receipt.refundNotice' : 'receipt.refundNoticeNoStock'))}
      ${ghost(t('refund.all'), 'refund-all', { icon: 'check', small: true })}
      <div class="refund-lines">${sale.lines.map((line, index) => lineBlock(sale, line, index, leftOf(line.id)))}${(sale.valueLines ?? []).map((line) => valueBlock(line, leftOf(line.id) > 0))}</div>
      ${viaField(sale, refundMethods(state, sale, t, client.now(), isOpen))}
      <div class="summary-row total"><span>${t('refund.total')}</span><span class="amount" role="status" data-refund-total>${NO_TOTAL}</span></div>
      <div class="refund-back" data-refund-back></div>
      ${fieldGroup(t('receipt.refundReason'), reasons)}`

    async function submit(form: HTMLFormElement): Promise<void> {
      const values = formValues(form)
      const lines = refundEntries(sale, values)
      if (!lines.length) throw new Error(t('receipt.refundEmpty'))
      const why = deps.readReason(values, REASON)
      const by = String(values.refundMethod)
      const payments = paymentsOf(sale, wayBack(state, sale, { lines, by, at: client.now() }), by)
      await recorded(sale, state, { lines, ...payments, ...why }, t('receipt.refundDone'))
    }
    client.showModal(t('receipt.refundTitle'), body, submit, {
      cta: true,
      danger: true,
      submit: t('receipt.refund'),
      name: 'refund',
      input: [{ on: '[name]', run: ({ form }) => form && showTyped(form, sale, state) }],
    })
  }

  /** The whole receipt in one tap: whoever brings back all of it counts nothing. */
  function refundAll(button: HTMLElement): void {
    for (const field of button.closest('form')?.querySelectorAll<HTMLInputElement>('.refund-lines input') ?? []) {
      if (field.name.startsWith('refund-value-')) field.checked = !field.disabled
      else if (field.name.startsWith('refund-')) field.value = field.max
      else continue
      field.dispatchEvent(new Event('input', { bubbles: true }))
    }
  }

  /** Takes away what these goods can't go back by, such as credit for value that was sold; gives the way that is chosen. */
  function keepOpen(form: HTMLFormElement, isOpen: (by: string) => boolean): string | undefined {
    const choice = form.querySelector<HTMLSelectElement>('[name="refundMethod"]')
    if (!choice) return undefined
    const open = [...choice.options].filter((option) => isOpen(option.value))
    // Of a quantity that is still being typed, none may be open.
    for (const option of choice.options) option.disabled = open.length > 0 && !open.includes(option)
    if (open[0] && choice.selectedOptions[0]?.disabled) choice.value = open[0].value
    return choice.value
  }

  /** Shows what goes back. The button names only what is handed over, and nothing that goes to a card or off an account. */
  function showBack(form: HTMLFormElement | null, sale: EffectiveSale, back: WayBack | null, voided = false): void {
    const place = form?.querySelector('[data-refund-back]')
    if (place) fill(place, back ? backRows(sale, back, voided) : html``)
    nameAmount(form, back ? amountOf(back) : '')
  }

  /** What the quantities typed so far come to; a dash while they make no refund. */
  function showTyped(form: HTMLFormElement, sale: EffectiveSale, state: State): void {
    const values = formValues(form)
    const lines = refundEntries(sale, values)
    const by = keepOpen(form, opens(state, sale, lines)) ?? String(values.refundMethod)
    // Of a quantity that is still being typed, a refusal is no news.
    const back = lines.length ? unlessRefused(() => wayBack(state, sale, { lines, by, at: client.now() })) : null
    const total = form.querySelector('[data-refund-total]')
    if (total) total.textContent = back ? money(back.total) : NO_TOTAL
    showBack(form, sale, back)
  }

  function amountOf({ rows }: WayBack): string {
    const amount = handedOver(rows)
    return amount > 0 ? money(amount) : ''
  }

  // ---------- a whole sale ----------

  function voidSale(id: string | undefined): void {
    const { state } = client
    const sale = saleOf(id)
    if (!deps.canVoid(sale)) throw new Error(t('error.VOID_NOT_ALLOWED'))
    // A tip goes back as money, and this sale was paid with nothing but a debt, a deposit or a balance.
    const isTipped = saleTipTotal(state, sale) > 0
    if (isTipped && openWays(state, sale, client.now()).rows.every(isCredit)) throw new Error(t('voids.tipStays'))
    const lines = wholeSale(sale)
    const backBy = (by: string) => wayBack(state, sale, { lines, by, at: client.now(), voided: true })
    const methods = refundMethods(state, sale, t, client.now(), opens(state, sale, lines, true))
    const usual = methods.qris ? methods.selected : AS_PAID
    const back = backBy(usual)
    const about = t('voids.saleNotice', { number: receiptNumber(sale), total: money(listedTotal(sale)) })
    const note = { full: true, attrs: { maxlength: MAX_REASON_NOTE } }
    const body = html`${notice(about, 'warn')}${sale.engagementId && html`<p>${t('voids.orderClosed')}</p>`}${methods.qris && viaField(sale, methods)}
      <h3 class="refund-title">${t('refund.back')}</h3><div class="refund-back" data-refund-back role="status">${backRows(sale, back, true)}</div>
      ${deps.reasonChoices('void', REASON)}${field('reasonNote', t('reasons.note'), '', 'text', note)}`

    async function submit(form: HTMLFormElement): Promise<void> {
      const values = formValues(form)
      const why = deps.readReason(values, REASON)
      const note = String(values.reasonNote ?? '').trim()
      const by = String(values.refundMethod ?? usual)
      // Named, for another till may have put the sale down to other methods meanwhile.
      const payments = paymentsOf(sale, backBy(by), by)
      const data = { void: true, lines, ...payments, ...why, ...(note && { note }) }
      await recorded(sale, state, data, t('voids.saleDone'))
    }
    client.showModal(t('voids.saleTitle'), body, submit, {
      kind: 'sheet',
      cta: true,
      danger: true,
      submit: t('voids.saleSubmit'),
      amount: amountOf(back),
      name: 'reason-sheet',
      change: [{ on: '[name="refundMethod"]', run: ({ form, value }) => showBack(form, sale, backBy(value), true) }],
    })
  }

  // ---------- how a sale was paid ----------

  function repaySale(id: string | undefined): void {
    const sale = saleOf(id)
    if (!deps.canRepay(sale)) throw new Error(t('error.REPAY_NOT_ALLOWED'))
    const methods = payMethods(client.state).filter(
      (method) => paymentProvider(method) === 'manual' && (method.type !== 'account' || sale.customerId),
    )
    const used = new Set(sale.payments.map((row) => row.methodId))
    const first = methods.find((method) => !used.has(method.id)) ?? methods[0]
    const amounts = namesTaken(() => methods, money, [{ amount: 'repayAmount', method: 'repayMethod' }])
    const body = html`${notice(t('repay.help'))}<div class="checkout-total amount">${money(sale.total)}</div><input type="hidden" name="repayAmount" value="${sale.total}">
      ${fieldGroup(t('repay.method'), methodChoice('repayMethod', methods, first?.id))}
      ${fieldGroup(t('repay.reason'), deps.reasonChoices('void', REASON))}`

    async function submit(form: HTMLFormElement): Promise<void> {
      const values = formValues(form)
      const why = deps.readReason(values, REASON)
      const method = findById(methods, values.repayMethod)
      if (!method) throw new Error(t('checkout.noMethod'))
      const payments = [repayment(client.state, sale, method)]
      await client.command('sale.repay', { id: client.uid(), saleId: sale.id, payments, ...why })
      sheetDone(client, t('repay.done'))
      await deps.showReceipt(sale.id)
    }
    const { input } = amounts
    client.showModal(t('repay.action'), body, submit, { cta: true, submit: t('repay.action'), input })
    amounts.tell(deps.document.querySelector('#modal-form'))
  }

  const actions: ActionTable = {
    'refund-all': refundAll,
    'refund-sale': ({ dataset }) => refundSale(dataset.id),
    'void-sale': ({ dataset }) => voidSale(dataset.id),
    'repay-sale': ({ dataset }) => repaySale(dataset.id),
  }

  return { refundSale, voidSale, repaySale, actions }
}
