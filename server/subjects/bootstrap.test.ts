/*
 * Checks the views that createView cuts from a shop's state for each kind of caller. One test
 * plays random commands and keeps every caller up to date by differences alone, then compares the
 * result with a view built from scratch and with balances from the full state. The others replay
 * short histories of debts whose amounts and due dates can be worked out by hand. All of them move
 * the test clock themselves and record commands dated by it, so the order of clock changes and
 * records matters.
 */
import { expect, test } from 'vitest'
import { EngineError } from '../../shared/core/errors.ts'
import { applyDiff, diffJson } from '../../shared/core/json-diff.ts'
import { addDays } from '../../shared/core/time.ts'
import type { Command } from '../../shared/state/command.ts'
import type { State } from '../../shared/state/model.ts'
import { busyShop, type Dice, dice, nextCommand } from '../../shared/testing/random-day.ts'
import { command, item } from '../../shared/testing/shop.ts'
import { customerAccountId } from '../../shared/value/account.ts'
import { accountDuesOf, totalOwed } from '../../shared/value/dues.ts'
import { receivableBalance } from '../../shared/value/ledger.ts'
import { prepaidBalance } from '../../shared/value/lots.ts'
import type { Principal } from '../../shared/wire/principal.ts'
import { createTestShop } from '../testing.ts'
import { createWindow } from '../window.ts'
import { createView } from './bootstrap.ts'

/**
 * Steps of one hour over 50 days make 1,200 rounds per seed.
 */
const DAYS = 50
const STEP_MS = 3_600_000

/** The order of sums depends on when late sales arrived. */
function sortLists(value: unknown): unknown {
  // Entries are sorted inside before they become text, so order is ignored at every depth: ['b',
  // 'a'] and ['a', 'b'] come out alike. Duplicates stay, so an entry counted twice still shows up
  // as a difference.
  if (value === null || typeof value !== 'object') return value
  if (Array.isArray(value)) return value.map((entry) => JSON.stringify(sortLists(entry))).sort()
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, sortLists(member)]))
}

/**
 * The round trip through JSON drops undefined members, as sending would. Only history may differ
 * in order; every other list must match entry by entry.
 */
const asSent = (view: State) => ({ ...JSON.parse(JSON.stringify(view)), history: sortLists(view.history) })

const TILLS = ['main', 'annex'].map((storeId) => ({ storeId, shiftId: `shift-${storeId}` }))

/** Changes of debts, held money and customers, and approvals whose shop follows from other rows. */
function nextChange(state: State, draw: Dice, at: string): Command {
  // Needs at least one sale in the state, since two of the changes read the picked sale directly.
  const till = draw.pick(TILLS)
  const customerId = draw.pick(['budi', 'citra'])
  // The cast lets incomplete data through on purpose of the callers below, and more comes last so
  // that it can replace the deviceId, as the ticket saved from 'phone' does.
  const change = (type: string, data: object, more = {}) =>
    command(type, data as never, { at, deviceId: `till-${till.storeId}`, ...more })
  const cash = (amount: number) => [{ methodId: 'cash', amount }]
  const sold = draw.pick(state.sales)
  const lines = [{ id: 1, itemId: 'cake', quantity: 1 }]
  const ticket = state.tickets[0]
  // Deposit, lot and ticket may all be absent early in a run. The command then carries undefined
  // ids, and the test loop tolerates it if the engine refuses.
  const deposit = draw.pick(state.valueReceipts?.filter((row) => row.type === 'DEPOSIT') ?? [])
  const lot = state.valueReceipts?.findLast((row) => row.type === 'PREPAID_ISSUE' && row.account === 'cust:budi')
  const approval = { staffId: 'mia', actions: ['void'] }
  const cake = { ...till, customerId, lines: [{ itemId: 'cake', quantity: 1 }] }
  // The list holds functions, so only the drawn change is built.
  return draw.pick([
    () => change('deposit.take', { ...till, customerId, amount: 30_000, payments: cash(30_000) }),
    () =>
      change('sale.complete', {
        ...cake,
        customerId: deposit?.customerId,
        payments: [{ methodId: 'value:deposit', amount: 5_000, depositId: deposit?.id }, ...cash(100_000)],
      }),
    () => change('prepaid.issue', { ...till, customerId, amount: 50_000, payments: cash(50_000) }),
    () =>
      change('sale.complete', { ...cake, payments: [{ methodId: 'value:prepaid', amount: 5_000 }, ...cash(100_000)] }),
    () => change('prepaid.adjust', { customerId: 'budi', lotId: lot?.id, amount: -1_000, reason: 'Typing error' }),
    () => change('account.settle', { ...till, customerId, amount: 9_000, payments: cash(9_000) }),
    () => change('sale.setCustomer', { saleId: sold.id, customerId }),
    () =>
      change('sale.repay', { saleId: sold.id, reason: 'Wrong', payments: [{ methodId: 'tab', amount: sold.total }] }),
    () =>
      change('ticket.save', { id: at, name: 'Table', storeId: till.storeId, lines }, { approval, deviceId: 'phone' }),
    () =>
      change('ticket.delete', {
        id: ticket?.id,
        expectedRevision: ticket?.revision,
        voidReason: { reasonId: null, reason: 'Left', note: '' },
      }),
  ])()
}

