/*
 * Renders what a customer has with the shop (unspent deposits, open prepaid lots, unpaid dues) and
 * runs the sheets that take money for it or give it back. The markup of `valueSection` and
 * `restNotice` carries action names and ids, which lead back into the `actions` table. An action
 * looks its record up again in `client.state`, so nothing is kept here between a render and a tap.
 * A sheet checks its form, sends one command, hands over to `finishSheet` and then returns to the
 * screen that it was opened from.
 */
import { accountHolder } from '../../shared/accounts/folios.ts'
import { endOfDay } from '../../shared/core/business-day.ts'
import { compareStrings } from '../../shared/core/groups.ts'
import { sum } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import type { ReceiptRecord } from '../../shared/documents/source.ts'
import { isByHand } from '../../shared/sale/payment-rules.ts'
import { customerAccountId, findAccount } from '../../shared/value/account.ts'
import { deposits, findDeposit, type HeldDeposit } from '../../shared/value/deposits.ts'
import { accountDuesOf } from '../../shared/value/dues.ts'
import { accountMembers, customerPrepaid } from '../../shared/value/lots.ts'
import { engagementDeposits } from '../../shared/value/orders.ts'
import { PREPAID_METHOD_ID } from '../../shared/value/payments.ts'
import type { PrepaidLot } from '../../shared/value/rows.ts'
import { canRefund } from '../client/can-refund.ts'
import type { ActionTable, Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { requireOpenShift, requireSyncedShift } from '../client/money-shift.ts'
import { type SyncingClient, syncBriefly } from '../client/sync-briefly.ts'
import { formatDate, t } from '../i18n.ts'
import { FieldError, requiredText } from '../shell/form-check.ts'
import { reasonField } from '../shell/reason.ts'
import { colleagueDrawer } from '../ui/colleague-drawer.ts'
import { field, textField } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { type Content, html, type Markup } from '../ui/html.ts'
import { ghost, listGroup, listRow, textButton } from '../ui/kit.ts'
import { methodChoice } from '../ui/method-choice.ts'
import { headlineAmount } from '../ui/money-sheet.ts'
import { notice, tag } from '../ui/states.ts'
import { typedAmountListener } from '../ui/submit-amount.ts'
import { createSubmitTotal } from '../ui/submit-total.ts'
import { createLotSheet } from './lot-sheet.ts'
import { dayAndYear, lotName } from './value-words.ts'

/** Deposits, balances and passes of a customer, and the sheets that take money for them or give it back. */

type ValueClient = SyncingClient &
  Pick<
    Client,
    'state' | 'page' | 'money' | 'now' | 'can' | 'actor' | 'role' | 'command' | 'uid' | 'currentShift' | OpensSheets
  >

const MAX_REFERENCE = 120

/**
 * Ways back after a sheet is done. A deposit refund calls exactly one of them: the customer by
 * default, the check-out or the receipt if the refund began there.
 */
interface ValueDeps {
  reopenCustomer(customerId: string): unknown
  reopenCheckOut(folioId: string): unknown
  backToReceipt(saleId: string): unknown
}

export function createCustomerValue(client: ValueClient, { reopenCustomer, reopenCheckOut, backToReceipt }: ValueDeps) {
  const { money } = client
  const openLotSheet = createLotSheet(client)
  // Deposits with money left, oldest first. The order matters beyond the display, because
  // `openGuestRefundSheet` takes the first entry as the one to give back. `filter` makes a new
  // array, so the sort doesn't reorder the list that `deposits` returned.
  const remainingDeposits = (customerId: string) =>
    deposits(client.state, { customerId })
      .filter(({ remaining }) => remaining > 0)
      .sort((a, b) => compareStrings(a.at, b.at))

  // ---------- balances ----------

  const depositRow = ({ id, reference, at, amount, remaining }: HeldDeposit): Markup =>
    listRow({
      title: reference || t('value.deposit'),
      subtitle: t('value.depositOf', { date: formatDate(at), amount: money(amount) }),
      trailing: html`<span class="amount" data-deposit-left="${id}">${money(remaining)}</span>`,
      ...(canRefund(client) && { action: 'deposit-refund', id }),
    })

  // An expired lot keeps its row and its amount, but loses the `is-credit` class and gets another
  // subtitle. A lot without `expiresAt` leaves `until` falsy, which selects the text for no
  // expiry. The row can be tapped only by a user who may refund.
  function lotRow(lot: PrepaidLot): Markup {
    const { lotId, expiresAt, expired, remaining } = lot
    const until = expiresAt && t(expired ? 'value.expired' : 'value.expires', { date: dayAndYear(expiresAt) })
    return listRow({
      title: lotName(lot),
      subtitle: until || t('value.noExpiry'),
      trailing: html`<span class="amount${!expired && ' is-credit'}" data-lot="${lotId}">${money(remaining)}</span>`,
      ...(canRefund(client) && { action: 'prepaid-adjust', id: lotId }),
    })
  }

  // `flatMap` filters and maps in one pass: a settled row returns an empty array and vanishes, any
  // other returns a single row. With 30,000 left and 3 days overdue the tag is orange and the
  // subtitle names the days; with 0 days it is a plain tag with the due date.
  function dueRows(customerId: string): Markup[] {
    const { rows } = accountDuesOf(client.state, customerAccountId(customerId), client.now())
    return rows.flatMap(({ saleId, number, dueAt, remaining, overdueDays: days }) => {
      if (remaining <= 0) return []
      const date = dayAndYear(dueAt)
      return listRow({
        title: number ?? t('value.receivable'),
        subtitle: days > 0 ? t('value.overdue', { date, days }) : t('value.due', { date }),
        trailing: html`<span data-due="${saleId}">${tag(money(remaining), days > 0 ? 'orange' : undefined)}</span>`,
      })
    })
  }

  // Gives a list of one row or none, so that the caller can spread it. An account member without a
  // customer record or without a name is skipped, since `|| []` adds nothing to the names.
  function memberRow(customerId: string): Markup[] {
    const names = accountMembers(client.state, customerAccountId(customerId)).flatMap(
      (id) => findById(client.state.customers, id)?.name || [],
    )
    return names.length ? [listRow({ title: t('prepaid.members'), subtitle: names.join(', ') })] : []
  }

  // A user who may settle accounts gets the section even without rows, because its buttons are the
  // way to take a first deposit. Any other user gets an empty string when there is nothing to
  // list.
  function valueSection(customerId: string): Content {
    const customerDeposits = remainingDeposits(customerId)
    const { balance, lots } = customerPrepaid(client.state, customerId, client.now())
    // Units decide if the lot has them, money only if it doesn't. A lot with 0 units and 5,000
    // left is hidden, since `0 ?? 5000` stays 0; with `||` it would count as open.
    const openLots = lots.filter(({ remaining, remainingUnits }) => (remainingUnits ?? remaining) > 0)
    const rows = [
      ...customerDeposits.map(depositRow),
      ...openLots.map(lotRow),
      ...dueRows(customerId),
      ...memberRow(customerId),
    ]
    const canTake = client.can('account.settle')
    if (!rows.length && !canTake) return ''
    // The deposit figure is the sum of the very rows listed in the section, while the balance
    // comes from `customerPrepaid`. The dues listed below them aren't subtracted here.
    const summary = t('value.summary', {
      deposits: money(sum(customerDeposits, ({ remaining }) => remaining)),
      balance: money(balance),
    })
    const id = customerId
    // Only the top-up depends on the prepaid setting. Taking a deposit stays possible when prepaid
    // is off or was never set up.
    const topUpButton =
      client.state.settings.prepaid?.enabled === true && ghost(t('value.topUpAction'), 'prepaid-issue', { id })
    const buttons =
      canTake &&
      html`<div class="section-actions wrap">${ghost(t('value.takeDeposit'), 'deposit-take', { id })}${topUpButton}</div>`
    return html`<section data-value-section="${id}"><h3>${t('value.title')}</h3><p class="muted">${summary}</p>${rows.length > 0 && listGroup(rows)}${buttons}</section>`
  }

  // Serves both the notice and the refund sheet, so the two agree on which deposits still have a
  // rest.
  const orderDeposits = (engagementId: string) =>
    engagementDeposits(client.state, engagementId).filter(({ remaining }) => remaining > 0)

  /** Warns of a deposit that wasn't used up when its order was handed over: no other sale can use it. */
  function restNotice({ id, type, engagementId }: ReceiptRecord): Content {
    // A refund receipt and a sale without an engagement count as 0 and show no notice. The rests
    // of several deposits are added up, so 20,000 and 5,000 show as 25,000, whereas the button
    // opens the sheet for the first of them only.
    const remaining =
      type === 'REFUND' || !engagementId ? 0 : sum(orderDeposits(engagementId), ({ remaining }) => remaining)
    if (!remaining) return ''
    // The button carries the id of the receipt, not of a deposit; `openOrderRefundSheet` finds the
    // deposit from it. A user who may not refund gets no button and, through the falsy `actions`,
    // the other text.
    const actions = canRefund(client) && textButton(t('value.restReturn'), 'deposit-rest', { id, small: true })
    const text = t(actions ? 'value.restLeft' : 'value.restAsk', { amount: money(remaining) })
    return notice(text, 'warn', { actions })
  }

  // ---------- money in ----------

  interface TakeOptions {
    /**
     * Sent by `submit`, and also used as the name of the modal.
     */
    command: 'deposit.take' | 'prepaid.issue'
    title: string
    submit: string
    extraFields: Markup
    /** Reads `extraFields`. */
    read(form: HTMLFormElement): object
    /**
     * Receives the amount as `money` has formatted it, not the number.
     */
    doneText(amount: string): string
  }

  // `Number('')` would be 0, so an empty field is turned into NaN on purpose. NaN fails
  // `Number.isInteger` in both submit functions, which then refuse the form.
  const typedAmount = (form: HTMLFormElement) => Number(formText(form, 'amount') || Number.NaN)

  // The frame that deposits and top-ups share; `options` brings the command, the words and the one
  // field that differs, with its reader. An unknown customer opens nothing. Without a payment
  // method that is taken by hand it throws before any sheet appears.
  function openTakeSheet(customerId: string, options: TakeOptions): void {
    const customer = findById(client.state.customers, customerId)
    if (!customer) return
    const methods = client.state.paymentMethods.filter(isByHand)
    if (!methods.length) throw new Error(t('checkout.noMethod'))
    // Made when the sheet opens, not on submit, so a second try from the same sheet sends the same
    // id as the first.
    const id = client.uid()
    const amount = field('amount', t('value.amount'), '', 'number', { min: 1, required: true, full: true })
    const note = field('note', t('common.note'), '', 'textarea', { full: true })
    const body = html`<p class="muted">${customer.name}</p>${amount}${methodChoice('methodId', methods)}${colleagueDrawer(client)}${options.extraFields}${note}`
    async function submit(form: HTMLFormElement): Promise<void> {
      const amount = typedAmount(form)
      // Runs before the shift is asked for, so a mistyped amount is refused without a wait. The
      // error names the field it belongs to.
      if (!Number.isInteger(amount) || amount < 1) throw new FieldError('amount', t('checkout.positive'))
      const note = formText(form, 'note')
      const shiftId = await requireSyncedShift(client)
      // A single payment covers the whole amount, so the two figures can't drift apart. An empty
      // note leaves its key out. The members from `options.read` come last and must not reuse a
      // name above, or they would overwrite it.
      await client.command(options.command, {
        id,
        customerId,
        amount,
        payments: [{ methodId: formText(form, 'methodId'), amount }],
        storeId: client.page.activeStore,
        shiftId,
        ...(note && { note }),
        ...options.read(form),
      })
      finishSheet(client, options.doneText(money(amount)))
      reopenCustomer(customerId)
    }
    client.showModal(options.title, body, submit, {
      cta: true,
      submit: options.submit,
      name: options.command,
      input: createSubmitTotal(() => methods, money).input,
    })
  }

  const openDepositSheet = (customerId: string) =>
    openTakeSheet(customerId, {
      command: 'deposit.take',
      title: t('value.takeDeposit'),
      submit: t('value.takeSubmit'),
      extraFields: textField('reference', t('value.reference'), '', MAX_REFERENCE, {
        placeholder: t('value.referenceHint'),
      }),
      // The reference is optional. Without one the key is left out, and the row of the deposit
      // falls back to the general word for a deposit.
      read(form) {
        const reference = formText(form, 'reference')
        return reference ? { reference } : {}
      },
      doneText: (amount) => t('value.depositTaken', { amount }),
    })

  const openTopUpSheet = (customerId: string) =>
    openTakeSheet(customerId, {
      command: 'prepaid.issue',
      title: t('value.topUpAction'),
      submit: t('value.topUpSubmit'),
      extraFields: field('expiresAt', t('value.expiresAt'), '', 'date', { full: true, help: t('value.expiresHelp') }),
      // The field holds a day, which `endOfDay` turns into the value that the command takes.
      // Without a date no `expiresAt` is sent.
      read(form) {
        const until = formText(form, 'expiresAt')
        return until ? { expiresAt: endOfDay(until) } : {}
      },
      doneText: (amount) => t('value.toppedUp', { amount }),
    })

  // ---------- money back ----------

  /** Opens the sheet that gives a deposit back: in money, or as credit that the customer spends later. */
  function giveBack(depositId: string, onDone?: () => unknown, defaultReason = ''): void {
    // Read at the tap, since the deposit may have been used up after its row was drawn. In that
    // case this throws and no sheet opens.
    const deposit = findDeposit(client.state, depositId)
    if (!deposit || deposit.remaining <= 0) throw new Error(t('error.DEPOSIT_INSUFFICIENT'))
    const { customerId, customerName, reference, remaining } = deposit
    // Credit stands last, so a money method is preselected if there is one. Without any, credit
    // becomes the default, and the list is never empty.
    const methodOptions = [
      ...client.state.paymentMethods.filter((method) => isByHand(method) && method.type !== 'qris'),
      { id: PREPAID_METHOD_ID, name: t('value.toCredit') },
    ]
    const id = client.uid()
    const figure = headlineAmount({
      label: `${customerName} · ${reference || t('value.deposit')}`,
      amount: money(remaining),
    })
    // What is left is the suggested amount as well as the upper limit. The limits of the field
    // guide the input; `submit` checks the same range itself.
    const amountOptions = { min: 1, max: remaining, required: true, full: true }
    const amountField = field('amount', t('value.amount'), remaining, 'number', amountOptions)
    const methodField = field('methodId', t('value.refundTo'), methodOptions[0]?.id, 'select', {
      full: true,
      options: methodOptions,
    })
    const body = html`${figure}${amountField}${methodField}${colleagueDrawer(client, 'refund.drawer')}${reasonField(t('value.reason'), { value: defaultReason })}`
    async function submit(form: HTMLFormElement): Promise<void> {
      const amount = typedAmount(form)
      // With 50,000 left, 1 and 50,000 pass, while 0, 50,001 and 12.5 are refused. An empty field
      // arrives as NaN and is refused too.
      if (!Number.isInteger(amount) || amount < 1 || amount > remaining) {
        throw new Error(t('error.DEPOSIT_INSUFFICIENT'))
      }
      const reason = requiredText(form, 'reason', 'value.reasonRequired')
      const methodId = formText(form, 'methodId')
      // Decides two things below: whether the command needs a shift, and which message confirms
      // it.
      const isCredit = methodId === PREPAID_METHOD_ID
      // Another till may have used the deposit meanwhile.
      await syncBriefly(client)
      // The sync has to finish first, so that the command is sent against the latest known state.
      // `requireOpenShift` runs only for a refund in money, so giving credit doesn't ask for a
      // shift.
      await client.command('deposit.refund', {
        id,
        depositId,
        amount,
        payments: [{ methodId, amount }],
        reason,
        storeId: client.page.activeStore,
        // Credit takes no money out of a drawer.
        shiftId: isCredit ? null : requireOpenShift(client),
      })
      finishSheet(client, t(isCredit ? 'value.credited' : 'value.refunded', { amount: money(amount) }))
      // Refunds that began at a check-out or a receipt go back there and skip the customer's
      // screen.
      if (onDone) onDone()
      else reopenCustomer(customerId)
    }
    client.showModal(t('value.refundTitle'), body, submit, {
      cta: true,
      submit: t('value.refundSubmit'),
      amount: money(remaining),
      name: 'deposit-refund',
      input: [typedAmountListener('amount', money)],
    })
  }

  /** For the oldest deposit of a guest who checks out. Then returns to the check-out. */
  function openGuestRefundSheet(folioId: string): void {
    const folio = findAccount(client.state, folioId)
    // The folio leads to its account, and the account to the holder whose deposits are searched.
    // One sheet handles one deposit; if nothing is left, no sheet opens.
    const [deposit] = remainingDeposits((folio && accountHolder(client.state, folio)?.id) ?? '')
    if (deposit) giveBack(deposit.id, () => reopenCheckOut(folioId))
  }

  // Goes from the receipt to its order and from there to the first deposit with a rest. Anything
  // but a `SALE` with an engagement yields no deposit, and then nothing opens. The reason is
  // filled in beforehand, but is still read from the form.
  function openOrderRefundSheet(saleId: string): void {
    const sale = findById(client.state.sales, saleId)
    const [deposit] = sale?.type === 'SALE' && sale.engagementId ? orderDeposits(sale.engagementId) : []
    if (deposit) giveBack(deposit.id, () => backToReceipt(saleId), t('value.restReason'))
  }

  // The keys must match the action names in the markup. What `dataset.id` means depends on the
  // action: a customer for the first two, then a lot, a deposit, a sale and a folio.
  const actions: ActionTable = {
    'deposit-take': ({ dataset }) => openDepositSheet(dataset.id ?? ''),
    'prepaid-issue': ({ dataset }) => openTopUpSheet(dataset.id ?? ''),
    'prepaid-adjust': ({ dataset }) => openLotSheet(dataset.id ?? ''),
    'deposit-refund': ({ dataset }) => giveBack(dataset.id ?? ''),
    'deposit-rest': ({ dataset }) => openOrderRefundSheet(dataset.id ?? ''),
    'tf-giveback': ({ dataset }) => openGuestRefundSheet(dataset.id ?? ''),
  }
  return { valueSection, restNotice, actions }
}
