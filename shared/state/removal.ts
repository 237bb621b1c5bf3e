import { isSeededRole } from '../access/roles.ts'
import type { Shift } from '../cash/rows.ts'
import { isOnTicket, isPromised } from '../catalogue/as-ordered.ts'
import { fail } from '../core/errors.ts'
import { firstNaming } from '../core/row-index.ts'
import { stockTotal } from '../core/stock-total.ts'
import { hasOwn, isPlainObject, objectsIn } from '../core/validate.ts'
import { ingredientsIn, orderTypeIn, storeIn } from '../sale/named-in.ts'
import type { BasketLine } from '../sale/rows.ts'
import { rowsOf } from '../schemas/fields.ts'
import type { Item } from '../schemas/items.ts'
import type { ModifierGroup } from '../schemas/modifiers.ts'
import { assertMethodSpared, DEFAULT_ORDER_TYPE_IDS } from '../schemas/order-types.ts'
import type { Staff } from '../schemas/people.ts'
import type { Promotion } from '../schemas/promotions.ts'
import { activeStationIds } from '../schemas/stations.ts'
import type { Task } from '../staff/rows.ts'
import type { OpaqueRow, State } from './model.ts'

/** Work that is still going on and would lose its footing if the row went away. */
export interface OpenWork {
  openShifts: readonly Shift[]
  openDocuments: readonly OpaqueRow[]
  openTasks: readonly Task[]
}

export interface Removal<R = { id: string }> {
  state: State
  id: string
  record: R
  open: OpenWork
}

/** The reason that keeps a row, or null when it may go. */
// biome-ignore lint/suspicious/noExplicitAny: each rule reads the row of its own collection
export type RemovalRule = (removal: Removal<any>) => string | null

/** The first reason whose condition holds; later conditions are not even read. */
function firstReason(...checks: ReadonlyArray<readonly [holds: () => boolean, reason: string]>): string | null {
  return checks.find(([holds]) => holds())?.[1] ?? null
}

/** Shops older than promotions and choice groups have no such list until they write one. */
const promotionsOf = (state: State) => rowsOf<Promotion>(state, 'promotions')

const holdsId = (ids: readonly string[] | undefined, id: string) => ids?.includes(id) ?? false

const storeRule: RemovalRule = ({ state, id, open }) =>
  firstReason(
    [() => state.stores.length <= 1, 'the last store cannot be deleted'],
    [() => open.openShifts.some((shift) => shift.storeId === id), 'a shift is open at this store'],
    [() => state.tickets.some((ticket) => ticket.storeId === id), 'open tickets reference this store'],
    [() => promotionsOf(state).some((row) => holdsId(row.storeIds, id)), 'a promotion is limited to this store'],
    [
      () => open.openDocuments.some((row) => [row.storeId, row.fromStoreId, row.toStoreId].includes(id)),
      'pending documents reference this store',
    ],
    [
      () => firstNaming(state.sales, storeIn, id) !== undefined || state.shifts.some((shift) => shift.storeId === id),
      'historical sales or shifts reference this store (deactivate it instead)',
    ],
    [
      () => state.items.some(({ stockByStore = {} }) => hasOwn(stockByStore, id) && stockTotal(stockByStore[id]) !== 0),
      'items still hold stock at this store',
    ],
  )

const categoryRule: RemovalRule = ({ state, id }) =>
  firstReason(
    [() => state.items.some((item) => item.categoryId === id), 'items still belong to this category'],
    [() => promotionsOf(state).some((row) => holdsId(row.categoryIds, id)), 'a promotion still targets this category'],
  )

function wasIngredient(state: State, id: string): boolean {
  const older = state.history?.ingredients
  if (older && hasOwn(older, id)) return true
  return firstNaming(state.sales, ingredientsIn, id) !== undefined
}

const itemRule: RemovalRule = ({ state, id, record, open }: Removal<Item>) =>
  firstReason(
    [
      () => state.items.some((item) => item.id !== id && item.components?.some((part) => part.itemId === id)),
      'a recipe still references this ingredient',
    ],
    [() => promotionsOf(state).some((row) => holdsId(row.itemIds, id)), 'a promotion still targets this item'],
    [
      () =>
        rowsOf<ModifierGroup>(state, 'modifierGroups').some((group) =>
          group.options.some((option) => option.ingredient?.itemId === id),
        ),
      'a modifier option still uses this ingredient',
    ],
    [() => wasIngredient(state, id), 'historical recipe receipts reference this ingredient (deactivate it instead)'],
    [() => isOnTicket(state, id), 'open tickets contain this item'],
    [() => isPromised(state, id), 'open orders contain this item'],
    [
      () => open.openDocuments.some((row) => objectsIn(row.lines).some((line) => line.itemId === id)),
      'pending documents contain this item',
    ],
    [
      () => Object.values(record.stockByStore ?? {}).some((entry) => stockTotal(entry) !== 0),
      'the item still has stock (adjust it to zero first)',
    ],
  )

