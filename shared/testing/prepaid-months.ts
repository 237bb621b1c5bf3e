import { applyCommand } from '../engine/apply.ts'
import { valueExpireCommand } from '../prepaid/expire.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { cardAccount, cardRef } from '../value/cards.ts'
import { prepaidLots } from '../value/lots.ts'
import { dice } from './random-day.ts'
import { command, run } from './shop.ts'
import { byBalance, giftCard, giveBack, sell, studio, withPass } from './studio.ts'

/** Months on three tills that often have no network: what was sold ahead is spent once, given back once, or runs out. */

export const CUSTOMERS = ['sari', 'budi']
export const CARDS = ['A', 'B', 'C', 'D'].map((name) => cardRef(`GIFTCARD${name}`))
const DAY = 86_400_000
const CLASS = 50_000
export const PASS_USE = 9_500

/** What people did, told without a look at the lots. */
type Books = Map<string, number>
interface Paper {
  command: Command
  counts: ReadonlyArray<[account: string, amount: number]>
}

export function prepaidMonths(seed: number): { server: State; books: Books } {
  const { below, pick } = dice(seed)
  const roll = () => below(1_000_000) / 1_000_000
  let server = run(studio())
  const tills = ['one', 'two', 'three'].map((deviceId) => ({ deviceId, state: server, queue: [] as Paper[] }))
  const books: Books = new Map()
  const paid: Array<{ id: string; back: Paper['counts'] }> = []
  const valueSales: string[] = []
  let clock = Date.parse('2026-01-01T02:00:00Z')
  const now = () => new Date(clock).toISOString()

  function write(deviceId: string): Paper {
    const [customerId, code, id] = [pick(CUSTOMERS), pick(CARDS), `p${clock}`]
    const [own, card, more] = [`cust:${customerId}`, cardAccount(code), { id, customerId, deviceId, at: now() }]
    const amount = Math.ceil(roll() * 4) * 10_000
    const kind = roll()
    if (kind < 0.1) {
      const expiresAt = roll() < 0.5 ? new Date(clock + roll() * 40 * DAY).toISOString() : null
      const data = { id, customerId, amount, expiresAt, payments: [{ methodId: 'cash', amount }] }
      return { command: command('prepaid.issue', data, { deviceId, at: now() }), counts: [[own, amount]] }
    }
    if (kind < 0.26) valueSales.push(id)
    if (kind < 0.16)
      return { command: sell([giftCard(amount * 4, code)], amount * 4, more), counts: [[card, amount * 4]] }
    if (kind < 0.26) return { command: sell(['pass'], 95_000, more), counts: [[`${own} uses`, 10]] }
    const [sale, valueSale] = [pick(paid), pick(valueSales)]
    if (kind < 0.29 && valueSale) {
      return { command: { ...giveBack(valueSale, [[1, 1]], { id }), at: now(), deviceId }, counts: [] }
    }
    if (kind < 0.4 && sale) {
      return { command: { ...giveBack(sale.id, [[1, 1]], { id }), at: now(), deviceId }, counts: sale.back }
    }
    // A till names the card that it sees: another one may have used it up.
    const lotId = prepaidLots(tills.find((till) => till.deviceId === deviceId)?.state ?? server, { account: own }).find(
      ({ remainingUnits = 0 }) => remainingUnits > 0,
    )?.lotId
    if (kind < 0.65 && lotId) {
      paid.push({ id, back: [[`${own} uses`, 1]] })
      return { command: sell([withPass('class', { redeem: { lotId } })], [], more), counts: [[`${own} uses`, -1]] }
    }
    const [account, payment] = kind < 0.8 ? [card, byBalance(amount, { code })] : [own, byBalance(amount)]
    const rest = CLASS - amount
    const payments = [payment, ...(rest ? [{ methodId: 'cash', amount: rest }] : [])]
    paid.push({ id, back: [[account, amount]] })
    return { command: sell(['class'], payments, more), counts: [[account, -amount]] }
  }

  const accepts = (state: State, record: Command): State | null => {
    try {
      return applyCommand(state, record)
    } catch {
      return null
    }
  }
  const count = (account: string, amount: number) => void books.set(account, (books.get(account) ?? 0) + amount)
  for (let step = 0; step < 500; step++) {
    clock += Math.ceil(roll() * 8 * 3_600_000)
    const till = pick(tills)
    const paper = write(till.deviceId)
    const next = accepts(till.state, paper.command)
    if (next) {
      till.state = next
      till.queue.push(paper)
    }
    if (roll() > 0.15) continue
    for (const queued of till.queue) {
      const after = accepts(server, queued.command)
      if (!after) continue
      server = after
      for (const [account, amount] of queued.counts) count(account, amount)
      // What is left of value that was sold is known only when it goes back.
      const last = server.sales.at(-1)
      for (const { account, lotAmount, units } of (last?.type === 'REFUND' &&
        last.id === queued.command.data.id &&
        last.valueLines) ||
        []) {
        if (units === undefined) count(account, -lotAmount)
        else count(`${account} uses`, -units)
      }
    }
    const night = accepts(server, valueExpireCommand(now().slice(0, 10), now()))
    const gone = night?.valueReceipts?.at(-1)
    if (night && gone?.type === 'PREPAID_EXPIRE') {
      server = night
      for (const lot of gone.lots) count(lot.units === undefined ? lot.account : 'residual', -lot.amount)
    }
    till.queue = []
    till.state = server
  }
  return { server, books }
}
