import { staffInStore } from '../../shared/access/write-stores.ts'
import { findById } from '../../shared/core/validate.ts'
import type { Client } from '../client/client.ts'

/** Rights to see costs and to change stock. They are checked at each call, since the signed-in member changes. */

type AccessClient = Pick<Client, 'envelope' | 'can'>

/** Never on a shared till, which shows quantities only. */
export const canSeeCosts = ({ envelope, can }: AccessClient): boolean =>
  can('reports.view') && (envelope?.demo === true || envelope?.principal?.kind !== 'device')

/** The shop server sends the full history only to the owner. */
export const canSeeFullStockHistory = (client: AccessClient): boolean =>
  canSeeCosts(client) && (client.envelope?.demo === true || client.envelope?.principal?.kind === 'owner')

export const canWriteStock = ({ can }: AccessClient): boolean => can('stock.write')

/** Active shops whose documents the signed-in member may write. */
export function writableStores({ state, actor }: Pick<Client, 'state' | 'actor'>): Array<{ id: string; name: string }> {
  const member = findById(state.staff, actor())
  return state.stores.filter(({ id, active }) => active !== false && staffInStore(state, member, id))
}
