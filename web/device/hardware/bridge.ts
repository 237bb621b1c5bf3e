import { isPlainObject, type PlainObject } from '../../../shared/core/validate.ts'
import { type TextKey, t } from '../../i18n.ts'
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

/** Any answer of the app as one of two: taken, or refused with a code. */
export type AppAnswer = PlainObject & { ok?: boolean; code?: string; error?: string }

export const UNAVAILABLE = 'HARDWARE_BRIDGE_UNAVAILABLE'

export function askApp({ bridgeCall }: Pick<Bridge, 'bridgeCall'>, name: string, ...args: string[]): AppAnswer {
  try {
    const answer = bridgeCall(name, ...args)
    return isPlainObject(answer) ? answer : { ok: false, code: 'HARDWARE_BAD_REPLY', error: String(answer) }
  } catch (error) {
    return { ok: false, code: UNAVAILABLE, error: (error as Error).message }
  }
}

/** Has the app do something, and raises in its own words why it doesn't. */
export function doInApp(
  { bridgeCall }: Pick<Bridge, 'bridgeCall'>,
  name: string,
  failed: TextKey,
  payload?: object,
): PlainObject {
  const answer = bridgeCall(name, ...(payload ? [JSON.stringify(payload)] : []))
  const { ok, error, ...more } = isPlainObject(answer) ? answer : {}
  if (error || ok === false) throw new Error(String(error || t(failed)))
  return more
}

/** What the app tells of itself; nothing where it is too old for that. */
export function appFacts(bridge: Pick<Bridge, 'bridgeCall'>, name: string): PlainObject {
  const answer = askApp(bridge, name)
  return answer.ok === false ? {} : answer
}
