import type { Envelope } from '../envelope.ts'

/**
 * The address of the shop's list of money that no receipt counts. Several tills may use the owner's key, so each names
 * itself: the server leaves out its refusals, which it lists itself.
 */
export const leftMoneyPath = (envelope: Pick<Envelope, 'deviceId'> | null): string =>
  `/api/payments/exceptions?${new URLSearchParams({ deviceId: envelope?.deviceId ?? '' })}`
