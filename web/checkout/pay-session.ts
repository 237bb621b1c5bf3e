import { ticketsWith } from '../../shared/catalogue/as-ordered.ts'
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
import { isPickup, orderAtHand } from '../client/basket.ts'
import type { Client, CommandOptions } from '../client/client.ts'
import type { Markup } from '../ui/html.ts'

/** One open payment. The page only shows what is kept here, so that drawing it again loses nothing typed. */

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
  /** `NaN` while what is typed is no number. */
  amount: number
  /** Somebody typed this amount, or tapped a note: it stays as it is when others pay more or less. */
  counted?: boolean
  /** Somebody chose the amount in any way, or how this share is paid: it is no longer the till's proposal. */
  picked?: boolean
  reference: string
  /** The number on the card terminal's slip. */
  edcReference: string
  /** The money, once a provider confirmed it or a cashier has `seen` it. From then on, only giving it back changes it. */
  came: { id: string; amount: number; seen?: true } | null
  /** What each extra remembers of this payment, such as its tip. */
  notes: Record<string, object>
  /** What its guest owes of a divided bill; null where the payment takes whatever the others leave. */
  share: number | null
  /** Who pays, and for which dishes. */
  part: SplitPart | null
}

/** A payment as the sale takes it. */
export interface SettlingRow extends PayRow {
  /** The note that was handed over, where `amount` is without its change. */
  tendered?: number
  /** Payments in cash that the bill didn't need: they are sent as part of this one, and go back as its change. */
  more?: readonly PayRow[]
}

export interface PaySession {
  /** Every submit of one sheet names the same sale, so a payment taken by a provider finds it. */
  readonly saleId: string
  pricedAt: string
  /** The basket that is paid. Once `page.basket` is another list, this basket was sold, saved or cleared. */
  readonly basket: readonly BasketLine[]
  /** The sale without its payments, and the rules by which they are settled. */
  priced: { state: State; sale: PricedBasket }
  /** What was priced. A punch card that this till hears of meanwhile would pay lines whose guests have paid. */
  sold: Pick<SalePayload, 'lines' | 'discount' | 'redeemedPoints'>
  /** What the basket comes to at the prices of `pricedAt`. */
  total: number
  /** The customer group that these prices are for. The sale names it, or a group joined meanwhile would change them. */
  customerGroupId: string | null
  /** What guests have paid as shares of the open ticket. */
  held: number
  /** The dishes of guests who paid their own and left. */
  paidShares: readonly LineShare[]
  readonly rounding: CashRounding | null
  readonly orderType: OrderType | null
  methods: readonly PayMethod[]
  rows: PayRow[]
  activeId: number
  /** Others have paid or closed this order, and the sheet says so. */
  isOver?: boolean
  /** At a shop server that somebody else wrote, no share of a table brings a tip or a photo, or goes back with a sale. */
  readonly plainShares: boolean
  /** Why guests get money back, where their shares are more than the bill by now. */
  givesBack?: ReasonSpec
  externalRef: string
  printReceipt: boolean
  /** What payments may ask beside their amounts. */
  readonly extras: readonly PayExtra[]
}

/** A payment sheet as it is stored while its money is on the way, so that a till that died can still make the sale. */
export interface SavedSheet
  extends Pick<PaySession, 'saleId' | 'pricedAt' | 'basket' | 'rows' | 'externalRef' | 'printReceipt'> {
  /** The payment that was asked for. */
  rowId: number
  /** What was still to pay when the sheet was stored. */
  due?: number
  /** What its guests' table was called. */
  table?: string
  /** The tip that came with the payment, and whose it is where somebody said so. */
  onTop?: number
  tipStaff?: SalePayload['tipStaff']
}

/** Two baskets with a line in common are of the same guests, whatever they ordered or sent back since. */
export function isSameOrder(a: readonly BasketLine[], b: readonly BasketLine[]): boolean {
  const ids = new Set(a.flatMap(({ id }) => id ?? []))
  if (!ids.size) return JSON.stringify(a) === JSON.stringify(b)
  return b.some(({ id }) => id !== undefined && ids.has(id))
}

/** The stored form names `came` `attempt`, as pages have always done. */
export const savedSheet = (session: PaySession, row: PayRow) => {
  const { saleId, pricedAt, basket, externalRef, printReceipt, total, held } = session
  const rows = session.rows.map(({ came, ...kept }) => ({ ...kept, attempt: came }))
  return { saleId, pricedAt, basket, rows, externalRef, printReceipt, rowId: row.id, due: total - held }
}

