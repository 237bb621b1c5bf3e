/*
 * Checks that rows moved from memory to the shop's file still give the same answers. The long test
 * sends each command to two states, of which only one has its old rows unloaded, then opens the
 * file again and compares state and reports. The shorter ones check a balance after a corrected
 * payment, and the memory that stays in use. The store gets the state through a function that
 * reads the test's `state` variable, so each new state must be assigned to it before the store is
 * used again.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { DatabaseSync } from '@photostructure/sqlite'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { receivablesReport } from '../../shared/accounts/statement.ts'
import { longListParts } from '../../shared/core/long-list.ts'
import { inListOrder } from '../../shared/core/row-index.ts'
import { DAY_MS } from '../../shared/core/time.ts'
import { applyInPlace } from '../../shared/engine/apply.ts'
import { fiscalRecap } from '../../shared/plugins/l10n_id/recap.ts'
import { prepaidReport } from '../../shared/prepaid/report.ts'
import { salesBreakdown } from '../../shared/reports/breakdown.ts'
import { computeDigest } from '../../shared/reports/digest.ts'
import { report } from '../../shared/reports/summary.ts'
import { createSaleFinder, findCandidates } from '../../shared/sale/find-sales.ts'
import { createState } from '../../shared/setup/new-shop.ts'
import type { Command } from '../../shared/state/command.ts'
import { createAppendUndo, workingCopy } from '../../shared/state/copies.ts'
import type { State } from '../../shared/state/model.ts'
import { demandReport } from '../../shared/stock/demand.ts'
import { stockCard } from '../../shared/stock/stock-card.ts'
import { valuationAt } from '../../shared/stock/valuation.ts'
import { busyShop, dice, nextCommand } from '../../shared/testing/random-day.ts'
import { command, run, shop } from '../../shared/testing/shop.ts'
import { nextStep, type Till } from '../../shared/testing/table-day.ts'
import { accountBalance } from '../../shared/value/ledger.ts'
import { emptyLongLists } from '../long-lists.ts'
import { createWindow } from '../window.ts'
import { openStore } from './store.ts'

let folder = ''
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'old-'))
})
afterEach(() => rmSync(folder, { recursive: true }))
const path = () => join(folder, 'shop.db')

const START = Date.parse('2026-03-02T04:00:00.000Z')
const NO_DRAWER = { shiftId: 'none', cash: 0, card: 0, bank: 0 }
const STEPS = 1_200
/**
 * 180 days in 1200 steps makes 3.6 hours a step, so rows become old while the run goes on.
 */
const STEP = (180 * DAY_MS) / STEPS

/** Returns the next state, or the refusal. A refusal changes nothing. */
function stateOrRefusal(state: State, record: Command): State | string {
  // Must come before the command is applied: `applyInPlace` works on `state` itself, so a refusal
  // halfway may leave appended rows to take back.
  const undoAppends = createAppendUndo(state)
  try {
    // The same record goes to both states and to the store, so each state gets a copy and can't
    // share its objects with the other.
    return applyInPlace(state, structuredClone(record))
  } catch (error) {
    undoAppends()
    return (error as Error).message
  }
}

/** Ids of the receipts that contain a text. Old ones are found by their indexes. */
function searchSales(state: State, text: string): string[] {
  const candidates = [...findCandidates(state, text)].filter((row) => row !== undefined)
  const findMatches = createSaleFinder(state, { storeId: 'main', role: 'owner', actorId: '', text })
  // A state with old rows checks only the candidates, put in list order, while the one in memory
  // searches all sales. Equal results thus show that the indexes miss no receipt.
  return findMatches(longListParts(state.sales) ? inListOrder(state.sales, candidates) : state.sales).map(
    ({ id }) => id,
  )
}

