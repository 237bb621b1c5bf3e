import { sumsBy } from '../../../shared/core/money.ts'
import type { Feature } from '../feature.ts'
import { amountIn } from '../hand.ts'
import type { House } from '../house.ts'
import { PEOPLE } from '../shop.ts'

/** The owner reads next morning who took what off a table or out of a drawer, and in whose shift. */

const DAY = '2026-03-02'
const NAMES = [...PEOPLE, 'owner'].join('|')
const NAMED = new RegExp(`\\b(${NAMES})\\b(?: \\(authorised by \\w+\\))?(?: · (\\w+)’s shift)?`)

interface Done {
  what: string
  amount: number
  by: string
  keeper?: string | undefined
}

/** As the books have it, by those who were there. */
function* done({ state, doings }: House): Generator<Done> {
  const { voids = [], sales, cashMovements, shifts } = state()
  const rows = [
    ...voids.map((row) => ({ ...row, what: 'Void' })),
    ...sales.flatMap((row) => (row.type === 'REFUND' && row.void ? { ...row, what: 'Void', amount: row.total } : [])),
    // What guests got back needs no slip. Of the others, the summary names no shift.
    ...cashMovements.flatMap((row) =>
      row.type === 'out' && !row.moneyId ? { ...row, what: 'Cash out', shiftId: null } : [],
    ),
  ]
  for (const { what, amount, at, deviceId, shiftId } of rows) {
    const { by = '?' } = doings.findLast((one) => one.deviceId === deviceId && one.from <= Date.parse(at)) ?? {}
    yield { what, amount, by, keeper: shifts.find(({ id }) => id === shiftId)?.staffId }
  }
}

/** As the daily summary says it, line by line. */
function* told(text: string): Generator<Done> {
  let section = ''
  for (const line of text.split('\n')) {
    section = /^\*(.*)\*$/.exec(line)?.[1] ?? section
    const what = { 'Voids and comps': /^- Void/.test(line) && 'Void', 'Cash outs to justify': 'Cash out' }[section]
    const [, by = '?', keeper] = NAMED.exec(line) ?? []
    if (what && line.startsWith('- ')) yield { what, amount: amountIn(/Rp\s[\d.]+/.exec(line)?.[0] ?? ''), by, keeper }
  }
}

/** The shift is named only where it is another person's. */
const inWords = ({ what, by, keeper = by }: Done) =>
  `${what}: ${by}${keeper === by ? '' : ` in the shift of ${keeper}`}`

export const mornings: Feature = {
  odds: 100,
  async *reads(house) {
    const { text } = await house.ask(`GET /api/digest?storeId=main&day=${DAY}`)
    house.note(String(text))
    const [were, are] = [done(house), told(String(text))].map((rows) =>
      sumsBy([...rows], (row) => [inWords(row), row.amount]),
    )
    for (const what of new Set([...(were?.keys() ?? []), ...(are?.keys() ?? [])])) {
      const [was = 0, is = 0] = [were?.get(what), are?.get(what)]
      if (was !== is) yield { kind: 'who did it, in the summary', detail: `${what}: ${is}, and not ${was}` }
    }
  },
}
