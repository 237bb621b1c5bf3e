/*
 * Checks that putting months-old rows away in files changes neither what commands do nor what
 * reports tell. The long test runs the same commands on two states, one whole in memory and one
 * passed through close after each accepted command, and compares both again after a reopening. The
 * others cover a failed write, grants carried over several starts, and files that are stale,
 * damaged or cut short. Each test has a temporary folder of its own.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { receivablesAnswer } from '../../shared/accounts/statement.ts'
import { partsOf } from '../../shared/core/long-list.ts'
import { rowsWith } from '../../shared/core/row-index.ts'
import { DAY_MS } from '../../shared/core/time.ts'
import { growState } from '../../shared/engine/apply.ts'
import { createState } from '../../shared/engine/state.ts'
import { fiscalRecap } from '../../shared/plugins/l10n_id/recap.ts'
import { prepaidReport } from '../../shared/prepaid/report.ts'
import { salesBreakdown } from '../../shared/reports/breakdown.ts'
import { computeDigest } from '../../shared/reports/digest.ts'
import { report } from '../../shared/reports/summary.ts'
import type { Command } from '../../shared/state/command.ts'
import { growthOf, workingCopy } from '../../shared/state/copies.ts'
import type { State } from '../../shared/state/model.ts'
import { demandReport } from '../../shared/stock/demand.ts'
import { stockCard } from '../../shared/stock/stock-card.ts'
import { valuationAt } from '../../shared/stock/valuation.ts'
import { busyShop, dice, nextCommand } from '../../shared/testing/random-day.ts'
import { command } from '../../shared/testing/shop.ts'
import { nextStep, type Till } from '../../shared/testing/table-day.ts'
import { keptState } from './kept-state.ts'
import { readingVersions } from './looked-for.ts'
import { divided, oldRows } from './old-rows.ts'
import { createWindow } from './window.ts'

let folder = ''
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'old-'))
})
afterEach(() => rmSync(folder, { recursive: true }))
/**
 * A function, because folder gets its value only before each test.
 */
const path = () => join(folder, 'shop.jsonl')

const VERSIONS = readingVersions()
const START = Date.parse('2026-03-02T04:00:00.000Z')
const NO_DRAWER = { shiftId: 'none', cash: 0, card: 0, bank: 0 }
const STEPS = 1_200
/**
 * 180 days in 1,200 steps move the clock 3.6 hours at a time, enough for the periods in told to
 * reach months back.
 */
const STEP = (180 * DAY_MS) / STEPS

/** The state after a command, or why it is refused; a refusal leaves nothing behind. */
function applied(state: State, record: Command): State | string {
  // Has to be taken before growState runs, since takeBack must undo whatever a command added
  // before it was refused.
  const takeBack = growthOf(state)
  try {
    // Both states get the same record; without the copy they could share its objects, and a change
    // in one would show in the other.
    return growState(state, structuredClone(record))
  } catch (error) {
    takeBack()
    return (error as Error).message
  }
}

/** What people are told of a shop. */
function told(state: State, now: number) {
  const at = new Date(now).toISOString()
  const day = (days: number) => new Date(now - days * DAY_MS).toISOString().slice(0, 10)
  // At the end of the run, 2026-08-29, these are the whole history, 30 July onwards, 1 to 21 May,
  // and 15 June to 10 July. The last two lie wholly in the past.
  const periods = [{}, { from: day(30) }, { from: day(120), to: day(100) }, { from: day(75), to: day(50) }]
  return {
    reports: periods.flatMap((period) => [report(state, period), salesBreakdown(state, period)]),
    stock: periods.map((period) => stockCard(state, { itemId: 'beans', ...period })),
    cards: periods.map((period) => stockCard(state, period)),
    worth: valuationAt(state, { asOf: day(90) }),
    demand: demandReport(state, { storeId: 'main', at }),
    digest: computeDigest(state, { storeId: 'main', day: day(80), rejected: [], closedMonths: [] }),
    tax: fiscalRecap(state, { storeId: 'main', month: day(80).slice(0, 7) }),
    owed: receivablesAnswer(state, { at }),
    prepaid: prepaidReport(state, { at }),
    till: createWindow({ state, historyDays: 30, now: () => now })(),
  }
}

