/*
 * Strips commission and service-pool keys from a state before it goes to a device.
 */
import { omit } from '../../core/json.ts'
import { hasOwn, type PlainObject } from '../../core/validate.ts'

/** Tills never receive the earnings of colleagues. */

function withoutKeys(state: PlainObject, keys: readonly string[]): PlainObject {
  // Without any of these keys the same object comes back, not a copy.
  if (!keys.some((key) => hasOwn(state, key))) return state
  return omit(state, keys)
}

/** Removes the commissions. */
export function hideFromDevices(state: PlainObject): PlainObject {
  return withoutKeys(state, ['commissionRules', 'commissionStatements'])
}

export function hidePoolsFromDevices(state: PlainObject): PlainObject {
  return withoutKeys(state, ['servicePools'])
}
