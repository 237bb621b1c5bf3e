/*
 * Turns the commands, ignored entries and differences of a plan into translated text, without
 * changing anything. `planLine` and `ignoredLine` describe a starting profile, while
 * `transferLabel` names what an entry of a configuration touches, with the name helpers at the top
 * shared between them. Names come from the shop's state, the imported document or the
 * translations, and a raw id or key stands in where none of them has a name. The order of these
 * sources differs by area and decides which name the owner reads.
 */
import { orderTypeLabel } from '../../shared/catalogue/order-type-label.ts'
import { findById, type PlainObject } from '../../shared/core/validate.ts'
import { orderTypeList } from '../../shared/schemas/order-types.ts'
import type { ConfigDocument, ConfigRow } from '../../shared/setup/config-document.ts'
import type { DiffEntry } from '../../shared/setup/config-plan.ts'
import type { IgnoredEntry, PlanCommand } from '../../shared/setup/plan.ts'
import type { State } from '../../shared/state/model.ts'
import { type TextKey, t, tIf } from '../i18n.ts'
import { roleLabel } from '../shell/role-name.ts'

/** Describes the changes of a plan to the owner who confirms them. */

const pluginName = (id = '') => tIf(`plugin.${id}.name`) ?? id
const settingName = (id: string, key: string) => tIf(`plugin.${id}.setting.${key}`) ?? key
/**
 * An id that is not in the list is wrapped in a bare `{ id }`, so that `orderTypeLabel` still gets
 * an object to label.
 */
const orderTypeName = (state: State, id: string) => orderTypeLabel(findById(orderTypeList(state), id) ?? { id }, t)

/**
 * Only booleans are translated. The rest goes through `String`, so 10 reads "10" and the list [1,
 * 2] reads "1,2".
 */
function valueText(value: unknown): string {
  return typeof value === 'boolean' ? t(value ? 'common.yes' : 'common.no') : String(value)
}

/** Describes one command of a starting profile. */
export function planLine({ area, ref, data }: PlanCommand, state: State): string {
  if (area === 'plugin') return t('profiles.line.plugin', { name: pluginName(ref) })
  if (area === 'config') {
    // The line names one setting, the first entry of `config`; further entries would not be shown.
    const [key = '', value] = Object.entries(data.config as PlainObject)[0] ?? []
    const id = String(data.id)
    return t('profiles.line.config', { name: `${pluginName(id)} · ${settingName(id, key)}`, value: valueText(value) })
  }
  if (area === 'proofTag') return t('profiles.line.proofTag', { tags: (data.proofTags as string[]).join(', ') })
  if (area === 'payment') {
    // A command that carries a name adds a payment method. Without one it concerns an existing
    // method, whose name is looked up by `ref`.
    if (data.name) return t('profiles.line.paymentNew', { name: String(data.name) })
    return t('profiles.line.paymentProof', { name: findById(state.paymentMethods, ref)?.name ?? ref })
  }
  if (area === 'orderType') return t('profiles.line.orderType', { name: orderTypeName(state, ref) })
  // Any other area ends here, so its data must hold a `rows` array.
  return t('profiles.line.catalogue', { count: (data.rows as unknown[]).length })
}

/** Describes a value that a profile leaves as the owner set it. */
export function ignoredLine({ area, ref, field = '' }: IgnoredEntry, state: State): string {
  const [plugin = '', key = ''] = ref.split('.')
  // These are functions so that only the lookup for the entry's own area runs. An area without
  // one, or a row that is not found, falls back to `ref`.
  const names: Record<string, () => string | undefined> = {
    orderType: () => orderTypeName(state, ref),
    payment: () => findById(state.paymentMethods, ref)?.name,
    proofTag: () => findById(state.stores, ref)?.name,
    config: () => `${pluginName(plugin)} · ${settingName(plugin, key)}`,
  }
  // An entry without a field can get an empty label, and `trim` removes the space this may leave
  // at the end.
  return t('profiles.line.ignored', { name: names[area]?.() ?? ref, field: fieldLabel(field) }).trim()
}

/**
 * The order counts, because the first form that has a text for the field wins.
 */
