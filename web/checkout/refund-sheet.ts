/*
 * Draws the refund sheet, recalculates it on input and sends the chosen refund. `refundSale` keeps
 * the state that it was opened on and plans against it throughout, while the refund flow compares
 * that state with the synced one before booking. Typed values pass through `refundEntries` both
 * for the preview and on submit, so both plan from the same lines, way and tip. The preview turns
 * a refused plan into a dash, but on submit the error goes through.
 */
import { isDivisible } from '../../shared/checkout/refund-lines.ts'
import { remainingLines } from '../../shared/checkout/refund-preview.ts'
import { planRefund } from '../../shared/checkout/way-back.ts'
import { nullIfRefused } from '../../shared/core/errors.ts'
import type { EffectiveSale } from '../../shared/receipts/rows.ts'
import type { SaleLine, ValueLine } from '../../shared/sale/rows.ts'
import { saleTipTotal } from '../../shared/sale/tips.ts'
import type { State } from '../../shared/state/model.ts'
import { refundRestockDefault } from '../../shared/tickets/bills.ts'
import type { Client } from '../client/client.ts'
import { formatNumber, t } from '../i18n.ts'
import { dishTitle, lineDetails } from '../tickets/ticket-words.ts'
import type { Reasons } from '../till/reasons.ts'
import { fieldGroup, numberInput, switchRow } from '../ui/fields.ts'
import { type FormValues, formValues } from '../ui/forms.ts'
import { html, type Markup } from '../ui/html.ts'
import { ghost } from '../ui/kit.ts'
import { soldName } from '../ui/sold-name.ts'
import { notice } from '../ui/states.ts'
import { isLeftOutOfStock, type RefundEntry, refundEntries, refundMethods, touchesStock } from './refund-data.ts'
import { type RefundFlow, requireSale } from './refund-flow.ts'

/**
 * Field name of the reason. `reasonChoices` draws it and `readReason` reads it back, so both need
 * the same one.
 */
const REASON = 'reasonId'
const NO_TOTAL = '—'

