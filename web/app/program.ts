import { appRoot } from '../device/app-root.ts'
import { createBridge } from '../device/hardware/bridge.ts'
import { preferences } from '../device/preferences.ts'
import { createStorage } from '../device/store/storage.ts'
import { createTransport } from '../device/transport.ts'
import { createOffline } from '../device/updates/register-worker.ts'
import type { Platform } from './core.ts'
import { createApp } from './wiring.ts'

/** The client in a browser window or in the Android app. */

/** The windows of one device tell each other here what they stored. */
const WINDOWS = 'tobrena-pos-envelope'

const asked = new URLSearchParams(location.search)
const bridge = createBridge()
const native = bridge.native()
const offline = createOffline()

/** None where the browser has none, or keeps nothing of any site. */
function windowChannel(): BroadcastChannel | null {
  try {
    return new BroadcastChannel(WINDOWS)
  } catch {
    return null
  }
}

const platform: Platform = {
  page: document,
  host: !native && asked.get('mode') === 'console' ? 'console' : 'app',
  bridge,
  storage: createStorage({ bridge, onStored: offline.protectStorage }),
  transport: createTransport({ bridge }),
  apiUrl: () => (native ? (bridge.config().apiUrl ?? '') : appRoot().replace(/\/$/, '')),
  online: () => navigator.onLine,
  preferences: preferences(),
  channel: native ? null : windowChannel(),
}

/** Calls back once the first page stands. */
export function startProgram(opened: () => void): void {
  const app = createApp(platform, { asked, opened, registerWorker: native ? () => undefined : offline.registerWorker })
  // The Android app brings newer pages by itself.
  if (!native) app.adds.add('session', { shown: ({ idle }) => offline.afterRender(idle && app.isAtRest) })
  Object.assign(globalThis, { TobrenaBack: app.handleBack })
  void app.start()
}
