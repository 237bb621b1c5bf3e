import { fail } from '../../shared/core/errors.ts'
import { type TextKey, t } from '../i18n.ts'
import type { Client } from './client.ts'

type DrawerClient = Pick<Client, 'state' | 'currentShift'>

/** Somebody has to open the till before its next sale. */
export const lacksShift = ({ state, currentShift }: DrawerClient): boolean =>
  state.settings.requireShift !== false && !currentShift()

/**
 * The shift whose drawer money moves through now; null where none is needed, and nobody opened one. Where it lacks, `why` says
 * what for.
 */
export function moneyShift(client: DrawerClient, why?: TextKey): string | null {
  if (lacksShift(client)) throw why ? new Error(t(why)) : fail('SHIFT_REQUIRED')
  return client.currentShift()?.id ?? null
}
