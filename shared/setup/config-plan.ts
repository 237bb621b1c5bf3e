/*
 * Works out what a configuration would change in a shop, without changing the state itself. walk
 * sends a starting profile to profilePlan and anything else to planConfig, which validates the
 * document, adapts its rows to this shop and compares them area by area. Each difference goes into
 * the diff; those that may be written also become commands, and unconfirmed local changes are held
 * back. All steps add to the one command list of the planner, so the order of the calls in
 * planConfig is the order of the commands. configDiff and configPlan run the same walk and return
 * different parts of it.
 */
import { fail } from '../core/errors.ts'
import { isEqualJson } from '../core/json.ts'
import { findById, hasOwn, isPlainObject, type PlainObject } from '../core/validate.ts'
import { findLoadedPlugin, loadedPlugins } from '../plugins/loader.ts'
import { pluginConfig, pluginStoreOverrides, settingScope } from '../plugins/switches.ts'
import { pluginActive } from '../schemas/hooks.ts'
import { DEFAULT_ORDER_TYPES } from '../schemas/order-types.ts'
import { PAYMENT_PRESETS } from '../schemas/payment-methods.ts'
import { DEFAULT_REASONS } from '../schemas/reasons.ts'
import { DEFAULT_ROLES, roleList } from '../schemas/role-rights.ts'
import type { Role } from '../schemas/roles.ts'
import { DEFAULT_STATIONS } from '../schemas/stations.ts'
import type { State } from '../state/model.ts'
import { createCommandPlanner } from './config-commands.ts'
import { CONFIG_COLLECTIONS, type ConfigDocument, type ConfigRow, validateConfig } from './config-document.ts'
import {
  currentRows,
  effectiveRights,
  exportableSetting,
  INNER_DROPPED_FIELDS,
  INNER_LISTS,
  strip,
} from './config-export.ts'
import {
  incomingPermissions,
  incomingRoles,
  incomingRows,
  mapStores,
  type RowArea,
  type StoreMap,
} from './config-incoming.ts'
import { ENTITY_SCHEMAS } from './entity-schemas.ts'
import { type IgnoredEntry, type PlanCommand, planUpsert } from './plan.ts'
import { createProfileValueCheck } from './profile.ts'
import { profilePlan } from './profile-plan.ts'

/**
 * Compares a configuration with this shop, and plans the commands that apply it. Changes that the owner made here stay,
 * unless overwriting them is confirmed.
 */

export const DIFF_AREAS = [...CONFIG_COLLECTIONS, 'roles', 'permissions', 'plugin', 'config', 'items'] as const

/**
 * `ref` is the row's id, or for plugins `<plugin>@<store>` and for settings `<plugin>.<key>`, with
 * `@<store>` added for one store.
 */
export interface DiffEntry extends IgnoredEntry {
  fields?: string[]
  /** The shop has changed this itself: the file replaces it only if that is confirmed. */
  local?: true
}

/**
 * `change` also contains the entries that are held back, so its length isn't the number of changes
 * that will be written.
 */
export interface ConfigDiff {
  add: DiffEntry[]
  change: DiffEntry[]
  same: DiffEntry[]
  ignored: DiffEntry[]
}

interface PlanOptions {
  /** Confirms every local change, or those of these keys, `<area>:<ref>`. */
  overwrite?: true | readonly string[]
  /** The language of a starting profile's texts. */
  lang?: string
}

/**
 * A store that exists here keeps its name when it takes over the values of a file. A store that is
 * added gets the name from the file.
 */
const KEPT_ON_CHANGE: Readonly<Record<string, readonly string[]>> = { stores: ['name'] }

/**
 * Gives a stored role the form that roles have in a file, with the same defaults: no name becomes
 * empty text, and a missing `active` counts as true.
 */
const roleRow = (role: Role): ConfigRow => ({
  id: role.id,
  name: role.name ?? '',
  base: role.base,
  active: role.active !== false,
  ...effectiveRights(role),
})

/**
 * Lets compareRows tell an untouched default row from one edited here. Areas that aren't listed
 * have no default rows; the permissions use roleRow because they are compared in that form.
 */
const DEFAULT_ROWS: Readonly<Record<string, readonly object[]>> = {
  paymentMethods: PAYMENT_PRESETS,
  stations: DEFAULT_STATIONS,
  reasons: DEFAULT_REASONS,
  orderTypes: DEFAULT_ORDER_TYPES,
  permissions: DEFAULT_ROLES.map(roleRow),
}

