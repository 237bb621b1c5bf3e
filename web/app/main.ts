import '../ui/styles/index.css'
import { appRoot } from '../device/app-root.ts'
import { createBridge } from '../device/bridge.ts'
import { preferences } from '../device/preferences.ts'
import { createStorage } from '../device/storage.ts'
import { createTransport } from '../device/transport.ts'
import type { Platform } from './core.ts'
import { createApp } from './wiring.ts'

/** The client in a browser window or in the Android app. */

/** The windows of one device tell each other here what they stored. */
const WINDOWS = 'tobrena-pos-envelope'

const asked = new URLSearchParams(location.search)
const bridge = createBridge()
const native = bridge.native()

const platform: Platform = {
  page: document,
  host: !native && asked.get('mode') === 'console' ? 'console' : 'app',
  bridge,
  storage: createStorage({ bridge }),
  transport: createTransport({ bridge }),
  apiUrl: () => (native ? (bridge.config().apiUrl ?? '') : appRoot().replace(/\/$/, '')),
  online: () => navigator.onLine,
  preferences: preferences(),
  channel: native || !('BroadcastChannel' in globalThis) ? null : new BroadcastChannel(WINDOWS),
}

function registerWorker(): void {
  // The build makes the worker: it knows the files of the release.
  if (native || !import.meta.env.PROD || !('serviceWorker' in navigator)) return
  // As long as this window is open, the worker keeps the files of its release.
  void navigator.locks.request(import.meta.url, { mode: 'shared' }, () => new Promise(() => undefined))
  const root = appRoot()
  navigator.serviceWorker.register(`${root}sw.js`, { scope: root }).catch(() => undefined)
}

const app = createApp(platform, { asked, registerWorker })
Object.assign(globalThis, { TobrenaBack: app.handleBack })
void app.start()
