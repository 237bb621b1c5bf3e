import { hasOwn, type PlainObject } from '../../core/validate.ts'

/** What colleagues earn stays in the office: a till never receives it. */

function without(state: PlainObject, keys: readonly string[]): PlainObject {
  if (!keys.some((key) => hasOwn(state, key))) return state
  return Object.fromEntries(Object.entries(state).filter(([key]) => !keys.includes(key)))
}

export function hideFromDevices(state: PlainObject): PlainObject {
  return without(state, ['commissionRules', 'commissionStatements'])
}

export function hidePoolsFromDevices(state: PlainObject): PlainObject {
  return without(state, ['servicePools'])
}
