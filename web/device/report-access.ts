import { runsShop } from '../../shared/schemas/role-rights.ts'
import type { Client } from '../client/client.ts'
import type { StaffGrant } from '../client/signed-in.ts'

/** Tells who may read older receipts and reports from the shop server. */

type Reader = Pick<Client, 'envelope' | 'page' | 'actor' | 'role' | 'can'>

/** On a till, requests for reports need the grant of the person who works there. */
export function reportGrant({ envelope, page, actor }: Pick<Reader, 'envelope' | 'page' | 'actor'>): StaffGrant | null {
  const { currentGrant } = page
  return envelope?.principal?.kind === 'device' && currentGrant?.staffId === actor() ? currentGrant : null
}

/** True if whoever works here may read reports from the server. */
export function serverReports(client: Reader): boolean {
  const { envelope } = client
  const kind = envelope?.demo ? undefined : envelope?.principal?.kind
  if (!kind || kind === 'owner') return kind === 'owner'
  const isSignedIn = kind === 'staff' || reportGrant(client) !== null
  return isSignedIn && runsShop(client.role()) && client.can('reports.view')
}

export type ReportReader = Reader & Pick<Client, 'networkDown' | 'sync'>

/**
 * Sends the queue, so that the server's reports include everything from this device. Returns whether they do, and may
 * be read here.
 */
export async function bringServerUpToDate(client: ReportReader): Promise<boolean> {
  if (!serverReports(client) || client.networkDown()) return false
  if (client.envelope?.outbox.length) await client.sync(false)
  return !client.networkDown() && !client.envelope?.outbox.length
}