/** All reports that people see. */
function allReports(state: State, now: number) {
  const at = new Date(now).toISOString()
  const day = (days: number) => new Date(now - days * DAY_MS).toISOString().slice(0, 10)
  const periods = [{}, { from: day(30) }, { from: day(120), to: day(100) }, { from: day(75), to: day(50) }]
  return {
    reports: periods.flatMap((period) => [report(state, period), salesBreakdown(state, period)]),
    stock: periods.map((period) => stockCard(state, { itemId: 'beans', ...period })),
    cards: periods.map((period) => stockCard(state, period)),
    worth: valuationAt(state, { asOf: day(90) }),
    demand: demandReport(state, { storeId: 'main', at }),
    digest: computeDigest(state, { storeId: 'main', day: day(80), rejected: [], closedMonths: [] }),
    tax: fiscalRecap(state, { storeId: 'main', month: day(80).slice(0, 7) }),
    owed: receivablesReport(state, { at }),
    prepaid: prepaidReport(state, { at }),
    found: ['1', '12', ...state.customers.map(({ name }) => name), 'villa', 'nobody'].map((text) =>
      searchSales(state, text),
    ),
    till: createWindow({ state, historyDays: 30, now: () => now })(),
  }
}

test.each([3, 15])(
  'a shop with old rows on disk gives the same answers and reports as one in memory (seed %i)',
  (seed) => {
    const draw = dice(seed)
    const shop = busyShop('average')
    const staff = [{ id: 'ana', name: 'Ana', role: 'cashier', active: true }]
    let memory = workingCopy({ ...shop, staff, shifts: shop.shifts.filter(({ storeId }) => storeId === 'annex') })
    let state = workingCopy(memory)
    let now = START
    const store = openStore(path())
    store.setMemorySource(() => ({ state, longLists: emptyLongLists(), catalogues: [], changes: 0, lastCommand: '' }))
    const till: Till = { deviceId: 'till-ana', actor: 'ana', drawer: NO_DRAWER, seen: memory }

    function applyToBoth(record: Command): void {
      // Both must accept a command, or refuse it with the same message. If only one refuses, a
      // text is compared with a state, and the test fails.
      const [one, other] = [stateOrRefusal(memory, record), stateOrRefusal(state, record)]
      if (typeof one === 'string' || typeof other === 'string') {
        expect(other).toBe(one)
        return
      }
      if (record.type === 'shift.open') till.drawer = { ...NO_DRAWER, shiftId: String(record.data.id) }
      till.seen = memory = one
      state = other
      store.append({ kind: 'command', command: record })
      // Unloads after about every fifth accepted command, with a minimum of 1 row, so that the
      // border between old and recent rows moves often during the run.
      if (draw.chance(0.2)) state = store.unloadOldRows(state, now, 1)
    }

    for (let step = 0; step < STEPS; step++) {
      now += STEP
      const at = new Date(now).toISOString()
      applyToBoth(draw.chance(0.5) ? nextCommand(memory, draw, at) : nextStep(till, draw, at))
    }
    // Without enough unloaded rows the comparisons below would prove nothing.
    for (const list of [state.sales, state.audit, state.stockMovements, state.kitchenOrders]) {
      expect(longListParts(list)?.past.length).toBeGreaterThan(list.length / 3)
    }
    // A months-old slip changes.
    const [slip] = state.kitchenOrders.filter(({ status }) => status === 'new')
    // A row that has left memory isn't edited in place: its new version is kept in `changed` of
    // the list's past rows, from which `write` puts it into the table.
    applyToBoth(command('kitchen.status', { id: slip?.id, status: 'preparing' }, { at: new Date(now).toISOString() }))
    expect(state.kitchenOrders.find(({ id }) => id === slip?.id)?.status).toBe('preparing')

    store.flush()
    store.close()
    // Simulates a new version of the lookup functions.
    const file = new DatabaseSync(path())
    // With nothing left in `found`, the reopened shop must compute the values of its old rows
    // again, or searches and reports would lack them.
    file.exec("update readings set version = 'older'; delete from found")
    file.close()
    const again = openStore(path())
    const opened = again.read()?.memory.state ?? createState()
    // The round trip through JSON makes plain arrays of lists that are partly on disk, and drops
    // undefined members, which stored JSON can't hold.
    expect(JSON.parse(JSON.stringify(opened))).toEqual(JSON.parse(JSON.stringify(memory)))
    expect(allReports(opened, now)).toEqual(allReports(memory, now))
    again.close()
  },
)

