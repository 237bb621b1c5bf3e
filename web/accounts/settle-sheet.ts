import { findById } from '../../shared/core/validate.ts'
import { storeCashRounding } from '../../shared/sale/cash-rounding.ts'
import { cashNotes, isByHand, surchargeFor } from '../../shared/sale/payment-rules.ts'
import { surchargeRate } from '../../shared/sale/settlement.ts'
import type { PaymentMethod } from '../../shared/schemas/payment-methods.ts'
import { isSlipNumber } from '../../shared/tickets/same-slip.ts'
import { customerAccountId, findAccount } from '../../shared/value/account.ts'
import { accountTitle } from '../../shared/value/describe-move.ts'
import { receivableBalance } from '../../shared/value/ledger.ts'
import type { ActionTable, Client, OpensSheets, SheetListener } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { requireSyncedShift } from '../client/money-shift.ts'
import type { SyncingClient } from '../client/sync-briefly.ts'
import { formatNumber, t } from '../i18n.ts'
import { colleagueDrawer } from '../ui/colleague-drawer.ts'
import { field, textField } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { fill, html, type Markup } from '../ui/html.ts'
import { dataAttr, summaryRow } from '../ui/kit.ts'
import { methodChoice } from '../ui/method-choice.ts'
import { setSubmitAmount } from '../ui/submit-amount.ts'

/**
 * Takes money for a debt: one tap if all of it is paid in cash. Only cash can be more than the amount, and only other
 * methods have a reference, so each method shows one field.
 */

const MAX_REFERENCE = 120

export type SettleClient = SyncingClient &
  Pick<Client, 'state' | 'page' | 'command' | 'money' | 'uid' | 'actor' | 'currentShift' | OpensSheets>

interface SettleOptions {
  title: string
  debtorName: string
  /** The account whose debt is paid. */
  accountId: string
  submit: string
  methods: readonly PaymentMethod[]
  /** Shows a field for a note. */
  hasNote: boolean
  send(money: SettleData): Promise<unknown>
}

interface SettleData {
  id: string
  amount: number
  payments: Array<{ methodId: string; amount: number; reference?: string }>
  storeId: string
  shiftId: string | null
  reference: string
  note: string
}

/** Input of the open sheet. */
interface SettleInput {
  /** The debt that the sheet shows. */
  due: number
  amount: number
  methodId: string
  received: number
  reference: string
}

