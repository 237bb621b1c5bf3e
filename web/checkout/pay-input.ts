import { findById } from '../../shared/core/validate.ts'
import { completesOnTap, type PayTrigger } from '../../shared/sale/payment-rules.ts'
import type { ReasonSpec } from '../../shared/sale/rows.ts'
import type { ActionTable, Client, SheetListener, SheetListeners } from '../client/client.ts'
import { t } from '../i18n.ts'
import type { CompletionDeps } from './complete-sale.ts'
import { changeMethod, payDue, proposedFor, sayAmount, sharesTooMuch, takeRest } from './pay-amounts.ts'
import type { PayRows } from './pay-rows.ts'
import {
  activeRow,
  firstGap,
  isManualQris,
  isSeen,
  isThere,
  type PayMethod,
  type PayRow,
  type PaySession,
  paidAheadFor,
  rowMethod,
  type ShownSheet,
} from './pay-session.ts'
import type { createQris } from './qris-screen.ts'
import { payFigures } from './rehearsal.ts'

/** What a cashier taps and types to say how much is paid, and by which way. */

export interface InputDeps extends Pick<CompletionDeps, 'view' | 'inHand'> {
  preferences: { fastCheckout(): boolean; saveFastCheckout(on: boolean): unknown }
  /** Divides the bill into payments; `changed` draws them. */
  openSplit(session: PaySession, changed: () => void): void
  /** Asks why guests get back what they had paid of it. */
  askWhyBack(amount: number, then: (reason: ReasonSpec) => unknown): void
}

export function createPayInput(
  client: Pick<Client, 'page' | 'money' | 'toast'>,
  { view, preferences, inHand, openSplit, askWhyBack }: InputDeps,
  sheet: ShownSheet & PayRows & Pick<ReturnType<typeof createQris>, 'askByCode'>,
) {
  /** Takes the money at once where the device is set to and nothing is left to choose. */
  function completeOnTap(open: PaySession, row: PayRow, trigger: PayTrigger): void {
    // While nobody knows whose account is charged, that is a gap too.
    if (firstGap(open)) return
    const type = rowMethod(open, row)?.type
    const enabled = preferences.fastCheckout()
    if (completesOnTap({ enabled, rows: open.rows.length, trigger, type, hasCustomer: true })) view.submit()
  }

  /** The terminal's slip tells that a card has paid, whether its number or the amount was typed first. */
  function readSlip(row: PayRow, open: PaySession): void {
    if (row.edcReference.trim() && row.amount > 0) inHand.recordSeen(row, open)
    else if (isSeen(row)) inHand.clearPayment(row)
  }

  // ---------- what is tapped ----------

  /** It is about the payment at hand. */
  const active = (run: (open: PaySession, row: PayRow) => unknown): unknown => {
    const open = sheet.session()
    const row = open && activeRow(open)
    return open && row && run(open, row)
  }

  /** A cashier's own word is taken back where it was given, and nowhere else by the way. */
  function sayNoted(open: PaySession, row: PayRow): void {
    const method = rowMethod(open, row)?.name ?? row.methodId
    const text = row.edcReference ? 'checkout.slipNoted' : 'checkout.tickNoted'
    if (isSeen(row)) client.toast(t(text, { amount: client.money(row.amount), method }))
  }

  function setPayAmount(open: PaySession, row: PayRow, amount: number, trigger: PayTrigger): unknown {
    if (isThere(row)) return sayNoted(open, row)
    sheet.writingAmounts(open, () => sayAmount(open, row, amount, trigger === 'amount'))
    readSlip(row, open)
    sheet.paint()
    return completeOnTap(open, row, trigger)
  }

  const payExact = () =>
    active((open, row) => {
      const tooMuch = sharesTooMuch(open)
      if (tooMuch <= 0) return setPayAmount(open, row, proposedFor(open, row), 'exact')
      return askWhyBack(tooMuch, (reason) => {
        open.givesBack = reason
        sheet.show(open)
      })
    })

  /** @public */
  function setPayMethod(open: PaySession, row: PayRow, method: PayMethod): unknown {
    const wasCovered = !payFigures(open).remaining
    sheet.writingAmounts(open, () => changeMethod(open, row, method))
    // Whoever says how a guest pays their share speaks of that share.
    row.picked ||= row.share !== null
    sheet.paint()
    // Beside a payment that covers the bill, how much comes this way is the next thing to say.
    if (!row.amount && payDue(open)) view.beginAt(row.id)
    if (isManualQris(method)) return row.amount ? sheet.askByCode(open, row) : undefined
    if (open.extras.some((extra) => extra.chosen?.(row, open))) return undefined
    // A card or a balance that holds less leaves the rest to another way to pay.
    if (wasCovered && payFigures(open).remaining) sheet.takeLess(row, row.amount)
    else completeOnTap(open, row, 'method')
    return undefined
  }

  const pickMethod = (id: string | undefined) =>
    active((open, row) => {
      const method = findById(open.methods, id)
      if (isThere(row)) return sayNoted(open, row)
      // An order's deposit has a payment of its own, beside what its guests pay now.
      const ahead = open.rows.find((each) => each.methodId === id && paidAheadFor(open, each) === 'order')
      if (ahead) return setPayAmount(open, ahead, proposedFor(open, ahead), 'method')
      // What was paid ahead for an order stays: another way to pay is for the rest.
      if (method && paidAheadFor(open, row) === 'order') return sheet.payRest(method)
      return method && setPayMethod(open, row, method)
    })

  const actions: ActionTable = {
    'pay-method': ({ dataset }) => pickMethod(dataset.id),
    'pay-exact': payExact,
    'pay-amount': ({ dataset }) => active((open, row) => setPayAmount(open, row, Number(dataset.amount), 'amount')),
    'pay-other': () => active((_, row) => view.focusAmount(row.id)),
    'split-open': () => active((open) => openSplit(open, sheet.drawRows)),
  }

  // ---------- what is typed ----------

  /** What happens in a field of a payment. */
  const inRow = (on: string, run: (row: PayRow, field: HTMLInputElement, open: PaySession) => void): SheetListener => ({
    on: `#payment-rows ${on}`,
    run(field) {
      const open = sheet.session()
      const row = sheet.rowNamed(field.closest<HTMLElement>('[data-row]')?.dataset.row)
      if (open && row) run(row, field, open)
    },
  })
  const AMOUNT = '[name="amount"]'

  const fields = {
    input: [
      inRow(AMOUNT, (row, { value }, open) => {
        if (isThere(row)) return
        sheet.writingAmounts(open, () => sayAmount(open, row, Number(value)), row)
        sheet.paint()
      }),
      inRow('[data-edc]', (row, { value }, open) => {
        row.edcReference = value
        readSlip(row, open)
        sheet.paint()
      }),
    ],
    change: [
      inRow(AMOUNT, (row, { value }, open) => {
        // What was typed above what is left is asked of nobody.
        if (row.amount < Number(value)) view.writeAmount(row.id, row.amount)
        sheet.writingAmounts(open, () => takeRest(open))
        if (row.edcReference && !isThere(row)) readSlip(row, open)
        sheet.paint()
      }),
    ],
    focus: [inRow(AMOUNT, ({ id }) => sheet.setPayRow(id))],
  } satisfies SheetListeners

  return { payExact, setPayMethod, pickMethod, actions, fields }
}