/** Members of one shop also know what customers owe and hold in all shops. */
const balancesOf = (state: State, at: string) =>
  ['budi', 'citra'].map((id) => {
    const account = customerAccountId(id)
    // Debt and prepaid money are computed from whatever state is passed in, so a caller's partial
    // state can be held against the full one.
    return [receivableBalance(state, account), prepaidBalance(state, account, at)]
  })

const MIA = { id: 'mia', name: 'Mia', role: 'manager', storeIds: ['annex'], active: true }

/**
 * The test uses these very objects as Map keys, so each caller must stay the same object
 * throughout a run.
 */
const CALLERS: readonly Principal[] = [
  { kind: 'device', deviceId: 'till-1', storeId: 'main' },
  { kind: 'device', deviceId: 'till-2', storeId: 'annex' },
  { kind: 'owner' },
  { kind: 'staff', staffId: 'mia' },
]

test.each([1, 2])('downloading only changes leads to the same state as a full download (seed %i)', (seed) => {
  const draw = dice(seed)
  // Seed 1 plays the 'average' shop and seed 2 the 'standard' one.
  const start = busyShop(seed % 2 ? 'average' : 'standard')
  const { shop, clock } = createTestShop({ ...start, staff: [...start.staff, MIA] })
  const createAnswers = () => createView(shop(), createWindow(shop()))
  // This one lives through the whole run and can carry things over from earlier answers. The
  // comparison below calls createAnswers again for one that has seen nothing before.
  const viewFor = createAnswers()
  /** What the server keeps of each caller's last answer, and what the caller made of it. */
  const lastAnswers = new Map<Principal, { view: State; held: State }>()
  for (let step = 0; step < (DAYS * 86_400_000) / STEP_MS; step++) {
    clock.now += STEP_MS
    // Some commands arrive days late.
    const at = new Date(clock.now - (draw.chance(0.05) ? draw.below(40) * 24 * STEP_MS : 0)).toISOString()
    try {
      const next = shop().state.sales.length && draw.chance(0.3) ? nextChange : nextCommand
      shop().record({ kind: 'command', command: next(shop().state, draw, at) })
    } catch (error) {
      // A refusal by the engine is expected from random commands. Anything else is a real failure
      // and must end the test.
      if (!(error instanceof EngineError)) throw error
    }
    const caller = CALLERS[step % CALLERS.length] as Principal
    // Asked at every step, even when nothing is compared, so that the long-lived view is used
    // between changes.
    const view = viewFor(caller, 30)
    // 29 shares no factor with the four callers, so comparisons go round them all: steps 0, 29, 58
    // and 87 reach callers 0, 1, 2 and 3. A run makes 42 comparisons.
    if (step % 29 !== 0) continue
    const last = lastAnswers.get(caller)
    // JSON has no undefined, so an empty change stands in when there is no difference.
    const changes = JSON.stringify(diffJson(last?.view, view) ?? { in: {} })
    // Applied to what the caller built itself, not to the server's last view, so an error in one
    // difference would carry on into later comparisons. Parsing the text also keeps held from
    // sharing objects with view.
    const held = applyDiff(last?.held, JSON.parse(changes)) as State
    lastAnswers.set(caller, { view, held })
    expect(asSent(held)).toEqual(asSent(createAnswers()(caller, 30)))
    expect(balancesOf(held, at)).toEqual(balancesOf(shop().state, at))
  }
  // Guards against a run that passes only because nearly every command was refused.
  expect(shop().state.sales.length).toBeGreaterThan(100)
})

