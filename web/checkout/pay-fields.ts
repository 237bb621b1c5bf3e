/*
 * Builds three listener lists, for input, change and focus events, that carry what is entered on
 * the payment page into the open session. Handlers look up the session or the payment row anew on
 * each event, and do nothing if what they need is gone. Amounts, slips and row selection go to the
 * callbacks passed in, while the slip number, external reference and receipt choice are written
 * straight into the session's objects.
 */
import type { SheetListener } from '../app/client.ts'
import type { PayRow, PaySession } from './pay-session.ts'

export interface PayFieldsDeps {
  session(): PaySession | null
  row(id: string | undefined): PayRow | undefined
  type(open: PaySession, row: PayRow, amount: number): void
  writeAmount(rowId: number, amount: number): void
  chooseRow(rowId: number): void
  saveFastCheckout(on: boolean): unknown
  /** The terminal's slip tells that a card has paid. */
  slip(open: PaySession, row: PayRow): void
}

/** What the fields of the payment page do as somebody types, ticks or enters them. */
export function payFields({ session, row, type, writeAmount, chooseRow, saveFastCheckout, slip }: PayFieldsDeps) {
  // Handlers below name their result `row` too, but this closure still calls the lookup passed in.
  // An element outside a `data-row` looks up undefined.
  const rowOf = (element: HTMLElement) => row(element.closest<HTMLElement>('[data-row]')?.dataset.row)

  const input: readonly SheetListener[] = [
    {
      on: '#payment-rows [name="amount"]',
      run(field) {
        const [open, row] = [session(), rowOf(field)]
        // An empty field arrives as 0, and text that isn't a number as NaN.
        if (open && row) type(open, row, Number(field.value))
      },
    },
    {
      on: '#payment-rows [data-edc]',
      run(field) {
        const row = rowOf(field)
        const open = session()
        if (!open || !row) return
        // Stored before `slip` runs, which receives the row and not the typed text.
        row.edcReference = field.value
        slip(open, row)
      },
    },
    {
      on: '[name="externalRef"]',
      run(field) {
        const open = session()
        if (open) open.externalRef = field.value
      },
    },
  ]

  const change: readonly SheetListener[] = [
    {
      on: '#payment-rows [name="amount"]',
      // What was typed above what is left is asked of nobody.
      run(field) {
        const row = rowOf(field)
        // If 50 was typed but the row holds 40, the field goes back to 40. NaN compares as false,
        // so such a field is left alone.
        if (row && row.amount < Number(field.value)) writeAmount(row.id, row.amount)
      },
    },
    { on: '[data-fast-pay]', run: (field) => saveFastCheckout(field.checked) },
    {
      on: '[name="printReceipt"]',
      run(field) {
        const open = session()
        if (open) open.printReceipt = field.checked
      },
    },
  ]

  const focus: readonly SheetListener[] = [
    {
      on: '#payment-rows [name="amount"]',
      run(field) {
        const row = rowOf(field)
        if (row) chooseRow(row.id)
      },
    },
  ]

  return { input, change, focus }
}
