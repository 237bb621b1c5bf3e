/*
 * Decides whether a row may be deleted, and gives the text that explains a refusal.
 * `REMOVAL_RULES` maps a collection to its rule, which gets the state, the id, the row itself and
 * the open work, and changes none of them. A rule returns at its first match, so the order of its
 * checks decides which reason is reported, and null means that the row may go. The rule for order
 * types throws instead of returning a text. Old receipts are searched with `firstNaming` and the
 * key functions of references.ts.
 */
import type { Shift } from '../cash/rows.ts'
import { fail } from '../core/errors.ts'
import { firstNaming } from '../core/row-index.ts'
import { stockTotal } from '../core/stock-total.ts'
import { DAY_MS } from '../core/time.ts'
import { hasOwn, isActive, isPlainObject, objectsIn } from '../core/validate.ts'
import type { BasketLine } from '../sale/rows.ts'
import { rowsOf } from '../schemas/fields.ts'
import { hasStock, type Item } from '../schemas/items.ts'
import type { ModifierGroup } from '../schemas/modifiers.ts'
import { DEFAULT_ORDER_TYPE_IDS } from '../schemas/order-types.ts'
import type { Staff } from '../schemas/people.ts'
import type { Promotion } from '../schemas/promotions.ts'
import { isSeededRole } from '../schemas/role-rights.ts'
import { activeStationIds } from '../schemas/stations.ts'
import type { Task } from '../staff/rows.ts'
import type { KitchenOrder } from '../tickets/rows.ts'
import { SLIP_DAYS } from './lists.ts'
import type { OpaqueRow, State } from './model.ts'
import { ingredientsIn, isOnTicket, isPromised, orderTypeIn, storeIn } from './references.ts'

/** Unfinished work that may still need the row. */
export interface OpenWork {
  /**
   * The rules don't look at the status of shifts, documents or tasks, so the caller must pass just
   * the unfinished ones. A closed shift in this list would block the removal of its store.
   */
  openShifts: readonly Shift[]
  openDocuments: readonly OpaqueRow[]
  openTasks: readonly Task[]
  /** The time of the removal. */
  at: string
}

/**
 * The default row has just an id, which suffices for rules that search other collections. Rules
 * that read the row itself, as for items and staff, name its type.
 */
interface Removal<R = { id: string }> {
  state: State
  id: string
  record: R
  open: OpenWork
}

/** Returns why a row can't be deleted, or null. */
// biome-ignore lint/suspicious/noExplicitAny: each rule reads the row of its own collection
export type RemovalRule = (removal: Removal<any>) => string | null

/** Older shops have no such list until they save a promotion. */
const promotionList = (state: State) => rowsOf<Promotion>(state, 'promotions')

/**
 * A missing list names nothing, so a promotion without `storeIds` doesn't hold back a store.
 */
const includesId = (ids: readonly string[] | undefined, id: string) => ids?.includes(id) ?? false

const storeRule: RemovalRule = ({ state, id, open }) => {
  if (state.stores.length <= 1) return 'the last store cannot be deleted'
  if (open.openShifts.some((shift) => shift.storeId === id)) return 'a shift is open at this store'
  if (state.tickets.some((ticket) => ticket.storeId === id)) return 'open tickets reference this store'
  if (promotionList(state).some((row) => includesId(row.storeIds, id))) return 'a promotion is limited to this store'
  // A document may name a store as its own, as the source or as the target, and any of the three
  // blocks the removal.
  if (open.openDocuments.some((row) => [row.storeId, row.fromStoreId, row.toStoreId].includes(id)))
    return 'pending documents reference this store'
  // Closed shifts count here too, unlike in the check of open shifts above, so a store that has
  // traded can't be deleted even when all its work is finished.
  if (firstNaming(state.sales, storeIn, id) || state.shifts.some((shift) => shift.storeId === id))
    return 'historical sales or shifts reference this store (deactivate it instead)'
  // Compares with zero instead of testing for more, so a store that oversold and stands at -1 is
  // also kept until its stock is settled. Items without an entry for this store don't count.
  const holdsStock = ({ stockByStore = {} }: Item) => hasOwn(stockByStore, id) && stockTotal(stockByStore[id]) !== 0
  return state.items.some(holdsStock) ? 'items still hold stock at this store' : null
}

