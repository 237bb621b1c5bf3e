/** Reads prices and remarks as menus print them. */

export type PriceFault = 'IMPORT_PRICE_UNREADABLE' | 'IMPORT_FOREIGN_CURRENCY'

/**
 * `explicit` is true for the free words and for amounts with a unit, and false for numeric input,
 * even 0.
 */
export type ParsedPrice =
  /** `explicit`: the text itself says "free" or names its thousands, as "18K" does. */
  { ok: true; value: number; explicit: boolean } | { ok: false; code: PriceFault }

const MAX_PRICE = 1e12
const MAX_PRICE_TEXT = 40
const FREE_WORDS: readonly string[] = ['free', 'gratis', '0']
/**
 * Expects lower-case text. The last alternative catches a code stuck to its amount: in "12usd" no
 * word boundary lies between the 2 and the u, so the middle alternative misses it.
 */
const FOREIGN_CURRENCY = /[$€£¥฿]|\b(usd|eur|sgd|aud|gbp|jpy|myr|cny|thb|krw|inr)\b|\d(usd|eur|sgd|aud)\b/
const MULTIPLIERS: Readonly<Record<string, number>> = { k: 1e3, rb: 1e3, ribu: 1e3, jt: 1e6, juta: 1e6 }

const UNREADABLE: ParsedPrice = { ok: false, code: 'IMPORT_PRICE_UNREADABLE' }

/** Reads a number with dots and commas, either of which may mark the thousands; null if it is ambiguous. */
export function readNumber(text: string): number | null {
  if (!/^\d+([.,]\d+)*$/.test(text)) return null
  const groups = text.split(/[.,]/)
  const last = groups.at(-1) ?? ''
  if (text.includes('.') && text.includes(',')) {
    // With both marks in the text, the last group holds the decimals: "1.250,50" gives 1250.5.
    // Three digits there, as in "1,250.000", are refused.
    return last.length > 2 ? null : Number(`${groups.slice(0, -1).join('')}.${last}`)
  }
  const [first = '', ...rest] = groups
  if (!rest.length) return Number(text)
  // Groups of three digits count as thousands, so "18.000" is 18000. Otherwise one short last
  // group is a decimal part, as in "12.5", and "1234.567" gives null.
  if (first.length <= 3 && rest.every((group) => group.length === 3)) return Number(groups.join(''))
  return rest.length === 1 && last.length <= 2 ? Number(`${first}.${last}`) : null
}

export function parsePrice(printed: unknown): ParsedPrice {
  if (typeof printed === 'number') {
    return printed >= 0 && printed <= MAX_PRICE ? { ok: true, value: printed, explicit: false } : UNREADABLE
  }
  if (typeof printed !== 'string' || printed.length > MAX_PRICE_TEXT) return UNREADABLE
  const text = printed.trim().toLowerCase()
  if (FOREIGN_CURRENCY.test(text)) return { ok: false, code: 'IMPORT_FOREIGN_CURRENCY' }
  if (FREE_WORDS.includes(text)) return { ok: true, value: 0, explicit: true }
  // The currency goes before the tail and the spaces: "Rp 25.000,-" becomes "25.000,-", then
  // "25.000". With the tail left on, `readNumber` would return null.
  const amountText = text
    .replace(/^\+\s*/, '')
    .replace(/^(rp\.?|idr)\s*/, '')
    .replace(/\s*(rp\.?|idr)$/, '')
    .replace(/([,.]-+|=-*|-+)$/, '')
    .replace(/\s+/g, '')
  // "1,5jt" splits into 1.5 and "jt", which gives 1500000. Without a unit the multiplier is 1.
  const unit = /(k|rb|ribu|jt|juta)$/.exec(amountText)?.[0] ?? ''
  const number = readNumber(unit ? amountText.slice(0, -unit.length) : amountText)
  // An unreadable number becomes NaN, not 0, or it would pass the check below as a free item.
  const value = (number ?? Number.NaN) * (MULTIPLIERS[unit] ?? 1)
  return Number.isFinite(value) ? { ok: true, value, explicit: unit !== '' } : UNREADABLE
}

export interface MenuCharges {
  mode: null | 'added' | 'inclusive' | 'conflict'
  /** Advice for the owner: an import never changes the shop's settings. */
  proposal: { pricesInclude: 'none' | 'all'; serviceCharge?: true } | null
  evidence: string[]
}

const ADDED = /\+\+|plus\s+(tax|service)|belum\s+termasuk|exclud(e|es|ing)\s+(tax|service)|\+\s*(tax|pajak|service)/i
/**
 * The lookbehinds keep negations out: "not including tax" and "belum termasuk pajak" don't count
 * as inclusive.
 */
const INCLUSIVE =
  /\bnett?\b|(?<!t\s)includ(e|es|ing|ed)\s+(tax|service|pajak)|sudah\s+termasuk|(?<!belum\s)termasuk\s+(pajak|tax|service)|tax\s+included/i
const MAX_EVIDENCE = 5

/** Tells from the remarks of a menu if its prices include tax and service. */
export function detectCharges(mentions: readonly string[]): MenuCharges {
  const added = mentions.filter((mention) => ADDED.test(mention))
  const inclusive = mentions.filter((mention) => INCLUSIVE.test(mention))
  const evidence = [...added, ...inclusive].slice(0, MAX_EVIDENCE)
  // One mention that matches both expressions is enough for a conflict, and then nothing is
  // proposed.
  if (added.length && inclusive.length) return { mode: 'conflict', proposal: null, evidence }
  if (added.length) return { mode: 'added', proposal: { pricesInclude: 'none', serviceCharge: true }, evidence }
  if (inclusive.length) return { mode: 'inclusive', proposal: { pricesInclude: 'all' }, evidence }
  return { mode: null, proposal: null, evidence: [] }
}
