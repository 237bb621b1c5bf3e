/*
 * Estimates labor cost from time entries, and strips the hourly rate from state that others will
 * see. `laborReport` picks the stores with a rate, turns the period into instants for each store,
 * clips each entry to that window and multiplies the hours left by the store's rate.
 * `hideLaborCosts` copies the path down to the plugin's settings and leaves its input as it was.
 */
import { dayWindow, isDay } from '../../core/business-day.ts'
import { hasOwn, isPlainObject } from '../../core/validate.ts'
import { pluginActive } from '../../schemas/hooks.ts'
import type { Store } from '../../schemas/stores.ts'
import type { State } from '../../state/model.ts'
import { shopTimeZone } from '../../state/time-zone.ts'
import { pluginConfig } from '../switches.ts'
import { manifest } from './manifest.ts'
import type { TimeEntry } from './rows.ts'
import { isNotVoided, pausedMs } from './time-entries.ts'

/** Labor cost of a period at an average hourly rate: an estimate, not a payroll. */

interface LaborOptions {
  storeId?: string | null
  from?: string | null
  to?: string | null
  revenue?: number
  /** Open entries count as worked until then; without it, the report only gives their number. */
  now?: string | null
}

const HOUR_MS = 3_600_000

/**
 * Zero stands both for an inactive plugin and for a rate that was not set, so `laborReport` skips
 * either kind of store with one test.
 */
const hourlyCost = (state: State, storeId: string): number =>
  pluginActive(state, manifest.id, storeId) ? pluginConfig(state, manifest, storeId).laborCosts : 0

interface TimeWindow {
  from: number
  to: number
}

/**
 * Built per store, because each may start its business day at another hour. `to` is exclusive: a
 * plain instant gets 1 ms more, so that the instant itself still counts.
 */
function parseWindow(state: State, { dayStartsAt = '00:00' }: Store, from: string, to: string): TimeWindow {
  const zone = shopTimeZone(state)
  return {
    from: isDay(from) ? dayWindow(from, dayStartsAt, zone).start : Date.parse(from),
    to: isDay(to) ? dayWindow(to, dayStartsAt, zone).end : Date.parse(to) + 1,
  }
}

/**
 * A stay from 08:00 to 17:00 with a one-hour pause gives 8 hours. A stay outside the window gives
 * a negative span, which becomes 0, and an unreadable time gives NaN, which `|| 0` also turns into
 * 0.
 */
function workedHours(entry: TimeEntry, clockOut: string, window: TimeWindow): number {
  const [start, end] = [Math.max(Date.parse(entry.clockIn), window.from), Math.min(Date.parse(clockOut), window.to)]
  return Math.max(0, end - start - pausedMs(entry, start, end)) / HOUR_MS || 0
}

/** Returns null without a period, or if no store has an hourly rate. */
export function laborReport(state: State, options: LaborOptions) {
  const { storeId, from, to, revenue = 0, now } = options
  const stores = state.stores.filter(({ id }) => (!storeId || id === storeId) && hourlyCost(state, id) > 0)
  if (!stores.length || !from || !to) return null
  const totals = { hours: 0, cost: 0, openEntries: 0 }
  for (const store of stores) {
    const window = parseWindow(state, store, from, to)
    const rate = hourlyCost(state, store.id)
    // Without `now`, the hours of people who are still at work are unknown.
    for (const entry of (state.timeEntries ?? []).filter((row) => row.storeId === store.id && isNotVoided(row))) {
      const clockOut = entry.clockOut ?? now
      if (clockOut) {
        const entryHours = workedHours(entry, clockOut, window)
        totals.hours += entryHours
        totals.cost += entryHours * rate
      } else if (Date.parse(entry.clockIn) < window.to) totals.openEntries += 1
    }
  }
  const { hours, cost, openEntries } = totals
  // A cost of 300,000 on a revenue of 1,200,000 gives 25. Without revenue the percentage is null,
  // which avoids a division by zero.
  return { hours, cost, revenue, percent: revenue > 0 ? (cost / revenue) * 100 : null, openEntries }
}

/**
 * Returns the same object if there is no rate to remove, otherwise a copy.
 */
function withoutLaborCosts<Row>(row: Row): Row {
  if (!isPlainObject(row) || !isPlainObject(row.config) || !hasOwn(row.config, 'laborCosts')) return row
  const { laborCosts: _cost, ...config } = row.config
  return { ...row, config }
}

/** Removes the hourly rate, which only the owner may see. */
export function hideLaborCosts<S extends Pick<State, 'settings'>>(state: S): S {
  const { plugins } = state.settings
  const pluginSettings = plugins && hasOwn(plugins, manifest.id) ? plugins[manifest.id] : undefined
  if (!pluginSettings) return state
  const stores =
    pluginSettings.stores &&
    Object.entries(pluginSettings.stores).map(([id, row]) => [id, withoutLaborCosts(row)] as const)
  // The rate can sit in the shop-wide config and in each store's. `stores` must come last, since
  // the first spread still carries the unredacted stores.
  const redacted = { ...withoutLaborCosts(pluginSettings), ...(stores && { stores: Object.fromEntries(stores) }) }
  return { ...state, settings: { ...state.settings, plugins: { ...plugins, [manifest.id]: redacted } } }
}
