import type { LikeSlip } from '../../shared/payments/rows.ts'
import type { State } from '../../shared/state/model.ts'
import { slipLike } from '../../shared/tickets/same-slip.ts'
import type { RejectedRow } from '../device/envelope.ts'
import { t } from '../i18n.ts'

/** Another slip of the same table may be this one: nobody hands out its money before they have looked at both. */
export function slipsText({ here, there, number }: LikeSlip): string {
  const [one, other] = [here, there].map((reference) => reference || t('slips.noNumber'))
  const where = number ? t('slips.onReceipt', { number }) : t('slips.atTable')
  return t('slips.compare', { where, there: other, here: one })
}

/** Beside a payment that is about to count. */
export const bookedText = ({ there }: LikeSlip): string =>
  t('slips.bookedSince', { there: there || t('slips.noNumber') })

/** What may be the slip of a refused payment: booked, or refused to another till. */
export const likeOf = (state: State, { command, like }: RejectedRow) => slipLike(state, command) ?? like

/** The same in the list of refusals, where somebody can say that they are one. */
export function compareText(state: State, row: RejectedRow): string {
  const like = likeOf(state, row)
  return like ? `${slipsText(like)} ${t('slips.areOne')}` : ''
}