export function createSettleSheet(client: SettleClient, document: Document) {
  const { money } = client
  let sheet: (SettleOptions & SettleInput) | null = null

  const selectedMethod = ({ methods, methodId }: Pick<SettleOptions & SettleInput, 'methods' | 'methodId'>) =>
    findById(methods, methodId)
  const isCash = (sheet: SettleOptions & SettleInput) => selectedMethod(sheet)?.type === 'cash'

  /**
   * Rounds cash down to the shop's smallest coin: the rest stays on the account. A debt smaller than that coin isn't
   * rounded.
   */
  function payableAmount(due: number, method: PaymentMethod | undefined): number {
    const step = method?.type === 'cash' ? (storeCashRounding(client.state, client.page.activeStore)?.step ?? 1) : 1
    return due - (due % step) || due
  }

  // ---------- input ----------

  function sums(sheet: SettleOptions & SettleInput): Markup {
    const { due, amount, received } = sheet
    const method = selectedMethod(sheet)
    const rate = method ? surchargeRate(method) : 0
    const fee = surchargeFor(method, amount)
    const remaining = money(Math.max(0, due - amount))
    const change = money(Math.max(0, received - amount))
    const feeText =
      fee > 0 && t('checkout.feeLine', { rate: formatNumber(rate), fee: money(fee), charge: money(amount + fee) })
    return html`${summaryRow(t('account.balanceAfter'), remaining, isCash(sheet) ? 'pay-left' : 'pay-left total')}${
      isCash(sheet) && summaryRow(t('checkout.change'), change, 'pay-change total is-ok')
    }${feeText && html`<p class="muted">${feeText}</p>`}${isCash(sheet) && colleagueDrawer(client)}`
  }

  /** On phones, shown above the button instead of the sums. */
  function dueLine(sheet: SettleOptions & SettleInput): Markup {
    const { due, amount, received } = sheet
    const [key, value, className] = isCash(sheet)
      ? (['checkout.change', received - amount, ''] as const)
      : (['account.balanceAfter', due - amount, 'is-owed'] as const)
    return html`<div class="due-line ${className}"><span>${t(key)}</span><span class="amount">${money(Math.max(0, value))}</span></div>`
  }

  function noteButtons({ amount }: SettleInput): Markup {
    const exactButton = html`<button type="button" ${dataAttr('settle-exact')}><small>${t('checkout.exact')}</small> <span class="amount">${money(amount)}</span></button>`
    return html`${exactButton}${cashNotes(amount).map(
      (note) => html`<button type="button" class="amount" ${dataAttr('settle-note', note)}>${money(note)}</button>`,
    )}`
  }

  const findSection = (name: string) => document.querySelector(`#modal-root [data-settle="${name}"]`)

  function paint(): void {
    if (!sheet) return
    const parts = { due: html`${money(sheet.due)}`, sums: sums(sheet), line: dueLine(sheet), notes: noteButtons(sheet) }
    for (const [name, markup] of Object.entries(parts)) {
      const section = findSection(name)
      if (section) fill(section, markup)
    }
    const fee = surchargeFor(selectedMethod(sheet), sheet.amount)
    setSubmitAmount(document.querySelector('#modal-form'), money(sheet.amount + fee))
  }

  /** The received amount for cash, a reference for other methods. */
  const methodFields = (sheet: SettleOptions & SettleInput): Markup =>
    isCash(sheet)
      ? html`<div class="quick-amounts wrap" data-settle="notes">${noteButtons(sheet)}</div>${field('received', t('payment.received'), sheet.received, 'number', { required: true, min: 1, full: true })}`
      : textField('reference', t('account.reference'), sheet.reference, MAX_REFERENCE)

  const findInput = (name: string) => document.querySelector<HTMLInputElement>(`#modal-form [name="${name}"]`)

  function setInput(name: 'settleAmount' | 'received', value: number): void {
    const input = findInput(name)
    if (input) input.value = String(value)
  }

  function setAmount(amount: number): void {
    if (!sheet) return
    // The received cash follows the amount until somebody changes it.
    if (sheet.received === sheet.amount) {
      sheet.received = amount
      setInput('received', amount)
    }
    sheet.amount = amount
    paint()
  }

  function setMethod(methodId: string): void {
    if (!sheet) return
    const isFullAmount = sheet.amount === payableAmount(sheet.due, selectedMethod(sheet))
    sheet.methodId = methodId
    if (isFullAmount) {
      sheet.amount = payableAmount(sheet.due, selectedMethod(sheet))
      setInput('settleAmount', sheet.amount)
    }
    sheet.received = sheet.amount
    const section = findSection('asked')
    if (section) fill(section, methodFields(sheet))
    paint()
  }

  // ---------- the sheet ----------

  /**
   * Corrects the sheet and throws if another till has just taken money for this debt: the shop would refuse this
   * payment, but only after the money has changed hands.
   */
  function assertStillDue(settling: SettleOptions & SettleInput): void {
    const due = Math.max(0, receivableBalance(client.state, settling.accountId))
    if (settling.amount <= due) return
    settling.due = due
    const payable = payableAmount(due, selectedMethod(settling))
    setAmount(payable)
    setInput('settleAmount', payable)
    throw new Error(t('account.paidElsewhere', { due: money(due) }))
  }

  async function submit(form: HTMLFormElement): Promise<void> {
    const settling = sheet
    if (!settling) return
    const { due, amount, methodId } = settling
    // Only cash may be more than the amount.
    const received = isCash(settling) ? settling.received : amount
    if (!Number.isInteger(amount) || amount < 1 || amount > due) {
      throw new Error(t('account.amountInvalid', { due: money(due) }))
    }
    if (!Number.isInteger(received) || received < amount) throw new Error(t('checkout.insufficient'))
    const reference = formText(form, 'reference')
    const shiftId = await requireSyncedShift(client, 'account.needsShift')
    assertStillDue(settling)
    await settling.send({
      id: client.uid(),
      amount,
      payments: [{ methodId, amount: received, ...(reference && { reference }) }],
      storeId: client.page.activeStore,
      shiftId,
      reference,
      note: formText(form, 'note'),
    })
  }

  /** Opens the sheet, which hands the money to `send`. Throws if nothing is owed. */
  function settleSheet(options: SettleOptions): void {
    const [first] = options.methods
    const due = receivableBalance(client.state, options.accountId)
    if (due <= 0) throw new Error(t('account.nothingDue'))
    if (!first) throw new Error(t('checkout.noMethod'))
    const amount = payableAmount(due, first)
    const settling = { ...options, due, amount, received: amount, methodId: first.id, reference: '' }
    sheet = settling
    const body = html`<div class="pay settle">
      <div class="pay-headline"><small>${t('account.balanceDue')} · ${options.debtorName}</small><div class="checkout-total amount" data-settle="due"></div></div>
      <div class="pay-summary" data-settle="sums"></div>
      <div class="pay-main">
        ${field('settleAmount', t('account.settleAmount'), amount, 'number', { required: true, min: 1, max: due, full: true })}
        ${methodChoice('methodId', options.methods)}
        <div class="stack" data-settle="asked">${methodFields(settling)}</div>
      </div>
      <div class="pay-options">${options.hasNote && field('note', t('common.note'), '', 'textarea', { full: true })}</div></div>`
    client.showModal(options.title, body, submit, {
      wide: true,
      cta: true,
      submit: options.submit,
      name: 'settle',
      footerContent: html`<div id="pay-due" role="status" data-settle="line"></div>`,
      input,
      change: [{ on: '[name="methodId"]', run: ({ value }) => setMethod(value) }],
    })
    paint()
  }

  const input: readonly SheetListener[] = [
    { on: '[name="settleAmount"]', run: ({ value }) => setAmount(Number(value)) },
    {
      on: '[name="received"]',
      run({ value }) {
        if (sheet) sheet.received = Number(value)
        paint()
      },
    },
    // Kept if another payment method is chosen.
    { on: '[name="reference"]', run: ({ value }) => Object.assign(sheet ?? {}, { reference: value }) },
  ]

  /**
   * The shop records payments of the same amount and reference once, and ignores the second. This refuses it, so that
   * the payer keeps that money.
   */
  function assertRecorded(id: string): void {
    const { valueReceipts = [] } = client.state
    if (!findById(valueReceipts, id)) throw new Error(t('error.SETTLEMENT_EXISTS'))
  }

  /** Opens the sheet to take money for an account's debt. */
  function settleAccount(accountId: string, onSettled: (id: string, amount: number) => unknown): void {
    const { state } = client
    const account = findAccount(state, accountId)
    if (!account) throw new Error(t('error.UNKNOWN_ACCOUNT'))
    settleSheet({
      title: t('folios.settleTitle', { label: accountTitle(client.state, account.id) }),
      debtorName: account.label,
      accountId,
      submit: t('folios.settle'),
      methods: state.paymentMethods.filter((method) => isByHand(method) && method.type !== 'qris'),
      hasNote: false,
      async send({ note: _note, reference, ...data }) {
        // Only the number of a slip identifies a payment that is entered twice: a reference such as "BCA" is on many.
        // Offline, the payments of other tills aren't known, so this one is recorded in any case, with the reference on
        // its payment row.
        const referenceData = isSlipNumber(reference) && !client.networkDown() && { reference }
        await client.command('account.settle', { ...data, accountId, ...referenceData })
        assertRecorded(data.id)
        finishSheet(client, t('folios.settled', { amount: money(data.amount) }))
        await onSettled(data.id, data.amount)
      },
    })
  }

  /** Opens the sheet to take money for the debt of a customer's own account. */
  function settleCustomer(customerId: string, showReceipt: (id: string) => unknown): void {
    const { state } = client
    const customer = findById(state.customers, customerId)
    settleSheet({
      title: t('account.settleTitle'),
      debtorName: customer?.name ?? '',
      accountId: customerAccountId(customerId),
      submit: t('account.settleSubmit'),
      methods: state.paymentMethods.filter(isByHand),
      hasNote: true,
      async send({ reference: _reference, note, ...data }) {
        await client.command('account.settle', { ...data, customerId, ...(note && { note }) })
        const row = findById(client.state.accountPayments, data.id)
        const change = row?.change ? ` · ${t('checkout.doneChange', { change: money(row.change) })}` : ''
        finishSheet(client, `${t('account.settled', { amount: money(data.amount) })}${change}`)
        await showReceipt(data.id)
      },
    })
  }

  function setReceived(amount: number): void {
    if (!sheet) return
    sheet.received = amount
    setInput('received', amount)
    paint()
  }

  const actions: ActionTable = {
    'settle-exact': () => setReceived(sheet?.amount ?? 0),
    'settle-note': ({ dataset }) => setReceived(Number(dataset.id)),
  }
  return { settleAccount, settleCustomer, actions }
}

export type SettleSheet = ReturnType<typeof createSettleSheet>
