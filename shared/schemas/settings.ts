/*
 * Describes the shop's settings in one table of validators and defaults, and merges an update into
 * the stored settings. `normalizeSettings` checks all keys first, then lays the stored values over
 * the defaults and applies the input key by key. `plugins` is part of the type but not of the
 * table, so this update refuses it as input and keeps what is stored.
 */
import { fail } from '../core/errors.ts'
import { clone } from '../core/json.ts'
import {
  assertEach,
  assertMoney,
  assertPlainObject,
  assertString,
  assertUnique,
  hasOwn,
  isForbiddenKey,
  type PlainObject,
} from '../core/validate.ts'
import {
  normalizeGiftcardSettings,
  normalizeOrderSettings,
  normalizePrepaidSettings,
  type PluginSettings,
} from './features.ts'
import {
  bool,
  custom,
  defaultValues,
  type FieldTable,
  int,
  money,
  num,
  oneOf,
  optional,
  type Rows,
  type Stored,
  str,
  validateField,
} from './fields.ts'
import { UI_LANGUAGES } from './languages.ts'
import { CURRENCY_PATTERN } from './validators.ts'

/** Rupiah notes and coins for counting the drawer. */
export const DEFAULT_DENOMINATIONS: readonly number[] = Object.freeze([
  100_000, 50_000, 20_000, 10_000, 5_000, 2_000, 1_000, 500, 200, 100,
])

export const COSTING_MODES = ['standard', 'average'] as const

/**
 * The length is checked before the pattern: 'EURO' fails as INVALID_STRING, while 'idr' has three
 * letters and fails as INVALID_CURRENCY.
 */
function validateCurrency(value: unknown, path: string): string {
  const currency = assertString(value, path, { min: 3, max: 3 })
  if (!CURRENCY_PATTERN.test(currency)) fail('INVALID_CURRENCY', `${path} must be a 3-letter ISO code`)
  return currency
}

function validateDenominations(value: unknown, path: string): number[] {
  const amounts = assertEach(value, path, { min: 1, max: 20 }, (amount, entryPath) =>
    assertMoney(amount, entryPath, { min: 1 }),
  )
  // Sorts from large to small, so [1000, 500, 2000] becomes [2000, 1000, 500]. Without the
  // comparison function, numbers are sorted as text, which puts 1000 before 500.
  return [...assertUnique(amounts, path, 'denomination')].sort((a, b) => b - a)
}

function validatePaperWidth(value: unknown, path: string): number {
  if (value !== 58 && value !== 80) fail('INVALID_PAPER_WIDTH', `${path} must be 58 or 80`)
  return value
}

/**
 * The order of the entries is also the order of the keys in the merged settings. The default
 * offset of 480 minutes is UTC+8, the time of the default zone Asia/Makassar, so change the two
 * together.
 */
export const SETTINGS_FIELDS = {
  currency: custom(validateCurrency, { default: 'IDR' }),
  businessName: str(120, { default: 'Tobrena' }),
  loyaltyRate: num(0, 100),
  receiptFooter: str(500),
  receiptHeader: str(500),
  address: str(300),
  phone: str(40),
  taxNumber: str(60),
  allowNegativeStock: bool(false),
  blindClose: bool(false),
  showExpectedAtClose: bool(false),
  cashDenominations: custom(validateDenominations, { default: [...DEFAULT_DENOMINATIONS] }),
  utcOffsetMinutes: int(-840, 840, 480),
  lowStockThreshold: num(0, 1_000_000, 5),
  requireShift: bool(true),
  personalShifts: bool(false),
  receiptTemplate: str(20_000),
  reviewUrl: str(2000),
  reviewTitle: str(200),
  timeZone: str(100, { default: 'Asia/Makassar' }),
  pointsValue: money(),
  logoDataUrl: str(1_000_000),
  autoPrint: bool(false),
  printerName: str(120),
  printerType: custom(oneOf(['system', 'network', 'bluetooth', 'usb', 'kozen']), { default: 'system' }),
  printerAddress: str(300),
  printerPort: int(1, 65535, 9100),
  paperWidth: custom(validatePaperWidth, { default: 80 }),
  receiptLanguage: custom(oneOf(['', ...UI_LANGUAGES]), { default: '' }),
  businessType: custom(oneOf(['', 'shop', 'cafe', 'villa_shop']), { default: '' }),
  onboarding: custom(oneOf(['', 'done', 'skipped']), { default: '' }),
  orders: optional((value, path) => normalizeOrderSettings(value, path)),
  prepaid: optional((value, path) => normalizePrepaidSettings(value, path)),
  giftcards: optional((value, path) => normalizeGiftcardSettings(value, path)),
  costing: optional(oneOf(COSTING_MODES)),
}

export type Settings = Stored<typeof SETTINGS_FIELDS> & { plugins?: Record<string, PluginSettings> }

export const defaultSettings = (): Settings => defaultValues(SETTINGS_FIELDS)

/** Merges the defaults, the stored settings and the input, in this order. Null resets a key to its default. */
export function normalizeSettings(state: Rows, input: unknown): Settings {
  const data = assertPlainObject(input, 'data')
  const fields: FieldTable = SETTINGS_FIELDS
  for (const key of Object.keys(data)) {
    // `hasOwn` keeps inherited names such as `toString` from passing as settings.
    if (isForbiddenKey(key) || !hasOwn(fields, key)) fail('UNKNOWN_FIELD', `data.${key} is not a known setting`)
  }
  // The merge is shallow: a stored object or list replaces the default as a whole. Stored values
  // aren't validated again.
  const next: PlainObject = { ...defaultSettings(), ...(state.settings as PlainObject) }
  for (const [key, value] of Object.entries(data)) {
    const field = fields[key]
    // Undefined counts as not sent, so the stored value stays. Only null resets it.
    if (!field || value === undefined) continue
    // The default is cloned because the table is shared: a later change to the settings must not
    // reach it. Validators get `next`, which already holds the keys applied before this one.
    const result = value === null ? clone(field.default) : validateField(field, value, `data.${key}`, next, { state })
    // Deletes the key, so that the settings don't hold one with the value undefined.
    if (result === undefined) delete next[key]
    else next[key] = result
  }
  return next as Settings
}
