import { keeper } from '../../shared/access/predicates.ts'
import type { Shift } from '../../shared/cash/rows.ts'
import { fail } from '../../shared/core/errors.ts'
import { type TextKey, t } from '../i18n.ts'
import type { Client } from './client.ts'
import { type HearingClient, hearOthers } from './hear-others.ts'

type DrawerClient = Pick<Client, 'state' | 'currentShift'>

/** Somebody has to open the till before its next sale. */
export const lacksShift = ({ state, currentShift }: DrawerClient): boolean =>
  state.settings.requireShift !== false && !currentShift()

/** The shift whose drawer money moves through now; null where none is needed, and nobody opened one. `why` says what lacks it. */
export function moneyShift(client: DrawerClient, why?: TextKey): string | null {
  if (lacksShift(client)) throw why ? new Error(t(why)) : fail('SHIFT_REQUIRED')
  return client.currentShift()?.id ?? null
}

/** The same once this till has heard of the others: a colleague may have counted that drawer a moment ago. */
export async function heardShift(client: DrawerClient & HearingClient, why?: TextKey): Promise<string | null> {
  moneyShift(client, why)
  await hearOthers(client)
  return moneyShift(client, why)
}

/** A drawer is counted by the cashier who answers for it, or by a manager. */
export const closesShift = ({ actor, role }: Pick<Client, 'actor' | 'role'>, shift: Shift): boolean =>
  role() !== 'cashier' || keeper(shift) === actor()
