import { fail, nullIfRefused } from '../core/errors.ts'
import { clone } from '../core/json.ts'
import { addDays } from '../core/time.ts'
import { allowKeys, assertEnum, assertId, assertISODate, assertString, findById, objectsIn } from '../core/validate.ts'
import { VALUE_COMMANDS } from '../prepaid/commands.ts'
import { discountNeeds } from '../sale/discount-approval.ts'
import type { PaymentInput } from '../sale/rows.ts'
import { type Command, deriveCommand } from '../state/command.ts'
import type { ApprovalRule } from '../state/command-table.ts'
import type { State } from '../state/model.ts'
import { postponeTicket } from '../tickets/ticket-delete.ts'
import { pieceCustomer, pieceStore } from '../value/new-piece.ts'
import { engagementHeld, findEngagement, isClosed } from '../value/orders.ts'
import { ORDER_MEMBERS, type OrderCopy, orderCopy, rebaseOrderSave } from './changes-since.ts'
import { orderTotal, priceLines } from './order-lines.ts'
import { engagementRow, eventTrace } from './record.ts'
import { reservationsOf } from './reservations.ts'
import type { Engagement, EngagementKind } from './rows.ts'
import { assertOrdersEnabled, orderSettings, policyDeposit, policyList } from './settings.ts'

/** Saves orders. The first save freezes prices and terms; later ones only price new lines. */

export const ENGAGEMENT_KINDS = ['order', 'layaway', 'special_order'] as const satisfies readonly EngagementKind[]

const SAVE_KEYS = [
  ...ORDER_MEMBERS,
  'id',
  'kind',
  'customerId',
  'storeId',
  'lines',
  'policyId',
  'deposit',
  'changedFrom',
  'ticketId',
  'ticketCopy',
] as const
const DEPOSIT_KEYS = ['id', 'amount', 'payments', 'shiftId', 'reference'] as const
const HOUR_MS = 3_600_000

function parsePickupBy(value: unknown): Engagement['pickupBy'] {
  if (value == null) return undefined
  const { name = '', phone = '' } = allowKeys(value, ['name', 'phone'], 'data.pickupBy')
  return {
    name: assertString(name ?? '', 'data.pickupBy.name', { max: 120 }),
    phone: assertString(phone ?? '', 'data.pickupBy.phone', { max: 40 }),
  }
}

/** Times are compared as text, so all are stored in one format. */
const normalizeInstant = (value: unknown): string => new Date(assertISODate(value, 'data.dueAt')).toISOString()

function parseDueAt(state: State, kind: EngagementKind, dueAt: unknown, stored: Engagement | null, at: string): string {
  const usesDefault = kind === 'layaway' && dueAt == null
  const due = usesDefault ? (stored?.dueAt ?? addDays(at, orderSettings(state).layawayDays)) : normalizeInstant(dueAt)
  if (Date.parse(due) <= Date.parse(at)) fail('ENGAGEMENT_DUE_PAST', 'data.dueAt must be after the time of the order')
  return due
}

/**
 * The total that a change is compared with. If a tax was switched off since, the unchanged order is already cheaper:
 * that isn't the cashier's doing.
 */
const totalBeforeChange = (state: State, stored: Engagement, at: string): number =>
  Math.min(stored.total, orderTotal(state, stored, orderCopy(stored).lines, at) ?? stored.total)

/** Asks for approval if an order that was ready once gets cheaper: its customer may have the goods already. */
export const readyApproval: ApprovalRule = (state, { data, at }) => {
  const stored = findEngagement(state, data.id)
  if (!stored?.log.some(({ status }) => status === 'ready')) return []
  const lines = nullIfRefused(() => rebaseOrderSave(stored, data).lines)
  const total = Array.isArray(lines) ? orderTotal(state, stored, lines, at) : null
  const reduction = total === null ? 0 : totalBeforeChange(state, stored, at) - total
  return reduction > 0 ? [{ action: 'void', amount: reduction, isReady: true }] : []
}

/** A copy of the chosen terms, or of the shop's default ones: later changes don't affect the order. */
function frozenPolicy(state: State, policyId: unknown): Engagement['policy'] {
  const isChosen = policyId != null
  const id = isChosen ? assertId(policyId, 'data.policyId') : orderSettings(state).defaultPolicyId
  const policy = findById(policyList(state), id)
  if (!policy) return fail('UNKNOWN_POLICY', `data.policyId references unknown policy "${id}"`)
  const { name, ...terms } = policy
  return clone(name ? policy : terms)
}

type SaveData = Partial<Record<(typeof SAVE_KEYS)[number], unknown>>

/** The kind, customer and shop of an order, which never change. */
function parseIdentity(state: State, data: SaveData, stored: Engagement | null) {
  const kind = data.kind == null && stored ? stored.kind : assertEnum(data.kind, ENGAGEMENT_KINDS, 'data.kind')
  assertOrdersEnabled(state, kind, stored)
  const { id: storeId } = pieceStore(state, data)
  if (data.customerId == null) fail('CUSTOMER_REQUIRED', 'data.customerId: an engagement names its customer')
  const { id: customerId, name: customerName } = pieceCustomer(state, data.customerId)
  if (stored && (stored.kind !== kind || stored.customerId !== customerId || stored.storeId !== storeId)) {
    fail('ENGAGEMENT_MISMATCH', 'data: the kind, customer and store of an engagement do not change')
  }
  return { kind, storeId, customerId, customerName }
}

