import { ticketsWithDishesOf } from '../../shared/catalogue/past-orders.ts'
import { rowById } from '../../shared/core/row-index.ts'
import { findById } from '../../shared/core/validate.ts'
import { findMergeTarget } from '../../shared/receipts/held-parts.ts'
import type { CashRounding } from '../../shared/sale/cash-rounding.ts'
import type {
  BasketLine,
  LineShare,
  PaymentInput,
  PricedBasket,
  ReasonSpec,
  SalePayload,
  SplitPart,
} from '../../shared/sale/rows.ts'
import { paymentProvider } from '../../shared/schemas/hooks.ts'
import type { OrderType } from '../../shared/schemas/order-types.ts'
import type { PaymentMethod } from '../../shared/schemas/payment-methods.ts'
import type { State } from '../../shared/state/model.ts'
import { isStoredValue } from '../../shared/value/payments.ts'
import { currentOrderId, isPickup } from '../client/basket.ts'
import type { Client, CommandOptions } from '../client/client.ts'
import type { Markup } from '../ui/html.ts'

/** The data of an open payment. The page can be redrawn from it at any time. */

export type PayMethod = Pick<
  PaymentMethod,
  'id' | 'name' | 'surchargePercent' | 'provider' | 'qrImage' | 'proofPhoto'
> & { type: string }

/** True for the shop's own QRIS code, whose payments the cashier confirms. */
export const isManualQris = (method: PayMethod | undefined): boolean =>
  method?.type === 'qris' && paymentProvider(method) === 'manual'

export interface PayRow {
  readonly id: number
  methodId: string
  /** `NaN` while the field doesn't contain a number. */
  amount: number
  /** The amount was typed or chosen as a banknote: it stays if other payments change. */
  counted?: boolean
  /** The amount or the share's method was chosen, and not proposed by the till. */
  picked?: boolean
  reference: string
  /** The number on the card terminal's slip. */
  edcReference: string
  /**
   * Set once the money is received, confirmed by a provider or by a cashier (`seen`). After that, only a refund changes
   * it.
   */
  came: { id: string; amount: number; seen?: true } | null
  /** Data of the extras, such as the tip, by their names. */
  notes: Record<string, object>
  /** The guest's share of a split bill, or null if the payment covers whatever is left. */
  share: number | null
  /** The guest's name and dishes. */
  part: SplitPart | null
}

/** A payment as it is sent with the sale. */
export interface SettlingRow extends PayRow {
  /** The cash that was handed over, if `amount` excludes the change. */
  tendered?: number
  /** Cash payments that the bill didn't need. They are sent as part of this one, and returned as its change. */
  more?: readonly PayRow[]
}

export interface PaySession {
  /** The same for every submit of a sheet, so that a provider's payment can be matched to the sale. */
  readonly saleId: string
  pricedAt: string
  /** The basket that is paid. If `page.basket` is a different array, this one was sold, saved or cleared. */
  readonly basket: readonly BasketLine[]
  /** The priced sale without payments, and the state that it is settled by. */
  priced: { state: State; sale: PricedBasket }
  /**
   * The priced lines. They don't change with the basket: a punch card that arrives later must not pay for them again.
   */
  sold: Pick<SalePayload, 'lines' | 'discount' | 'redeemedPoints'>
  /** The basket's total at the prices of `pricedAt`. */
  total: number
  /** The customer group of these prices. It is sent with the sale, since the customer's group may change meanwhile. */
  customerGroupId: string | null
  /** The total of the paid shares of the open ticket. */
  held: number
  /** Dishes that were paid with those shares. */
  paidParts: readonly LineShare[]
  readonly rounding: CashRounding | null
  readonly orderType: OrderType | null
  methods: readonly PayMethod[]
  rows: PayRow[]
  activeId: number
  /** The order was paid or closed at another till. */
  isOver?: boolean
  /** The reason for a refund, if the paid shares exceed the bill. */
  givesBack?: ReasonSpec
  externalRef: string
  printReceipt: boolean
  readonly extras: readonly PayExtra[]
}

/**
 * A payment sheet as it is stored while a payment is pending, so that the sale can be made even if the till is killed.
 */
export interface SavedSheet
  extends Pick<PaySession, 'saleId' | 'pricedAt' | 'basket' | 'rows' | 'externalRef' | 'printReceipt'> {
  /** The payment that was requested. */
  rowId: number
  /** The amount that was due when the sheet was stored. */
  due?: number
  /** The name of the guests' table. */
  table?: string
  /** The tip of the payment, and who gets it if that was chosen. */
  onTop?: number
  tipStaff?: SalePayload['tipStaff']
}

/** Baskets with a common line belong to the same guests, even if dishes were added or removed. */
export function isSameOrder(a: readonly BasketLine[], b: readonly BasketLine[]): boolean {
  const ids = new Set(a.flatMap(({ id }) => id ?? []))
  if (!ids.size) return JSON.stringify(a) === JSON.stringify(b)
  return b.some(({ id }) => id !== undefined && ids.has(id))
}

