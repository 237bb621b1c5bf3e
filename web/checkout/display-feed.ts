import { sum } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import { lineSubtotal } from '../../shared/receipts/charges.ts'
import { ticketPaid } from '../../shared/receipts/held-parts.ts'
import type { BasketLine, SalePreview } from '../../shared/sale/rows.ts'
import { amountToCollect } from '../../shared/sale/value-rows.ts'
import { priceTicket } from '../../shared/tickets/open-total.ts'
import type { Client } from '../client/client.ts'
import type {
  DisplayCharge,
  DisplayLine,
  DisplayOrder,
  DisplayPayment,
  DisplaySnapshot,
  Thanks,
} from '../device/display/snapshot.ts'
import { isMediaRef } from '../device/media.ts'
import type { PrintedBill } from '../documents/bills.ts'
import { receiptWords } from '../documents/receipt-words.ts'
import type { Basket } from '../till/basket.ts'
import { onTopOf, payDue, rowDue } from './pay-amounts.ts'
import { activeRow, type PayRow, type PaySession, rowMethod } from './pay-session.ts'
import { payFigures } from './rehearsal.ts'

/** What the customer may see of the till now. It remembers nothing but pictures. */

/** How long a bill that was just printed stays on the display. */
export const BILL_DISPLAY_MS = 180_000

/** The logo goes out with every tap: a heavier one would come late over a phone's network. */
const HEAVY = 30_000

export interface ShownBill extends PrintedBill {
  /** Epoch milliseconds. */
  at: number
}

interface FeedDeps {
  basket: Pick<Basket, 'safeSale' | 'chargeList' | 'basketItem' | 'optionName'>
  /** The open payment sheet. */
  payment(): PaySession | null
  billShown(): ShownBill | null
  /** The sale that was just paid. */
  paidInfo(): Thanks | null
  /** Gives a picture as a data address. */
  readPicture(address: string): Promise<string>
  /** The same picture, no larger than a display shows it. */
  smallPicture(picture: string): Promise<string>
  /** A picture has come. */
  update(): void
}

const isInline = (value: unknown): value is string => typeof value === 'string' && value.startsWith('data:image/')
const firstWord = (name: string) => name.trim().split(/\s+/)[0] ?? ''