test('a corrected payment of an old receipt counts once in the customer’s balance', () => {
  const base = shop()
  const tab = { id: 'tab', name: 'Tab', type: 'account', active: true }
  const pay = (methodId: string, amount: number) => ({ methodId, amount })
  const coffee = (id: string, payments: object[], at = START, more = {}) =>
    command(
      'sale.complete',
      { id, lines: [{ itemId: 'coffee', quantity: 1 }], payments, ...more },
      { at: new Date(at).toISOString() },
    )
  const budi = { customerId: 'budi' }
  const start = {
    ...base,
    customers: [{ id: 'budi', name: 'Budi' }],
    paymentMethods: [...base.paymentMethods, tab],
  } as unknown as State
  // Leaves 15000 of sale `two` on the tab. With the 25000 of sale `one` the customer owes 40000;
  // counting the first payment as well would give 65000.
  const halfInCash = { saleId: 'two', reason: 'Half in cash', payments: [pay('tab', 15_000), pay('cash', 10_000)] }
  let state = workingCopy(
    run(
      start,
      coffee('zero', [pay('cash', 25_000)]),
      coffee('one', [pay('tab', 25_000)], START, budi),
      coffee('two', [pay('tab', 25_000)], START, budi),
      command('sale.repay', halfInCash),
    ),
  )
  for (let sale = 0; sale < 100; sale++) {
    state = applyInPlace(state, coffee(`sale-${sale}`, [pay('cash', 25_000)], START + sale * 600_000))
  }
  const store = openStore(path())
  store.setMemorySource(() => ({ state, longLists: emptyLongLists(), catalogues: [], changes: 0, lastCommand: '' }))
  store.append({ kind: 'shop', id: 'one' })
  // The 100 later sales span 16.5 hours, so 80 days after the start all 103 are old.
  store.unloadOldRows(state, START + 80 * DAY_MS, 1)
  store.close()
  const again = openStore(path())
  const opened = again.read()?.memory.state ?? createState()
  expect(longListParts(opened.sales)?.past).toHaveLength(103)
  // Asked three times, since an answer that adds to stored sums would grow with each call.
  expect([1, 2, 3].map(() => accountBalance(opened, 'budi'))).toEqual([40_000, 40_000, 40_000])
  again.close()
})

test('reading old rows from disk doesn’t keep them in memory', () => {
  // The flag acts on contexts made after it, so `gc` is taken from a new one.
  setFlagsFromString('--expose-gc')
  const collectGarbage: () => void = runInNewContext('gc')
  const usedMegabytes = () => {
    collectGarbage()
    return process.memoryUsage().heapUsed / 1e6
  }
  const at = new Date(START).toISOString()
  // Each row has a text of its own of 10000 characters, about 25 MB for 2500 rows, well above the
  // 15 MB that must become free.
  const addRow = (_: unknown, id: number) => ({ id: `${id}`, at, data: Buffer.alloc(10_000, 'x').toString() })
  // A function, so that no variable besides `state` keeps the full rows reachable once `state` is
  // replaced.
  const createFullState = () => ({ ...createState(), audit: Array.from({ length: 2_500 }, addRow) }) as unknown as State
  let state = createFullState()
  const store = openStore(path())
  store.setMemorySource(() => ({ state, longLists: emptyLongLists(), catalogues: [], changes: 0, lastCommand: '' }))
  store.append({ kind: 'shop', id: 'one' })
  const full = usedMegabytes()
  state = store.unloadOldRows(state, START + 80 * DAY_MS)
  expect(full - usedMegabytes()).toBeGreaterThan(15)
  for (let place = 0; place < state.audit.length; place++) expect(state.audit[place]?.id).toBe(`${place}`)
  // Each row was read in the loop above; if the list kept them, this difference would come close
  // to 0.
  expect(full - usedMegabytes()).toBeGreaterThan(15)
  store.close()
})