export function readSheet(stored: unknown): SavedSheet {
  const saved = stored as ReturnType<typeof savedSheet>
  return { ...saved, rows: saved.rows.map(({ attempt: came, ...row }) => ({ ...row, came })) }
}

/** The payment sheet, as the files that it is made of see it. */
export interface ShownSheet {
  /** Nothing while no payment is open. */
  session(): PaySession | null
  /** Draws again what follows from the rows. */
  paint(): void
  /** Draws the whole sheet anew. */
  show(session: PaySession): void
}

/** The open payment sheet, as far as an extra may touch it. */
export interface OpenSheet extends Pick<ShownSheet, 'session' | 'paint'> {
  row(id: string | undefined): PayRow | undefined
  /** Leaves a payment with less, and takes the rest by another method. */
  takeLess(row: PayRow, amount: number): void
  /** Pays by another way of the shop. */
  useMethod(row: PayRow, methodId: string): void
  /** Does work that changes what rows owe: amounts that were exact stay exact. */
  adjust(work: () => void): void
  /** Makes the sale as its button would, and says in the sheet what keeps it from being made. */
  confirm(): Promise<void>
  /** Makes money that is there a share of the ticket at hand, whose other guests are still to pay. */
  keepShare(row: PayRow): Promise<void>
  /** Opens a saved sheet again with its money; nothing where its basket is gone. */
  resume(saved: SavedSheet): PaySession | null
  /** Draws the headline and the amount of each payment again. */
  redraw(): void
  /** The sale is somebody else's from now on, with their prices and what they have with the shop. */
  sellTo(customerId: string): void
}

/** What some payments ask beside their amount: a file each, and the sheet knows none of them by name. */
export interface PayExtra {
  /** Its place in a row is `#pay-<name>-<row>`, and for the whole bill `#pay-<name>`. */
  readonly name: string
  part?(row: PayRow, session: PaySession): Markup
  /** What the cashier is told under the amount, once for the whole bill. */
  headline?(session: PaySession): Markup | false
  /** What others do with this bill meanwhile, said as soon as it is known. */
  news?(session: PaySession): Markup | false
  /** What the extra asks once for the whole bill. */
  whole?(session: PaySession): Markup
  /** That has to be known before anybody pays, and stands over the ways to pay. */
  isFirst?: boolean
  /** Ways to pay beside the shop's own, such as what a customer has left with it. */
  methods?(payload: SalePayload): readonly PayMethod[]
  /** What was paid ahead: the sheet opens with a row for it, and asks for the rest. */
  ahead?(payload: SalePayload, due: number): Pick<PayRow, 'methodId' | 'amount'> | null
  /** A payment has just taken another method: asks for what has to be chosen first, such as a card. True when it asked. */
  chosen?(row: PayRow, session: PaySession): boolean
  /** What is collected with a payment beside its share of the bill, as a tip is. */
  onTop?(row: PayRow, session: PaySession): number
  /** The most that this payment can take, where something other than the bill limits it. */
  most?(row: PayRow, session: PaySession): number | undefined
  /** Why the sale can't be made yet. */
  missing?(row: PayRow, session: PaySession): string | null
  /** What somebody has to add now, such as a photo: the sheet says so, and its button is shut until then. */
  waits?(session: PaySession): string | null | undefined
  /** Takes the money of some methods outside the till, and confirms the sheet again once it has come. */
  provider?: {
    takes(method: PayMethod): boolean
    /** For a share of an open ticket, `share` books it once the money came. */
    collect(row: PayRow, session: PaySession, share?: () => Promise<unknown>): unknown
  }
  /** Money for this basket is on its way, or has come: goes on with it in the place of a new payment. True when it did. */
  goesOn?(): boolean
  /** Before the money of some rows is taken, hears what others did at this table, and fails where that needs a look. */
  hears?(session: PaySession, rows: readonly PayRow[]): Promise<void>
  /** Where more money came than the bill, hands the difference out before the sale is made. True when it asked. */
  givesBack?(session: PaySession): boolean
  /** The last question before the sale is made. Its answer goes along with the command; null stops the sale. */
  asks?(session: PaySession): Promise<Pick<CommandOptions, 'approval'> | null>
  /** What the extra adds to the payment that is sent. */
  sends?(row: SettlingRow, session: PaySession): Partial<PaymentInput>
  /** Divides a payment into several, such as one for each deposit. */
  splits?(payment: PaymentInput, session: PaySession, row: PayRow): readonly PaymentInput[]
  /** What the extra adds to the sale that is sent. */
  sale?(session: PaySession): Partial<SalePayload>
}

