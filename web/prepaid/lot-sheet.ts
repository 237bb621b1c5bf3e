/*
 * Opens the sheet that corrects a single prepaid lot and sends the changes as one `value.adjust`
 * command. The lot is read from the state when the sheet opens, and its account decides how the
 * command names the holder. Fields left empty are left out of the command.
 */
import { endOfDay } from '../../shared/core/business-day.ts'
import { rowById } from '../../shared/core/row-index.ts'
import { findById } from '../../shared/core/validate.ts'
import { accountLabel } from '../../shared/prepaid/report.ts'
import { accountCustomerId } from '../../shared/value/account.ts'
import { accountCode } from '../../shared/value/cards.ts'
import { prepaidLots } from '../../shared/value/lots.ts'
import { canRefund } from '../client/can-refund.ts'
import type { Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { t } from '../i18n.ts'
import { requiredText } from '../shell/form-check.ts'
import { reasonField } from '../shell/reason.ts'
import { field } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { html } from '../ui/html.ts'
import { headlineAmount } from '../ui/money-sheet.ts'
import { SIGNED_OPTIONS } from '../ui/number-field.ts'

/** Corrects the amount, the uses or the expiry of one lot. */

type LotClient = Pick<Client, 'state' | 'money' | 'now' | 'can' | 'role' | 'uid' | 'command' | OpensSheets>

/** Members that name the holder in a command. */
function holderData(account: string) {
  // Tried in order: the customer of the account, the code of a card, then the bare account id.
  // Exactly one member comes back.
  const [customerId, code] = [accountCustomerId(account), accountCode(account)]
  if (customerId !== null) return { customerId }
  return code === null ? { accountId: account } : { code }
}

export function createLotSheet(client: LotClient) {
  return function openLotSheet(lotId: string): void {
    const lot = prepaidLots(client.state, { at: client.now() }).find((row) => row.lotId === lotId)
    // Throws before anything is shown, with the same message for an unknown lot as for a missing
    // right.
    if (!lot || !canRefund(client)) throw new Error(t('auth.ownerOnly'))
    // Compares with `undefined`, so a card whose units are 0 still counts as a punch card and
    // keeps its units field.
    const isPunchCard = lot.units !== undefined
    const label = accountLabel(client.state, lot.account).replace('card:', '')
    const notes = [isPunchCard && t('prepaid.unitsLeft', { count: lot.remainingUnits ?? 0 })]
    const figure = headlineAmount({ label, amount: client.money(lot.remaining), notes })
    // A correction can go either way, so the amount and the units both accept a minus.
    const unitOptions = { ...SIGNED_OPTIONS, full: true, step: 1 }
    const amountOptions = { ...unitOptions, help: t('prepaid.adjust.amountHelp') }
    const amountField = field('amount', t('prepaid.adjust.amount'), '', 'number', amountOptions)
    const unitsField = isPunchCard && field('units', t('prepaid.adjust.units'), '', 'number', unitOptions)
    const expiryOptions = { full: true, help: t('prepaid.adjust.expiryHelp') }
    const expiryField = field('expiresAt', t('prepaid.adjust.expiry'), '', 'date', expiryOptions)
    const topUp = rowById(client.state.valueReceipts, lotId)
    // All three must hold: the lot comes from a top-up, at least part of it was paid in cash, and
    // the shift that took it is still open. A transfer or a closed shift shows no help.
    const isInOpenDrawer =
      topUp?.type === 'PREPAID_ISSUE' &&
      topUp.payments.some(({ type }) => type === 'cash') &&
      findById(client.state.shifts, topUp.shiftId)?.status === 'open'
    const drawerHelp = isInOpenDrawer && html`<p class="muted">${t('prepaid.adjust.drawerHelp')}</p>`
    const body = html`${figure}${amountField}${drawerHelp}${unitsField}${expiryField}${reasonField(t('prepaid.adjust.reason'))}`

    async function submit(form: HTMLFormElement): Promise<void> {
      const reason = requiredText(form, 'reason', 'value.reasonRequired')
      // Kept as text, because an empty string means that nothing was entered, whereas a typed `0`
      // is truthy and is sent as the number 0.
      const [amount, units, day] = ['amount', 'units', 'expiresAt'].map((name) => formText(form, name))
      if (!amount && !units && !day) throw new Error(t('prepaid.adjust.nothing'))
      // Typing only -5000 sends `amount: -5000` without `units` or `expiresAt`. The `?.` on the
      // lot is for the type checker, which doesn't carry the check above into a nested function
      // declaration.
      await client.command('value.adjust', {
        id: client.uid(),
        lotId,
        reason,
        ...holderData(lot?.account ?? ''),
        ...(amount && { amount: Number(amount) }),
        ...(units && { units: Number(units) }),
        ...(day && { expiresAt: endOfDay(day) }),
      })
      finishSheet(client, t('prepaid.adjust.done'))
    }
    client.showModal(t('prepaid.adjust.title'), body, submit, {
      cta: true,
      submit: t('prepaid.adjust.submit'),
      name: 'prepaid-adjust',
    })
  }
}
