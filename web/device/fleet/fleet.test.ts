/*
 * Checks what a till reports when its app states little, and how version texts are read and
 * compared. The reports come from stubbed dependencies with a fixed clock, so each expected value
 * can be traced to one input.
 */
import { expect, test } from 'vitest'
import type { PrintRow } from '../hardware/print-rows.ts'
import { compareVersions } from '../version.ts'
import { buildReport, parseAgent, type ReportDeps } from './fleet-report.ts'

/**
 * `bridgeCall` answers null, which `appFacts` turns into an empty object. The model and Android
 * version therefore come from the user agent.
 */
const deps = (capabilities: object, rows: Partial<PrintRow>[] = []): ReportDeps => ({
  bridge: { offers: () => false, bridgeCall: () => null },
  userAgent: 'Mozilla/5.0 (Linux; Android 13; SM-T500 Build/TP1A; wv) AppleWebKit/537.36',
  hardware: { bindings: () => ({ kitchen: 'k' }) },
  printers: { capabilities: () => ({ ...capabilities }) },
  prints: { rows: () => rows as PrintRow[] },
  now: () => 9,
})

test('a device report marks as unknown what the app doesn’t state', () => {
  const browser = { ok: true, bridge: false, version: 0, transports: { system: true }, profiles: [] }
  // Five more than the report lists. The rows have no `createdAt`, so their `at` is the stubbed
  // time, 9.
  const attention = Array.from({ length: 25 }, (_, at) => ({ requestId: `j${at}`, state: 'outcome_unknown' }) as const)
  expect(buildReport(deps(browser, [{ requestId: 'done', state: 'sent_unconfirmed' }, ...attention]))).toMatchObject({
    apkVersion: null,
    model: 'SM-T500',
    android: '13',
    bridge: { available: false, version: 0 },
    capabilities: { transports: { tcp: 'unknown', usb: 'unknown', bluetooth: 'unknown', system: true }, profiles: [] },
    binding: { profileCount: 0, destinations: ['kitchen'] },
    hardware: {
      byState: { outcome_unknown: 25, sent_unconfirmed: 1 },
      attention: { length: 20, 0: { requestId: 'j0', code: '', at: 9 } },
      unconfirmed: 1,
    },
  })
  const profiles = [
    { id: 'default', config: { type: 'usb' }, capabilities: { cut: 'yes', scan: false, drawer: 'maybe' } },
  ]
  // 'maybe' is neither yes nor no, and `paperStatus` isn't stated at all. Both end as 'unknown',
  // while false becomes 'no'.
  expect(buildReport(deps({ bridge: true, version: 2, profiles })).capabilities.profiles).toEqual([
    { id: 'default', type: 'usb', cut: 'yes', paperStatus: 'unknown', drawer: 'unknown', scan: 'no' },
  ])
})

test.each([
  ['Android 14; Pixel 7)', { android: '14', model: 'Pixel 7' }],
  ['Android 9;', { android: '9', model: null }],
  ['Macintosh; Intel Mac OS X', { android: null, model: null }],
])('parseAgent finds the Android version and the model in "%s"', (agent, found) =>
  expect(parseAgent(agent)).toEqual(found),
)

// As text, '1.10' would sort before '1.9'. As numbers, 10 is more than 9. A missing part counts as
// zero.
test.each([
  ['1.2', '1.2.0', 0],
  ['1.10', '1.9', 1],
  ['1.1439', '1.1440', -1],
  ['0', '0.1', -1],
] as const)('compareVersions compares %s and %s number by number', (one, other, order) =>
  expect(compareVersions(one, other)).toBe(order),
)
