import { rowsWith } from '../../shared/core/row-index.ts'
import { frozenPresentation, receiptCopies, receiptOriginal } from '../../shared/documents/issues.ts'
import { ofShop, receiptPresentation } from '../../shared/documents/presentation.ts'
import type { Presentation } from '../../shared/documents/rows.ts'
import { type ReceiptRecord, receiptTime } from '../../shared/documents/source.ts'
import type { ReceiptRow } from '../../shared/receipts/rows.ts'
import type { Client } from '../client/client.ts'
import { createNotes } from '../device/notes.ts'
import { receiptWords } from './receipt-words.ts'

/** Which print of a receipt is its original: the first one, on the till that made the sale, soon after it. */

const ISSUE_WINDOW_MS = 30 * 60_000
const PRINTED = 'tobrena-printed-receipts'
const KEEP_PRINTED = 300
/** Long enough for the drawer and the printer, and for a cashier who goes straight on. */
const PAUSE_MS = 1500

type IssuedClient = Pick<Client, 'state' | 'envelope' | 'command' | 'now'>

export interface IssuedDeps {
  /** Choices and memories of this device alone. */
  preferences: Storage | undefined
  /** Somebody's own command comes first. */
  isBusy(): boolean
}

export function createIssued(client: IssuedClient, { preferences, isBusy }: IssuedDeps) {
  const tried = new Set<string>()
  const notes = createNotes(preferences)
  let waiting = false

  const isRecent = (time: string | null) => Date.parse(client.now()) - Date.parse(time ?? '') <= ISSUE_WINDOW_MS

  // ---------- what this device printed ----------

  function printed(): string[] {
    const ids = notes.readJson(PRINTED)
    return Array.isArray(ids) ? ids : []
  }

  function markPrinted(id: string): void {
    const others = printed().filter((other) => other !== id)
    notes.write(PRINTED, JSON.stringify([...others, id].slice(-KEEP_PRINTED)))
  }

  const isQueued = (saleId: string) =>
    (client.envelope?.hwIntents ?? []).some(({ source }) => source.kind === 'receipt' && source.id === saleId)

  /** Whether one more print of it is a copy. */
  function isCopy(sale: ReceiptRecord & { deviceId?: string }): boolean {
    const { state, envelope } = client
    if (receiptCopies(state, sale.id).length || printed().includes(sale.id) || isQueued(sale.id)) return true
    return sale.deviceId !== envelope?.deviceId || !isRecent(receiptTime(sale))
  }

  // ---------- the looks an original keeps ----------

  const presentationFor = ({ id }: Pick<ReceiptRecord, 'id'>): Presentation | null =>
    frozenPresentation(client.state, id)

  function pendingOriginals(): ReceiptRow[] {
    const { envelope } = client
    // Somebody may have signed out since the sale.
    if (!envelope?.deviceId) return []
    const { state } = envelope
    const isSent = (saleId: string) =>
      envelope.outbox.some(({ type, data }) => type === 'receipt.issue' && 'saleId' in data && data.saleId === saleId)
    return rowsWith(state.sales, 'deviceId', envelope.deviceId).filter(
      ({ id, at }) => isRecent(at) && !tried.has(id) && !receiptOriginal(state, id) && !isSent(id),
    )
  }

  async function issueNext(): Promise<void> {
    waiting = false
    const [sale] = pendingOriginals()
    if (!sale) return
    if (!isBusy()) {
      tried.add(sale.id)
      const { settings } = ofShop(client.state, sale.storeId)
      const presentation = receiptPresentation(settings, { language: receiptWords(settings).language })
      // The receipt is good without it: a later one is then drawn with the looks of its day.
      await client
        .command('receipt.issue', { saleId: sale.id, presentation }, { background: true })
        .catch(console.error)
    }
    issueSoon()
  }

  /** Keeps the looks of the receipts just made, one at a time, when nobody waits for the till. */
  function issueSoon(): void {
    if (waiting) return
    waiting = true
    setTimeout(issueNext, PAUSE_MS)
  }

  return { presentationFor, markPrinted, isCopy, issueSoon }
}

export type Issued = ReturnType<typeof createIssued>
