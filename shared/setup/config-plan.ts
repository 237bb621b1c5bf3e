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
import { createWriter } from './config-commands.ts'
import { CONFIG_COLLECTIONS, type ConfigDocument, type ConfigRow, validateConfig } from './config-document.ts'
import { currentRows, exportableSetting, INNER_DROPPED, INNER_LISTS, permissionsOf, strip } from './config-export.ts'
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
import { givenByProfile } from './profile.ts'
import { profilePlan } from './profile-plan.ts'

/** What a configuration changes in this shop, and the commands that do it. What the owner changed here is kept. */

export const DIFF_AREAS = [...CONFIG_COLLECTIONS, 'roles', 'permissions', 'plugin', 'config', 'items'] as const

export interface DiffEntry extends IgnoredEntry {
  fields?: string[]
  /** The shop changed it itself, so the file replaces it only where that is confirmed. */
  local?: true
}

export interface ConfigDiff {
  add: DiffEntry[]
  change: DiffEntry[]
  same: DiffEntry[]
  ignored: DiffEntry[]
}

interface WalkOptions {
  /** Confirms every local change, or those of these keys, `<area>:<ref>`. */
  overwrite?: true | readonly string[]
  /** The language of a starting profile's texts. */
  lang?: string
}

const KEPT_ON_CHANGE: Readonly<Record<string, readonly string[]>> = { stores: ['name'] }

const roleRow = (role: Role): ConfigRow => ({
  id: role.id,
  name: role.name ?? '',
  base: role.base,
  active: role.active !== false,
  ...permissionsOf(role),
})

const SEEDS: Readonly<Record<string, readonly object[]>> = {
  paymentMethods: PAYMENT_PRESETS,
  stations: DEFAULT_STATIONS,
  reasons: DEFAULT_REASONS,
  orderTypes: DEFAULT_ORDER_TYPES,
  permissions: DEFAULT_ROLES.map(roleRow),
}

/** The file's value with what it never carries: the costs that variants and options have here. */
function withOwnCosts(area: string, field: string, value: unknown, stored: unknown): unknown {
  if (!INNER_LISTS[area]?.includes(field) || !Array.isArray(value) || !Array.isArray(stored)) return value
  return value.map((entry) => {
    const own = isPlainObject(entry) ? findById(stored, entry.id) : undefined
    const kept = Object.entries(own ?? {}).filter(([key]) => INNER_DROPPED.includes(key))
    return own ? { ...entry, ...Object.fromEntries(kept) } : entry
  })
}

