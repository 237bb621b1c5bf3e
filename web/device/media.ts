import { fromBase64, toHex } from './bytes.ts'
import { askWorker } from './updates/ask-worker.ts'
import { MEDIA_CACHE } from './updates/offline-worker.ts'

/** The server's state names a stored photo by the hash of its bytes; the address carries no key. */
export const MEDIA_REF = /^media:([0-9a-f]{64})$/

/** Where the Android app serves the photos that it reads with its own key. */
export const NATIVE_MEDIA_ORIGIN = 'https://appassets.androidplatform.net'

const WORKER_ANSWER_MS = 1_500

export function mediaId(value: unknown): string | null {
  return (typeof value === 'string' && MEDIA_REF.exec(value)?.[1]) || null
}

/** The name that the server gives to an encoded photo. */
export async function mediaRefOf(photo: string): Promise<string> {
  return `media:${toHex(await crypto.subtle.digest('SHA-256', fromBase64(photo.slice(photo.indexOf(',') + 1))))}`
}

export const isMediaRef = (value: unknown): boolean => mediaId(value) !== null

interface PhotoSrcDeps {
  native(): boolean
  apiBase(): string
}

/** The address to load a stored image from; any value but a media reference stays as it is. */
export function createPhotoSrc({ native, apiBase }: PhotoSrcDeps) {
  return function photoSrc<T>(value: T): T | string {
    const id = mediaId(value)
    if (!id) return value
    if (native()) return `${NATIVE_MEDIA_ORIGIN}/media/${id}`
    return `${apiBase().replace(/\/$/, '')}/api/media/${id}`
  }
}

/** Empties the photo cache whenever another party may sit down at this device. It never fails and waits briefly. */
export async function clearMediaCache(): Promise<void> {
  try {
    const workers = globalThis.navigator?.serviceWorker
    const registration = await workers?.getRegistration()
    const known = new Set([workers?.controller, registration?.active, registration?.waiting])
    await Promise.all([...known].map((worker) => worker && askWorker(worker, 'media-cache-clear', WORKER_ANSWER_MS)))
  } catch {
    // The page's own clearing below covers a browser without workers.
  }
  try {
    await globalThis.caches?.delete(MEDIA_CACHE)
  } catch {
    // Without a cache there is nothing to clear.
  }
}
