/*
 * Keeps a table of regional tax rates and works out which taxes a shop would have to save to
 * follow it. The table is checked while the module loads. After that, `scaleOn` picks the version
 * in force on a day, `scaleProposal` compares it with the order taxes of a store, and
 * `scaleCommands` turns the chosen rows into complete tax records. Nothing here changes the state:
 * the caller saves the records. Pass the same state to the last two steps, since a proposal refers
 * to stored taxes by id.
 */
import { EngineError } from '../../core/errors.ts'
import { clone } from '../../core/json.ts'
import { findById, hasOwn, isPlainObject, type PlainObject } from '../../core/validate.ts'
import { isOrderTax } from '../../receipts/charges.ts'
import type { Tax } from '../../schemas/catalogue.ts'
import type { TaxClass } from '../../schemas/validators.ts'
import type { State } from '../../state/model.ts'

/**
 * The tax rates of each regency. None applies by itself: the owner picks a scale, and confirms the taxes that it
 * proposes. A change of law gets a new version with its own first day; existing versions are never edited.
 */

type ScaleClass = Exclude<TaxClass, 'exempt'>
/**
 * Also sets the order of the rates in a scale, and so of the proposed rows and the taxes made from
 * them.
 */
export const SCALE_CLASSES: readonly ScaleClass[] = ['food_beverage', 'entertainment', 'hotel', 'activity']
/**
 * New taxes take these as name and receipt label. `proposalRow` compares them with the stored
 * label, so a changed text turns 'same' into 'update' for shops that already follow the scale.
 */
export const SCALE_LABELS: Readonly<Record<ScaleClass, string>> = {
  food_beverage: 'PBJT Makanan & Minuman',
  entertainment: 'PBJT Hiburan',
  hotel: 'PBJT Perhotelan',
  activity: 'PBJT Jasa Kesenian & Hiburan',
}
/**
 * A new field of `ScaleVersion` must be listed here too, or `assertVersion` refuses the table and
 * the module fails to load.
 */
export const SCALE_KEYS: readonly string[] = ['from', 'source', 'rates', 'threshold', 'serviceInBase', 'labels']

/** A value; `confirm` is true while its legal source isn't certain. */
interface Sourced<T> {
  value: T
  /**
   * Rows with `confirm` set are left out by `scaleCommands` unless the owner names their class.
   */
  confirm: boolean
}

interface ScaleVersion {
  /**
   * First day in force, as YYYY-MM-DD. The version holds until the day before the next one starts.
   */
  from: string
  source?: string
  /**
   * A rate of null means unknown, and so does a missing class. Zero is a real rate and gets
   * proposed.
   */
  rates: Partial<Record<ScaleClass, Sourced<number | null>>>
  threshold: Sourced<number | null>
  serviceInBase: Sourced<boolean>
  labels?: Partial<Record<ScaleClass, string>>
}
interface Regency {
  name: string
  /**
   * Oldest first and never empty: `scaleOn` searches from the end, and `latestScale` takes the
   * last one.
   */
  versions: readonly ScaleVersion[]
}
export type ScaleTable = Readonly<Record<string, Regency>>

/**
 * Fixed width with leading zeros makes text order equal to date order, which the comparisons of
 * days here depend on.
 */
const isScaleDay = (value: unknown): value is string =>
  typeof value === 'string' && /^\d{4}-(0[1-9]|1[0-2])-(0[1-9]|[12]\d|3[01])$/.test(value)

const isSourced = (value: unknown): value is Sourced<unknown> =>
  isPlainObject(value) &&
  Object.keys(value).every((key) => key === 'value' || key === 'confirm') &&
  typeof value.confirm === 'boolean'