test('a shop whose old rows stand in files does and tells what it did with them in memory', () => {
  const draw = dice(3)
  const shop = busyShop('average')
  const staff = [{ id: 'ana', name: 'Ana', role: 'cashier', active: true }]
  // Only the shifts of annex stay, as the till starts with NO_DRAWER and gets a shift id once a
  // shift.open command goes through.
  let memory = workingCopy({ ...shop, staff, shifts: shop.shifts.filter(({ storeId }) => storeId === 'annex') })
  let state = workingCopy(memory)
  let now = START
  const old = oldRows(path(), VERSIONS, () => undefined)
  const till: Till = { deviceId: 'till-ana', actor: 'ana', drawer: NO_DRAWER, seen: memory }

  // Runs one command on both states. If either refuses, the other must refuse with the same
  // message; a refusal on one side alone fails, as a state is never equal to a text. Otherwise
  // both move on, and only the second has its old rows put away.
  function both(record: Command): void {
    const [one, other] = [applied(memory, record), applied(state, record)]
    if (typeof one === 'string' || typeof other === 'string') {
      expect(other).toBe(one)
      return
    }
    if (record.type === 'shift.open') till.drawer = { ...NO_DRAWER, shiftId: String(record.data.id) }
    till.seen = memory = one
    state = old.close(other, now, 1)
  }

  for (let step = 0; step < STEPS; step++) {
    now += STEP
    const at = new Date(now).toISOString()
    // Commands are drawn from memory and from the till, which sees memory too, so a mistake in the
    // other state shows as a difference and can't steer the run.
    both(draw.chance(0.5) ? nextCommand(memory, draw, at) : nextStep(till, draw, at))
  }
  // Without this the test could pass with every row still in memory. A list that isn't divided
  // gives undefined here and fails as well.
  for (const list of [state.sales, state.audit, state.stockMovements, state.kitchenOrders]) {
    expect(partsOf(list)?.past.length).toBeGreaterThan(list.length / 3)
  }
  // A slip of months ago changes after all.
  const [slip] = state.kitchenOrders.filter(({ status }) => status === 'new')
  // If no slip were new, the id would be undefined and the next check would fail, so this step
  // can't pass by doing nothing.
  both(command('kitchen.status', { id: slip?.id, status: 'preparing' }, { at: new Date(now).toISOString() }))
  expect(state.kitchenOrders.find(({ id }) => id === slip?.id)?.status).toBe('preparing')

  // The next start, with another version of the program.
  const { recent, ...rest } = divided(state)
  // The round trip through JSON leaves only what can be written down, as a later start would find
  // it.
  const known = JSON.parse(JSON.stringify(old.known(state)))
  const opened = { ...rest.state, ...oldRows(path(), VERSIONS, () => undefined, known).lists(recent) } as State
  expect(JSON.parse(JSON.stringify(opened))).toEqual(JSON.parse(JSON.stringify(memory)))
  // Here the reports run on the reopened state, whose old rows come by way of the new oldRows and
  // not from objects the first one still holds.
  expect(told(opened, now)).toEqual(told(memory, now))

  // Somebody cleared them away: the shop is made from its journal then, and not without them.
  rmSync(join(folder, known.folder), { recursive: true })
  // Missing files must throw; a shop opened without its old rows would give reports that look
  // right and are too low.
  expect(() => oldRows(path(), VERSIONS, () => undefined, known).lists(recent)).toThrow('ENOENT')
})

/**
 * One row a day, with the end left out: rows(0, 200) makes r0 to r199, and rows(200, 400) goes on
 * from there. All share one shift, so a search by shift must find every one.
 */
const rows = (from: number, to: number) =>
  Array.from({ length: to - from }, (_, index) => {
    const at = new Date(START + (from + index) * DAY_MS).toISOString()
    return { id: `r${from + index}`, at, shiftId: 'one' }
  }) as never[]
/**
 * The youngest row of these tests, r2999, is 2,001 days old by then, so age keeps none of them in
 * memory.
 */
const LATER = START + 5_000 * DAY_MS

