import { runsShop } from '../../shared/schemas/role-rights.ts'
import type { Client } from '../client/client.ts'
import type { StaffGrant } from '../client/signed-in.ts'

/** Who may ask the shop server for receipts and reports beyond what this device holds. */

type Reader = Pick<Client, 'envelope' | 'page' | 'actor' | 'role' | 'can'>

/** On a till, whoever works there now answers for what is asked: their grant goes with the request. */
export function reportGrant({ envelope, page, actor }: Pick<Reader, 'envelope' | 'page' | 'actor'>): StaffGrant | null {
  const { currentGrant } = page
  return envelope?.principal?.kind === 'device' && currentGrant?.staffId === actor() ? currentGrant : null
}

export function serverReports(client: Reader): boolean {
  const { envelope } = client
  const kind = envelope?.demo ? undefined : envelope?.principal?.kind
  if (!kind || kind === 'owner') return kind === 'owner'
  const known = kind === 'staff' || reportGrant(client) !== null
  return known && runsShop(client.role()) && client.can('reports.view')
}

export type ReportReader = Reader & Pick<Client, 'networkDown' | 'sync'>

/** Whether the server can tell all of it now. What was written here goes first: it then knows whatever this device does. */
export async function serverKnows(client: ReportReader): Promise<boolean> {
  if (!serverReports(client) || client.networkDown()) return false
  if (client.envelope?.outbox.length) await client.sync(false)
  return !client.networkDown() && !client.envelope?.outbox.length
}
