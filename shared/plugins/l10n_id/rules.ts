import { dayWindow } from '../../core/business-day.ts'
import { fail } from '../../core/errors.ts'
import { findById } from '../../core/validate.ts'
import { fillPlaceholders } from '../../core/words.ts'
import { digestLanguage } from '../../documents/words.ts'
import { isOrderTax, itemTaxClass, saleCharges, storeServiceRate } from '../../receipts/charges.ts'
import type { ReceiptRow } from '../../receipts/rows.ts'
import type { DigestSection } from '../../reports/digest-outside.ts'
import type { report } from '../../reports/summary.ts'
import { calculateSale } from '../../sale/basket.ts'
import { serviceOutOfTaxBase } from '../../sale/order-charges.ts'
import type { OrderCharges, SaleLine, TaxDetail } from '../../sale/rows.ts'
import { pluginActive } from '../../schemas/hooks.ts'
import type { Item } from '../../schemas/items.ts'
import type { OrderType } from '../../schemas/order-types.ts'
import type { Store } from '../../schemas/stores.ts'
import type { State } from '../../state/model.ts'
import { shopTimeZone } from '../../state/time-zone.ts'
import type { PluginLanguage } from '../bundle.ts'
import { pluginConfig } from '../switches.ts'
import { manifest } from './manifest.ts'
import { ruleTexts } from './rule-texts.ts'
import { firstById, orderTaxesIn, regencyOf, type Scale, scaleOn } from './scales.ts'

/** What Indonesian tax changes of prices, receipts and the daily summary. It never switches a tax by itself. */

export const PLUGIN = 'l10n_id'
/** A receipt strictly above it takes a stamp duty, which is put on outside the till. */
export const METERAI_THRESHOLD = 5_000_000
export const METERAI_DUTY = 10_000

type StoreId = string | null | undefined

export const config = (state: State, storeId?: StoreId) => pluginConfig(state, manifest, storeId ?? null)

/** Whether a shop charges VAT and files it. */
export const isRegistered = (state: State, storeId?: StoreId): boolean =>
  pluginActive(state, PLUGIN, storeId) && config(state, storeId).pkp === true

// ---------- texts ----------

type OwnKey = keyof typeof ruleTexts extends infer Key
  ? Key extends `plugin.l10n_id.${infer Name}`
    ? Name
    : never
  : never

/** Receipts are read by the tax office: their mentions are Indonesian, whatever the language of the receipt. */
const say = (language: PluginLanguage, key: OwnKey, params: Readonly<Record<string, string>> = {}): string =>
  fillPlaceholders(ruleTexts[`plugin.l10n_id.${key}`][language], params, language)

const amounts = new Intl.NumberFormat('id-ID', { maximumFractionDigits: 0 })
const rates = new Intl.NumberFormat('id-ID', { maximumFractionDigits: 2 })
/** With an ordinary blank, which every printer has. */
const rupiah = (amount: number) => `Rp ${amounts.format(Math.round(amount))}`

// ---------- the service charge and the tax on it ----------

export function shopScale(state: State, day: string, storeId?: StoreId): Scale | null {
  return scaleOn(config(state, storeId).regency, day)
}

/** Prices follow it, and no clock: the same sale costs the same whenever it is worked out again. */
export function latestScale(state: State, storeId?: StoreId): Scale | null {
  const { regency } = config(state, storeId)
  return scaleOn(regency, regencyOf(regency)?.versions.at(-1)?.from ?? '')
}

export function serviceInBase(state: State, storeId?: StoreId): boolean {
  const { serviceInBase: chosen } = config(state, storeId)
  return chosen === 'rule' ? (latestScale(state, storeId)?.serviceInBase ?? true) : chosen !== 'no'
}

