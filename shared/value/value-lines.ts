/*
 * Builds the line for stored value sold in a basket, then the lot that this line opens, and
 * finally the refund of what is left of that lot. Selling checks the settings and keys first, then
 * the amount, then the account, and the first failed check ends it. Lines of one basket share the
 * set of card codes in their options, which grows with each accepted bearer card. A refund ignores
 * the original price unless the lot still holds money: it reads the current balance and scales it
 * by what was paid.
 */
import { fail } from '../core/errors.ts'
import { clone } from '../core/json.ts'
import { addDays } from '../core/time.ts'
import { assertMoney, optionalText, type PlainObject } from '../core/validate.ts'
import { isVoid } from '../receipts/figures.ts'
import { refundedSoFar } from '../receipts/refund-status.ts'
import type { EffectiveSale, RefundValueLine, SaleRow } from '../receipts/rows.ts'
import type { BasketLine, ValueLine } from '../sale/rows.ts'
import type { Item, ValueConfig } from '../schemas/items.ts'
import type { State } from '../state/model.ts'
import { customerAccountId } from './account.ts'
import { assertCode, cardAccount, cardExists, maskCode } from './cards.ts'
import { openedLots, prepaidLots } from './lots.ts'
import type { PrepaidLot, ValueSale } from './rows.ts'
import { isBearerValue } from './value-items.ts'

/** Balances, punch cards and gift cards that are sold in a basket. They become revenue only when they are spent. */

interface ValueLineOptions {
  at: string
  path: string
  customerId: string | null
  /** Codes of bearer cards that are already in this basket. */
  codes: Set<string>
}

const VALUE_LINE_KEYS: readonly string[] = ['id', 'itemId', 'quantity', 'price', 'code', 'note']
const DEFAULT_GIFTCARD_MONTHS = 12
const MAX_NOTE = 300

/**
 * Runs before the amount and account are worked out. Gift cards need both settings, prepaid and
 * giftcards, while other value needs only the first.
 */
function assertValueLine(state: State, value: ValueConfig, line: BasketLine, path: string): void {
  const { prepaid, giftcards } = state.settings
  if (!prepaid?.enabled || (value.type === 'giftcard' && !giftcards?.enabled)) {
    fail('PREPAID_DISABLED', `${path}: prepaid value is not enabled in this shop`)
  }
  // A key outside the list is refused only if it holds something, so a till may send unused fields
  // as null.
  const foreign = Object.entries(line).find(([key, given]) => given != null && !VALUE_LINE_KEYS.includes(key))
  if (foreign) fail('VALUE_ITEM_INVALID', `${path}.${foreign[0]}: a value line has no ${foreign[0]}`)
  // One line opens one lot on one account, so two cards need two lines.
  if (line.quantity !== 1) fail('VALUE_ITEM_INVALID', `${path}.quantity: a value line is sold one at a time`)
}

/** The price: fixed by the item, or typed at the till. */
export function valueAmount(item: Item, price: unknown, path: string): number {
  // The cast hides a missing `value`, which would throw here. Callers must check it first, as
  // valueLine does.
  const { amountMode, min = 1, max = Number.MAX_SAFE_INTEGER } = item.value as ValueConfig
  if (amountMode !== 'free') {
    // Even a price equal to the fixed one is refused. Only null or undefined passes.
    if (price != null) fail('PRICE_LOCKED', `${path}: "${item.name}" has a fixed amount`)
    return item.price
  }
  if (price == null) fail('VALUE_AMOUNT_OUT_OF_RANGE', `${path}: the amount of "${item.name}" is typed at the till`)
  const amount = assertMoney(price, path, { min: 1 })
  // Both limits are included: with min 10,000 and max 50,000, either of these amounts passes and
  // 9,999 fails.
  if (amount < min || amount > max) fail('VALUE_AMOUNT_OUT_OF_RANGE', `${path} must be between ${min} and ${max}`)
  return amount
}

/**
 * False if no card has this code, or if its sale was voided: then it can be sold again. A refunded card can't, since its
 * buyer has had the code for days. Third-party servers never take a code twice.
 */
