/*
 * Builds the snapshot of a till that `createFleet` posts to the server. `buildReport` reads its
 * dependencies anew at each call and keeps nothing between calls. What the app states wins, and
 * the browser's user agent only fills in a missing model or Android version. Loosely typed answers
 * pass through small converters, so that an unstated transport, for example, is sent as 'unknown'
 * rather than false.
 */
import { isPlainObject } from '../../../shared/core/validate.ts'
import { appFacts, type Bridge } from '../hardware/bridge.ts'
import type { Hardware } from '../hardware/hardware.ts'
import { ATTENTION_STATES, isJobOver } from '../hardware/hardware-jobs.ts'
import type { PrintRows } from '../hardware/print-rows.ts'
import { isProfile, type PrinterProfile, type Printers } from '../hardware/printers.ts'

/** A till's report about itself. Facts that its app doesn't state are unknown. */

export interface ReportDeps {
  bridge: Pick<Bridge, 'offers' | 'bridgeCall'>
  userAgent: string
  hardware: Pick<Hardware, 'bindings'>
  printers: Pick<Printers, 'capabilities'>
  prints: Pick<PrintRows, 'rows'>
  /** Epoch milliseconds. */
  now(): number
}

const TRANSPORTS = ['tcp', 'usb', 'bluetooth', 'system'] as const
/**
 * Limits the listed rows only. With 25 jobs in doubt, 20 are listed while `byState` still counts
 * 25.
 */
const ATTENTION_SENT = 20

export function parseAgent(agent: string): { android: string | null; model: string | null } {
  // The model ends at ' Build/', ')' or ';', so 'Android 13; SM-T500 Build/TP1A; wv' gives '13'
  // and 'SM-T500'.
  const [, android = '', model = ''] = /Android\s+([\d.]+);\s*([^;)]+?)(?:\s+Build\/|\)|;)/.exec(agent) ?? []
  // The pattern above needs a model. For 'Android 9;' it fails, and the shorter one still finds
  // '9'.
  return { android: android || /Android\s+([\d.]+);/.exec(agent)?.[1] || null, model: model.trim() || null }
}

/**
 * 0 and false count as stated, and become '0' and 'false'.
 */
const text = (value: unknown): string | null =>
  value === undefined || value === null || value === '' ? null : `${value}`

function answerOf(value: unknown): 'yes' | 'no' | 'unknown' {
  if (value === true || value === 'yes') return 'yes'
  return value === false || value === 'no' ? 'no' : 'unknown'
}

function profileFacts({ id, transport, config, capabilities = {}, type }: PrinterProfile) {
  const { cut, paperStatus, drawer, scan } = capabilities
  // A capability that the profile lacks stays here as an undefined entry, so it's reported as
  // 'unknown' instead of being left out.
  const facts = { cut, paperStatus, drawer, scan }
  return {
    id,
    type: text(config?.type ?? type ?? transport) ?? '',
    ...Object.fromEntries(Object.entries(facts).map(([key, value]) => [key, answerOf(value)])),
  }
}

export function buildReport({ bridge, userAgent, hardware, printers, prints, now }: ReportDeps) {
  const facts = appFacts(bridge, 'appInfo')
  const agent = parseAgent(userAgent)
  const { bridge: available, version, transports, profiles } = printers.capabilities()
  const stated = isPlainObject(transports) ? transports : {}
  const printerProfiles: PrinterProfile[] = Array.isArray(profiles) ? profiles.filter(isProfile) : []
  const rows = prints.rows()
  const states = rows.map(({ state }) => state)
  // Settled jobs leave this list but remain in `byState` and `unconfirmed`, which count all rows.
  const attention = rows.filter((row) => ATTENTION_STATES.includes(row.state) && !isJobOver(row))
  return {
    apkVersion: text(facts.versionName),
    appVersion: text(facts.versionCode),
    model: text(facts.model) ?? agent.model,
    android: text(facts.android) ?? agent.android,
    bridge: { available: available === true, version: Number(version) || 0 },
    capabilities: {
      transports: Object.fromEntries(
        TRANSPORTS.map((key) => [key, typeof stated[key] === 'boolean' ? stated[key] : 'unknown']),
      ),
      profiles: printerProfiles.map(profileFacts),
    },
    binding: { profileCount: printerProfiles.length, destinations: Object.keys(hardware.bindings()) },
    hardware: {
      byState: Object.fromEntries(
        [...new Set(states)].map((state) => [state, states.filter((other) => other === state).length]),
      ),
      attention: attention
        .slice(0, ATTENTION_SENT)
        .map(({ requestId, state, error, label, destination, createdAt }) => ({
          requestId,
          state,
          code: error?.code ?? '',
          label,
          destination: destination ?? '',
          at: createdAt || now(),
        })),
      unconfirmed: states.filter((state) => state === 'sent_unconfirmed').length,
    },
  }
}