test('a new debt isn’t confused with a refunded one of the same amount', () => {
  const { shop, clock } = createTestShop(busyShop('standard'))
  const viewFor = createView(shop(), createWindow(shop()))
  // Both debts are 3,526, so only the sale tells them apart.
  const sell = (id: string, methodId: string) =>
    command('sale.complete', {
      id,
      customerId: 'budi',
      lines: [{ itemId: 'water', quantity: 1 }],
      payments: [{ methodId, amount: 3_526 }],
    })
  const refund = command('sale.refund', { saleId: 'old', lines: [{ lineId: 1, quantity: 1 }], reason: 'Warm' })
  // Each round records one change and one card sale, with 40 days after each, so 80 days pass
  // before the view is read.
  const oldDebts = [sell('old', 'tab'), refund, sell('new', 'tab')].map((change, index) => {
    for (const record of [change, sell(`paid-${index}`, 'card')]) {
      // The commands were built before the loop, so their time is set here from the moving clock.
      shop().record({ kind: 'command', command: { ...record, at: new Date(clock.now).toISOString() } })
      clock.now += 40 * 86_400_000
    }
    return viewFor({ kind: 'owner' }, 30).history?.carryDues?.['cust:budi']?.map(({ saleId }) => saleId)
  })
  // The debt of 'old' is carried, vanishes with its refund, and then only 'new' remains. The same
  // viewFor answers all three times, so a leftover from the first round would show.
  expect(oldDebts).toEqual([['old'], undefined, ['new']])
})

test('a customer’s debt is correct if a refund is dated before its sale', () => {
  const { shop, clock } = createTestShop({
    ...busyShop('standard'),
    items: [item('hat', 25_000, { categoryId: 'retail' })],
  })
  // The default is evaluated at each call, so it follows the clock.
  const record = (type: string, data: object, at = clock.now) =>
    shop().record({ kind: 'command', command: command(type, data as never, { at: new Date(at).toISOString() }) })
  const sell = (id: string, quantity: number) => {
    const payments = [{ methodId: 'tab', amount: quantity * 25_000 }]
    record('sale.complete', { id, customerId: 'budi', lines: [{ itemId: 'hat', quantity }], payments })
  }
  const refund = (saleId: string, quantity: number, at?: number) =>
    record('sale.refund', { saleId, lines: [{ lineId: 1, quantity }], reason: 'Torn' }, at)
  const start = clock.now
  sell('old', 2)
  clock.now += 40 * 86_400_000
  sell('new', 4)
  // Dated 40 days before the sale it refunds, though recorded after it.
  refund('new', 3, start)
  refund('old', 1)
  const view = createView(shop(), createWindow(shop()))({ kind: 'owner' }, 30)
  // Two hats and four hats make 150,000. Refunding three and one takes off 100,000, which leaves
  // one hat of each sale, or 50,000.
  expect(totalOwed(accountDuesOf(view, 'cust:budi'))).toBe(50_000)
})

test('old charges to a room get new due dates if the store changes its payment terms', () => {
  const { shop, clock } = createTestShop({ ...busyShop('standard'), staff: [MIA] })
  const viewFor = createView(shop(), createWindow(shop()))
  const record = (type: string, data: object, more = {}) => {
    const at = new Date(clock.now).toISOString()
    shop().record({ kind: 'command', command: command(type, data as never, { at, ...more }) })
  }
  const sell = (payment: object) =>
    record('sale.complete', { lines: [{ itemId: 'water', quantity: 1 }], payments: [{ ...payment, amount: 3_526 }] })
  const to = new Date(clock.now + 60 * 86_400_000).toISOString()
  // The room's end, 60 days ahead, is the due date expected until the store sets terms.
  record('account.open', { id: 'room', kind: 'folio', label: 'Room', to })
  sell({ methodId: 'tab', accountId: 'room' })
  clock.now += 40 * 86_400_000
  sell({ methodId: 'card' })
  // Every caller must see the same date, the till and the manager of the other shop included.
  const dueDates = () => CALLERS.map((caller) => viewFor(caller, 30).history?.carryDues?.room?.[0]?.dueAt)
  expect(dueDates()).toEqual(CALLERS.map(() => to))
  record('entity.upsert', { id: 'main', accountTermsDays: 90 }, { entity: 'stores' })
  // Only the store has changed, not the sale. The debt now falls due 90 days after its sale
  // instead of on day 60, so a date remembered by viewFor would fail here.
  expect(dueDates()).toEqual(CALLERS.map(() => addDays(String(shop().state.sales[0]?.at), 90)))
})
