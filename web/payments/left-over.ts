/*
 * Gives staff a list of payments that ended up without a sale, together with the top bar chip and
 * the toast that lead to it. The rows are built from the payment status service on each drawing,
 * and a button carries its action and an id in data attributes, which one click listener on the
 * layer reads to find the exception again. From there an exception is resolved with a note, sent
 * back through its provider or paid out of the drawer, after which the list is drawn again or
 * reopened if more needs attention. The open layer, the added rows and the sending flag are shared
 * by the functions of one createLeftOver call.
 */
import { rowById } from '../../shared/core/row-index.ts'
import { isConfirmedByCashier } from '../../shared/payments/received-money.ts'
import type { AnyAttempt, MethodAmount, PaymentException } from '../../shared/payments/rows.ts'
import { isDrawerOpen } from '../../shared/receipts/shift.ts'
import { shareIdFromOwedId } from '../../shared/tickets/payments.ts'
import type { TicketPart } from '../../shared/tickets/rows.ts'
import { canRefund } from '../client/can-refund.ts'
import type { CashPayout } from '../client/cash-payout.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { restOf, totalOf } from '../device/refused/similar-slip.ts'
import { restText, slipsText } from '../device/refused/similar-slip-texts.ts'
import { formatDate, type TextKey, t, tIf } from '../i18n.ts'
import { requiredText } from '../shell/form-check.ts'
import { openFormLayer } from '../shell/form-layer.ts'
import { BACK_BUTTON, type Layer, openLayer } from '../shell/layer.ts'
import { field } from '../ui/fields.ts'
import { type Attributes, attributes, type Content, classes, fill, html, type Markup } from '../ui/html.ts'
import { appBar, dataAttr, listGroup, listRow } from '../ui/kit.ts'
import { empty } from '../ui/states.ts'
import type { PaymentStatus } from './attempt-service.ts'
import { receivedPayments } from './open-money.ts'

/** The list of payments without a sale, opened from the top bar: somebody decides what becomes of each. */

export const RESOLUTIONS = ['allocated', 'refunded', 'written_off', 'dismissed'] as const
const MAX_NOTE = 300

interface LeftOverDeps {
  status: PaymentStatus
  document: Document
  /** The till is locked. */
  locked(): boolean
  methodName(id: string): string
  payOut(given: CashPayout): void
}

/**
 * A code without a text of its own is shown as it is, so that staff still have something to quote.
 */
export const codeText = (code: string): string => tIf(`payStatus.code.${code}`) ?? code

/**
 * The total on the pay-rest button and the amount that payOut gets both come from here, so they
 * can't differ.
 */
const surplusOf = (exception: PaymentException) => restOf(receivedPayments(exception), exception.like)
/**
 * The attempt's amount goes before the one in the details. With neither, the row shows 0 instead
 * of failing.
 */
const amountOf = ({ attempt, detail }: PaymentException): number => attempt?.amount ?? detail?.amount ?? 0

/**
 * Joins whatever is known and drops the empty parts. The slip's reference appears only if there is
 * no attempt id.
 */
function leftOverReason({ code, detail, attemptId }: PaymentException): string {
  return [codeText(code), detail?.code, attemptId ?? detail?.reference].filter(Boolean).join(' · ')
}

/** Details that help to find the guest. */
const factsOf = ({ table, at, by, atCounter, detail }: PaymentException): string =>
  [table, at && formatDate(at), by, atCounter && detail?.reference].filter(Boolean).join(' · ')

/** Payments with these codes can be refunded by their provider. */
const REFUNDABLE_CODES: readonly string[] = [
  'SETTLED_OTHERWISE',
  'WITHOUT_SALE',
  'COMMAND_REFUSED_AFTER_PAYMENT',
  'LATE_SUCCESS',
  'SUCCEEDED_AFTER_CANCEL_REQUEST',
]
/**
 * The code alone isn't enough. Without an attempt id there is nothing to refer to at the provider,
 * and money taken at the counter goes back from the drawer instead.
 */
const isRefundable = ({ code, attemptId, atCounter }: PaymentException): boolean =>
  REFUNDABLE_CODES.includes(code) && attemptId !== undefined && !atCounter

type LeftClient = Pick<
  Client,
  'money' | 'can' | 'role' | 'showError' | 'errorText' | 'toast' | 'sync' | 'command' | 'state' | 'now'
>

