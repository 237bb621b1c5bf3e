import { roundCash, sum } from '../../shared/core/money.ts'
import type { CashRounding } from '../../shared/sale/cash-rounding.ts'
import {
  type PaidShare,
  type PaymentTotals,
  paymentTotals,
  rowDueAmount,
  surchargeFor,
} from '../../shared/sale/payment-rules.ts'
import type { BasketLine, PaymentInput, SalePayload, SplitPart } from '../../shared/sale/rows.ts'
import { surchargeRate } from '../../shared/sale/settlement.ts'
import type { OrderType } from '../../shared/schemas/order-types.ts'
import type { PaymentMethod } from '../../shared/schemas/payment-methods.ts'
import { paymentProvider } from '../../shared/state/hooks.ts'
import type { CommandOptions } from '../app/client.ts'
import type { Markup } from '../ui/html.ts'

/** What one open payment sheet knows. The page only shows it, so that a redraw never loses what was typed. */

export type PayMethod = Pick<
  PaymentMethod,
  'id' | 'name' | 'surchargePercent' | 'provider' | 'qrImage' | 'proofPhoto'
> & { type: string }

/** Paid by the shop's own QRIS code, which the cashier shows and ticks off. */
export const isManualQris = (method: PayMethod | undefined): boolean =>
  method?.type === 'qris' && paymentProvider(method) === 'manual'

export interface PayRow {
  readonly id: number
  methodId: string
  /** No number while what is typed is none. */
  amount: number
  reference: string
  /** Printed by the card terminal. */
  edcReference: string
  /** The amount that the cashier saw arrive by QRIS. */
  verifiedAmount: number | null
  /** The payment that a provider confirmed. */
  attempt: { id: string; amount: number } | null
  /** What each extra remembers of it. */
  notes: Record<string, object>
  /** What its guest owes of a divided bill; null where it takes what the others leave. */
  share: number | null
  /** Whose share of the bill it is. */
  part: SplitPart | null
  /** The same in words. */
  partText: string
}

export interface PaySession {
  /** Every submit of one sheet names the same sale, so a payment taken by a provider finds it. */
  readonly saleId: string
  readonly pricedAt: string
  /** The basket that is paid: a page that holds another list by now sold, saved or cleared this one. */
  readonly basket: readonly BasketLine[]
  /** What the basket comes to at the price frozen when the sheet opened. */
  total: number
  /** Whose prices these are; with none named, those of a group that the customer joins later would count. */
  readonly customerGroupId: string | null
  /** Already paid on the open ticket. */
  held: number
  readonly rounding: CashRounding | null
  readonly orderType: OrderType | null
  methods: readonly PayMethod[]
  rows: PayRow[]
  activeId: number
  externalRef: string
  printReceipt: boolean
  /** What its payments may ask beside their amounts. */
  readonly extras: readonly PayExtra[]
}

/** What is kept of a sheet whose money is on its way, to make its sale after a till that died. */
export interface SavedSheet
  extends Pick<PaySession, 'saleId' | 'pricedAt' | 'basket' | 'rows' | 'externalRef' | 'printReceipt'> {
  /** The payment that was asked for. */
  rowId: number
}

export const savedSheet = (session: PaySession, row: PayRow): SavedSheet => {
  const { saleId, pricedAt, basket, rows, externalRef, printReceipt } = session
  return { saleId, pricedAt, basket, rows, externalRef, printReceipt, rowId: row.id }
}

/** The open payment sheet, as far as an extra may touch it. */
export interface OpenSheet {
  session(): PaySession | null
  row(id: string | undefined): PayRow | undefined
  /** Leaves a payment with less, and takes the rest by another method. */
  takeLess(row: PayRow, amount: number): void
  /** Pays by another way of the shop. */
  useMethod(row: PayRow, methodId: string): void
  /** Changes what rows owe: amounts that were exact stay so. */
  adjust(work: () => void): void
  /** Draws again what follows from the rows. */
  paint(): void
  /** Makes the sale as its button would, and says in the sheet what keeps it from being made. */
  confirm(): Promise<void>
  /** Opens a saved sheet again; nothing where its basket is gone. */
  resume(saved: SavedSheet): PaySession | null
  /** Draws all of it again, once the sale is somebody else's. */
  redraw(): void
}

