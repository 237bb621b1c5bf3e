import type { Envelope } from '../envelope.ts'

/**
 * Where the shop tells of money that no receipt counts. The owner's key opens many tills: each says which one it is, for it has
 * its own refusals in a list of its own.
 */
export const leftMoneyPath = (envelope: Pick<Envelope, 'deviceId'> | null): string =>
  `/api/payments/exceptions?${new URLSearchParams({ deviceId: envelope?.deviceId ?? '' })}`
