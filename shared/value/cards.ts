import { sha256 } from '@noble/hashes/sha2.js'
import { concatBytes, utf8ToBytes } from '@noble/hashes/utils.js'
import { fail } from '../core/errors.ts'
import { rowsWith } from '../core/row-index.ts'
import { isPlainObject } from '../core/validate.ts'
import type { Command } from '../state/command.ts'
import type { HistoryWindow, State } from '../state/model.ts'

/**
 * A card belongs to whoever has its code. The code is only shown on the card and on the till that created it:
 * everywhere else, a fingerprint stands for it. Older cards are still stored by their code.
 */

const CODE_PATTERN = /^[A-Z0-9]{6,16}$/
const CARD_REF_PATTERN = /^h[A-Za-z0-9_-]{10}\.[A-Z0-9]{4}$/
/** Without I, L, O and U, which look like 1, 0 and V. */
const CARD_CODE_ALPHABET = '0123456789ABCDEFGHJKMNPQRSTVWXYZ'
const CARD_CODE_LENGTH = 16
const CODE_BYTES = 10
const REF_ALPHABET = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_'
const REF_LENGTH = 10
const TAIL_LENGTH = 4
/** Slows down guessing codes from stolen fingerprints. */
const CARD_HASH_ROUNDS = 1024
/** Must never change: all cards that were sold would be lost. */
const CARD_HASH_PREFIX = 'tobrena:card:v1:'
const CARD_PREFIX = 'card:'

type Bytes = ArrayLike<number>

/** Writes bytes as characters of `bits` bits each, most significant first. */
function encodeBytes(bytes: Bytes, alphabet: string, bits: bigint, length: number): string {
  const number = Array.from(bytes).reduce((number, byte) => (number << 8n) | BigInt(byte), 0n)
  const top = BigInt(bytes.length * 8)
  return Array.from({ length }, (_, index) => {
    const place = (number >> (top - bits * BigInt(index + 1))) & ((1n << bits) - 1n)
    return alphabet[Number(place)]
  }).join('')
}

/** The caller provides random bytes. */
export function newCardCode(bytes: unknown): string {
  if (!(bytes instanceof Uint8Array) || bytes.length < CODE_BYTES) {
    return fail('INVALID_CODE', `a card code is drawn from ${CODE_BYTES} random bytes`)
  }
  return encodeBytes(bytes.subarray(0, CODE_BYTES), CARD_CODE_ALPHABET, 5n, CARD_CODE_LENGTH)
}

/** Cached, since a card is looked up several times during a payment. */
const refsByCode = new Map<string, string>()
const MAX_CACHED = 500

/**
 * Returns the fingerprint that stands for a code. The engine can't wait for a browser's SHA-256, which is asynchronous.
 */
export function cardRef(code: unknown): string {
  if (typeof code !== 'string' || !CODE_PATTERN.test(code)) {
    return fail('INVALID_CODE', 'a card code is 6-16 capital letters or digits')
  }
  const cached = refsByCode.get(code)
  if (cached) return cached
  const input = utf8ToBytes(CARD_HASH_PREFIX + code)
  let digest = sha256(input)
  for (let round = 1; round < CARD_HASH_ROUNDS; round++) digest = sha256(concatBytes(digest, input))
  const ref = `h${encodeBytes(digest.subarray(0, 8), REF_ALPHABET, 6n, REF_LENGTH)}.${code.slice(-TAIL_LENGTH)}`
  if (refsByCode.size > MAX_CACHED) refsByCode.clear()
  refsByCode.set(code, ref)
  return ref
}

export const isCardRef = (value: unknown): value is string => typeof value === 'string' && CARD_REF_PATTERN.test(value)
export const isCardCode = (value: unknown): value is string => typeof value === 'string' && CODE_PATTERN.test(value)

/** Accepts small letters and separators. Returns null if the text is no code. */
export function normalizeCardCode(text: string): string | null {
  const code = text.toUpperCase().replace(/[^A-Z0-9]/g, '')
  return isCardCode(code) ? code : null
}

/** Groups of four, as printed on cards. */
export const groupCode = (code: string | null | undefined): string => (code ?? '').replace(/(.{4})(?=.)/g, '$1-')

/** Accepts a code or its fingerprint. */
export function assertCode(value: unknown, path: string): string {
  if (isCardCode(value) || isCardRef(value)) return value
  return fail('INVALID_CODE', `${path} must be 6-16 capital letters or digits`)
}

export const cardAccount = (code: string): string => CARD_PREFIX + code
/** The code or the fingerprint of the card that has this account. Null for other accounts. */
export const accountCode = (account: unknown): string | null =>
  typeof account === 'string' && account.startsWith(CARD_PREFIX) ? account.slice(CARD_PREFIX.length) : null

/** The last characters, which are the same in a code and its fingerprint. */
export const cardTail = (code: string | null | undefined): string => (code ?? '').slice(-TAIL_LENGTH)
export const maskCode = (code: string | null | undefined): string => `****${cardTail(code)}`

export function maskAccount(account: string): string {
  const code = accountCode(account)
  return code === null ? account : cardAccount(maskCode(code))
}

const NAMED_CARDS = /card:(h[A-Za-z0-9_-]{10}\.[A-Z0-9]{4}|[A-Z0-9]{6,16})/g

