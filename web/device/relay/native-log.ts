/*
 * Turns the four log operations into calls of the app's native side; loading and appending also
 * turn a reply that isn't `ok` into null or an error.
 */
import type { PlainObject } from '../../../shared/core/validate.ts'
import type { LogStore } from './hub.ts'
import { RelayError } from './protocol.ts'

/** Stores the hub's log in the Android app. */
export function nativeStore(callNative: (op: string, payload?: object) => Promise<PlainObject>): LogStore {
  return {
    async load() {
      const reply = await callNative('logLoad')
      // Without `ok`, the caller gets null and no error text.
      return reply.ok ? reply : null
    },
    async append(entry, meta) {
      const { ok, error } = await callNative('logAppend', { entry, meta })
      if (!ok) throw new RelayError('RELAY_STORAGE_FAILED', String(error || 'relay log not written'))
    },
    reset: (meta) => callNative('logReset', { meta }),
    prune: (minLseq) => callNative('logPrune', { minLseq }),
  }
}
