import { dayWindow } from '../../core/business-day.ts'
import { fail } from '../../core/errors.ts'
import { findById, finiteOr0 } from '../../core/validate.ts'
import { fillPlaceholders } from '../../core/words.ts'
import { digestLanguage } from '../../documents/words.ts'
import { isOrderTax, saleCharges, storeServiceRate } from '../../receipts/charges.ts'
import type { ReceiptRow } from '../../receipts/rows.ts'
import type { DigestSection } from '../../reports/digest-external.ts'
import type { report } from '../../reports/summary.ts'
import { calculateSale } from '../../sale/basket.ts'
import { lineTaxClass } from '../../sale/discounts.ts'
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
import { findRegency, firstById, orderTaxesIn, type Scale, scaleOn } from './scales.ts'

/** Applies Indonesian tax rules to prices, receipts and the daily summary. Never turns a tax on or off by itself. */

export const PLUGIN = 'l10n_id'
/** Receipts above this amount need a stamp, which is added outside the till. */
export const METERAI_THRESHOLD = 5_000_000
export const METERAI_DUTY = 10_000

type StoreId = string | null | undefined

export const config = (state: State, storeId?: StoreId) => pluginConfig(state, manifest, storeId ?? null)

/** Shops that are registered for VAT charge it, and declare it. */
export const isVatRegistered = (state: State, storeId?: StoreId): boolean =>
  pluginActive(state, PLUGIN, storeId) && config(state, storeId).pkp === true

// ---------- texts ----------

type RuleTextKey = keyof typeof ruleTexts extends infer Key
  ? Key extends `plugin.l10n_id.${infer Name}`
    ? Name
    : never
  : never

/** Receipts take the Indonesian text, whatever their own language, since the tax office reads them. */
const ruleText = (language: PluginLanguage, key: RuleTextKey, params: Readonly<Record<string, string>> = {}): string =>
  fillPlaceholders(ruleTexts[`plugin.l10n_id.${key}`][language], params, language)

const amountFormat = new Intl.NumberFormat('id-ID', { maximumFractionDigits: 0 })
const rateFormat = new Intl.NumberFormat('id-ID', { maximumFractionDigits: 2 })
/** Uses a plain space, since some printers have no other. */
const formatRupiah = (amount: number) => `Rp ${amountFormat.format(Math.round(amount))}`

// ---------- the service charge and the tax on it ----------

/** The scale in force on a day in the store's region. Returns null if there is none. */
export function shopScale(state: State, day: string, storeId?: StoreId): Scale | null {
  return scaleOn(config(state, storeId).regency, day)
}

/**
 * Prices use the latest scale, and not the current date, so that a sale costs the same whenever it is computed again.
 */
export function latestScale(state: State, storeId?: StoreId): Scale | null {
  const { regency } = config(state, storeId)
  return scaleOn(regency, findRegency(regency)?.versions.at(-1)?.from ?? '')
}

/** True if order taxes are also due on the service charge. */
export function serviceInBase(state: State, storeId?: StoreId): boolean {
  const { serviceInBase: choice } = config(state, storeId)
  return choice === 'rule' ? (latestScale(state, storeId)?.serviceInBase ?? true) : choice !== 'no'
}

/** A regional tax is due on every line of its class, whatever the order type. */
export function assertNoOrderTaxExemption(
  state: State,
  store: Pick<Store, 'id'>,
  lines: readonly SaleLine[],
  orderType: Pick<OrderType, 'id' | 'key'> & { name?: string | undefined },
): void {
  const taxes = orderTaxesIn(state, store.id).filter((tax) => tax.taxClass)
  if (!taxes.length) return
  for (const line of lines) {
    // An item may have been ticked for one of two taxes of a class. Third-party servers ask for both.
    if (!state.thirdParty && line.taxDetails.some(isOrderTax)) continue
    const taxClass = line.taxClass ?? lineTaxClass(state, line)
    const missingTax = taxes.find(
      (tax) => tax.taxClass === taxClass && !line.taxDetails.some((row) => isOrderTax(row) && row.taxId === tax.id),
    )
    if (!missingTax) continue
    const type = orderType.name || orderType.key || orderType.id
    const [lineName, taxName] = [line.name || line.itemId, missingTax.receiptLabel || missingTax.name]
    fail(
      'TAX_ORDER_EXEMPTION_FORBIDDEN',
      `order type "${type}" cannot exempt ${lineName} from ${taxName}: an order tax (PBJT) is never exempted by an order type`,
    )
  }
}

interface ChargesContext {
  state: State
  store: Store
  lines: SaleLine[]
  orderType?: OrderType
}

/**
 * Takes the service charge out of the base of order taxes, if the region or the owner wants that. Refuses a sale whose
 * order type exempts a line from its regional tax.
 */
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

/**
 * Shows what the setting `serviceInBase` changes for one price, by the usual pricing rules. Null if the store has no
 * service charge or no order tax.
 */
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
  const priceWith = (choice: 'yes' | 'no') => {
    const entry = { enabled: true, config: { ...config(state), serviceInBase: choice } }
    const settings = { ...state.settings, plugins: { ...state.settings.plugins, [PLUGIN]: entry } }
    const shop = { ...state, settings, items: [...state.items, sample] }
    const sale = calculateSale(shop, { storeId, lines: [{ itemId: sample.id, quantity: 1 }] })
    return { service: sale.serviceCharge, tax: saleCharges(sale).pb1Total, total: sale.total }
  }
  try {
    const pricesInclude = store.pricesInclude === 'all' ? 'all' : 'none'
    return { amount, rate, taxRate: tax.rate, pricesInclude, yes: priceWith('yes'), no: priceWith('no') }
  } catch {
    return null
  }
}