export function createDisplayFeed(client: Pick<Client, 'state' | 'page' | 'mediaSrc' | 'now'>, deps: FeedDeps) {
  const { page } = client
  const { basket } = deps
  /** Pictures by what they were made from; empty while one is on its way. */
  const displayQrisCache = new Map<string, string>()
  const words = () => receiptWords(client.state.settings)

  // ---------- the order ----------

  /** Value that is sold stands below the goods: it has a price of its own, and no priced line. */
  function displayLines(lines: readonly BasketLine[], sale: Pick<SalePreview, 'lines'>, promotions: boolean) {
    return lines.map((line, index): DisplayLine => {
      const item = basket.basketItem(line.itemId)
      const { name = '' } = line as { name?: string }
      const known = { name: item?.name ?? name, quantity: line.quantity }
      if (item?.kind === 'value') {
        const price = line.price ?? item.price
        return { ...known, detail: '', unitPrice: price, total: price }
      }
      const row = sale.lines[index]
      const detail = [
        findById(item?.variants, line.variantId)?.name,
        ...(line.modifierIds ?? []).map((id) => basket.optionName(item, id)),
        ...((promotions && row?.promotions) || []).map((promotion) => promotion.name),
      ]
      return {
        ...known,
        detail: detail.filter(Boolean).join(' · '),
        unitPrice: row?.unitPrice ?? 0,
        total: row ? lineSubtotal(row) : 0,
      }
    })
  }

  function order(lines: readonly BasketLine[], sale: SalePreview, paid: number, promotions = true): DisplayOrder {
    const { subtotal, discount, valueTotal } = sale
    const total = amountToCollect(sale)
    const value = { kind: 'value', label: words().t('prepaid.basketValue'), amount: valueTotal ?? 0 }
    return {
      lines: displayLines(lines, sale, promotions),
      subtotal,
      discount,
      total,
      charges: [...basket.chargeList(sale, true), ...(valueTotal ? [value] : [])],
      ...(paid > 0 && { due: Math.max(0, total - paid) }),
    }
  }

  /** The bill that was just printed, as long as nothing newer concerns the customer. @public */
  function billDisplay(paying: boolean): Partial<DisplaySnapshot> | null {
    const { state } = client
    const shown = deps.billShown()
    const ticket = findById(state.tickets, shown?.ticketId)
    const at = client.now()
    const isOther = page.basket.length > 0 && page.currentTicket !== shown?.ticketId
    if (!shown || !ticket || paying || isOther || deps.paidInfo()) return null
    if (Date.parse(at) - shown.at >= BILL_DISPLAY_MS) return null
    const { version, copyIndex, split } = shown
    try {
      const sale = { ...priceTicket(state, ticket, page.activeStore, at), payments: [] } as unknown as SalePreview
      return {
        phase: 'basket',
        bill: { version, copy: copyIndex, split },
        ...order(ticket.lines, sale, ticketPaid(state, ticket.id), false),
      }
    } catch {
      // Without a price there is no bill either.
      return null
    }
  }

  // ---------- the payment ----------

  /** What is being made comes with the next snapshot. */
  function onceMade(name: string, make: () => Promise<string>): string | undefined {
    const known = displayQrisCache.get(name)
    if (known !== undefined) return known || undefined
    displayQrisCache.set(name, '')
    make().then(
      (picture) => {
        displayQrisCache.set(name, picture)
        deps.update()
      },
      () => displayQrisCache.delete(name),
    )
    return undefined
  }

  /** The shop's code must travel with the snapshot: the display may read nothing of the shop. @public */
  function displayQris(ref: string | null | undefined): string | undefined {
    if (isInline(ref)) return ref
    return isMediaRef(ref) ? onceMade(String(ref), () => deps.readPicture(client.mediaSrc(ref))) : undefined
  }

  /** What the customer is asked for by this payment, as its code or terminal says it. */
  function asked(session: PaySession, row: PayRow, fee: number): number {
    const due = rowDue(session, row)
    // Of cash, what is handed over above it comes back.
    if (rowMethod(session, row)?.type === 'cash') return Math.min(row.amount || due, due)
    return (row.amount || due) + fee + onTopOf(session, row)
  }

  function activePayment(session: PaySession, fees: readonly { fee: number }[]): DisplayPayment | undefined {
    const row = activeRow(session)
    const method = row && rowMethod(session, row)
    if (!row || !method) return undefined
    const qrisImage = method.type === 'qris' ? displayQris(method.qrImage) : undefined
    return {
      method: method.name,
      amount: asked(session, row, fees[session.rows.indexOf(row)]?.fee ?? 0),
      ...(qrisImage && { qrisImage }),
      split: session.rows.length > 1,
    }
  }

  function paymentDisplay(session: PaySession): Partial<DisplaySnapshot> {
    const { t, number } = words()
    const figures = payFigures(session)
    const fees = figures.rows.flatMap(({ fee, rate }, index): DisplayCharge[] => {
      const row = session.rows[index]
      const { name = '' } = (row && rowMethod(session, row)) ?? {}
      return fee ? [{ kind: 'fee', label: t('receipt.surcharge', { name, rate: number(rate) }), amount: fee }] : []
    })
    const tip = Math.floor(sum(session.rows, (row) => onTopOf(session, row)))
    const payment = activePayment(session, figures.rows)
    const sale = basket.safeSale(page.basket, { pricedAt: session.pricedAt })
    const { charges, ...goods } = order(page.basket, sale, 0)
    return {
      phase: 'payment',
      ...goods,
      charges: [...charges, ...fees, ...(tip > 0 ? [{ kind: 'tip', label: t('tip.label'), amount: tip }] : [])],
      // Shares that were paid, value, and coins that don't exist: the sheet knows what it collects.
      due: figures.collect ?? payDue(session),
      ...(payment && { payment }),
    }
  }

  // ---------- the whole ----------

  function logo(): string | undefined {
    const { logoDataUrl } = client.state.settings
    if (!isInline(logoDataUrl)) return undefined
    return logoDataUrl.length > HEAVY ? onceMade(logoDataUrl, () => deps.smallPicture(logoDataUrl)) : logoDataUrl
  }

  function displaySnapshot(): DisplaySnapshot {
    const { state } = client
    const { settings } = state
    const { businessName, currency, reviewUrl, reviewTitle } = settings
    const store = findById(state.stores, page.activeStore)
    const picture = logo()
    const head = {
      lang: words().language,
      currency: currency || 'IDR',
      store: {
        name: businessName || store?.name || page.activeStore,
        ...(picture && { logo: picture }),
      },
    }
    const session = deps.payment()
    const bill = billDisplay(session !== null)
    if (bill) return { ...head, phase: 'basket', ...bill }
    if (!page.basket.length) {
      const thanks = deps.paidInfo()
      if (!thanks) return { ...head, phase: 'idle' }
      return { ...head, phase: 'paid', ...thanks, review: { url: reviewUrl || '', title: reviewTitle || '' } }
    }
    const buyer = findById(state.customers, page.customerId)
    const customer = firstWord(buyer?.name?.trim() || page.customerId || '')
    if (session) return { ...head, phase: 'payment', customer, ...paymentDisplay(session) }
    const paid = ticketPaid(state, page.currentTicket)
    return { ...head, phase: 'basket', customer, ...order(page.basket, basket.safeSale(), paid) }
  }

  return { displaySnapshot, billDisplay, displayQris }
}
