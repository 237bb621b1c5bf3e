import { sum } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import { bookedIn } from '../../shared/payments/came.ts'
import { isTrainingState } from '../../shared/training/sandbox.ts'
import type { TableMoney, TableNews } from '../../shared/wire/table-money.ts'
import { payDue } from '../checkout/pay-amounts.ts'
import {
  activeRow,
  addRow,
  isThere,
  isUndecided,
  type PayExtra,
  type PayRow,
  type PaySession,
} from '../checkout/pay-session.ts'
import { orderAtHand } from '../client/basket.ts'
import type { Client } from '../client/client.ts'
import { type HearingClient, hearOthers } from '../client/hear-others.ts'
import type { Screen } from '../client/screen.ts'
import { t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { ghost } from '../ui/kit.ts'
import { methodName } from '../ui/method-name.ts'
import { notice } from '../ui/states.ts'

/**
 * Guests of one order may stand at two tills. The server knows what a provider is asked for there, or has just taken: whoever
 * charges that order reads it before they take anything.
 */

interface TableMoneyDeps {
  /** The payment that is open on the page. */
  session(): PaySession | null
  /** Draws the open payment again. */
  paint(): void
  /** Ids of payments that came, or were asked for, at this till. */
  own(): readonly string[]
  /** Makes money that is there a share of the order at hand. */
  keepShare(row: PayRow): Promise<void>
}

type TableClient = HearingClient & Pick<Client, 'state' | 'request' | 'money'>

/** The longest that a payment waits for news from other tills. */
const LONGEST_WAIT = 3_000

export function createTableMoney(client: TableClient, deps: TableMoneyDeps) {
  const { page } = client
  let tables: readonly TableMoney[] = []

  const isAlone = () => !client.envelope?.shop || isTrainingState(client.state) || client.networkDown()

  async function hear(): Promise<void> {
    if (isAlone()) return
    try {
      const { tables: heard } = (await client.request('GET', '/api/payments/tables')) as TableNews
      // While the shop answered, a payment of this till may have begun.
      tables = heard.filter(({ id }) => !deps.own().includes(id))
    } catch {
      // What was heard last holds until the next time.
    }
  }

  /** Payments for the order at hand that were asked for elsewhere, and that no receipt counts yet. */
  const elsewhere = () =>
    tables.filter(
      ({ id, tables: its }) => its.some((table) => table === orderAtHand(page)) && !bookedIn(client.state, id),
    )

  // ---------- the payment that is open ----------

  const atTable = () => (orderAtHand(page) ? deps.session() : null)

  /** Asks again while a payment is open, and draws it where something is new. */
  async function follow(): Promise<void> {
    if (!atTable()) return
    const before = JSON.stringify(elsewhere())
    await hear()
    if (atTable() && JSON.stringify(elsewhere()) !== before) deps.paint()
  }

  let shown: PaySession | null = null
  /** A payment was opened, changed or closed. */
  function update(): void {
    const session = atTable()
    const isNew = session !== null && session !== shown
    shown = session
    if (isNew) void follow()
  }

  const tell = ({ methodId, amount, by }: TableMoney): string => {
    const method = methodName(client.state, { methodId })
    return [`${client.money(amount)} · ${method}`, by].filter(Boolean).join(' · ')
  }

  /** Payments that the cashier has read of: they are warned once of each. */
  const read = new Set<string>()
  const mark = ({ id, hasCome }: TableMoney) => `${id} ${hasCome}`

  /** Makes money that another till took a share of its table here, as where that till is off or broken. */
  async function useHere(id: string | undefined): Promise<void> {
    const session = deps.session()
    const come = findById(elsewhere(), id)
    if (!come || !session) return
    const { methodId, amount, reference = '' } = come
    const asked = activeRow(session)
    const row = asked && isUndecided(session, asked) ? asked : addRow(session, methodId)
    Object.assign(row, { methodId, amount, reference, notes: {}, came: { id: come.id, amount } })
    await deps.keepShare(row)
    await hear()
    deps.paint()
  }

  const uses = (row: TableMoney): Markup =>
    ghost(t('tableMoney.use', { amount: client.money(row.amount) }), 'pay-use-here', { id: row.id, small: true })

  const extra: PayExtra & Screen = {
    name: 'tables',
    actions: { 'pay-use-here': ({ dataset }) => useHere(dataset.id) },
    news(session) {
      const others = session.rows.every(isThere) ? [] : elsewhere()
      const [come, coming] = [others.filter((row) => row.hasCome), others.filter((row) => !row.hasCome)]
      return html`${come.length > 0 && notice(t('tableMoney.hasCome', { payments: come.map(tell).join(', ') }), 'warn', { actions: html`${come.map(uses)}` })}${
        coming.length > 0 && notice(t('tableMoney.isComing', { payments: coming.map(tell).join(', ') }), 'warn')
      }`
    },
    async hears(session, rows) {
      if (!orderAtHand(page) || isAlone()) return
      const enough = new Promise((resolve) => setTimeout(resolve, LONGEST_WAIT))
      await Promise.all([hearOthers(client), Promise.race([hear(), enough])])
      const isAsking = rows.some((row) => row.amount > 0 && !isThere(row))
      // Friends may pay at several tills at once: of 80.000, one pays 30.000 there and the other 50.000 here.
      const isTooMuch = sum([...rows, ...elsewhere()], ({ amount }) => amount) > payDue(session)
      const news = isAsking && isTooMuch ? elsewhere().filter((row) => !read.has(mark(row))) : []
      if (!news.length) return
      for (const row of news) read.add(mark(row))
      deps.paint()
      throw new Error(t(news.some((row) => row.hasCome) ? 'tableMoney.again' : 'tableMoney.againComing'))
    },
  }

  /** Payments at other tills that the cashier goes on beside. */
  const known = (): string[] => elsewhere().flatMap((row) => (read.has(mark(row)) ? row.id : []))

  return { extra, update, follow, known }
}
