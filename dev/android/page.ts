import { createAndroid, newMemory } from './bridge.ts'

/**
 * Makes this page one of the Android app: its object is there before the client looks for it. What the app keeps lasts
 * as long as the tab, so that each tab is a till of its own; they find each other as in one room. `android.printer.paper =
 * false` takes the paper out, and `android.network.off = true` this till out of the room's network. What is put into
 * `android.shelf.client` is the next version, and with `broken: true` one that doesn't start.
 */

const KEPT = 'android-app'
const PRINTS_EVERY = 300

const kept = sessionStorage.getItem(KEPT)
const android = createAndroid({
  events: globalThis,
  fetch: (...request) => fetch(...request),
  memory: kept ? JSON.parse(kept) : newMemory(location.origin, location.origin, `android-${crypto.randomUUID()}`),
  room: new BroadcastChannel('room'),
  restart: () => location.reload(),
})
addEventListener('pagehide', () => sessionStorage.setItem(KEPT, JSON.stringify(android.memory)))
setInterval(android.work, PRINTS_EVERY)

Object.assign(globalThis, { Tobrena: android.Tobrena, android })
export type AndroidPage = typeof android
