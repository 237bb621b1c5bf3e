import { staffInStore } from '../../shared/access/write-stores.ts'
import { findById } from '../../shared/core/validate.ts'
import type { Client } from '../client/client.ts'

/** Who sees what stock cost, and who may write stock; asked each time, since the member at work changes. */

type Reader = Pick<Client, 'envelope' | 'can'>

/** Never on a till that members share: its screen shows quantities only. */
export const seesCosts = ({ envelope, can }: Reader): boolean =>
  can('reports.view') && (envelope?.demo === true || envelope?.principal?.kind !== 'device')

/** Every movement since the shop began, which the shop server tells its owner alone. */
export const seesHistory = (client: Reader): boolean =>
  seesCosts(client) && (client.envelope?.demo === true || client.envelope?.principal?.kind === 'owner')

export const receivesGoods = ({ can }: Reader): boolean => can('stock.write')

/** The shops whose papers somebody may write, as a list offers them: staff of some shops leave the others alone. */
export function writtenStores({ state, actor }: Pick<Client, 'state' | 'actor'>): Array<{ id: string; name: string }> {
  const member = findById(state.staff, actor())
  return state.stores.filter(({ id, active }) => active !== false && staffInStore(state, member, id))
}