export function createLeftOver(client: LeftClient, deps: LeftOverDeps) {
  const { status, document } = deps
  const { money } = client
  // Null while the list is closed. openList relies on this to avoid a second layer, so the layer's
  // closing callback has to reset it.
  let list: Layer | null = null
  /** Rows of other screens, without buttons. */
  let extraRows: readonly Markup[] = []

  // The || also replaces an empty name, which ?? would leave as a blank title.
  const nameOf = (methodId: string | undefined) => deps.methodName(methodId ?? '') || t('payStatus.title')

  function chip(): Markup | false {
    const count = status.attentionCount()
    if (!count) return false
    const label = t('payStatus.chip', { count })
    return html`<button type="button" class="pill is-warn pay-left-chip" ${dataAttr('pay-exceptions')} data-count="${count}" aria-label="${label}" title="${label}">${t('payStatus.chipShort', { count })}</button>`
  }

  interface Row {
    title: string
    why: Content | readonly Content[]
    amount: number
    /** False if this member may not settle it. */
    go?: { label: string; attrs: Attributes } | false
  }

  // Without `go` the row can be read but not tapped. With it, the spoken label names the action,
  // the title and the amount, because many rows share the same action.
  function row({ title, why, amount, go }: Row): Markup {
    const trailing = html`<b class="amount">${money(amount)}</b>`
    const shown = { title, subtitle: why, trailing, className: 'left-row' }
    if (!go) return listRow(shown)
    const label = [go.label, title, money(amount)].join(' · ')
    return listRow({ ...shown, go: go.label, tap: go.attrs, attrs: { 'aria-label': label } })
  }

  // A function rather than a constant, so that the permission is checked anew whenever a row is
  // drawn.
  const mayReturn = () => canRefund(client)

  // The first matching case wins, so the order matters. WITHOUT_SALE goes before a similar slip,
  // and a similar slip before the permissions. For a member who may not refund, LATE_SUCCESS with
  // an attempt id gives the `manager` text, while a code that isn't refundable and didn't come
  // from the counter gives `managerSettles`.
  function instruction(exception: PaymentException): string {
    if (exception.code === 'WITHOUT_SALE') return t('payStatus.todo.WITHOUT_SALE')
    if (exception.like)
      return [slipsText(exception.like), restText(surplusOf(exception), money)].filter(Boolean).join(' ')
    // A refused sale from the counter skips the general counter text, so that the text for its own
    // code can be shown to those who may refund.
    const isRefusedSale = exception.code === 'COMMAND_REFUSED_AFTER_PAYMENT'
    if (exception.atCounter && !isRefusedSale && client.can('cash.move')) return t('payStatus.todo.atCounter')
    const goesBack = exception.atCounter || isRefundable(exception)
    if (!mayReturn()) return t(goesBack ? 'payStatus.todo.manager' : 'payStatus.todo.managerSettles')
    return tIf(`payStatus.todo.${exception.code}`) ?? codeText(exception.code)
  }

  function exceptionRow(exception: PaymentException): Markup {
    const { id, code, attempt } = exception
    const amount = amountOf(exception)
    const entry = row({
      title: nameOf(attempt?.methodId),
      why: [factsOf(exception), instruction(exception)],
      amount,
      go: mayReturn() && {
        label: t('payStatus.resolve'),
        attrs: { 'data-pay-list': 'resolve', 'data-id': id, 'data-code': code },
      },
    })
    const surplus = totalOf(surplusOf(exception))
    // Less prominent if the sale may still be made, or only a part is to be returned.
    const className = code === 'WITHOUT_SALE' || surplus > 0 ? 'ghost' : 'primary'
    const button = (does: string, label: string, buttonClass = className) =>
      html`<button type="button" class="${buttonClass}" ${attributes({ 'data-pay-list': does, 'data-id': id })}>${label}</button>`
    // Cashiers may pay out with a manager's approval.
    const [canReturn, canPayOut] = [
      isRefundable(exception) && mayReturn(),
      exception.atCounter && client.can('cash.move'),
    ]
    // Sending back and paying out exclude each other, since isRefundable rejects counter payments
    // and canPayOut requires one. If 25,000 came in at the counter and 10,000 of it is surplus,
    // the primary button pays 10,000 and a ghost button still offers the whole 25,000.
    const buttons = [
      canReturn && button('send-back', t('payBack.send', { amount: money(amount) })),
      canPayOut && surplus > 0 && button('pay-rest', t('payBack.cash', { amount: money(surplus) }), 'primary'),
      canPayOut && button('pay-out', t('payBack.cash', { amount: money(amount) })),
    ]
    return html`${entry}${buttons.some(Boolean) && html`<div class="left-ways wrap">${buttons}</div>`}`
  }

  /** The provider must be asked before this can be settled. */
  const unclearRow = ({ id, methodId, amount }: AnyAttempt) =>
    row({
      title: nameOf(methodId),
      why: t('payStatus.state.outcome_unknown'),
      amount,
      go: { label: t('payStatus.consult'), attrs: { 'data-pay-list': 'consult', 'data-id': id } },
    })

  function listContent(): Markup {
    // Exceptions come first, then attempts with an unclear outcome, then the rows of other
    // screens. The empty panel appears only if all three are empty.
    const all = [...status.exceptions().map(exceptionRow), ...status.unclearAttempts().map(unclearRow), ...extraRows]
    const none = html`<div class="panel">${empty(t('payStatus.noExceptions'), '', { icon: 'check' })}</div>`
    const leading = { label: t('payStatus.back'), attrs: { 'data-pay-list': 'close', ...BACK_BUTTON } }
    const isMixed = status.exceptions().some(({ atCounter }) => atCounter)
    const subtitle = t(isMixed ? 'payStatus.exceptionsMixed' : 'payStatus.exceptionsHelp')
    return html`${appBar({ title: t('payStatus.exceptions'), subtitle, leading })}<div class="left-body">${all.length ? listGroup(all) : none}</div>`
  }

  // Callers get here after awaiting something, and the layer may have been closed by then. In that
  // case nothing is drawn.
  function draw(): void {
    if (list?.root.isConnected) fill(list.root, listContent())
  }

  // ---------- settling ----------

  function choices(chosen: string): Markup {
    const choice = (id: string) =>
      html`<button type="button" class="${classes('choice', id === chosen && 'is-chosen')}" aria-pressed="${String(id === chosen)}" data-pay-resolution="${id}"><span class="choice-name">${t(`payStatus.resolution.${id}` as TextKey)}</span></button>`
    return html`${RESOLUTIONS.map(choice)}`
  }

  /** A share that its table's receipt doesn't count at all. */
  function uncountedShare({ attemptId, attempt }: PaymentException): TicketPart | undefined {
    const share = rowById(client.state.ticketPayments, shareIdFromOwedId(attemptId))
    // The share and its tip must add up to the whole attempt: 20,000 with a tip of 5,000 matches
    // an attempt of 25,000, but a share of 10,000 doesn't. Without an attempt the comparison fails
    // too.
    const isWhole = share?.kind === 'payment' && share.amount + (share.tip ?? 0) === attempt?.amount
    return isWhole ? share : undefined
  }

  function openResolution(exception: PaymentException): void {
    // The choices are buttons and not form fields, so the form can't deliver the chosen one. It is
    // kept here and checked on sending.
    let chosen = ''
    const layer = openFormLayer(document, {
      id: 'pay-resolve-sheet',
      title: t('payStatus.resolve'),
      subtitle: exception.atCounter ? factsOf(exception) : leftOverReason(exception),
      body: html`<p class="qris-amount amount">${money(amountOf(exception))}</p><p class="muted">${nameOf(exception.attempt?.methodId)}</p>
        <div><b class="choice-title">${t('payStatus.resolution')}</b><div class="choice-row" role="group" aria-label="${t('payStatus.resolution')}">${choices(chosen)}</div></div>
        ${field('note', t('payStatus.note'), '', 'textarea', { required: true, attrs: { maxlength: MAX_NOTE } })}`,
      submit: t('payStatus.resolveSubmit'),
      errorText: client.errorText,
      async send(form) {
        if (!chosen) throw new Error(t('form.required', { field: t('payStatus.resolution') }))
        const note = requiredText(form, 'note', 'plugin.psp.noteRequired')
        // The resolution goes first. If it fails, the error leaves `send` and the ticket's share
        // stays as it was. The note is used again below as the reason for the share's command.
        await status.resolveException(exception.id, chosen, note)
        const share = chosen === 'allocated' && uncountedShare(exception)
        // The slip was entered at two tills: the shift must expect it once.
        if (share && isConfirmedByCashier(share) && isDrawerOpen(client.state, share, client.now())) {
          await client.command('ticket.unseePayment', { paymentId: share.id, reason: note })
        }
        draw()
      },
    })
    // Listens on the root because fill replaces the choice buttons after each tap, which would
    // discard listeners of their own.
    layer.root.addEventListener('click', ({ target }) => {
      const button = (target as Element).closest<HTMLElement>('[data-pay-resolution]')
      const group = layer.root.querySelector('.choice-row')
      if (!button || !group) return
      chosen = button.dataset.payResolution ?? chosen
      fill(group, choices(chosen))
    })
  }

  /** Returns money from the drawer, which then expects less. */
  function payOut(exception: PaymentException, surplus?: readonly MethodAmount[]): void {
    const { attempt, table, by, detail } = exception
    const method = nameOf(attempt?.methodId)
    const reason = [t('payStatus.resolution.refunded'), method, table].filter(Boolean).join(' · ')
    const slip = [method, detail?.reference].filter(Boolean).join(' ')
    // The shift has counted this share.
    const isOwedShare = shareIdFromOwedId(exception.attemptId) !== undefined
    // Closed before the payout starts, and opened again by afterPayout if anything still needs
    // attention.
    list?.close()
    deps.payOut({
      amount: surplus ? totalOf(surplus) : amountOf(exception),
      reason,
      moneyId: exception.attemptId ?? exception.id,
      ...(!isOwedShare &&
        exception.shiftId && { came: surplus ?? receivedPayments(exception), cameIn: exception.shiftId }),
      ...(!isOwedShare && by && { word: t('payBack.word', { name: by, what: slip }) }),
      // Asks for a fresh list, as the exception may have been settled elsewhere since its row was
      // drawn.
      isOwed: async () => (await status.refreshExceptions()).some(({ id }) => id === exception.id),
      recordPayout: (why) => status.resolveException(exception.id, 'refunded', why),
      async afterPayout() {
        // The shop updates its list after the sync.
        await client.sync(false)
        // The count in the next line depends on this refresh. Without it, the payment just
        // returned could open the list again.
        await status.refreshExceptions()
        if (status.attentionCount() > 0) await openList()
      },
    })
  }

  // One flag for the whole list: while a return is on its way, a second tap is ignored, even on
  // another row.
  let isSending = false
  async function sendBack(exception: PaymentException): Promise<void> {
    const { attemptId: id, attempt, storeId } = exception
    if (isSending || !id || !attempt) return
    isSending = true
    try {
      await status.sendBack({ id, ...attempt, ...(storeId && { storeId }) })
      client.toast(t('payBack.sent', { amount: money(attempt.amount) }))
    } finally {
      // Also reached after a failure, so that the next try isn't blocked. The error itself goes on
      // to the click listener, which shows it.
      isSending = false
      draw()
    }
  }

  async function handleTap(button: HTMLElement): Promise<void> {
    const { payList, id = '' } = button.dataset
    if (payList === 'close') list?.close()
    // Looked up at the time of the tap. If a refresh has removed the exception meanwhile, the
    // actions below that need it do nothing.
    const exception = status.exceptions().find((row) => row.id === id)
    if (payList === 'resolve' && exception) openResolution(exception)
    if (payList === 'send-back' && exception) await sendBack(exception)
    if (payList === 'pay-out' && exception) payOut(exception)
    if (payList === 'pay-rest' && exception) payOut(exception, surplusOf(exception))
    // Only `consult` goes on from here. Its id belongs to an unclear attempt and not to an
    // exception, so it is used without a lookup.
    if (payList !== 'consult') return
    await status.consult(id)
    await status.refreshExceptions()
    draw()
  }

  async function openList(addedRows: readonly Markup[] = []): Promise<void> {
    // A second call redraws the open layer instead of stacking another one on top.
    if (list) return draw()
    // Has to be set before listContent builds the screen below, which reads it.
    extraRows = addedRows
    const label = t('payStatus.exceptions')
    const screen = html`<section id="pay-exceptions-sheet" class="qris-screen left-screen" tabindex="-1" role="dialog" aria-modal="true" aria-label="${label}">${listContent()}</section>`
    list = openLayer(document, screen, () => {
      list = null
    })
    list.root.addEventListener('click', (event) => {
      const button = (event.target as Element).closest<HTMLElement>('[data-pay-list]')
      if (button) handleTap(button).catch(client.showError)
    })
    // The layer already shows what was known before, so nobody waits for this refresh to see the
    // list.
    await status.refreshExceptions()
    draw()
  }

  /** Shown at once: the guests may still be at the door. */
  function announce([first]: readonly PaymentException[]): void {
    // Of several payments only the first is named. The others are found in the list.
    if (!first) return
    const what = [money(amountOf(first)), nameOf(first.attempt?.methodId), first.table].filter(Boolean).join(' · ')
    const action = { label: t('common.open'), run: () => openList() }
    // While the till is locked the toast has no button, so the list can't be opened from it.
    client.toast(`${what}. ${instruction(first)}`, { error: true, ...(!deps.locked() && { action }) })
  }

  // The key is the same name that the chip carries in its data attribute.
  const actions: ActionTable = { 'pay-exceptions': () => openList() }
  return { chip, openList, announce, actions }
}
