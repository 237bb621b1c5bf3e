import { shiftKeeper } from '../../shared/access/predicates.ts'
import type { Shift } from '../../shared/cash/rows.ts'
import { fail } from '../../shared/core/errors.ts'
import { type TextKey, t } from '../i18n.ts'
import type { Client } from './client.ts'
import { type SyncingClient, syncBriefly } from './sync-briefly.ts'

type DrawerClient = Pick<Client, 'state' | 'currentShift'>

/** True if a shift must be opened before the next sale. */
export const lacksShift = ({ state, currentShift }: DrawerClient): boolean =>
  state.settings.requireShift !== false && !currentShift()

/**
 * Returns the id of the open shift, or null if the shop works without one. Throws if a shift is required but not open.
 */
export function requireOpenShift(client: DrawerClient, errorKey?: TextKey): string | null {
  if (lacksShift(client)) throw errorKey ? new Error(t(errorKey)) : fail('SHIFT_REQUIRED')
  return client.currentShift()?.id ?? null
}

/**
 * Names the open shift in the data of a command that changes a receipt. Empty for a receipt of another store, whose own
 * shift the engine finds.
 */
export const receiptShift = (client: DrawerClient & Pick<Client, 'page'>, { storeId }: { storeId: string }) =>
  storeId === client.page.activeStore ? { shiftId: requireOpenShift(client) } : {}

/** Syncs first, since a colleague may have just closed the shift. */
export async function requireSyncedShift(
  client: DrawerClient & SyncingClient,
  errorKey?: TextKey,
): Promise<string | null> {
  requireOpenShift(client, errorKey)
  await syncBriefly(client)
  return requireOpenShift(client, errorKey)
}

/** Cashiers close only their own shift; managers close any. */
export const canCloseShift = ({ actor, role }: Pick<Client, 'actor' | 'role'>, shift: Shift): boolean =>
  role() !== 'cashier' || shiftKeeper(shift) === actor()
