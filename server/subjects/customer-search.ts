import { searchCustomers } from '../../shared/customers/search.ts'
import { type Call, type Routes, refuse, trimmedText } from '../call.ts'
import { defineList } from '../lists.ts'
import { callingMember } from '../secrets.ts'
import type { Shop } from '../shop.ts'

/** Finds customers for waiters' phones, which hold only those of open tables. Found ones stay on the phone. */

interface FoundCustomers {
  /** Newest first. */
  ids: readonly string[]
  /** Counts changes of `ids`. */
  turn: number
}

const MAX_FOUND = 40
const MAX_HELD = 200
/** Shorter texts match too many customers. */
const MIN_LETTERS = 2
/** No name is longer. Each word is looked for in all customers, so a long text would keep everybody waiting. */
const MAX_LETTERS = 120

const storedFinds = defineList<FoundCustomers>('sought-customers')

export const foundCustomers = (shop: Shop, deviceId = ''): FoundCustomers =>
  storedFinds(shop).get(deviceId) ?? { ids: [], turn: 0 }

export function customerSearchRoutes(shop: Shop): Routes {
  /** Returns only the number of matches: the phone gets the customers with its next download. */
  function search({ principal, body }: Call) {
    const { deviceId = '' } = principal
    if (!callingMember(shop, principal, body.grant)) {
      refuse(403, 'STAFF_GRANT_REQUIRED', 'This operation needs a staff grant')
    }
    const text = trimmedText(body.text).slice(0, MAX_LETTERS)
    const { rows } = searchCustomers(text.length < MIN_LETTERS ? [] : shop.state.customers, text, {
      limit: MAX_FOUND,
    })
    const found = rows.map(({ id }) => id)
    const { ids, turn } = foundCustomers(shop, deviceId)
    if (found.some((id) => !ids.includes(id))) {
      storedFinds(shop).put(deviceId, { ids: [...new Set([...found, ...ids])].slice(0, MAX_HELD), turn: turn + 1 })
    }
    return { found: found.length }
  }

  return { 'POST /api/customers/seek': [['waiter'], search] }
}
