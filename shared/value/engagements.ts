/*
 * Checks the pickup of an order by a sale and then moves that order out of the open list.
 * pickupLines pairs sale lines with order lines, and frozenDraft takes the prices of a paired line
 * from the order. Both throw on a mismatch and change nothing. Only closeEngagement, which
 * pickupComplete calls for a stored sale, writes to the state it is given. withOrderAsSold instead
 * returns a changed copy of the state.
 */
import { fail } from '../core/errors.ts'
import { clone } from '../core/json.ts'
import { findById } from '../core/validate.ts'
import type { Engagement, EngagementEvent, EngagementLine } from '../orders/rows.ts'
import type { SaleRow } from '../receipts/rows.ts'
import type { BasketLine, SaleLine, SalePayload } from '../sale/rows.ts'
import type { Item, Variant } from '../schemas/items.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { findEngagement, requireOpenEngagement } from './orders.ts'

type FrozenPrice = Pick<SaleLine, 'basePrice' | 'unitPrice' | 'promotion' | 'promotions' | 'priceList'>

/** Price data that a line keeps from its order. */
interface FrozenDraft extends FrozenPrice, Pick<SaleLine, 'modifierIds' | 'modifiers' | 'discountDetail'> {
  /**
   * Looked up in the item as it is now. Null if the order line has no variant or the item no
   * longer has it; the prices still come from the order.
   */
  variant: Variant | null
  /**
   * The order's note, used only if the sale line brings none. A sale line with its own note, even
   * an empty one, leaves this empty.
   */
  note: string
}

/** Matches the lines of a sale with the order that it hands over. An order is picked up whole. */
export function pickupLines(
  state: State,
  { engagementId, lines, storeId, customerId }: SalePayload,
  path: string,
): { engagement: Engagement; lines: Array<EngagementLine | null> } {
  const engagement = requireOpenEngagement(state, engagementId, `${path}.engagementId`)
  // A payload may omit both fields: no store means MAIN_STORE, and no customer matches only an
  // order without one.
  if ((storeId ?? MAIN_STORE) !== engagement.storeId || (customerId ?? null) !== engagement.customerId) {
    const owner = `store "${engagement.storeId}" and customer "${engagement.customerId}"`
    fail('ENGAGEMENT_MISMATCH', `${path}: engagement "${engagement.id}" belongs to ${owner}`)
  }
  // Serves as a checklist. A matched line is deleted, so naming its id twice fails on the second
  // lookup, and whatever is left at the end was not picked up.
  const remaining = new Map(engagement.lines.map((line) => [line.id, line]))
  const picked = (Array.isArray(lines) ? lines : []).map((line, index) => {
    const id = line?.engagementLineId
    // Goods sold in addition to the order. The null keeps the result aligned with the sale's lines
    // by index.
    if (id == null) return null
    const ordered = remaining.get(id)
    remaining.delete(id)
    if (ordered) return ordered
    const at = `${path}.lines[${index}].engagementLineId`
    const detail = `line ${id} is not a line of engagement "${engagement.id}" (or is listed twice)`
    return fail('ENGAGEMENT_LINES_LOCKED', `${at}: ${detail}`)
  })
  if (remaining.size) {
    fail('ENGAGEMENT_LINES_LOCKED', `${path}.lines: every line of engagement "${engagement.id}" is picked up together`)
  }
  return { engagement, lines: picked }
}

/** Restores the order as the selling till knew it: another till may have closed or changed it since. */
export function withOrderAsSold(state: State, { engagementId, lines = [] }: Partial<SalePayload>): State {
  const order = findEngagement(state, engagementId)
  if (!order) return state
  // Lines added to the order since the sale are dropped, or pickupLines would reject the sale for
  // leaving them behind.
  const sold = order.lines.filter(({ id }) => lines.some(({ engagementLineId }) => engagementLineId === id))
  return { ...state, engagements: [{ ...order, status: 'ready', lines: sold }] }
}

/** The price data that a line keeps from its order. Throws unless the line is picked up as it was ordered. */
export function frozenDraft(
  _state: State,
  item: Item,
  line: BasketLine,
  frozen: EngagementLine,
  path: string,
): FrozenDraft {
  const { modifierIds = [], modifiers = [], discountDetail = null, promotion, promotions, priceList } = frozen
  // A missing variant equals null. Modifier ids may be omitted, but if given they must have the
  // same order, since their JSON is compared. A price or discount is refused even if it equals the
  // ordered one.
  const isUnchanged =
    line.itemId === frozen.itemId &&
    (line.variantId ?? null) === (frozen.variantId ?? null) &&
    line.quantity === frozen.quantity &&
    (line.modifierIds == null || JSON.stringify(line.modifierIds) === JSON.stringify(modifierIds)) &&
    [line.choices, line.price, line.negotiatedPrice, line.discount].every((value) => value == null)
  if (!isUnchanged) {
    fail('ENGAGEMENT_LINES_LOCKED', `${path}: the line of the engagement is picked up as it was ordered`)
  }
  return {
    basePrice: frozen.basePrice,
    unitPrice: frozen.unitPrice,
    modifierIds: [...modifierIds],
    modifiers: clone(modifiers),
    discountDetail: clone(discountDetail),
    ...(promotion && { promotion, promotions: clone(promotions ?? []) }),
    ...(priceList && { priceList: clone(priceList) }),
    variant: findById(item.variants, frozen.variantId) ?? null,
    note: line.note == null ? (frozen.note ?? '') : '',
  }
}

/** Moves an order to the archive. */
export function closeEngagement(
  state: State,
  engagement: Engagement,
  closing: Pick<Engagement, 'status' | 'saleId' | 'cancellation'>,
  event: EngagementEvent,
): Engagement {
  const closed: Engagement = { ...engagement, ...closing, log: [...engagement.log, event] }
  // Compares by identity, so the caller must pass the object held in the state. An equal copy
  // would be archived while the order stays open.
  state.engagements = (state.engagements ?? []).filter((row) => row !== engagement)
  state.engagementArchive ??= []
  state.engagementArchive.push(closed)
  return closed
}

/** Closes the order that a sale has handed over, if there is one. */
export function pickupComplete(state: State, { id: saleId, engagementId }: SaleRow, command: Command): void {
  if (!engagementId) return
  const { at, actor, deviceId } = command
  const engagement = requireOpenEngagement(state, engagementId, 'data.engagementId')
  const event = { status: 'picked_up', at, actor, deviceId, saleId } as const
  closeEngagement(state, engagement, { status: 'picked_up', saleId }, event)
}
