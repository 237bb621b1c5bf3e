import type { Shift } from '../cash/rows.ts'
import { rowById } from '../core/row-index.ts'
import { findById, isPlainObject, type PlainObject } from '../core/validate.ts'
import type { ReceiptRow } from '../sale/receipt-rows.ts'
import { type Rows, rowsOf } from '../schemas/fields.ts'
import type { Customer } from '../schemas/people.ts'
import { accessSpec } from '../state/command-table.ts'
import type { OpaqueRow, State } from '../state/model.ts'
import { MAIN_STORE, receiptShop } from '../state/shops.ts'
import { commandPermissions, pluginPermission, writesEntity, writtenEntity } from './command-permissions.ts'
import { ALLOWED, type Decision, type DenialReason, deny } from './denials.ts'
import type { RoleBase } from './permissions.ts'
import {
  billCopyRefused,
  CASHIER_CUSTOMER_FIELDS,
  changesPaymentQr,
  isOpenShift,
  receiptAddressAllowed,
  voidOfClosedShift,
} from './predicates.ts'
import { rightsVersion, roleBase, roleProfile, staffRole, staffStoreRoles } from './roles.ts'
import { writeStores } from './write-stores.ts'

export interface AccessRequest {
  side?: 'server' | 'client'
  /** The acting member's role in the shop concerned. */
  role: string
  type: string
  entity?: unknown
  data?: unknown
  /** The shop of an enrolled till. */
  boundStoreId?: string | null
  state?: Rows
  actorId?: string | null
  deviceId?: string | null
}

interface Request {
  side: 'server' | 'client'
  role: string
  type: string
  entity: unknown
  data: PlainObject
  bound: string | null
  /** The bound shop, when it exists. */
  shop: string | null
  state: Rows
  actorId: string | null
  deviceId: string | null
}

type Answer = 'allow' | DenialReason

/** Terms that a cashier may not set when opening an account. */
const ACCOUNT_TERMS = ['creditLimit', 'limitPolicy', 'termsDays', 'overdraftToReceivable', 'parentId', 'routes']

const given = (value: unknown) => value !== undefined && value !== null
const namesAnother = ({ data, actorId }: Request) => Boolean(data.staffId) && data.staffId !== actorId
const inOwnName = (request: Request): Answer => (namesAnother(request) ? 'operatorSelf' : 'allow')
const keeper = (shift: Shift) => shift.staffId || shift.actor

/** Rules that hold for every role before its own are read. */
function commonRules(request: Request, base: RoleBase): Answer | null {
  const { type, data, state, bound, shop } = request
  if (voidOfClosedShift(type, data, state)) return 'voidClosedShift'
  if (billCopyRefused(base, type, data, state)) return 'billReprint'
  if (shop) {
    if (writeStores(type, data, state).some((storeId) => storeId !== shop)) return 'otherShop'
    const favorites = type === 'catalog.reorder' && data.target === 'favorites'
    if ((type.startsWith('availability.') || favorites) && data.storeId !== shop) return 'otherShop'
    if (base === 'owner' && type === 'plugins.configure' && given(data.storeId) && data.storeId !== shop) {
      return 'otherShop'
    }
  }
  const sends = type === 'receipt.email' || type === 'statement.email'
  const office = base === 'owner' || base === 'manager'
  return bound && sends && !office && !receiptAddressAllowed(data, state, type) ? 'receiptAddress' : null
}

/** Collections that only the owner writes. */
const OWNER_ENTITIES: readonly unknown[] = ['staff', 'stores', 'settings', 'roles']

function managerRules({ type, entity, data, state }: Request): Answer {
  const writes = writesEntity(type)
  if (accessSpec(type)?.only === 'owner' || (writes && OWNER_ENTITIES.includes(entity))) return 'ownerOnly'
  return writes && entity === 'paymentMethods' && changesPaymentQr(type, data, state) ? 'paymentQr' : 'allow'
}

/** Tasks that end by their own submission, never by ticking them off. */
const WORKFLOW_TASKS: readonly unknown[] = ['inventory', 'recount', 'delivery']

function taskRule({ data, state, actorId, bound }: Request): Answer {
  const task = findById(rowsOf<OpaqueRow>(state, 'tasks'), data.id)
  if (!task) return 'allow'
  const assignee = task.assigneeId || task.assignedTo
  if (assignee && assignee !== actorId) return 'taskOtherStaff'
  if (task.storeId && bound && task.storeId !== bound) return 'taskOtherShop'
  return task.refId && WORKFLOW_TASKS.includes(task.type) ? 'taskSubmission' : 'allow'
}

function tipRule({ data, state, actorId }: Request): Answer {
  const sale = rowById(rowsOf<ReceiptRow>(state, 'sales'), data.saleId)
  if (!sale) return 'allow'
  const shift = findById(rowsOf<Shift>(state, 'shifts'), sale.shiftId)
  return shift && isOpenShift(shift) && keeper(shift) === actorId ? 'allow' : 'ownShift'
}

function customerRule({ data, state }: Request): Answer {
  if (data.points !== undefined) {
    const stored = findById(rowsOf<Customer>(state, 'customers'), data.id)?.points ?? 0
    if (!Number.isFinite(data.points) || data.points !== stored) return 'loyalty'
  }
  return Object.keys(data).every((key) => CASHIER_CUSTOMER_FIELDS.includes(key)) ? 'allow' : 'customerFields'
}

/** The shift that the engine will take when the command names none. */
function guessedShift({ side, state, actorId, deviceId }: Request, storeId: unknown): Shift | undefined {
  const open = rowsOf<Shift>(state, 'shifts').filter(
    (shift) => shift.status === 'open' && shift.storeId === (storeId || MAIN_STORE),
  )
  if (open.length === 1) return open[0]
  if (deviceId) return open.find((shift) => shift.deviceId === deviceId)
  return side === 'client' && !open.some((shift) => shift.staffId === actorId) ? open[0] : undefined
}

