/*
 * Simulates three tills that sell, spend and refund prepaid value on their own copy of the state,
 * and sync with a server now and then. A command is tried on the till first and queued if
 * accepted; at a sync the queue is replayed on the server in order. Only what the server accepts
 * reaches the books, which add up plain amounts so that a caller can compare them with the
 * server's balances.
 */
import { applyCommand } from '../engine/apply.ts'
import { valueExpireCommand } from '../prepaid/expire.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { cardAccount, cardRef } from '../value/cards.ts'
import { prepaidLots } from '../value/lots.ts'
import { dice } from './random-day.ts'
import { command, run } from './shop.ts'
import { balancePayment, giftCardLine, passLine, refundLines, sell, studio } from './studio.ts'

/** Random months on three tills that are often offline: prepaid value is spent once, refunded once, or expires. */

export const CUSTOMERS = ['sari', 'budi']
export const CARDS = ['A', 'B', 'C', 'D'].map((name) => cardRef(`GIFTCARD${name}`))
const DAY_MS = 86_400_000
const CLASS_PRICE = 50_000
/**
 * A pass costs 95,000 and holds 10 uses, so one use is worth 9,500.
 */
export const PASS_USE = 9_500

/** Expected balances by account, computed without the lots. */
type Books = Map<string, number>
/**
 * `expected` is what the books change by if the server accepts the command. Uses of a pass are
 * kept under the account's name followed by ` uses`, apart from its money.
 */
interface DrawnCommand {
  command: Command
  expected: ReadonlyArray<[account: string, amount: number]>
}

export function prepaidMonths(seed: number): { server: State; books: Books } {
  const { below, pick } = dice(seed)
  const roll = () => below(1_000_000) / 1_000_000
  let server = run(studio())
  const tills = ['one', 'two', 'three'].map((deviceId) => ({ deviceId, state: server, queue: [] as DrawnCommand[] }))
  const books: Books = new Map()
  const paidSales: Array<{ id: string; refunded: DrawnCommand['expected'] }> = []
  const valueSales: string[] = []
  let clock = Date.parse('2026-01-01T02:00:00Z')
  const now = () => new Date(clock).toISOString()

  function drawCommand(deviceId: string): DrawnCommand {
    const customerId = pick(CUSTOMERS)
    const code = pick(CARDS)
    const id = `p${clock}`
    const customerAccount = `cust:${customerId}`
    const cardAccountId = cardAccount(code)
    const options = { id, customerId, deviceId, at: now() }
    // A roll of 0.3 gives 2 × 10,000 = 20,000. The most is 40,000, so a class of 50,000 always
    // leaves some cash to pay.
    const amount = Math.ceil(roll() * 4) * 10_000
    // One roll picks the kind by rising limits, so the order of the checks matters. If a kind has
    // nothing to act on, the roll falls through to the next ones: 0.27 without a value sale tries
    // a class refund, then a pass use, then a card payment.
    const kind = roll()
    if (kind < 0.1) {
      const expiresAt = roll() < 0.5 ? new Date(clock + roll() * 40 * DAY_MS).toISOString() : null
      const data = { id, customerId, amount, expiresAt, payments: [{ methodId: 'cash', amount }] }
      return { command: command('prepaid.issue', data, { deviceId, at: now() }), expected: [[customerAccount, amount]] }
    }
    // Noted before any till has accepted the sale, so a later refund may name a sale that a till
    // or the server doesn't have.
    if (kind < 0.26) valueSales.push(id)
    if (kind < 0.16)
      return {
        command: sell([giftCardLine(amount * 4, code)], amount * 4, options),
        expected: [[cardAccountId, amount * 4]],
      }
    if (kind < 0.26) return { command: sell(['pass'], 95_000, options), expected: [[`${customerAccount} uses`, 10]] }
    const [sale, valueSale] = [pick(paidSales), pick(valueSales)]
    if (kind < 0.29 && valueSale) {
      // Nothing is expected yet, because the amount depends on what is left on the lot when the
      // server handles the refund.
      return { command: { ...refundLines(valueSale, [[1, 1]], { id }), at: now(), deviceId }, expected: [] }
    }
    // Sales stay in the list after a refund, so the same one can be refunded again from another
    // till. Only accepted refunds are booked.
    if (kind < 0.4 && sale) {
      return { command: { ...refundLines(sale.id, [[1, 1]], { id }), at: now(), deviceId }, expected: sale.refunded }
    }
    // The till chooses the lot from its own state: another till may have used it up.
    const lotId = prepaidLots(tills.find((till) => till.deviceId === deviceId)?.state ?? server, {
      account: customerAccount,
    }).find(({ remainingUnits = 0 }) => remainingUnits > 0)?.lotId
    if (kind < 0.65 && lotId) {
      paidSales.push({ id, refunded: [[`${customerAccount} uses`, 1]] })
      return {
        command: sell([passLine('class', { redeem: { lotId } })], [], options),
        expected: [[`${customerAccount} uses`, -1]],
      }
    }
    const [account, payment] =
      kind < 0.8 ? [cardAccountId, balancePayment(amount, { code })] : [customerAccount, balancePayment(amount)]
    const rest = CLASS_PRICE - amount
    const payments = [payment, ...(rest ? [{ methodId: 'cash', amount: rest }] : [])]
    paidSales.push({ id, refunded: [[account, amount]] })
    return { command: sell(['class'], payments, options), expected: [[account, -amount]] }
  }

  // Any error counts as a refusal and leaves the caller's state as it was.
  const tryApply = (state: State, record: Command): State | null => {
    try {
      return applyCommand(state, record)
    } catch {
      return null
    }
  }
  const addToBooks = (account: string, amount: number) => void books.set(account, (books.get(account) ?? 0) + amount)
  for (let step = 0; step < 500; step++) {
    clock += Math.ceil(roll() * 8 * 3_600_000)
    const till = pick(tills)
    const drawn = drawCommand(till.deviceId)
    const next = tryApply(till.state, drawn.command)
    if (next) {
      till.state = next
      till.queue.push(drawn)
    }
    if (roll() > 0.15) continue
    for (const queued of till.queue) {
      // The server may refuse what the till accepted, if another till synced first and used up the
      // value. Such a command is dropped and never booked.
      const after = tryApply(server, queued.command)
      if (!after) continue
      server = after
      for (const [account, amount] of queued.expected) addToBooks(account, amount)
      // The remaining value of a refunded card is known only after the refund.
      const last = server.sales.at(-1)
      // The id must match, since a command that adds no sale leaves an earlier refund as the last
      // row, which would then be booked twice.
      for (const { account, lotAmount, units } of (last?.type === 'REFUND' &&
        last.id === queued.command.data.id &&
        last.valueLines) ||
        []) {
        if (units === undefined) addToBooks(account, -lotAmount)
        else addToBooks(`${account} uses`, -units)
      }
    }
    // Runs after the queue, so value spent offline is taken off before the rest expires.
    const expired = tryApply(server, valueExpireCommand(now().slice(0, 10), now()))
    const expiry = expired?.valueReceipts?.at(-1)
    if (expired && expiry?.type === 'PREPAID_EXPIRE') {
      server = expired
      // Money that expires leaves its own account. For a lot of uses, its amount goes to
      // `residual` and the count of uses in the books stays.
      for (const lot of expiry.lots) addToBooks(lot.units === undefined ? lot.account : 'residual', -lot.amount)
    }
    till.queue = []
    till.state = server
  }
  // Commands still queued on a till are in neither result, so the two stay comparable.
  return { server, books }
}
