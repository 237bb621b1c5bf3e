/*
 * Issues many bearer cards or vouchers as one sale: a line of quantity 1 for each code, and one
 * payment that charges the whole sum to an account. `issueBatch` checks the item, the codes and
 * the account, then looks for a sale that an earlier send of the command made. If there is none,
 * it picks the method, the price and the shift and hands a derived `sale.complete` command to
 * `completeSale`. The `batch` mark that it then puts on the sale is what a later resend is
 * recognised by.
 */
import { chargingMethods, FOLIO_KINDS } from '../accounts/folios.ts'
import { completeSale } from '../checkout/complete.ts'
import { fail } from '../core/errors.ts'
import { rowById } from '../core/row-index.ts'
import { allowKeys, assertId, findById, type PlainObject } from '../core/validate.ts'
import type { SaleRow } from '../receipts/rows.ts'
import { runHooks } from '../schemas/hooks.ts'
import type { Item } from '../schemas/items.ts'
import { type Command, deriveCommand } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { requireRow } from '../state/require-row.ts'
import { storeIdOf } from '../state/shops.ts'
import { assertCode, cardAccount } from '../value/cards.ts'
import { requireAccount } from '../value/named-account.ts'
import { isBearerValue } from '../value/value-items.ts'
import { valueAmount } from '../value/value-lines.ts'

export const BATCH_MAX = 200
export const BATCH_ACCOUNT_KINDS: readonly string[] = ['customer', ...FOLIO_KINDS]

const BATCH_KEYS = [
  'id',
  'itemId',
  'accountId',
  'codes',
  'price',
  'methodId',
  'storeId',
  'shiftId',
  'note',
  'limitOverride',
] as const

/**
 * The item must be of kind `value` and also pass `isBearerValue`, because the cards are issued by
 * code and not to a named holder.
 */
function requireBatchItem(state: State, value: unknown): Item {
  const item = requireRow('item', state.items, value, 'data.itemId')
  if (item.kind === 'value' && isBearerValue(item)) return item
  return fail('VALUE_ITEM_INVALID', `data.itemId: a batch issues bearer cards or vouchers, not "${item.name}"`)
}

function parseBatchCodes(value: unknown): string[] {
  if (!Array.isArray(value) || value.length < 1 || value.length > BATCH_MAX) {
    return fail('INVALID_PREPAID', `data.codes: a batch issues 1 to ${BATCH_MAX} cards`)
  }
  // The index goes into the field name, so an error on the fourth card names `data.codes[3]`.
  return value.map((code, index) => assertCode(code, `data.codes[${index}]`))
}

function requireBatchAccount(state: State, value: unknown) {
  const account = requireAccount(state, value, 'data.accountId')
  if (BATCH_ACCOUNT_KINDS.includes(account.kind)) return account
  const allowed = 'a batch is charged to a customer, folio, agent or company account'
  return fail('INVALID_PREPAID', `data.accountId: ${allowed}, not a ${account.kind}`)
}

/** The sale of this batch if the command was sent before. Fails if another sale has its id. */
function findSentBatch(state: State, id: string, itemId: string, accountId: string, codes: string[]): SaleRow | null {
  const sale = rowById(state.sales, id)
  if (!sale) return null
  const { batch, valueLines = [] } = sale as SaleRow
  // Codes are compared by position: a batch of A and B that is sent again as B and A is refused. A
  // sale without `batch` fails at the first comparison. Price, method, shop and note aren't
  // compared, so a resend that differs in these gets the stored sale.
  const isSame =
    batch?.itemId === itemId &&
    batch.accountId === accountId &&
    valueLines.length === codes.length &&
    valueLines.every((line, index) => line.account === cardAccount(codes[index] ?? ''))
  return isSame ? (sale as SaleRow) : fail('SALE_EXISTS', `data.id: a sale or refund with id "${id}" already exists`)
}

function chargingMethodId(state: State, methodId: unknown): string {
  const methods = chargingMethods(state)
  // A named method must be one of the charging methods. Without a name the first of them is used,
  // and an empty list ends in the failure below.
  const method = methodId == null ? methods[0] : findById(methods, methodId)
  return method?.id ?? fail('UNKNOWN_PAYMENT_METHOD', 'a batch is charged with an active account method')
}

/**
 * The shift that reports the batch: the one that the command names, or else the shop's only open one, the only one of
 * this device, or the only one of this person on it. Undefined if there is no such shift: no money comes in, so none is
 * needed.
 */
function batchShiftId(state: State, data: PlainObject, { deviceId, actor }: Command): unknown {
  // A named shift is passed on as it is, without a look at whether it is open.
  if (data.shiftId != null) return data.shiftId
  const openShifts = state.shifts.filter((shift) => shift.status === 'open' && shift.storeId === storeIdOf(data))
  const ofDevice = openShifts.filter((shift) => shift.deviceId === deviceId)
  const ofActor = ofDevice.filter((shift) => shift.staffId === actor)
  // Takes the first list with exactly one shift. With three open shifts in the shop, two on this
  // device and one of those by this person, the lengths are 3, 2 and 1, so the last list decides.
  // With 2, 0 and 0 there is no shift.
  return [openShifts, ofDevice, ofActor].find((shifts) => shifts.length === 1)?.[0]?.id
}

interface CardBatch {
  id?: string
  itemId: string
  accountId: string
  codes: string[]
  price?: number | null
  methodId?: string | null
  storeId?: string
  shiftId?: string | null
  note?: string | null
  limitOverride?: unknown
}

/** `prepaid.batch`: many cards of one kind, charged to an account as one sale. */
export function issueBatch(state: State, command: Command<CardBatch>): SaleRow {
  const data = allowKeys(command.data, BATCH_KEYS, 'data')
  // Falls back on the command's own id, so that the same command sent twice looks for the same
  // sale.
  const id = assertId(data.id ?? command.id, 'data.id')
  const item = requireBatchItem(state, data.itemId)
  const codes = parseBatchCodes(data.codes)
  const account = requireBatchAccount(state, data.accountId)
  // Comes before the method, the price and the shift are worked out, so a resend still gets its
  // sale if these have changed since.
  const existing = findSentBatch(state, id, item.id, account.id, codes)
  if (existing) return existing
  const methodId = chargingMethodId(state, data.methodId)
  const price = valueAmount(item, data.price, 'data.price')
  // Only lines of an item with a free amount carry the price. The payment uses it in both cases:
  // three cards at 50,000 are charged as 150,000.
  const hasFreeAmount = item.value?.amountMode === 'free'
  const shiftId = batchShiftId(state, data, command)
  const sale = completeSale(
    state,
    deriveCommand(
      command,
      {
        id,
        lines: codes.map((code) => ({ itemId: item.id, quantity: 1, code, ...(hasFreeAmount && { price }) })),
        payments: [{ methodId, amount: price * codes.length, accountId: account.id }],
        ...(account.kind === 'customer' && { customerId: account.customerId }),
        ...(data.storeId != null && { storeId: data.storeId }),
        ...(shiftId != null && { shiftId }),
        ...(data.note != null && { note: data.note }),
        ...(data.limitOverride != null && { limitOverride: data.limitOverride }),
      },
      'sale.complete',
    ),
    { batch: true },
  )
  // Must be set before the hooks run, so that they see it on the sale. They get the batch command,
  // not the derived one.
  sale.batch = { itemId: item.id, accountId: account.id, count: codes.length }
  runHooks('sale.afterComplete', state, sale, { storeId: sale.storeId, command })
  return sale
}
