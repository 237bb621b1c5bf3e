import { rowsWith } from '../../shared/core/row-index.ts'
import { receiptPresentation, withShopDetails } from '../../shared/documents/presentation.ts'
import { frozenPresentation, receiptCopies, receiptOriginal } from '../../shared/documents/receipt-documents.ts'
import type { Presentation } from '../../shared/documents/rows.ts'
import { type ReceiptRecord, receiptTime } from '../../shared/documents/source.ts'
import type { ReceiptRow } from '../../shared/receipts/rows.ts'
import type { Client } from '../client/client.ts'
import { createNotes } from '../device/notes.ts'
import { receiptWords } from './receipt-words.ts'

/**
 * The original of a receipt is its first print, on the till that made the sale and soon after it. All others are
 * copies.
 */

const ISSUE_WINDOW_MS = 30 * 60_000
const PRINTED_IDS_KEY = 'tobrena-printed-receipts'
const KEEP_PRINTED = 300
/** Leaves time for the drawer, the printer and the cashier's next step. */
const ISSUE_DELAY_MS = 1500

type OriginalsClient = Pick<Client, 'state' | 'envelope' | 'command' | 'now'>

export interface OriginalsDeps {
  /** The local storage of this device. */
  preferences: Storage | undefined
  /** Commands of the user go first. */
  isBusy(): boolean
}

export function createReceiptOriginals(client: OriginalsClient, { preferences, isBusy }: OriginalsDeps) {
  const triedIds = new Set<string>()
  const notes = createNotes(preferences)
  let isScheduled = false

  const isRecent = (time: string | null) => Date.parse(client.now()) - Date.parse(time ?? '') <= ISSUE_WINDOW_MS

  // ---------- prints of this device ----------

  function printedIds(): string[] {
    const ids = notes.readJson(PRINTED_IDS_KEY)
    return Array.isArray(ids) ? ids : []
  }

  function markPrinted(id: string): void {
    const otherIds = printedIds().filter((printedId) => printedId !== id)
    notes.write(PRINTED_IDS_KEY, JSON.stringify([...otherIds, id].slice(-KEEP_PRINTED)))
  }

  const isPrintQueued = (saleId: string) =>
    (client.envelope?.hwIntents ?? []).some(({ source }) => source.kind === 'receipt' && source.id === saleId)

  /** True if the next print of this receipt is a copy. */
  function isCopy(sale: ReceiptRecord & { deviceId?: string }): boolean {
    const { state, envelope } = client
    if (receiptCopies(state, sale.id).length || printedIds().includes(sale.id) || isPrintQueued(sale.id)) return true
    return sale.deviceId !== envelope?.deviceId || !isRecent(receiptTime(sale))
  }

  // ---------- the presentation of originals ----------

  const presentationFor = ({ id }: Pick<ReceiptRecord, 'id'>): Presentation | null =>
    frozenPresentation(client.state, id)

  function pendingOriginals(): ReceiptRow[] {
    const { envelope } = client
    // The user may have signed out since the sale.
    if (!envelope?.deviceId) return []
    const { state } = envelope
    const isIssueQueued = (saleId: string) =>
      envelope.outbox.some(({ type, data }) => type === 'receipt.issue' && 'saleId' in data && data.saleId === saleId)
    return rowsWith(state.sales, 'deviceId', envelope.deviceId).filter(
      ({ id, at }) => isRecent(at) && !triedIds.has(id) && !receiptOriginal(state, id) && !isIssueQueued(id),
    )
  }

  /** Stores the presentation of one new receipt, then schedules the next. */
  async function issueNext(): Promise<void> {
    isScheduled = false
    const [sale] = pendingOriginals()
    if (!sale) return
    if (!isBusy()) {
      triedIds.add(sale.id)
      const { settings } = withShopDetails(client.state, sale.storeId)
      const presentation = receiptPresentation(settings, { language: receiptWords(settings).language })
      // Receipts are valid without it: copies then have the shop's presentation of their own day.
      await client
        .command('receipt.issue', { saleId: sale.id, presentation }, { background: true })
        .catch(console.error)
    }
    scheduleIssue()
  }

  /** Stores the presentation of new receipts in the background, one at a time. */
  function scheduleIssue(): void {
    if (isScheduled) return
    isScheduled = true
    setTimeout(issueNext, ISSUE_DELAY_MS)
  }

  return { presentationFor, markPrinted, isCopy, scheduleIssue }
}

export type ReceiptOriginals = ReturnType<typeof createReceiptOriginals>
