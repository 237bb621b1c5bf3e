import type { LikeSlip } from '../../shared/payments/rows.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import type { State } from '../../shared/state/model.ts'
import { slipLike } from '../../shared/tickets/same-slip.ts'
import { t } from '../i18n.ts'

/** Another slip of the same table may be this one: nobody hands out its money before they have looked at both. */
export function slipsText({ here, there, number }: LikeSlip): string {
  const [one, other] = [here, there].map((reference) => reference || t('slips.noNumber'))
  const where = number ? t('slips.onReceipt', { number }) : t('slips.atTable')
  return t('slips.compare', { where, there: other, here: one })
}

/** The same in the list of refusals, where somebody can say that they are one. */
export function compareText(state: State, command: ClientCommand): string {
  const like = slipLike(state, command)
  return like ? `${slipsText(like)} ${t('slips.areOne')}` : ''
}
