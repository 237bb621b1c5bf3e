/*
 * Plays 150 random commands for each seed and, after each one, compares three balances with sums
 * taken from the raw rows. The next command is picked from the current state, then run, and books
 * works out the balances both ways. State, clock and dice carry over from step to step, so the
 * order of the rolls matters: an extra roll changes the rest of the run.
 */
import { expect, test } from 'vitest'
import { shiftExpected } from '../cash/expected.ts'
import type { Shift } from '../cash/rows.ts'
import { EngineError } from '../core/errors.ts'
import { sum } from '../core/money.ts'
import type { PaymentRow } from '../sale/rows.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { type Dice, dice } from '../testing/random-day.ts'
import { command, item, openShift, run, shop } from '../testing/shop.ts'
import { customerAccountId } from '../value/account.ts'
import { deposits } from '../value/deposits.ts'
import { prepaidBalance } from '../value/lots.ts'
import { depositLiability, engagementDeposits, engagementHeld, openEngagements } from '../value/orders.ts'
import type { Engagement } from './rows.ts'
import { DEFAULT_POLICY } from './settings.ts'

/** Months of orders: every rupiah paid ahead is held, spent, given back or kept, and the drawer says the same. */

const HOUR = 3_600_000
const HALF = { outcome: 'keep', percent: 50 } as const
const bakery = (): State =>
  shop({
    settings: {
      orders: { enabled: true, policies: [{ ...DEFAULT_POLICY, id: 'half', afterWindow: HALF, noShow: HALF }] },
    } as State['settings'],
    shifts: [openShift('one')],
    customers: [{ id: 'rina', name: 'Rina', active: true }] as State['customers'],
    paymentMethods: (['cash', 'card'] as const).map((type) => ({ id: type, name: type, type, active: true })),
    items: [item('cake', 10_000), item('candle', 700)],
  })

/**
 * The + 1 keeps the amount above zero when the roll is 0.
 */
const withDeposit = ({ below, pick }: Dice) => {
  const amount = below(9_000) + 1
  return { amount, payments: [{ methodId: pick(['cash', 'card']), amount }] }
}

/**
 * The id comes from the clock, which moves on by at least 1 ms a step, so no two orders share one.
 */
function newOrder(roll: Dice, now: number) {
  const lines = [
    { itemId: 'cake', quantity: roll.below(3) + 1 },
    ...(roll.chance(0.5) ? [{ itemId: 'candle', quantity: 1 }] : []),
  ]
  // Due 1 to 60 hours ahead. The clock gains up to 4 hours a step, so an order left open becomes
  // late during the run.
  const dueAt = new Date(now + (roll.below(60) + 1) * HOUR).toISOString()
  const policyId = roll.pick(['half', 'default'])
  const deposit = roll.chance(0.5) && { deposit: withDeposit(roll) }
  return { id: `o${now}`, kind: 'order', customerId: 'rina', policyId, dueAt, lines, ...deposit }
}

/**
 * Spends the deposits in turn, each up to what is still due, and pays the rest in cash. For a
 * total of 20,000 with deposits of 8,000 and 15,000, it uses 8,000 and 12,000 and adds no cash
 * payment.
 */
function pickup(state: State, { id, customerId, total, lines }: Engagement) {
  let due = total
  const payments = engagementDeposits(state, id).flatMap(({ id: depositId, remaining }) => {
    const amount = Math.min(due, remaining)
    due -= amount
    return amount > 0 ? [{ methodId: 'value:deposit', amount, depositId }] : []
  })
  const asOrdered = lines.map(({ id: engagementLineId, itemId, quantity }) => ({ itemId, quantity, engagementLineId }))
  const rest = due > 0 ? [{ methodId: 'cash', amount: due }] : []
  return { customerId, engagementId: id, lines: asOrdered, payments: [...payments, ...rest] }
}

