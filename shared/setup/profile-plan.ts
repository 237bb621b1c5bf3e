import { isEqualJson } from '../core/json.ts'
import { findById, type PlainObject } from '../core/validate.ts'
import { findLoadedPlugin } from '../plugins/loader.ts'
import { pluginConfig, settingScope } from '../plugins/switches.ts'
import { pluginActive } from '../schemas/hooks.ts'
import { orderTypeList } from '../schemas/order-types.ts'
import type { State } from '../state/model.ts'
import { type IgnoredEntry, type PlanCommand, planUpsert } from './plan.ts'
import { type ByLanguage, type Profile, TAGS_MAX, validateProfile } from './profile.ts'

interface Target {
  state: State
  profile: Profile
  storeId: string
  lang: string
}

type Part = (target: Target) => Array<PlanCommand | IgnoredEntry>

const textIn = (text: ByLanguage, lang: string) => (typeof text === 'string' ? text : (text[lang] ?? text.en))

const planPlugins: Part = ({ state, profile, storeId }) =>
  profile.plugins.flatMap(({ id, config = {} }) => {
    const settings = findLoadedPlugin(id)?.manifest.settings ?? {}
    const current = pluginConfig(state, { id, settings }, storeId)
    const changes = Object.entries(config).filter(([key, value]) => !isEqualJson(current[key], value))
    return [
      ...(pluginActive(state, id, storeId)
        ? []
        : [{ type: 'plugins.enable' as const, data: { id, storeId }, area: 'plugin', ref: id }]),
      ...changes.map(([key, value]): PlanCommand | IgnoredEntry => {
        const entry = { area: 'config', ref: `${id}.${key}` }
        // Away from its default, somebody chose it.
        if (!isEqualJson(current[key], settings[key]?.default)) return entry
        const place = settingScope(id, key) === 'shop' ? {} : { storeId }
        return { type: 'plugins.configure', data: { id, config: { [key]: value }, ...place }, ...entry }
      }),
    ]
  })

const planProofTags: Part = ({ state, profile, storeId, lang }) => {
  const wanted = profile.store?.proofTags?.[lang] ?? profile.store?.proofTags?.en ?? []
  const tags = findById(state.stores, storeId)?.proofTags ?? []
  const missing = wanted.filter((tag) => !tags.includes(tag))
  if (!missing.length) return []
  if (tags.length + missing.length > TAGS_MAX) return [{ area: 'proofTag', ref: storeId }]
  return [planUpsert('stores', { id: storeId, proofTags: [...tags, ...missing] }, 'proofTag')]
}

const planPayments: Part = ({ state, profile, lang }) =>
  profile.paymentMethods.flatMap(({ id, name, type, proofPhoto }): Array<PlanCommand | IgnoredEntry> => {
    const proof = proofPhoto ? { proofPhoto } : {}
    const method = findById(state.paymentMethods, id)
    if (!method) {
      if (!name || !type) return [{ area: 'payment', ref: id }]
      return [planUpsert('paymentMethods', { id, name: textIn(name, lang), type, active: true, ...proof }, 'payment')]
    }
    if (!proofPhoto || method.proofPhoto === proofPhoto) return []
    if (method.proofPhoto === 'required') return [{ area: 'payment', ref: id, field: 'proofPhoto' }]
    return [planUpsert('paymentMethods', { id, ...proof }, 'payment')]
  })

/** Order types belong to every store: once the shop keeps its own, or has a second store, they are left alone. */
const planOrderTypes: Part = ({ state, profile }) => {
  const frozen = Boolean(state.orderTypes?.length) || state.stores.length > 1
  return profile.orderTypes.flatMap((row): Array<PlanCommand | IgnoredEntry> => {
    const { id, kind, ...wanted } = row
    const type = findById(orderTypeList(state), id) as PlainObject | undefined
    if (!type) {
      if (!kind) return [{ area: 'orderType', ref: id }]
      return [planUpsert('orderTypes', { serviceCharge: true, active: true, ...row }, 'orderType')]
    }
    const changes = Object.entries(wanted).filter(([key, value]) => type[key] !== value)
    if (frozen) return changes.map(([field]) => ({ area: 'orderType', ref: id, field }))
    return changes.length ? [planUpsert('orderTypes', { id, ...Object.fromEntries(changes) }, 'orderType')] : []
  })
}

const planCatalogue: Part = ({ state, profile, lang }) =>
  (['categories', 'items'] as const).flatMap((entity) => {
    const rows = (profile.catalogue?.[entity] ?? [])
      .filter(({ id }) => !findById<{ id: string }>(state[entity], id))
      .map((row) => ({ ...row, name: textIn(row.name, lang) }))
    if (!rows.length) return []
    return [{ type: 'entity.import' as const, entity, data: { entity, rows }, area: 'catalogue', ref: entity }]
  })

/**
 * What a profile still has to set in one store. What the owner changed since stays as it is and comes back as ignored;
 * planned again on the result, it gives nothing.
 */
export function profilePlan(state: State, profile: unknown, storeId: string, { lang = 'en' }: { lang?: string } = {}) {
  const target = { state, profile: validateProfile(profile), storeId, lang }
  if (!findById(state.stores, storeId)) throw new Error(`profilePlan: unknown store ${storeId}`)
  const parts = [planPlugins, planProofTags, planPayments, planOrderTypes, planCatalogue]
  const entries = parts.flatMap((part) => part(target))
  const isCommand = (entry: PlanCommand | IgnoredEntry): entry is PlanCommand => 'type' in entry
  return {
    commands: entries.filter(isCommand),
    ignored: entries.filter((entry): entry is IgnoredEntry => !isCommand(entry)),
    roles: [...target.profile.roles],
  }
}