/** Copies data without card codes, for screens, exports and logs. */
export function maskCards<T>(value: T): T {
  const maskEntry = (entry: unknown, key: string): unknown => {
    if (typeof entry === 'string') {
      if (key === 'code' && (isCardCode(entry) || isCardRef(entry))) return maskCode(entry)
      return entry.replace(NAMED_CARDS, (_, code: string) => cardAccount(maskCode(code)))
    }
    if (Array.isArray(entry)) return entry.map((member) => maskEntry(member, key === 'codes' ? 'code' : ''))
    if (typeof entry !== 'object' || entry === null) return entry
    return Object.fromEntries(Object.entries(entry).map(([name, member]) => [name, maskEntry(member, name)]))
  }
  return maskEntry(value, '') as T
}

/** Records that create a card. */
export const CARD_PIECES: readonly string[] = ['PREPAID_ISSUE', 'VALUE_SALE', 'CARD_CREDIT']

/** Account of a compact lot, which stands for a record that isn't on this device. */
export const compactAccount = (key: string): string =>
  key.includes(':') ? key : cardAccount(key.includes('.') ? `h${key}` : key)

/** Accounts of all compact lots, cached by their list. */
const compactAccountsCache = new WeakMap<object, ReadonlySet<string>>()

function compactAccounts({ cards }: HistoryWindow = {}): ReadonlySet<string> {
  if (!cards) return new Set()
  const cached = compactAccountsCache.get(cards)
  if (cached) return cached
  const accounts = new Set(
    cards.map((row) => compactAccount((typeof row === 'string' ? row : row[0]).split(' ', 1)[0] ?? '')),
  )
  compactAccountsCache.set(cards, accounts)
  return accounts
}

/**
 * Whole fingerprints would take too much space on tills. With 6 characters, a new card is hardly ever mistaken for a
 * used one, even among ten thousand of each.
 */
const MARK_LENGTH = 6

/** The part of a fingerprint by which `usedCards` lists a used-up card whose records are no longer on the device. */
export const usedCardMark = (ref: string): string => ref.slice(1, MARK_LENGTH + 1)

function isUsedUp({ usedCards = '' }: HistoryWindow = {}, code: string): boolean {
  if (!usedCards || !isCardRef(code)) return false
  const mark = usedCardMark(code)
  let at = usedCards.indexOf(mark)
  while (at % MARK_LENGTH > 0) at = usedCards.indexOf(mark, at + 1)
  return at >= 0
}

/** `code` is a fingerprint or, for older cards, the code itself. */
export function cardExists(state: State, code: string): boolean {
  const account = cardAccount(code)
  const pieces = rowsWith(state.valueReceipts as ReadonlyArray<{ type: string; account?: string }>, 'account', account)
  return (
    pieces.some(({ type }) => CARD_PIECES.includes(type)) ||
    compactAccounts(state.history).has(account) ||
    isUsedUp(state.history, code)
  )
}

/**
 * Finds the account of an older card, which is stored by its code, from the fingerprint: tills need not send the code.
 */
function findOlderCard(state: State, ref: string): string | null {
  const hasRef = (code: string | null) => isCardCode(code) && code.endsWith(cardTail(ref)) && cardRef(code) === ref
  const pieces = (state.valueReceipts ?? []) as ReadonlyArray<{ account?: string }>
  return pieces.find(({ account }) => hasRef(accountCode(account)))?.account ?? null
}

/** Finds a card's account from a code or a fingerprint. */
export function resolveCard(state: State, code: unknown): string | null {
  if (isCardRef(code)) return cardExists(state, code) ? cardAccount(code) : findOlderCard(state, code)
  if (!isCardCode(code)) return null
  const existing = [cardRef(code), code].find((candidate) => cardExists(state, candidate))
  return existing === undefined ? null : cardAccount(existing)
}

/** Tills send the code of an older card, else the fingerprint. */
export const cardCodeFor = (state: State, code: string): string =>
  isCardCode(code) && cardExists(state, code) ? code : cardRef(code)

const codeWithPath = (row: unknown, path: string): Array<[string, unknown]> =>
  isPlainObject(row) ? [[`${path}.code`, row.code]] : []
const codesWithPaths = (rows: unknown, path: string) =>
  Array.isArray(rows) ? rows.flatMap((row, index) => codeWithPath(row, `${path}[${index}]`)) : []

/** Card codes in the data of each command. */
const NAMED_CODES: Readonly<Record<string, (data: Command['data']) => Array<[path: string, code: unknown]>>> = {
  'prepaid.issue': (data) => codeWithPath(data, 'data'),
  'prepaid.adjust': (data) => codeWithPath(data, 'data'),
  'value.adjust': (data) => codeWithPath(data, 'data'),
  'sale.refund': ({ payments }) => codesWithPaths(payments, 'data.payments'),
  'prepaid.batch': ({ codes }) =>
    Array.isArray(codes) ? codes.map((code, index): [string, unknown] => [`data.codes[${index}]`, code]) : [],
  'sale.complete': ({ lines, payments }) => [
    ...codesWithPaths(lines, 'data.lines'),
    ...(Array.isArray(lines) ? lines : []).flatMap((line, index) =>
      codeWithPath(line?.redeem, `data.lines[${index}].redeem`),
    ),
    ...codesWithPaths(payments, 'data.payments'),
  ],
}

/** New commands must name cards by their fingerprint. Commands that were already accepted aren't checked again. */
export function assertCardAdmissible(state: State, { type, data }: Command): void {
  if (!isPlainObject(data)) return
  for (const [path, code] of (Object.hasOwn(NAMED_CODES, type) && NAMED_CODES[type]?.(data)) || []) {
    if (typeof code !== 'string' || isCardRef(code) || (isCardCode(code) && cardExists(state, code))) continue
    fail('CARD_CODE_CLEAR', `${path}: a card code travels as its fingerprint (cardRef), never in clear`)
  }
}
