import { DENIALS } from '../access/denials.ts'
import { fail } from '../core/errors.ts'
import { rowById, rowsWith } from '../core/row-index.ts'
import { allowKeys, assertEnum, assertId, assertString, findById, isGiven, type PlainObject } from '../core/validate.ts'
import type { ReceiptRow } from '../receipts/rows.ts'
import { shiftAtCommand } from '../receipts/shift.ts'
import { type Command, type Trace, traceOf } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { requireOpenStore } from '../state/require-row.ts'
import { MAIN_STORE, storeIdOf } from '../state/shops.ts'
import { DRAWER_ORIGINS, type DrawerOpening, type DrawerOrigin } from './rows.ts'
import { newRowId } from './shift-rows.ts'

const KEYS = ['id', 'origin', 'refId', 'storeId', 'shiftId', 'reason', 'note'] as const

interface OpeningSource {
  refId: string | null
  storeId: string
  shiftId: string | null
}

function noSaleSource(state: State, data: PlainObject, command: Command): OpeningSource {
  if (isGiven(data.refId)) fail('INVALID_DRAWER_OPENING', 'A no-sale opening has no operation')
  const storeId = requireOpenStore(state, data.storeId ?? MAIN_STORE).id
  if (!isGiven(data.shiftId)) {
    return { refId: null, storeId, shiftId: shiftAtCommand(state, storeId, command)?.id ?? null }
  }
  const shift = findById(state.shifts, assertId(data.shiftId, 'data.shiftId'))
  if (shift?.storeId !== storeId) return fail('UNKNOWN_SHIFT', 'Unknown shift for this store')
  return { refId: null, storeId, shiftId: shift.id }
}

/**
 * True if a receipt puts cash into the drawer or takes it out. Shares that are returned with a sale are paid out in
 * cash.
 */
export const movesCash = (receipt: ReceiptRow): boolean =>
  receipt.payments.some(({ type }) => type === 'cash') || (receipt.type === 'SALE' && Boolean(receipt.sharesBack))

/** Shop and shift of the receipt or cash movement that opened the drawer. Each opens it once, and only for cash. */
function operationSource(state: State, origin: DrawerOrigin, data: PlainObject): OpeningSource {
  if (isGiven(data.storeId) || isGiven(data.shiftId)) {
    fail('INVALID_DRAWER_OPENING', 'The shop and shift come from the operation')
  }
  const refId = assertId(data.refId, 'data.refId')
  const sourceOf = (row: { storeId?: string; shiftId?: string | null }): OpeningSource => {
    if (state.drawerOpenings?.some((opening) => opening.origin === origin && opening.refId === refId)) {
      fail('DRAWER_ALREADY_OPENED', 'The drawer was already opened for this operation')
    }
    return { refId, storeId: storeIdOf(row), shiftId: row.shiftId ?? null }
  }
  if (origin === 'cash_move') {
    const movement = findById(state.cashMovements, refId)
    return movement ? sourceOf(movement) : fail('UNKNOWN_DRAWER_SOURCE', 'Unknown cash movement')
  }
  const receipt = rowById(state.sales, refId)
  if (!receipt || (receipt.type === 'REFUND') !== (origin === 'refund')) {
    return fail('UNKNOWN_DRAWER_SOURCE', `Unknown ${origin}`)
  }
  if (!movesCash(receipt)) {
    fail('DRAWER_NO_CASH', 'Only a cash payment or refund opens the drawer')
  }
  return sourceOf(receipt)
}

function parseNoSaleReason(state: State, storeId: string, value: unknown): string {
  const reason = isGiven(value) ? assertString(value, 'data.reason', { max: 120 }).trim() : ''
  if (!reason && findById(state.stores, storeId)?.noSaleReasonRequired) {
    fail('REASON_REQUIRED', 'data.reason: this shop asks a reason for a drawer opening without sale')
  }
  return reason
}

/** Names the receipt or cash movement that opened the drawer, or the shop if there was none. */
type DrawerOpeningData = Pick<DrawerOpening, 'origin'> & Partial<Omit<DrawerOpening, keyof Trace>>

/**
 * True if nobody has to decide about a refused drawer opening: the sale or cash movement behind it was refused too, or
 * a third-party server took it for one of the main shop, since automatic openings name none.
 */
export const isOrphanedOpening = ({ type, data }: Pick<Command, 'type' | 'data'>, refusalCode: unknown): boolean =>
  type === 'drawer.open' &&
  (refusalCode === 'UNKNOWN_DRAWER_SOURCE' || (refusalCode === DENIALS.otherShop.code && data.origin !== 'no_sale'))

/** `drawer.open`: records who opened the drawer, where, and for which operation. */
export function drawerCommand(state: State, command: Command<DrawerOpeningData>): DrawerOpening {
  const data = allowKeys(command.data, KEYS, 'data')
  const origin = assertEnum(data.origin, DRAWER_ORIGINS, 'data.origin')
  const id = newRowId(data, command)
  if (findById(state.drawerOpenings, id)) {
    fail('DRAWER_OPENING_EXISTS', 'This drawer opening is already recorded')
  }
  const noSale = origin === 'no_sale'
  const source = noSale ? noSaleSource(state, data, command) : operationSource(state, origin, data)
  const reason = noSale ? parseNoSaleReason(state, source.storeId, data.reason) : ''
  const note = isGiven(data.note) ? assertString(data.note, 'data.note', { max: 300 }).trim() : ''
  const opening: DrawerOpening = {
    id,
    origin,
    ...source,
    ...traceOf(command),
    ...(reason && { reason }),
    ...(note && { note }),
  }
  state.drawerOpenings = [...(state.drawerOpenings ?? []), opening]
  return opening
}

/** Counts the openings of a shift, and lists those without a sale. */
export function drawerSummary(state: State, shiftId: string) {
  const openings = rowsWith(state.drawerOpenings, 'shiftId', shiftId)
  const openingsOf = (origin: DrawerOrigin) => openings.filter((opening) => opening.origin === origin)
  const counts = DRAWER_ORIGINS.map((origin) => [origin, openingsOf(origin).length])
  return {
    count: openings.length,
    byOrigin: Object.fromEntries(counts) as Record<DrawerOrigin, number>,
    noSale: openingsOf('no_sale').map(({ id, actor, deviceId, at, reason = '' }) => ({
      id,
      actor,
      deviceId,
      at,
      reason,
    })),
  }
}
