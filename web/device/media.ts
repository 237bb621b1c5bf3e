import { fromBase64, toHex } from './bytes.ts'
import { askWorker } from './updates/ask-worker.ts'
import { MEDIA_CACHE } from './updates/offline-worker.ts'

/** A photo is named by the hash of its bytes, so its address needs no key. */
export const MEDIA_REF = /^media:([0-9a-f]{64})$/

/** The Android app serves photos here, which it fetches with its own key. */
export const NATIVE_MEDIA_ORIGIN = 'https://appassets.androidplatform.net'

const WORKER_ANSWER_MS = 1_500

export function mediaId(value: unknown): string | null {
  return (typeof value === 'string' && MEDIA_REF.exec(value)?.[1]) || null
}

/** The reference to a photo, from its data URL. The server names photos the same way. */
export async function mediaRefOf(dataUrl: string): Promise<string> {
  return `media:${toHex(await crypto.subtle.digest('SHA-256', fromBase64(dataUrl.slice(dataUrl.indexOf(',') + 1))))}`
}

export const isMediaRef = (value: unknown): boolean => mediaId(value) !== null

interface PhotoSrcDeps {
  native(): boolean
  apiBase(): string
}

/** Returns the address of a stored photo, and other values unchanged. */
export function createPhotoSrc({ native, apiBase }: PhotoSrcDeps) {
  return function photoSrc<T>(value: T): T | string {
    const id = mediaId(value)
    if (!id) return value
    if (native()) return `${NATIVE_MEDIA_ORIGIN}/media/${id}`
    return `${apiBase().replace(/\/$/, '')}/api/media/${id}`
  }
}

/**
 * Called at each sign-in and sign-out, since the next user may belong to another business. It never fails, and waits
 * only briefly.
 */
export async function clearMediaCache(): Promise<void> {
  try {
    const workers = globalThis.navigator?.serviceWorker
    const registration = await workers?.getRegistration()
    const targets = new Set([workers?.controller, registration?.active, registration?.waiting])
    await Promise.all([...targets].map((worker) => worker && askWorker(worker, 'media-cache-clear', WORKER_ANSWER_MS)))
  } catch {
    // Without workers, the page clears the cache below.
  }
  try {
    await globalThis.caches?.delete(MEDIA_CACHE)
  } catch {
    // Without a cache there is nothing to clear.
  }
}
