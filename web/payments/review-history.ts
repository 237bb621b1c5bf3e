import type { State } from '../../shared/state/model.ts'
import type { Client } from '../client/client.ts'
import type { TextKey } from '../i18n.ts'
import type { OlderReceipts, SalesPage } from '../sales/older-receipts.ts'

/** The payments from before what this device holds, read for the page alone. */

const PAGE = 200

type Lists = Pick<State, 'sales' | 'paymentProofs' | 'saleCustomers' | 'paymentCorrections'>

interface Entry {
  /** What it was read for: another shop, another reader, or news from the server ask again. */
  key: string
  pending: boolean
  notice: TextKey | null
  lists: Lists
}

/** Each id once, where it stood first, with the content that came last. */
export function mergedById<Row extends { id: string }>(rows: readonly Row[] = [], more: readonly Row[] = []): Row[] {
  return [...new Map([...rows, ...more].map((row) => [row.id, row])).values()]
}

/** All at once: years come in hundreds of parts. */
const joined = (...parts: ReadonlyArray<Partial<Lists>>): Lists => ({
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

  function keyNow(): string {
    const { deviceId, principal, pullTag } = client.envelope ?? {}
    return JSON.stringify([deviceId, principal, client.page.activeStore, pullTag])
  }

  async function load(own: Entry): Promise<void> {
    const query = { storeId: client.page.activeStore, to: older.windowFrom(), limit: PAGE }
    const seen = new Set<string>()
    const parts: Array<Partial<Lists>> = []
    let before = ''
    try {
      do {
        seen.add(before)
        const page = await older.readSales({ ...query, before })
        // Somebody asks for something else by now.
        if (entry !== own) return
        parts.push(listsOf(page))
        before = page.next ?? ''
        if (before && seen.has(before)) throw new Error('The same page came twice')
      } while (before)
    } catch (error) {
      own.notice = 'payrev.historyFailed'
      client.showError(error)
    }
    own.lists = joined(...parts)
    own.pending = false
    if (entry === own) client.render()
  }

  /** Starts reading where that is due, and tells how it stands. */
  function follow(): Pick<Entry, 'pending' | 'notice'> {
    if (!older.partial()) return { pending: false, notice: null }
    if (client.networkDown()) return { pending: false, notice: 'payrev.historyOffline' }
    const key = keyNow()
    if (entry?.key !== key) {
      const lists = joined()
      const own: Entry = { key, pending: true, notice: null, lists }
      entry = own
      // Once the page stands.
      setTimeout(() => load(own))
    }
    return entry
  }

  const read = () => (entry?.key === keyNow() ? entry.lists : null)

  /** What this device holds counts for more than what was read before. */
  function state(): State {
    const lists = read()
    return lists ? { ...client.state, ...joined(lists, client.state) } : client.state
  }

  return {
    follow,
    read,
    state,
    retry() {
      entry = null
    },
  }
}