export function isCardTaken(state: State, code: string): boolean {
  if (!cardExists(state, code)) return false
  // With a third-party server the list stays empty, so the next line reports any existing card as
  // taken, whatever happened to its sale.
  const lots = state.thirdParty ? [] : openedLots(state, cardAccount(code))
  // Each lot's sale must have a void among its refunds before the code is free. A single lot
  // without one keeps it taken.
  return !lots.length || lots.some(({ saleId = '' }) => !refundedSoFar(state, saleId).some(isVoid))
}

/**
 * Picks the account that will hold the value: the customer's, or the card's own. A customer-held
 * item refuses a code and needs a customer; a bearer item needs a code and ignores the customer.
 */
function valueAccount(state: State, item: Item, { code }: BasketLine, options: ValueLineOptions): string {
  const { path, customerId, codes } = options
  if (!isBearerValue(item)) {
    if (code != null) fail('VALUE_ITEM_INVALID', `${path}.code: "${item.name}" is held by the customer`)
    if (customerId !== null) return customerAccountId(customerId)
    return fail('PREPAID_ACCOUNT_REQUIRED', `${path}: "${item.name}" is held by a customer: attach one to the sale`)
  }
  if (code == null) fail('INVALID_CODE', `${path}.code: a bearer card needs the code the till drew`)
  const cardCode = assertCode(code, `${path}.code`)
  // The state doesn't know cards from this basket yet, so the set catches a code that is used on
  // two of its lines.
  if (codes.has(cardCode) || isCardTaken(state, cardCode)) {
    fail('CODE_TAKEN', `${path}.code ${maskCode(cardCode)} is already a card`)
  }
  // Changes the caller's set. It must follow the check above, or each new code would collide with
  // itself.
  codes.add(cardCode)
  return cardAccount(cardCode)
}

/**
 * Days set on the item win for every value type. Otherwise only gift cards expire, after the
 * shop's months or 12 if unset; a setting of 0 or less means no expiry, returned as null.
 */
function expiryDate(state: State, { type, validityDays }: ValueConfig, at: string): string | null {
  if (validityDays) return addDays(at, validityDays)
  const months = state.settings.giftcards?.expiryMonths ?? DEFAULT_GIFTCARD_MONTHS
  if (type !== 'giftcard' || months <= 0) return null
  const end = new Date(at)
  // UTC keeps the result independent of the device's time zone. A day that the target month lacks
  // rolls over: 29 February plus 12 months gives 1 March.
  end.setUTCMonth(end.getUTCMonth() + months)
  return end.toISOString()
}

/**
 * The returned id is 0. Lot ids without a `lotId` are built from the sale's id and the line's, so
 * lines need distinct ids before valueSalePiece runs.
 */
export function valueLine(state: State, item: Item, line: BasketLine, options: ValueLineOptions): ValueLine {
  const { at, path } = options
  const { value } = item
  if (!value) return fail('VALUE_ITEM_INVALID', `${path}: "${item.name}" has no value settings`)
  assertValueLine(state, value, line, path)
  const amount = valueAmount(item, line.price, `${path}.price`)
  const account = valueAccount(state, item, line, options)
  // Decides `facial`, the credited balance. An item sold for 100,000 with a facial of 110,000
  // credits 110,000 with the bonus on, and 100,000 with it off.
  const isBonusOn = state.settings.prepaid?.rechargeBonus === true
  // The unit value is rounded down: 100,000 for 3 units gives 33,333 each, so the units together
  // can be worth slightly less than the price.
  return {
    itemId: item.id,
    name: item.name,
    quantity: 1,
    valueType: value.type,
    amount,
    facial: (isBonusOn && value.facial) || amount,
    account,
    ...(value.units && { units: value.units, unitValue: Math.floor(amount / value.units) }),
    expiresAt: expiryDate(state, value, at),
    ...(value.targets && { eligible: clone(value.targets) }),
    note: optionalText(line.note, `${path}.note`, { max: MAX_NOTE }),
    id: 0,
  }
}

