/*
 * Brings scans of different shapes into one event form and decides which of them reach `onScan`. A
 * scan is normalized, then checked against the chosen scanner, then against the ids seen lately.
 * The choice is kept in the note store, the ids only in memory.
 */
import { isPlainObject, type PlainObject, textOrEmpty } from '../../../shared/core/validate.ts'
import { createNotes, type NoteStore } from '../notes.ts'
import type { ScanField } from './scan-listener.ts'

/** Turns codes from all kinds of scanners into one event each, without duplicates. */

export const SCAN_SOURCES = ['hid', 'camera', 'integrated'] as const
export type ScanSource = (typeof SCAN_SOURCES)[number]

/** A terminal may send a code through both, so only the selected one is used. */
const PASSIVE_SOURCES: readonly string[] = ['hid', 'integrated']
const MAX_LENGTH = 256

interface ScanDefaults {
  source?: string
  deviceId?: string
  now(): number
  uid(): string
}

/** Returns null if the scan has no text, or too much. */
export function normalizeScan(scan: unknown, { source, deviceId, now, uid }: ScanDefaults) {
  // A scan that isn't an object, such as a bare string, is taken as the text itself.
  const fields: PlainObject = isPlainObject(scan) ? scan : { text: scan }
  const text = textOrEmpty(fields.text).trim()
  if (!text || text.length > MAX_LENGTH) return null
  return {
    eventId: textOrEmpty(fields.eventId) || uid(),
    deviceId: textOrEmpty(fields.deviceId) || deviceId || '',
    text,
    symbology: textOrEmpty(fields.symbology) || 'unknown',
    source: textOrEmpty(fields.source) || source || 'manual',
    /** Epoch milliseconds. */
    at: typeof fields.at === 'number' ? fields.at : now(),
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
  const notes = createNotes(store)
  // Oldest first, at most `keep` ids. With 64, the 65th id pushes out the first, which would then
  // be accepted again.
  const seenIds: string[] = []

  const isSource = (source: unknown): source is ScanSource => (SCAN_SOURCES as readonly unknown[]).includes(source)

  /** The scanner that was chosen for this device. */
  function active(): ScanSource {
    // A missing or unknown note counts as `hid`.
    const stored = notes.read(key)
    return isSource(stored) ? stored : 'hid'
  }

  return {
    active,
    sources: () => [...SCAN_SOURCES],
    setActive(source: string): ScanSource {
      if (!isSource(source)) throw new Error(`unknown scan source ${source}`)
      notes.write(key, source)
      return source
    },
    // With `hid` chosen, a scan from `integrated` is dropped, while `camera` and `manual` pass
    // whatever is chosen. Scans without an id get a new one, so the same code can be scanned
    // twice.
    accept(scan: unknown, { source, field = null }: { source?: string; field?: ScanField | null } = {}): boolean {
      const event = normalizeScan(scan, { ...(source && { source }), deviceId: deviceId(), now, uid })
      if (!event) return false
      // Comes before the id is remembered, so a dropped scan doesn't block the same id from the
      // chosen scanner.
      if (PASSIVE_SOURCES.includes(event.source) && event.source !== active()) return false
      if (seenIds.includes(event.eventId)) return false
      seenIds.push(event.eventId)
      if (seenIds.length > keep) seenIds.shift()
      return onScan(event.text, field, event)
    },
  }
}

export type ScanSources = ReturnType<typeof createScanSources>
