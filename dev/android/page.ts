import { createAndroid, newMemory } from './bridge.ts'

/**
 * Runs this page as in the Android app, whose object is there before the client looks for it. The app's data lasts as
 * long as the tab, so that each tab is a till of its own; tabs find each other as in one room. `android.printer.paper =
 * false` empties the printer, and `android.network.off = true` takes this till out of the room's network. A client in
 * `android.shelf.client` is the next version; with `broken: true` it doesn't start.
 */

const STORAGE_KEY = 'android-app'
const TICK_MS = 300

const savedMemory = sessionStorage.getItem(STORAGE_KEY)
const android = createAndroid({
  events: globalThis,
  fetch: (...request) => fetch(...request),
  memory: savedMemory
    ? JSON.parse(savedMemory)
    : newMemory(location.origin, location.origin, `android-${crypto.randomUUID()}`),
  room: new BroadcastChannel('room'),
  restart: () => location.reload(),
})
addEventListener('pagehide', () => sessionStorage.setItem(STORAGE_KEY, JSON.stringify(android.memory)))
setInterval(android.tick, TICK_MS)

Object.assign(globalThis, { Tobrena: android.Tobrena, android })
export type AndroidPage = typeof android