/** Whatever is set up, a region's tax is due on every line of its class. */
export function assertNoOrderTaxExemption(
  state: State,
  store: Pick<Store, 'id'>,
  lines: readonly SaleLine[],
  orderType: Pick<OrderType, 'id' | 'key'> & { name?: string | undefined },
): void {
  const taxes = orderTaxesIn(state, store.id).filter((tax) => tax.taxClass)
  if (!taxes.length) return
  for (const line of lines) {
    const taxClass =
      line.taxClass ?? itemTaxClass(state, findById(state.items, line.itemId) ?? { categoryId: line.categoryId })
    const lost = taxes.find(
      (tax) => tax.taxClass === taxClass && !line.taxDetails.some((row) => isOrderTax(row) && row.taxId === tax.id),
    )
    if (!lost) continue
    const type = orderType.name || orderType.key || orderType.id
    const [sold, tax] = [line.name || line.itemId, lost.receiptLabel || lost.name]
    fail(
      'TAX_ORDER_EXEMPTION_FORBIDDEN',
      `order type "${type}" cannot exempt ${sold} from ${tax}: an order tax (PBJT) is never exempted by an order type`,
    )
  }
}

interface ChargesContext {
  state: State
  store: Store
  lines: SaleLine[]
  orderType?: OrderType
}

function orderCharges(charges: OrderCharges, { state, store, lines, orderType }: ChargesContext): OrderCharges {
  if (orderType) assertNoOrderTaxExemption(state, store, lines, orderType)
  const isCharged = lines.some((line) => line.serviceCharge > 0 || line.pricesInclude === 'all')
  if (serviceInBase(state, store.id) || !isCharged) return charges
  const serviceCharge = serviceOutOfTaxBase(state, store, lines, {
    rate: charges.serviceChargeRate,
    orderType: orderType ?? null,
  })
  return { ...charges, serviceCharge, serviceInTaxBase: false }
}

/** What the choice means for one price, worked out by the rules that price every sale. */
export function baseExample(state: State, storeId: string, amount = 100_000) {
  const store = findById(state.stores, storeId)
  const tax = firstById(orderTaxesIn(state, storeId))
  const rate = store ? storeServiceRate(store) : 0
  if (!store || !tax || rate <= 0) return null
  const sample: Item = {
    id: 'l10n-example',
    name: 'example',
    price: amount,
    cost: 0,
    categoryId: null,
    trackStock: false,
    ...(tax.taxClass ? { taxClass: tax.taxClass } : { taxIds: [tax.id] }),
  }
  const priced = (choice: 'yes' | 'no') => {
    const entry = { enabled: true, config: { ...config(state), serviceInBase: choice } }
    const settings = { ...state.settings, plugins: { ...state.settings.plugins, [PLUGIN]: entry } }
    const shop = { ...state, settings, items: [...state.items, sample] }
    const sale = calculateSale(shop, { storeId, lines: [{ itemId: sample.id, quantity: 1 }] })
    return { service: sale.serviceCharge, tax: saleCharges(sale).pb1Total, total: sale.total }
  }
  try {
    const pricesInclude = store.pricesInclude === 'all' ? 'all' : 'none'
    return { amount, rate, taxRate: tax.rate, pricesInclude, yes: priced('yes'), no: priced('no') }
  } catch {
    return null
  }
}

export type BaseExample = NonNullable<ReturnType<typeof baseExample>>

// ---------- receipts ----------

export function meteraiRequired(state: State, amount: unknown, storeId?: StoreId): boolean {
  return config(state, storeId).emeterai !== false && Number(amount) > METERAI_THRESHOLD
}

export function meteraiAtPayment(state: State, storeId: string, total: unknown): boolean {
  return pluginActive(state, PLUGIN, storeId) && meteraiRequired(state, total, storeId)
}

type PpnRow = Pick<TaxDetail, 'taxId' | 'rate' | 'included' | 'amount'>

/** The VAT of a receipt, tax by tax. */
export function ppnRows(
  state: State,
  { storeId, lines }: { storeId: string; lines: ReadonlyArray<{ taxDetails?: readonly TaxDetail[] }> },
): PpnRow[] {
  const { ppnTaxId } = config(state, storeId)
  const rows = new Map<string, PpnRow>()
  for (const { taxId, rate, included, amount, kind } of lines.flatMap((line) => line.taxDetails ?? [])) {
    if (isOrderTax({ ...(kind && { kind }) }) || (ppnTaxId && taxId !== ppnTaxId)) continue
    const row = rows.get(taxId) ?? { taxId, rate, included, amount: 0 }
    rows.set(taxId, { ...row, amount: row.amount + (Number.isFinite(amount) ? amount : 0) })
  }
  return [...rows.values()].filter((row) => row.amount > 0)
}

