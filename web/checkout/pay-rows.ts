import type { SheetListener, SheetListeners } from '../app/client.ts'
import type { MoneyInHand } from '../payments/money-in-hand.ts'
import { html } from '../ui/html.ts'
import { addRest, keepingExact, mostOf, sayAmount } from './pay-amounts.ts'
import { activeRow, isSeen, isThere, type PayMethod, type PayRow, type PaySession, rowMethod } from './pay-session.ts'
import type { PayView } from './pay-view.ts'
import { paymentRow } from './sheet-markup.ts'

interface PaidSheet {
  session(): PaySession | null
  /** Draws what follows from the rows. */
  paint(): void
  inHand: Pick<MoneyInHand, 'seen' | 'wentBack'>
}

/** The payments of the open sheet, changed there and on the page at once. */
export function createPayRows(view: PayView, { session, paint, inHand }: PaidSheet) {
  const rowNamed = (id: string | undefined) => session()?.rows.find((row) => String(row.id) === id)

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
    // Money that has come is stored with its tip, which may be another now.
    for (const row of open.rows.filter(isSeen)) inHand.seen(row, open)
    paint()
  }

  /** Whoever pays next has a payment of their own: what is tapped changes nothing of money that is there. */
  function askRest(open: PaySession): void {
    const [method] = open.methods
    if (!method || !open.rows.every(isThere)) return
    const row = addRest(open, method.id)
    if (row.amount > 0) view.addRow(paymentRow(row, open))
    else open.rows.pop()
  }

  function setPayRow(id: number): void {
    const open = session()
    if (!open || open.activeId === id) return
    open.activeId = id
    paint()
  }

  function payRest(open: PaySession, method: PayMethod | undefined): void {
    if (method) view.addRow(paymentRow(addRest(open, method.id), open))
    paint()
  }

  function addPayment(): void {
    const open = session()
    if (open) payRest(open, open.methods[0])
  }

  function takeLess(row: PayRow, amount: number): void {
    const open = session()
    if (!open) return
    const { type } = rowMethod(open, row) ?? {}
    row.amount = amount
    view.writeAmount(row.id, amount)
    payRest(
      open,
      open.methods.find((method) => method.type !== type),
    )
  }

  function removePayment(id: string | undefined): void {
    const open = session()
    const row = rowNamed(id)
    if (!open || !row || open.rows.length < 2 || isThere(row)) return
    open.rows = open.rows.filter((other) => other !== row)
    open.activeId = activeRow(open)?.id ?? 0
    view.removeRow(row.id)
    paint()
  }

  function drawRows(): void {
    const open = session()
    if (!open) return
    view.setRows(html`${open.rows.map((row) => paymentRow(row, open))}`)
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

  // ---------- what is typed ----------

  /** The terminal's slip tells that a card has paid, whether its number or the amount was typed first. */
  function readSlip(row: PayRow, open: PaySession): void {
    if (row.edcReference.trim() && row.amount > 0) inHand.seen(row, open)
    else if (isSeen(row)) inHand.wentBack(row)
  }

  /** What happens in a field of a payment. */
  const inRow = (on: string, run: (row: PayRow, field: HTMLInputElement, open: PaySession) => void): SheetListener => ({
    on: `#payment-rows ${on}`,
    run(field) {
      const open = session()
      const row = rowNamed(field.closest<HTMLElement>('[data-row]')?.dataset.row)
      if (open && row) run(row, field, open)
    },
  })
  const AMOUNT = '[name="amount"]'

  const fields = {
    input: [
      inRow(AMOUNT, (row, { value }, open) => {
        if (isThere(row)) return
        writingAmounts(open, () => sayAmount(open, row, Number(value)), row)
        paint()
      }),
      inRow('[data-edc]', (row, { value }, open) => {
        row.edcReference = value
        readSlip(row, open)
        paint()
      }),
    ],
    change: [
      inRow(AMOUNT, (row, { value }, open) => {
        // What was typed above what is left is asked of nobody.
        if (row.amount < Number(value)) view.writeAmount(row.id, row.amount)
        if (!row.edcReference || isThere(row)) return
        readSlip(row, open)
        paint()
      }),
    ],
    focus: [inRow(AMOUNT, ({ id }) => setPayRow(id))],
  } satisfies SheetListeners

  return {
    rowNamed,
    askRest,
    writingAmounts,
    adjust,
    setPayRow,
    addPayment,
    takeLess,
    removePayment,
    drawRows,
    keepToDue,
    readSlip,
    fields,
  }
}

export type PayRows = ReturnType<typeof createPayRows>
