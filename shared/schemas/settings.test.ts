/*
 * Runs the `settings.update` command on a test shop and checks what is refused, how input merges
 * with stored settings, and the order of the keys.
 */
import { expect, test } from 'vitest'
import type { State } from '../state/model.ts'
import { command, refusal, run, shop } from '../testing/shop.ts'
import { defaultSettings } from './settings.ts'

const update = (data: Record<string, unknown>, stored: object = {}) =>
  run(shop({ settings: stored as State['settings'] }), command('settings.update', data)).settings

// The row with `currency: 'x'` and `colour` has two errors, but reports only the unknown key,
// because all keys are checked before any value.
test.each<[data: Record<string, unknown>, detail: string]>([
  [{ plugins: {} }, 'UNKNOWN_FIELD: data.plugins is not a known setting'],
  [{ currency: 'x', colour: 'red' }, 'UNKNOWN_FIELD: data.colour'],
  [{ currency: 'idr' }, 'INVALID_CURRENCY: data.currency must be a 3-letter ISO code'],
  [{ currency: 'EURO' }, 'INVALID_STRING'],
  [{ paperWidth: 57 }, 'INVALID_PAPER_WIDTH: data.paperWidth must be 58 or 80'],
  [{ cashDenominations: [500, 500] }, 'DUPLICATE: data.cashDenominations contains duplicate denomination "500"'],
  [{ cashDenominations: [] }, 'INVALID_ARRAY'],
  [{ utcOffsetMinutes: 841 }, 'INVALID_NUMBER'],
  [{ receiptLanguage: 'de' }, 'INVALID_ENUM'],
])('invalid settings are refused: %j', (data, detail) => {
  expect(refusal(() => update(data))).toContain(detail)
})

test('updating settings changes only fields that are sent, and null restores a default', () => {
  const plugins = { team: { enabled: false } }
  const stored = { plugins, older: 1, paperWidth: 58, costing: 'average', orders: { enabled: true } }
  const settings = update(
    { cashDenominations: [1000, 500, 2000], paperWidth: null, costing: null, orders: null },
    stored,
  )
  // `requireShift` is true by default and isn't named in `stored` or the input: false comes from
  // the test shop. `older` isn't a known setting either, yet it stays, because only the keys of
  // the input are checked.
  expect(settings).toEqual({
    ...defaultSettings(),
    requireShift: false,
    cashDenominations: [2000, 1000, 500],
    plugins,
    older: 1,
  })
  // -840 is the lowest offset that is accepted, just as 841 above is the first one too high.
  expect(update({ utcOffsetMinutes: -840, timeZone: 'anywhere' })).toMatchObject({ utcOffsetMinutes: -840 })
})

test('updating settings adds missing defaults in their usual order', () => {
  const state = { ...shop(), settings: { plugins: {}, businessName: 'Ana' } } as unknown as State
  const { settings } = run(state, command('settings.update'))
  // `businessName` was stored after `plugins`, but takes its place among the defaults.
  expect(Object.keys(settings)).toEqual([...Object.keys(defaultSettings()), 'plugins'])
  expect(settings.businessName).toBe('Ana')
})
