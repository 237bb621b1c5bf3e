import { isPlainObject } from '../../../shared/core/validate.ts'
import { t } from '../../i18n.ts'
import { parsed } from '../parsed.ts'

/** The window of the page; inside the Android app it holds the app's own object. */
export interface BridgeHost {
  Tobrena?: unknown
}

export interface AppConfig {
  apiUrl?: string
  deviceId?: string
  /** Of the platform's public server, where it isn't the usual one. */
  portalUrl?: string
}

/** The way into the Android app. Its object is looked up at each call, for training puts a fence in its place. */
export function createBridge(host: BridgeHost = globalThis as BridgeHost) {
  const app = () => host.Tobrena as Record<string, (...args: string[]) => unknown> | undefined

  const native = (): boolean => Boolean(app())

  /** Older apps may lack a method. */
  const offers = (name: string): boolean => typeof app()?.[name] === 'function'

  function bridgeCall(name: string, ...args: string[]): unknown {
    if (!offers(name)) throw new Error(t('storage.bridgeMissing', { name }))
    return parsed(app()?.[name]?.(...args))
  }

  function config(): AppConfig {
    const answer = native() ? bridgeCall('config') : null
    return isPlainObject(answer) ? answer : {}
  }

  return { native, offers, bridgeCall, config }
}

export type Bridge = ReturnType<typeof createBridge>
