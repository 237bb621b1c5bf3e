import { sumsBy } from '../../../shared/core/money.ts'
import type { Feature } from '../feature.ts'
import { parseAmount } from '../hand.ts'
import type { House } from '../house.ts'
import { PEOPLE } from '../shop.ts'

/** The daily summary must tell who removed dishes or took cash out of a drawer, and in whose shift. */

const DAY = '2026-03-02'
const NAMES = [...PEOPLE, 'owner'].join('|')
const PERSON_AND_SHIFT = new RegExp(`\\b(${NAMES})\\b(?: \\(authorised by \\w+\\))?(?: · (\\w+)’s shift)?`)

interface StaffAction {
  what: string
  amount: number
  by: string
  keeper?: string | undefined
}

/** Actions in the books, by the people who were at the tills. */
function* actualActions({ state, presences }: House): Generator<StaffAction> {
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
    const { by = '?' } =
      presences.findLast((presence) => presence.deviceId === deviceId && presence.from <= Date.parse(at)) ?? {}
    yield { what, amount, by, keeper: shifts.find(({ id }) => id === shiftId)?.staffId }
  }
}

/** Actions that the text of the summary lists. */
function* reportedActions(text: string): Generator<StaffAction> {
  let section = ''
  for (const line of text.split('\n')) {
    section = /^\*(.*)\*$/.exec(line)?.[1] ?? section
    const what = { 'Voids and comps': /^- Void/.test(line) && 'Void', 'Cash outs to justify': 'Cash out' }[section]
    const [, by = '?', keeper] = PERSON_AND_SHIFT.exec(line) ?? []
    if (what && line.startsWith('- '))
      yield { what, amount: parseAmount(/Rp\s[\d.]+/.exec(line)?.[0] ?? ''), by, keeper }
  }
}

/** Names the shift only if it is another person's. */
const describeAction = ({ what, by, keeper = by }: StaffAction) =>
  `${what}: ${by}${keeper === by ? '' : ` in the shift of ${keeper}`}`

export const dailySummary: Feature = {
  odds: 100,
  async *findFaults(house) {
    const { text } = await house.request(`GET /api/digest?storeId=main&day=${DAY}`)
    house.note(String(text))
    // Long sections end in a sum that names nobody.
    if (/^- and \d+ more \(/m.test(String(text))) return
    const [actual, reported] = [actualActions(house), reportedActions(String(text))].map((rows) =>
      sumsBy([...rows], (row) => [describeAction(row), row.amount]),
    )
    for (const description of new Set([...(actual?.keys() ?? []), ...(reported?.keys() ?? [])])) {
      const [actualAmount = 0, reportedAmount = 0] = [actual?.get(description), reported?.get(description)]
      if (actualAmount !== reportedAmount)
        yield {
          kind: 'who did it, in the summary',
          detail: `${description}: ${reportedAmount}, and not ${actualAmount}`,
        }
    }
  },
}