function assertVersion(version: PlainObject, id: string, previousDay: string): void {
  // Callers aren't narrowed by this `never`, as the constant has no type annotation of its own;
  // hence the casts further down.
  const refuse = (detail: string): never => {
    throw new Error(`l10n_id scale ${id}: ${detail}`)
  }
  for (const key of Object.keys(version)) {
    // Comes before the check for unknown keys, so that an attempt such as `exemptTakeaway` gets
    // its own error code and not just "unknown key".
    if (/exempt/i.test(key)) {
      const detail = `l10n_id scale ${id}: ${key} — an order tax (PBJT) is never exempted by an order type`
      throw new EngineError('TAX_ORDER_EXEMPTION_FORBIDDEN', detail)
    }
    if (!SCALE_KEYS.includes(key)) refuse(`unknown key ${key}`)
  }
  const { from, threshold, serviceInBase } = version
  // Equal days are refused too, since two versions from one day would leave the choice to their
  // position.
  if (!isScaleDay(from) || from <= previousDay) refuse('versions need increasing effective days')
  const rates = isPlainObject(version.rates) ? version.rates : {}
  const rateEntries = Object.entries(rates).map(([name, value]) => [`rates.${name}`, value] as const)
  // The shapes are checked first, because the steps below read `.value` from these entries.
  for (const [name, value] of [...rateEntries, ['threshold', threshold], ['serviceInBase', serviceInBase]] as const) {
    if (!isSourced(value)) refuse(`${name} must be { value, confirm }`)
  }
  for (const [name, entry] of Object.entries(rates)) {
    const { value } = entry as Sourced<unknown>
    // Accepts null and 0 to 100, both ends included. NaN fails both comparisons.
    const isRate = value == null || (typeof value === 'number' && value >= 0 && value <= 100)
    if (!SCALE_CLASSES.includes(name as ScaleClass) || !isRate) refuse(`invalid rate ${name}`)
  }
  const { value: amount } = threshold as Sourced<unknown>
  // Zero is refused: null is the way to say that there is no threshold.
  if (amount != null && !(Number.isSafeInteger(amount) && (amount as number) > 0)) refuse('invalid threshold')
  if (typeof (serviceInBase as Sourced<unknown>).value !== 'boolean') refuse('serviceInBase must be a boolean')
}

/** Throws at startup, so that nobody is ever taxed by a faulty table. */
export function assertScales(table: ScaleTable): ScaleTable {
  for (const [id, { name, versions }] of Object.entries(table)) {
    if (typeof name !== 'string' || !name || !Array.isArray(versions) || !versions.length) {
      throw new Error(`l10n_id scale ${id}: name and versions required`)
    }
    // Sorts before any day, so the first version passes the order check.
    let previousDay = ''
    for (const version of versions) {
      assertVersion(version as PlainObject, id, previousDay)
      previousDay = version.from
    }
  }
  return table
}

const confirmed = <T>(value: T): Sourced<T> => ({ value, confirm: false })
const unconfirmed = <T>(value: T): Sourced<T> => ({ value, confirm: true })
/**
 * One object shared by several regencies, so it must not be changed in place.
 */
const unknownRate = unconfirmed(null)

/** Each regency has only one version so far. */
function createRegency(
  name: string,
  source: string,
  [food, entertainment, hotel]: readonly Sourced<number | null>[],
  { threshold = unconfirmed<number | null>(null), serviceInBase = confirmed(true) } = {},
): Regency {
  // A list with fewer than three rates leaves the remaining classes unknown.
  const rates = {
    food_beverage: food ?? unknownRate,
    entertainment: entertainment ?? unknownRate,
    hotel: hotel ?? unknownRate,
    activity: unknownRate,
  }
  return { name, versions: [{ from: '2024-01-01', source, rates, threshold, serviceInBase }] }
}

/**
 * Evaluated on import, so the constants and helpers that the check uses must be defined above. One
 * faulty entry stops the import for all regencies.
 */
