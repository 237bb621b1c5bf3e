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
import { field, textField } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { fill, html, type Markup } from '../ui/html.ts'
import { dataAttr, summaryRow } from '../ui/kit.ts'
import { methodChoice } from '../ui/method-choice.ts'
import { setSubmitAmount } from '../ui/submit-amount.ts'

/**
 * Money for what somebody owes, asked for as at the checkout: one tap when all of it is paid in cash. Cash alone can be
 * more than the amount, and only the others have a reference, so each method shows one field.
 */

const MAX_REFERENCE = 120

export type SettleClient = SyncingClient &
  Pick<Client, 'state' | 'page' | 'command' | 'money' | 'uid' | 'currentShift' | OpensSheets>

interface Settling {
  title: string
  who: string
  /** Who owes. */
  accountId: string
  submit: string
  methods: readonly PaymentMethod[]
  /** Some shops note what a customer said. */
  note: boolean
  send(money: SettledMoney): Promise<unknown>
}

interface SettledMoney {
  id: string
  amount: number
  payments: Array<{ methodId: string; amount: number; reference?: string }>
  storeId: string
  shiftId: string | null
  reference: string
  note: string
}

/** What was typed, while the sheet is open. */
interface Typed {
  /** What is owed, as the sheet shows it. */
  due: number
  amount: number
  methodId: string
  received: number
  reference: string
}