/** The lot of a value line. Its money counts in the payments of the sale only. */
export function valueSalePiece(sale: SaleRow, line: ValueLine, customerId: string | null): ValueSale {
  // Mind the names: the line's `amount` is the money paid, but the lot's `amount` is the credited
  // balance.
  const { account, valueType, facial, amount: paid, units, unitValue, expiresAt, eligible } = line
  // The customer is recorded only if the account is theirs, so a bearer card bought by a known
  // customer isn't tied to them.
  return {
    id: line.lotId ?? `${sale.id}:${line.id}`,
    type: 'VALUE_SALE',
    saleId: sale.id,
    lineId: line.id,
    valueType,
    account,
    ...(customerId !== null && account === customerAccountId(customerId) && { customerId }),
    amount: facial,
    paid,
    ...(units !== undefined && { units, unitValue: unitValue ?? 0 }),
    expiresAt,
    ...(eligible && { eligible: clone(eligible) }),
    storeId: sale.storeId,
    at: sale.at,
  }
}

/** Refund for the rest of a lot, without the share of the bonus. */
function refundableMoney({ remaining, paid, amount }: Pick<PrepaidLot, 'remaining' | 'paid' | 'amount'>): number {
  const remainingMoney = Math.max(0, remaining)
  // With 100,000 paid for 110,000 and 55,000 left, the refund is 50,000. The minimum keeps it
  // within the balance if more was paid than credited, and an amount of 0 would otherwise divide
  // by zero.
  return amount ? Math.min(remainingMoney, Math.floor((remainingMoney * (paid ?? amount)) / amount)) : 0
}

interface ValueEntry {
  entry: PlainObject
  path: string
  line: ValueLine
}

/** For an old card, a till may only have a compact lot with another id. */
function soldLot(state: State, { account, lotId, amount, facial }: ValueLine, at: string): PrepaidLot | undefined {
  const lots = prepaidLots(state, { account, at })
  // A voided sale of the same card left nothing.
  const [card, other] = lots.filter(({ source }) => source === 'compact').sort((a, b) => b.remaining - a.remaining)
  // A compact lot stands in only if no second one has a balance, since it would be unclear which
  // was sold. It takes the line's paid and credited amounts, which refundableMoney needs for the
  // bonus share.
  const compact = card && !other?.remaining && { ...card, lotId: lotId ?? card.lotId, paid: amount, amount: facial }
  return lots.find((lot) => lot.lotId === lotId) ?? (compact || undefined)
}

/** Refunds the whole rest of sold value, which ends the card. */
export function valueRefundLines(
  state: State,
  _sale: EffectiveSale,
  entries: readonly ValueEntry[],
  at: string,
): RefundValueLine[] {
  // The state doesn't change between entries, so a repeated line would find the same balance and
  // be paid out twice.
  const lineIds = new Set<number>()
  return entries.map(({ entry, path, line }) => {
    if (entry.quantity !== 1) {
      fail('INVALID_REFUND_LINE', `${path}.quantity: a value line is refunded whole (what is left)`)
    }
    if (lineIds.has(line.id)) fail('DUPLICATE_LINE', `${path} targets line ${line.id} twice`)
    lineIds.add(line.id)
    const lot = soldLot(state, line, at)
    if (!lot) return fail('UNKNOWN_LOT', `${path}: no lot for line ${line.id}`)
    if (lot.expired) fail('PREPAID_EXPIRED', `${path}: this value expired`)
    const amount = refundableMoney(lot)
    // Rounding can also end here: 1 left of 110,000 credited for 100,000 paid gives 0, which is
    // refused.
    if (amount < 1) fail('PREPAID_ALREADY_USED', `${path}: this value was used already`)
    // `amount` is the money for the guest, while `lotAmount` is the full balance including the
    // bonus: 50,000 and 55,000 in the example of refundableMoney.
    const { lotId, account, remaining, remainingUnits } = lot
    return {
      lineId: line.id,
      itemId: line.itemId,
      name: line.name,
      valueType: line.valueType,
      lotId,
      account,
      amount,
      lotAmount: Math.max(0, remaining),
      ...(remainingUnits !== undefined && { units: Math.max(0, remainingUnits) }),
    }
  })
}
