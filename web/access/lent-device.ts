import type { Envelope } from '../device/envelope.ts'

/**
 * A lent device was signed in with the owner key, and others work on it with their PIN. It then asks for a PIN at each
 * start: otherwise, anybody who opens it would act as the owner.
 */

/** The shop's real workspace, even during training. */
const realEnvelope = (envelope: Envelope | null) => envelope?.trainingOf ?? envelope

/** True if the device was signed in with the owner key. */
export function isOwnersDevice(envelope: Envelope | null): boolean {
  const real = realEnvelope(envelope)
  return real?.principal?.kind === 'owner' && real.demo !== true
}

function changeRealEnvelope(envelope: Envelope, update: (real: Envelope) => Envelope): Envelope {
  return envelope.trainingOf ? { ...envelope, trainingOf: update(envelope.trainingOf) } : update(envelope)
}

export const markLent = (envelope: Envelope): Envelope =>
  isOwnersDevice(envelope) ? changeRealEnvelope(envelope, (real) => ({ ...real, shared: true })) : envelope

/** For an owner who has just entered the owner key. */
export const clearLent = (envelope: Envelope): Envelope =>
  changeRealEnvelope(envelope, ({ shared: _, ...real }) => real)
