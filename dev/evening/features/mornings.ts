import { sumsBy } from '../../../shared/core/money.ts'
import type { Fault } from '../books.ts'
import type { Feature } from '../feature.ts'
import type { House } from '../house.ts'
import { PEOPLE } from '../shop.ts'

/** The owner reads next morning who took what off a bill or out of a drawer, who let them, and in whose shift. */

const DAY = '2026-03-02'

/** By whom, who let them, and the keeper of the shift: each only where it is another person. */
const who = (by = '?', agreed = '', keeper = '') =>
  [by, agreed && agreed !== by && `let by ${agreed}`, keeper && keeper !== by && `in the shift of ${keeper}`]
    .filter(Boolean)
    .join(', ')

type Told = readonly [what: string, amount: number]

interface Row {
  at: string
  deviceId: string
  shiftId?: string | null
}

/** As people noted it. */
function* done({ doings, state }: House): Generator<Told> {
  const { shifts, voids = [], sales, cashMovements, ticketPayments = [], paymentCorrections = [] } = state()
  function by({ at, deviceId, shiftId }: Row): string {
    const doing = doings.findLast((one) => one.deviceId === deviceId && one.from <= Date.parse(at))
    return who(doing?.by, doing?.agreed, shifts.find(({ id }) => id === shiftId)?.staffId)
  }
  for (const row of voids) yield [`Void: ${by(row)}`, row.amount]
  for (const row of sales) {
    if (row.type === 'REFUND' && row.void) yield [`Void: ${by(row)}`, row.total]
    const comps = row.type === 'SALE' && row.ticketDiscountDetail?.comp ? row.ticketDiscount : 0
    if (comps) yield [`Comp: ${by(row)}`, comps]
  }
  for (const row of cashMovements) if (row.type === 'out' && !row.moneyId) yield [`Cash out: ${by(row)}`, row.amount]
  for (const row of ticketPayments) if (row.kind === 'refund') yield [`Share: ${by(row)}`, row.amount + (row.tip ?? 0)]
  for (const row of paymentCorrections) yield [`Corrected: ${by(row)}`, row.total]
}

const SECTIONS: Readonly<Record<string, string>> = {
  'Cash outs to justify': 'Cash out',
  'Shares given back to guests': 'Share',
  'Payment methods corrected': 'Corrected',
}
const NAMED = new RegExp(
  `\\b(${[...PEOPLE, 'owner'].join('|')})\\b(?: \\(authorised by (\\w+)\\))?(?: · (\\w+)’s shift)?`,
)

/** As the daily summary tells it. */
function* told(text: string): Generator<Told> {
  let section = ''
  for (const line of text.split('\n')) {
    section = /^\*(.*)\*$/.exec(line)?.[1] ?? section
    const what = section === 'Voids and comps' ? /\w+/.exec(line)?.[0] : SECTIONS[section]
    const [, by, agreed, keeper] = NAMED.exec(line) ?? []
    const amount = Number(/Rp\s([\d.]+)/.exec(line)?.[1]?.replaceAll('.', ''))
    if (what && line.startsWith('- ')) yield [`${what}: ${who(by, agreed, keeper)}`, amount]
  }
}

export const mornings: Feature = {
  odds: 100,
  opens({ state }) {
    state.settings.receiptLanguage = 'en'
  },
  async *reads(house): AsyncGenerator<Fault> {
    const { text } = await house.ask(`GET /api/digest?storeId=main&day=${DAY}`)
    house.note(String(text))
    const [were, are] = [[...done(house)], [...told(String(text))]].map((rows) => sumsBy(rows, (row) => row))
    for (const what of new Set([...were!.keys(), ...are!.keys()])) {
      const [was = 0, is = 0] = [were!.get(what), are!.get(what)]
      if (was !== is) yield { kind: 'the summary names somebody else', detail: `${what}: ${is}, and not ${was}` }
    }
  },
}
