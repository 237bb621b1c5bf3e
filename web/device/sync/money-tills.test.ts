/*
 * Drives the sync engines of three and later four tills against one server in memory, with
 * randomly picked actions. `counter` keeps separate books of each command that a till accepted,
 * whatever the server decides later. At the end the tills go online and sync until they agree.
 * Then each till's balances must equal the server's, and each drawer must hold what the books say.
 * One clock serves the tills and the server, and the seed decides the draws.
 */
import { expect, test } from 'vitest'
import { memoryJournal } from '../../../server/journal.ts'
import { createShopServer } from '../../../server/server.ts'
import { serverFetch } from '../../../server/test-fetch.ts'
import { shiftExpected } from '../../../shared/cash/expected.ts'
import { EngineError } from '../../../shared/core/errors.ts'
import { sum } from '../../../shared/core/money.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import type { State } from '../../../shared/state/model.ts'
import { buildCatalogSnapshot } from '../../../shared/state/snapshot.ts'
import { createMoneyBooks } from '../../../shared/testing/money-books.ts'
import { ACTIONS, FLOAT, moneyShop } from '../../../shared/testing/money-day.ts'
import { dice } from '../../../shared/testing/random-day.ts'
import { command } from '../../../shared/testing/shop.ts'
import { deposits } from '../../../shared/value/deposits.ts'
import { receivableBalances } from '../../../shared/value/ledger.ts'
import { prepaidLots } from '../../../shared/value/lots.ts'
import { receiptPrefix } from '../../../shared/wire/receipt-prefix.ts'
import { pendingRefunds, pendingRefusals } from '../refused/refused-money.ts'
import { openSyncingTill } from './fake-window.ts'

/**
 * Simulates weeks of payments of all kinds on three tills that are often offline. Halfway, a new till joins, which has
 * fewer days than the others.
 */

const TILLS = ['one', 'two', 'three']
const NEW_TILL = 'new'
const STEPS = 420
/** Payments whose command names the shift. */
const NAMES_SHIFT = [
  ...['sale.complete', 'sale.refund', 'sale.tip', 'ticket.pay', 'ticket.refundPayment'],
  ...['account.settle', 'account.unsettle', 'deposit.take', 'deposit.refund', 'engagement.cancel'],
]
const GIVES_BACK = ['sale.refund', 'account.unsettle']
const MINUTE = 60_000
/** Less than the simulated time. */
const DAYS_HELD = 4

/** Debts of the shop and of its customers. */
function balancesOf(state: State, at: string) {
  const left = new Map<string, number>()
  // An account may have several lots, so what remains is added up per account. Expired lots are
  // left out.
  for (const { account, remaining } of prepaidLots(state, { at }).filter(({ expired }) => !expired)) {
    left.set(account, (left.get(account) ?? 0) + remaining)
  }
  // Zero balances are dropped and the account lists sorted, since a till may have met the accounts
  // in another order or still know one that is settled.
  return {
    owed: [...receivableBalances(state)].filter(([, amount]) => amount).sort(),
    left: [...left].filter(([, amount]) => amount).sort(),
    deposits: deposits(state).flatMap(({ id, remaining }) => (remaining ? [[id, remaining]] : [])),
  }
}

