/*
 * Opens the sheet that makes a settled amount owed again, and sends the `account.unsettle`
 * command. The actions pick the payments that still have something left and hand them to one
 * sheet, which keeps its id, account and debtor name for as long as it is open. Each input redraws
 * the figures from the form and the current state. Submitting syncs first, checks the amount
 * against what is left by then, and only after the command succeeds closes the sheet and shows the
 * receipt.
 */
import { openSettlements, settlementRemaining, settlementRowRemaining } from '../../shared/accounts/open-settlements.ts'
import { findById } from '../../shared/core/validate.ts'
import { canPayOut } from '../../shared/sale/payment-rules.ts'
import { receivableBalance, type Settlement, settledAccount, settlementById } from '../../shared/value/ledger.ts'
import type { ActionTable, Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { receiptShift } from '../client/money-shift.ts'
import { otherShopName } from '../client/other-shop.ts'
import { type SyncingClient, syncBriefly } from '../client/sync-briefly.ts'
import { formatDate, t } from '../i18n.ts'
import { FieldError, requiredText } from '../shell/form-check.ts'
import { reasonField } from '../shell/reason.ts'
import { field } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { fill, html, type Markup } from '../ui/html.ts'
import { summaryRow } from '../ui/kit.ts'
import { methodName } from '../ui/method-name.ts'
import { headlineAmount } from '../ui/money-sheet.ts'
import { staffName } from '../ui/staff-name.ts'
import { setSubmitAmount } from '../ui/submit-amount.ts'

/** Takes back a payment that was recorded too high or for the wrong account: all or part of it is owed again. */

type UnsettleClient = SyncingClient &
  Pick<Client, 'state' | 'page' | 'command' | 'canView' | 'money' | 'uid' | 'currentShift' | OpensSheets>

/** Choice of no payment method: the money was never received, so none is handed out. */
const NEVER_CAME = ''

/** The field starts empty, since a part of the amount is as likely as the whole. */
function enterWhole(button: HTMLElement): void {
  // Here `data-id` holds the amount, not an id. Setting a value from code fires no event, so a
  // bubbling `input` is sent by hand; without it the balance and the submit button would keep the
  // old amount.
  const field = button.closest('form')?.querySelector<HTMLInputElement>('[name="amount"]')
  if (!field) return
  field.value = button.dataset.id ?? ''
  field.dispatchEvent(new Event('input', { bubbles: true }))
}

export function createUnsettleSheet(
  client: UnsettleClient,
  { document, showReceipt }: { document: Document; showReceipt(id: string): unknown },
) {
  const { money } = client
  // Looks the amount up in the current state on each call, so it follows a sync even though the
  // rows were picked when the sheet opened.
  const remainingAmount = ({ id }: Settlement) => settlementRemaining(client.state, id)

  const paymentLabel = (row: Settlement): string => {
    // The set drops repeats: a payment split into cash, cash and card reads as cash + card.
    const methods = [...new Set(row.payments.map((payment) => methodName(client.state, payment)))]
    return [money(remainingAmount(row)), formatDate(row.at), methods.join(' + ')].join(' · ')
  }

  /** Names the drawer whose expected cash changes. */
  function drawerText({ shiftId, storeId }: Settlement, methodId: string): string {
    // Money that never came changes the shift that recorded the payment. Money handed out now
    // changes the current shift, and only if the payment belongs to the active store. Without such
    // a shift the text is empty, and a shift that is no longer open gets the wording for a counted
    // drawer.
    const paymentShift = findById(client.state.shifts, shiftId)
    const currentShift = storeId === client.page.activeStore ? client.currentShift() : undefined
    const shift = methodId === NEVER_CAME ? paymentShift : currentShift
    if (!shift) return ''
    if (shift.status !== 'open') return t('unsettle.counted')
    return t('unsettle.drawer', { name: staffName(client.state, shift.staffId) })
  }

  function openSheet(payments: readonly Settlement[]): void {
    const [first] = payments
    if (!first) throw new Error(t('error.SETTLEMENT_TAKEN_BACK'))
    // Made once for each opened sheet, so submitting again after a failed attempt sends the same
    // id.
    const id = client.uid()
    const accountId = settledAccount(first) ?? ''
    const debtorName = ('accountName' in first && first.accountName) || first.customerName
    // A single payment has no select in the form, so the lookup falls back to the first row.
    const chosenPayment = (form: HTMLFormElement) => findById(payments, formText(form, 'saleId')) ?? first
    // Empty or unreadable input becomes 0, which the preview accepts and `submit` refuses.
    const typedAmount = (form: HTMLFormElement) => Number(formText(form, 'amount')) || 0
    const methodOptions = [
      { id: NEVER_CAME, name: t('unsettle.neverCame') },
      ...client.state.paymentMethods
        .filter((method) => method.active !== false && canPayOut(method))
        .map((method) => ({ id: method.id, name: t('unsettle.handOut', { name: method.name }) })),
    ]

    const paymentFigure = (row: Settlement): Markup =>
      headlineAmount({ label: `${debtorName} · ${formatDate(row.at)}`, amount: money(remainingAmount(row)) })
    const wholeButton = (row: Settlement): Markup => {
      const amount = remainingAmount(row)
      return html`<div class="quick-amounts wrap"><button type="button" data-action="unsettle-whole" data-id="${amount}"><small>${t('unsettle.whole')}</small> <span class="amount">${money(amount)}</span></button></div>`
    }

    function updateForm(form: HTMLFormElement | null): void {
      if (!form) return
      // The preview adds no more than this row's own remaining share. With a balance of 20,000, a
      // share of 30,000 and 50,000 typed, it shows 50,000, not 70,000.
      const [row, amount] = [chosenPayment(form), typedAmount(form)]
      const fillSection = (name: string, markup: Markup) => {
        const section = form.querySelector(`[data-unsettle="${name}"]`)
        if (section) fill(section, markup)
      }
      // If the payment was for a group, its other accounts owe the rest.
      const newBalance = money(
        receivableBalance(client.state, accountId) + Math.min(amount, settlementRowRemaining(client.state, row)),
      )
      const drawer = drawerText(row, formText(form, 'methodId'))
      fillSection('paid', paymentFigure(row))
      fillSection('whole', wholeButton(row))
      fillSection(
        'sums',
        html`${summaryRow(t('unsettle.owes', { name: debtorName }), newBalance, 'total')}${drawer && html`<p class="muted">${drawer}</p>`}`,
      )
      setSubmitAmount(form, amount > 0 ? money(amount) : '')
    }

    async function submit(form: HTMLFormElement): Promise<void> {
      // Read before the wait for the sync, so typing during it doesn't change what is sent.
      const [row, amount, methodId] = [chosenPayment(form), typedAmount(form), formText(form, 'methodId')]
      // Another till may have taken it back meanwhile.
      await syncBriefly(client)
      // Must come after the sync, since the limit may have dropped. With 30,000 left, 1 to 30,000
      // pass, while 0, 0.5 and 30,001 fail; with nothing left, every amount fails. The form is
      // redrawn first, so its figures agree with the message.
      if (!Number.isInteger(amount) || amount < 1 || amount > remainingAmount(row)) {
        updateForm(form)
        throw new FieldError('amount', t('unsettle.most', { amount: money(remainingAmount(row)) }))
      }
      const reason = requiredText(form, 'reason', 'accounts.reasonRequired')
      // Stays `false` if the money never came; spreading that adds nothing, and the command then
      // carries no payments.
      const payoutData = methodId !== NEVER_CAME && {
        payments: [{ methodId, amount }],
        ...receiptShift(client, row),
      }
      await client.command('account.unsettle', { id, saleId: row.id, amount, reason, ...payoutData })
      finishSheet(client, t('unsettle.done', { amount: money(amount), name: debtorName }))
      await showReceipt(row.id)
    }

    const options = payments.map((row) => ({ id: row.id, name: paymentLabel(row) }))
    // With several payments the select already names each one. The `paid` section then doesn't
    // exist, and `updateForm` skips it.
    const paymentField =
      payments.length > 1
        ? field('saleId', t('unsettle.which'), first.id, 'select', { full: true, options })
        : html`<div data-unsettle="paid">${paymentFigure(first)}</div>`
    const amount = field('amount', t('unsettle.amount'), '', 'number', { min: 1, required: true, full: true })
    const methodField = field('methodId', t('unsettle.money'), NEVER_CAME, 'select', {
      full: true,
      help: t('unsettle.moneyHelp'),
      options: methodOptions,
    })
    const body = html`${paymentField}<div data-unsettle="whole">${wholeButton(first)}</div>${amount}${methodField}${reasonField(t('accounts.reason'))}<div data-unsettle="sums" role="status"></div>`
    client.showModal(t('unsettle.title'), body, submit, {
      cta: true,
      danger: true,
      submit: t('unsettle.submit'),
      name: 'unsettle',
      input: [{ on: '[name]', run: ({ form }) => updateForm(form) }],
    })
    // Needs the form in the document, so it runs after `showModal`. It fills the sums, which start
    // out empty.
    updateForm(document.querySelector('#modal-form'))
  }

  const actions: ActionTable = {
    unsettle({ dataset }) {
      // A payment that is unknown or fully taken back becomes an empty list, which `openSheet`
      // answers with an error.
      const row = settlementById(client.state, dataset.id)
      openSheet(row && remainingAmount(row) > 0 ? [row] : [])
    },
    'unsettle-account': ({ dataset }) =>
      openSheet(openSettlements(client.state, dataset.id ?? '').filter((row) => !otherShopName(client, row))),
    'unsettle-whole': enterWhole,
  }
  return { actions }
}
