import { fail, nullIfRefused } from '../core/errors.ts'
import { clone } from '../core/json.ts'
import { addDays } from '../core/time.ts'
import { allowKeys, assertEnum, assertId, assertISODate, assertString, findById, objectsIn } from '../core/validate.ts'
import { VALUE_COMMANDS } from '../prepaid/commands.ts'
import { discountNeeds } from '../sale/discount-approval.ts'
import type { PaymentInput } from '../sale/rows.ts'
import { type Command, passedOn } from '../state/command.ts'
import type { ApprovalRule } from '../state/command-table.ts'
import type { State } from '../state/model.ts'
import { postponeTicket } from '../tickets/ticket-delete.ts'
import { pieceCustomer, pieceStore } from '../value/new-piece.ts'
import { engagementHeld, findEngagement, isClosed } from '../value/orders.ts'
import { ORDER_MEMBERS, orderSavedOver, type ToldOrder, toldOrder } from './changes-since.ts'
import { orderTotal, pricedLines } from './order-lines.ts'
import { byCommand, engagementRow } from './record.ts'
import { reservationsOf } from './reservations.ts'
import type { Engagement, EngagementKind } from './rows.ts'
import { assertOrdersOn, orderSettings, policyDeposit, policyList } from './settings.ts'

/** Saves what the shop promises: prices and terms are frozen with the first save, and later ones only price what is new. */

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
const HOUR = 3_600_000

function assertPickupBy(value: unknown): Engagement['pickupBy'] {
  if (value == null) return undefined
  const { name = '', phone = '' } = allowKeys(value, ['name', 'phone'], 'data.pickupBy')
  return {
    name: assertString(name ?? '', 'data.pickupBy.name', { max: 120 }),
    phone: assertString(phone ?? '', 'data.pickupBy.phone', { max: 40 }),
  }
}

/** Times are compared as text, so each is written in one form. */
const instant = (value: unknown): string => new Date(assertISODate(value, 'data.dueAt')).toISOString()

function dueTime(state: State, kind: EngagementKind, dueAt: unknown, stored: Engagement | null, at: string): string {
  const waits = kind === 'layaway' && dueAt == null
  const due = waits ? (stored?.dueAt ?? addDays(at, orderSettings(state).layawayDays)) : instant(dueAt)
  if (Date.parse(due) <= Date.parse(at)) fail('ENGAGEMENT_DUE_PAST', 'data.dueAt must be after the time of the order')
  return due
}

/**
 * What an order cost before somebody changes it. A tax that was switched off since makes it cheaper, and that isn't their doing.
 */
const totalUnchanged = (state: State, stored: Engagement, at: string): number =>
  Math.min(stored.total, orderTotal(state, stored, toldOrder(stored).lines, at) ?? stored.total)

/** An order that was ready once doesn't get cheaper by its cashier alone: its customer may have it already. */
export const readyApproval: ApprovalRule = (state, { data, at }) => {
  const stored = findEngagement(state, data.id)
  if (!stored?.log.some(({ status }) => status === 'ready')) return []
  const lines = nullIfRefused(() => orderSavedOver(stored, data).lines)
  const total = Array.isArray(lines) ? orderTotal(state, stored, lines, at) : null
  const less = total === null ? 0 : totalUnchanged(state, stored, at) - total
  return less > 0 ? [{ action: 'void', amount: less, isReady: true }] : []
}

function frozenPolicy(state: State, policyId: unknown): Engagement['policy'] {
  const given = policyId != null
  const id = given ? assertId(policyId, 'data.policyId') : orderSettings(state).defaultPolicyId
  const policy = findById(policyList(state), id)
  if (!policy) return fail('UNKNOWN_POLICY', `data.policyId references unknown policy "${id}"`)
  const { name, ...terms } = policy
  return clone(name ? policy : terms)
}

type SaveData = Partial<Record<(typeof SAVE_KEYS)[number], unknown>>

/** What never changes of an order: of which kind it is, for whom, and where. */
function placeOf(state: State, data: SaveData, stored: Engagement | null) {
  const kind = data.kind == null && stored ? stored.kind : assertEnum(data.kind, ENGAGEMENT_KINDS, 'data.kind')
  assertOrdersOn(state, kind)
  const { id: storeId } = pieceStore(state, data)
  if (data.customerId == null) fail('CUSTOMER_REQUIRED', 'data.customerId: an engagement names its customer')
  const { id: customerId, name: customerName } = pieceCustomer(state, data.customerId)
  if (stored && (stored.kind !== kind || stored.customerId !== customerId || stored.storeId !== storeId)) {
    fail('ENGAGEMENT_MISMATCH', 'data: the kind, customer and store of an engagement do not change')
  }
  return { kind, storeId, customerId, customerName }
}

