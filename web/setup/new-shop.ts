import type { Staff } from '../../shared/schemas/people.ts'
import type { State } from '../../shared/state/model.ts'
import type { Envelope } from '../device/envelope.ts'

/** Whether a shop is so new that its owner should be led through the first steps. */

/** The owner whom the sign-up made: alone in the shop, and without a PIN. */
export function portalOwner({ staff }: Pick<State, 'staff'>): Staff | undefined {
  const [member, another] = staff
  const isNew = member?.role === 'owner' && member.active !== false && !member.pinHash && !member.pin
  return isNew && !another ? member : undefined
}

export function needsOnboarding(envelope: Envelope | null, role: string): boolean {
  if (!envelope || envelope.demo || envelope.principal?.kind === 'device' || role !== 'owner') return false
  const { settings, stores, items, staff } = envelope.state
  if (settings.onboarding || stores.length > 1 || items.length) return false
  return !staff.length || portalOwner(envelope.state) !== undefined
}
