import { sha256 } from '@noble/hashes/sha2.js'
import { concatBytes, utf8ToBytes } from '@noble/hashes/utils.js'
import { fail } from '../core/errors.ts'
import { rowsWith } from '../core/row-index.ts'
import { isPlainObject } from '../core/validate.ts'
import type { Command } from '../state/command.ts'
import type { HistoryWindow, State } from '../state/model.ts'

/**
 * A card belongs to whoever holds its code. The code itself is only ever on the card and on the screen of the till that drew
 * it: everywhere else a fingerprint stands for it. Cards from before fingerprints still go by their code.
 */

const CODE_PATTERN = /^[A-Z0-9]{6,16}$/
const CARD_REF_PATTERN = /^h[A-Za-z0-9_-]{10}\.[A-Z0-9]{4}$/
/** No I, L, O and U, which are read as 1, 0 and V. */
const CARD_CODE_ALPHABET = '0123456789ABCDEFGHJKMNPQRSTVWXYZ'
const CARD_CODE_LENGTH = 16
const CODE_BYTES = 10
const REF_ALPHABET = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_'
const REF_LENGTH = 10
const TAIL = 4
/** So that codes can't be tried against fingerprints that somebody took from a till. */
const CARD_HASH_ROUNDS = 1024
/** Every side hashes with it. Another one would lose every card that was ever sold. */
const CARD_HASH_PREFIX = 'tobrena:card:v1:'
const CARD = 'card:'

type Bytes = ArrayLike<number>

/** Characters of some bits each, the first bits first. */
function spell(bytes: Bytes, alphabet: string, bits: bigint, length: number): string {
  const number = Array.from(bytes).reduce((all, byte) => (all << 8n) | BigInt(byte), 0n)
  const top = BigInt(bytes.length * 8)
  return Array.from({ length }, (_, index) => {
    const place = (number >> (top - bits * BigInt(index + 1))) & ((1n << bits) - 1n)
    return alphabet[Number(place)]
  }).join('')
}

/** The code of a new card, from random bytes that the caller drew. */
export function newCardCode(bytes: unknown): string {
  if (!(bytes instanceof Uint8Array) || bytes.length < CODE_BYTES) {
    return fail('INVALID_CODE', `a card code is drawn from ${CODE_BYTES} random bytes`)
  }
  return spell(bytes.subarray(0, CODE_BYTES), CARD_CODE_ALPHABET, 5n, CARD_CODE_LENGTH)
}

/** A card is typed, looked up and paid with in a row: it is hashed once. */
const known = new Map<string, string>()
const MAX_KNOWN = 500

/** The fingerprint that stands for a code. The engine answers at once, and a browser's own SHA-256 would have it wait. */
export function cardRef(code: unknown): string {
  if (typeof code !== 'string' || !CODE_PATTERN.test(code)) {
    return fail('INVALID_CODE', 'a card code is 6-16 capital letters or digits')
  }
  const before = known.get(code)
  if (before) return before
  const input = utf8ToBytes(CARD_HASH_PREFIX + code)
  let digest = sha256(input)
  for (let round = 1; round < CARD_HASH_ROUNDS; round++) digest = sha256(concatBytes(digest, input))
  const ref = `h${spell(digest.subarray(0, 8), REF_ALPHABET, 6n, REF_LENGTH)}.${code.slice(-TAIL)}`
  if (known.size > MAX_KNOWN) known.clear()
  known.set(code, ref)
  return ref
}

export const isCardRef = (value: unknown): value is string => typeof value === 'string' && CARD_REF_PATTERN.test(value)
export const isCardCode = (value: unknown): value is string => typeof value === 'string' && CODE_PATTERN.test(value)

/** The code on a gift card or voucher, however it was typed: in small letters, or in groups of four. */
export function normalizeCardCode(text: string): string | null {
  const code = text.toUpperCase().replace(/[^A-Z0-9]/g, '')
  return isCardCode(code) ? code : null
}

/** As people read and type it. */
export const groupCode = (code: string | null | undefined): string => (code ?? '').replace(/(.{4})(?=.)/g, '$1-')

export function assertCode(value: unknown, path: string): string {
  if (isCardCode(value) || isCardRef(value)) return value
  return fail('INVALID_CODE', `${path} must be 6-16 capital letters or digits`)
}

export const cardAccount = (code: string): string => CARD + code
export const accountCode = (account: unknown): string | null =>
  typeof account === 'string' && account.startsWith(CARD) ? account.slice(CARD.length) : null

/** What people tell cards apart by. A fingerprint ends as its code does. */
export const cardTail = (code: string | null | undefined): string => (code ?? '').slice(-TAIL)
export const maskCode = (code: string | null | undefined): string => `****${cardTail(code)}`

export function maskAccount(account: string): string {
  const code = accountCode(account)
  return code === null ? account : cardAccount(maskCode(code))
}

const NAMED_CARDS = /card:(h[A-Za-z0-9_-]{10}\.[A-Z0-9]{4}|[A-Z0-9]{6,16})/g