/** Adds the stored costs and stock of variants and options, which a file never contains. */
function withStoredCosts(area: string, field: string, value: unknown, stored: unknown): unknown {
  // Matches entries by id. A file's `{ id: 'l', price: 3 }` and a stored `{ id: 'l', price: 2,
  // cost: 1 }` give price 3 and cost 1. Entries that are new here stay as the file has them.
  // Without this step, the list written back would lack its costs and stock.
  if (!INNER_LISTS[area]?.includes(field) || !Array.isArray(value) || !Array.isArray(stored)) return value
  return value.map((entry) => {
    const storedEntry = isPlainObject(entry) ? findById(stored, entry.id) : undefined
    const costs = Object.entries(storedEntry ?? {}).filter(([key]) => INNER_DROPPED_FIELDS.includes(key))
    return storedEntry ? { ...entry, ...Object.fromEntries(costs) } : entry
  })
}

function planConfig(state: State, value: unknown, storeId: string | null, overwrite: PlanOptions['overwrite']) {
  const doc = validateConfig(value)
  if (storeId !== null && !findById(state.stores, storeId)) {
    fail('UNKNOWN_STORE', `configPlan: unknown store ${storeId}`)
  }
  const isProfileValue = createProfileValueCheck(state.settings.businessType)
  const diff: ConfigDiff = { add: [], change: [], same: [], ignored: [] }
  // Holds the same entry objects as `diff.change`, limited to those without a confirmation.
  const held: DiffEntry[] = []
  const planner = createCommandPlanner(state)
  const stores = mapStores(state, doc, storeId)
  const incoming = incomingRows(state, doc, storeId, stores)
  const ignoredIn = (area: string) => incoming.ignored.filter((entry) => entry.area === area)

  /** Adds a change to the diff. Returns false if it still needs a confirmation. */
  function recordChange(entry: DiffEntry, isLocal: boolean): boolean {
    const recorded: DiffEntry = { ...entry, ...(isLocal && { local: true }) }
    diff.change.push(recorded)
    // A confirmation by key names the area and the row, such as `taxes:vat`, and so covers all
    // changed fields of that row.
    const isConfirmed = overwrite === true || overwrite?.includes(`${entry.area}:${entry.ref}`)
    if (!isLocal || isConfirmed) return true
    held.push(recorded)
    return false
  }

  /**
   * Compares the rows of one area with the shop's. Calls `write` for changes that need no confirmation, and returns the
   * new rows.
   */
  function compareRows(
    area: string,
    rows: readonly ConfigRow[],
    current: readonly ConfigRow[],
    normalize: (row: ConfigRow) => ConfigRow,
    write: (row: ConfigRow) => void,
  ): ConfigRow[] {
    const currentById = new Map(current.map((row) => [row.id, row]))
    const added: ConfigRow[] = []
    for (const row of rows) {
      const entry = { area, ref: row.id }
      const stored = currentById.get(row.id)
      if (!stored) {
        diff.add.push(entry)
        added.push(row)
        continue
      }
      // Compares in the form of a file: a stored row that lacks a field equals a file that states
      // the field's default.
      const normalized = normalize(stored)
      const ignoredKeys = ['id', ...(KEPT_ON_CHANGE[area] ?? [])]
      // Goes through the keys of the file's row only. A field that the file doesn't mention is
      // neither reported nor cleared.
      const fields = Object.keys(row).filter(
        (key) => !ignoredKeys.includes(key) && !isEqualJson(normalized[key], row[key]),
      )
      if (!fields.length) {
        diff.same.push(entry)
        continue
      }
      const defaultRow = findById(DEFAULT_ROWS[area] as ConfigRow[] | undefined, row.id)
      const schemaFields = ENTITY_SCHEMAS[area]?.fields ?? {}
      // A value counts as the shop's own only if it is stored and differs from the schema's
      // default, the default row and the starting profile. With a schema default of 0 and a
      // default row of 5, a stored 0 or 5 may be replaced, while 7 needs a confirmation. `stored`
      // is asked for the key because `normalized` also contains filled-in defaults.
      const isChangedHere = (key: string) =>
        hasOwn(stored, key) &&
        !isEqualJson(normalized[key], schemaFields[key]?.default) &&
        !(defaultRow && isEqualJson(normalized[key], defaultRow[key])) &&
        !isProfileValue(area, row.id, key, normalized[key])
      // One local field holds back the whole row, including its other changes, so a row is never
      // half applied.
      if (!recordChange({ ...entry, fields }, fields.some(isChangedHere))) continue
      // Writes the id and the changed fields, not the full row, so fields that are equal or kept
      // stay out of the command.
      write({
        id: row.id,
        ...Object.fromEntries(fields.map((key) => [key, withStoredCosts(area, key, row[key], stored[key])])),
      })
    }
    return added
  }

  function planRows(area: RowArea): void {
    diff.ignored.push(...ignoredIn(area))
    const change = (row: ConfigRow) => planner.change(area, row)
    // Changes reach the planner during the comparison, new rows after it. A change that refers to
    // a row added just below is postponed by the planner until that row is planned.
    const added = compareRows(area, incoming.rows[area], currentRows(state, area), (row) => strip(area, row), change)
    planner.add(area, added)
  }

  function planRoles(area: 'roles' | 'permissions', rows: readonly ConfigRow[]): void {
    // Roles and permissions are both stored as roles; the area only tells them apart in the plan.
    // These commands go straight to the list, without the planner's check for missing references.
    const write = (row: ConfigRow) => planner.commands.push(planUpsert('roles', row, area))
    const currentRoles = roleList(state).map(roleRow)
    for (const row of compareRows(area, rows, currentRoles, (role) => role, write)) write(row)
  }

  // Collections come before what may refer to them, plugins are enabled before their settings are
  // written, and items follow near the end. `finish` has to be last: it writes the postponed
  // references, which may point to rows of any area before it.
  for (const area of CONFIG_COLLECTIONS) planRows(area)
  planRoles('roles', incomingRoles(doc))
  // incomingPermissions leaves the owner's line out silently, so it is reported here.
  if (doc.permissions?.some(({ role }) => role === 'owner')) {
    diff.ignored.push({ area: 'permissions', ref: 'owner', reason: 'owner' })
  }
  planRoles('permissions', incomingPermissions(doc))
  const pluginContext = { state, doc, storeId, stores, diff, recordChange, commands: planner.commands }
  planPlugins(pluginContext)
  planPluginSettings(pluginContext)
  planRows('items')
  planner.finish()
  return { diff, held, commands: planner.commands }
}

