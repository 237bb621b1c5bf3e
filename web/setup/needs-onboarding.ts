import type { Staff } from '../../shared/schemas/people.ts'
import type { State } from '../../shared/state/model.ts'
import type { Envelope } from '../device/envelope.ts'

/** Tells if a shop is new enough to show its owner the first steps. */

/** The owner whom the sign-up created: the only member, and still without a PIN. */
export function portalOwner({ staff }: Pick<State, 'staff'>): Staff | undefined {
  const [member, secondMember] = staff
  const isNew = member?.role === 'owner' && member.active !== false && !member.pinHash && !member.pin
  return isNew && !secondMember ? member : undefined
}

export function needsOnboarding(envelope: Envelope | null, role: string): boolean {
  if (!envelope || envelope.demo || envelope.principal?.kind === 'device' || role !== 'owner') return false
  const { settings, stores, items, staff } = envelope.state
  if (settings.onboarding || stores.length > 1 || items.length) return false
  return !staff.length || portalOwner(envelope.state) !== undefined
}