/** What some payments ask beside their amount: a file each, and the sheet knows none of them by name. */
export interface PayExtra {
  /** Its place in a row is `#pay-<name>-<row>`, and below all rows `#pay-<name>`. */
  readonly name: string
  part?(row: PayRow, session: PaySession): Markup
  /** What the cashier is told under the amount, once for the whole bill. */
  headline?(session: PaySession): Markup | false
  /** What it asks once for the whole bill. */
  whole?(session: PaySession): Markup
  /** Ways to pay beside the shop's own, such as what a customer has left with it. */
  methods?(payload: SalePayload): readonly PayMethod[]
  /** What has been paid already: it stands in the sheet when it opens, and the rest is asked for. */
  ahead?(payload: SalePayload, due: number): Pick<PayRow, 'methodId' | 'amount'> | null
  /** A payment has just taken this method: what has to be chosen first is asked now. True when it asked. */
  chosen?(row: PayRow, session: PaySession): boolean
  /** What is collected with a payment beside its share of the bill, as a tip is. */
  onTop?(row: PayRow): number
  /** Why the sale can't be made yet. */
  missing?(row: PayRow, session: PaySession): string | null
  /** Takes the money of some methods outside the till, and confirms the sheet again once it has come. */
  provider?: {
    takes(method: PayMethod): boolean
    collect(row: PayRow, session: PaySession): unknown
  }
  /** The last question before the sale is made: what it brings goes along with the command, and null stops it. */
  asks?(session: PaySession): Promise<Pick<CommandOptions, 'approval'> | null>
  /** What it adds to the payment that is sent. */
  sends?(row: PayRow, session: PaySession): Partial<PaymentInput>
  /** One payment as the several that the sale takes, such as one for each deposit. */
  splits?(payment: PaymentInput, session: PaySession, row: PayRow): readonly PaymentInput[]
  /** What the sale says beside its payments. */
  sale?(session: PaySession): Partial<SalePayload>
}

/** Who takes the money of a method that the till can't confirm by itself. */
export const providerOf = (extras: readonly PayExtra[], method: PayMethod) =>
  extras.find(({ provider }) => provider?.takes(method))?.provider

/** What an extra remembers of a row. It goes with the row, also where two rows are sent as one. */
export const noteOf =
  <Note extends object>(name: string, blank: () => Note) =>
  ({ notes }: PayRow): Note => {
    notes[name] ??= blank()
    return notes[name] as Note
  }

export const payDue = (session: PaySession): number => Math.max(0, session.total - session.held)

/** The first payment that still lacks something, and what. */
export function firstGap(session: PaySession, rows = session.rows): { row: PayRow; why: string } | null {
  for (const row of rows) {
    for (const extra of session.extras) {
      const why = extra.missing?.(row, session)
      if (why) return { row, why }
    }
  }
  return null
}

export function addRow(session: PaySession, methodId: string, amount = 0): PayRow {
  const id = Math.max(0, ...session.rows.map((row) => row.id)) + 1
  const row = {
    id,
    methodId,
    amount,
    reference: '',
    edcReference: '',
    verifiedAmount: null,
    attempt: null,
    notes: {},
    share: null,
    part: null,
    partText: '',
  }
  session.rows.push(row)
  session.activeId = id
  return row
}

export function activeRow(session: PaySession): PayRow | undefined {
  return session.rows.find((row) => row.id === session.activeId) ?? session.rows.at(-1)
}

export function rowMethod(session: PaySession, row: PayRow): PayMethod | undefined {
  return session.methods.find((method) => method.id === row.methodId)
}

/** Only for the amount it was checked at: another amount asks for a new look. */
export const isVerified = (row: PayRow): boolean => row.verifiedAmount === row.amount

export const rowAttempt = (row: PayRow): string | null => (row.attempt?.amount === row.amount ? row.attempt.id : null)

const isCash = (session: PaySession, row: PayRow): boolean => rowMethod(session, row)?.type === 'cash'

/** What a guest pays of a divided bill. Those who pay in cash do so in coins that there are, and together what the bill rounds to. */
function shareDue(session: PaySession, row: PayRow, share: number): number {
  const { rounding } = session
  if (!rounding || !isCash(session, row)) return share
  const cash = session.rows.filter((each) => each.share !== null && isCash(session, each))
  const upTo = (count: number) => sum(cash.slice(0, count), (each) => each.share ?? 0)
  const coins = (amount: number) => roundCash(amount, rounding.step, rounding.mode)
  if (!coins(upTo(cash.length))) return share
  const place = cash.indexOf(row)
  return coins(upTo(place + 1)) - coins(upTo(place))
}

/** What a payment brings beside its share. Cash brings it in the notes that are handed over. */
export const onTopOf = ({ extras }: PaySession, row: PayRow): number => sum(extras, (extra) => extra.onTop?.(row) ?? 0)

const cashOnTop = (session: PaySession, row: PayRow): number => (isCash(session, row) ? onTopOf(session, row) : 0)

/** What each payment settles: the change of a guest who pays their own share is theirs. */
function settles(session: PaySession): PaidShare[] {
  return session.rows.map((row) => {
    const amount = Math.max(0, (row.amount || 0) - cashOnTop(session, row))
    const own = row.share === null ? amount : Math.min(amount, shareDue(session, row, row.share))
    return { type: rowMethod(session, row)?.type ?? '', amount: own }
  })
}

