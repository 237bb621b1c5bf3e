import { EngineError } from '../../core/errors.ts'
import { clone } from '../../core/json.ts'
import { findById, hasOwn, isPlainObject, type PlainObject } from '../../core/validate.ts'
import { isOrderTax } from '../../receipts/charges.ts'
import type { Tax } from '../../schemas/catalogue.ts'
import type { TaxClass } from '../../schemas/validators.ts'
import type { State } from '../../state/model.ts'

/**
 * What each regency asks of its shops. Nothing of it applies by itself: the owner picks a scale, and confirms the taxes
 * that it proposes. A change of law is a new version with its own first day; a version that stands is never edited.
 */

type ScaleClass = Exclude<TaxClass, 'exempt'>
export const SCALE_CLASSES: readonly ScaleClass[] = ['food_beverage', 'entertainment', 'hotel', 'activity']
export const SCALE_LABELS: Readonly<Record<ScaleClass, string>> = {
  food_beverage: 'PBJT Makanan & Minuman',
  entertainment: 'PBJT Hiburan',
  hotel: 'PBJT Perhotelan',
  activity: 'PBJT Jasa Kesenian & Hiburan',
}
export const SCALE_KEYS: readonly string[] = ['from', 'source', 'rates', 'threshold', 'serviceInBase', 'labels']

/** A value, and whether its source is still to be confirmed. */
interface Told<T> {
  value: T
  confirm: boolean
}

interface ScaleVersion {
  from: string
  source?: string
  rates: Partial<Record<ScaleClass, Told<number | null>>>
  threshold: Told<number | null>
  serviceInBase: Told<boolean>
  labels?: Partial<Record<ScaleClass, string>>
}
interface Regency {
  name: string
  versions: readonly ScaleVersion[]
}
export type ScaleTable = Readonly<Record<string, Regency>>

const isScaleDay = (value: unknown): value is string =>
  typeof value === 'string' && /^\d{4}-(0[1-9]|1[0-2])-(0[1-9]|[12]\d|3[01])$/.test(value)

const isTold = (value: unknown): value is Told<unknown> =>
  isPlainObject(value) &&
  Object.keys(value).every((key) => key === 'value' || key === 'confirm') &&
  typeof value.confirm === 'boolean'

function assertVersion(version: PlainObject, id: string, after: string): void {
  const stop = (detail: string): never => {
    throw new Error(`l10n_id scale ${id}: ${detail}`)
  }
  for (const key of Object.keys(version)) {
    if (/exempt/i.test(key)) {
      const detail = `l10n_id scale ${id}: ${key} — an order tax (PBJT) is never exempted by an order type`
      throw new EngineError('TAX_ORDER_EXEMPTION_FORBIDDEN', detail)
    }
    if (!SCALE_KEYS.includes(key)) stop(`unknown key ${key}`)
  }
  const { from, threshold, serviceInBase } = version
  if (!isScaleDay(from) || from <= after) stop('versions need increasing effective days')
  const rates = isPlainObject(version.rates) ? version.rates : {}
  const told = Object.entries(rates).map(([name, value]) => [`rates.${name}`, value] as const)
  for (const [name, value] of [...told, ['threshold', threshold], ['serviceInBase', serviceInBase]] as const) {
    if (!isTold(value)) stop(`${name} must be { value, confirm }`)
  }
  for (const [name, entry] of Object.entries(rates)) {
    const { value } = entry as Told<unknown>
    const isRate = value == null || (typeof value === 'number' && value >= 0 && value <= 100)
    if (!SCALE_CLASSES.includes(name as ScaleClass) || !isRate) stop(`invalid rate ${name}`)
  }
  const { value: amount } = threshold as Told<unknown>
  if (amount != null && !(Number.isSafeInteger(amount) && (amount as number) > 0)) stop('invalid threshold')
  if (typeof (serviceInBase as Told<unknown>).value !== 'boolean') stop('serviceInBase must be a boolean')
}

/** A faulty table stops the load: nobody should ever be taxed by one. */
export function assertScales(table: ScaleTable): ScaleTable {
  for (const [id, { name, versions }] of Object.entries(table)) {
    if (typeof name !== 'string' || !name || !Array.isArray(versions) || !versions.length) {
      throw new Error(`l10n_id scale ${id}: name and versions required`)
    }
    let after = ''
    for (const version of versions) {
      assertVersion(version as PlainObject, id, after)
      after = version.from
    }
  }
  return table
}

const firm = <T>(value: T): Told<T> => ({ value, confirm: false })
const unsure = <T>(value: T): Told<T> => ({ value, confirm: true })
const none = unsure(null)

/** The one version that each regency has so far. */
function regency(
  name: string,
  source: string,
  [food, entertainment, hotel]: readonly Told<number | null>[],
  { threshold = unsure<number | null>(null), serviceInBase = firm(true) } = {},
): Regency {
  const rates = {
    food_beverage: food ?? none,
    entertainment: entertainment ?? none,
    hotel: hotel ?? none,
    activity: none,
  }
  return { name, versions: [{ from: '2024-01-01', source, rates, threshold, serviceInBase }] }
}

