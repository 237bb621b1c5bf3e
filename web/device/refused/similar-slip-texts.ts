import type { MethodAmount, SimilarSlip } from '../../../shared/payments/rows.ts'
import type { State } from '../../../shared/state/model.ts'
import { similarSlip } from '../../../shared/tickets/same-slip.ts'
import { t } from '../../i18n.ts'
import type { RejectedRow } from '../envelope.ts'
import { amountsByMethod } from './refused-money.ts'
import { restOf, totalOf } from './similar-slip.ts'

/** Asks to compare two slips of the same table, which may be one, before any money is returned. */
export function slipsText({ here, there, number }: SimilarSlip): string {
  const [ownSlip, otherSlip] = [here, there].map((reference) => reference || t('slips.noNumber'))
  const where = number ? t('slips.onReceipt', { number }) : t('slips.atTable')
  return t('slips.compare', { where, there: otherSlip, here: ownSlip })
}

/** Shown beside a payment that is about to be booked. */
export const bookedText = ({ there }: SimilarSlip): string =>
  t('slips.bookedSince', { there: there || t('slips.noNumber') })

export const restText = (rest: readonly MethodAmount[], money: (amount: number) => string): string =>
  rest.length ? t('slips.onlyRest', { amount: money(totalOf(rest)) }) : ''

/** For the list of refusals, where somebody can confirm that both slips are one. */
export function compareText(state: State, row: RejectedRow, money: (amount: number) => string): string {
  const similar = similarSlip(state, row.command)
  return similar
    ? `${slipsText(similar)} ${restText(restOf(amountsByMethod(state, row), similar), money) || t('slips.areOne')}`
    : ''
}
