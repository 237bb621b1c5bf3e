import type { Bridge } from '../device/bridge.ts'

/** Out of the till by whatever the device has; a share sheet that is closed again is no failure. */
export function createShareText(bridge: Pick<Bridge, 'native' | 'bridgeCall'>, device: Navigator) {
  return async function shareText(title: string, text: string): Promise<'shared' | 'copied'> {
    if (bridge.native()) {
      bridge.bridgeCall('share', text)
      return 'shared'
    }
    if (typeof device.share !== 'function') {
      await device.clipboard.writeText(text)
      return 'copied'
    }
    try {
      await device.share({ title, text })
    } catch (error) {
      if ((error as Error).name !== 'AbortError') throw error
    }
    return 'shared'
  }
}