const FORM_TEXT_PREFIXES = ['common', 'store', 'item', 'schema', 'orderTypes.f']
/**
 * Texts that do not follow the `form.field` pattern. They are tried before the prefixes, so an
 * entry here also overrides a text that a prefix would find.
 */
const FIELD_TEXTS: Readonly<Record<string, TextKey>> = {
  serviceChargeRate: 'charges.storeRate',
  serviceChargeName: 'charges.storeName',
  proofPhoto: 'cus.proofPhoto.title',
  proofTags: 'cus.proofTags.title',
  categoryId: 'common.category',
  taxIds: 'common.taxes',
  storeIds: 'schema.stores',
  components: 'item.section.recipe',
  modifierGroupIds: 'item.groups',
  options: 'item.groups',
  imageUrl: 'configx.photo',
  fee: 'orderTypes.f.feeAmount',
  qrImage: 'configx.paymentCode',
  digestRecipients: 'configx.digestReaders',
  lowStockThreshold: 'item.lowStock',
  allergens: 'items.allergens.title',
  availability: 'avail.categoryHours',
  paymentMethodIds: 'cus.paymentMethods.title',
  commission: 'orderTypes.f.commissionPercent',
}

/** The field's label in its form. Fields that no form shows share one general name. */
export function fieldLabel(field: string): string {
  // For `fee` this gives `orderTypes.f.feeAmount`, then `common.fee`, `store.fee` and so on.
  const keys = [FIELD_TEXTS[field] ?? '', ...FORM_TEXT_PREFIXES.map((form) => `${form}.${field}`)]
  return keys.map((key) => tIf(key)).find((text) => text !== undefined) ?? (field && t('configx.otherField'))
}

/** Lists the labels of several fields, without duplicates. */
export const fieldLabels = (fields: readonly string[] = []): string => [...new Set(fields.map(fieldLabel))].join(', ')

/** Names the row or setting that an entry of a configuration changes. */
export function transferLabel({ area, ref }: DiffEntry, doc: ConfigDocument, state: State): string {
  // The cast hides that the name may be undefined, so callers need a fallback after it.
  const nameIn = (rows: unknown, id: string | undefined) =>
    findById(rows as ConfigRow[] | undefined, id)?.name as string
  // A `ref` may end in a store, as in `tips.rate@s1`: the subject is `tips.rate` and the store
  // `s1`. Without an @ there is no store, and `filter(Boolean)` below leaves out its part and
  // separator.
  const [subject = '', storeId] = ref.split('@')
  const store = storeId && (nameIn(state.stores, storeId) || nameIn(doc.stores, storeId) || storeId)
  if (area === 'plugin') return [pluginName(subject), store].filter(Boolean).join(' · ')
  if (area === 'config') {
    const [id = '', key] = subject.split('.')
    return [pluginName(id), key && settingName(id, key), store].filter(Boolean).join(' · ')
  }
  if (area === 'roles' || area === 'permissions') {
    return nameIn(doc.roles, ref) || roleLabel({ id: ref, name: nameIn(state.roles, ref) ?? '' })
  }
  // Items sit under `catalogue` in the document, other areas at its top level. The cast only
  // satisfies the compiler; the key read is the real area.
  const fileRows = area === 'items' ? doc.catalogue?.items : doc[area as 'stores']
  const shopRows = (state as unknown as Record<string, unknown>)[area]
  // An import doesn't rename existing stores.
  if (area === 'stores') return nameIn(shopRows, ref) || nameIn(fileRows, ref) || ref
  if (area === 'orderTypes') return nameIn(fileRows, ref) || nameIn(shopRows, ref) || orderTypeName(state, ref)
  // A reason may have a `key` instead of a name. Its text is then found by type and key, and used
  // only if neither the file nor the shop names the row.
  const row = findById(fileRows, ref)
  const seededText =
    area === 'reasons' && typeof row?.key === 'string' ? tIf(`reasons.seed.${row.type}.${row.key}`) : undefined
  return nameIn(fileRows, ref) || nameIn(shopRows, ref) || seededText || ref
}