/** Asks for money that pays a debt, and hands it to whoever opened the sheet. */
export function createSettleSheet(client: SettleClient, document: Document) {
  const { money } = client
  let open: (Settling & Typed) | null = null

  const methodOf = ({ methods, methodId }: Pick<Settling & Typed, 'methods' | 'methodId'>) =>
    findById(methods, methodId)
  const inCash = (settling: Settling & Typed) => methodOf(settling)?.type === 'cash'

  /** There are no coins below the shop's step: what is left of them stays on the account. */
  function payable(due: number, method: PaymentMethod | undefined): number {
    const step = method?.type === 'cash' ? (storeCashRounding(client.state, client.page.activeStore)?.step ?? 1) : 1
    return due - (due % step) || due
  }

  // ---------- what follows from what was typed ----------

  function sums(settling: Settling & Typed): Markup {
    const { due, amount, received } = settling
    const method = methodOf(settling)
    const rate = method ? surchargeRate(method) : 0
    const fee = surchargeFor(method, amount)
    const left = money(Math.max(0, due - amount))
    const change = money(Math.max(0, received - amount))
    const fees =
      fee > 0 && t('checkout.feeLine', { rate: formatNumber(rate), fee: money(fee), charge: money(amount + fee) })
    return html`${summaryRow(t('account.balanceAfter'), left, inCash(settling) ? 'pay-left' : 'pay-left total')}${
      inCash(settling) && summaryRow(t('checkout.change'), change, 'pay-change total is-ok')
    }${fees && html`<p class="muted">${fees}</p>`}`
  }

  /** What a phone says over the button, in the place of the sums. */
  function dueLine(settling: Settling & Typed): Markup {
    const { due, amount, received } = settling
    const [key, value, owed] = inCash(settling)
      ? (['checkout.change', received - amount, ''] as const)
      : (['account.balanceAfter', due - amount, 'is-owed'] as const)
    return html`<div class="due-line ${owed}"><span>${t(key)}</span><span class="amount">${money(Math.max(0, value))}</span></div>`
  }

  function notes({ amount }: Typed): Markup {
    const all = html`<button type="button" ${dataAttr('settle-exact')}><small>${t('checkout.exact')}</small> <span class="amount">${money(amount)}</span></button>`
    return html`${all}${cashNotes(amount).map(
      (note) => html`<button type="button" class="amount" ${dataAttr('settle-note', note)}>${money(note)}</button>`,
    )}`
  }

  const place = (name: string) => document.querySelector(`#modal-root [data-settle="${name}"]`)

  function paint(): void {
    if (!open) return
    const parts = { due: html`${money(open.due)}`, sums: sums(open), line: dueLine(open), notes: notes(open) }
    for (const [name, markup] of Object.entries(parts)) {
      const found = place(name)
      if (found) fill(found, markup)
    }
    const fee = surchargeFor(methodOf(open), open.amount)
    setSubmitAmount(document.querySelector('#modal-form'), money(open.amount + fee))
  }

  /** Cash asks what was received, any other method for a reference. */
  const asked = (settling: Settling & Typed): Markup =>
    inCash(settling)
      ? html`<div class="quick-amounts wrap" data-settle="notes">${notes(settling)}</div>${field('received', t('payment.received'), settling.received, 'number', { required: true, min: 1, full: true })}`
      : textField('reference', t('account.reference'), settling.reference, MAX_REFERENCE)

  const typed = (name: string) => document.querySelector<HTMLInputElement>(`#modal-form [name="${name}"]`)

  function write(name: 'settleAmount' | 'received', value: number): void {
    const input = typed(name)
    if (input) input.value = String(value)
  }

  function setAmount(amount: number): void {
    if (!open) return
    // What was handed over is the amount, until somebody says otherwise.
    if (open.received === open.amount) {
      open.received = amount
      write('received', amount)
    }
    open.amount = amount
    paint()
  }

  function setMethod(methodId: string): void {
    if (!open) return
    const whole = open.amount === payable(open.due, methodOf(open))
    open.methodId = methodId
    if (whole) {
      open.amount = payable(open.due, methodOf(open))
      write('settleAmount', open.amount)
    }
    open.received = open.amount
    const money = place('asked')
    if (money) fill(money, asked(open))
    paint()
  }

  // ---------- the sheet ----------

  /** A debt that was paid at another till a minute ago would be refused once this money has been taken too. */
  function followOthers(settling: Settling & Typed): void {
    const due = Math.max(0, receivableBalance(client.state, settling.accountId))
    if (settling.amount <= due) return
    settling.due = due
    const left = payable(due, methodOf(settling))
    setAmount(left)
    write('settleAmount', left)
    throw new Error(t('account.paidElsewhere', { due: money(due) }))
  }

  async function submit(form: HTMLFormElement): Promise<void> {
    const settling = open
    if (!settling) return
    const { due, amount, methodId } = settling
    // A sum left over from cash would make a card payment too high.
    const received = inCash(settling) ? settling.received : amount
    if (!Number.isInteger(amount) || amount < 1 || amount > due) {
      throw new Error(t('account.amountInvalid', { due: money(due) }))
    }
    if (!Number.isInteger(received) || received < amount) throw new Error(t('checkout.insufficient'))
    const reference = formText(form, 'reference')
    const shiftId = await requireSyncedShift(client, 'account.needsShift')
    followOthers(settling)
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

  function settleSheet(given: Settling): void {
    const [first] = given.methods
    const due = receivableBalance(client.state, given.accountId)
    if (due <= 0) throw new Error(t('account.nothingDue'))
    if (!first) throw new Error(t('checkout.noMethod'))
    const amount = payable(due, first)
    const settling = { ...given, due, amount, received: amount, methodId: first.id, reference: '' }
    open = settling
    const body = html`<div class="pay settle">
      <div class="pay-headline"><small>${t('account.balanceDue')} · ${given.who}</small><div class="checkout-total amount" data-settle="due"></div></div>
      <div class="pay-summary" data-settle="sums"></div>
      <div class="pay-main">
        ${field('settleAmount', t('account.settleAmount'), amount, 'number', { required: true, min: 1, max: due, full: true })}
        ${methodChoice('methodId', given.methods)}
        <div class="stack" data-settle="asked">${asked(settling)}</div>
      </div>
      <div class="pay-options">${given.note && field('note', t('common.note'), '', 'textarea', { full: true })}</div></div>`
    client.showModal(given.title, body, submit, {
      wide: true,
      cta: true,
      submit: given.submit,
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
        if (open) open.received = Number(value)
        paint()
      },
    },
    // The reference stays when the way to pay is corrected.
    { on: '[name="reference"]', run: ({ value }) => Object.assign(open ?? {}, { reference: value }) },
  ]

  /** Two payments of one sum under one reference are recorded once: the second is refused, and its money stays with them. */
  function assertRecorded(id: string): void {
    const { valueReceipts = [] } = client.state
    if (!findById(valueReceipts, id)) throw new Error(t('error.SETTLEMENT_EXISTS'))
  }

  /** Settles an account; `done` shows what comes after. */
  function settleAccount(accountId: string, done: (id: string, amount: number) => unknown): void {
    const { state } = client
    const account = findAccount(state, accountId)
    if (!account) throw new Error(t('error.UNKNOWN_ACCOUNT'))
    settleSheet({
      title: t('folios.settleTitle', { label: accountTitle(client.state, account.id) }),
      who: account.label,
      accountId,
      submit: t('folios.settle'),
      methods: state.paymentMethods.filter((method) => isByHand(method) && method.type !== 'qris'),
      note: false,
      async send({ note: _note, reference, ...data }) {
        // A slip's number tells a payment that comes twice; "BCA" stands on each. Without the network nobody knows whether
        // another till took one like it: then this one is recorded in any case, with the reference on its money.
        const told = isSlipNumber(reference) && !client.networkDown() && { reference }
        await client.command('account.settle', { ...data, accountId, ...told })
        assertRecorded(data.id)
        finishSheet(client, t('folios.settled', { amount: money(data.amount) }))
        await done(data.id, data.amount)
      },
    })
  }

  /** Settles what a customer owes; their receipt comes after it. */
  function settleCustomer(customerId: string, showReceipt: (id: string) => unknown): void {
    const { state } = client
    const customer = findById(state.customers, customerId)
    settleSheet({
      title: t('account.settleTitle'),
      who: customer?.name ?? '',
      accountId: customerAccountId(customerId),
      submit: t('account.settleSubmit'),
      methods: state.paymentMethods.filter(isByHand),
      note: true,
      async send({ reference: _reference, note, ...data }) {
        await client.command('account.settle', { ...data, customerId, ...(note && { note }) })
        const row = findById(client.state.accountPayments, data.id)
        const change = row?.change ? ` · ${t('checkout.doneChange', { change: money(row.change) })}` : ''
        finishSheet(client, `${t('account.settled', { amount: money(data.amount) })}${change}`)
        await showReceipt(data.id)
      },
    })
  }

  function receive(amount: number): void {
    if (!open) return
    open.received = amount
    write('received', amount)
    paint()
  }

  const actions: ActionTable = {
    'settle-exact': () => receive(open?.amount ?? 0),
    'settle-note': ({ dataset }) => receive(Number(dataset.id)),
  }
  return { settleAccount, settleCustomer, actions }
}

export type SettleSheet = ReturnType<typeof createSettleSheet>
