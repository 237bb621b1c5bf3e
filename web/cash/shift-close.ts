/*
 * Builds the sheet in which a shift's cash and slips are counted, reviewed and sent. One form
 * holds both steps, and its `data-close-step` attribute tells the submit handler whether to show
 * the review or to send the command. Every submit syncs first and reads the fields afresh, so the
 * command doesn't rely on what the review was built from. Live figures are written straight into
 * elements marked `data-close`, without drawing the sheet again. Expected amounts appear only if
 * the shop's setting allows them and the device holds all receipts of the shift.
 */
import { hasAllReceipts, shiftExpected, shiftMethodExpected } from '../../shared/cash/expected.ts'
import type { Shift } from '../../shared/cash/rows.ts'
import { assertSmallDifferences, closeCounts } from '../../shared/cash/shift-close.ts'
import { findById } from '../../shared/core/validate.ts'
import { openTotal } from '../../shared/tickets/open-total.ts'
import type { Client, OpensSheets, SubmitHandler } from '../client/client.ts'
import { type SyncingClient, syncBriefly } from '../client/sync-briefly.ts'
import { formatNumber, signedMoney, t } from '../i18n.ts'
import { FieldError } from '../shell/form-check.ts'
import { field, fieldGroup, numberInput, switchRow } from '../ui/fields.ts'
import { formValues } from '../ui/forms.ts'
import { attributes, type Content, fill, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { focusNextField } from '../ui/next-field.ts'
import { notice } from '../ui/states.ts'
import {
  type CountSheet,
  type CountValues,
  countFieldName,
  openTickets,
  parseCount,
  readCount,
  type ShiftClose,
  shopDenominations,
  slipFieldName,
  slipMethods,
} from './shift-count.ts'
import { countResult } from './shift-facts.ts'
import { closeReview, type ReviewContext } from './shift-review.ts'

/** Closes a shift: a count, then its review, and only then is anything sent. */

export type ShiftCloseClient = SyncingClient & Pick<Client, 'state' | 'command' | 'money' | 'now' | OpensSheets>

export interface ShiftCloseDeps {
  /** Warns of money that refused sales left in the drawer. */
  refusedNotice(shift: Shift): Content
  /**
   * Called after the shift was closed and the sheet has gone, and only if the device holds all its
   * receipts. The result is awaited, so a promise is fine.
   */
  shiftDetail(shiftId: string): unknown
  /** Fetches receipts of the shift that are older than what this device keeps, if it can. */
  loadReceipts(shiftId: string): Promise<unknown>
}

/**
 * Only labels the Enter key of on-screen keyboards. The `enter` handler in `closeShift` does the
 * moving.
 */
const NEXT_KEY_ATTRS = { enterkeyhint: 'next' }
/**
 * Shown while the cash field is empty, so that nobody takes it for a counted 0.
 */
const NO_FIGURE = '—'

/**
 * Finds an element that the code updates later. It is null if that element wasn't rendered, as
 * with the summary when expected amounts are hidden.
 */
const findPart = (form: ParentNode, name: string) => form.querySelector<HTMLElement>(`[data-close="${name}"]`)
const findActualCash = (form: ParentNode) => form.querySelector<HTMLInputElement>('[name="actualCash"]')
const countInputs = (form: ParentNode) => [...form.querySelectorAll<HTMLInputElement>('[data-denomination]')]

function writeText(form: ParentNode, name: string, text: string): void {
  const element = findPart(form, name)
  if (element) element.textContent = text
}

/**
 * The value ties the row together: for 50000 the input is named `denomination-50000`, and
 * `data-subtotal` and `data-denomination` both hold 50000. The step buttons must share a parent
 * with the input, because `stepDenomination` searches from there.
 */
function denominationRow(value: number, zeroText: string): Markup {
  const label = formatNumber(value)
  const stepButton = (by: 1 | -1, text: string) =>
    html`<button type="button" data-action="denomination-step" data-id="${value}" data-step="${by}" aria-label="${text}">${uiIcon(by < 0 ? 'minus' : 'plus')}</button>`
  // `name` is what `readCount` reads on submit, while `data-denomination` is what the live figures
  // select by.
  const ownAttrs = {
    name: countFieldName(value),
    min: 0,
    step: 1,
    placeholder: 0,
    inputmode: 'numeric',
    enterkeyhint: 'next',
    'data-denomination': value,
    'aria-label': t('shift.denominationCount', { value: label }),
  }
  return html`<div class="denomination">
    <span class="denomination-value amount">${label}</span>
    <span class="denomination-sum amount" data-subtotal="${value}">${zeroText}</span>
    <span class="stepper">${stepButton(-1, t('shift.denominationLess', { value: label }))}${numberInput({ value: '', ownAttrs })}${stepButton(1, t('shift.denominationMore', { value: label }))}</span>
  </div>`
}

export function createShiftClose(client: ShiftCloseClient, deps: ShiftCloseDeps) {
  const money = (amount: number) => client.money(amount)

  // ---------- live figures ----------

  /** Shows the counted cash and its difference, after it was typed or added up from notes and coins. */
  function closeSum(form: HTMLFormElement): void {
    const typed = findActualCash(form)?.value ?? ''
    // Empty or unreadable text counts as 0, and so does a negative number.
    const countedCash = Math.max(0, Number(typed) || 0)
    writeText(form, 'sum', money(countedCash))
    const summary = findPart(form, 'summary')
    if (!summary) return
    // Compares with the amount that was expected when the sheet opened: 90000 typed against 100000
    // gives -10000, which is shown as short. An empty field gives 0, so the sheet doesn't report
    // the whole drawer as lacking before anyone has counted.
    const difference = typed === '' ? 0 : countedCash - Number(summary.dataset.expected)
    writeText(summary, 'counted', typed === '' ? NO_FIGURE : money(countedCash))
    writeText(summary, 'difference', typed === '' ? NO_FIGURE : signedMoney(difference, money))
    summary.dataset.balance = countResult(difference)
  }

  // Adds up the whole grid from its inputs on each change, so typing and stepping give the same
  // result: 2 × 50000 and 3 × 10000 put 130000 into the cash field.
  function updateDenominations(form: HTMLFormElement): void {
    let total = 0
    let hasCounts = false
    for (const input of countInputs(form)) {
      const value = Number(input.dataset.denomination)
      const count = parseCount(input.value)
      const subtotal = form.querySelector<HTMLElement>(`[data-subtotal="${value}"]`)
      if (subtotal) subtotal.textContent = money(value * count)
      input.closest('.denomination')?.classList.toggle('is-counted', count > 0)
      total += value * count
      hasCounts ||= count > 0
    }
    writeText(form, 'grid', money(total))
    const actualInput = findActualCash(form)
    // An empty grid leaves the field alone, or it would replace a sum typed by hand with 0.
    if (hasCounts && actualInput) actualInput.value = String(total)
    // Setting `value` from code fires no input event, so the sum has to be refreshed here.
    closeSum(form)
  }

  function stepDenomination(button: HTMLElement): void {
    const input = button.parentElement?.querySelector<HTMLInputElement>('[data-denomination]')
    if (!input?.form) return
    // A step down from 0 stays at 0.
    const count = Math.max(0, parseCount(input.value) + Number(button.dataset.step))
    // A count of 0 is written as an empty field, so that the row looks untouched and shows its
    // placeholder.
    input.value = count ? String(count) : ''
    updateDenominations(input.form)
  }

  // ---------- the two steps ----------

  function showStep(form: HTMLFormElement, step: 'count' | 'review'): void {
    const isReview = step === 'review'
    // The submit handler reads this mark to tell the steps apart. Without it the form is at the
    // count.
    if (isReview) form.dataset.closeStep = 'review'
    else delete form.dataset.closeStep
    // Parts of the other step are hidden, not removed, so typed values outlast the review.
    // Elements without `data-close-in`, such as the submit button, stay visible in both steps.
    for (const element of form.querySelectorAll<HTMLElement>('[data-close-in]')) {
      element.hidden = element.dataset.closeIn !== step
    }
    writeText(form, 'submit', t(isReview ? 'shift.closeConfirm' : 'shift.closeNext'))
    // The arrow above the review leads back to the count, which took minutes, instead of dropping it.
    const leaveButton = form.closest('.modal')?.querySelector<HTMLElement>('.modal-head button')
    leaveButton?.setAttribute('data-action', isReview ? 'close-shift-edit' : 'close-modal')
    leaveButton?.setAttribute('aria-label', t(isReview ? 'shift.closeBack' : 'common.close'))
    form.querySelector('.modal-body')?.scrollTo(0, 0)
  }

  /** Returns from the review to the count. */
  const closeEdit = (form: HTMLFormElement): void => showStep(form, 'count')

  /** A till that lacks the first sales of a long shift can't compare the count with anything. */
  const hasAllSales = (shift: Shift) => hasAllReceipts(client.state, shift)
  // Gives false if nothing is lacking, so that callers can fall back to another notice with `||`.
  const partialNotice = (shift: Shift) => !hasAllSales(shift) && notice(t('shift.partial'), 'warn')

  /** Throws if a reason is missing, before a manager is called: else they would type their PIN twice. */
  function assertDifferenceReason({ id, actualCash, counts = [], differenceReason }: ShiftClose): void {
    const { state } = client
    const shift = findById(state.shifts, id)
    // A shift that is no longer open is left for the command to judge.
    if (differenceReason || shift?.status !== 'open') return
    // Counted less expected, so a shortage is negative.
    assertSmallDifferences(state, shift, actualCash - shiftExpected(state, shift), closeCounts(state, shift, counts))
  }

  function showReview(
    form: HTMLFormElement,
    data: ShiftClose,
    { shift, slips, tickets }: CountSheet,
    expected: ReviewContext['expected'],
  ): void {
    const review = findPart(form, 'review')
    if (!review) return
    const context = { slips, openTickets: tickets.length, money, partial: partialNotice(shift) }
    // Without expected amounts the key is left out altogether, not set to undefined.
    fill(review, closeReview(data, { ...context, ...(expected && { expected }) }))
    // Has to come before the focus below, since a hidden section can't take it.
    showStep(form, 'review')
    // Takes the focus off the button, which would now close the shift.
    review.focus()
  }

  /** Closes the shift, or returns to the count if it lacks a reason for a difference. */
  async function sendCount(form: HTMLFormElement, data: ShiftClose, shift: Shift): Promise<void> {
    // Decided before anything is sent, so that the error branch and the ending go by the same
    // answer.
    const isComplete = hasAllSales(shift)
    try {
      assertDifferenceReason(data)
      await client.command('shift.close', data)
    } catch (error) {
      // Handles the error alike whether the check above or the command raised it.
      if ((error as { code?: string }).code === 'DIFFERENCE_REASON_REQUIRED') {
        // The reason field is hidden during the review and can't be focused until the count is
        // back.
        closeEdit(form)
        form.querySelector<HTMLElement>('[name="differenceReason"]')?.focus()
        // Here the difference may come from sales that this device lacks, so the message at the
        // field says so in place of the general error.
        if (!isComplete) throw new FieldError('differenceReason', t('shift.partialReason'))
      }
      throw error
    }
    client.closeModal()
    client.render()
    // The detail of a closed shift is its report, which is opened only if this device has all the
    // receipts.
    if (isComplete) await deps.shiftDetail(data.id)
    else client.toast(t('shift.partial'))
  }

  // ---------- the sheet ----------

  function expectedSummary(expected: number): Markup {
    const figure = (label: string, value: string, name?: string) =>
      html`<div><small>${label}</small><b class="amount" ${attributes({ 'data-close': name })}>${value}</b></div>`
    // `data-expected` keeps the plain number for `closeSum`, which couldn't calculate with the
    // formatted text.
    return html`<div class="close-summary" data-close="summary" data-expected="${expected}" data-balance="even">
      ${figure(t('shift.expected'), money(expected))}${figure(t('shift.counted'), NO_FIGURE, 'counted')}${figure(t('zreport.difference'), NO_FIGURE, 'difference')}</div>`
  }

  function ticketsWarning({ tickets, shift }: CountSheet): Markup | false {
    if (!tickets.length) return false
    const rows = tickets.map((ticket) => {
      const total = openTotal(client.state, ticket, shift.storeId, client.now())
      // A ticket without a name is shown by the last six characters of its id.
      return html`<li>${ticket.name || ticket.id.slice(-6)} · <span class="amount">${money(total)}</span></li>`
    })
    const list = html`<ul>${rows}</ul><p>${t('shift.openTicketsHint')}</p>`
    const title = t('shift.openTickets', { count: tickets.length })
    return html`<div class="close-tickets">${notice(list, 'warn', { title })}${switchRow({ name: 'ticketsChecked', label: t('shift.openTicketsConfirm') })}</div>`
  }

  // `typedValues` is empty when the sheet opens. When a late method is added, it carries what was
  // typed so far, so that drawing the fields again doesn't wipe it.
  function slipFields(
    { slips }: CountSheet,
    expected: ReviewContext['expected'],
    typedValues: CountValues = {},
  ): Markup | false {
    if (!slips.length) return false
    const rows = slips.map(({ id, name }) =>
      field(slipFieldName(id), t('shift.slipLabel', { name }), typedValues[slipFieldName(id)] ?? '', 'number', {
        min: 0,
        step: 1,
        money: true,
        help: expected && t('shift.expectedNow', { amount: money(expected.slip(id)) }),
        attrs: NEXT_KEY_ATTRS,
      }),
    )
    return fieldGroup(t('shift.slips'), rows, { help: t('shift.slipsHelp') })
  }

  function countStep(sheet: CountSheet, expected: ReviewContext['expected'], threshold: number): Markup {
    const grid = html`<div class="denominations">${sheet.grid.map((value) => denominationRow(value, money(0)))}</div>
      <div class="grid-total"><span>${t('shift.gridTotal')}</span><span class="amount" data-close="grid">${money(0)}</span></div>`
    // The slips container is rendered even if it is empty, because `requestLateSlips` needs a
    // place to put fields later.
    return html`<div class="form-grid" data-close-in="count">
      ${expected && expectedSummary(expected.cash)}
      ${ticketsWarning(sheet)}
      ${fieldGroup(t('shift.denominations'), grid, { help: t('shift.denominationsHelp') })}
      ${field('actualCash', t('shift.actualCash'), '', 'number', {
        min: 0,
        step: 1,
        required: true,
        full: true,
        className: 'tf-large',
        help: expected && t('shift.expectedNow', { amount: money(expected.cash) }),
        attrs: NEXT_KEY_ATTRS,
      })}
      <div data-close="slips" ${attributes({ hidden: !sheet.slips.length })}>${slipFields(sheet, expected)}</div>
      ${field('differenceReason', t('shift.differenceReason'), '', 'text', {
        full: true,
        help: threshold ? t('shift.differenceReasonHelp', { amount: money(threshold) }) : undefined,
        attrs: { ...NEXT_KEY_ATTRS, maxlength: 300 },
      })}
      ${field('note', t('shift.closeNote'), '', 'textarea', { full: true })}
    </div>`
  }

  // Takes the place of the modal's own footer, which `closeShift` turns off. One submit button
  // serves both steps, and `showStep` changes its label.
  const sheetFoot = (): Markup =>
    html`<div class="sheet-foot">
      <div class="foot-sum" data-close-in="count" aria-live="polite"><span>${t('shift.countedSum')}</span><b class="amount" data-close="sum">${money(0)}</b></div>
      <button type="button" class="text-button foot-cancel" data-close-in="count" data-action="close-modal">${t('common.cancel')}</button>
      <button type="button" class="ghost" data-close-in="review" data-action="close-shift-edit" hidden>${t('shift.closeEdit')}</button>
      <button type="submit" class="primary" data-close="submit">${t('shift.closeNext')}</button>
    </div>`

  /** Opens the sheet to count and close a shift. */
  function closeShift(shiftId: string): void {
    const { state } = client
    const shift = findById(state.shifts, shiftId)
    if (!shift) throw new Error(t('error.UNKNOWN_SHIFT'))
    // 0 if the store is unknown or has no limit. The help text on the reason is then left out.
    const threshold = Number(findById(state.stores, shift.storeId)?.maxCashDifference) || 0
    const showsExpected = state.settings.showExpectedAtClose === true
    // Tickets opened after this moment aren't added to the sheet.
    const ticketsAtOpening = openTickets(state, shift.storeId)
    const sheet: CountSheet = {
      shift,
      grid: shopDenominations(state),
      slips: slipMethods(state, shift),
      // Another till may take their money while this one counts.
      get tickets() {
        // Worked out at each read. Once the last of these tickets has left the state, `readCount`
        // no longer asks for the confirmation.
        return ticketsAtOpening.filter(({ id }) => findById(client.state.tickets, id))
      },
      money,
    }
    // A function, so that the review and late slips get amounts from the current state, not from
    // when the sheet opened.
    const currentExpected = (): ReviewContext['expected'] =>
      showsExpected && hasAllSales(shift)
        ? {
            cash: shiftExpected(client.state, shift),
            slip: (methodId) => shiftMethodExpected(client.state, shift, methodId),
          }
        : undefined

    /** Returns to the count if guests have paid at another till meanwhile, by a method that it doesn't list. */
    function requestLateSlips(form: HTMLFormElement): void {
      const methods = slipMethods(client.state, sheet.shift)
      // A method that isn't a card is unlisted while it has taken nothing, so a first payment of
      // 25000 during the count makes it late.
      const [firstLate, ...otherLate] = methods.filter(({ id }) => !sheet.slips.some((method) => method.id === id))
      const container = firstLate && findPart(form, 'slips')
      if (!container) return
      // Has to precede the drawing, which reads `sheet.slips`. It also keeps the next submit from
      // finding the same methods late again.
      sheet.slips = [...sheet.slips, firstLate, ...otherLate]
      closeEdit(form)
      container.hidden = false
      fill(container, html`${slipFields(sheet, currentExpected(), formValues(form))}`)
      // Stops this submit, so that the operator can fill in the new field first.
      throw new FieldError(slipFieldName(firstLate.id), t('shift.slipsHelp'))
    }

    const submit: SubmitHandler = async (form) => {
      // Another till may have sold or refunded into this shift a moment ago, or taken the money of an open table.
      await syncBriefly(client)
      // Runs before `readCount`, which reads slips only for the methods that the sheet lists.
      requestLateSlips(form)
      const data = readCount(sheet, formValues(form))
      await deps.loadReceipts(shiftId)
      // The shift stays open if the sheet was left on a slow network.
      if (form.isConnected === false) return
      // The first submit leads to the review and the second sends the count, unless an error led
      // back to the count.
      if (form.dataset.closeStep === 'review') await sendCount(form, data, shift)
      else showReview(form, data, sheet, currentExpected())
    }

    const expected = currentExpected()
    // The warning about absent sales takes precedence over the usual notice.
    const openingNotice = partialNotice(shift) || notice(t(expected ? 'shift.closeNoticeShown' : 'shift.closeNotice'))
    const body = html`<div class="stack" data-enter-next>
        <div data-close-in="count">${openingNotice}</div>
        ${deps.refusedNotice(shift)}
        ${countStep(sheet, expected, threshold)}
        <section class="close-review stack" data-close="review" data-close-in="review" tabindex="-1" aria-label="${t('shift.closeTitle')}" hidden></section>
      </div>${sheetFoot()}`
    client.showModal(t('shift.closeTitle'), body, submit, {
      wide: true,
      footer: false,
      name: 'shift-close',
      input: [
        { on: '[data-denomination]', run: ({ form }) => form && updateDenominations(form) },
        { on: '[name="actualCash"]', run: ({ form }) => form && closeSum(form) },
      ],
      enter: [{ on: '[data-enter-next] input', run: focusNextField }],
    })
  }

  // The caller needs the last two for the buttons marked `close-shift-edit` and
  // `denomination-step`.
  return { closeShift, closeEdit, stepDenomination }
}