test.each([2, 4, 5])(
  'tills that are often offline end with the same balances and drawers as the server (seed %i)',
  async (seed) => {
    const draw = dice(seed)
    const clock = { now: Date.parse('2026-03-02T01:00:00.000Z') }
    const iso = () => new Date(clock.now).toISOString()
    // The shop is set up for the fourth till from the start, although that one only signs in at
    // step 210.
    const firstState = () => ({
      ...moneyShop(seed, [...TILLS, NEW_TILL]),
      staff: [{ id: 'owner', name: 'Owner', role: 'owner', active: true }],
    })
    const quiet = { mail: () => undefined, historyDays: DAYS_HELD }
    const server = createShopServer({ journal: memoryJournal(), firstState, now: () => clock.now, ...quiet })
    const ownerKey = server.newOwnerKey()
    const counter = createMoneyBooks()

    // Each till signs in separately.
    const connection = () => serverFetch(() => server)
    const open = (id: string) => openSyncingTill(id, connection(), ownerKey, iso)
    const tills = await Promise.all(TILLS.map(open))

    for (let step = 0; step < STEPS; step++) {
      if (step === STEPS / 2) {
        tills.push(await open(NEW_TILL))
        expect(tills.at(-1)?.till.envelope?.state.history).toMatchObject({ begins: true, partial: true })
      }
      clock.now += (1 + draw.below(60)) * MINUTE
      const { id, till, engine } = draw.pick(tills)
      const event = draw.below(10)
      // Event 0 redraws the connection and then goes on to sync like events 1 and 2, so a sync is
      // also tried while the till is offline.
      if (event === 0) till.offline = draw.chance(0.6)
      if (event < 3) await engine.sync(false)
      if (event < 3 || !till.envelope) continue
      const { state, catalogVersion } = till.envelope
      try {
        const [type = '', data = {}] = draw.pick(ACTIONS)(state, draw, iso()) ?? []
        // Excludes commands that close shifts or change payments, and refunds without amounts.
        const isTold = !GIVES_BACK.includes(type) || 'payments' in data
        if (!type || type.startsWith('shift.') || type === 'sale.repay' || !isTold) continue
        const isSale = type === 'sale.complete'
        // Each shift goes by the id of its till here. The number is only a placeholder: queueing a
        // sale with a receipt prefix writes the real one into the command.
        const more = { ...(NAMES_SHIFT.includes(type) && { shiftId: id }), ...(isSale && { number: 'A-1' }) }
        const record = command(type, { ...data, ...more }, { id: `${id}-${step}`, at: iso(), deviceId: id })
        const made = { ...record, ...(isSale && { catalogVersion }) } as ClientCommand
        const asSale = { snapshot: buildCatalogSnapshot(state), receiptPrefix: receiptPrefix(till.envelope) }
        await engine.enqueue(made, isSale ? asSale : {})
        // `state` was read before the command was queued and `till.envelope` is read again after
        // it, so the books get the state on both sides. A refused command throws earlier and isn't
        // counted.
        counter.recordCommand(made, state, till.envelope.state)
      } catch (error) {
        // A random action may break a rule of the shop, which just ends this step. Other errors
        // fail the test.
        if (!(error instanceof EngineError)) throw error
      }
    }
    for (const { till } of tills) till.offline = false
    // Several rounds, since tills adapt to each other's changes and send that too.
    for (let round = 0; round < 4; round++) for (const { engine } of tills) await engine.sync(false)

    const { state } = server.shop
    const refused = tills.flatMap(({ till }) => till.envelope?.rejected ?? [])
    // Without some refusals, the drawers below would be compared without the case that is hardest
    // to get right.
    expect(refused.length).toBeGreaterThan(2)
    for (const { till } of tills) {
      const own = till.envelope?.state as State
      expect(balancesOf(own, iso())).toEqual(balancesOf(state, iso()))
    }
    for (const shift of state.shifts) {
      const where = { shiftId: shift.id }
      // Cash of a refused command lies in the drawer but isn't booked in the shift. If the server
      // refuses a cash sale of 20,000, the books include it and `shiftExpected` doesn't, so the
      // list of refusals has to supply the 20,000.
      const uncounted = sum([pendingRefusals(refused, where), pendingRefunds(refused, where)], ({ cash }) => cash)
      // The shift's id stands on both sides so that a failure shows which drawer is off.
      expect([shift.id, FLOAT + counter.expectedAmount(shift.id, 'cash')]).toEqual([
        shift.id,
        shiftExpected(state, shift) + uncounted,
      ])
    }
  },
)