test('each row counts once in a state from before it was put away, and where the disk was full', () => {
  const old = oldRows(path(), VERSIONS, () => undefined, { folder: 'old', lists: {} })
  const failed = vi.spyOn(console, 'error').mockReturnValue()
  // A folder under the name of the audit file makes writing that list fail, as a full disk would,
  // while sales can still be put away.
  const inTheWay = join(folder, 'old', 'audit.jsonl')
  mkdirSync(inTheWay, { recursive: true })
  const first = old.close({ ...createState(), sales: rows(0, 200), audit: rows(0, 200) }, LATER, 1)
  expect(failed).toHaveBeenCalledOnce()
  rmSync(inTheWay, { recursive: true })
  first.sales.push(...rows(200, 400))
  const second = old.close(first, LATER, 1)
  // After the second close, first still holds rows 200 to 399 itself although they have been put
  // away too. It must count 400 and not 600, both by length and by shift.
  for (const { sales, audit } of [first, second]) {
    expect([sales.length, rowsWith(sales, 'shiftId', 'one').length, audit.length]).toEqual([400, 400, 200])
  }
  // The audit rows that failed the first time stayed in the state, so the second close puts all
  // 200 away.
  expect([second.sales, second.audit].map((list) => partsOf(list)?.past.length)).toEqual([400, 200])
})

test('a PIN that was typed long ago still proves a sale after starts at which nobody asked for it', () => {
  const memory = { state: createState(), rows: [], catalogues: [], changes: 0, lastCommand: '' }
  const mark = { bytes: 0, line: 0, after: '' }
  const first = keptState(path(), 'one')
  for (let count = 0; count < 2_000; count++) first.grants.set(`g${count}`, { kind: 'grant', hash: `${count}` })
  first.write(memory, mark)
  // Two starts in a row read and write without asking for any grant, so write has to carry over
  // what nobody looked at.
  for (const kept of [keptState(path(), 'one'), keptState(path(), 'one')]) {
    kept.read()
    kept.write(memory, mark)
  }
  const last = keptState(path(), 'one')
  last.read()
  expect(last.grants.get('g7')).toEqual({ kind: 'grant', hash: '7' })
})

test('a shop that is made from its journal again takes nothing from the files of before', () => {
  const [mark, memory] = [
    { bytes: 0, line: 0, after: '' },
    { rows: [], catalogues: [], photos: [], changes: 0, lastCommand: '' },
  ]
  const made = () => ({ ...createState(), sales: rows(0, 3_000) })
  // Forgets what was kept before, then puts away freshly made rows and tells how many sales the
  // state has.
  const keep = (kept = keptState(path(), 'one')) => {
    kept.forget()
    const state = kept.close(made(), LATER)
    kept.write({ ...memory, state }, mark)
    return state.sales.length
  }
  // Looks for the folder at each call, since keep may have put the rows in another one meanwhile.
  const file = () => join(folder, readdirSync(folder).find((name) => name.includes('.old-')) ?? '', 'sales.jsonl')
  keep()
  const before = keptState(path(), 'one')
  expect(before.read()?.memory.state.sales).toHaveLength(3_000)
  // This one has already read 3,000 rows from the files. If forget left them in place, the count
  // would come to 6,000.
  expect(keep(before)).toBe(3_000)

  // A server that met a damaged row goes on until it is started again.
  writeFileSync(file(), '\0', { flag: 'r+' })
  // One byte at the start was overwritten and the length is unchanged, so read still succeeds and
  // the damage shows only when the first sale is fetched.
  const damaged = keptState(path(), 'one')
  const state = damaged.read()?.memory.state ?? made()
  expect(() => state.sales[0]).toThrow('Nothing is lost')
  // Writing after the damage was met must not make the files look whole: the next read gives null,
  // which calls for the journal.
  damaged.write({ ...memory, state }, mark)
  expect(keptState(path(), 'one').read()).toBeNull()

  // So does a copy of the folder that lacks the last of them.
  keep()
  // 3,000 rows take far more than 5,000 bytes, so this cuts off the end, and read must notice
  // without fetching a row.
  truncateSync(file(), 5_000)
  expect(keptState(path(), 'one').read()).toBeNull()
})