/**
 * Others have paid or closed the order at hand, or joined it to another: this sheet asks for no more money. Money that came
 * before still pays for these dishes where they are open on another ticket.
 */
export function isPaidElsewhere(
  { state, page }: Pick<Client, 'state' | 'page'>,
  { basket, saleId, rows }: PaySession,
): boolean {
  const order = orderAtHand(page)
  if (basket !== page.basket || order === null || rowById(state.sales, saleId)) return false
  if (findById(state.tickets, order) || findById(state.engagements, order)) return false
  const isOwed =
    findMergeTarget(state, order) || ticketsWith(state, order).some(({ lines }) => isSameOrder(basket, lines))
  return !isOwed || !rows.some(isThere)
}

/** The extra that takes the money of this method outside the till. */
export const providerOf = (extras: readonly PayExtra[], method: PayMethod) =>
  extras.find(({ provider }) => provider?.takes(method))?.provider

/** What an extra remembers of a row. It goes with the row, also where two rows are sent as one. */
export const extraNote =
  <Note extends object>(name: string, blank: () => Note) =>
  ({ notes }: Pick<PayRow, 'notes'>): Note => {
    notes[name] ??= blank()
    return notes[name] as Note
  }

const ofWay = extraNote('way', (): PayRow['notes'] => ({}))

/** What an extra remembers of the way a row is paid, such as its card: forgotten where the row takes another method. */
export function wayNoteOf<Note extends object>(name: string, blank: () => Note) {
  const note = extraNote(name, blank)
  return (row: PayRow): Note => note({ notes: ofWay(row) })
}

/** The first payment that still lacks something, and what. */
export function firstGap(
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

/** Its guest has yet to say how they pay: what came, or was left ahead for the order, stays as it is. */
export const isUndecided = (session: PaySession, row: PayRow): boolean =>
  !isThere(row) && paidAheadFor(session, row) !== 'order'

/** The payment that a tap is about. Where the money of the chosen row has come, the next guest's row takes its place. */
export function activeRow(session: PaySession): PayRow | undefined {
  const { rows, activeId } = session
  const open = rows.filter((row) => isUndecided(session, row))
  return open.find(({ id }) => id >= activeId) ?? open.at(-1) ?? rows.at(-1)
}

export function rowMethod(session: PaySession, row: PayRow): PayMethod | undefined {
  return session.methods.find((method) => method.id === row.methodId)
}

/** The money came on a cashier's word. */
export const isSeen = ({ came }: PayRow): boolean => came?.seen === true

/**
 * What a payment is for whose money was left with the shop before, as a deposit or on a card: one guest's share, the order that
 * is picked up, or the bill. An order's deposit stays as it is, and guests owe the rest. Null where money changes hands now.
 */
export function paidAheadFor(session: PaySession, row: PayRow): 'share' | 'order' | 'bill' | null {
  const method = rowMethod(session, row)
  if (!method || !isStoredValue(method)) return null
  if (row.share !== null) return 'share'
  return method.type === 'deposit' && isPickup(session) ? 'order' : 'bill'
}

/** The money has come: a provider says so, or a cashier saw it. */
export const isThere = ({ came }: PayRow): boolean => came !== null

/**
 * What "Pay a share" takes: the payments that somebody has chosen, or whose money has come. On an evenly divided bill that nobody
 * has touched, the next guest's.
 */
export function sharesAtHand(session: PaySession): PayRow[] {
  const named = session.rows.filter((row) => row.picked || row.part || isThere(row))
  const next = activeRow(session)
  if (named.length || !next || next.share === null) return named
  return [next]
}

/** The attempt by which a provider confirmed this payment. */
export const rowAttempt = ({ came }: PayRow): string | null => (came && !came.seen ? came.id : null)

export const MAX_REFERENCE = 120

/** What proves that the money of a payment came: a provider's attempt, the number of a slip, a cashier's word. */
export function proofOf(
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
