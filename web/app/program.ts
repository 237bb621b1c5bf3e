import { appRoot } from '../device/app-root.ts'
import { createBridge } from '../device/hardware/bridge.ts'
import { preferences } from '../device/preferences.ts'
import { createStorage } from '../device/store/storage.ts'
import { createTransport } from '../device/transport.ts'
import { createOffline } from '../device/updates/register-worker.ts'
import type { Platform } from './core.ts'
import { createApp } from './wiring.ts'

/** Starts the client in a browser window or in the Android app. */

/** Windows on one device use this channel to report what they stored. */
const CHANNEL_NAME = 'tobrena-pos-envelope'

const query = new URLSearchParams(location.search)
const bridge = createBridge()
const native = bridge.native()
const offline = createOffline()

/** Null if the browser doesn't support it, or blocks storage. */
function windowChannel(): BroadcastChannel | null {
  try {
    return new BroadcastChannel(CHANNEL_NAME)
  } catch {
    return null
  }
}

const platform: Platform = {
  page: document,
  host: !native && query.get('mode') === 'console' ? 'console' : 'app',
  bridge,
  storage: createStorage({ bridge, onStored: offline.protectStorage }),
  transport: createTransport({ bridge }),
  apiUrl: () => (native ? (bridge.config().apiUrl ?? '') : appRoot().replace(/\/$/, '')),
  online: () => navigator.onLine,
  preferences: preferences(),
  channel: native ? null : windowChannel(),
}

/** Calls `opened` after the first page was drawn. */
export function startProgram(opened: () => void): void {
  const app = createApp(platform, { query, opened, registerWorker: native ? () => undefined : offline.registerWorker })
  // The Android app updates itself.
  if (!native) app.extensions.add('session', { afterRender: ({ idle }) => offline.afterRender(idle && app.isAtRest) })
  Object.assign(globalThis, { TobrenaBack: app.handleBack })
  void app.start()
}
