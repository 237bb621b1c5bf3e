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
import { payDue, rowDue, tipAmount } from './pay-amounts.ts'
import { activeRow, type PayRow, type PaySession, rowMethod } from './pay-session.ts'
import { payFigures } from './rehearsal.ts'

/** Creates the snapshots for the customer display. Only pictures are cached. */

/** Time for which a printed bill stays on the display. */
export const BILL_DISPLAY_MS = 180_000

/** Larger logos are scaled down, since the logo is sent with every tap. */
const MAX_LOGO_LENGTH = 30_000

export interface ShownBill extends PrintedBill {
  /** Epoch milliseconds. */
  at: number
}

interface FeedDeps {
  basket: Pick<Basket, 'safeSale' | 'chargeList' | 'basketItem' | 'optionName'>
  payment(): PaySession | null
  billShown(): ShownBill | null
  /** The last sale, as long as the display thanks for it. */
  paidInfo(): Thanks | null
  /** Reads a picture as a data URL. */
  readPicture(address: string): Promise<string>
  /** Scales a picture down to the size of the display. */
  smallPicture(picture: string): Promise<string>
  /** Called when a picture has been loaded. */
  update(): void
}

const isInline = (value: unknown): value is string => typeof value === 'string' && value.startsWith('data:image/')
const firstWord = (name: string) => name.trim().split(/\s+/)[0] ?? ''

export function createDisplayFeed(client: Pick<Client, 'state' | 'page' | 'mediaSrc' | 'now'>, deps: FeedDeps) {
  const { page } = client
  const { basket } = deps
  /** Pictures by their source. Empty while one is being loaded. */
  const displayQrisCache = new Map<string, string>()
  const words = () => receiptWords(client.state.settings)

  // ---------- the order ----------

  /** Prepaid value has no priced line, so it is shown with its own price. */
  function displayLines(lines: readonly BasketLine[], sale: Pick<SalePreview, 'lines'>, promotions: boolean) {
    return lines.map((line, index): DisplayLine => {
      const item = basket.basketItem(line.itemId)
      const { name = '' } = line as { name?: string }
      const goods = { name: item?.name ?? name, quantity: line.quantity }
      if (item?.kind === 'value') {
        const price = line.price ?? item.price
        return { ...goods, detail: '', unitPrice: price, total: price }
      }
      const row = sale.lines[index]
      const detail = [
        findById(item?.variants, line.variantId)?.name,
        ...(line.modifierIds ?? []).map((id) => basket.optionName(item, id)),
        ...((promotions && row?.promotions) || []).map((promotion) => promotion.name),
      ]
      return {
        ...goods,
        detail: detail.filter(Boolean).join(' · '),
        unitPrice: row?.unitPrice ?? 0,
        total: row ? lineSubtotal(row) : 0,
      }
    })
  }

  function orderDisplay(
    lines: readonly BasketLine[],
    sale: SalePreview,
    paid: number,
    promotions = true,
  ): DisplayOrder {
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

  /** The last printed bill, until something newer concerns the customer. @public */
  function billDisplay(isPaying: boolean): Partial<DisplaySnapshot> | null {
    const { state } = client
    const printed = deps.billShown()
    const ticket = findById(state.tickets, printed?.ticketId)
    const at = client.now()
    const isOtherOrder = page.basket.length > 0 && page.currentTicket !== printed?.ticketId
    if (!printed || !ticket || isPaying || isOtherOrder || deps.paidInfo()) return null
    if (Date.parse(at) - printed.at >= BILL_DISPLAY_MS) return null
    const { version, copyIndex, split } = printed
    try {
      const sale = { ...priceTicket(state, ticket, page.activeStore, at), payments: [] } as unknown as SalePreview
      return {
        phase: 'basket',
        bill: { version, copy: copyIndex, split },
        ...orderDisplay(ticket.lines, sale, ticketPaid(state, ticket.id), false),
      }
    } catch {
      // A ticket without a valid price has no bill.
      return null
    }
  }

  // ---------- the payment ----------

  /** Undefined until the picture is loaded. The next snapshot has it. */
  function cachedPicture(name: string, make: () => Promise<string>): string | undefined {
    const cached = displayQrisCache.get(name)
    if (cached !== undefined) return cached || undefined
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

  /** Sent within the snapshot, since the display can't read the shop's files. @public */
  function displayQris(ref: string | null | undefined): string | undefined {
    if (isInline(ref)) return ref
    return isMediaRef(ref) ? cachedPicture(String(ref), () => deps.readPicture(client.mediaSrc(ref))) : undefined
  }

  /** The amount of this payment, as its code or the card terminal shows it. */
  function requestedAmount(session: PaySession, row: PayRow, fee: number): number {
    const due = rowDue(session, row)
    // Cash above the amount due is returned as change.
    if (rowMethod(session, row)?.type === 'cash') return Math.min(row.amount || due, due)
    return (row.amount || due) + fee + tipAmount(session, row)
  }

  function activePayment(session: PaySession, fees: readonly { fee: number }[]): DisplayPayment | undefined {
    const row = activeRow(session)
    const method = row && rowMethod(session, row)
    if (!row || !method) return undefined
    const qrisImage = method.type === 'qris' ? displayQris(method.qrImage) : undefined
    return {
      method: method.name,
      amount: requestedAmount(session, row, fees[session.rows.indexOf(row)]?.fee ?? 0),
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
    const tip = Math.floor(sum(session.rows, (row) => tipAmount(session, row)))
    const payment = activePayment(session, figures.rows)
    const sale = basket.safeSale(page.basket, { pricedAt: session.pricedAt })
    const { charges, ...goods } = orderDisplay(page.basket, sale, 0)
    return {
      phase: 'payment',
      ...goods,
      charges: [...charges, ...fees, ...(tip > 0 ? [{ kind: 'tip', label: t('tip.label'), amount: tip }] : [])],
      // The sheet's figure takes account of paid shares, prepaid value and rounding.
      due: figures.collect ?? payDue(session),
      ...(payment && { payment }),
    }
  }

  // ---------- the snapshot ----------

  function logo(): string | undefined {
    const { logoDataUrl } = client.state.settings
    if (!isInline(logoDataUrl)) return undefined
    return logoDataUrl.length > MAX_LOGO_LENGTH
      ? cachedPicture(logoDataUrl, () => deps.smallPicture(logoDataUrl))
      : logoDataUrl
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
    return { ...head, phase: 'basket', customer, ...orderDisplay(page.basket, basket.safeSale(), paid) }
  }

  return { displaySnapshot, billDisplay, displayQris }
}
