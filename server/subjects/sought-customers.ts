import { searchCustomers } from '../../shared/customers/search.ts'
import { type Call, type Routes, refuse, textOf } from '../call.ts'
import { keptList } from '../lists.ts'
import { memberAsking } from '../secrets.ts'
import type { Shop } from '../shop.ts'

/** A waiter's phone holds the customers of open tables. Here its waiter finds the others, and it holds those from then on. */

interface Sought {
  /** The latest first. */
  ids: readonly string[]
  /** How often there were new ones. */
  turn: number
}

const MOST_FOUND = 40
const MOST_HELD = 200
/** Fewer letters find half of the shop. */
const LEAST_LETTERS = 2

const soughtOn = keptList<Sought>('sought-customers')

export const soughtBy = (shop: Shop, deviceId = ''): Sought => soughtOn(shop).get(deviceId) ?? { ids: [], turn: 0 }

export function soughtRoutes(shop: Shop): Routes {
  function seek({ principal, body }: Call) {
    const { deviceId = '' } = principal
    if (!memberAsking(shop, principal, body.grant)) {
      refuse(403, 'STAFF_GRANT_REQUIRED', 'This operation needs a staff grant')
    }
    const text = textOf(body.text)
    const { rows } = searchCustomers(text.length < LEAST_LETTERS ? [] : shop.state.customers, text, {
      limit: MOST_FOUND,
    })
    const found = rows.map(({ id }) => id)
    const { ids, turn } = soughtBy(shop, deviceId)
    if (found.some((id) => !ids.includes(id))) {
      soughtOn(shop).put(deviceId, { ids: [...new Set([...found, ...ids])].slice(0, MOST_HELD), turn: turn + 1 })
    }
    return { found: found.length }
  }

  return { 'POST /api/customers/seek': [['waiter'], seek] }
}
