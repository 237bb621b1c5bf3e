/*
 * Turns reviewed payments into markup: a row for each payment, and a list of totals by method. The
 * customer section joins both, and replaces each `name` with the method's display name first,
 * because the row and totals functions print `name` as they get it.
 */
import { valueById } from '../../shared/core/validate.ts'
import { customerPaymentReview, type MethodTotal, type ReviewRow } from '../../shared/payments/review.ts'
import type { Client } from '../client/client.ts'
import { formatDate, type TextKey, type TextParams, t } from '../i18n.ts'
import { type Content, classes, html, type Markup } from '../ui/html.ts'
import { listGroup, listRow } from '../ui/kit.ts'
import { methodName } from '../ui/method-name.ts'
import { tag } from '../ui/states.ts'

/** Payments as listed on the review page and for a customer. */

const NEWEST = 25

export const reviewText = (key: string, params?: TextParams) => t(`payrev.${key}` as TextKey, params)

export function reviewedPayment(row: ReviewRow, money: Client['money']): Markup {
  // Only an undefined `payer` falls back to `number`; an empty one stays empty.
  const { saleId, number, payer = number, name, at, label, tags, amount, photos, missing, status } = row
  // `missing` wins over the photo count, and a payment with neither gets no chip.
  const chip = missing
    ? tag(reviewText('missingChip'), 'orange')
    : photos > 0 && tag(reviewText('photos', { n: photos, count: photos }))
  return listRow({
    title: html`${payer} <span class="payment-method">· ${name}</span>`,
    subtitle: [formatDate(at), label, tags.join(', ')].filter(Boolean).join(' · '),
    trailing: html`<span class="payment-end"><b class="amount">${money(amount)}</b><span>${chip}${status !== 'ok' && tag(reviewText(status))}</span></span>`,
    action: 'receipt',
    id: saleId,
    className: classes('payment-line', missing && 'is-missing', status === 'voided' && 'is-voided'),
  })
}

export function totalsList(totals: readonly MethodTotal[], money: Client['money']): Markup {
  // Bars are measured against the first total, so the largest must come first: 200 and 50 give
  // shares of 1.00 and 0.25. The fallback to 1 avoids dividing by zero, and a negative total gets
  // a bar of 0.
  const highest = totals[0]?.total || 1
  const line = ({ name, count, total }: MethodTotal) =>
    listRow({
      title: name,
      subtitle: html`${reviewText('count', { count })}<i class="share-line" style="--share:${Math.max(0, total / highest).toFixed(2)}"></i>`,
      trailing: money(total),
    })
  return html`<section class="panel method-totals"><h2>${reviewText('totals')}</h2>${listGroup(totals.map(line), 'ranked')}</section>`
}

export function customerPaymentsSection(
  { state, money }: Pick<Client, 'state' | 'money'>,
  customerId: string,
): Content {
  const { rows, totals } = customerPaymentReview(state, customerId)
  if (!rows.length) return false
  const withMethodName = <Row extends MethodTotal | ReviewRow>(row: Row): Row => ({
    ...row,
    name: methodName(state, row),
  })
  // Keeps the first 25 rows, so these are the newest only if the rows come latest first. The count
  // in the summary still covers all rows.
  const newest = rows.slice(0, NEWEST).map((row) => reviewedPayment(withMethodName(row), money))
  // No totals unless this device has all receipts: sums of some would look like those of all.
  const isComplete = !valueById(state.history?.bought, customerId)?.count
  return html`<details class="fold"><summary>${reviewText('customer.title')}${isComplete && ` · ${rows.length}`}</summary>${isComplete && totalsList(totals.map(withMethodName), money)}${listGroup(newest)}</details>`
}