export const REGENCIES: ScaleTable = assertScales({
  lombok_utara: createRegency('Kabupaten Lombok Utara', 'Perda KLU 9/2023 (revisi belum disahkan per 28/10/2026)', [
    confirmed(10),
    unknownRate,
    unconfirmed(10),
  ]),
  lombok_barat: createRegency('Kabupaten Lombok Barat', 'Perda PDRD Lombok Barat (ringkasan terbit, 05/12/2024)', [
    confirmed(10),
    confirmed(40),
    unconfirmed(10),
  ]),
  mataram: createRegency('Kota Mataram', 'Perda PDRD Kota Mataram (ringkasan terbit, 07/06/2024)', [
    confirmed(10),
    confirmed(60),
    unconfirmed(10),
  ]),
  denpasar: createRegency('Kota Denpasar', 'Perda Kota Denpasar 5/2023', [confirmed(10), confirmed(40), confirmed(10)]),
  gianyar: createRegency(
    'Kabupaten Gianyar',
    'Perda Kabupaten Gianyar 7/2023',
    [confirmed(10), confirmed(40), confirmed(10)],
    {
      threshold: confirmed(5_000_000),
    },
  ),
  badung: createRegency(
    'Kabupaten Badung',
    'Perda PDRD Badung (belum dibaca)',
    [unconfirmed(10), unknownRate, unconfirmed(10)],
    {
      serviceInBase: unconfirmed(true),
    },
  ),
})

/** @public */
export const REGENCY_IDS: readonly string[] = Object.keys(REGENCIES)

/**
 * Takes an unknown value, as the id comes from the settings. The own-property check keeps
 * inherited names such as 'constructor' from matching.
 */
export const findRegency = (id: unknown, table: ScaleTable = REGENCIES): Regency | null =>
  typeof id === 'string' && hasOwn(table, id) ? (table[id] ?? null) : null

/** The scale in force on a local day. */
export function scaleOn(regencyId: unknown, day: string, table: ScaleTable = REGENCIES) {
  const regency = findRegency(regencyId, table)
  // A malformed day gives no version; that covers the empty day which `latestScale` passes for an
  // unknown regency. Both bounds are simple: a version from 2024-01-01 applies on that day itself,
  // and not on 2023-12-31.
  const version = isScaleDay(day) && regency?.versions.findLast(({ from }) => from <= day)
  if (!regency || !version) return null
  const { from, source = '', threshold, serviceInBase, labels } = version
  return {
    regency: regencyId as string,
    name: regency.name,
    from,
    source,
    rates: SCALE_CLASSES.map((taxClass) => {
      // A class without an entry reads as an unknown, unconfirmed rate, so each scale lists all
      // the classes.
      const entry = version.rates[taxClass]
      const label = labels?.[taxClass] ?? SCALE_LABELS[taxClass]
      return { taxClass, rate: entry?.value ?? null, confirm: entry?.confirm ?? true, label }
    }),
    threshold: threshold.value ?? null,
    thresholdConfirm: threshold.confirm,
    serviceInBase: serviceInBase.value,
    serviceInBaseConfirm: serviceInBase.confirm,
    /** The first day of the next version. */
    next: regency.versions.find((version) => version.from > day)?.from ?? null,
  }
}

export type Scale = NonNullable<ReturnType<typeof scaleOn>>

type ScaleRate = Scale['rates'][number]

export interface ProposalRow extends ScaleRate {
  rate: number
  action: 'create' | 'update' | 'same'
  taxId: string | null
  current: { rate: number; receiptLabel: string; name: string } | null
}

/** The order taxes that a store charges; without a store, those of all. */
export function orderTaxesIn(state: Pick<State, 'taxes'>, storeId?: string | null): Tax[] {
  // No `storeIds`, or an empty list, means all stores, and a tax counts as active unless `active`
  // is false.
  return state.taxes.filter(
    (tax) =>
      isOrderTax(tax) && tax.active !== false && (!tax.storeIds?.length || !storeId || tax.storeIds.includes(storeId)),
  )
}

/** The first by id, so that every device means the same tax. */
export const firstById = (taxes: readonly Tax[]): Tax | undefined => taxes.toSorted((a, b) => (a.id < b.id ? -1 : 1))[0]

function proposalRow(taxes: readonly Tax[], row: ScaleRate, rate: number): ProposalRow {
  // A PB1 that was added by hand has no class. A second tax on food would be charged on top of it.
  const isUnclassed = (tax: Tax) => row.taxClass === 'food_beverage' && !tax.taxClass && tax.rate === rate
  // A tax of the same class wins over one without a class. The latter matches only at the same
  // rate: an unclassed PB1 of 10 is adopted by a food rate of 10.
  const tax = firstById(taxes.filter(({ taxClass }) => taxClass === row.taxClass)) ?? taxes.find(isUnclassed)
  if (!tax) return { ...row, rate, action: 'create', taxId: null, current: null }
  const current = { rate: tax.rate, receiptLabel: tax.receiptLabel ?? '', name: tax.name }
  // The name isn't compared, so a tax that the owner renamed still counts as the same.
  const isSame = current.rate === rate && current.receiptLabel === row.label
  return { ...row, rate, action: isSame ? 'same' : 'update', taxId: tax.id, current }
}

