import { isPlainObject, type PlainObject } from '../../../shared/core/validate.ts'
import { type NoteStore, notesOf } from '../notes.ts'
import type { ScanField } from './scan-listener.ts'

/** Every way in which a code reaches this device, made into one event that is heard once. */

export const SCAN_SOURCES = ['hid', 'camera', 'integrated'] as const
export type ScanSource = (typeof SCAN_SOURCES)[number]

/** They scan by themselves: a terminal may send one code both ways, so only the chosen one is heard. */
const PASSIVE: readonly string[] = ['hid', 'integrated']
const LONGEST = 256

interface Facts {
  source?: string
  deviceId?: string
  now(): number
  uid(): string
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : '')

export function normalizeScan(delivery: unknown, { source, deviceId, now, uid }: Facts) {
  const given: PlainObject = isPlainObject(delivery) ? delivery : { text: delivery }
  const text = textOf(given.text).trim()
  if (!text || text.length > LONGEST) return null
  return {
    eventId: textOf(given.eventId) || uid(),
    deviceId: textOf(given.deviceId) || deviceId || '',
    text,
    symbology: textOf(given.symbology) || 'unknown',
    source: textOf(given.source) || source || 'manual',
    /** Epoch milliseconds. */
    at: typeof given.at === 'number' ? given.at : now(),
  }
}

type ScanEvent = NonNullable<ReturnType<typeof normalizeScan>>

interface ScanSourcesOptions {
  onScan(text: string, field: ScanField | null, event: ScanEvent): boolean
  store: NoteStore | undefined
  deviceId(): string
  now?(): number
  uid?(): string
  key?: string
  keep?: number
}

export function createScanSources(options: ScanSourcesOptions) {
  const { onScan, store, deviceId, key = 'tobrena-scan-source', keep = 64 } = options
  const { now = Date.now, uid = () => `scan-${Math.random().toString(36).slice(2)}` } = options
  const notes = notesOf(store)
  const seen: string[] = []

  const known = (source: unknown): source is ScanSource => (SCAN_SOURCES as readonly unknown[]).includes(source)

  function active(): ScanSource {
    const stored = notes.read(key)
    return known(stored) ? stored : 'hid'
  }

  return {
    active,
    sources: () => [...SCAN_SOURCES],
    setActive(source: string): ScanSource {
      if (!known(source)) throw new Error(`unknown scan source ${source}`)
      notes.write(key, source)
      return source
    },
    accept(delivery: unknown, { source, field = null }: { source?: string; field?: ScanField | null } = {}): boolean {
      const event = normalizeScan(delivery, { ...(source && { source }), deviceId: deviceId(), now, uid })
      if (!event) return false
      if (PASSIVE.includes(event.source) && event.source !== active()) return false
      if (seen.includes(event.eventId)) return false
      seen.push(event.eventId)
      if (seen.length > keep) seen.shift()
      return onScan(event.text, field, event)
    },
  }
}

export type ScanSources = ReturnType<typeof createScanSources>