/** A copy of anything that is shown, exported or written to a log, without the code of a card. */
export function maskCards<T>(value: T): T {
  const masked = (entry: unknown, under: string): unknown => {
    if (typeof entry === 'string') {
      if (under === 'code' && (isCardCode(entry) || isCardRef(entry))) return maskCode(entry)
      return entry.replace(NAMED_CARDS, (_, code: string) => cardAccount(maskCode(code)))
    }
    if (Array.isArray(entry)) return entry.map((one) => masked(one, under === 'codes' ? 'code' : ''))
    if (typeof entry !== 'object' || entry === null) return entry
    return Object.fromEntries(Object.entries(entry).map(([name, member]) => [name, masked(member, name)]))
  }
  return masked(value, '') as T
}

/** What opens a card. */
export const CARD_PIECES: readonly string[] = ['PREPAID_ISSUE', 'VALUE_SALE', 'CARD_CREDIT']

/** The account of a lot whose own row this device doesn't hold. */
export const compactAccount = (key: string): string =>
  key.includes(':') ? key : cardAccount(key.includes('.') ? `h${key}` : key)

/** The accounts of such lots. The list comes with the state, and is read once. */
const compacted = new WeakMap<object, ReadonlySet<string>>()

function compactAccounts({ cards }: HistoryWindow = {}): ReadonlySet<string> {
  if (!cards) return new Set()
  const before = compacted.get(cards)
  if (before) return before
  const accounts = new Set(
    cards.map((row) => compactAccount((typeof row === 'string' ? row : row[0]).split(' ', 1)[0] ?? '')),
  )
  compacted.set(cards, accounts)
  return accounts
}

/**
 * A whole fingerprint would weigh on every till. By these, of ten thousand new cards not one is taken for one of ten thousand
 * that are used up.
 */
const MARK_LENGTH = 6

/** What a device knows a card by that was used up before its days. */
export const usedCardMark = (ref: string): string => ref.slice(1, MARK_LENGTH + 1)

function isUsedUp({ usedCards = '' }: HistoryWindow = {}, code: string): boolean {
  if (!usedCards || !isCardRef(code)) return false
  const mark = usedCardMark(code)
  let at = usedCards.indexOf(mark)
  while (at % MARK_LENGTH > 0) at = usedCards.indexOf(mark, at + 1)
  return at >= 0
}

/** Whether there is a card with this fingerprint or, from before fingerprints, with this code. */
export function cardExists(state: State, code: string): boolean {
  const account = cardAccount(code)
  const pieces = rowsWith(state.valueReceipts as ReadonlyArray<{ type: string; account?: string }>, 'account', account)
  return (
    pieces.some(({ type }) => CARD_PIECES.includes(type)) ||
    compactAccounts(state.history).has(account) ||
    isUsedUp(state.history, code)
  )
}

/** The account of a card from before fingerprints, by the one that its code makes now: nobody need send the code itself. */
function olderCard(state: State, ref: string): string | null {
  const isIt = (code: string | null) => isCardCode(code) && code.endsWith(cardTail(ref)) && cardRef(code) === ref
  const pieces = (state.valueReceipts ?? []) as ReadonlyArray<{ account?: string }>
  return pieces.find(({ account }) => isIt(accountCode(account)))?.account ?? null
}

/** The account that a typed, scanned or sent code names. */
export function resolveCard(state: State, code: unknown): string | null {
  if (isCardRef(code)) return cardExists(state, code) ? cardAccount(code) : olderCard(state, code)
  if (!isCardCode(code)) return null
  const name = [cardRef(code), code].find((one) => cardExists(state, one))
  return name === undefined ? null : cardAccount(name)
}

/** What a till sends for a code that somebody typed or scanned, or that it drew. */
export const cardCodeFor = (state: State, code: string): string =>
  isCardCode(code) && cardExists(state, code) ? code : cardRef(code)

const codeOf = (row: unknown, path: string): Array<[string, unknown]> =>
  isPlainObject(row) ? [[`${path}.code`, row.code]] : []
const codesOfRows = (rows: unknown, path: string) =>
  Array.isArray(rows) ? rows.flatMap((row, index) => codeOf(row, `${path}[${index}]`)) : []

/** Where commands name cards. */
const NAMED_CODES: Readonly<Record<string, (data: Command['data']) => Array<[path: string, code: unknown]>>> = {
  'prepaid.issue': (data) => codeOf(data, 'data'),
  'prepaid.adjust': (data) => codeOf(data, 'data'),
  'value.adjust': (data) => codeOf(data, 'data'),
  'sale.refund': ({ payments }) => codesOfRows(payments, 'data.payments'),
  'prepaid.batch': ({ codes }) =>
    Array.isArray(codes) ? codes.map((code, index): [string, unknown] => [`data.codes[${index}]`, code]) : [],
  'sale.complete': ({ lines, payments }) => [
    ...codesOfRows(lines, 'data.lines'),
    ...(Array.isArray(lines) ? lines : []).flatMap((line, index) =>
      codeOf(line?.redeem, `data.lines[${index}].redeem`),
    ),
    ...codesOfRows(payments, 'data.payments'),
  ],
}

/** A new command names a card by its fingerprint. What was accepted before is never judged again. */
export function assertCardAdmissible(state: State, { type, data }: Command): void {
  if (!isPlainObject(data)) return
  for (const [path, code] of (Object.hasOwn(NAMED_CODES, type) && NAMED_CODES[type]?.(data)) || []) {
    if (typeof code !== 'string' || isCardRef(code) || (isCardCode(code) && cardExists(state, code))) continue
    fail('CARD_CODE_CLEAR', `${path}: a card code travels as its fingerprint (cardRef), never in clear`)
  }
}