/** A cashier takes and counts money in their own shift only. */
function ownShiftRule(request: Request): Answer {
  const { type, data, state, actorId } = request
  if (namesAnother(request)) return 'operatorSelf'
  const order = type === 'engagement.save'
  const takesMoney = accessSpec(type)?.cashier === 'money'
  if (order && !isPlainObject(data.deposit)) return 'allow'
  const context = order ? { storeId: data.storeId, shiftId: (data.deposit as PlainObject).shiftId } : data
  if ((order || takesMoney) && !context.shiftId) {
    const refunded = type === 'sale.refund' ? receiptShop(state, data.saleId) : undefined
    const shift = guessedShift(request, refunded ?? context.storeId)
    if (shift && shift.staffId !== actorId) return 'ownShiftSale'
  }
  const counts = takesMoney || type === 'shift.close' || type === 'cash.move'
  const named = order ? context.shiftId : counts ? data.shiftId || data.id : undefined
  const shift = findById(rowsOf<Shift>(state, 'shifts'), named)
  return shift && keeper(shift) !== actorId ? 'ownShift' : 'allow'
}

/** What a cashier may do of a command whose data decides. */
const CASHIER_RULES: Readonly<Record<string, (request: Request) => Answer>> = {
  'account.open': ({ data }) => (ACCOUNT_TERMS.some((key) => given(data[key])) ? 'roleDenied' : 'allow'),
  'account.close': ({ data }) => (given(data.carryTo) ? 'roleDenied' : 'allow'),
  'engagement.cancel': (request) =>
    request.data.outcome === 'keep' || request.data.override === true ? 'roleDenied' : inOwnName(request),
  'sale.tip': tipRule,
}

/** What the cashier, waiter and stock bases may do; a command that no rule names is refused. */
function operatorRules(request: Request, base: RoleBase): Answer {
  const { type, entity, data, bound } = request
  const spec = accessSpec(type)
  if (spec?.submission && base !== 'waiter') return bound && data.storeId !== bound ? 'otherShop' : 'allow'
  if (type === 'task.complete') return taskRule(request)
  if (base === 'stock') return spec?.reviewed ? 'stockReview' : pluginAnswer(request, base)
  const own = base === 'cashier' ? CASHIER_RULES[type] : undefined
  if (own) return own(request)
  const way = base === 'cashier' ? spec?.cashier : spec?.waiter
  if (way === 'free') return 'allow'
  if (way === 'self') return inOwnName(request)
  if (way) return ownShiftRule(request)
  if (type === 'entity.upsert' && entity === 'customers') return customerRule(request)
  return pluginAnswer(request, base)
}

/** A plugin's manifest may open its command to a base by itself. */
function pluginAnswer(request: Request, base: RoleBase): Answer {
  const { type, data, bound } = request
  if (!pluginPermission(type)?.roles.includes(base)) return 'roleDenied'
  const elsewhere = bound && typeof data.storeId === 'string' && data.storeId && data.storeId !== bound
  return elsewhere ? 'otherShop' : inOwnName(request)
}

function baseAnswer(request: Request): Answer {
  const { type, data, bound, state, role } = request
  const only = accessSpec(type)?.only
  if (only === 'everyone') return bound && data.storeId !== bound ? 'otherShop' : 'allow'
  if (only === 'server') return 'serverOnly'
  const base = roleBase(state, role)
  if (!base) return 'unknownRole'
  const common = commonRules(request, base)
  if (common) return common
  if (base === 'owner') return 'allow'
  return base === 'manager' ? managerRules(request) : operatorRules(request, base)
}

function read(request: AccessRequest): Request {
  const { side = 'server', role, type, state = {}, boundStoreId = null } = request
  return {
    side,
    role,
    type,
    entity: writtenEntity(request.entity, request.data),
    data: isPlainObject(request.data) ? request.data : {},
    bound: boundStoreId,
    shop: findById(rowsOf(state, 'stores'), boundStoreId)?.id ?? null,
    state,
    actorId: request.actorId ?? null,
    deviceId: request.deviceId ?? null,
  }
}

/** The base rules alone, without the role's own permissions. */
export function baseDecision(request: AccessRequest): Decision {
  const answer = baseAnswer(read(request))
  return answer === 'allow' ? ALLOWED : deny(answer)
}

/** Whether a command may be sent at all. The till asks before it queues, the shop server before it applies. */
export function decide(request: AccessRequest): Decision {
  const decision = baseDecision(request)
  if (!decision.ok || accessSpec(request.type)?.only === 'everyone') return decision
  const { type, entity, data, state, role } = read(request)
  const profile = roleProfile(state, role)
  if (profile?.base === 'owner') return ALLOWED
  const holds = commandPermissions(type, entity, data, state).every((id) => profile?.permissions.has(id))
  return holds ? ALLOWED : deny('roleDenied')
}

/** The state as one shop sees it: each member with the role they have there. */
export function storeView(state: State, storeId?: string | null): State {
  if (!storeId || !state.staff?.some((member) => staffStoreRoles(member).length)) return state
  const staff = state.staff.map((member) => {
    const role = staffRole(state, member, storeId)
    return role && role !== member.role ? { ...member, role } : member
  })
  return { ...state, staff }
}

/** Whether a grant held by a till no longer says what its member may do. */
export function grantStale(state: Rows, staffId: string, version?: unknown): boolean {
  const member = findById(rowsOf<State['staff'][number]>(state, 'staff'), staffId)
  if (!member || member.active === false) return true
  return typeof version === 'string' && version !== rightsVersion(state, member)
}
