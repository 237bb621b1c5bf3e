/*
 * Sells prepaid value outside a basket, to a customer or onto a card, and records it as a
 * PREPAID_ISSUE row. The holder is parsed first, then the card is checked against the state, then
 * amount, expiry and shop, and only then is the money taken. The holder's fields and the result of
 * takeMoney are spread into the row that addPiece gets.
 */
import { takeMoney } from '../cash/outside-sales.ts'
import { fail } from '../core/errors.ts'
import {
  allowKeys,
  assertBoolean,
  assertISODate,
  assertMoney,
  optionalText,
  type PlainObject,
} from '../core/validate.ts'
import { type Command, traceOf } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { customerAccountId } from '../value/account.ts'
import { assertCode, cardAccount, cardExists, cardTail, isCardRef, maskCode } from '../value/cards.ts'
import { addPiece, type MoneyTaking, pieceCustomer, pieceId, pieceStore, TAKING_KEYS } from '../value/new-piece.ts'
import type { PrepaidIssue } from '../value/rows.ts'

const ISSUE_KEYS = [...TAKING_KEYS, 'customerId', 'code', 'topUp', 'expiresAt'] as const

type Holder = Pick<PrepaidIssue, 'account' | 'customerId' | 'customerName' | 'last4' | 'code'>

/** The holder that a command names: a customer, or a card by its code. */
export function parseHolder(state: State, { customerId, code }: PlainObject): Holder {
  // Both sides are equal if both names are missing or both are given, so exactly one of them
  // passes.
  if ((customerId == null) === (code == null)) {
    fail('PREPAID_ACCOUNT_REQUIRED', 'name either data.customerId or data.code')
  }
  if (code == null) {
    const { id, name } = pieceCustomer(state, customerId)
    return { account: customerAccountId(id), customerId: id, customerName: name }
  }
  const card = assertCode(code, 'data.code')
  // The holder of a plain code carries the code itself, while that of a card reference carries
  // `last4` in its place.
  return { account: cardAccount(card), ...(isCardRef(card) ? { last4: cardTail(card) } : { code: card }) }
}

/**
 * The message masks the code, because errors may be shown or logged.
 */
export function assertKnownCard(state: State, code: string): void {
  if (!cardExists(state, code)) fail('UNKNOWN_CARD', `no card with code ${maskCode(code)}`)
}

/**
 * A top-up needs an existing card, and any other issue a new one, so that a mistyped code doesn't reach somebody else's
 * card.
 */
function assertTopUp(state: State, code: unknown, isTopUp: boolean): void {
  // With a customer as the holder there is no card to look up, and `topUp` would have no meaning.
  if (code == null) {
    if (isTopUp) fail('INVALID_PREPAID', 'data.topUp is for a card code')
  } else if (isTopUp) assertKnownCard(state, code as string)
  else if (cardExists(state, code as string)) fail('CODE_TAKEN', `code ${maskCode(code as string)} is already a card`)
}

function parseExpiry(value: unknown, at: string): string | null {
  if (value == null) return null
  const expiresAt = assertISODate(value, 'data.expiresAt')
  // Compared as instants, not as text. An expiry equal to the time of the command is refused, too.
  if (Date.parse(expiresAt) <= Date.parse(at)) fail('PREPAID_EXPIRY_INVALID', 'data.expiresAt must be after the issue')
  return expiresAt
}

interface PrepaidIssuing extends MoneyTaking {
  /** Either this or `code`. */
  customerId?: string | null
  code?: string | null
  topUp?: boolean | null
  expiresAt?: string | null
}

/** `prepaid.issue`: value sold outside a basket. */
export function issuePrepaid(state: State, command: Command<PrepaidIssuing>): PrepaidIssue {
  const data = allowKeys(command.data, ISSUE_KEYS, 'data')
  const id = pieceId(state, data, command)
  // Missing or null counts as false, and then a card code must be new.
  const isTopUp = data.topUp != null && assertBoolean(data.topUp, 'data.topUp')
  const holder = parseHolder(state, data)
  // Has to follow parseHolder: the casts to string in assertTopUp hold only because assertCode has
  // accepted the code by then.
  assertTopUp(state, data.code, isTopUp)
  const amount = assertMoney(data.amount, 'data.amount', { min: 1 })
  const expiresAt = parseExpiry(data.expiresAt, command.at)
  const store = pieceStore(state, data)
  const money = takeMoney(state, amount, data.payments, command, store.id, data.shiftId)
  return addPiece(state, {
    id,
    type: 'PREPAID_ISSUE',
    ...holder,
    storeId: store.id,
    storeName: store.name,
    amount,
    expiresAt,
    ...money,
    note: optionalText(data.note, 'data.note', { max: 1000 }),
    ...traceOf(command),
  })
}