interface PluginPlanContext {
  state: State
  doc: ConfigDocument
  storeId: string | null
  stores: StoreMap
  diff: ConfigDiff
  recordChange(entry: DiffEntry, local: boolean): boolean
  commands: PlanCommand[]
}

/** Enables the plugins of the file, and never disables one. */
function planPlugins({ state, doc, stores, diff, commands }: PluginPlanContext): void {
  const filePlugins = doc.plugins ?? []
  // Follows the order of the loaded plugins, not that of the file, and leaves out those that
  // aren't loaded.
  const knownPlugins = loadedPlugins().flatMap(({ id }) => filePlugins.filter((row) => row.id === id))
  for (const { id, stores: fileStoreIds } of knownPlugins) {
    // Maps the file's stores to this shop's, each once. For an import of store `a` into `x`, `[a,
    // b]` becomes `[x]`; `b` has no target and is passed over without an entry.
    for (const storeId of new Set(fileStoreIds.flatMap((store) => stores.targetFor(store) ?? []))) {
      const entry = { area: 'plugin', ref: `${id}@${storeId}` }
      if (pluginActive(state, id, storeId)) {
        diff.same.push(entry)
        continue
      }
      diff.add.push(entry)
      commands.push({ type: 'plugins.enable', data: { id, storeId }, ...entry })
    }
  }
  const unknown = filePlugins.filter(({ id }) => !findLoadedPlugin(id))
  diff.ignored.push(...unknown.map(({ id }): DiffEntry => ({ area: 'plugin', ref: id, reason: 'unknown' })))
}

