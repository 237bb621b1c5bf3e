/*
 * Closes an open order as cancelled and settles the deposits held on it. The command is checked
 * first, then the chosen outcome is compared with what the order's policy proposes at that moment.
 * The held amount is divided into a kept and a returned total, and one map of remaining amounts
 * feeds both, so no part of a deposit is used twice. The kept total becomes a sale and the
 * returned total a refund piece. Closing the order comes last, because the stored cancellation
 * refers to the ids of both.
 */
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
import { engagementDeposits, requireOpenEngagement } from '../value/orders.ts'
import { PREPAID_METHOD_ID } from '../value/payments.ts'
import type { DepositRefund } from '../value/rows.ts'
import { type DepositShares, type KeptDeposit, keptDepositSale } from './kept-deposit.ts'
import { allowedOutcomes, type Proposal, policyOutcome } from './policy.ts'
import { eventTrace } from './record.ts'
import type { Cancellation, Engagement } from './rows.ts'
import { assertOrdersEnabled } from './settings.ts'

/** Cancels orders. Their deposits are given back, kept, or left with the customer as credit. */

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

/**
 * Values stay unknown until the function that uses a key checks it.
 */
type CancelData = Partial<Record<(typeof CANCEL_KEYS)[number], unknown>>

/** Takes an amount from the deposits, the oldest first, and lowers `remainingById`. */
function takeDepositShares(remainingById: Map<string, number>, amount: number): DepositShares {
  let missing = amount
  const shares: DepositShares = []
  // Setting an existing key during the loop keeps its place in the map, so a deposit isn't visited
  // twice.
  for (const [depositId, remaining] of remainingById) {
    const share = Math.min(missing, remaining)
    // Skips used-up deposits, and the rest once nothing is missing, so no share of zero is
    // recorded.
    if (share <= 0) continue
    shares.push({ depositId, amount: share })
    remainingById.set(depositId, remaining - share)
    missing -= share
  }
  return shares
}

/**
 * Works out how much of the held deposits stays with the shop. The caller gives back the
 * difference.
 */
function keptAmount(
  data: CancelData,
  outcome: Outcome,
  heldAmount: number,
  proposal: Proposal,
  override: boolean,
): number {
  if (outcome !== 'keep') {
    if (data.keepAmount != null) fail('INVALID_TYPE', 'data.keepAmount is for a keep')
    return 0
  }
  // Without an amount, the policy's percentage applies if the policy itself proposes a keep: at 50
  // percent of 200,000 held, 100,000 is kept. With an override, or if the policy proposes
  // something else, the whole held amount is kept.
  if (data.keepAmount == null) {
    return proposal.outcome === 'keep' && !override ? percentOf(heldAmount, proposal.percent) : heldAmount
  }
  // A keep of nothing is refused. An amount below the held one is a partial keep, and its rest
  // goes through refundDeposits.
  const amount = assertMoney(data.keepAmount, 'data.keepAmount', { min: 1 })
  if (amount > heldAmount) fail('DEPOSIT_INSUFFICIENT', `data.keepAmount ${amount} exceeds the ${heldAmount} held`)
  return amount
}

/** Payments that give an amount back: in money, or as store credit. */
function returnPayments(state: State, refundTotal: number, outcome: Outcome, payments: unknown) {
  if (outcome === 'credit' && payments != null) {
    fail('INVALID_TYPE', "data.payments: a credit goes to the customer's store credit")
  }
  if (outcome === 'refund' && payments == null) {
    fail('INVALID_TYPE', 'data.payments: a refund names how the money is given back')
  }
  if (payments != null) return giveMoney(state, refundTotal, payments)
  // Reached by a credit, and by a partial keep that names no payments: the rest then becomes store
  // credit in full.
  return giveMoney(state, refundTotal, [{ methodId: PREPAID_METHOD_ID, amount: refundTotal }], { allowPrepaid: true })
}

function refundId(state: State, data: CancelData, command: Command, keepsPart: boolean): string {
  // A command id of 63 characters grows to 65 with the prefix and is cut to 64, so it loses its
  // last character.
  const defaultId = keepsPart ? `r-${command.id}`.slice(0, MAX_ID) : command.id
  const id = assertId(data.refundId ?? defaultId, 'data.refundId')
  // Both lists are searched, so that a refund never shares its id with an existing sale.
  if (rowById(state.valueReceipts, id) || rowById(state.sales, id)) {
    fail('VALUE_RECEIPT_EXISTS', `data.refundId: "${id}" already exists`)
  }
  return id
}

