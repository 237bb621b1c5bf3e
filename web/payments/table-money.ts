import { sum } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import { findBooking } from '../../shared/payments/received-money.ts'
import { isTrainingState } from '../../shared/training/sandbox.ts'
import type { TableMoney, TableNews } from '../../shared/wire/table-money.ts'
import { payDue } from '../checkout/pay-amounts.ts'
import {
  activeRow,
  addRow,
  isChangeable,
  isReceived,
  type PayExtra,
  type PayRow,
  type PaySession,
} from '../checkout/pay-session.ts'
import { currentOrderId } from '../client/basket.ts'
import type { Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { type SyncingClient, syncBriefly } from '../client/sync-briefly.ts'
import { t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { ghost } from '../ui/kit.ts'
import { methodName } from '../ui/method-name.ts'
import { notice } from '../ui/states.ts'

/** Warns a cashier of payments for the same table at other tills, pending or just received. The server knows them. */

interface TableMoneyDeps {
  /** The open payment page. */
  session(): PaySession | null
  paint(): void
  /** Ids of this till's payments. */
  ownIds(): readonly string[]
  /** Books a received payment as a share. */
  bookShare(row: PayRow): Promise<void>
}

type TableClient = SyncingClient & Pick<Client, 'state' | 'request' | 'money'>

/** After this time, a payment is taken without the server's answer. */
const MAX_ANSWER_WAIT_MS = 3_000

export function createTableMoney(client: TableClient, deps: TableMoneyDeps) {
  const { page } = client
  let tables: readonly TableMoney[] = []

  const isStandalone = () => !client.envelope?.shop || isTrainingState(client.state) || client.networkDown()

  async function loadTables(): Promise<void> {
    if (isStandalone()) return
    try {
      const { tables: loaded } = (await client.request('GET', '/api/payments/tables')) as TableNews
      // A payment of this till may have started meanwhile.
      tables = loaded.filter(({ id }) => !deps.ownIds().includes(id))
    } catch {
      // Keep the last answer.
    }
  }

  /** Payments for the order at hand at other tills, without those on a receipt. */
  const paymentsElsewhere = () =>
    tables.filter(
      ({ id, tables: its }) => its.some((table) => table === currentOrderId(page)) && !findBooking(client.state, id),
    )

  // ---------- open payment page ----------

  const tableSession = () => (currentOrderId(page) ? deps.session() : null)

  /** Redraws the payment page if something has changed. */
  async function refresh(): Promise<void> {
    if (!tableSession()) return
    const before = JSON.stringify(paymentsElsewhere())
    await loadTables()
    if (tableSession() && JSON.stringify(paymentsElsewhere()) !== before) deps.paint()
  }

  let shown: PaySession | null = null
  /** Call this whenever a payment page was opened, changed or closed. */
  function update(): void {
    const session = tableSession()
    const isNew = session !== null && session !== shown
    shown = session
    if (isNew) void refresh()
  }

  const describe = ({ methodId, amount, by }: TableMoney): string => {
    const method = methodName(client.state, { methodId })
    return [`${client.money(amount)} · ${method}`, by].filter(Boolean).join(' · ')
  }

  /** Warnings that were shown: each comes once. */
  const announced = new Set<string>()
  const announcementKey = ({ id, hasCome }: TableMoney) => `${id} ${hasCome}`

  /** Books a payment of another till here, which may be off or broken. */
  async function useHere(id: string | undefined): Promise<void> {
    const session = deps.session()
    const payment = findById(paymentsElsewhere(), id)
    if (!payment || !session) return
    const { methodId, amount, reference = '' } = payment
    const active = activeRow(session)
    const row = active && isChangeable(session, active) ? active : addRow(session, methodId)
    Object.assign(row, { methodId, amount, reference, notes: {}, came: { id: payment.id, amount } })
    await deps.bookShare(row)
    await loadTables()
    deps.paint()
  }

  const useButton = (row: TableMoney): Markup =>
    ghost(t('tableMoney.use', { amount: client.money(row.amount) }), 'pay-use-here', { id: row.id, small: true })

  const extra: PayExtra & Screen = {
    name: 'tables',
    actions: { 'pay-use-here': ({ dataset }) => useHere(dataset.id) },
    news(session) {
      const others = session.rows.every(isReceived) ? [] : paymentsElsewhere()
      const [arrived, pending] = [others.filter((row) => row.hasCome), others.filter((row) => !row.hasCome)]
      return html`${arrived.length > 0 && notice(t('tableMoney.hasCome', { payments: arrived.map(describe).join(', ') }), 'warn', { actions: html`${arrived.map(useButton)}` })}${
        pending.length > 0 && notice(t('tableMoney.isComing', { payments: pending.map(describe).join(', ') }), 'warn')
      }`
    },
    async checkOthers(session, rows) {
      if (!currentOrderId(page) || isStandalone()) return
      const enough = new Promise((resolve) => setTimeout(resolve, MAX_ANSWER_WAIT_MS))
      await Promise.all([syncBriefly(client), Promise.race([loadTables(), enough])])
      const isAsking = rows.some((row) => row.amount > 0 && !isReceived(row))
      // Two tills may each take a part: of 80.000, 30.000 there and 50.000 here.
      const isTooMuch = sum([...rows, ...paymentsElsewhere()], ({ amount }) => amount) > payDue(session)
      const news =
        isAsking && isTooMuch ? paymentsElsewhere().filter((row) => !announced.has(announcementKey(row))) : []
      if (!news.length) return
      for (const row of news) announced.add(announcementKey(row))
      deps.paint()
      throw new Error(t(news.some((row) => row.hasCome) ? 'tableMoney.again' : 'tableMoney.againComing'))
    },
  }

  /** Ids of payments at other tills that the cashier was warned of. */
  const announcedIds = (): string[] =>
    paymentsElsewhere().flatMap((row) => (announced.has(announcementKey(row)) ? row.id : []))

  return { extra, update, refresh, announcedIds }
}
