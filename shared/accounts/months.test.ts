/*
 * Plays random account commands on three tills and compares the ledger with sums kept by hand.
 * Each till applies a command to its own copy of the state first and queues it if accepted; now
 * and then it sends its queue to the server and takes over the server's state. The books change
 * only when the server accepts a command, so both sides count the same events. The seed fixes the
 * whole run.
 */
import { expect, test } from 'vitest'
import { applyCommand } from '../engine/apply.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { command, run, shop } from '../testing/shop.ts'
import { computeDues } from '../value/dues.ts'
import { receivableBalance, receivableBalances, receivableMoves } from '../value/ledger.ts'

/** Months of charges, refunds, settlements and transfers from three tills that often have no network. */

const tab = { id: 'tab', name: 'Tab', type: 'account' as const, active: true }
const ACCOUNTS = ['cust:budi', 'cust:sari', 'room', 'villa', 'agency']
const PRICE = 25_000
const TILLS = ['till-1', 'till-2', 'till-3']

/** Deterministic random numbers: a failing seed can be repeated. */
function dice(seed: number) {
  let state = seed
  const roll = () => {
    // Math.imul and `>>> 0` keep the state a whole number below 2 ** 32, so the division gives at
    // least 0 and less than 1, and pick never reads past the end of a list.
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0
    return state / 2 ** 32
  }
  return { roll, pick: <T>(list: readonly T[]) => list[Math.floor(roll() * list.length)] as T }
}

/** A command, and its expected effect on balances, computed independently of the ledger. */
interface Paper {
  command: Command
  counts(books: Map<string, number>): void
}

function months(seed: number): { server: State; books: Map<string, number> } {
  const { roll, pick } = dice(seed)
  const start = shop({
    customers: [
      { id: 'budi', name: 'Budi' },
      { id: 'sari', name: 'Sari' },
    ],
  })
  // Skips the two customer accounts, which are not opened by a command here.
  const opened = ACCOUNTS.slice(2).map((id) => command('account.open', { id, kind: 'folio', label: id }))
  let server = run({ ...start, paymentMethods: [...start.paymentMethods, tab] } as State, ...opened)
  const tills = TILLS.map((deviceId) => ({ deviceId, state: server, queue: [] as Paper[] }))
  const books = new Map<string, number>()
  const sold: Array<{ id: string; account: string; left: number }> = []
  let clock = Date.parse('2026-01-01T02:00:00Z')

  function write(deviceId: string): Paper {
    // Moves on by up to 8 hours, about 4 on average, so 400 steps cover some 67 days. The tills
    // share this clock, which also keeps their ids apart.
    clock += roll() * 8 * 3_600_000
    // Both picks can give the same account; a transfer between them is then refused and never
    // reaches the books.
    const [account, other, id] = [pick(ACCOUNTS), pick(ACCOUNTS), `p${clock}`]
    const more = { deviceId, at: new Date(clock).toISOString() }
    const add = (name: string, amount: number) => (now: Map<string, number>) =>
      void now.set(name, (now.get(name) ?? 0) + amount)
    const paper = (type: string, data: object, ...counts: Array<Paper['counts']>): Paper => {
      return { command: command(type, data as Command['data'], more), counts: (now) => counts.map((one) => one(now)) }
    }
    // At most 15,000, less than the PRICE of one item, so that single payments leave charges
    // partly paid.
    const amount = Math.ceil(roll() * 3) * 5_000
    const customerId = account.startsWith('cust:') ? account.slice(5) : null
    const dish = roll()
    if (dish < 0.45) {
      const quantity = Math.ceil(roll() * 3)
      sold.push({ id, account, left: quantity })
      const payment = { methodId: 'tab', amount: quantity * PRICE, ...(!customerId && { accountId: account }) }
      const data = { id, customerId, lines: [{ itemId: 'coffee', quantity }], payments: [payment] }
      return paper('sale.complete', data, add(account, quantity * PRICE))
    }
    const sale = pick(sold)
    // The list is shared by the tills, so the sale may come from another till. While it is empty,
    // pick gives undefined and the step becomes a settlement.
    if (dish < 0.55 && sale) {
      const data = { id, saleId: sale.id, lines: [{ lineId: 1, quantity: 1 }], reason: 'Cold' }
      return paper('sale.refund', data, add(sale.account, -PRICE))
    }
    if (dish < 0.8) {
      const data = { id, accountId: account, amount, payments: [{ methodId: 'cash', amount }] }
      return paper('account.settle', data, add(account, -amount))
    }
    if (dish < 0.95) {
      const data = { id, fromAccountId: account, toAccountId: other, amount, reason: 'Pays for them' }
      return paper('account.transfer', data, add(account, -amount), add(other, amount))
    }
    return paper('account.writeoff', { id, accountId: account, amount, reason: 'Left' }, add(account, -amount))
  }

  // The run needs applyCommand to leave its input unchanged: after a sync, tills hold the server's
  // own state object, and the loop below compares the old entries with the new ones.
  const accepts = (state: State, record: Command): State | null => {
    try {
      return applyCommand(state, record)
    } catch {
      return null
    }
  }
  for (let day = 0; day < 400; day++) {
    const till = pick(tills)
    const paper = write(till.deviceId)
    const next = accepts(till.state, paper.command)
    if (next) {
      till.state = next
      till.queue.push(paper)
    }
    // About one step in five ends with a sync, and only for the till that has just written.
    if (roll() > 0.2) continue
    for (const queued of till.queue) {
      const after = accepts(server, queued.command)
      // Refused if another till was faster.
      if (!after) continue
      // A refund reduces the debt of the account that took the charge over.
      for (const row of after.valueEntries?.slice(server.valueEntries?.length ?? 0) ?? []) {
        // Added on top of counts, which knows only the account of the sale. It has to run before
        // `server = after`, because the old length shows where the new entries begin.
        if ('undoes' in row) books.set(row.accountId, (books.get(row.accountId) ?? 0) + row.amount)
      }
      server = after
      queued.counts(books)
    }
    // Refused commands are dropped as well, and taking the server's state removes their effect
    // from the till.
    till.queue = []
    till.state = server
  }
  // Commands still queued are in neither the server nor the books, so the two remain comparable.
  return { server, books }
}

test.each([1, 2, 3, 4, 5, 6])(
  'account balances match independent sums after months at three offline tills (seed %i)',
  (seed) => {
    const { server, books } = months(seed)
    const owed = receivableBalances(server)
    for (const account of ACCOUNTS) {
      const balance = books.get(account) ?? 0
      // The account is part of both lists so that a failure shows which one is wrong.
      expect([account, owed.get(account) ?? 0, receivableBalance(server, account)]).toEqual([account, balance, balance])
      const { rows, credit } = computeDues(receivableMoves(server, account))
      const open = rows.reduce((total, row) => total + row.remaining, 0)
      // Charges still open, less unused credit, must give the balance: with nothing open and 5,000
      // in credit it is -5,000.
      expect([account, open - credit]).toEqual([account, balance])
      expect(rows.filter((row) => row.remaining < 0)).toEqual([])
    }
    // Guards against a run in which nearly everything is refused and the balances agree at 0.
    expect(server.sales.length).toBeGreaterThan(50)
  },
)
