import type { State } from '../../shared/state/model.ts'
import type { Client } from '../client/client.ts'
import type { TextKey } from '../i18n.ts'
import type { OlderReceipts, SalesPage } from '../sales/older-receipts.ts'

/** Loads payments that are older than this device's data, for the review page only. */

const PAGE = 200

type Lists = Pick<State, 'sales' | 'paymentProofs' | 'saleCustomers' | 'paymentCorrections'>

interface Entry {
  /** Changes with the shop, the user and the first day of this device's data, and then loads again. */
  key: string
  pending: boolean
  notice: TextKey | null
  lists: Lists
}

/** Keeps the first position and the last content of each id. */
export function mergedById<Row extends { id: string }>(rows: readonly Row[]): Row[] {
  return [...new Map(rows.map((row) => [row.id, row])).values()]
}

/** Merged once, since years arrive in hundreds of pages. */
const mergeLists = (...parts: ReadonlyArray<Partial<Lists>>): Lists => ({
  sales: mergedById(parts.flatMap(({ sales = [] }) => sales)),
  paymentProofs: mergedById(parts.flatMap(({ paymentProofs = [] }) => paymentProofs)),
  saleCustomers: mergedById(parts.flatMap(({ saleCustomers = [] }) => saleCustomers)),
  paymentCorrections: mergedById(parts.flatMap(({ paymentCorrections = [] }) => paymentCorrections)),
})

function listsOf({ sales, related, corrections, rows }: SalesPage): Partial<Lists> {
  return { ...(rows as Partial<Lists>), sales: [...sales, ...related], paymentCorrections: corrections }
}

type HistoryClient = Pick<Client, 'state' | 'envelope' | 'page' | 'networkDown' | 'render' | 'showError'>

export function createReviewHistory(
  client: HistoryClient,
  older: Pick<OlderReceipts, 'partial' | 'windowFrom' | 'readSales'>,
) {
  let entry: Entry | null = null

  /** Old receipts never change: their refunds, corrections and proofs are new rows, which this device has. */
  function keyNow(): string {
    const { deviceId, principal } = client.envelope ?? {}
    return JSON.stringify([deviceId, principal, client.page.activeStore, older.windowFrom()])
  }

  async function load(request: Entry): Promise<void> {
    const query = { storeId: client.page.activeStore, to: older.windowFrom(), limit: PAGE }
    const readPages = new Set<string>()
    const parts: Array<Partial<Lists>> = []
    let before = ''
    try {
      do {
        readPages.add(before)
        const page = await older.readSales({ ...query, before })
        // A newer request has replaced this one.
        if (entry !== request) return
        parts.push(listsOf(page))
        before = page.next ?? ''
        if (before && readPages.has(before)) throw new Error('The same page came twice')
      } while (before)
    } catch (error) {
      request.notice = 'payrev.historyFailed'
      client.showError(error)
    }
    request.lists = mergeLists(...parts)
    request.pending = false
    if (entry === request) client.render()
  }

  /** Starts loading if needed, and returns the progress. */
  function loadIfNeeded(): Pick<Entry, 'pending' | 'notice'> {
    if (!older.partial()) return { pending: false, notice: null }
    if (client.networkDown()) return { pending: false, notice: 'payrev.historyOffline' }
    const key = keyNow()
    if (entry?.key !== key) {
      const lists = mergeLists()
      const request: Entry = { key, pending: true, notice: null, lists }
      entry = request
      // After the page is drawn.
      setTimeout(() => load(request))
    }
    return entry
  }

  const loadedLists = () => (entry?.key === keyNow() ? entry.lists : null)

  /** The state with the loaded payments. This device's data takes precedence over them. */
  function stateWithHistory(): State {
    const lists = loadedLists()
    return lists ? { ...client.state, ...mergeLists(lists, client.state) } : client.state
  }

  return {
    loadIfNeeded,
    loadedLists,
    stateWithHistory,
    reset() {
      entry = null
    },
  }
}
