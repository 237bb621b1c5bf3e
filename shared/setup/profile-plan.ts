/*
 * Compares a starting profile with the current state of one store and lists what still has to be
 * set. `profilePlan` validates the profile, then runs five planners in a fixed order and joins
 * their entries. Each planner reads the state without changing it, and returns commands mixed with
 * ignored entries, which are told apart at the end by their `type` field. The commands don't run
 * here: the caller applies them.
 */
import { isEqualJson } from '../core/json.ts'
import { findById, type PlainObject } from '../core/validate.ts'
import { findLoadedPlugin } from '../plugins/loader.ts'
import { pluginConfig, settingScope } from '../plugins/switches.ts'
import { pluginActive } from '../schemas/hooks.ts'
import { orderTypeList } from '../schemas/order-types.ts'
import type { State } from '../state/model.ts'
import { type IgnoredEntry, type PlanCommand, planUpsert } from './plan.ts'
import { type ByLanguage, type Profile, TAGS_MAX, validateProfile } from './profile.ts'

interface PlanTarget {
  state: State
  profile: Profile
  storeId: string
  lang: string
}

/**
 * An empty array means that the state already has what the profile asks for.
 */
type Planner = (target: PlanTarget) => Array<PlanCommand | IgnoredEntry>

/**
 * Falls back to English: for `fr`, a text with just `en` and `id` gives the `en` one.
 */
const localText = (text: ByLanguage, lang: string) => (typeof text === 'string' ? text : (text[lang] ?? text.en))

const planPlugins: Planner = ({ state, profile, storeId }) =>
  profile.plugins.flatMap(({ id, config = {} }) => {
    const settings = findLoadedPlugin(id)?.manifest.settings ?? {}
    const current = pluginConfig(state, { id, settings }, storeId)
    // Values that already match are dropped first, so they are neither set again nor reported as
    // ignored.
    const changes = Object.entries(config).filter(([key, value]) => !isEqualJson(current[key], value))
    // Enabling comes before the settings of the same plugin. A plugin that is already active still
    // gets its missing settings.
    return [
      ...(pluginActive(state, id, storeId)
        ? []
        : [{ type: 'plugins.enable' as const, data: { id, storeId }, area: 'plugin', ref: id }]),
      ...changes.map(([key, value]): PlanCommand | IgnoredEntry => {
        const entry = { area: 'config', ref: `${id}.${key}` }
        // Somebody chose another value than the default: it stays.
        if (!isEqualJson(current[key], settings[key]?.default)) return entry
        // A shop-wide setting is sent without a store, and others apply to the planned store
        // alone.
        const scope = settingScope(id, key) === 'shop' ? {} : { storeId }
        return { type: 'plugins.configure', data: { id, config: { [key]: value }, ...scope }, ...entry }
      }),
    ]
  })

const planProofTags: Planner = ({ state, profile, storeId, lang }) => {
  const profileTags = profile.store?.proofTags?.[lang] ?? profile.store?.proofTags?.en ?? []
  const tags = findById(state.stores, storeId)?.proofTags ?? []
  const missing = profileTags.filter((tag) => !tags.includes(tag))
  if (!missing.length) return []
  // All or nothing: with 29 tags in the store and 3 missing, the total of 32 exceeds the limit of
  // 30, so none is added.
  if (tags.length + missing.length > TAGS_MAX) return [{ area: 'proofTag', ref: storeId }]
  // The command carries the whole list, with the store's own tags first.
  return [planUpsert('stores', { id: storeId, proofTags: [...tags, ...missing] }, 'proofTag')]
}

const planPayments: Planner = ({ state, profile, lang }) =>
  profile.paymentMethods.flatMap(({ id, name, type, proofPhoto }): Array<PlanCommand | IgnoredEntry> => {
    const proof = proofPhoto ? { proofPhoto } : {}
    const method = findById(state.paymentMethods, id)
    if (!method) {
      // A profile may name a method by id alone, expecting it to exist. If it was deleted, there
      // is no name or type to create it from, so it is listed as ignored.
      if (!name || !type) return [{ area: 'payment', ref: id }]
      return [
        planUpsert('paymentMethods', { id, name: localText(name, lang), type, active: true, ...proof }, 'payment'),
      ]
    }
    if (!proofPhoto || method.proofPhoto === proofPhoto) return []
    // The shop is stricter than the profile here, and planning `optional` would loosen its rule.
    if (method.proofPhoto === 'required') return [{ area: 'payment', ref: id, field: 'proofPhoto' }]
    return [planUpsert('paymentMethods', { id, ...proof }, 'payment')]
  })

/** Order types apply to all stores: existing ones stay if the shop has stored its own, or has a second store. */
const planOrderTypes: Planner = ({ state, profile }) => {
  // This freezes existing types only: a type that is missing is still added below, if the profile
  // gives its kind.
  const isFrozen = Boolean(state.orderTypes?.length) || state.stores.length > 1
  return profile.orderTypes.flatMap((row): Array<PlanCommand | IgnoredEntry> => {
    const { id, kind, ...profileValues } = row
    const type = findById(orderTypeList(state), id) as PlainObject | undefined
    if (!type) {
      if (!kind) return [{ area: 'orderType', ref: id }]
      // The row is spread last, so a profile's `serviceCharge: false` overrides the default.
      return [planUpsert('orderTypes', { serviceCharge: true, active: true, ...row }, 'orderType')]
    }
    // `id` and `kind` are left out of the comparison, so an existing type keeps its kind even if
    // the profile names another.
    const changes = Object.entries(profileValues).filter(([key, value]) => type[key] !== value)
    if (isFrozen) return changes.map(([field]) => ({ area: 'orderType', ref: id, field }))
    return changes.length ? [planUpsert('orderTypes', { id, ...Object.fromEntries(changes) }, 'orderType')] : []
  })
}

const planCatalogue: Planner = ({ state, profile, lang }) =>
  (['categories', 'items'] as const).flatMap((entity) => {
    // Rows are matched by id alone. An existing row stays as it is, whatever its name, which also
    // makes a second plan empty.
    const rows = (profile.catalogue?.[entity] ?? [])
      .filter(({ id }) => !findById<{ id: string }>(state[entity], id))
      .map((row) => ({ ...row, name: localText(row.name, lang) }))
    if (!rows.length) return []
    // Categories are imported before items, in one command for each list that has missing rows.
    return [{ type: 'entity.import' as const, entity, data: { entity, rows }, area: 'catalogue', ref: entity }]
  })

/**
 * Plans what a profile still has to set in one store. What the owner has changed stays, and is listed in `ignored`.
 * Once the commands have run, a second plan is empty.
 */
export function profilePlan(state: State, profile: unknown, storeId: string, { lang = 'en' }: { lang?: string } = {}) {
  const target = { state, profile: validateProfile(profile), storeId, lang }
  if (!findById(state.stores, storeId)) throw new Error(`profilePlan: unknown store ${storeId}`)
  const planners = [planPlugins, planProofTags, planPayments, planOrderTypes, planCatalogue]
  const entries = planners.flatMap((planner) => planner(target))
  // This works as long as `IgnoredEntry` has no `type` field: adding one would turn ignored
  // entries into commands.
  const isCommand = (entry: PlanCommand | IgnoredEntry): entry is PlanCommand => 'type' in entry
  return {
    commands: entries.filter(isCommand),
    ignored: entries.filter((entry): entry is IgnoredEntry => !isCommand(entry)),
    roles: [...target.profile.roles],
  }
}