/** Compares a scale with the shop's taxes. Writes nothing. */
export function scaleProposal(
  state: Pick<State, 'taxes'>,
  scope: { regency: unknown; day: string; storeId?: string | null; table?: ScaleTable },
) {
  const scale = scaleOn(scope.regency, scope.day, scope.table)
  if (!scale) return null
  // Inactive taxes and those of other stores aren't matched, so their class can be proposed as
  // 'create'.
  const taxes = orderTaxesIn(state, scope.storeId)
  return {
    ...scale,
    rows: scale.rates.flatMap((row) => (row.rate === null ? [] : proposalRow(taxes, row, row.rate))),
    unknown: scale.rates.filter((row) => row.rate === null).map((row) => row.taxClass),
  }
}

export type ScaleProposal = NonNullable<ReturnType<typeof scaleProposal>>

interface ScaleChoice {
  classes?: readonly string[]
  /**
   * Limits a tax that is created from nothing. When a stored tax is split, the new one takes its
   * stores from that tax instead.
   */
  storeId?: string | null
  /** Stores in other regions. They keep their rates. */
  elsewhere?: readonly string[]
}

/** Taxes to save for the classes that the owner confirmed. Without `classes`, for all whose rates are certain. */
export function scaleCommands(
  state: Pick<State, 'taxes' | 'stores'>,
  proposal: ScaleProposal | null,
  { classes, storeId, elsewhere = [] }: ScaleChoice = {},
): Tax[] {
  // Includes inactive taxes and those of other stores. If `pbjt-hotel` is taken by one of them,
  // the new tax becomes `pbjt-hotel-2` and doesn't overwrite it.
  const usedIds = new Set(state.taxes.map((tax) => tax.id))
  const newId = (taxClass: ScaleClass) => {
    const baseId = `pbjt-${taxClass.replaceAll('_', '-')}`
    let id = baseId
    for (let count = 2; usedIds.has(id); count++) id = `${baseId}-${count}`
    usedIds.add(id)
    return id
  }
  // An empty `classes` list selects nothing; leaving it out selects the confirmed rates.
  const rows = (proposal?.rows ?? []).filter((row) => (classes ? classes.includes(row.taxClass) : !row.confirm))
  return rows.flatMap(({ action, taxId, taxClass, rate, label }): Tax[] => {
    if (action === 'same') return []
    const stored = findById(state.taxes, taxId)
    // A tax for all stores is spelled out as a list, so that it can be divided between regions.
    const storeIds = stored?.storeIds?.length ? stored.storeIds : state.stores.map(({ id }) => id)
    // Stores elsewhere matter only if the rate changes. A new label or class alone is applied to
    // the whole tax.
    const keptIds = stored && stored.rate !== rate ? storeIds.filter((id) => elsewhere.includes(id)) : []
    // Updates the tax in place, on a copy, so its id, name and stores stay as they were.
    if (stored && !keptIds.length) return [{ ...clone(stored), rate, taxClass, receiptLabel: label }]
    const changedIds = stored ? storeIds.filter((id) => !keptIds.includes(id)) : storeId ? [storeId] : []
    // With a single store the new tax gets no list, and so applies to all stores.
    const storeScope = changedIds.length > 0 && state.stores.length > 1 && { storeIds: changedIds }
    // A stored tax of 40 in denpasar and mataram, with a scale of 60 and denpasar elsewhere, gives
    // two records: the old id at 40 for denpasar, and a new id at 60 for mataram. No store is in
    // both, so none is charged twice.
    return [
      ...(stored ? [{ ...clone(stored), storeIds: keptIds }] : []),
      { id: newId(taxClass), name: label, rate, kind: 'order', taxClass, receiptLabel: label, ...storeScope },
    ]
  })
}
