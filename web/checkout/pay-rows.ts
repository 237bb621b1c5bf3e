import type { Client } from '../app/client.ts'
import { html } from '../ui/html.ts'
import { keepingExact, mostOf, rowDue } from './pay-amounts.ts'
import { activeRow, addRow, isSettled, type PayRow, type PaySession, rowMethod } from './pay-session.ts'
import type { PayView } from './pay-view.ts'
import { paymentRow } from './sheet-markup.ts'

interface PaidSheet {
  session(): PaySession | null
  /** Draws what follows from the rows. */
  paint(): void
}

/** The payments of the open sheet, changed there and on the page at once. */
export function createPayRows(client: Pick<Client, 't' | 'money'>, view: PayView, { session, paint }: PaidSheet) {
  /** What is being typed in is left as it stands. */
  function writingAmounts(open: PaySession, work: () => void, typed?: PayRow): void {
    const before = open.rows.map(({ amount }) => amount)
    work()
    for (const [index, row] of open.rows.entries())
      if (row !== typed && row.amount !== before[index]) view.writeAmount(row.id, row.amount)
  }

  function adjust(work: () => void): void {
    const open = session()
    if (!open) return
    writingAmounts(open, () => keepingExact(open, work))
    paint()
  }

  /** Whoever pays next has a payment of their own: what is tapped changes nothing of money that is there. */
  function askRest(open: PaySession): void {
    const [method] = open.methods
    if (!method || !open.rows.every(isSettled)) return
    const row = addRow(open, method.id)
    row.amount = rowDue(open, row)
    if (row.amount > 0) view.addRow(paymentRow(row, open, client))
    else open.rows = open.rows.filter((other) => other !== row)
  }

  function setPayRow(id: number): void {
    const open = session()
    if (!open || open.activeId === id) return
    open.activeId = id
    paint()
  }

  /** Another payment, of what is left. */
  function payRest(open: PaySession, methodId: string): void {
    const row = addRow(open, methodId)
    row.amount = rowDue(open, row)
    view.addRow(paymentRow(row, open, client))
  }

  function addPayment(): void {
    const open = session()
    const [method] = open?.methods ?? []
    if (!open || !method) return
    payRest(open, method.id)
    paint()
  }

  function takeLess(row: PayRow, amount: number): void {
    const open = session()
    if (!open) return
    const { type } = rowMethod(open, row) ?? {}
    const other = open.methods.find((method) => method.type !== type)
    row.amount = amount
    view.writeAmount(row.id, amount)
    if (other) payRest(open, other.id)
    paint()
  }

  function removePayment(id: number): void {
    const open = session()
    if (!open || open.rows.length < 2 || open.rows.some((row) => row.id === id && isSettled(row))) return
    open.rows = open.rows.filter((row) => row.id !== id)
    open.activeId = activeRow(open)?.id ?? 0
    view.removeRow(id)
    paint()
  }

  function drawRows(): void {
    const open = session()
    if (!open) return
    view.setRows(html`${open.rows.map((row) => paymentRow(row, open, client))}`)
    paint()
  }

  /** Nobody is asked by a code or a terminal for more than is due: there is no change of it. */
  function keepToDue(row: PayRow): void {
    const open = session()
    const due = open ? mostOf(open, row) : row.amount
    if (row.amount <= due) return
    row.amount = due
    view.writeAmount(row.id, due)
    paint()
  }

  return { askRest, writingAmounts, adjust, setPayRow, addPayment, takeLess, removePayment, drawRows, keepToDue }
}