interface ReturnDetails extends KeptDeposit {
  outcome: Outcome
  /** The shop keeps a part of the deposits: the sale of that part takes the command's id. */
  keepsPart: boolean
}

/**
 * Records a single piece even if the shares come from several deposits: `deposits` lists them,
 * `depositId` names the first. The piece is added last, after payments, shift, id and note have
 * been checked.
 */
function refundDeposits(state: State, command: Command, data: CancelData, details: ReturnDetails): string {
  const { engagement, store, shares, outcome, reason, keepsPart } = details
  const refundTotal = sum(shares, ({ amount }) => amount)
  const payments = returnPayments(state, refundTotal, outcome, data.payments)
  const credit = sum(payments, ({ methodId, amount }) => (methodId === PREPAID_METHOD_ID ? amount : 0))
  // A drawer shift is needed only if part of the amount isn't store credit. If all 50,000 of
  // 50,000 is credit, no shift is looked up and the command's actor counts as the staff member.
  const shift =
    credit < refundTotal
      ? resolveDrawerShift(state, data.shiftId, store.id, command)
      : { shiftId: null, staffId: command.actor }
  const id = refundId(state, data, command, keepsPart)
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
    amount: refundTotal,
    payments,
    ...(credit > 0 && { credit, lotId: id }),
    reason,
    note: optionalText(data.note, 'data.note', { max: 1000 }),
    ...shift,
    ...traceOf(command),
  }
  return addPiece(state, piece).id
}

/** `override` allows an outcome that the order's terms don't propose. */
interface Decision {
  outcome: Outcome
  override: boolean
  /**
   * Lifts the policy check as `override` does, but is recorded under its own name, in the event
   * too.
   */
  auto?: 'unpaid'
}

/**
 * Expects an open engagement: cancelEngagement makes sure of that before the call.
 */
export function applyCancellation(
  state: State,
  command: Command,
  data: CancelData,
  engagement: Engagement,
  { outcome, override, auto }: Decision,
): Engagement {
  const reasonData = parseGivenReason(data)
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
  const heldAmount = sum([...deposits.values()])
  // An order without deposits can still be cancelled, and a refund then needs no payments. Naming
  // payments or an amount to keep is an error, as there is nothing to divide.
  if (!heldAmount && (data.payments != null || data.keepAmount != null)) {
    fail('DEPOSIT_INSUFFICIENT', `engagement "${engagement.id}" holds no deposit`)
  }
  const keptTotal = heldAmount ? keptAmount(data, outcome, heldAmount, proposal, override) : 0
  const returnTotal = heldAmount - keptTotal
  // The order of these two calls decides which deposits are kept, since the first one lowers the
  // amounts in the map. With deposits of 30,000 and 50,000 and 40,000 to keep, the sale takes
  // 30,000 and 10,000, and the refund takes the 40,000 left on the second.
  const keptShares = takeDepositShares(deposits, keptTotal)
  const shares = takeDepositShares(deposits, returnTotal)
  // False if nothing is kept, just as the refund id below is false if nothing is returned. The
  // spreads in the cancellation then add no id.
  const sale =
    keptTotal > 0 && keptDepositSale(state, command, data, { engagement, store, shares: keptShares, ...reasonData })
  const depositRefundId =
    returnTotal > 0 &&
    refundDeposits(state, command, data, {
      engagement,
      store,
      shares,
      outcome,
      keepsPart: keptTotal > 0,
      ...reasonData,
    })
  const cancellation: Cancellation = {
    outcome,
    phase: proposal.phase,
    ...(override && { override }),
    ...(auto && { auto }),
    kept: keptTotal,
    returned: returnTotal,
    ...(sale && { saleId: sale.id }),
    ...(depositRefundId && { refundId: depositRefundId }),
  }
  const event = { status: 'cancelled' as const, ...eventTrace(command), ...reasonData, outcome, ...(auto && { auto }) }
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
  const engagement = requireOpenEngagement(state, data.id, 'data.id')
  assertOrdersEnabled(state, engagement.kind, engagement)
  const outcome = assertEnum(data.outcome, OUTCOMES, 'data.outcome')
  // Leaving it out and sending null both mean that the policy applies.
  const override = data.override == null ? false : assertBoolean(data.override, 'data.override')
  return applyCancellation(state, command, data, engagement, { outcome, override })
}
