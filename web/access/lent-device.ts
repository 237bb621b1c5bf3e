import type { Envelope } from '../device/envelope.ts'

/**
 * A device that the owner signed in with the shop's key, and that others work on with their PIN. From then on it asks for a
 * PIN at each start, so that nobody becomes the owner by opening it again.
 */

/** The shop's own workspace, also while somebody practises. */
const realOf = (envelope: Envelope | null) => envelope?.trainingOf ?? envelope

export function isOwnersDevice(envelope: Envelope | null): boolean {
  const real = realOf(envelope)
  return real?.principal?.kind === 'owner' && real.demo !== true
}

function changed(envelope: Envelope, change: (real: Envelope) => Envelope): Envelope {
  return envelope.trainingOf ? { ...envelope, trainingOf: change(envelope.trainingOf) } : change(envelope)
}

export const lent = (envelope: Envelope): Envelope =>
  isOwnersDevice(envelope) ? changed(envelope, (real) => ({ ...real, shared: true })) : envelope

/** The owner proved with the shop's key that it is theirs alone. */
export const noLongerLent = (envelope: Envelope): Envelope => changed(envelope, ({ shared: _, ...real }) => real)
