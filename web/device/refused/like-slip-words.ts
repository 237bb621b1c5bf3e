import type { Came, LikeSlip } from '../../../shared/payments/rows.ts'
import type { State } from '../../../shared/state/model.ts'
import { similarSlip } from '../../../shared/tickets/same-slip.ts'
import { t } from '../../i18n.ts'
import type { RejectedRow } from '../envelope.ts'
import { restOf, totalOf } from './like-slip.ts'
import { cameHere } from './refused-money.ts'

/** Another slip of the same table may be this one: nobody hands out its money before they have looked at both. */
export function slipsText({ here, there, number }: LikeSlip): string {
  const [one, other] = [here, there].map((reference) => reference || t('slips.noNumber'))
  const where = number ? t('slips.onReceipt', { number }) : t('slips.atTable')
  return t('slips.compare', { where, there: other, here: one })
}

/** Beside a payment that is about to count. */
export const bookedText = ({ there }: LikeSlip): string =>
  t('slips.bookedSince', { there: there || t('slips.noNumber') })

export const restText = (rest: readonly Came[], money: (amount: number) => string): string =>
  rest.length ? t('slips.onlyRest', { amount: money(totalOf(rest)) }) : ''

/** The same in the list of refusals, where somebody can say that they are one. */
export function compareText(state: State, row: RejectedRow, money: (amount: number) => string): string {
  const like = similarSlip(state, row.command)
  return like ? `${slipsText(like)} ${restText(restOf(cameHere(state, row), like), money) || t('slips.areOne')}` : ''
}