function configWalk(state: State, value: unknown, storeId: string | null, overwrite: WalkOptions['overwrite']) {
  const doc = validateConfig(value)
  if (storeId !== null && !findById(state.stores, storeId)) {
    fail('UNKNOWN_STORE', `configPlan: unknown store ${storeId}`)
  }
  const isGiven = givenByProfile(state.settings.businessType)
  const diff: ConfigDiff = { add: [], change: [], same: [], ignored: [] }
  const held: DiffEntry[] = []
  const writer = createWriter(state)
  const stores = mapStores(state, doc, storeId)
  const incoming = incomingRows(state, doc, storeId, stores)
  const ignoredIn = (area: string) => incoming.ignored.filter((entry) => entry.area === area)

  /** Notes a change, and says whether it may be written. */
  function changes(entry: DiffEntry, local: boolean): boolean {
    const noted: DiffEntry = { ...entry, ...(local && { local: true }) }
    diff.change.push(noted)
    const confirmed = overwrite === true || overwrite?.includes(`${entry.area}:${entry.ref}`)
    if (!local || confirmed) return true
    held.push(noted)
    return false
  }

  /** Compares the rows of one area with those here, and returns the new ones. */
  function compareRows(
    area: string,
    rows: readonly ConfigRow[],
    current: readonly ConfigRow[],
    seen: (row: ConfigRow) => ConfigRow,
    write: (row: ConfigRow) => void,
  ): ConfigRow[] {
    const here = new Map(current.map((row) => [row.id, row]))
    const added: ConfigRow[] = []
    for (const row of rows) {
      const entry = { area, ref: row.id }
      const stored = here.get(row.id)
      if (!stored) {
        diff.add.push(entry)
        added.push(row)
        continue
      }
      const now = seen(stored)
      const kept = ['id', ...(KEPT_ON_CHANGE[area] ?? [])]
      const fields = Object.keys(row).filter((key) => !kept.includes(key) && !isEqualJson(now[key], row[key]))
      if (!fields.length) {
        diff.same.push(entry)
        continue
      }
      const seed = findById(SEEDS[area] as ConfigRow[] | undefined, row.id)
      const defaults = ENTITY_SCHEMAS[area]?.fields ?? {}
      const isOwn = (key: string) =>
        hasOwn(stored, key) &&
        !isEqualJson(now[key], defaults[key]?.default) &&
        !(seed && isEqualJson(now[key], seed[key])) &&
        !isGiven(area, row.id, key, now[key])
      if (!changes({ ...entry, fields }, fields.some(isOwn))) continue
      write({
        id: row.id,
        ...Object.fromEntries(fields.map((key) => [key, withOwnCosts(area, key, row[key], stored[key])])),
      })
    }
    return added
  }

  function walkRows(area: RowArea): void {
    diff.ignored.push(...ignoredIn(area))
    const change = (row: ConfigRow) => writer.change(area, row)
    const added = compareRows(area, incoming.rows[area], currentRows(state, area), (row) => strip(area, row), change)
    writer.add(area, added)
  }

  function walkRoles(area: 'roles' | 'permissions', rows: readonly ConfigRow[]): void {
    const write = (row: ConfigRow) => writer.commands.push(planUpsert('roles', row, area))
    const own = roleList(state).map(roleRow)
    for (const row of compareRows(area, rows, own, (role) => role, write)) write(row)
  }

  for (const area of CONFIG_COLLECTIONS) walkRows(area)
  walkRoles('roles', incomingRoles(doc))
  if (doc.permissions?.some(({ role }) => role === 'owner')) {
    diff.ignored.push({ area: 'permissions', ref: 'owner', reason: 'owner' })
  }
  walkRoles('permissions', incomingPermissions(doc))
  const plugins = { state, doc, storeId, stores, diff, changes, commands: writer.commands }
  walkPlugins(plugins)
  walkSettings(plugins)
  walkRows('items')
  writer.finish()
  return { diff, held, commands: writer.commands }
}

interface PluginWalk {
  state: State
  doc: ConfigDocument
  storeId: string | null
  stores: StoreMap
  diff: ConfigDiff
  changes(entry: DiffEntry, local: boolean): boolean
  commands: PlanCommand[]
}

/** Switches on what is on in the file; a plugin is never switched off. */
function walkPlugins({ state, doc, stores, diff, commands }: PluginWalk): void {
  const listed = doc.plugins ?? []
  const known = loadedPlugins().flatMap(({ id }) => listed.filter((row) => row.id === id))
  for (const { id, stores: named } of known) {
    for (const storeId of new Set(named.flatMap((store) => stores.of(store) ?? []))) {
      const entry = { area: 'plugin', ref: `${id}@${storeId}` }
      if (pluginActive(state, id, storeId)) {
        diff.same.push(entry)
        continue
      }
      diff.add.push(entry)
      commands.push({ type: 'plugins.enable', data: { id, storeId }, ...entry })
    }
  }
  const unknown = listed.filter(({ id }) => !findLoadedPlugin(id))
  diff.ignored.push(...unknown.map(({ id }): DiffEntry => ({ area: 'plugin', ref: id, reason: 'unknown' })))
}