const categoryRule: RemovalRule = ({ state, id }) => {
  if (state.items.some((item) => item.categoryId === id)) return 'items still belong to this category'
  if (promotionList(state).some((row) => includesId(row.categoryIds, id)))
    return 'a promotion still targets this category'
  // The value of a prepaid card can be limited to categories, and such a card refers to the
  // category by id just as a promotion does.
  const isPaidByCard = state.items.some(({ value }) => includesId(value?.targets?.categoryIds, id))
  return isPaidByCard ? 'a prepaid card that is sold still pays for this category' : null
}

/**
 * Looks in two places, since an ingredient may be known from the `history` of the state or from a
 * receipt in `sales`. `ingredientsIn` yields the bare item id for each component, also if a
 * variant was used, so the item id alone finds both.
 */
function wasIngredient(state: State, id: string): boolean {
  const olderIngredients = state.history?.ingredients
  return (olderIngredients && hasOwn(olderIngredients, id)) || firstNaming(state.sales, ingredientsIn, id) !== undefined
}

/**
 * Past sales of the item itself don't block its removal, but its use in a recipe that was sold
 * does.
 */
const itemRule: RemovalRule = ({ state, id, record, open }: Removal<Item>) => {
  // Skips the item's own row: a recipe goes together with its item, so just the recipes of other
  // items matter.
  if (state.items.some((item) => item.id !== id && item.components?.some((part) => part.itemId === id)))
    return 'a recipe still references this ingredient'
  if (promotionList(state).some((row) => includesId(row.itemIds, id))) return 'a promotion still targets this item'
  const options = rowsOf<ModifierGroup>(state, 'modifierGroups').flatMap((group) => group.options)
  if (options.some((option) => option.ingredient?.itemId === id)) return 'a modifier option still uses this ingredient'
  if (wasIngredient(state, id)) return 'historical recipe receipts reference this ingredient (deactivate it instead)'
  // Without a variant id, both this check and the next match the item in any of its variants. The
  // ticket check also covers dishes chosen within a set menu.
  if (isOnTicket(state, id)) return 'open tickets contain this item'
  if (isPromised(state, id)) return 'open orders contain this item'
  // Documents are opaque rows whose lines have no known type, so `objectsIn` picks out the entries
  // that can be read as objects.
  if (open.openDocuments.some((row) => objectsIn(row.lines).some((line) => line.itemId === id)))
    return 'pending documents contain this item'
  return hasStock(record.stockByStore) ? 'the item still has stock (adjust it to zero first)' : null
}

const customerRule: RemovalRule = ({ state, id }) => {
  if (state.tickets.some((ticket) => ticket.customerId === id)) return 'open tickets reference this customer'
  if (state.engagements?.some((order) => order.customerId === id)) return 'open orders reference this customer'
  const isPayer = state.orderTypes?.some((type) => type.settlementCustomerId === id)
  return isPayer ? 'an order type settles on this customer' : null
}

const staffRule: RemovalRule = ({ state, id, record, open }: Removal<Staff>) => {
  if (open.openShifts.some((shift) => shift.staffId === id)) return 'this staff member has an open shift'
  if (open.openTasks.some((task) => task.assignedTo === id)) return 'open tasks are assigned to this staff member'
  const isOwner = (member: Staff) => member.role === 'owner' && isActive(member)
  // Applies to active owners only. With one active and one inactive owner, the active one can't be
  // deleted, since no colleague passes `isOwner`, while the inactive one passes this check.
  const isLast = isOwner(record) && !state.staff.some((colleague) => colleague.id !== id && isOwner(colleague))
  return isLast ? 'the last active owner cannot be deleted' : null
}

const supplierRule: RemovalRule = ({ state, id, open }) => {
  if (open.openDocuments.some((row) => row.supplierId === id)) return 'pending documents reference this supplier'
  return state.items.some((item) => item.supplierId === id) ? 'items reference this supplier' : null
}

const taxRule: RemovalRule = ({ state, id }) =>
  state.items.some((item) => includesId(item.taxIds, id)) ? 'items still use this tax' : null

/** An open ticket with a deleted discount could not be priced, and so not be paid. */
const discountRule: RemovalRule = ({ state, id }) => {
  // A discount can also be a plain number, typed by hand, which has no id to compare.
  const isThisDiscount = ({ discount }: Pick<BasketLine, 'discount'>) => isPlainObject(discount) && discount.id === id
  const isGiven = state.tickets.some((ticket) => isThisDiscount(ticket) || ticket.lines.some(isThisDiscount))
  return isGiven ? 'open tickets use this discount (deactivate it instead)' : null
}