function planPluginSettings({ state, doc, storeId, stores, diff, recordChange, commands }: PluginPlanContext): void {
  // Used only for an import into one store, where there is at most one pair. If the file has no
  // stores, there is none, and no settings are planned.
  const sourceStoreId = stores.pairs[0]?.[0]
  for (const [id, entry] of Object.entries(doc.pluginConfig ?? {})) {
    const manifest = findLoadedPlugin(id)?.manifest
    if (!manifest?.settings) {
      diff.ignored.push({ area: 'config', ref: id, reason: 'unknown' })
      continue
    }
    /** The shop-wide values after the import, which apply to stores without an override. */
    const sharedValues: PlainObject = pluginConfig(state, manifest)
    /** Somebody chose the value: it is neither the default nor the file's, which an earlier run may have written. */
    const isChosen = (key: string) => {
      // With a default of 10 and 15 in the file, a current 10 or 15 may be replaced, but 12 was
      // chosen here and needs a confirmation.
      const value = pluginConfig(state, manifest)[key]
      return !isEqualJson(value, manifest.settings?.[key]?.default) && !isEqualJson(value, entry.config?.[key])
    }

    const planSetting = (key: string, value: unknown, store: string | null) => {
      // Applies the export's rule to the file too, since one written by hand may contain settings
      // that should stay with their shop.
      if (!exportableSetting(id, key)) {
        diff.ignored.push({ area: 'config', ref: `${id}.${key}`, reason: 'setting' })
        return
      }
      const ref = `${id}.${key}${store === null ? '' : `@${store}`}`
      const hasOverride = store !== null && pluginStoreOverrides(state, id, store).includes(key)
      // A store without an override is compared with the shop-wide value as it will be after this
      // import. If that goes from 10 to 15 and the file also gives the store 15, no override is
      // written.
      if (isEqualJson(hasOverride ? pluginConfig(state, manifest, store)[key] : sharedValues[key], value)) {
        diff.same.push({ area: 'config', ref })
        return
      }
      if (!recordChange({ area: 'config', ref, fields: [key] }, hasOverride || isChosen(key))) return
      // Reached only if the change goes ahead. A change that is held back leaves the old value in
      // place for the comparisons with stores.
      if (store === null) sharedValues[key] = value
      const data = { id, config: { [key]: value }, ...(store !== null && { storeId: store }) }
      commands.push({ type: 'plugins.configure', data, area: 'config', ref })
    }
    const isShopWide = (key: string) => settingScope(id, key) === 'shop'

    if (storeId === null) {
      // Shop-wide values go first, because the stores below are compared with the result. Values
      // that a file gives a store for a shop-wide setting are skipped.
      for (const [key, value] of Object.entries(entry.config ?? {})) planSetting(key, value, null)
      for (const [store, values] of Object.entries(entry.stores ?? {})) {
        const target = stores.targetFor(store)
        if (target === undefined) diff.ignored.push({ area: 'config', ref: `${id}@${store}`, reason: 'store' })
        else for (const [key, value] of Object.entries(values)) if (!isShopWide(key)) planSetting(key, value, target)
      }
    } else if (sourceStoreId !== undefined) {
      // Merges both levels, and the store's own value wins: `{ a: 1, b: 2 }` with `{ b: 3 }` gives
      // `{ a: 1, b: 3 }`. They are written for the target store alone, so that other stores keep
      // theirs, except for settings that exist only for the whole shop.
      const values: PlainObject = { ...entry.config, ...entry.stores?.[sourceStoreId] }
      for (const [key, value] of Object.entries(values)) planSetting(key, value, isShopWide(key) ? null : storeId)
    }
  }
}

/**
 * Compares a configuration with the shop, and plans the commands that apply it. Also accepts a starting profile, for
 * one store.
 */
function walk(state: State, doc: unknown, storeId: string | null, { overwrite, lang }: PlanOptions) {
  // A profile is an object with a text `businessType` and no `format` key. Everything else goes to
  // planConfig, which also refuses what isn't a configuration at all.
  if (!isPlainObject(doc) || 'format' in doc || typeof doc.businessType !== 'string') {
    return planConfig(state, doc, storeId, overwrite)
  }
  // Without a given store, a profile goes to the shop's first one. Its commands are all listed as
  // additions and none is held back, so `overwrite` has no effect here.
  const plan = profilePlan(state, doc, storeId ?? state.stores[0]?.id ?? '', lang ? { lang } : {})
  const add = plan.commands.map(({ area, ref }) => ({ area, ref }))
  return { diff: { add, change: [], same: [], ignored: plan.ignored }, held: [], commands: plan.commands }
}

export function configDiff(
  state: State,
  doc: unknown,
  storeId: string | null = null,
  options: PlanOptions = {},
): ConfigDiff {
  // Entries marked `local` are listed whether or not they are confirmed; which ones are held back
  // is told by configPlan.
  return walk(state, doc, storeId, options).diff
}

/** The commands fit the current state only: plan again before applying them later. */
export function configPlan(state: State, doc: unknown, storeId: string | null = null, options: PlanOptions = {}) {
  // To apply what is in `held`, plan again with the `<area>:<ref>` keys of those entries in
  // `overwrite`.
  const { commands, held, diff } = walk(state, doc, storeId, options)
  return { commands, held, ignored: diff.ignored }
}

/** Groups the entries of a diff by area, for a preview. */
export function diffByArea(diff: ConfigDiff): Array<[area: string, entries: ConfigDiff]> {
  const areas = new Map<string, ConfigDiff>()
  for (const kind of ['add', 'change', 'same', 'ignored'] as const) {
    for (const entry of diff[kind]) {
      // Each area gets all four lists, even if some stay empty. The entries are those of the diff,
      // not copies.
      const entries = areas.get(entry.area) ?? { add: [], change: [], same: [], ignored: [] }
      entries[kind].push(entry)
      areas.set(entry.area, entries)
    }
  }
  // Positions start at 1, so that the 0 of an unlisted area falls through to the last place:
  // stores are 1, items 13, and unlisted areas 14, in the order in which they were found.
  const areaPosition = (area: string) => (DIFF_AREAS as readonly string[]).indexOf(area) + 1 || DIFF_AREAS.length + 1
  return [...areas].sort(([a], [b]) => areaPosition(a) - areaPosition(b))
}
