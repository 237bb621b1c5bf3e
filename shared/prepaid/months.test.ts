/*
 * Compares three views of the same generated trade: the lots derived from the state, the totals of
 * the report, and books that the generator returns beside the state. The report's flows must add
 * up to what the lots still hold, and each account must agree with its entry in the books.
 */
import { expect, test } from 'vitest'
import { sum } from '../core/money.ts'
import { CARDS, CUSTOMERS, PASS_USE, prepaidMonths } from '../testing/prepaid-months.ts'
import { cardAccount } from '../value/cards.ts'
import { receivableBalance } from '../value/ledger.ts'
import { prepaidLots } from '../value/lots.ts'
import { prepaidReport } from './report.ts'

test.each([1, 2, 3, 4, 5, 6])(
  'prepaid balances match independent sums after months of sales, refunds and expiry (seed %i)',
  (seed) => {
    const { server, books } = prepaidMonths(seed)
    const lots = prepaidLots(server)
    // The report leaves out moves after `at`, so this has to lie after the last generated one.
    const { totals } = prepaidReport(server, { at: '2027-01-01T00:00:00.000Z' })
    // Corrections carry their own sign, so they are added. The figures that are subtracted are
    // positive amounts.
    const moved = totals.issued + totals.returned + totals.adjusted - totals.consumed
    const left = moved - totals.refunded - totals.expired - totals.residual
    expect(left).toBe(sum(lots, ({ remaining }) => remaining))
    expect(
      lots.filter(({ remaining, remainingUnits = 0, units = 0 }) => {
        return remaining < 0 || remainingUnits < 0 || remainingUnits > units
      }),
    ).toEqual([])

    const used = server.sales.flatMap(({ payments }) => payments).filter(({ type }) => type === 'prepaid')
    expect(used.length).toBeGreaterThan(50)
    const byCard = ({ account }: { account?: string }) => account?.startsWith('card:')
    expect(used.filter((row) => byCard(row) && row.overdraft)).toEqual([])
    for (const account of [...CUSTOMERS.map((id) => `cust:${id}`), ...CARDS.map(cardAccount)]) {
      const own = lots.filter((lot) => lot.account === account)
      // A lot with uses counts by its uses, at PASS_USE each, and would count twice if its money
      // were added here.
      const balance = sum(own, (lot) => (lot.units === undefined ? lot.remaining : 0))
      const uses = sum(own, (lot) => lot.remainingUnits)
      // What nobody had any more is owed: so many rupiah, and so many uses.
      const owed = receivableBalance(server, account)
      // The account is part of the compared pair, so that a failure shows whose books differ.
      expect([account, balance + PASS_USE * uses - owed]).toEqual([
        account,
        (books.get(account) ?? 0) + PASS_USE * (books.get(`${account} uses`) ?? 0),
      ])
    }
  },
)