const paymentMethodRule: RemovalRule = ({ state }) =>
  state.paymentMethods.length <= 1 ? 'the last payment method cannot be deleted' : null

/**
 * Groups can be attached to a single item or to a whole category, so both collections are searched
 * together.
 */
const modifierGroupRule: RemovalRule = ({ state, id }) =>
  [...state.items, ...state.categories].some((row) => includesId(row.modifierGroupIds, id))
    ? 'items or categories still use this modifier group (detach it first)'
    : null

/**
 * Slips that nobody marks as served stay open for ever. They count only as long as tills hold them and can still close
 * them.
 */
const stationRule: RemovalRule = ({ state, id, open }) => {
  // Deleting an inactive station passes as long as another one is active: with "bar" active,
  // "grill" differs from it and goes on to the slips. If no station is active, `every` holds for
  // the empty list and the removal is refused.
  if (activeStationIds(state).every((activeId) => activeId === id)) return 'the last active station cannot be deleted'
  const heldSince = Date.parse(open.at) - SLIP_DAYS * DAY_MS
  // The age test is negated on purpose of its edge case: an unreadable `createdAt` gives NaN, for
  // which `<` is false, so the slip still counts as open. Written as `>=`, such a slip would be
  // ignored. A slip exactly `SLIP_DAYS` old counts too.
  const isOpen = ({ stationId, status, createdAt }: KitchenOrder) =>
    stationId === id && !['served', 'cancelled'].includes(status) && !(Date.parse(createdAt) < heldSince)
  return state.kitchenOrders?.some(isOpen) ? 'open preparation slips use this station' : null
}

const roleRule: RemovalRule = ({ state, id }) => {
  if (isSeededRole(id)) return 'a seeded role cannot be deleted (deactivate it instead)'
  // A member may have a different role at single stores, so a role that is nobody's main one can
  // still be in use through `storeRoles`.
  const isUsed = state.staff.some(({ role, storeRoles = {} }) => role === id || Object.values(storeRoles).includes(id))
  return isUsed ? 'staff members still have this role' : null
}

const priceListRule: RemovalRule = ({ state, id }) =>
  state.orderTypes?.some((type) => type.priceListId === id) ? 'an order type uses this price list' : null

const customerGroupRule: RemovalRule = ({ state, id }) => {
  if (state.customers.some((customer) => customer.groupId === id)) return 'customers still belong to this group'
  // A ticket carries a group id of its own, so it is checked apart from the customers.
  if (state.tickets.some((ticket) => ticket.customerGroupId === id)) return 'open tickets are priced for this group'
  const hasPriceList = state.priceLists?.some((list) => includesId(list.customerGroupIds, id))
  return hasPriceList ? 'a price list is limited to this group' : null
}

/** Refuses with a code of its own, whose text tells the owner to deactivate the order type instead. */
const orderTypeRule: RemovalRule = ({ state, id }) => {
  // `fail` throws, so the first match ends the rule, and null is reached only if nothing uses the
  // order type.
  const refuse = (reason: string) => fail('ORDER_TYPE_IN_USE', `${reason}: deactivate it instead`)
  if (DEFAULT_ORDER_TYPE_IDS.includes(id)) refuse(`order type "${id}" is seeded`)
  if (state.tickets.some((ticket) => ticket.orderTypeId === id)) refuse(`open tickets use order type "${id}"`)
  if (firstNaming(state.sales, orderTypeIn, id)) refuse(`sales were made as order type "${id}"`)
  return null
}

/**
 * For rows that nothing needs afterwards. Commands store the text of a reason, for example, and
 * `parseReason` accepts ids that are no longer listed.
 */
const alwaysAllowed: RemovalRule = () => null

/**
 * `satisfies` checks each rule but keeps the exact keys in the type, so a misspelt collection is a
 * type error where the table is read.
 */
export const REMOVAL_RULES = {
  stores: storeRule,
  categories: categoryRule,
  items: itemRule,
  customers: customerRule,
  staff: staffRule,
  suppliers: supplierRule,
  taxes: taxRule,
  discounts: discountRule,
  promotions: alwaysAllowed,
  paymentMethods: paymentMethodRule,
  reasons: alwaysAllowed,
  modifierGroups: modifierGroupRule,
  stations: stationRule,
  roles: roleRule,
  priceLists: priceListRule,
  customerGroups: customerGroupRule,
  orderTypes: orderTypeRule,
} satisfies Record<string, RemovalRule>
