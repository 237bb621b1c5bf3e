import { giveMoney, resolveDrawerShift } from '../cash/outside-sales.ts'
import { fail } from '../core/errors.ts'
import { percentOf, sum } from '../core/money.ts'
import { rowById } from '../core/row-index.ts'
import { allowKeys, assertBoolean, assertEnum, assertId, assertMoney, optionalText } from '../core/validate.ts'
import type { RefundPaymentInput } from '../sale/rows.ts'
import { OUTCOMES, type Outcome } from '../schemas/features.ts'
import { type Command, traceOf } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { closeEngagement } from '../value/engagements.ts'
import { parseGivenReason } from '../value/named-account.ts'
import { addPiece, pieceStore } from '../value/new-piece.ts'
import { engagementDeposits, openEngagement } from '../value/orders.ts'
import { PREPAID_METHOD_ID } from '../value/payments.ts'
import type { DepositRefund } from '../value/rows.ts'
import { type DepositShares, type KeptDeposit, keptDepositSale } from './kept-deposit.ts'
import { allowedOutcomes, type Proposal, policyOutcome } from './policy.ts'
import { byCommand } from './record.ts'
import type { Cancellation, Engagement } from './rows.ts'
import { assertOrdersOn } from './settings.ts'

/** Ends an order that nobody picks up: its deposits are given back, kept, or left with the customer as credit. */

const CANCEL_KEYS = [
  'id',
  'outcome',
  'reason',
  'reasonId',
  'keepAmount',
  'payments',
  'override',
  'saleId',
  'refundId',
  'storeId',
  'shiftId',
  'note',
] as const
const MAX_ID = 64

type CancelData = Partial<Record<(typeof CANCEL_KEYS)[number], unknown>>

/** Takes an amount from the deposits, the oldest first. */
function takeFrom(left: Map<string, number>, amount: number): DepositShares {
  let open = amount
  const shares: DepositShares = []
  for (const [depositId, remaining] of left) {
    const share = Math.min(open, remaining)
    if (share <= 0) continue
    shares.push({ depositId, amount: share })
    left.set(depositId, remaining - share)
    open -= share
  }
  return shares
}

function keptAmount(data: CancelData, outcome: Outcome, held: number, proposal: Proposal, override: boolean): number {
  if (outcome !== 'keep') {
    if (data.keepAmount != null) fail('INVALID_TYPE', 'data.keepAmount is for a keep')
    return 0
  }
  if (data.keepAmount == null) {
    return proposal.outcome === 'keep' && !override ? percentOf(held, proposal.percent) : held
  }
  const amount = assertMoney(data.keepAmount, 'data.keepAmount', { min: 1 })
  if (amount > held) fail('DEPOSIT_INSUFFICIENT', `data.keepAmount ${amount} exceeds the ${held} held`)
  return amount
}

/** How the rest leaves: as the shop's money, or as credit that the customer keeps here. */
function exitRows(state: State, rest: number, outcome: Outcome, payments: unknown) {
  if (outcome === 'credit' && payments != null) {
    fail('INVALID_TYPE', "data.payments: a credit goes to the customer's store credit")
  }
  if (outcome === 'refund' && payments == null) {
    fail('INVALID_TYPE', 'data.payments: a refund names how the money is given back')
  }
  if (payments != null) return giveMoney(state, rest, payments)
  return giveMoney(state, rest, [{ methodId: PREPAID_METHOD_ID, amount: rest }], { allowPrepaid: true })
}

function refundId(state: State, data: CancelData, command: Command, isKept: boolean): string {
  const own = isKept ? `r-${command.id}`.slice(0, MAX_ID) : command.id
  const id = assertId(data.refundId ?? own, 'data.refundId')
  if (rowById(state.valueReceipts, id) || rowById(state.sales, id)) {
    fail('VALUE_RECEIPT_EXISTS', `data.refundId: "${id}" already exists`)
  }
  return id
}

interface Return extends KeptDeposit {
  outcome: Outcome
  /** Another part of the deposits stays with the shop. */
  isKept: boolean
}

