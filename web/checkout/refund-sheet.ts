import { isDivisible } from '../../shared/checkout/refund-lines.ts'
import { remainingLines } from '../../shared/checkout/refund-preview.ts'
import { planRefund } from '../../shared/checkout/way-back.ts'
import { nullIfRefused } from '../../shared/core/errors.ts'
import type { EffectiveSale } from '../../shared/receipts/rows.ts'
import type { SaleLine, ValueLine } from '../../shared/sale/rows.ts'
import type { State } from '../../shared/state/model.ts'
import { refundRestockDefault } from '../../shared/tickets/bills.ts'
import type { Client } from '../client/client.ts'
import { formatNumber, t } from '../i18n.ts'
import { dishTitle, lineWords } from '../tickets/ticket-words.ts'
import type { Reasons } from '../till/reasons.ts'
import { fieldGroup, numberInput, switchRow } from '../ui/fields.ts'
import { formValues } from '../ui/forms.ts'
import { html, type Markup } from '../ui/html.ts'
import { ghost } from '../ui/kit.ts'
import { soldName } from '../ui/sold-name.ts'
import { notice } from '../ui/states.ts'
import { type GivingBack, saleNamed } from './giving-back.ts'
import { refundEntries, refundMethods, touchesStock } from './refund-data.ts'

const REASON = 'reasonId'
const NO_TOTAL = '—'

/** Gives back some goods of a recorded sale, or all that is left of it. */
export function createRefundSheet(
  client: Pick<Client, 'state' | 'money' | 'now' | 'showModal'>,
  { reasonChoices, readReason }: Pick<Reasons, 'reasonChoices' | 'readReason'>,
  { opens, viaField, paymentsOf, recorded, showBack }: GivingBack,
) {
  const { money } = client

  function lineBlock(sale: EffectiveSale, line: SaleLine, index: number, left: number): Markup {
    const own = {
      name: `refund-${index}`,
      id: `refund-${index}`,
      placeholder: 0,
      min: 0,
      max: left,
      disabled: !left,
      step: isDivisible(line) ? 0.001 : 1,
      inputmode: isDivisible(line) ? 'decimal' : 'numeric',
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

  /** Value that was sold, such as a gift card, goes back whole: as much of it as is unspent. */
  const valueBlock = ({ id, name, amount }: ValueLine, isLeft: boolean): Markup =>
    switchRow({ label: name, help: money(amount), name: `refund-value-${id}`, checked: false, disabled: !isLeft })

  function refundSale(id: string | undefined): void {
    const { state } = client
    const sale = saleNamed(state, id)
    const reasons = reasonChoices('refund', REASON, {}, { open: true })
    const rest = remainingLines(state, sale, client.now())
    // Goods may go back one by one in a way that can't take them all together.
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
      const why = readReason(values, REASON)
      const by = String(values.refundMethod)
      const payments = paymentsOf(sale, planRefund(state, sale, { lines, by, at: client.now() }), by)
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

  /** Closes the ways by which these goods can't go back, such as credit for value that was sold; gives the way that is chosen. */
  function keepOpen(form: HTMLFormElement, isOpen: (by: string) => boolean): string | undefined {
    const choice = form.querySelector<HTMLSelectElement>('[name="refundMethod"]')
    if (!choice) return undefined
    const open = [...choice.options].filter((option) => isOpen(option.value))
    // While a quantity is half typed, no way may be open: then all stay.
    for (const option of choice.options) option.disabled = open.length > 0 && !open.includes(option)
    if (open[0] && choice.selectedOptions[0]?.disabled) choice.value = open[0].value
    return choice.value
  }

  /** What the quantities typed so far come to; a dash while they make no refund. */
  function showTyped(form: HTMLFormElement, sale: EffectiveSale, state: State): void {
    const values = formValues(form)
    const lines = refundEntries(sale, values)
    const by = keepOpen(form, opens(state, sale, lines)) ?? String(values.refundMethod)
    // While a quantity is half typed, a refusal is no news.
    const back = lines.length ? nullIfRefused(() => planRefund(state, sale, { lines, by, at: client.now() })) : null
    const total = form.querySelector('[data-refund-total]')
    if (total) total.textContent = back ? money(back.total) : NO_TOTAL
    showBack(form, sale, back)
  }

  return { refundSale, refundAll }
}
