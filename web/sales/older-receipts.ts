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

/** Receipts older than what this device holds, read from the server when somebody asks for them. */

type OlderReceiptsClient = Pick<
  Client,
  'state' | 'envelope' | 'page' | 'request' | 'persist' | 'networkDown' | 'homeView'
>

type Query = Readonly<Record<string, string | number | null | undefined>>

export interface SalesPage {
  sales: ReceiptRow[]
  related: ReceiptRow[]
  corrections: PaymentCorrection[]
  /** What belongs to them, by list. */
  rows: Record<string, OpaqueRow[]>
  next: string | null
}

const PAGE = 50
const SHIFT_PAGE = 200
const SHIFT_PAGES = 20
/** Where the server doesn't say how many. */
export const KEPT_DAYS = 7

const rowsIn = <Row>(value: unknown): Row[] => (Array.isArray(value) ? value : [])

function readPage(answer: unknown): SalesPage {
  const { sales, related, corrections, paymentCorrections, rows, next } = isPlainObject(answer) ? answer : {}
  return {
    sales: rowsIn(sales),
    related: rowsIn(related),
    corrections: rowsIn(corrections ?? paymentCorrections),
    rows: isPlainObject(rows) ? (rows as Record<string, OpaqueRow[]>) : {},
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

  const read = async (query: Query): Promise<SalesPage> =>
    readPage(await client.request('GET', withParams('/api/sales', query)))

  const keep = (pages: readonly SalesPage[], wholeShifts: readonly string[] = []) =>
    client.persist((envelope) => {
      // What a receipt charged to an account is read with its corrections.
      const corrections = pages.flatMap((page) => page.corrections)
      const corrected = mergeCorrections(envelope.state, corrections)
      const rows = pages.flatMap((page) => [...page.sales, ...page.related])
      const around = pages.reduce((state, page) => mergeRows(state, page.rows), corrected)
      return { ...envelope, state: withWholeShifts(mergeSales(around, rows), wholeShifts) }
    })

  async function fetchSales(query: Query): Promise<SalesPage> {
    const page = await read(query)
    await keep([page])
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
    if (!saleId || !canFetch()) return
    const known = findById(client.state.sales, saleId)
    if (!isReceiptId(client.state, saleId)) await fetchSales({ id: saleId })
    // It opens at once; somebody may have paid what it charged since.
    else if (known && known.at < windowFrom()) void fetchSales({ id: saleId }).catch(() => undefined)
  }

  async function ensureShift(shiftId: string): Promise<void> {
    const { state } = client
    const shift = findById(state.shifts, shiftId)
    if (!shift || !partial() || hasAllReceipts(state, shift)) return
    // Its report would say that it sold nothing, or less than it did.
    if (client.networkDown()) {
      throw new Error(t('history.offlineReport', { count: Number(state.history?.days) || KEPT_DAYS }))
    }
    const pages: SalesPage[] = []
    let before: string | null = null
    do {
      const page = await read({ shiftId, limit: SHIFT_PAGE, before })
      pages.push(page)
      before = page.next
    } while (before && pages.length < SHIFT_PAGES)
    await keep(pages, before ? [] : [shiftId])
  }

  async function ensureCustomer(customerId: string): Promise<boolean> {
    if (!customerId || !canFetch()) return false
    await fetchSales({ customerId, limit: PAGE })
    return true
  }

  /** On a new till the weeks are still on their way. What it opens with shows none of them, unless they don't come. */
  function banner(): Markup | false {
    const { begins, days } = client.state.history ?? {}
    if (!begins || !partial() || (client.page.view === client.homeView() && !client.networkDown())) return false
    const words = t('history.begins', { count: Number(days) })
    return html`<div class="banner is-warn" role="status">${uiIcon('cloud-sync')}<span>${words}</span></div>`
  }

  /** For a page's own reading: nothing of it is kept. */
  return { banner, partial, canFetch, windowFrom, readSales: read, loadOlder, ensureSale, ensureShift, ensureCustomer }
}

export type OlderReceipts = ReturnType<typeof createOlderReceipts>
