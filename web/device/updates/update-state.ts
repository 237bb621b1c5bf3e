import { isPlainObject, textOrEmpty, wholeOr0 } from '../../../shared/core/validate.ts'
import { appFacts, type BridgeHost, createBridge } from '../hardware/bridge.ts'
import { compareVersions } from '../version.ts'

/** Compares this till's version with the releases on the server. */

export interface Release {
  versionCode: number
  versionName: string
  publishedAt?: string
  notes?: Record<string, unknown>
}

export interface ReleaseInfo {
  /** The Android app. */
  latest?: (Release & { sha256?: string; nativeHash?: string }) | null
  /** The client without the app, which the app downloads by itself. */
  bundle?: { versionCode: number; versionName: string } | null
  minVersion?: string
  releases?: Release[]
}

const NOTE_LANGS = ['en', 'fr', 'id']

/** Reads the version of the Android app, and how it can be updated. Null in a browser. */
export function selfVersion(win: BridgeHost) {
  const bridge = createBridge(win)
  if (!bridge.native()) return null
  const status = appFacts(bridge, 'updateStatus')
  const version = textOrEmpty(status.versionName) ? status : appFacts(bridge, 'appInfo')
  const bundle = appFacts(bridge, 'bundleStatus')
  return {
    versionCode: wholeOr0(version.versionCode),
    versionName: textOrEmpty(version.versionName) || '0',
    canInstall: status.canInstall !== false,
    /** Android installs further updates without asking. */
    silent: status.silent === true,
    updater: bridge.offers('installUpdate'),
    bundles: bridge.offers('bundleCheck'),
    nativeHash: textOrEmpty(bundle.nativeHash) || null,
    pendingBundle: Number(bundle.pending) || 0,
  }
}

type NativeFacts = NonNullable<ReturnType<typeof selfVersion>>

/** Tells whether a newer Android app can be installed, and whether the server requires an update. */
export function updateState(facts: NativeFacts | null, info: ReleaseInfo | null, clientVersion = '') {
  const { latest = null, minVersion = '', releases = [] } = info ?? {}
  if (!facts) return { available: false, required: false, latest, releases: [] }
  const isNewer = Number.isSafeInteger(latest?.versionCode) && Number(latest?.versionCode) > facts.versionCode
  // If only the client changed, the app downloads it by itself.
  const needsNewApp =
    !facts.bundles || !facts.nativeHash || !latest?.nativeHash || facts.nativeHash !== latest.nativeHash
  return {
    available: isNewer && needsNewApp,
    required: minVersion !== '' && compareVersions(clientVersion || facts.versionName || '0', minVersion) < 0,
    latest,
    releases: releases.filter(({ versionCode }) => versionCode > facts.versionCode),
  }
}

/** Falls back to another language. */
export function notesIn(notes: unknown, language: string): string[] {
  if (!isPlainObject(notes)) return []
  const lists = [language, ...NOTE_LANGS].map((name) => notes[name])
  const lines = lists.find((list) => Array.isArray(list) && list.length > 0) as unknown[] | undefined
  return (lines ?? []).filter((note): note is string => typeof note === 'string')
}

/** Those after `from`, up to and including `to`. */
export const releasesBetween = (releases: readonly Release[], from: number, to: number): Release[] =>
  releases.filter(({ versionCode }) => versionCode > from && versionCode <= to)