export function rowDue(session: PaySession, row: PayRow): number {
  const more = cashOnTop(session, row)
  if (row.share !== null) return shareDue(session, row, row.share) + more
  const { rounding } = session
  const index = session.rows.indexOf(row)
  return rowDueAmount({ total: payDue(session), rows: settles(session), index, rounding }) + more
}

/** What isn't settled yet, whatever else happens to its row. */
const isOpen = (row: PayRow): boolean => !isVerified(row) && !rowAttempt(row)

/** Amounts that were exact stay so, whatever the work does to what is due. */
export function keepingExact(session: PaySession, work: () => void): void {
  const exact = session.rows.filter((row) => isOpen(row) && row.amount === rowDue(session, row))
  work()
  for (const row of exact) row.amount = rowDue(session, row)
}

/** Shares that clear a ticket are rounded in the last one alone: those before it are paid in coins that there are. */
export function roundShares(session: PaySession): void {
  const last = session.rows.findLast((row) => row.amount > 0 && isCash(session, row))
  if (!last || session.rows.some((row) => row.share !== null)) return
  const step = session.rounding?.step ?? 1
  for (const row of session.rows) if (row !== last && isCash(session, row)) row.amount -= row.amount % step
  last.amount = Math.max(last.amount, rowDue(session, last))
}

/** Only cash may be more than what the others leave. */
export const cashLast = (session: PaySession, rows: readonly PayRow[]): PayRow[] =>
  rows.toSorted((one, other) => Number(isCash(session, one)) - Number(isCash(session, other)))

/**
 * The payments as the sale takes them: where there is change, or a tip in cash, cash settles last, and notes handed over once all is paid go
 * with those before.
 */
export function settlingRows(session: PaySession): PayRow[] {
  const rows = session.rows.filter((row) => row.amount > 0)
  const { target, change } = payFigures(session)
  if (!change && !rows.some((row) => cashOnTop(session, row))) return rows
  const settling: PayRow[] = []
  let left = target
  for (const row of cashLast(session, rows)) {
    const last = settling.at(-1)
    if (last && left <= 0 && isCash(session, last))
      settling.splice(-1, 1, { ...last, amount: last.amount + row.amount })
    else settling.push(row)
    left -= row.amount - cashOnTop(session, row)
  }
  return settling
}

/** More of the ticket was paid meanwhile: of a divided bill, the last guests who have not paid owe that much less. */
export function setHeld(session: PaySession, held: number): void {
  keepingExact(session, () => {
    session.held = held
    let over = sum(session.rows, (row) => row.share ?? 0) - payDue(session)
    for (const row of session.rows.toReversed()) {
      if (row.share === null || over <= 0 || !isOpen(row)) continue
      const less = Math.min(row.share, over)
      row.share -= less
      over -= less
    }
  })
}

/** The row takes another method: an amount that was exact stays so, and only cash is handed over above its due. */
export function changeMethod(session: PaySession, row: PayRow, method: PayMethod): void {
  keepingExact(session, () => {
    Object.assign(row, { methodId: method.id, reference: '', edcReference: '', verifiedAmount: null, attempt: null })
  })
  const due = rowDue(session, row)
  if (!row.amount || (method.type !== 'cash' && row.amount > due)) row.amount = due
}

export interface RowFee {
  rate: number
  fee: number
  /** What the customer pays by this row, the fee included. */
  charge: number
}

export interface PayFigures extends PaymentTotals {
  fees: number
  /** Tips. */
  onTop: number
  /** What is collected in all, where that is not simply the total. */
  collect: number | null
  /** What of it lands in the drawer, before any change. */
  cash: number
  rows: RowFee[]
}

/** Every running figure of the sheet. */
export function payFigures(session: PaySession): PayFigures {
  const total = payDue(session)
  let paid = 0
  const rows = session.rows.map((row): RowFee => {
    const method = rowMethod(session, row)
    const applied = Math.max(0, Math.min(row.amount || 0, total - paid))
    if (method?.type !== 'cash') paid += row.amount || 0
    const fee = surchargeFor(method, applied)
    return { rate: method ? surchargeRate(method) : 0, fee, charge: applied + fee }
  })
  const fees = sum(rows, (row) => row.fee)
  const settled = settles(session)
  const totals = paymentTotals({ total, rows: settled, rounding: session.rounding })
  const handed = sum(session.rows, (row) => Math.max(0, (row.amount || 0) - cashOnTop(session, row)))
  const change = totals.change + handed - sum(settled, (row) => row.amount)
  const onTop = sum(session.rows, (row) => onTopOf(session, row))
  const collect = fees || totals.rounding || onTop ? total + fees + totals.rounding + onTop : null
  const cash = Math.max(0, totals.target - paid) + sum(session.rows, (row) => cashOnTop(session, row))
  return { ...totals, change, fees, onTop, collect, cash, rows }
}
