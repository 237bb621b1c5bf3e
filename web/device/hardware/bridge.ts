import { isPlainObject, type PlainObject } from '../../../shared/core/validate.ts'
import { type TextKey, t } from '../../i18n.ts'
import { parseIfJson } from '../parse-if-json.ts'

/** The page's window. In the Android app, it has the app's bridge object. */
export interface BridgeHost {
  Tobrena?: unknown
}

export interface AppConfig {
  apiUrl?: string
  deviceId?: string
  /** The platform's public server, if it isn't the default. */
  portalUrl?: string
}

/** Calls the Android app. Its object is looked up at each call, since training replaces it. */
export function createBridge(host: BridgeHost = globalThis as BridgeHost) {
  const app = () => host.Tobrena as Record<string, (...args: string[]) => unknown> | undefined

  /** True inside the Android app. */
  const native = (): boolean => Boolean(app())

  /** True if the app has this method, which older ones may lack. */
  const offers = (name: string): boolean => typeof app()?.[name] === 'function'

  function bridgeCall(name: string, ...args: string[]): unknown {
    if (!offers(name)) throw new Error(t('storage.bridgeMissing', { name }))
    return parseIfJson(app()?.[name]?.(...args))
  }

  function config(): AppConfig {
    const answer = native() ? bridgeCall('config') : null
    return isPlainObject(answer) ? answer : {}
  }

  return { native, offers, bridgeCall, config }
}

export type Bridge = ReturnType<typeof createBridge>

/** `ok` is false if the app refused the call. */
export type AppAnswer = PlainObject & { ok?: boolean; code?: string; error?: string }

export const UNAVAILABLE = 'HARDWARE_BRIDGE_UNAVAILABLE'

/** Never throws. If the call fails, `ok` is false. */
export function askApp({ bridgeCall }: Pick<Bridge, 'bridgeCall'>, name: string, ...args: string[]): AppAnswer {
  try {
    const answer = bridgeCall(name, ...args)
    return isPlainObject(answer) ? answer : { ok: false, code: 'HARDWARE_BAD_REPLY', error: String(answer) }
  } catch (error) {
    return { ok: false, code: UNAVAILABLE, error: (error as Error).message }
  }
}

/** Throws the app's own error message if the call fails. */
export function callApp(
  { bridgeCall }: Pick<Bridge, 'bridgeCall'>,
  name: string,
  fallback: TextKey,
  payload?: object,
): PlainObject {
  const answer = bridgeCall(name, ...(payload ? [JSON.stringify(payload)] : []))
  const { ok, error, ...result } = isPlainObject(answer) ? answer : {}
  if (error || ok === false) throw new Error(String(error || t(fallback)))
  return result
}

/** Returns an empty object if the call fails, such as in an older app. */
export function appFacts(bridge: Pick<Bridge, 'bridgeCall'>, name: string): PlainObject {
  const answer = askApp(bridge, name)
  return answer.ok === false ? {} : answer
}
