import { rowsWith } from '../../shared/core/row-index.ts'
import { findById, isPlainObject } from '../../shared/core/validate.ts'
import type { PaymentCorrection, ReceiptRow } from '../../shared/sale/receipt-rows.ts'
import type { Client } from '../app/client.ts'
import { mergeCorrections, mergeSales, partialHistory } from '../device/fetched-receipts.ts'
import { withParams } from '../device/transport.ts'
import { t } from '../i18n.ts'

/** Receipts older than what this device holds, read from the server when somebody asks for them. */

export type OlderReceiptsClient = Pick<Client, 'state' | 'envelope' | 'request' | 'persist' | 'networkDown'>

interface SalesPage {
  sales: ReceiptRow[]
  related: ReceiptRow[]
  corrections: PaymentCorrection[]
  next: string | null
}

const PAGE = 50
const SHIFT_PAGE = 200
const SHIFT_PAGES = 20
/** Where the server doesn't say how many. */
export const KEPT_DAYS = 7

const rowsIn = <Row>(value: unknown): Row[] => (Array.isArray(value) ? value : [])

function readPage(answer: unknown): SalesPage {
  const { sales, related, corrections, paymentCorrections, next } = isPlainObject(answer) ? answer : {}
  return {
    sales: rowsIn(sales),
    related: rowsIn(related),
    corrections: rowsIn(corrections ?? paymentCorrections),
    next: typeof next === 'string' && next ? next : null,
  }
}

export function createOlderReceipts(client: OlderReceiptsClient) {
  /** Where the next page of each list begins; null after its last. */
  const cursors = new Map<string, string | null>()

  /** The first instant that this device holds. */
  const windowFrom = () => (typeof client.state.history?.from === 'string' ? client.state.history.from : '')
  const partial = () => client.envelope?.demo !== true && partialHistory(client.envelope?.state)
  const canFetch = () => partial() && !client.networkDown()

  async function fetchSales(query: Readonly<Record<string, string | number | null | undefined>>): Promise<SalesPage> {
    const page = readPage(await client.request('GET', withParams('/api/sales', query)))
    await client.persist((envelope) => {
      // What a receipt charged to an account is read with its corrections.
      const corrected = mergeCorrections(envelope.state, page.corrections)
      return { ...envelope, state: mergeSales(corrected, [...page.sales, ...page.related]) }
    })
    return page
  }

  async function loadOlder({ storeId, q }: { storeId: string; q: string }): Promise<{ count: number; done: boolean }> {
    const to = windowFrom()
    const key = JSON.stringify([storeId, q, to])
    const before = cursors.get(key)
    if (before === null) return { count: 0, done: true }
    const { sales, next } = await fetchSales({ storeId, q, to, before, limit: PAGE })
    cursors.set(key, next)
    return { count: sales.length, done: next === null }
  }

  async function ensureSale(saleId: string): Promise<void> {
    if (saleId && canFetch() && !findById(client.state.sales, saleId)) await fetchSales({ id: saleId })
  }

  async function ensureShift(shiftId: string): Promise<void> {
    const { shifts, sales, history } = client.state
    const shift = findById(shifts, shiftId)
    if (!shift || !partial() || (shift.openedAt ?? '') >= windowFrom()) return
    if (client.networkDown()) {
      if (rowsWith(sales, 'shiftId', shiftId).some((row) => row.at < windowFrom())) return
      // Its report would say that it sold nothing.
      throw new Error(t('history.offlineReport', { days: Number(history?.days) || KEPT_DAYS }))
    }
    let before: string | null = null
    for (let page = 0; page < SHIFT_PAGES; page++) {
      const { next } = await fetchSales({ shiftId, limit: SHIFT_PAGE, before })
      if (!next) return
      before = next
    }
  }

  async function ensureCustomer(customerId: string): Promise<void> {
    if (customerId && canFetch()) await fetchSales({ customerId, limit: PAGE })
  }

  return { partial, canFetch, windowFrom, loadOlder, ensureSale, ensureShift, ensureCustomer }
}

export type OlderReceipts = ReturnType<typeof createOlderReceipts>
