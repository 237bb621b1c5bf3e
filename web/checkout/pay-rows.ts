import type { ActionTable } from '../client/client.ts'
import type { MoneyInHand } from '../payments/money-in-hand.ts'
import { html } from '../ui/html.ts'
import { addRest, keepingExact, mostOf } from './pay-amounts.ts'
import {
  activeRow,
  isSeen,
  isThere,
  type PayMethod,
  type PayRow,
  type PaySession,
  paidAheadFor,
  rowMethod,
  type ShownSheet,
} from './pay-session.ts'
import type { PayView } from './pay-view.ts'
import { paymentRow } from './sheet-markup.ts'

/** The payments of the open sheet, changed there and on the page at once. */
export function createPayRows(view: PayView, { session, paint }: ShownSheet, inHand: Pick<MoneyInHand, 'recordSeen'>) {
  const rowNamed = (id: string | undefined) => session()?.rows.find((row) => String(row.id) === id)

  const change = (work: (open: PaySession) => void): void => {
    const open = session()
    if (!open) return
    work(open)
    paint()
  }

  /** Does work that changes amounts, and writes them into their fields, but for the one that is being `typed` in. */
  function writingAmounts(open: PaySession, work: () => void, typed?: PayRow): void {
    const before = open.rows.map(({ amount }) => amount)
    work()
    for (const [index, row] of open.rows.entries())
      if (row !== typed && row.amount !== before[index]) view.writeAmount(row.id, row.amount)
  }

  const adjust = (work: () => void) =>
    change((open) => {
      writingAmounts(open, () => keepingExact(open, work))
      // Money that has come is stored with its tip, which may be another now.
      for (const row of open.rows.filter(isSeen)) inHand.recordSeen(row, open)
    })

  /** Once the money of all payments has come, another one asks for the rest. */
  function askRest(open: PaySession): void {
    const [method] = open.methods
    if (!method || !open.rows.every((row) => isThere(row) || paidAheadFor(open, row) === 'order')) return
    const row = addRest(open, method.id)
    if (row.amount > 0) view.addRow(paymentRow(row, open))
    else open.rows.pop()
  }

  function setPayRow(id: number): void {
    if (session()?.activeId !== id) change((open) => Object.assign(open, { activeId: id }))
  }

  const payRest = (method: PayMethod | undefined) =>
    change((open) => method && view.addRow(paymentRow(addRest(open, method.id), open)))

  const takeLess = (row: PayRow, amount: number) =>
    change((open) => {
      const { type } = rowMethod(open, row) ?? {}
      row.amount = amount
      view.writeAmount(row.id, amount)
      const others = open.methods.filter((method) => method.type !== type)
      payRest(others[0])
    })

  const drawRows = () => change((open) => view.setRows(html`${open.rows.map((row) => paymentRow(row, open))}`))

  /** A code or a terminal asks for no more than is due: they give no change. */
  function keepToDue(row: PayRow): void {
    const open = session()
    const due = open ? mostOf(open, row) : row.amount
    if (row.amount <= due) return
    row.amount = due
    view.writeAmount(row.id, due)
    paint()
  }

  const actions: ActionTable = {
    'pay-row': ({ dataset }) => setPayRow(Number(dataset.id)),
    'add-payment': () => payRest(session()?.methods[0]),
    'remove-payment': ({ dataset }) =>
      change((open) => {
        const row = rowNamed(dataset.id)
        if (!row || open.rows.length < 2 || isThere(row)) return
        open.rows = open.rows.filter((other) => other !== row)
        open.activeId = activeRow(open)?.id ?? 0
        view.removeRow(row.id)
      }),
  }

  return { rowNamed, askRest, writingAmounts, adjust, setPayRow, payRest, takeLess, drawRows, keepToDue, actions }
}

export type PayRows = ReturnType<typeof createPayRows>
