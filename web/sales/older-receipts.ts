import { hasAllReceipts } from '../../shared/cash/expected.ts'
import { findById, isPlainObject } from '../../shared/core/validate.ts'
import type { PaymentCorrection, ReceiptRow } from '../../shared/receipts/rows.ts'
import type { OpaqueRow } from '../../shared/state/model.ts'
import { isReceiptId } from '../../shared/value/new-piece.ts'
import type { Client } from '../client/client.ts'
import { mergeCorrections, mergeRows, mergeSales, partialHistory, withWholeShifts } from '../device/fetched-receipts.ts'
import { withParams } from '../device/transport.ts'
import { t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'

/** Fetches receipts older than what this device keeps, when somebody asks for them. */

type OlderReceiptsClient = Pick<
  Client,
  'state' | 'envelope' | 'page' | 'request' | 'persist' | 'networkDown' | 'homeView'
>

type Query = Readonly<Record<string, string | number | null | undefined>>

export interface SalesPage {
  sales: ReceiptRow[]
  related: ReceiptRow[]
  corrections: PaymentCorrection[]
  /** Related rows, by the name of their list. */
  rows: Record<string, OpaqueRow[]>
  next: string | null
}

const PAGE_SIZE = 50
const SHIFT_PAGE_SIZE = 200
const MAX_SHIFT_PAGES = 20
/** Used if the server doesn't say how many days a device keeps. */
export const DEFAULT_WINDOW_DAYS = 7

const rowsOrNone = <Row>(value: unknown): Row[] => (Array.isArray(value) ? value : [])

function parsePage(answer: unknown): SalesPage {
  const { sales, related, corrections, paymentCorrections, rows, next, ...lists } = isPlainObject(answer) ? answer : {}
  return {
    sales: rowsOrNone(sales),
    related: rowsOrNone(related),
    corrections: rowsOrNone(corrections ?? paymentCorrections),
    // Third-party servers name these lists beside the receipts, and ours in `rows`.
    rows: {
      paymentProofs: rowsOrNone(lists.paymentProofs),
      saleCustomers: rowsOrNone(lists.saleCustomers),
      ...(isPlainObject(rows) && (rows as Record<string, OpaqueRow[]>)),
    },
    next: typeof next === 'string' && next ? next : null,
  }
}

export function createOlderReceipts(client: OlderReceiptsClient) {
  /** Start of the next page, by query; null after the last one. */
  const cursors = new Map<string, string | null>()

  /** Time from which this device has all receipts. */
  const windowFrom = () => (typeof client.state.history?.from === 'string' ? client.state.history.from : '')
  /** True if the server has receipts that this device lacks. */
  const partial = () => client.envelope?.demo !== true && partialHistory(client.envelope?.state)
  const canFetch = () => partial() && !client.networkDown()

  const fetchPage = async (query: Query): Promise<SalesPage> =>
    parsePage(await client.request('GET', withParams('/api/sales', query)))

  const savePages = (pages: readonly SalesPage[], completeShiftIds: readonly string[] = []) =>
    client.persist((envelope) => {
      // Merged first: what a receipt charged to an account depends on its corrections.
      const corrections = pages.flatMap((page) => page.corrections)
      const withCorrections = mergeCorrections(envelope.state, corrections)
      const rows = pages.flatMap((page) => [...page.sales, ...page.related])
      const withRelated = pages.reduce((state, page) => mergeRows(state, page.rows), withCorrections)
      return { ...envelope, state: withWholeShifts(mergeSales(withRelated, rows), completeShiftIds) }
    })

  /** Also keeps the receipts on this device. */
  async function fetchSales(query: Query): Promise<SalesPage> {
    const page = await fetchPage(query)
    await savePages([page])
    return page
  }

  /** Fetches the next receipts of this search. `done` is true after the last ones. */
  async function loadOlder({ storeId, q }: { storeId: string; q: string }): Promise<{ count: number; done: boolean }> {
    const to = windowFrom()
    const key = JSON.stringify([storeId, q, to])
    const cursor = cursors.get(key)
    if (cursor === null) return { count: 0, done: true }
    const { sales, next } = await fetchSales({ storeId, q, to, before: cursor, limit: PAGE_SIZE })
    cursors.set(key, next)
    return { count: sales.length, done: next === null }
  }

  /** Fetches a receipt that this device lacks. Refreshes an old one that it has. */
  async function ensureSale(saleId: string): Promise<void> {
    if (!saleId || !canFetch()) return
    const existing = findById(client.state.sales, saleId)
    if (!isReceiptId(client.state, saleId)) await fetchSales({ id: saleId })
    // Opens at once, and is refreshed meanwhile: somebody may have paid what it charged.
    else if (existing && existing.at < windowFrom()) void fetchSales({ id: saleId }).catch(() => undefined)
  }

  /** Fetches all receipts of a shift if this device lacks some, which needs the network. */
  async function ensureShift(shiftId: string): Promise<void> {
    const { state } = client
    const shift = findById(state.shifts, shiftId)
    if (!shift || !partial() || hasAllReceipts(state, shift)) return
    // Without its receipts, the report of the shift would show too few sales.
    if (client.networkDown()) {
      throw new Error(t('history.offlineReport', { count: Number(state.history?.days) || DEFAULT_WINDOW_DAYS }))
    }
    const pages: SalesPage[] = []
    let cursor: string | null = null
    do {
      const page = await fetchPage({ shiftId, limit: SHIFT_PAGE_SIZE, before: cursor })
      pages.push(page)
      cursor = page.next
    } while (cursor && pages.length < MAX_SHIFT_PAGES)
    await savePages(pages, cursor ? [] : [shiftId])
  }

  /** Fetches a customer's latest receipts, and returns true if it did. */
  async function ensureCustomer(customerId: string): Promise<boolean> {
    if (!customerId || !canFetch()) return false
    await fetchSales({ customerId, limit: PAGE_SIZE })
    return true
  }

  /**
   * Says that a new till is still fetching the receipts of the last weeks. Its home page shows none of them, and has
   * this banner only if the network is down.
   */
  function banner(): Markup | false {
    const { begins, days } = client.state.history ?? {}
    if (!begins || !partial() || (client.page.view === client.homeView() && !client.networkDown())) return false
    const text = t('history.begins', { count: Number(days) })
    return html`<div class="banner is-warn" role="status">${uiIcon('cloud-sync')}<span>${text}</span></div>`
  }

  /** `readSales` keeps nothing on this device. */
  return {
    banner,
    partial,
    canFetch,
    windowFrom,
    readSales: fetchPage,
    loadOlder,
    ensureSale,
    ensureShift,
    ensureCustomer,
  }
}

export type OlderReceipts = ReturnType<typeof createOlderReceipts>