/** The sheet as it is stored with a payment. There, `came` is called `attempt`. */
export const savedSheet = (session: PaySession, row: PayRow) => {
  const { saleId, pricedAt, basket, externalRef, printReceipt, total, held } = session
  const rows = session.rows.map(({ came, ...kept }) => ({ ...kept, attempt: came }))
  return { saleId, pricedAt, basket, rows, externalRef, printReceipt, rowId: row.id, due: total - held }
}

export function readSheet(stored: unknown): SavedSheet {
  const saved = stored as ReturnType<typeof savedSheet>
  return { ...saved, rows: saved.rows.map(({ attempt: came, ...row }) => ({ ...row, came })) }
}

/** The payment sheet, for the files that it consists of. */
export interface CheckoutSheet {
  /** Null if no payment is open. */
  session(): PaySession | null
  /** Redraws everything that depends on the rows. */
  paint(): void
  /** Draws the whole sheet. */
  show(session: PaySession): void
}

/** The payment sheet, for extras. */
export interface OpenSheet extends Pick<CheckoutSheet, 'session' | 'paint'> {
  row(id: string | undefined): PayRow | undefined
  /** Reduces a payment, and adds one by another method for the rest. */
  reducePayment(row: PayRow, amount: number): void
  /** Changes the method of a payment. */
  useMethod(row: PayRow, methodId: string): void
  /** Runs `work`, which changes what rows owe. Exact amounts stay exact. */
  adjust(work: () => void): void
  /** Submits the sheet, and shows errors in it. */
  confirm(): Promise<void>
  /** Books received money as a share of the open ticket, while the other guests still have to pay. */
  bookShare(row: PayRow): Promise<void>
  /** Reopens a saved sheet with its payments. Returns null if its basket is gone. */
  resume(saved: SavedSheet): PaySession | null
  /** Redraws the headline and all amounts. */
  redraw(): void
  /** Changes the customer, with their prices, deposits and balances. */
  sellTo(customerId: string): void
}

/** An addition to the payment sheet, such as tips. The sheet knows none of them by name. */
export interface PayExtra {
  /** Used in the ids of its elements: `#pay-<name>-<row>` in a row, `#pay-<name>` for the whole bill. */
  readonly name: string
  rowFields?(row: PayRow, session: PaySession): Markup
  /** A message under the total. */
  headline?(session: PaySession): Markup | false
  /** A message about changes at other tills, updated with the sheet. */
  news?(session: PaySession): Markup | false
  /** Fields for the whole bill. */
  billFields?(session: PaySession): Markup
  /** Shows the fields for the bill above the payment methods, since they have to be filled in first. */
  isAboveMethods?: boolean
  /** Additional payment methods, such as a customer's deposit. */
  methods?(payload: SalePayload): readonly PayMethod[]
  /** Prepaid money. The sheet opens with a row for it, and one for the rest. */
  prepayment?(payload: SalePayload, due: number): Pick<PayRow, 'methodId' | 'amount'> | null
  /** Called after a payment's method changed. Returns true if it asks for something first, such as a card. */
  onMethodChosen?(row: PayRow, session: PaySession): boolean
  /** The tip that is collected with a payment. */
  tip?(row: PayRow, session: PaySession): number
  /** The limit of a payment if something other than the bill limits it, such as a balance. */
  maxAmount?(row: PayRow, session: PaySession): number | undefined
  /** Tells what the payment still lacks. */
  missing?(row: PayRow, session: PaySession): string | null
  /** Tells what has to be added now, such as a photo. The submit button is disabled until then. */
  blockedBy?(session: PaySession): string | null | undefined
  /** Collects payments outside the till, and submits the sheet again once the money is received. */
  provider?: {
    takes(method: PayMethod): boolean
    /** `share` is given for a share of an open ticket, and books it once the money is received. */
    collect(row: PayRow, session: PaySession, share?: () => Promise<unknown>): unknown
  }
  /** Reopens the payment if money for this basket is pending or received. Returns true if it did. */
  resumePayment?(): boolean
  /** Checks other tills before money is collected, and throws if the cashier has to look at something first. */
  checkOthers?(session: PaySession, rows: readonly PayRow[]): Promise<void>
  /** Refunds the excess if more was received than the bill. Returns true if it asked for confirmation. */
  refundExcess?(session: PaySession): boolean
  /** Asks for confirmation before the sale. The answer is sent with the command; null cancels the sale. */
  confirmSale?(session: PaySession): Promise<Pick<CommandOptions, 'approval'> | null>
  /** Data to send with the payment. */
  paymentData?(row: SettlingRow, session: PaySession): Partial<PaymentInput>
  /** Splits a payment, for example into one for each deposit. */
  splitPayment?(payment: PaymentInput, session: PaySession, row: PayRow): readonly PaymentInput[]
  /** Data to send with the sale. */
  saleData?(session: PaySession): Partial<SalePayload>
}

