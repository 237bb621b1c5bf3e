import { findById } from '../core/validate.ts'
import type { Settings } from '../schemas/settings.ts'
import type { Store, TaxRegistration } from '../schemas/stores.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { fingerprint } from './fingerprint.ts'
import type { Presentation } from './rows.ts'

/**
 * How the shop looks on paper. A receipt keeps the looks it was issued with, so that a copy printed a year later is
 * the same document even if the shop has moved and changed its name.
 */

/** Raised when the rules that make a document from its source change. */
export const RENDER_VERSION = 1

export const DEFAULT_BUSINESS_NAME = 'Tobrena'

/** In the order of the hash, each with the longest text it keeps. */
const KEPT_LENGTH = {
  businessName: 200,
  address: 500,
  phone: 200,
  taxNumber: 200,
  receiptHeader: 1000,
  receiptFooter: 1000,
  reviewUrl: 500,
  reviewTitle: 200,
  receiptTemplate: 20_000,
  paperWidth: 0,
  language: 10,
  logoHash: 0,
} as const satisfies Record<keyof Presentation, number>

export const PRESENTATION_KEYS = Object.freeze(Object.keys(KEPT_LENGTH)) as ReadonlyArray<keyof Presentation>

/** The logo itself is never kept: an old receipt shows it only while the shop still uses it. */
export function logoFingerprint(dataUrl: string | null | undefined): string {
  return dataUrl ? fingerprint(dataUrl) : ''
}

export function receiptPresentation(
  settings: Partial<Settings>,
  { language }: { language?: string } = {},
): Presentation {
  const given: Partial<Record<keyof Presentation, unknown>> = {
    ...settings,
    businessName: settings.businessName || DEFAULT_BUSINESS_NAME,
    language: language ?? settings.receiptLanguage,
  }
  const texts = PRESENTATION_KEYS.map((key) => [key, String(given[key] ?? '').slice(0, KEPT_LENGTH[key])])
  return {
    ...(Object.fromEntries(texts) as Presentation),
    paperWidth: Number(settings.paperWidth) === 58 ? 58 : 80,
    logoHash: logoFingerprint(settings.logoDataUrl),
  }
}

export function presentationHash(presentation: Partial<Presentation>): string {
  return fingerprint(JSON.stringify(PRESENTATION_KEYS.map((key) => presentation[key] ?? '')))
}

/** The settings that a receipt is drawn with: the texts it was issued with win, even when they are empty. */
export function presentationSettings<S extends Partial<Settings>>(
  presentation: Presentation | null | undefined,
  settings: S,
): S {
  if (!presentation) return settings
  const { language, logoHash, ...texts } = presentation
  const sameLogo = logoHash !== '' && logoHash === logoFingerprint(settings.logoDataUrl)
  return {
    ...settings,
    ...texts,
    receiptLanguage: language || settings.receiptLanguage || '',
    logoDataUrl: sameLogo ? settings.logoDataUrl : '',
  }
}

interface ShopNames {
  settings: Partial<Settings>
  stores: readonly Store[]
}

/** What tells a shop from the others that sell under the name of the business; empty where there are none. */
export function shopName({ settings, stores }: ShopNames, storeId: string | null | undefined): string {
  const store = findById(stores, storeId || MAIN_STORE)
  const isOther = ({ id, active, kind }: Store) => id !== store?.id && active !== false && kind !== 'warehouse'
  return store && store.name !== settings.businessName && stores.some(isOther) ? store.name : ''
}

/** The state as one shop's papers read it: with its own name, address and phone. */
export function ofShop<S extends ShopNames>(state: S, storeId: string | null | undefined): S {
  const { settings, stores } = state
  const store = findById(stores, storeId || MAIN_STORE)
  if (!store) return state
  const address = [shopName(state, store.id), store.address || settings.address].filter(Boolean).join('\n')
  return { ...state, settings: { ...settings, address, phone: store.phone || settings.phone || '' } }
}

/** The tax numbers of the shop that made the sale, as they stand now. */
export function storeRegistration(
  state: Pick<State, 'stores'>,
  sale: { storeId?: string | null | undefined } | null | undefined,
): TaxRegistration {
  const { npwpd, nitku } = findById(state.stores, sale?.storeId || MAIN_STORE)?.taxRegistration ?? {}
  return { ...(npwpd && { npwpd }), ...(nitku && { nitku }) }
}

export type DocumentHeader = ReturnType<typeof headerBlock> & TaxRegistration

export function headerBlock(settings: Partial<Settings>) {
  return {
    businessName: settings.businessName || DEFAULT_BUSINESS_NAME,
    address: settings.address || '',
    phone: settings.phone || '',
    taxNumber: settings.taxNumber || '',
    receiptHeader: settings.receiptHeader || '',
    logo: Boolean(settings.logoDataUrl),
  }
}

/** Where the shop is; one without an address is told by its store, unless that bears the name of the business. */
export function shopPlace({ address, businessName }: Partial<Settings>, storeName = ''): string {
  return address || (storeName === businessName ? '' : storeName)
}

export interface DocumentParams {
  paperWidth: 58 | 80
  template: boolean
}

export function paramsBlock(settings: Partial<Settings>): DocumentParams {
  return { paperWidth: settings.paperWidth === 58 ? 58 : 80, template: Boolean(settings.receiptTemplate) }
}

export const TAX_LINES_TAG = '{{taxLines}}'
const TAX_BLOCK = /\{\{\s*(?:taxLines|charges)\s*\}\}/

/** A shop may lay out its receipt as it likes, but the taxes are always on it. */
export function withTaxLines(template: string): string {
  return TAX_BLOCK.test(template) ? template : `${template.replace(/\n+$/, '')}\n${TAX_LINES_TAG}`
}
