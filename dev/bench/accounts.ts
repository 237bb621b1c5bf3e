import { receivablesReport } from '../../shared/accounts/statement.ts'
import { copyRows } from '../../shared/core/row-index.ts'
import { applyCommand } from '../../shared/engine/apply.ts'
import type { ReceiptRow } from '../../shared/receipts/rows.ts'
import type { State } from '../../shared/state/model.ts'
import { command, item, shop } from '../../shared/testing/shop.ts'
import { figure, median } from './figures.ts'

/** What accounts cost a shop that sold 200 receipts a day for three years, every tenth of them on account. */

const ACCOUNTS = 1_000
const DAYS = 3 * 365
const SALES = DAYS * 200
const ON_ACCOUNT = 10
const DAY = 86_400_000
const NOW = Date.parse('2026-06-01T04:00:00.000Z')
const ROUNDS = 25

const sale = (customerId: string, methodId: string) =>
  command('sale.complete', {
    lines: [{ id: '1', itemId: 'tea', quantity: 1 }],
    customerId,
    payments: [{ methodId, amount: 10_000 }],
  })

function shopOfYears(): State {
  const empty = shop()
  const customers = Array.from({ length: ACCOUNTS }, (_, at) => ({ id: `c${at}`, name: `Guest ${at}`, active: true }))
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
  const [cash, charge] = ['cash', 'tab'].map((method) => applyCommand(start, sale('c1', method)).sales.at(-1))
  const sales = Array.from({ length: SALES }, (_, at) => {
    const charged = at % ON_ACCOUNT === 0
    const customerId = charged ? `c${(at / ON_ACCOUNT) % ACCOUNTS}` : null
    const time = new Date(NOW - DAYS * DAY * (1 - at / SALES)).toISOString()
    const row = { ...(charged ? charge : cash), id: `s${at}`, number: `A-${at}`, customerId, at: time }
    // As it is read from a shop's file: rows made here by spreading would each have a hidden class of its own.
    return JSON.parse(JSON.stringify(row)) as ReceiptRow
  })
  return { ...start, sales }
}

/** The median of each after the first few, which are compiled and index the years. They take turns. */
function timesOf(...runs: ReadonlyArray<(round: number) => unknown>): number[] {
  const times = runs.map((): number[] => [])
  for (let round = 0; round < 2 * ROUNDS; round++) {
    for (const [at, run] of runs.entries()) {
      const start = performance.now()
      run(round)
      if (round >= ROUNDS) times[at]?.push(performance.now() - start)
    }
  }
  return times.map(median)
}

export function benchAccounts(): void {
  const years = shopOfYears()
  const at = new Date(NOW).toISOString()
  let state = years
  const [list = 0] = timesOf((round) => {
    // Something was sold since the last look.
    const sales = copyRows(state.sales as ReceiptRow[])
    sales.push({ ...(years.sales[0] as ReceiptRow), id: `n${round}` })
    state = { ...years, sales }
    receivablesReport(state, { at })
  })
  figure(`what ${ACCOUNTS} accounts owe, after three years`, `${list.toFixed(0)} ms`, 'at most 100 ms')
  let sold = years
  const sell = (method: string) => (round: number) => {
    sold = applyCommand(sold, sale(`c${round}`, method))
  }
  const [cash = 0, charged = 0] = timesOf(sell('cash'), sell('tab'))
  figure('a sale on account, beyond one in cash', `${(charged - cash).toFixed(1)} ms`, 'at most 10 ms')
}
