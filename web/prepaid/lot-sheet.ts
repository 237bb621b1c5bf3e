import { endOfDay } from '../../shared/core/business-day.ts'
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

/** Puts one lot right: its amount, its uses or its last day, and why. */

type LotClient = Pick<Client, 'state' | 'money' | 'now' | 'can' | 'role' | 'uid' | 'command' | OpensSheets>

/** How a command names whoever holds it. */
function holderOf(account: string) {
  const [customerId, code] = [accountCustomerId(account), accountCode(account)]
  if (customerId !== null) return { customerId }
  return code === null ? { accountId: account } : { code }
}

export function createLotSheet(client: LotClient) {
  return function open(lotId: string): void {
    const lot = prepaidLots(client.state, { at: client.now() }).find((row) => row.lotId === lotId)
    if (!lot || !canRefund(client)) throw new Error(t('auth.ownerOnly'))
    const isCard = lot.units !== undefined
    const label = accountLabel(client.state, lot.account).replace('card:', '')
    const notes = [isCard && t('prepaid.unitsLeft', { count: lot.remainingUnits ?? 0 })]
    const left = headlineAmount({ label, amount: client.money(lot.remaining), notes })
    const whole = { full: true, step: 1 }
    const signed = { ...whole, help: t('prepaid.adjust.amountHelp') }
    const more = field('amount', t('prepaid.adjust.amount'), '', 'number', signed)
    const uses = isCard && field('units', t('prepaid.adjust.units'), '', 'number', whole)
    const optional = { full: true, help: t('prepaid.adjust.expiryHelp') }
    const end = field('expiresAt', t('prepaid.adjust.expiry'), '', 'date', optional)
    const body = html`${left}${more}${uses}${end}${reasonField(t('prepaid.adjust.reason'))}`

    async function submit(form: HTMLFormElement): Promise<void> {
      const reason = requiredText(form, 'reason', 'value.reasonRequired')
      const [amount, units, day] = ['amount', 'units', 'expiresAt'].map((name) => formText(form, name))
      if (!amount && !units && !day) throw new Error(t('prepaid.adjust.nothing'))
      await client.command('value.adjust', {
        id: client.uid(),
        lotId,
        reason,
        ...holderOf(lot?.account ?? ''),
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
