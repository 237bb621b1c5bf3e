import type { PlainObject } from '../../shared/core/validate.ts'
import type { Done } from './doings.ts'
import { amountIn } from './hand.ts'
import { PEOPLE } from './shop.ts'

/** What people read afterwards of who took what off a bill or out of a drawer. */

const SECTIONS: Readonly<Record<string, string>> = {
  'Cash outs to justify': 'To justify',
  'Shares given back to guests': 'Share',
  'Payment methods corrected': 'Corrected',
}
const NAMES = [...PEOPLE, 'owner'].join('|')
const PERSON = `\\b(${NAMES})\\b`
const NAMED = new RegExp(`${PERSON}(?: \\(authorised by (\\w+)\\))?(?: · (\\w+)’s shift)?`)
const amountOf = (text: string) => amountIn(/Rp\s[\d.]+/.exec(text)?.[0] ?? '')

/** The daily summary, line by line. */
export function* inSummary(text: string): Generator<Done> {
  let section = ''
  for (const line of text.split('\n')) {
    section = /^\*(.*)\*$/.exec(line)?.[1] ?? section
    const what = section === 'Voids and comps' ? /\w+/.exec(line)?.[0] : SECTIONS[section]
    const [, by = '?', agreed, keeper] = NAMED.exec(line) ?? []
    if (what && line.startsWith('- ')) yield { what, amount: amountOf(line), by, agreed, keeper }
  }
}

/** What each of them did in the last seven days, and how often somebody agreed. */
export function* inWeek(text: string): Generator<Done> {
  for (const line of text.split('\n')) {
    const [, by = ''] = new RegExp(`^- (${NAMES}): `).exec(line) ?? []
    const did = by ? line.matchAll(/\d+ (void|comp)s? \(Rp\s([\d.]+)\)/g) : []
    for (const [sums, kind] of did) yield { what: kind === 'comp' ? 'Comp' : 'Void', amount: amountOf(sums), by }
    const [, times] = /^- (\d+) approvals? ·/.exec(line) ?? []
    if (times) yield { what: 'Agreed', amount: Number(times), by: '' }
  }
}

/** The tables of the office. */
export function* inOffice(report: PlainObject): Generator<Done> {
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
  // What a punch card holds for a dish, or everybody gets, is nobody's favour.
  const isFavour = (row: PlainObject) => !['comp', 'promotion'].includes(String(row.kind)) && row.reason !== 'Carnet'
  for (const row of rowsOf('given')) if (isFavour(row)) yield told('Discount', row)
  for (const row of rowsOf('cashOut')) yield told('Cash out', row)
  for (const row of rowsOf('refunds')) yield told('Refund', row, row.total)
  for (const row of rowsOf('sharesBack')) yield told('Share', row)
  for (const row of rowsOf('approvals'))
    yield { what: 'Agreed', amount: 1, by: String(row.requesterName), agreed: String(row.approverName) }
}

export const ON_PAPER = ['Void', 'Comp', 'Cash out', 'Corrected']
const VOIDS = /^(Voided sale|Lines removed|Tickets? deleted|Comp)s? .*\(\d+\)/

/** The paper of a shift that was counted: whom it doesn't name is its keeper. */
export function* onPaper(lines: readonly string[], keeper: string): Generator<Done> {
  for (const [at, line] of lines.entries()) {
    const amount = amountOf(line)
    // What was undone stands among the sales as well.
    const [, sum] = VOIDS.exec(line) ?? []
    if (sum && lines.slice(at + 1).some((other) => VOIDS.exec(other)?.[1] === sum)) continue
    if (sum) yield { what: sum === 'Comp' ? sum : 'Void', amount, by: keeper }
    const [, what, by = ''] = /^· (Void|Comp)s, of which by (\w+)/.exec(line) ?? []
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

/** Whom a receipt names as having let somebody sell or give back like that. */
export const approverOn = (receipt: string) => new RegExp(`Approved by (${NAMES})`).exec(receipt)?.[1]
