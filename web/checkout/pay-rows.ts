/*
 * Adds, removes, selects and limits the payments of the open session while keeping the drawn rows
 * in step. Most changes run through `updateSession`, which does nothing without a session and
 * repaints afterwards. Amounts are changed in the row objects first and then written into their
 * fields, because painting is a separate step from writing a field.
 */
import type { ActionTable } from '../client/client.ts'
import type { MoneyInHand } from '../payments/money-in-hand.ts'
import { html } from '../ui/html.ts'
import { addRest, keepExactAmounts, maxAmount } from './pay-amounts.ts'
import {
  activeRow,
  type CheckoutSheet,
  isReceived,
  isSeen,
  type PayMethod,
  type PayRow,
  type PaySession,
  paidAheadFor,
  rowMethod,
} from './pay-session.ts'
import type { PayView } from './pay-view.ts'
import { paymentRow } from './sheet-markup.ts'

/** Changes the payments of the open session, and their rows on the page. */
export function createPayRows(
  view: PayView,
  { session: currentSession, paint }: CheckoutSheet,
  inHand: Pick<MoneyInHand, 'recordSeen'>,
) {
  // Ids come from data attributes as text, so the numeric id is converted before comparing.
  const findRow = (id: string | undefined) => currentSession()?.rows.find((row) => String(row.id) === id)

  const updateSession = (work: (session: PaySession) => void): void => {
    const session = currentSession()
    if (!session) return
    work(session)
    paint()
  }

  /** Runs `work` and writes changed amounts into their fields, except the field of `typedRow`. */
  function updateAmounts(session: PaySession, work: () => void, typedRow?: PayRow): void {
    // Copied as numbers, since `work` changes the rows in place. They are matched by position, so
    // `work` must not remove or reorder rows. Skipping `typedRow` keeps the text that somebody is
    // still typing.
    const previousAmounts = session.rows.map(({ amount }) => amount)
    work()
    for (const [index, row] of session.rows.entries())
      if (row !== typedRow && row.amount !== previousAmounts[index]) view.writeAmount(row.id, row.amount)
  }

  const adjust = (work: () => void) =>
    updateSession((session) => {
      updateAmounts(session, () => keepExactAmounts(session, work))
      // Stored again, since their tip may have changed.
      for (const row of session.rows.filter(isSeen)) inHand.recordSeen(row, session)
    })

  /** Adds a payment for the rest once all others are received. */
  function addRestIfDue(session: PaySession): void {
    const [method] = session.methods
    // A single open payment stops this, since it can still take the rest. An order's deposit
    // doesn't count as open.
    if (!method || !session.rows.every((row) => isReceived(row) || paidAheadFor(session, row) === 'order')) return
    const row = addRest(session, method.id)
    // The row has to be in the session before its amount is known. With nothing left to pay, it is
    // taken out again without being drawn.
    if (row.amount > 0) view.addRow(paymentRow(row, session))
    else session.rows.pop()
  }

  /** Selects the payment that buttons apply to. */
  function setPayRow(id: number): void {
    // Selecting the active row again causes no repaint.
    if (currentSession()?.activeId !== id) updateSession((session) => Object.assign(session, { activeId: id }))
  }

  const addRestRow = (method: PayMethod | undefined) =>
    updateSession((session) => method && view.addRow(paymentRow(addRest(session, method.id), session)))

  const reducePayment = (row: PayRow, amount: number) =>
    updateSession((session) => {
      const { type } = rowMethod(session, row) ?? {}
      // Set before `addRestRow`, so that the rest is worked out from the reduced amount.
      row.amount = amount
      view.writeAmount(row.id, amount)
      // Compares types and not ids, so a second method of the same type isn't offered for the
      // rest. If no other type exists, `others[0]` is undefined and no row is added.
      const others = session.methods.filter((method) => method.type !== type)
      addRestRow(others[0])
    })

  const drawRows = () =>
    updateSession((session) => view.setRows(html`${session.rows.map((row) => paymentRow(row, session))}`))

  /** Limits the amount for codes and card terminals, which give no change. */
  function limitToDue(row: PayRow): void {
    const session = currentSession()
    // Without a session the row's own amount is the limit, so nothing changes. With a limit of 30,
    // an amount of 50 becomes 30. NaN fails the comparison below and is replaced by the limit too.
    const due = session ? maxAmount(session, row) : row.amount
    if (row.amount <= due) return
    row.amount = due
    view.writeAmount(row.id, due)
    paint()
  }

  const actions: ActionTable = {
    'pay-row': ({ dataset }) => setPayRow(Number(dataset.id)),
    'add-payment': () => addRestRow(currentSession()?.methods[0]),
    'remove-payment': ({ dataset }) =>
      updateSession((session) => {
        const row = findRow(dataset.id)
        // The last remaining payment and received money can't be removed.
        if (!row || session.rows.length < 2 || isReceived(row)) return
        session.rows = session.rows.filter((other) => other !== row)
        // Runs after the filter, so the removed row can't be chosen. With open rows 1, 2 and 3,
        // removing the active 2 selects 3, and removing the active 3 selects 2.
        session.activeId = activeRow(session)?.id ?? 0
        view.removeRow(row.id)
      }),
  }

  return {
    findRow,
    addRestIfDue,
    updateAmounts,
    adjust,
    setPayRow,
    addRestRow,
    reducePayment,
    drawRows,
    limitToDue,
    actions,
  }
}

export type PayRows = ReturnType<typeof createPayRows>