export const REGENCIES: ScaleTable = assertScales({
  lombok_utara: regency('Kabupaten Lombok Utara', 'Perda KLU 9/2023 (revisi belum disahkan per 28/10/2026)', [
    firm(10),
    none,
    unsure(10),
  ]),
  lombok_barat: regency('Kabupaten Lombok Barat', 'Perda PDRD Lombok Barat (ringkasan terbit, 05/12/2024)', [
    firm(10),
    firm(40),
    unsure(10),
  ]),
  mataram: regency('Kota Mataram', 'Perda PDRD Kota Mataram (ringkasan terbit, 07/06/2024)', [
    firm(10),
    firm(60),
    unsure(10),
  ]),
  denpasar: regency('Kota Denpasar', 'Perda Kota Denpasar 5/2023', [firm(10), firm(40), firm(10)]),
  gianyar: regency('Kabupaten Gianyar', 'Perda Kabupaten Gianyar 7/2023', [firm(10), firm(40), firm(10)], {
    threshold: firm(5_000_000),
  }),
  badung: regency('Kabupaten Badung', 'Perda PDRD Badung (belum dibaca)', [unsure(10), none, unsure(10)], {
    serviceInBase: unsure(true),
  }),
})

/** @public */
export const REGENCY_IDS: readonly string[] = Object.keys(REGENCIES)

export const regencyOf = (id: unknown, table: ScaleTable = REGENCIES): Regency | null =>
  typeof id === 'string' && hasOwn(table, id) ? (table[id] ?? null) : null

/** The scale in force on a local day. */
export function scaleOn(id: unknown, day: string, table: ScaleTable = REGENCIES) {
  const found = regencyOf(id, table)
  const version = isScaleDay(day) && found?.versions.findLast(({ from }) => from <= day)
  if (!found || !version) return null
  const { from, source = '', threshold, serviceInBase, labels } = version
  return {
    regency: id as string,
    name: found.name,
    from,
    source,
    rates: SCALE_CLASSES.map((taxClass) => {
      const told = version.rates[taxClass]
      const label = labels?.[taxClass] ?? SCALE_LABELS[taxClass]
      return { taxClass, rate: told?.value ?? null, confirm: told?.confirm ?? true, label }
    }),
    threshold: threshold.value ?? null,
    thresholdConfirm: threshold.confirm,
    serviceInBase: serviceInBase.value,
    serviceInBaseConfirm: serviceInBase.confirm,
    /** When the next version takes over. */
    next: found.versions.find((later) => later.from > day)?.from ?? null,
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
  return state.taxes.filter(
    (tax) =>
      isOrderTax(tax) && tax.active !== false && (!tax.storeIds?.length || !storeId || tax.storeIds.includes(storeId)),
  )
}

/** The first by id, so that every device means the same tax. */
export const firstById = (taxes: readonly Tax[]): Tax | undefined => taxes.toSorted((a, b) => (a.id < b.id ? -1 : 1))[0]

function proposalRow(taxes: readonly Tax[], row: ScaleRate, rate: number): ProposalRow {
  const tax = firstById(taxes.filter(({ taxClass }) => taxClass === row.taxClass))
  if (!tax) return { ...row, rate, action: 'create', taxId: null, current: null }
  const current = { rate: tax.rate, receiptLabel: tax.receiptLabel ?? '', name: tax.name }
  const isSame = current.rate === rate && current.receiptLabel === row.label
  return { ...row, rate, action: isSame ? 'same' : 'update', taxId: tax.id, current }
}

/** What the scale would change of the shop's taxes. Nothing is written. */
export function scaleProposal(
  state: Pick<State, 'taxes'>,
  scope: { regency: unknown; day: string; storeId?: string | null; table?: ScaleTable },
) {
  const scale = scaleOn(scope.regency, scope.day, scope.table)
  if (!scale) return null
  const taxes = orderTaxesIn(state, scope.storeId)
  return {
    ...scale,
    rows: scale.rates.flatMap((row) => (row.rate === null ? [] : proposalRow(taxes, row, row.rate))),
    unknown: scale.rates.filter((row) => row.rate === null).map((row) => row.taxClass),
  }
}

export type ScaleProposal = NonNullable<ReturnType<typeof scaleProposal>>

interface ScaleOrder {
  classes?: readonly string[]
  storeId?: string | null
}

/** The taxes to write for the classes that the owner confirmed; without a choice, for all that are certain. */
export function scaleCommands(
  state: Pick<State, 'taxes' | 'stores'>,
  proposal: ScaleProposal | null,
  { classes, storeId }: ScaleOrder = {},
): Tax[] {
  const taken = new Set(state.taxes.map((tax) => tax.id))
  const newId = (taxClass: ScaleClass) => {
    const first = `pbjt-${taxClass.replaceAll('_', '-')}`
    let id = first
    for (let count = 2; taken.has(id); count++) id = `${first}-${count}`
    taken.add(id)
    return id
  }
  const rows = (proposal?.rows ?? []).filter((row) => (classes ? classes.includes(row.taxClass) : !row.confirm))
  return rows.flatMap(({ action, taxId, taxClass, rate, label }): Tax[] => {
    if (action === 'same') return []
    const stored = findById(state.taxes, taxId)
    if (stored) return [{ ...clone(stored), rate, receiptLabel: label }]
    const own = storeId && state.stores.length > 1 && { storeIds: [storeId] }
    return [{ id: newId(taxClass), name: label, rate, kind: 'order', taxClass, receiptLabel: label, ...own }]
  })
}