function walkSettings({ state, doc, storeId, stores, diff, changes, commands }: PluginWalk): void {
  const source = stores.pairs[0]?.[0]
  for (const [id, entry] of Object.entries(doc.pluginConfig ?? {})) {
    const manifest = findLoadedPlugin(id)?.manifest
    if (!manifest?.settings) {
      diff.ignored.push({ area: 'config', ref: id, reason: 'unknown' })
      continue
    }
    /** The common values as they will be, which a store without its own takes over. */
    const common: PlainObject = pluginConfig(state, manifest)
    /** Neither the default nor what an earlier run of this import has written. */
    const isChosen = (key: string) => {
      const value = pluginConfig(state, manifest)[key]
      return !isEqualJson(value, manifest.settings?.[key]?.default) && !isEqualJson(value, entry.config?.[key])
    }

    const plan = (key: string, value: unknown, store: string | null) => {
      if (!exportableSetting(id, key)) {
        diff.ignored.push({ area: 'config', ref: `${id}.${key}`, reason: 'setting' })
        return
      }
      const ref = `${id}.${key}${store === null ? '' : `@${store}`}`
      const own = store !== null && pluginStoreOverrides(state, id, store).includes(key)
      if (isEqualJson(own ? pluginConfig(state, manifest, store)[key] : common[key], value)) {
        diff.same.push({ area: 'config', ref })
        return
      }
      if (!changes({ area: 'config', ref, fields: [key] }, own || isChosen(key))) return
      if (store === null) common[key] = value
      const data = { id, config: { [key]: value }, ...(store !== null && { storeId: store }) }
      commands.push({ type: 'plugins.configure', data, area: 'config', ref })
    }
    const isShared = (key: string) => settingScope(id, key) === 'shop'

    if (storeId === null) {
      for (const [key, value] of Object.entries(entry.config ?? {})) plan(key, value, null)
      for (const [store, values] of Object.entries(entry.stores ?? {})) {
        const target = stores.of(store)
        if (target === undefined) diff.ignored.push({ area: 'config', ref: `${id}@${store}`, reason: 'store' })
        else for (const [key, value] of Object.entries(values)) if (!isShared(key)) plan(key, value, target)
      }
    } else if (source !== undefined) {
      const values: PlainObject = { ...entry.config, ...entry.stores?.[source] }
      for (const [key, value] of Object.entries(values)) plan(key, value, isShared(key) ? null : storeId)
    }
  }
}

/** A starting profile, handed over in place of a configuration, plans what it sets in one store. */
function walk(state: State, doc: unknown, storeId: string | null, { overwrite, lang }: WalkOptions) {
  if (!isPlainObject(doc) || 'format' in doc || typeof doc.businessType !== 'string') {
    return configWalk(state, doc, storeId, overwrite)
  }
  const plan = profilePlan(state, doc, storeId ?? state.stores[0]?.id ?? '', lang ? { lang } : {})
  const add = plan.commands.map(({ area, ref }) => ({ area, ref }))
  return { diff: { add, change: [], same: [], ignored: plan.ignored }, held: [], commands: plan.commands }
}

export function configDiff(
  state: State,
  doc: unknown,
  storeId: string | null = null,
  options: WalkOptions = {},
): ConfigDiff {
  return walk(state, doc, storeId, options).diff
}

/** The commands for the state of this moment; whoever applies them later plans again. */
export function configPlan(state: State, doc: unknown, storeId: string | null = null, options: WalkOptions = {}) {
  const { commands, held, diff } = walk(state, doc, storeId, options)
  return { commands, held, ignored: diff.ignored }
}

/** The entries of a diff gathered by area, for a preview. */
export function diffByArea(diff: ConfigDiff): Array<[area: string, entries: ConfigDiff]> {
  const areas = new Map<string, ConfigDiff>()
  for (const kind of ['add', 'change', 'same', 'ignored'] as const) {
    for (const entry of diff[kind]) {
      const entries = areas.get(entry.area) ?? { add: [], change: [], same: [], ignored: [] }
      entries[kind].push(entry)
      areas.set(entry.area, entries)
    }
  }
  const place = (area: string) => (DIFF_AREAS as readonly string[]).indexOf(area) + 1 || DIFF_AREAS.length + 1
  return [...areas].sort(([one], [other]) => place(one) - place(other))
}
