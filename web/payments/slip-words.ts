import type { ClientCommand } from '../../shared/state/command.ts'
import type { State } from '../../shared/state/model.ts'
import { slipLike } from '../../shared/tickets/same-slip.ts'
import { t } from '../i18n.ts'

/** Where another slip of the same table may be this one: nobody hands out its money before they have looked at both. */
export function compareText(state: State, command: Pick<ClientCommand, 'id' | 'type' | 'data'>): string {
  const like = slipLike(state, command)
  if (!like) return ''
  const { here, there } = like
  const [one, other] = [here, there].map(({ reference }) => reference || t('slips.noNumber'))
  const where = there.number ? t('slips.onReceipt', { number: there.number }) : t('slips.atTable')
  return t('slips.compare', { where, there: other, here: one })
}
