import type { Shift } from '../../../shared/cash/rows.ts'
import { sum, sumsBy } from '../../../shared/core/money.ts'
import { effectivePayments, moved } from '../../../shared/receipts/records.ts'
import type { Fault } from '../books.ts'
import type { Cashier } from '../cashier.ts'
import { allDone, type Done } from '../doings.ts'
import type { Feature } from '../feature.ts'
import { amountIn, signedIn, words } from '../hand.ts'
import type { House } from '../house.ts'
import { approverOn, inOffice, inSummary, inWeek, ON_PAPER, onPaper } from '../papers.ts'
import { byWay } from './files.ts'

/** The owner reads next morning who took what off a bill or out of a drawer, who let them, and in whose shift. */

const DAY = '2026-03-02'

/** Each is named only where it is another person. */
const who = ({ by, agreed, keeper }: Done) =>
  [by, agreed && agreed !== by && `let by ${agreed}`, keeper && keeper !== by && `in the shift of ${keeper}`]
    .filter(Boolean)
    .join(', ')

/** A receipt names who let somebody sell or give back like that, and what was paid. */
async function* onReceipts({ state }: House, manager: Cashier, all: readonly Done[]): AsyncGenerator<Fault> {
  const { leave, goTo, tap, read } = manager
  await leave()
  await goTo('sales')
  for (const sale of state().sales) {
    const { id, at } = sale
    const { by, agreed } = all.find((row) => row.what === 'Receipt' && row.at === at) ?? {}
    if (!(await tap(`[data-action="receipt"][data-id="${id}"]`))) continue
    const paper = read('.receipt-paper')
    const told = amountIn(/TOTAL PAID ?(Rp [\d.]+)/.exec(paper)?.[1] ?? '')
    const paid = sum(effectivePayments(state(), sale), (row) => moved(row) - (row.tip ?? 0))
    if (told && told !== paid) yield { kind: 'a wrong receipt', detail: `${id}: ${told}, and not ${paid}` }
    const named = approverOn(paper)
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

/** The summary names what came by each way, and what the staff were left. */
function* ofMoney(house: House, text: string): Generator<Fault> {
  const state = house.state()
  const undone = new Set(state.sales.flatMap((row) => (row.type === 'REFUND' && row.void ? row.originalSaleId : [])))
  const rows = state.sales.flatMap((sale) => {
    const isUndone = undone.has(sale.type === 'SALE' ? sale.id : sale.originalSaleId)
    return effectivePayments(state, sale).map((row) => ({ ...row, isUndone, sign: sale.type === 'SALE' ? 1 : -1 }))
  })
  const [, list = ''] = /\*Payments\*\n((?:- .*\n)*)/.exec(text) ?? []
  const told = [...list.matchAll(/- (.*): (.*)/g)].map(([, name = '', sum = '']): [string, number] => [
    name,
    signedIn(sum),
  ])
  // Of what was undone it tells nothing, a card that was sold is no revenue, and fees are told with their payment.
  const others = rows.map(({ name, sign, isUndone, amount, value = 0, surcharge = 0 }): [string, number] => [
    name,
    sign * (isUndone ? amount : value - surcharge),
  ])
  yield* byWay(house, 'summary of payments', [...told, ...others])
  const sums = {
    Tips: sum(rows, ({ sign, tip = 0 }) => sign * tip),
    'Net sales':
      sum(told, ([, amount]) => amount) -
      sum(rows, ({ sign, isUndone, surcharge = 0 }) => (isUndone ? 0 : sign * surcharge)),
  }
  for (const [what, was] of Object.entries(sums)) {
    const is = amountIn(new RegExp(`^${what}.*: (.*)`, 'm').exec(text)?.[1] ?? '')
    if (is !== was) yield { kind: `${what} are off in the summary`, detail: `${is}, and not ${was}` }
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
    yield* ofMoney(house, String(text))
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
