/*
 * Builds the markup for an order's outside reference and for the list of payments already made on
 * a ticket. Both functions work from their arguments alone: the texts, the money format and the
 * right to refund come in with the call. Each returns false in place of markup when there is
 * nothing to show.
 */
import { typeNeedsRef } from '../../shared/sale/payment-rules.ts'
import type { TicketPart } from '../../shared/tickets/rows.ts'
import type { Client } from '../app/client.ts'
import { field, fieldGroup } from '../ui/fields.ts'
import { html, type Markup } from '../ui/html.ts'
import { payIcon } from '../ui/icons.ts'
import { listGroup, listRow, textButton } from '../ui/kit.ts'
import type { PaySession } from './pay-session.ts'

type Texts = Pick<Client, 't'>
type MoneyTexts = Pick<Client, 't' | 'money'>

/** The number by which a delivery platform knows the order. */
export function externalRefField(
  { orderType, externalRef }: Pick<PaySession, 'orderType' | 'externalRef'>,
  { t }: Texts,
): Markup | false {
  // An empty name falls through to the key as well, and a missing order type gives an empty
  // string.
  const name = orderType?.name || orderType?.key || ''
  return (
    typeNeedsRef(orderType) &&
    field('externalRef', t('orderType.externalRef', { name }), externalRef, 'text', {
      required: true,
      full: true,
      autocomplete: 'off',
      help: t('orderType.externalRefHint'),
      className: 'pay-external-ref',
    })
  )
}

export interface PartTexts extends MoneyTexts {
  /** The method's name today, else the one the part recorded. */
  methodName(id: string, recorded: string): string
  time(instant: string): string
  canRefund: boolean
}

export function ticketPartsHTML(parts: readonly TicketPart[], texts: PartTexts): Markup | false {
  const { t, money, methodName, time, canRefund } = texts
  // Empty pieces are dropped before joining, so a part without a payer, or with a tip of 0, leaves
  // no stray separator.
  const row = ({ id, methodId, name, type, payer, at, amount, tip }: TicketPart) =>
    listRow({
      leading: payIcon(type),
      title: [methodName(methodId, name), payer].filter(Boolean).join(' · '),
      subtitle: [time(at), tip && `${t('tip.label')} ${money(tip)}`].filter(Boolean).join(' · '),
      trailing: html`<b class="amount">${money(amount)}</b>${
        canRefund && textButton(t('ticketPay.refund'), 'ticket-part-refund', { id, small: true })
      }`,
      attrs: { 'data-part': id },
    })
  // Without parts the result is false, so no title stands over an empty list.
  return parts.length > 0 && fieldGroup(t('ticketPay.parts'), listGroup(parts.map(row)))
}