/**
 * True if the order was paid, closed or merged at another till, so that nothing more is collected here. If its dishes
 * are open on another ticket, received money still pays for them.
 */
export function isPaidElsewhere(
  { state, page }: Pick<Client, 'state' | 'page'>,
  { basket, saleId, rows }: PaySession,
): boolean {
  const order = currentOrderId(page)
  if (basket !== page.basket || order === null || rowById(state.sales, saleId)) return false
  if (findById(state.tickets, order) || findById(state.engagements, order)) return false
  const isOwed =
    findMergeTarget(state, order) || ticketsWithDishesOf(state, order).some(({ lines }) => isSameOrder(basket, lines))
  return !isOwed || !rows.some(isReceived)
}

export const findProvider = (extras: readonly PayExtra[], method: PayMethod) =>
  extras.find(({ provider }) => provider?.takes(method))?.provider

/**
 * Creates an accessor for an extra's data of a payment. The data stays with the payment, even if two are sent as one.
 */
export const extraNote =
  <Note extends object>(name: string, blank: () => Note) =>
  ({ notes }: Pick<PayRow, 'notes'>): Note => {
    notes[name] ??= blank()
    return notes[name] as Note
  }

const methodNotes = extraNote('way', (): PayRow['notes'] => ({}))

/** Like `extraNote`, for data of the payment method, such as a card: deleted when the method changes. */
export function methodNote<Note extends object>(name: string, blank: () => Note) {
  const note = extraNote(name, blank)
  return (row: PayRow): Note => note({ notes: methodNotes(row) })
}

/** Returns the first payment that lacks something, with the reason. */
export function findIncompleteRow(
  session: PaySession,
  rows: readonly PayRow[] = session.rows,
): { row: PayRow; why: string } | null {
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
  const row = { id, methodId, amount, reference: '', edcReference: '', came: null, notes: {}, share: null, part: null }
  session.rows.push(row)
  session.activeId = id
  return row
}

/** False for received payments and for an order's deposit, which can't be changed. */
export const isChangeable = (session: PaySession, row: PayRow): boolean =>
  !isReceived(row) && paidAheadFor(session, row) !== 'order'

/** The payment that buttons apply to. If the selected one is received, it is the next guest's. */
export function activeRow(session: PaySession): PayRow | undefined {
  const { rows, activeId } = session
  const open = rows.filter((row) => isChangeable(session, row))
  return open.find(({ id }) => id >= activeId) ?? open.at(-1) ?? rows.at(-1)
}

export function rowMethod(session: PaySession, row: PayRow): PayMethod | undefined {
  return session.methods.find((method) => method.id === row.methodId)
}

/** True if a cashier confirmed the money, and no provider. */
export const isSeen = ({ came }: PayRow): boolean => came?.seen === true

/**
 * Tells what a deposit, card or balance pays for: one guest's share, the order that is picked up, or the bill. An
 * order's deposit stays unchanged, and guests pay the rest. Null for other payments.
 */
export function paidAheadFor(session: PaySession, row: PayRow): 'share' | 'order' | 'bill' | null {
  const method = rowMethod(session, row)
  if (!method || !isStoredValue(method)) return null
  if (row.share !== null) return 'share'
  return method.type === 'deposit' && isPickup(session) ? 'order' : 'bill'
}

/** True if a provider or a cashier has confirmed the money. */
export const isReceived = ({ came }: PayRow): boolean => came !== null

/**
 * The payments that "Pay a share" books: those that were chosen or received, or else the next guest's of an evenly
 * split bill.
 */
export function sharesToTake(session: PaySession): PayRow[] {
  const chosen = session.rows.filter((row) => row.picked || row.part || isReceived(row))
  const next = activeRow(session)
  if (chosen.length || !next || next.share === null) return chosen
  return [next]
}

/** Id of the provider's payment attempt. */
export const rowAttempt = ({ came }: PayRow): string | null => (came && !came.seen ? came.id : null)

export const MAX_REFERENCE = 120

/** Data that confirms a payment: the provider's attempt, a slip number, or the cashier's confirmation. */
export function paymentConfirmation(
  method: PayMethod | undefined,
  row: PayRow,
): Pick<PaymentInput, 'attemptId' | 'reference' | 'verified'> {
  const attemptId = rowAttempt(row)
  const reference = (row.edcReference.trim() || row.reference.trim()).slice(0, MAX_REFERENCE)
  return {
    ...(attemptId && { attemptId }),
    ...(reference && { reference }),
    ...(isManualQris(method) && isSeen(row) && { verified: true }),
  }
}
