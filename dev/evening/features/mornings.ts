import type { Shift } from '../../../shared/cash/rows.ts'
import { sumsBy } from '../../../shared/core/money.ts'
import type { PlainObject } from '../../../shared/core/validate.ts'
import type { Fault } from '../books.ts'
import type { Cashier } from '../cashier.ts'
import { allDone, type Done } from '../doings.ts'
import type { Feature } from '../feature.ts'
import { words } from '../hand.ts'
import type { House } from '../house.ts'
import { PEOPLE } from '../shop.ts'

/** The owner reads next morning who took what off a bill or out of a drawer, who let them, and in whose shift. */

const DAY = '2026-03-02'

/** Each is named only where it is another person. */
const who = ({ by, agreed, keeper }: Done) =>
  [by, agreed && agreed !== by && `let by ${agreed}`, keeper && keeper !== by && `in the shift of ${keeper}`]
    .filter(Boolean)
    .join(', ')

const SECTIONS: Readonly<Record<string, string>> = {
  'Cash outs to justify': 'To justify',
  'Shares given back to guests': 'Share',
  'Payment methods corrected': 'Corrected',
}
const NAMES = [...PEOPLE, 'owner'].join('|')
const PERSON = `\\b(${NAMES})\\b`
const APPROVED = new RegExp(`Approved by (${NAMES})`)
const NAMED = new RegExp(`${PERSON}(?: \\(authorised by (\\w+)\\))?(?: · (\\w+)’s shift)?`)
const amountOf = (text: string) => Number(/Rp\s([\d.]+)/.exec(text)?.[1]?.replaceAll('.', ''))

/** The daily summary, line by line. */
function* inSummary(text: string): Generator<Done> {
  let section = ''
  for (const line of text.split('\n')) {
    section = /^\*(.*)\*$/.exec(line)?.[1] ?? section
    const what = section === 'Voids and comps' ? /\w+/.exec(line)?.[0] : SECTIONS[section]
    const [, by = '?', agreed, keeper] = NAMED.exec(line) ?? []
    if (what && line.startsWith('- ')) yield { what, amount: amountOf(line), by, agreed, keeper }
  }
}

/** What each of them did in the last seven days, and how often somebody agreed. */
function* inWeek(text: string): Generator<Done> {
  for (const line of text.split('\n')) {
    const [, by = ''] = new RegExp(`^- (${NAMES}): `).exec(line) ?? []
    const did = by ? line.matchAll(/\d+ (void|comp)s? \(Rp\s([\d.]+)\)/g) : []
    for (const [sums, kind] of did) yield { what: kind === 'comp' ? 'Comp' : 'Void', amount: amountOf(sums), by }
    const [, times] = /^- (\d+) approvals? ·/.exec(line) ?? []
    if (times) yield { what: 'Agreed', amount: Number(times), by: '' }
  }
}

/** The tables of the office. */
function* inOffice(report: PlainObject): Generator<Done> {
  const rowsOf = (key: string): PlainObject[] => {
    const table = report[key] as PlainObject | PlainObject[]
    return Array.isArray(table) ? table : (table.rows as PlainObject[])
  }
  const told = (what: string, row: PlainObject, amount = row.amount) => ({
    what,
    amount: Number(amount),
    by: String(row.staffName),
  })
  for (const row of rowsOf('voids')) yield told(row.type === 'comp' ? 'Comp' : 'Void', row)
  for (const row of rowsOf('given')) if (row.kind !== 'comp') yield told('Discount', row)
  for (const row of rowsOf('cashOut')) yield told('Cash out', row)
  for (const row of rowsOf('refunds')) yield told('Refund', row, row.total)
  for (const row of rowsOf('sharesBack')) yield told('Share', row)
  for (const row of rowsOf('approvals'))
    yield { what: 'Agreed', amount: 1, by: String(row.requesterName), agreed: String(row.approverName) }
}

const ON_PAPER = ['Void', 'Comp', 'Cash out', 'Corrected']
const VOIDS = /^(Voided sale|Lines removed|Tickets? deleted|Comp)s? .*\(\d+\)/

/** The paper of a shift that was counted: whom it doesn't name is its keeper. */
function* onPaper(lines: readonly string[], keeper: string): Generator<Done> {
  for (const line of lines) {
    const amount = amountOf(line)
    const [, sum] = VOIDS.exec(line) ?? []
    if (sum) yield { what: sum === 'Comp' ? sum : 'Void', amount, by: keeper }
    const [, what, by = ''] = /^· (Void|Comp) by (\w+)/.exec(line) ?? []
    // It is part of the sum above.
    if (what)
      yield* [
        { what, amount, by },
        { what, amount: -amount, by: keeper },
      ]
    const [, asked, agreed] = new RegExp(`^· .* ${PERSON} · .* · by (\\w+)`).exec(line) ?? []
    if (asked) yield { what: 'Agreed', amount: 1, by: asked, agreed }
    const moved = { '−': 'Cash out', '#': 'Corrected' }[line.charAt(0)]
    if (moved) yield { what: moved, amount, by: NAMED.exec(line)?.[1] ?? keeper }
  }
}

/** A receipt names who let somebody sell or give back like that. */
async function* onReceipts({ state }: House, manager: Cashier, all: readonly Done[]): AsyncGenerator<Fault> {
  const { leave, goTo, tap, read } = manager
  await leave()
  await goTo('sales')
  for (const { id, at } of state().sales) {
    const { by, agreed } = all.find((row) => row.what === 'Receipt' && row.at === at) ?? {}
    if (!(await tap(`[data-action="receipt"][data-id="${id}"]`))) continue
    const [, named] = APPROVED.exec(read('.receipt-paper')) ?? []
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

/** The manager opens the paper of each shift that was counted. */
async function* papers({ state }: House, manager: Cashier): AsyncGenerator<[shift: Shift, lines: string[]]> {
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
    const { voids = [] } = house.state()
    for (const { itemId, deviceId, from, by } of house.shop.isCalm ? house.lost : []) {
      const isTold = voids.some(
        (row) =>
          row.deviceId === deviceId && Date.parse(row.at) >= from && row.lines.some((line) => line.itemId === itemId),
      )
      if (!isTold) yield { kind: 'who did it, nowhere', detail: `${by} took ${itemId} off a table` }
    }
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
