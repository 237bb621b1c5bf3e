import { sum } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import { paymentProvider } from '../../shared/state/hooks.ts'
import { isTrainingState } from '../../shared/training/sandbox.ts'
import type { CounterMoney, TableMoney, TableNews, TillMoney } from '../../shared/wire/table-money.ts'
import type { Client } from '../app/client.ts'
import { type HearingClient, hearOthers } from '../app/hear-others.ts'
import { orderAtHand } from '../app/page-memory.ts'
import type { Screen } from '../app/screen.ts'
import { payDue } from '../checkout/pay-amounts.ts'
import {
  activeRow,
  isThere,
  type PayExtra,
  type PayRow,
  type PaySession,
  providerOf,
  rowMethod,
} from '../checkout/pay-session.ts'
import { t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { ghost } from '../ui/kit.ts'
import { notice } from '../ui/states.ts'
import type { MoneyInHand } from './money-in-hand.ts'

/**
 * Guests of one order may stand at two tills. Each till says what it takes for an order that others can open and has yet to
 * book, and whoever charges that order reads it before they take anything.
 */

export interface TableMoneyDeps {
  /** The payment that is open on the page. */
  session(): PaySession | null
  /** Draws it again. */
  paint(): void
  /** What came or was asked for here, and no sale or share has taken yet. */
  inHand: Pick<MoneyInHand, 'atTables' | 'keep'>
  /** Somebody has settled it elsewhere. */
  settled(ids: readonly string[]): void
  /** Proves who asks. */
  auth(): object
  /** Makes money that is there a share of the order at hand. */
  keepShare(row: PayRow): Promise<void>
}

type TableClient = HearingClient & Pick<Client, 'state' | 'request' | 'money' | 'currentShift' | 'showError'>

/** On a bad network nobody is kept waiting for it. */
const LONGEST_WAIT = 3_000
/** Taps that follow one another are told at once. */
const PAUSE = 300

export function createTableMoney(client: TableClient, deps: TableMoneyDeps) {
  const { page } = client
  let tables: readonly TableMoney[] = []
  /** A page that was loaded anew doesn't know what it said before. */
  let told: string | undefined

  /** Money of guests who are about to pay: somebody has said by which way, or has counted the cash of one of them. */
  function isTaking(session: PaySession, row: PayRow): boolean {
    const method = rowMethod(session, row)
    if (!method || !(row.amount > 0) || isThere(row) || providerOf(session.extras, method)) return false
    if (method.type === 'cash') return session.rows.length > 1 && row.counted === true
    return row.picked === true || method.id !== session.methods[0]?.id
  }

  function taking(): CounterMoney[] {
    const session = deps.session()
    const ticketId = orderAtHand(page)
    if (!session || !ticketId) return []
    const { saleId } = session
    const shift = client.currentShift()
    const about = { ticketId, saleId, hasCome: false, storeId: page.activeStore, ...(shift && { shiftId: shift.id }) }
    return session.rows
      .filter((row) => isTaking(session, row))
      .map(({ id, methodId, amount }) => ({ id: `${saleId}-${id}`, methodId, amount, ...about }))
  }

  const isAlone = () =>
    !client.envelope || client.envelope.demo || isTrainingState(client.state) || client.networkDown()

  function toTell(): TillMoney {
    const { money, aside, gone } = deps.inHand.atTables()
    return { money: [...money, ...taking()], aside, gone: gone ?? [] }
  }

  const own = (): string[] => [...deps.inHand.atTables().ids, ...taking().map(({ id }) => id)]

  async function exchange(): Promise<void> {
    if (isAlone()) return
    const news = toTell()
    const before = own()
    try {
      const answer = await client.request('POST', '/api/payments/tables', { ...news, ...deps.auth() })
      const { tables: heard = [], settled = [] } = answer as Partial<TableNews>
      told = JSON.stringify(news)
      // While the shop answered, a payment of this till may have begun, or been booked.
      const ours = [...before, ...own()]
      tables = heard.filter(({ id }) => !ours.includes(id))
      const over = [...settled, ...(news.gone ?? [])]
      if (over.length) deps.settled(over)
    } catch {
      // Nobody hears of it now: the next time tells all of it.
    }
  }

  const elsewhere = () => tables.filter((row) => row.tables.some((table) => table === orderAtHand(page)))

  // ---------- the payment that is open ----------

  let shown: PaySession | null = null
  let waiting: ReturnType<typeof setTimeout> | undefined

  function soon(): void {
    clearTimeout(waiting)
    waiting = setTimeout(async () => {
      if (isAlone()) return
      const before = JSON.stringify(elsewhere())
      await exchange()
      if (atTable() && JSON.stringify(elsewhere()) !== before) deps.paint()
    }, PAUSE)
  }

  const isTold = () => JSON.stringify(toTell()) === told
  const atTable = () => (orderAtHand(page) ? deps.session() : null)

  /** A payment was opened, changed or closed. */
  function update(): void {
    if (isAlone()) return
    const session = atTable()
    const isNew = session !== null && session !== shown
    shown = session
    if (isNew || !isTold()) soon()
  }

  /** Others may have gone on while its guests look for their money. */
  function follow(): void {
    if (!isAlone() && (atTable() || !isTold())) soon()
  }

  /** As its guest's phone shows it. */
  const whole = ({ amount, tip = 0 }: TableMoney): string => client.money(amount + tip)

  const tell = (row: TableMoney): string => {
    const { methodId, by } = row
    const method = findById(client.state.paymentMethods, methodId)?.name ?? methodId
    return [`${whole(row)} · ${method}`, by].filter(Boolean).join(' · ')
  }

  /** What the cashier has read, and takes more all the same. */
  const read = new Set<string>()
  const mark = ({ id, hasCome }: TableMoney) => `${id} ${hasCome}`

  /** The till that took it is off, or broken: what its guests have paid pays their table from here. */
  async function useHere(id: string | undefined): Promise<void> {
    const session = deps.session()
    const come = findById(elsewhere(), id)
    const row = session && activeRow(session)
    if (!come || !row) return
    const { methodId, amount, tip, reference = '' } = come
    const isSeen = paymentProvider(findById(client.state.paymentMethods, methodId) ?? {}) === 'manual'
    const came = { id: come.id, amount, ...(isSeen && { seen: true }), ...(tip && { tip }) }
    Object.assign(row, { methodId, amount, reference, came })
    deps.inHand.keep(row, session)
    await deps.keepShare(row)
    await exchange()
    deps.paint()
  }

  const uses = (row: TableMoney): Markup =>
    ghost(t('tableMoney.use', { amount: whole(row) }), 'pay-use-here', { id: row.id, small: true })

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
      await Promise.all([hearOthers(client), Promise.race([exchange(), enough])])
      const isAsking = rows.some((row) => row.amount > 0 && !isThere(row))
      // Friends may pay their shares at several tills at once.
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