/** Refunds some or all goods of a recorded sale. */
export function createRefundSheet(
  client: Pick<Client, 'state' | 'money' | 'now' | 'showModal'>,
  { reasonChoices, readReason }: Pick<Reasons, 'reasonChoices' | 'readReason'>,
  { openWayFilter, methodField, refundPayments, recordRefund, showRefund }: RefundFlow,
) {
  const { money } = client

  // `index` is the position in `sale.lines`, not the line's id, and `refundEntries` finds the
  // quantity by the same position. So used-up lines are drawn too, but disabled: leaving them out
  // would shift the names of those after them.
  function lineBlock(sale: EffectiveSale, line: SaleLine, index: number, quantityLeft: number): Markup {
    const inputAttributes = {
      name: `refund-${index}`,
      id: `refund-${index}`,
      placeholder: 0,
      min: 0,
      max: quantityLeft,
      disabled: !quantityLeft,
      step: isDivisible(line) ? 0.001 : 1,
      inputmode: isDivisible(line) ? 'decimal' : 'numeric',
      'aria-label': t('receipt.refundQty', { name: soldName(line) }),
    }
    // Without a switch the form has no `restock-` value for the line. `refundEntries` adds
    // `restock: false` only for a switch that is off, so such a line is sent without the flag.
    const restockRow = () =>
      isLeftOutOfStock(client.state, line, sale.storeId)
        ? html`<small class="refund-unstocked">${t('refund.variantUnknown')}</small>`
        : switchRow({
            label: t('refund.restock'),
            name: `restock-${index}`,
            checked: refundRestockDefault(client.state, sale.storeId),
          })
    return html`<div class="refund-line">
      <div class="refund-name"><b>${dishTitle(soldName(line), lineDetails(line))}</b><small>× ${formatNumber(line.quantity)} · <span class="amount">${money(line.total)}</span>${!quantityLeft && ` · ${t('sales.refunded')}`}</small></div>
      <div class="field tf tf-input"><div class="tf-box">${numberInput({ value: '', ownAttrs: inputAttributes })}</div><label for="refund-${index}">${t('refund.qty')}</label></div>
      ${touchesStock(client.state, line) && restockRow()}</div>`
  }

  /** Prepaid value, such as a gift card, is refunded as a whole, up to its unspent amount. */
  const valueBlock = ({ id, name, amount }: ValueLine, isLeft: boolean): Markup =>
    switchRow({ label: name, help: money(amount), name: `refund-value-${id}`, checked: false, disabled: !isLeft })

  /** Opens the sheet in which goods and the way of the refund are chosen. */
  function refundSale(id: string | undefined): void {
    // Taken once and used until the sheet is submitted. Reading `client.state` later would hide
    // changes by another till from the checks in `recordRefund`.
    const { state } = client
    const sale = requireSale(state, id)
    const reasons = reasonChoices('refund', REASON, {}, { open: true })
    const refundable = remainingLines(state, sale, client.now())
    // Some methods can refund single goods, but not all together.
    const selections = [refundable, ...refundable.map((line) => [{ ...line, quantity: Math.min(1, line.quantity) }])]
    // Also used for value lines, whose ids are looked up in the same list. A line that isn't in it
    // has nothing left.
    const quantityLeft = (lineId: SaleLine['id']) => refundable.find((entry) => entry.lineId === lineId)?.quantity ?? 0
    const hasStock = sale.lines.some((line) => touchesStock(state, line))
    const tip = saleTipTotal(state, sale)
    // A way is offered if at least one selection allows it. With 3 coffees and 2 teas left, these
    // are all five together, one coffee, and one tea. If nothing is left, the only selection is
    // empty, which accepts every way.
    const isAllowed = (way: string) => selections.some((goods) => openWayFilter(state, sale, goods)(way))
    const body = html`${notice(t(hasStock ? 'receipt.refundNotice' : 'receipt.refundNoticeNoStock'))}
      ${ghost(t('refund.all'), 'refund-all', { icon: 'check', small: true })}
      <div class="refund-lines">${sale.lines.map((line, index) => lineBlock(sale, line, index, quantityLeft(line.id)))}${(sale.valueLines ?? []).map((line) => valueBlock(line, quantityLeft(line.id) > 0))}</div>
      ${tip > 0 && switchRow({ label: t('refund.tip'), help: t('refund.tipHelp', { tip: money(tip) }), name: 'refundTip' })}
      ${methodField(sale, refundMethods(state, sale, t, client.now(), isAllowed))}
      <div class="summary-row total"><span>${t('refund.total')}</span><span class="amount" role="status" data-refund-total>${NO_TOTAL}</span></div>
      <div class="refund-back" data-refund-back></div>
      ${fieldGroup(t('receipt.refundReason'), reasons)}`

    async function submit(form: HTMLFormElement): Promise<void> {
      const values = formValues(form)
      const lines = refundEntries(sale, values)
      if (!lines.length) throw new Error(t('receipt.refundEmpty'))
      const reason = readReason(values, REASON)
      const way = String(values.refundMethod)
      // True only if the switch is on and each remaining line is refunded by exactly what is left.
      // With 3 coffees left, typing 2 gives false, and `refundTip` is then left out of the
      // command.
      const refundTip = returnsTip(state, sale, values, lines)
      // Planned again from the submitted values instead of reusing the preview. `refundPayments`
      // may draw a gift card code, so it is called here and not on each input.
      const payments = refundPayments(sale, planRefund(state, sale, { lines, way, at: client.now(), refundTip }), way)
      const data = { lines, ...payments, ...reason, ...(refundTip && { refundTip }) }
      await recordRefund(sale, state, data, t('receipt.refundDone'))
    }
    client.showModal(t('receipt.refundTitle'), body, submit, {
      cta: true,
      danger: true,
      submit: t('receipt.refund'),
      name: 'refund',
      input: [{ on: '[name]', run: ({ form }) => form && updateTotals(form, sale, state) }],
    })
  }

  /** Fills in all quantities. */
  function refundAll(button: HTMLElement): void {
    for (const field of button.closest('form')?.querySelectorAll<HTMLInputElement>('.refund-lines input') ?? []) {
      // The longer prefix has to be tested first, since `refund-value-` also starts with
      // `refund-`. A used-up quantity gets its maximum of 0, which `refundEntries` drops. Restock
      // switches keep their setting.
      if (field.name.startsWith('refund-value-')) field.checked = !field.disabled
      else if (field.name.startsWith('refund-')) field.value = field.max
      else continue
      // Setting a value by script fires no event, so one is sent to make the sheet recalculate its
      // total and its methods.
      field.dispatchEvent(new Event('input', { bubbles: true }))
    }
  }

  /** Disables methods that can't refund these goods, such as credit for prepaid value. Returns the selected method. */
  function disableClosedWays(form: HTMLFormElement, isAllowed: (way: string) => boolean): string | undefined {
    const choice = form.querySelector<HTMLSelectElement>('[name="refundMethod"]')
    if (!choice) return undefined
    const open = [...choice.options].filter((option) => isAllowed(option.value))
    // An incomplete quantity may fit no method. Then all stay enabled.
    for (const option of choice.options) option.disabled = open.length > 0 && !open.includes(option)
    // Moves to the first open method if the selected one was just disabled. If none is open,
    // nothing is disabled and the choice stays.
    if (open[0] && choice.selectedOptions[0]?.disabled) choice.value = open[0].value
    return choice.value
  }

  /** A tip can go back once nothing else is left of the sale. */
  const returnsTip = (state: State, sale: EffectiveSale, values: FormValues, lines: readonly RefundEntry[]) =>
    values.refundTip === true &&
    remainingLines(state, sale, client.now()).every((left) =>
      lines.some(({ lineId, quantity }) => lineId === left.lineId && quantity === left.quantity),
    )

  /** Shows the refund for the typed quantities, or a dash if they are invalid. */
  function updateTotals(form: HTMLFormElement, sale: EffectiveSale, state: State): void {
    const values = formValues(form)
    const lines = refundEntries(sale, values)
    // `values` was read before this call, which may change the selected method. So the returned
    // way counts, and the form value is used only if there is no method field.
    const way = disableClosedWays(form, openWayFilter(state, sale, lines)) ?? String(values.refundMethod)
    // Errors of incomplete quantities aren't shown.
    const refundTip = returnsTip(state, sale, values, lines)
    const plan = () => planRefund(state, sale, { lines, way, at: client.now(), refundTip })
    // Null both without lines and for a refused plan. The total then shows a dash, and
    // `showRefund` clears the rows and the amount on the button.
    const refund = lines.length ? nullIfRefused(plan) : null
    const total = form.querySelector('[data-refund-total]')
    if (total) total.textContent = refund ? money(refund.total) : NO_TOTAL
    showRefund(form, sale, refund)
  }

  return { refundSale, refundAll }
}