function giveBack(state: State, command: Command, data: CancelData, given: Return): string {
  const { engagement, store, shares, outcome, reason, isKept } = given
  const rest = sum(shares, ({ amount }) => amount)
  const payments = exitRows(state, rest, outcome, data.payments)
  const credit = sum(payments, ({ methodId, amount }) => (methodId === PREPAID_METHOD_ID ? amount : 0))
  const shift =
    credit < rest
      ? resolveDrawerShift(state, data.shiftId, store.id, command)
      : { shiftId: null, staffId: command.actor }
  const id = refundId(state, data, command, isKept)
  const { customerId, customerName } = engagement
  const piece: DepositRefund = {
    id,
    type: 'DEPOSIT_REFUND',
    depositId: shares[0]?.depositId ?? '',
    deposits: shares,
    engagementId: engagement.id,
    customerId,
    customerName,
    storeId: store.id,
    storeName: store.name,
    amount: rest,
    payments,
    ...(credit > 0 && { credit, lotId: id }),
    reason,
    note: optionalText(data.note, 'data.note', { max: 1000 }),
    ...shift,
    ...traceOf(command),
  }
  return addPiece(state, piece).id
}

/** What was decided, and who may decide against the terms. */
interface Decision {
  outcome: Outcome
  override: boolean
  auto?: 'unpaid'
}

export function endEngagement(
  state: State,
  command: Command,
  data: CancelData,
  engagement: Engagement,
  { outcome, override, auto }: Decision,
): Engagement {
  const why = parseGivenReason(data)
  const proposal = policyOutcome(engagement, command.at)
  if (!override && !auto && !allowedOutcomes(proposal).includes(outcome)) {
    const code = outcome === 'keep' ? 'POLICY_FORBIDS_KEEP' : 'POLICY_FORBIDS_REFUND'
    fail(code, `the policy of engagement "${engagement.id}" proposes ${proposal.outcome} (${proposal.phase})`)
  }
  const store = pieceStore(state, { storeId: data.storeId ?? engagement.storeId })
  const deposits = new Map(
    engagementDeposits(state, engagement.id)
      .filter(({ remaining }) => remaining > 0)
      .map(({ id, remaining }) => [id, remaining]),
  )
  const held = sum([...deposits.values()])
  if (!held && (data.payments != null || data.keepAmount != null)) {
    fail('DEPOSIT_INSUFFICIENT', `engagement "${engagement.id}" holds no deposit`)
  }
  const kept = held ? keptAmount(data, outcome, held, proposal, override) : 0
  const rest = held - kept
  const keptShares = takeFrom(deposits, kept)
  const shares = takeFrom(deposits, rest)
  const sale = kept > 0 && keptDepositSale(state, command, data, { engagement, store, shares: keptShares, ...why })
  const returned =
    rest > 0 && giveBack(state, command, data, { engagement, store, shares, outcome, isKept: kept > 0, ...why })
  const cancellation: Cancellation = {
    outcome,
    phase: proposal.phase,
    ...(override && { override }),
    ...(auto && { auto }),
    kept,
    returned: rest,
    ...(sale && { saleId: sale.id }),
    ...(returned && { refundId: returned }),
  }
  const event = { status: 'cancelled' as const, ...byCommand(command), ...why, outcome, ...(auto && { auto }) }
  return closeEngagement(state, engagement, { status: 'cancelled', cancellation }, event)
}

interface OrderCancelling {
  id: string
  outcome: Outcome
  reason: string
  reasonId?: string | null
  keepAmount?: number | null
  payments?: RefundPaymentInput[] | null
  override?: boolean | null
  saleId?: string
  refundId?: string
  storeId?: string
  shiftId?: string | null
  note?: string | null
}

export function cancelEngagement(state: State, command: Command<OrderCancelling>): Engagement {
  const data = allowKeys(command.data, CANCEL_KEYS, 'data')
  const engagement = openEngagement(state, data.id, 'data.id')
  assertOrdersOn(state, engagement.kind)
  const outcome = assertEnum(data.outcome, OUTCOMES, 'data.outcome')
  const override = data.override == null ? false : assertBoolean(data.override, 'data.override')
  return endEngagement(state, command, data, engagement, { outcome, override })
}
