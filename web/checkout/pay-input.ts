import { findById } from '../../shared/core/validate.ts'
import { completesOnTap, type PayTrigger } from '../../shared/sale/payment-rules.ts'
import type { ReasonSpec } from '../../shared/sale/rows.ts'
import type { ActionTable, Client, SheetListener, SheetListeners } from '../client/client.ts'
import { t } from '../i18n.ts'
import type { CompletionDeps } from './complete-sale.ts'
import { changeMethod, excessShares, payDue, proposedAmount, setRowAmount, takeRest } from './pay-amounts.ts'
import type { PayRows } from './pay-rows.ts'
import {
  activeRow,
  type CheckoutSheet,
  findIncompleteRow,
  isManualQris,
  isReceived,
  isSeen,
  type PayMethod,
  type PayRow,
  type PaySession,
  paidAheadFor,
  rowMethod,
} from './pay-session.ts'
import type { createQris } from './qris-screen.ts'
import { payFigures } from './rehearsal.ts'

/** Handles the buttons and fields for amounts and payment methods. */

export interface PayInputDeps extends Pick<CompletionDeps, 'view' | 'inHand'> {
  preferences: { fastCheckout(): boolean; saveFastCheckout(on: boolean): unknown }
  /** Splits the bill into payments, and then calls `changed`. */
  openSplit(session: PaySession, changed: () => void): void
  /** Asks why guests get a refund of their shares, and then calls `then` with the reason. */
  askRefundReason(amount: number, then: (reason: ReasonSpec) => unknown): void
}

export function createPayInput(
  client: Pick<Client, 'money' | 'toast'>,
  { view, preferences, inHand, openSplit, askRefundReason }: PayInputDeps,
  sheet: CheckoutSheet & PayRows & Pick<ReturnType<typeof createQris>, 'requestByQris'>,
) {
  /** Submits at once if the device is set to do so and nothing is left to choose. */
  function completeOnTap(session: PaySession, row: PayRow, trigger: PayTrigger): void {
    // A missing account counts as incomplete too.
    if (findIncompleteRow(session)) return
    const type = rowMethod(session, row)?.type
    const enabled = preferences.fastCheckout()
    if (completesOnTap({ enabled, rows: session.rows.length, trigger, type, hasCustomer: true })) view.submit()
  }

  /**
   * A slip number and an amount, in any order, confirm a card payment. Without one of them, it is no longer confirmed.
   */
  function recordSlip(row: PayRow, session: PaySession): void {
    if (row.edcReference.trim() && row.amount > 0) inHand.recordSeen(row, session)
    else if (isSeen(row)) inHand.clearPayment(row)
  }

  // ---------- buttons ----------

  const withActiveRow = (run: (session: PaySession, row: PayRow) => unknown): unknown => {
    const session = sheet.session()
    const row = session && activeRow(session)
    return session && row && run(session, row)
  }

  /** Tells how a confirmed payment can be changed: only where it was confirmed. */
  function showRecorded(session: PaySession, row: PayRow): void {
    const method = rowMethod(session, row)?.name ?? row.methodId
    const text = row.edcReference ? 'checkout.slipNoted' : 'checkout.tickNoted'
    if (isSeen(row)) client.toast(t(text, { amount: client.money(row.amount), method }))
  }

  function setPayAmount(session: PaySession, row: PayRow, amount: number, trigger: PayTrigger): unknown {
    if (isReceived(row)) return showRecorded(session, row)
    sheet.updateAmounts(session, () => setRowAmount(session, row, amount, trigger === 'amount'))
    recordSlip(row, session)
    sheet.paint()
    return completeOnTap(session, row, trigger)
  }

  /** Enters the exact amount. If paid shares exceed the bill, asks instead why guests get the difference back. */
  const payExact = () =>
    withActiveRow((session, row) => {
      const excess = excessShares(session)
      if (excess <= 0) return setPayAmount(session, row, proposedAmount(session, row), 'exact')
      return askRefundReason(excess, (reason) => {
        session.givesBack = reason
        sheet.show(session)
      })
    })

  /** @public */
  function setPayMethod(session: PaySession, row: PayRow, method: PayMethod): unknown {
    const wasCovered = !payFigures(session).remaining
    sheet.updateAmounts(session, () => changeMethod(session, row, method))
    // Choosing a method for a share also chooses the share.
    row.picked ||= row.share !== null
    sheet.paint()
    // If other payments cover the bill, the amount has to be typed next.
    if (!row.amount && payDue(session)) view.focusWithoutTouch(row.id)
    if (isManualQris(method)) return row.amount ? sheet.requestByQris(session, row) : undefined
    if (session.extras.some((extra) => extra.onMethodChosen?.(row, session))) return undefined
    // If the card or balance is too low, another payment is added for the rest.
    if (wasCovered && payFigures(session).remaining) sheet.reducePayment(row, row.amount)
    else completeOnTap(session, row, 'method')
    return undefined
  }

  /** Chooses the method of the active payment. An order's deposit keeps a payment of its own. */
  const pickMethod = (id: string | undefined) =>
    withActiveRow((session, row) => {
      const method = findById(session.methods, id)
      if (isReceived(row)) return showRecorded(session, row)
      // An order's deposit has its own row.
      const deposit = session.rows.find(
        (candidate) => candidate.methodId === id && paidAheadFor(session, candidate) === 'order',
      )
      if (deposit) return setPayAmount(session, deposit, proposedAmount(session, deposit), 'method')
      // The deposit stays, and the chosen method pays the rest.
      if (method && paidAheadFor(session, row) === 'order') return sheet.addRestRow(method)
      return method && setPayMethod(session, row, method)
    })

  const actions: ActionTable = {
    'pay-method': ({ dataset }) => pickMethod(dataset.id),
    'pay-exact': payExact,
    'pay-amount': ({ dataset }) =>
      withActiveRow((session, row) => setPayAmount(session, row, Number(dataset.amount), 'amount')),
    'pay-other': () => withActiveRow((_, row) => view.focusAmount(row.id)),
    'split-open': () => withActiveRow((session) => openSplit(session, sheet.drawRows)),
  }

  // ---------- fields ----------

  /** Listens to a field in the rows of payments. */
  const rowListener = (
    on: string,
    run: (row: PayRow, field: HTMLInputElement, session: PaySession) => void,
  ): SheetListener => ({
    on: `#payment-rows ${on}`,
    run(field) {
      const session = sheet.session()
      const row = sheet.findRow(field.closest<HTMLElement>('[data-row]')?.dataset.row)
      if (session && row) run(row, field, session)
    },
  })
  const AMOUNT = '[name="amount"]'

  const fields = {
    input: [
      rowListener(AMOUNT, (row, { value }, session) => {
        if (isReceived(row)) return
        sheet.updateAmounts(session, () => setRowAmount(session, row, Number(value)), row)
        sheet.paint()
      }),
      rowListener('[data-edc]', (row, { value }, session) => {
        row.edcReference = value
        recordSlip(row, session)
        sheet.paint()
      }),
    ],
    change: [
      rowListener(AMOUNT, (row, { value }, session) => {
        // Shows the limited amount if more than the rest was typed.
        if (row.amount < Number(value)) view.writeAmount(row.id, row.amount)
        sheet.updateAmounts(session, () => takeRest(session))
        if (row.edcReference && !isReceived(row)) recordSlip(row, session)
        sheet.paint()
      }),
    ],
    focus: [rowListener(AMOUNT, ({ id }) => sheet.setPayRow(id))],
  } satisfies SheetListeners

  return { payExact, setPayMethod, pickMethod, actions, fields }
}