/**
 * The deadline for the deposit that the terms require. Undefined if it is paid now, or none is required. Refuses the
 * order if the shop doesn't let deposits wait.
 */
function depositDeadline(
  state: State,
  { policy, total, dueAt }: Pick<Engagement, 'policy' | 'total' | 'dueAt'>,
  paidAmount: unknown,
  at: string,
): string | undefined {
  const requiredAmount = policy.required ? policyDeposit(policy, total) : 0
  if (!requiredAmount || (Number.isInteger(paidAmount) && (paidAmount as number) >= requiredAmount)) return undefined
  const { unpaidCancelHours } = orderSettings(state)
  if (!unpaidCancelHours) fail('DEPOSIT_REQUIRED', `the policy of this order requires a deposit of ${requiredAmount}`)
  return new Date(Math.min(Date.parse(at) + unpaidCancelHours * HOUR_MS, Date.parse(dueAt))).toISOString()
}

interface OrderSaving extends Partial<Pick<Engagement, 'kind' | 'pickupBy' | 'mode' | 'address' | 'note'>> {
  id?: string
  customerId: string
  storeId?: string
  /** Optional for a layaway: the shop's settings say how long it may wait. */
  dueAt?: string | null
  lines: OrderCopy['lines']
  policyId?: string | null
  deposit?: {
    id?: string
    amount: number
    payments: PaymentInput[]
    shiftId?: string | null
    reference?: string
  } | null
  /** The order as its till had it before this change. */
  changedFrom?: OrderCopy
  /** The ticket that becomes this order, and the till's copy of it. */
  ticketId?: string | null
  ticketCopy?: unknown
}

export function saveEngagement(state: State, command: Command<OrderSaving>): Engagement {
  const { at } = command
  const inputData: SaveData = allowKeys(command.data, SAVE_KEYS, 'data')
  const id = assertId(inputData.id ?? command.id, 'data.id')
  const stored = findEngagement(state, id)
  if (stored && isClosed(stored)) fail('ENGAGEMENT_CLOSED', `data.id: engagement "${id}" is "${stored.status}"`)
  const data: SaveData = rebaseOrderSave(stored, inputData)
  const identity = parseIdentity(state, data, stored)
  const dueAt = parseDueAt(state, identity.kind, data.dueAt, stored, at)
  const mode = data.mode == null ? 'pickup' : assertEnum(data.mode, ['pickup', 'delivery'], 'data.mode')
  const pickupBy = parsePickupBy(data.pickupBy)

  const keepsPrices = inputData.changedFrom !== undefined
  const author = stored ? { actor: command.actor, at } : undefined
  const { lines, total } = priceLines(state, identity, data.lines, { stored, author, keepsPrices }, at)
  const heldAmount = stored ? engagementHeld(state, id) : 0
  if (stored && heldAmount > total && total < totalBeforeChange(state, stored, at))
    fail('DEPOSIT_EXCEEDS_TOTAL', `the ${heldAmount} already held exceeds the new total ${total}`)

  const policy = stored?.policy ?? frozenPolicy(state, data.policyId)
  const deposit = data.deposit == null ? null : allowKeys(data.deposit, DEPOSIT_KEYS, 'data.deposit')
  const trace = eventTrace(command)
  const row = engagementRow({
    id,
    ...identity,
    status: stored?.status ?? 'to_make',
    pickupBy,
    dueAt,
    mode,
    address: data.address == null ? stored?.address : assertString(data.address, 'data.address', { max: 500 }),
    note: data.note == null ? stored?.note : assertString(data.note, 'data.note', { max: 1000 }),
    lines,
    total,
    policy,
    depositDueAt: stored ? stored.depositDueAt : depositDeadline(state, { policy, total, dueAt }, deposit?.amount, at),
    reservations: reservationsOf(state, { ...identity, lines }),
    log: stored ? [...stored.log, { status: 'changed', ...trace }] : [{ status: 'to_make', ...trace }],
    createdAt: stored?.createdAt ?? at,
    updatedAt: stored ? at : undefined,
  })
  if (data.ticketId != null) postponeTicket(state, identity.storeId, command)
  state.engagements ??= []
  if (stored) state.engagements[state.engagements.indexOf(stored)] = row
  else state.engagements.push(row)
  if (deposit) {
    const { customerId, storeId } = identity
    const depositData = { ...deposit, customerId, storeId, engagementId: id }
    VALUE_COMMANDS['deposit.take'].run(state, deriveCommand(command, depositData))
  }
  return row
}

/** Discounts are approved when the order is saved, since its pickup doesn't ask again. */
export const orderApproval: ApprovalRule = (state, { data, ...sending }) => {
  const { storeId, customerId } = data
  const lines = objectsIn(data.lines).map(({ id: _id, toOrder: _toOrder, documentId: _documentId, ...line }) => line)
  return discountNeeds(state, { ...sending, data: { storeId, customerId, lines } })
}
