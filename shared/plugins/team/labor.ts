import { dayWindow, isDay } from '../../core/business-day.ts'
import { hasOwn, isPlainObject } from '../../core/validate.ts'
import { pluginActive } from '../../schemas/hooks.ts'
import type { Store } from '../../schemas/stores.ts'
import type { State } from '../../state/model.ts'
import { shopTimeZone } from '../../state/time-zone.ts'
import { pluginConfig } from '../switches.ts'
import { manifest } from './manifest.ts'
import type { TimeEntry } from './rows.ts'
import { isLive, pausedMs } from './time-entries.ts'

/** What the paid time of a period costs at an average rate: an estimate, never a payroll. */

interface LaborOptions {
  storeId?: string | null
  from?: string | null
  to?: string | null
  revenue?: number
  /** Up to when open entries count; without it they don't. */
  now?: string | null
}

const HOUR_MS = 3_600_000

const hourlyCost = (state: State, storeId: string): number =>
  pluginActive(state, manifest.id, storeId) ? pluginConfig(state, manifest, storeId).laborCosts : 0

interface Window {
  from: number
  to: number
}

function windowOf(state: State, { dayStartsAt = '00:00' }: Store, from: string, to: string): Window {
  const zone = shopTimeZone(state)
  return {
    from: isDay(from) ? dayWindow(from, dayStartsAt, zone).start : Date.parse(from),
    to: isDay(to) ? dayWindow(to, dayStartsAt, zone).end : Date.parse(to) + 1,
  }
}

function workedHours(entry: TimeEntry, left: string, window: Window): number {
  const [start, end] = [Math.max(Date.parse(entry.clockIn), window.from), Math.min(Date.parse(left), window.to)]
  return Math.max(0, end - start - pausedMs(entry, start, end)) / HOUR_MS || 0
}

export function laborReport(state: State, options: LaborOptions) {
  const { storeId, from, to, revenue = 0, now } = options
  const stores = state.stores.filter(({ id }) => (!storeId || id === storeId) && hourlyCost(state, id) > 0)
  if (!stores.length || !from || !to) return null
  const totals = { hours: 0, cost: 0, openEntries: 0 }
  for (const store of stores) {
    const window = windowOf(state, store, from, to)
    const rate = hourlyCost(state, store.id)
    // Of those who are still at work nobody knows yet how long it takes.
    for (const entry of (state.timeEntries ?? []).filter((row) => row.storeId === store.id && isLive(row))) {
      const left = entry.clockOut ?? now
      if (left) {
        const worked = workedHours(entry, left, window)
        totals.hours += worked
        totals.cost += worked * rate
      } else if (Date.parse(entry.clockIn) < window.to) totals.openEntries += 1
    }
  }
  const { hours, cost, openEntries } = totals
  return { hours, cost, revenue, percent: revenue > 0 ? (cost / revenue) * 100 : null, openEntries }
}

function withoutCost<Row>(row: Row): Row {
  if (!isPlainObject(row) || !isPlainObject(row.config) || !hasOwn(row.config, 'laborCosts')) return row
  const { laborCosts: _cost, ...config } = row.config
  return { ...row, config }
}

/** What an hour of work costs is for the owner alone. */
export function hideLaborCosts<S extends Pick<State, 'settings'>>(state: S): S {
  const { plugins } = state.settings
  const entry = plugins && hasOwn(plugins, manifest.id) ? plugins[manifest.id] : undefined
  if (!entry) return state
  const stores = entry.stores && Object.entries(entry.stores).map(([id, row]) => [id, withoutCost(row)] as const)
  const hidden = { ...withoutCost(entry), ...(stores && { stores: Object.fromEntries(stores) }) }
  return { ...state, settings: { ...state.settings, plugins: { ...plugins, [manifest.id]: hidden } } }
}