interface PrintedSection {
  kind: string
  lines?: string[]
}

export function receiptSections(
  state: State,
  sale: ReceiptRow,
  { type, storeId }: { type: string; storeId?: StoreId },
): PrintedSection[] {
  const kind: string = sale?.type ?? ''
  if (type !== 'receipt' || !sale || kind === 'REFUND' || kind === 'SETTLEMENT') return []
  const shopId = storeId ?? sale.storeId
  const sections: PrintedSection[] = []
  if (meteraiRequired(state, sale.total, shopId)) {
    const line = say('id', 'meterai.receipt', { amount: rupiah(METERAI_DUTY) })
    sections.push({ kind: 'l10n_id.meterai', lines: [line] })
  }
  const { pkp, npwp: own } = config(state, shopId)
  const rows = pkp ? ppnRows(state, { storeId: shopId, lines: sale.lines ?? [] }) : []
  if (rows.length) {
    const npwp = own || state.settings.taxNumber
    const taxed = rows.map(({ rate, included, amount }) =>
      say('id', included ? 'ppn.rowIncluded' : 'ppn.row', { rate: rates.format(rate), amount: rupiah(amount) }),
    )
    const lines = [say('id', 'ppn.invoice'), ...(npwp ? [say('id', 'ppn.npwp', { npwp })] : []), ...taxed]
    sections.push({ kind: 'l10n_id.ppn', lines })
  }
  return sections
}

interface ReceiptContext {
  state: State
  source: ReceiptRow
  type: string
  storeId?: StoreId
}

function printedSections(list: readonly PrintedSection[], { state, source, ...context }: ReceiptContext) {
  const own = receiptSections(state, source, context)
  const footer = list.findIndex((section) => section.kind === 'footer')
  return own.length ? list.toSpliced(footer < 0 ? list.length : footer, 0, ...own) : list
}

// ---------- the daily summary ----------

/** What the month of a day had brought by the end of that day. */
export function monthTurnover(state: State, storeId: string, day: string, read: typeof report): number {
  const timeZone = shopTimeZone(state)
  const dayStartsAt = findById(state.stores, storeId)?.dayStartsAt || '00:00'
  const { from } = dayWindow(`${day.slice(0, 7)}-01`, dayStartsAt, timeZone)
  const { to } = dayWindow(day, dayStartsAt, timeZone)
  return read(state, { storeId, from, to }).totalSales
}

const monthName = (day: string, language: PluginLanguage) =>
  new Intl.DateTimeFormat(language, { month: 'long', year: 'numeric', timeZone: 'UTC' }).format(
    Date.parse(`${day.slice(0, 7)}-15T00:00:00Z`),
  )

export function thresholdSection(
  state: State,
  { storeId, day, turnover, lang }: { storeId: string; day: string; turnover: number; lang: PluginLanguage },
): DigestSection | null {
  const scale = shopScale(state, day, storeId)
  const threshold = scale?.threshold
  if (!config(state, storeId).thresholdAlert || !scale || !threshold || turnover < threshold) return null
  const facts = {
    month: monthName(day, lang),
    turnover: rupiah(turnover),
    threshold: rupiah(threshold),
    regency: scale.name,
  }
  const isTaxed = orderTaxesIn(state, storeId).length > 0
  return {
    kind: 'l10n_id.threshold',
    title: say(lang, 'threshold.title'),
    lines: [
      say(lang, 'threshold.reached', facts),
      say(lang, isTaxed ? 'threshold.taxed' : 'threshold.untaxed'),
      say(lang, 'threshold.noSwitch'),
    ],
  }
}

interface DigestContext {
  state: State
  storeId: string
  day: string
  report: typeof report
}

function digestSections(list: readonly DigestSection[], { state, storeId, day, report: read }: DigestContext) {
  // A month of receipts is read only where something may come of it.
  if (!config(state, storeId).thresholdAlert || !shopScale(state, day, storeId)?.threshold) return list
  const turnover = monthTurnover(state, storeId, day, read)
  const section = thresholdSection(state, { storeId, day, turnover, lang: digestLanguage(state) })
  return section ? [...list, section] : list
}

export const hooks = {
  'pricing.orderCharges': orderCharges,
  'receipt.sections': printedSections,
  'digest.section': digestSections,
}
