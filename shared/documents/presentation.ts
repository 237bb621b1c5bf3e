import { findById } from '../core/validate.ts'
import type { Settings } from '../schemas/settings.ts'
import type { Store, TaxRegistration } from '../schemas/stores.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { fingerprint } from './fingerprint.ts'
import type { Presentation } from './rows.ts'

/**
 * The shop's presentation on paper. A receipt keeps the one that it was issued with, so that a copy printed a year
 * later is the same document, even if the shop has moved and changed its name.
 */

/** Increase it if documents are built from their source in another way. */
export const RENDER_VERSION = 1

export const DEFAULT_BUSINESS_NAME = 'Tobrena'

/**
 * The longest text that is stored for each field, or 0 if it is set separately. The order of the fields is part of the
 * hash.
 */
const MAX_LENGTHS = {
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

export const PRESENTATION_KEYS = Object.freeze(Object.keys(MAX_LENGTHS)) as ReadonlyArray<keyof Presentation>

/** The logo itself isn't stored with receipts: an old one shows it only while the shop still uses it. */
export function logoFingerprint(dataUrl: string | null | undefined): string {
  return dataUrl ? fingerprint(dataUrl) : ''
}

/** The presentation of a receipt that is issued now. */
export function receiptPresentation(
  settings: Partial<Settings>,
  { language }: { language?: string } = {},
): Presentation {
  const values: Partial<Record<keyof Presentation, unknown>> = {
    ...settings,
    businessName: settings.businessName || DEFAULT_BUSINESS_NAME,
    language: language ?? settings.receiptLanguage,
  }
  const texts = PRESENTATION_KEYS.map((key) => [key, String(values[key] ?? '').slice(0, MAX_LENGTHS[key])])
  return {
    ...(Object.fromEntries(texts) as Presentation),
    paperWidth: Number(settings.paperWidth) === 58 ? 58 : 80,
    logoHash: logoFingerprint(settings.logoDataUrl),
  }
}

export function presentationHash(presentation: Partial<Presentation>): string {
  return fingerprint(JSON.stringify(PRESENTATION_KEYS.map((key) => presentation[key] ?? '')))
}

/** Replaces settings by the presentation that a receipt was issued with, even where its texts are empty. */
export function presentationSettings<S extends Partial<Settings>>(
  presentation: Presentation | null | undefined,
  settings: S,
): S {
  if (!presentation) return settings
  const { language, logoHash, ...texts } = presentation
  const isSameLogo = logoHash !== '' && logoHash === logoFingerprint(settings.logoDataUrl)
  return {
    ...settings,
    ...texts,
    receiptLanguage: language || settings.receiptLanguage || '',
    logoDataUrl: isSameLogo ? settings.logoDataUrl : '',
  }
}

interface ShopState {
  settings: Partial<Settings>
  stores: readonly Store[]
}

/** The store's name, if it is needed to tell the shop from others of the business; else empty. */
export function shopName({ settings, stores }: ShopState, storeId: string | null | undefined): string {
  const store = findById(stores, storeId || MAIN_STORE)
  const isOtherShop = ({ id, active, kind }: Store) => id !== store?.id && active !== false && kind !== 'warehouse'
  return store && store.name !== settings.businessName && stores.some(isOtherShop) ? store.name : ''
}

/** Puts the name, address and phone of one shop into the settings, for its documents. */
export function withShopDetails<S extends ShopState>(state: S, storeId: string | null | undefined): S {
  const { settings, stores } = state
  const store = findById(stores, storeId || MAIN_STORE)
  if (!store) return state
  const address = [shopName(state, store.id), store.address || settings.address].filter(Boolean).join('\n')
  return { ...state, settings: { ...settings, address, phone: store.phone || settings.phone || '' } }
}

/** The current tax numbers of the shop that made the sale. */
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

/** The address, or the store's name if there is none. Empty if that is also the name of the business. */
export function shopAddress({ address, businessName }: Partial<Settings>, storeName = ''): string {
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

/** Adds the tax lines to a template that lacks them, since every receipt has to show them. */
export function withTaxLines(template: string): string {
  return TAX_BLOCK.test(template) ? template : `${template.replace(/\n+$/, '')}\n${TAX_LINES_TAG}`
}