/** Until when the deposit that the terms ask for may wait; undefined where it is paid now, or none is asked for. */
function depositDue(
  state: State,
  { policy, total, dueAt }: Pick<Engagement, 'policy' | 'total' | 'dueAt'>,
  paid: unknown,
  at: string,
): string | undefined {
  const asked = policy.required ? policyDeposit(policy, total) : 0
  if (!asked || (Number.isInteger(paid) && (paid as number) >= asked)) return undefined
  const { unpaidCancelHours } = orderSettings(state)
  if (!unpaidCancelHours) fail('DEPOSIT_REQUIRED', `the policy of this order requires a deposit of ${asked}`)
  return new Date(Math.min(Date.parse(at) + unpaidCancelHours * HOUR, Date.parse(dueAt))).toISOString()
}

interface OrderSaving extends Partial<Pick<Engagement, 'kind' | 'pickupBy' | 'mode' | 'address' | 'note'>> {
  id?: string
  customerId: string
  storeId?: string
  /** A layaway waits as long as the shop's rules say. */
  dueAt?: string | null
  lines: ToldOrder['lines']
  policyId?: string | null
  deposit?: {
    id?: string
    amount: number
    payments: PaymentInput[]
    shiftId?: string | null
    reference?: string
  } | null
  /** The order as its till had it before this change. */
  changedFrom?: ToldOrder
  /** The ticket that becomes this order, and what the till knew of it. */
  ticketId?: string | null
  ticketCopy?: unknown
}

export function saveEngagement(state: State, command: Command<OrderSaving>): Engagement {
  const { at } = command
  const sent: SaveData = allowKeys(command.data, SAVE_KEYS, 'data')
  const id = assertId(sent.id ?? command.id, 'data.id')
  const stored = findEngagement(state, id)
  if (stored && isClosed(stored)) fail('ENGAGEMENT_CLOSED', `data.id: engagement "${id}" is "${stored.status}"`)
  const data: SaveData = orderSavedOver(stored, sent)
  const place = placeOf(state, data, stored)
  const dueAt = dueTime(state, place.kind, data.dueAt, stored, at)
  const mode = data.mode == null ? 'pickup' : assertEnum(data.mode, ['pickup', 'delivery'], 'data.mode')
  const pickupBy = assertPickupBy(data.pickupBy)

  const keepsPrices = sent.changedFrom !== undefined
  const by = stored ? { actor: command.actor, at } : undefined
  const { lines, total } = pricedLines(state, place, data.lines, { stored, by, keepsPrices }, at)
  const held = stored ? engagementHeld(state, id) : 0
  if (stored && held > total && total < totalUnchanged(state, stored, at))
    fail('DEPOSIT_EXCEEDS_TOTAL', `the ${held} already held exceeds the new total ${total}`)

  const policy = stored?.policy ?? frozenPolicy(state, data.policyId)
  const deposit = data.deposit == null ? null : allowKeys(data.deposit, DEPOSIT_KEYS, 'data.deposit')
  const trail = byCommand(command)
  const row = engagementRow({
    id,
    ...place,
    status: stored?.status ?? 'to_make',
    pickupBy,
    dueAt,
    mode,
    address: data.address == null ? stored?.address : assertString(data.address, 'data.address', { max: 500 }),
    note: data.note == null ? stored?.note : assertString(data.note, 'data.note', { max: 1000 }),
    lines,
    total,
    policy,
    depositDueAt: stored ? stored.depositDueAt : depositDue(state, { policy, total, dueAt }, deposit?.amount, at),
    reservations: reservationsOf(state, { ...place, lines }),
    log: stored ? [...stored.log, { status: 'changed', ...trail }] : [{ status: 'to_make', ...trail }],
    createdAt: stored?.createdAt ?? at,
    updatedAt: stored ? at : undefined,
  })
  if (data.ticketId != null) postponeTicket(state, place.storeId, command)
  state.engagements ??= []
  if (stored) state.engagements[state.engagements.indexOf(stored)] = row
  else state.engagements.push(row)
  if (deposit) {
    const { customerId, storeId } = place
    const taken = { ...deposit, customerId, storeId, engagementId: id }
    VALUE_COMMANDS['deposit.take'].run(state, passedOn(command, taken))
  }
  return row
}

/** What is taken off an order is off its pickup too, which asks nothing any more. */
export const orderApproval: ApprovalRule = (state, { data, ...sending }) => {
  const { storeId, customerId } = data
  const lines = objectsIn(data.lines).map(({ id: _id, toOrder: _part, documentId: _paper, ...line }) => line)
  return discountNeeds(state, { ...sending, data: { storeId, customerId, lines } })
}