export type BaseExample = NonNullable<ReturnType<typeof baseExample>>

// ---------- receipts ----------

/** True if a receipt needs a stamp, and the store wants to be told. Doesn't check if the plugin is on. */
export function meteraiRequired(state: State, amount: unknown, storeId?: StoreId): boolean {
  return config(state, storeId).emeterai !== false && Number(amount) > METERAI_THRESHOLD
}

/** Like `meteraiRequired`, but false while the plugin is off. */
export function meteraiAtPayment(state: State, storeId: string, total: unknown): boolean {
  return pluginActive(state, PLUGIN, storeId) && meteraiRequired(state, total, storeId)
}

type PpnRow = Pick<TaxDetail, 'taxId' | 'rate' | 'included' | 'amount'>

/** The VAT of a receipt, summed up by tax. If the shop has chosen one tax as its VAT, the others are left out. */
export function ppnRows(
  state: State,
  { storeId, lines }: { storeId: string; lines: ReadonlyArray<{ taxDetails?: readonly TaxDetail[] }> },
): PpnRow[] {
  const { ppnTaxId } = config(state, storeId)
  const rows = new Map<string, PpnRow>()
  for (const { taxId, rate, included, amount, kind } of lines.flatMap((line) => line.taxDetails ?? [])) {
    if (isOrderTax({ ...(kind && { kind }) }) || (ppnTaxId && taxId !== ppnTaxId)) continue
    const row = rows.get(taxId) ?? { taxId, rate, included, amount: 0 }
    rows.set(taxId, { ...row, amount: row.amount + finiteOr0(amount) })
  }
  return [...rows.values()].filter((row) => row.amount > 0)
}

interface PrintedSection {
  kind: string
  lines?: string[]
}

/** Lines about the stamp and the VAT on the receipt of a sale. Other papers have none. */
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
    const line = ruleText('id', 'meterai.receipt', { amount: formatRupiah(METERAI_DUTY) })
    sections.push({ kind: 'l10n_id.meterai', lines: [line] })
  }
  const { pkp, npwp: shopNpwp } = config(state, shopId)
  const rows = pkp ? ppnRows(state, { storeId: shopId, lines: sale.lines ?? [] }) : []
  if (rows.length) {
    const npwp = shopNpwp || state.settings.taxNumber
    const taxLines = rows.map(({ rate, included, amount }) =>
      ruleText('id', included ? 'ppn.rowIncluded' : 'ppn.row', {
        rate: rateFormat.format(rate),
        amount: formatRupiah(amount),
      }),
    )
    const lines = [ruleText('id', 'ppn.invoice'), ...(npwp ? [ruleText('id', 'ppn.npwp', { npwp })] : []), ...taxLines]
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

function addReceiptSections(list: readonly PrintedSection[], { state, source, ...context }: ReceiptContext) {
  const ownSections = receiptSections(state, source, context)
  const footer = list.findIndex((section) => section.kind === 'footer')
  return ownSections.length ? list.toSpliced(footer < 0 ? list.length : footer, 0, ...ownSections) : list
}

// ---------- the daily summary ----------

/** The turnover from the start of the month to the end of the day. */
export function monthTurnover(state: State, storeId: string, day: string, createReport: typeof report): number {
  const timeZone = shopTimeZone(state)
  const dayStartsAt = findById(state.stores, storeId)?.dayStartsAt || '00:00'
  const { from } = dayWindow(`${day.slice(0, 7)}-01`, dayStartsAt, timeZone)
  const { to } = dayWindow(day, dayStartsAt, timeZone)
  return createReport(state, { storeId, from, to }).totalSales
}

const monthName = (day: string, language: PluginLanguage) =>
  new Intl.DateTimeFormat(language, { month: 'long', year: 'numeric', timeZone: 'UTC' }).format(
    Date.parse(`${day.slice(0, 7)}-15T00:00:00Z`),
  )

/** Returns null unless the turnover has reached the region's threshold, and the store wants to be told. */
export function thresholdSection(
  state: State,
  { storeId, day, turnover, lang }: { storeId: string; day: string; turnover: number; lang: PluginLanguage },
): DigestSection | null {
  const scale = shopScale(state, day, storeId)
  const threshold = scale?.threshold
  if (!config(state, storeId).thresholdAlert || !scale || !threshold || turnover < threshold) return null
  const facts = {
    month: monthName(day, lang),
    turnover: formatRupiah(turnover),
    threshold: formatRupiah(threshold),
    regency: scale.name,
  }
  const isTaxed = orderTaxesIn(state, storeId).length > 0
  return {
    kind: 'l10n_id.threshold',
    title: ruleText(lang, 'threshold.title'),
    lines: [
      ruleText(lang, 'threshold.reached', facts),
      ruleText(lang, isTaxed ? 'threshold.taxed' : 'threshold.untaxed'),
      ruleText(lang, 'threshold.noSwitch'),
    ],
  }
}

interface DigestContext {
  state: State
  storeId: string
  day: string
  report: typeof report
}

function addDigestSection(
  list: readonly DigestSection[],
  { state, storeId, day, report: createReport }: DigestContext,
) {
  // Reading a month of receipts is slow, and useless if the region has no threshold.
  if (!config(state, storeId).thresholdAlert || !shopScale(state, day, storeId)?.threshold) return list
  const turnover = monthTurnover(state, storeId, day, createReport)
  const section = thresholdSection(state, { storeId, day, turnover, lang: digestLanguage(state) })
  return section ? [...list, section] : list
}

export const hooks = {
  'pricing.orderCharges': orderCharges,
  'receipt.sections': addReceiptSections,
  'digest.section': addDigestSection,
}
