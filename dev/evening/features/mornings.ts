import type { Shift } from '../../../shared/cash/rows.ts'
import { sumsBy } from '../../../shared/core/money.ts'
import type { Fault } from '../books.ts'
import type { Cashier } from '../cashier.ts'
import { allDone, type Done } from '../doings.ts'
import type { Feature } from '../feature.ts'
import { words } from '../hand.ts'
import type { House } from '../house.ts'
import { approverOn, inOffice, inSummary, inWeek, ON_PAPER, onPaper } from '../papers.ts'

/** The owner reads next morning who took what off a bill or out of a drawer, who let them, and in whose shift. */

const DAY = '2026-03-02'

/** Each is named only where it is another person. */
const who = ({ by, agreed, keeper }: Done) =>
  [by, agreed && agreed !== by && `let by ${agreed}`, keeper && keeper !== by && `in the shift of ${keeper}`]
    .filter(Boolean)
    .join(', ')

/** A receipt names who let somebody sell or give back like that. */
async function* onReceipts({ state }: House, manager: Cashier, all: readonly Done[]): AsyncGenerator<Fault> {
  const { leave, goTo, tap, read } = manager
  await leave()
  await goTo('sales')
  for (const { id, at } of state().sales) {
    const { by, agreed } = all.find((row) => row.what === 'Receipt' && row.at === at) ?? {}
    if (!(await tap(`[data-action="receipt"][data-id="${id}"]`))) continue
    const named = approverOn(read('.receipt-paper'))
    if (named ? named !== (agreed ?? by) : agreed)
      yield { kind: 'who did it, on the receipt', detail: `${id} by ${by}: ${named}, and not ${agreed}` }
    await leave()
  }
}

/** Such a paper names nobody but who did it, or who let them. */
const briefly = (row: Done): Done => ({
  ...row,
  agreed: row.what === 'Agreed' ? row.agreed : undefined,
  keeper: undefined,
})

/** Where a paper names somebody else, twice, or nobody. */
function* differs(paper: string, were: readonly Done[], are: Iterable<Done>): Generator<Fault> {
  const sums = [were, [...are]].map((rows) => sumsBy(rows, (row) => [`${row.what}: ${who(row)}`, row.amount]))
  for (const what of new Set(sums.flatMap((rows) => [...rows.keys()]))) {
    const [was = 0, is = 0] = sums.map((rows) => rows.get(what))
    if (was !== is) yield { kind: `who did it, in the ${paper}`, detail: `${what}: ${is}, and not ${was}` }
  }
}

/** Where no network failed, whatever somebody took off a table is written down, at its price. */
function* untold({ shop, lost, state }: House): Generator<Fault> {
  for (const { itemId, costs, deviceId, from, by } of shop.isCalm ? lost : []) {
    const rows = state().voids?.filter((row) => row.deviceId === deviceId && Date.parse(row.at) >= from) ?? []
    const lines = rows.flatMap((row) => row.lines.filter((line) => line.itemId === itemId))
    const isTold = lines.some(({ amount, quantity }) => costs === undefined || amount === costs * quantity)
    if (!isTold)
      yield { kind: 'who did it, nowhere', detail: `${by} took ${itemId} off a table: ${JSON.stringify(lines)}` }
  }
}

/** The manager opens the paper of each shift that was counted. */
export async function* papers({ state }: House, manager: Cashier): AsyncGenerator<[shift: Shift, lines: string[]]> {
  const { leave, goTo, tap, page } = manager
  await leave()
  await goTo('shifts')
  for (const shift of state().shifts.filter(({ closedAt }) => closedAt)) {
    await tap(`[data-action="shift-detail"][data-id="${shift.id}"]`)
    const rows = [...page().document.querySelectorAll('.z-report .receipt-row')]
    yield [shift, rows.map((row) => [...row.children].map(words).join(' '))]
    await leave()
  }
}

export const mornings: Feature = {
  odds: 100,
  opens({ state }) {
    state.settings.receiptLanguage = 'en'
  },
  async *reads(house, manager): AsyncGenerator<Fault> {
    yield* untold(house)
    const all = [...allDone(house.doings, house.state())]
    const only = (...kinds: string[]) => all.filter(({ what }) => kinds.includes(what))
    const { text } = await house.ask(`GET /api/digest?storeId=main&day=${DAY}`)
    house.note(String(text))
    yield* differs('summary', only('Void', 'Comp', 'To justify', 'Share', 'Corrected'), inSummary(String(text)))
    const times = only('Agreed').map((row) => ({ ...row, by: '', agreed: '' }))
    yield* differs('week', [...only('Void', 'Comp'), ...times].map(briefly), inWeek(String(text)))
    const report = await house.ask('GET /api/reports?kind=breakdown&storeId=main')
    const tabled = only('Void', 'Comp', 'Discount', 'Cash out', 'Refund', 'Share', 'Agreed')
    yield* differs('office', tabled.map(briefly), inOffice(report))
    yield* onReceipts(house, manager, all)
    for await (const [{ id, staffId }, lines] of papers(house, manager)) {
      house.note(`The paper of ${staffId}: ${lines.join(' | ')}`)
      const own = only(...ON_PAPER, 'Agreed').filter(({ shiftId }) => shiftId === id)
      yield* differs('shift', own.map(briefly), onPaper(lines, staffId))
    }
  },
}
