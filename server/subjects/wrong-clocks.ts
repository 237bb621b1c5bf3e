import { businessDay } from '../../shared/catalogue/business-clock.ts'
import { findById } from '../../shared/core/validate.ts'
import { MAIN_STORE } from '../../shared/state/shops.ts'
import { type Call, textOf } from '../call.ts'
import { keptList } from '../lists.ts'
import type { Shop } from '../shop.ts'

/**
 * Tills that sent their work by a wrong clock. Whoever sets a till back sells at the price of the happy hour, or clocks in two
 * hours earlier than they came: the shop has a clock of its own, and tells its owner.
 */

interface WrongClock {
  storeId: string
  day: string
  till: string
  /** Who sent it. */
  actor: string
  /** Below zero where it was behind. */
  minutes: number
}

const LEAST_MINUTES = 10
const clocksOf = keptList<WrongClock>('wrong-clocks')

export function noteClock(shop: Shop, { body, principal }: Call, actor: string): void {
  const minutes = Math.round((Date.parse(textOf(body.sentAt)) - shop.now()) / 60_000)
  if (!(Math.abs(minutes) >= LEAST_MINUTES)) return
  const { name, storeId = MAIN_STORE } = shop.devices.get(principal.deviceId ?? '') ?? {}
  // A till that the owner's key connected has no name of its own.
  const till = name || findById(shop.state.stores, storeId)?.name || ''
  const day = businessDay(shop.state, storeId, new Date(shop.now()).toISOString()) ?? ''
  const [clocks, id] = [clocksOf(shop), `${principal.deviceId}:${day}:${actor}`]
  if (Math.abs(minutes) > Math.abs(clocks.get(id)?.minutes ?? 0)) {
    clocks.put(id, { storeId, day, till, actor, minutes })
  }
}

export const wrongClocks = (shop: Shop, storeId: string, day: string): WrongClock[] =>
  clocksOf(shop)
    .all()
    .filter((row) => row.storeId === storeId && row.day === day)
