/*
 * Times two things on a large shop made in memory: the report of what accounts owe, and a sale on
 * account compared with one in cash. `createOldShop` lets the engine make one sale of each kind
 * and multiplies these two into all receipts, which is far quicker than running a command for
 * each. `medianTimes` then runs the functions in turns, and each run builds on the state that the
 * one before left behind.
 */
import { receivablesReport } from '../../shared/accounts/statement.ts'
import { copyRows } from '../../shared/core/row-index.ts'
import { applyCommand } from '../../shared/engine/apply.ts'
import type { ReceiptRow } from '../../shared/receipts/rows.ts'
import type { State } from '../../shared/state/model.ts'
import { command, item, shop } from '../../shared/testing/shop.ts'
import { median, printFigure } from './figures.ts'

/** Measures accounts in a shop that sold 200 receipts a day for three years, every tenth of them on account. */

const ACCOUNT_COUNT = 1_000
const DAYS = 3 * 365
/**
 * 1,095 days make 219,000 receipts, 21,900 of them on account, so each account has 21 or 22.
 */
const SALE_COUNT = DAYS * 200
const ACCOUNT_SALE_INTERVAL = 10
const DAY_MS = 86_400_000
/**
 * A fixed moment, so that every run measures the same dates.
 */
const NOW = Date.parse('2026-06-01T04:00:00.000Z')
const ROUNDS = 25

const saleCommand = (customerId: string, methodId: string) =>
  command('sale.complete', {
    lines: [{ id: '1', itemId: 'tea', quantity: 1 }],
    customerId,
    payments: [{ methodId, amount: 10_000 }],
  })

function createOldShop(): State {
  const empty = shop()
  const customers = Array.from({ length: ACCOUNT_COUNT }, (_, index) => ({
    id: `c${index}`,
    name: `Guest ${index}`,
    active: true,
  }))
  const methods = [
    { id: 'cash', name: 'Cash', type: 'cash', active: true },
    { id: 'tab', name: 'On account', type: 'account', active: true },
  ]
  const start = {
    ...empty,
    settings: { ...empty.settings, requireShift: false },
    items: [item('tea', 10_000)],
    customers,
    paymentMethods: methods,
  } as unknown as State
  // Both sales start from the same empty shop, so neither template depends on the other.
  const [cash, charge] = ['cash', 'tab'].map((method) => applyCommand(start, saleCommand('c1', method)).sales.at(-1))
  const sales = Array.from({ length: SALE_COUNT }, (_, index) => {
    const isCharged = index % ACCOUNT_SALE_INTERVAL === 0
    // Charged sales go round the accounts: receipt 25,370 is charged sale 2,537 and belongs to
    // `c537`.
    const customerId = isCharged ? `c${(index / ACCOUNT_SALE_INTERVAL) % ACCOUNT_COUNT}` : null
    // Spreads the receipts evenly, oldest first: index 0 lies 1,095 days before `NOW`, and the
    // last one about 7 minutes before it.
    const time = new Date(NOW - DAYS * DAY_MS * (1 - index / SALE_COUNT)).toISOString()
    const row = { ...(isCharged ? charge : cash), id: `s${index}`, number: `A-${index}`, customerId, at: time }
    // Parsed, as from a shop's file: rows made by spreading would each have a hidden class of their own.
    return JSON.parse(JSON.stringify(row)) as ReceiptRow
  })
  return { ...start, sales }
}

/**
 * Median times of functions that take turns. The first half of the rounds doesn't count: it compiles them and builds
 * indexes.
 */
function medianTimes(...runs: ReadonlyArray<(round: number) => unknown>): number[] {
  const times = runs.map((): number[] => [])
  // Of the 50 rounds, 0 to 24 warm up and 25 to 49 count. The number runs on through both halves,
  // so ids made from it don't repeat.
  for (let round = 0; round < 2 * ROUNDS; round++) {
    for (const [index, run] of runs.entries()) {
      const start = performance.now()
      run(round)
      if (round >= ROUNDS) times[index]?.push(performance.now() - start)
    }
  }
  return times.map(median)
}

export function benchAccounts(): void {
  const oldShop = createOldShop()
  const now = new Date(NOW).toISOString()
  let state = oldShop
  const [reportTime = 0] = medianTimes((round) => {
    // A sale was added since the last report.
    const sales = copyRows(state.sales as ReceiptRow[])
    // Receipt 0 is one on account, so each added row changes what `c0` owes. Copying the rows is
    // part of the measured time.
    sales.push({ ...(oldShop.sales[0] as ReceiptRow), id: `n${round}` })
    state = { ...oldShop, sales }
    receivablesReport(state, { at: now })
  })
  printFigure(`what ${ACCOUNT_COUNT} accounts owe, after three years`, `${reportTime.toFixed(0)} ms`, 'at most 100 ms')
  let salesState = oldShop
  // Both kinds of sale extend the same state, and in a round both go to the same customer, so they
  // differ in the payment method and not in the size of the shop.
  const sell = (method: string) => (round: number) => {
    salesState = applyCommand(salesState, saleCommand(`c${round}`, method))
  }
  const [cashTime = 0, accountTime = 0] = medianTimes(sell('cash'), sell('tab'))
  printFigure('a sale on account, beyond one in cash', `${(accountTime - cashTime).toFixed(1)} ms`, 'at most 10 ms')
}
