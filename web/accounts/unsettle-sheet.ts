import { openSettlements, settlementRemaining, settlementRowRemaining } from '../../shared/accounts/open-settlements.ts'
import { findById } from '../../shared/core/validate.ts'
import { canPayOut } from '../../shared/sale/payment-rules.ts'
import { receivableBalance, type Settlement, settledAccount, settlementById } from '../../shared/value/ledger.ts'
import type { ActionTable, Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { requireOpenShift } from '../client/money-shift.ts'
import { otherShop } from '../client/other-shop.ts'
import { type SyncingClient, syncBriefly } from '../client/sync-briefly.ts'
import { formatDate, t } from '../i18n.ts'
import { FieldError, requiredText } from '../shell/form-check.ts'
import { reasonField } from '../shell/reason.ts'
import { field } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { enterFullAmount, fullAmountButton } from '../ui/full-amount.ts'
import { fill, html, type Markup } from '../ui/html.ts'
import { summaryRow } from '../ui/kit.ts'
import { methodName } from '../ui/method-name.ts'
import { headlineAmount } from '../ui/money-sheet.ts'
import { staffName } from '../ui/staff-name.ts'
import { setSubmitAmount } from '../ui/submit-amount.ts'

/** A payment of somebody's debt was typed too high, or put down to the wrong name: all or a part of it is owed again. */

type UnsettleClient = SyncingClient &
  Pick<Client, 'state' | 'page' | 'command' | 'canView' | 'money' | 'uid' | 'currentShift' | OpensSheets>

/** No money is handed out: it had never come. */
const NEVER_CAME = ''

export function createUnsettleSheet(
  client: UnsettleClient,
  { document, showReceipt }: { document: Document; showReceipt(id: string): unknown },
) {
  const { money } = client
  const leftOf = ({ id }: Settlement) => settlementRemaining(client.state, id)

  const paymentName = (row: Settlement): string => {
    const ways = [...new Set(row.payments.map((payment) => methodName(client.state, payment)))]
    return [money(leftOf(row)), formatDate(row.at), ways.join(' + ')].join(' · ')
  }

  /** Whose count changes with it. */
  function drawerText({ shiftId }: Settlement, methodId: string): string {
    const [own, now] = [findById(client.state.shifts, shiftId), client.currentShift()]
    const shift = methodId === NEVER_CAME ? own : now
    if (!shift) return ''
    if (shift.status !== 'open') return t('unsettle.counted')
    return t('unsettle.drawer', { name: staffName(client.state, shift.staffId) })
  }

  function open(payments: readonly Settlement[]): void {
    const [first] = payments
    if (!first) throw new Error(t('error.SETTLEMENT_TAKEN_BACK'))
    const id = client.uid()
    const accountId = settledAccount(first) ?? ''
    const who = ('accountName' in first && first.accountName) || first.customerName
    const chosen = (form: HTMLFormElement) => findById(payments, formText(form, 'saleId')) ?? first
    const typed = (form: HTMLFormElement) => Number(formText(form, 'amount')) || 0
    const ways = [
      { id: NEVER_CAME, name: t('unsettle.neverCame') },
      ...client.state.paymentMethods
        .filter((method) => method.active !== false && canPayOut(method))
        .map((method) => ({ id: method.id, name: t('unsettle.handOut', { name: method.name }) })),
    ]

    const paid = (row: Settlement): Markup =>
      headlineAmount({ label: `${who} · ${formatDate(row.at)}`, amount: money(leftOf(row)) })
    const whole = (row: Settlement): Markup =>
      fullAmountButton('unsettle-whole', t('unsettle.whole'), leftOf(row), money)

    function follow(form: HTMLFormElement | null): void {
      if (!form) return
      const [row, amount] = [chosen(form), typed(form)]
      const write = (name: string, markup: Markup) => {
        const place = form.querySelector(`[data-unsettle="${name}"]`)
        if (place) fill(place, markup)
      }
      // Others of a group owe the rest.
      const owes = money(
        receivableBalance(client.state, accountId) + Math.min(amount, settlementRowRemaining(client.state, row)),
      )
      const drawer = drawerText(row, formText(form, 'methodId'))
      write('paid', paid(row))
      write('whole', whole(row))
      write(
        'sums',
        html`${summaryRow(t('unsettle.owes', { name: who }), owes, 'total')}${drawer && html`<p class="muted">${drawer}</p>`}`,
      )
      setSubmitAmount(form, amount > 0 ? money(amount) : '')
    }

    async function submit(form: HTMLFormElement): Promise<void> {
      const [row, amount, methodId] = [chosen(form), typed(form), formText(form, 'methodId')]
      // Taken back at another till meanwhile, it would be handed out twice.
      await syncBriefly(client)
      if (!Number.isInteger(amount) || amount < 1 || amount > leftOf(row)) {
        follow(form)
        throw new FieldError('amount', t('unsettle.most', { amount: money(leftOf(row)) }))
      }
      const reason = requiredText(form, 'reason', 'accounts.reasonRequired')
      const handedOut = methodId !== NEVER_CAME && {
        payments: [{ methodId, amount }],
        shiftId: requireOpenShift(client),
      }
      await client.command('account.unsettle', { id, saleId: row.id, amount, reason, ...handedOut })
      finishSheet(client, t('unsettle.done', { amount: money(amount), name: who }))
      await showReceipt(row.id)
    }

    const options = payments.map((row) => ({ id: row.id, name: paymentName(row) }))
    const which =
      payments.length > 1
        ? field('saleId', t('unsettle.which'), first.id, 'select', { full: true, options })
        : html`<div data-unsettle="paid">${paid(first)}</div>`
    const amount = field('amount', t('unsettle.amount'), '', 'number', { min: 1, required: true, full: true })
    const way = field('methodId', t('unsettle.money'), NEVER_CAME, 'select', { full: true, options: ways })
    const body = html`${which}<div data-unsettle="whole">${whole(first)}</div>${amount}${way}${reasonField(t('accounts.reason'))}<div class="unsettle-sums" data-unsettle="sums" role="status"></div>`
    client.showModal(t('unsettle.title'), body, submit, {
      cta: true,
      danger: true,
      submit: t('unsettle.submit'),
      name: 'unsettle',
      input: [{ on: '[name]', run: ({ form }) => follow(form) }],
    })
    follow(document.querySelector('#modal-form'))
  }

  const actions: ActionTable = {
    unsettle({ dataset }) {
      const row = settlementById(client.state, dataset.id)
      open(row && leftOf(row) > 0 ? [row] : [])
    },
    'unsettle-account': ({ dataset }) =>
      open(openSettlements(client.state, dataset.id ?? '').filter((row) => !otherShop(client, row))),
    'unsettle-whole': enterFullAmount,
  }
  return { actions }
}