const customerRule: RemovalRule = ({ state, id }) =>
  firstReason(
    [() => state.tickets.some((ticket) => ticket.customerId === id), 'open tickets reference this customer'],
    [() => state.engagements?.some((order) => order.customerId === id) ?? false, 'open orders reference this customer'],
    [
      () => state.orderTypes?.some((type) => type.settlementCustomerId === id) ?? false,
      'an order type settles on this customer',
    ],
  )

const staffRule: RemovalRule = ({ state, id, record, open }: Removal<Staff>) =>
  firstReason(
    [() => open.openShifts.some((shift) => shift.staffId === id), 'this staff member has an open shift'],
    [() => open.openTasks.some((task) => task.assignedTo === id), 'open tasks are assigned to this staff member'],
    [
      () =>
        record.role === 'owner' &&
        record.active !== false &&
        !state.staff.some((other) => other.id !== id && other.role === 'owner' && other.active !== false),
      'the last active owner cannot be deleted',
    ],
  )

const supplierRule: RemovalRule = ({ state, id, open }) =>
  firstReason(
    [() => open.openDocuments.some((row) => row.supplierId === id), 'pending documents reference this supplier'],
    [() => state.items.some((item) => item.supplierId === id), 'items reference this supplier'],
  )

const taxRule: RemovalRule = ({ state, id }) =>
  firstReason([() => state.items.some((item) => holdsId(item.taxIds, id)), 'items still use this tax'])

/** A table keeps the discount that it was given, and could not be paid without knowing what it is worth. */
const discountRule: RemovalRule = ({ state, id }) => {
  const isIt = ({ discount }: Pick<BasketLine, 'discount'>) => isPlainObject(discount) && discount.id === id
  const isGiven = () => state.tickets.some((ticket) => isIt(ticket) || ticket.lines.some(isIt))
  return firstReason([isGiven, 'open tickets use this discount (deactivate it instead)'])
}

const paymentMethodRule: RemovalRule = ({ state, id }) => {
  assertMethodSpared(state, id)
  return firstReason([() => state.paymentMethods.length <= 1, 'the last payment method cannot be deleted'])
}

const modifierGroupRule: RemovalRule = ({ state, id }) =>
  firstReason([
    () => [...state.items, ...state.categories].some((row) => holdsId(row.modifierGroupIds, id)),
    'items or categories still use this modifier group (detach it first)',
  ])

const stationRule: RemovalRule = ({ state, id }) =>
  firstReason(
    [() => activeStationIds(state).every((other) => other === id), 'the last active station cannot be deleted'],
    [
      () =>
        (state.kitchenOrders ?? []).some(
          (slip) => slip.stationId === id && !['served', 'cancelled'].includes(slip.status),
        ),
      'open preparation slips use this station',
    ],
  )

const roleRule: RemovalRule = ({ state, id }) =>
  firstReason(
    [() => isSeededRole(id), 'a seeded role cannot be deleted (deactivate it instead)'],
    [
      () => state.staff.some((member) => member.role === id || Object.values(member.storeRoles ?? {}).includes(id)),
      'staff members still have this role',
    ],
  )

const priceListRule: RemovalRule = ({ state, id }) =>
  firstReason([
    () => state.orderTypes?.some((type) => type.priceListId === id) ?? false,
    'an order type uses this price list',
  ])

const customerGroupRule: RemovalRule = ({ state, id }) =>
  firstReason(
    [() => state.customers.some((customer) => customer.groupId === id), 'customers still belong to this group'],
    [() => state.tickets.some((ticket) => ticket.customerGroupId === id), 'open tickets are priced for this group'],
    [
      () => state.priceLists?.some((list) => holdsId(list.customerGroupIds, id)) ?? false,
      'a price list is limited to this group',
    ],
  )

/** An order type in use has a code of its own, since switching it off is what the owner wants. */
const orderTypeRule: RemovalRule = ({ state, id }) => {
  const refuse = (reason: string) => fail('ORDER_TYPE_IN_USE', `${reason}: deactivate it instead`)
  if (DEFAULT_ORDER_TYPE_IDS.includes(id)) refuse(`order type "${id}" is seeded`)
  if (state.tickets.some((ticket) => ticket.orderTypeId === id)) refuse(`open tickets use order type "${id}"`)
  if (firstNaming(state.sales, orderTypeIn, id)) refuse(`sales were made as order type "${id}"`)
  return null
}

const alwaysAllowed: RemovalRule = () => null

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