/** A random command, which may be refused. */
function nextStep(state: State, roll: Dice, now: number): [type: string, data: Command['data']] {
  const orders = openEngagements(state)
  const order = orders.length ? roll.pick(orders) : null
  const [sales, held] = [
    state.sales.filter(({ type }) => type === 'SALE'),
    deposits(state).filter((row) => row.remaining > 0),
  ]
  // Rolls 0 and 1 make a new order, as does any roll while none is open. A roll of 5 or 6 with
  // nothing to refund falls through to the pickup, like 7.
  const step = roll.below(8)
  if (!order || step < 2) return ['engagement.save', newOrder(roll, now)]
  const { id, customerId } = order
  if (step === 2) return ['deposit.take', { customerId, engagementId: id, ...withDeposit(roll) }]
  if (step === 3) return ['engagement.status', { id, status: roll.pick(['ready', 'no_show']) }]
  if (step === 4) {
    const [outcome, amount] = [roll.pick(['refund', 'credit', 'keep']), engagementHeld(state, id)]
    // Only a cash refund names payments. With nothing held, none are sent.
    const payments = outcome === 'refund' && amount > 0 && { payments: [{ methodId: 'cash', amount }] }
    return ['engagement.cancel', { id, outcome, reason: 'Ill', ...payments }]
  }
  if (step === 5 && held.length) {
    const { id: depositId, remaining: amount } = roll.pick(held)
    return [
      'deposit.refund',
      { depositId, reason: 'Asked', payments: [{ methodId: roll.pick(['cash', 'value:prepaid']), amount }] },
    ]
  }
  if (step === 6 && sales.length) {
    // The sale may also be one that records a kept deposit, since those have the type SALE too.
    return ['sale.refund', { saleId: roll.pick(sales).id, reason: 'Stale', lines: [{ lineId: 1, quantity: 1 }] }]
  }
  return ['sale.complete', pickup(state, order)]
}

const amountByType = (rows: ReadonlyArray<Partial<PaymentRow>>, type: string) =>
  sum(rows, (row) => (row.type === type ? row.amount : 0))

function books(state: State, at: string) {
  const rows = state.valueReceipts ?? []
  const taken = rows.filter((row) => row.type === 'DEPOSIT')
  const refunds = rows.filter((row) => row.type === 'DEPOSIT_REFUND')
  // Rows of another type than SALE count as negative, so a refund of 10,000 cancels a payment of
  // 10,000.
  const paid = (type: string) =>
    sum(state.sales, (row) => (row.type === 'SALE' ? 1 : -1) * amountByType(row.payments, type))
  const cash = (list: ReadonlyArray<{ payments: ReadonlyArray<Partial<PaymentRow>> }>) =>
    sum(list, (row) => amountByType(row.payments, 'cash'))
  // A kept deposit lowers the held sum through paid('deposit'), because its sale is paid with the
  // deposit. Card payments never enter the drawer sums.
  return {
    told: {
      held: depositLiability(state),
      drawer: shiftExpected(state, state.shifts[0] as Shift),
      credit: prepaidBalance(state, customerAccountId('rina'), at),
    },
    moved: {
      held: sum(taken, (row) => row.amount) - sum(refunds, (row) => row.amount) - paid('deposit'),
      drawer: cash(taken) - cash(refunds) + paid('cash'),
      credit: sum(refunds, (row) => row.credit),
    },
  }
}

test.each([1, 2, 3, 4, 5, 6])(
  'deposits, store credit and the drawer match independent sums after a month of orders (seed %i)',
  (seed) => {
    const roll = dice(seed)
    const done = new Set<string>()
    let state = bakery()
    let now = Date.parse('2026-03-02T04:00:00.000Z')
    for (let step = 0; step < 150; step++) {
      now += roll.below(5) * HOUR + 1
      const at = new Date(now).toISOString()
      const [type, data] = nextStep(state, roll, now)
      try {
        // If run throws, state still refers to the one before the command.
        state = run(state, command(type, data, { at }))
        done.add(type)
      } catch (error) {
        // Refusals are expected with random commands. Another kind of error is a failure of the
        // program and ends the test.
        if (!(error instanceof EngineError)) throw error
      }
      // Also compared after a refusal, which shows that a refused command moved no money.
      const { told, moved } = books(state, at)
      expect(told, `${type} ${JSON.stringify(data)}`).toEqual(moved)
    }
    // nextStep can send seven types of command. Each must succeed at least once, or a type that is
    // refused every time would go untested.
    expect(done.size).toBe(7)
  },
)
