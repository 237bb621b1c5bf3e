import type { Trace } from '../state/command.ts'
/** Records of documents that were issued, shared or mailed. None of these rows moves money. */

/** The original of a receipt, or a copy. */
export interface ReceiptDocument extends Trace {
  id: string
  saleId: string
  kind: 'original' | 'copy'
  /** The number printed on a copy. */
  copyIndex?: number
  presentationHash: string | null
  renderVersion: number
}

/** The shop's details on paper when an original was issued. */
export interface Presentation {
  businessName: string
  address: string
  phone: string
  taxNumber: string
  receiptHeader: string
  receiptFooter: string
  reviewUrl: string
  reviewTitle: string
  receiptTemplate: string
  paperWidth: 58 | 80
  language: string
  logoHash: string
}

/** The presentations of originals by their hash. */
export type ReceiptPresentations = Record<string, Presentation>

/** A bill handed to the guests before they paid. */
export interface BillRow extends Trace {
  id: string
  ticketId: string
  storeId: string | null
  /** The revision of the ticket that was printed. */
  revision: number
  version: number
  /** 0 for the first print of a version. */
  copyIndex: number
  total: number
}

export interface BillRelease extends Trace {
  id: string
  billId: string
  ticketId: string
  storeId: string | null
  revision: number
  version: number
  reason?: string
}

/** A receipt or a statement to be sent by e-mail. The shop server sends it, and keeps its status up to date. */
export interface EmailRequest extends Trace {
  id: string
  /** Absent on a receipt. */
  kind?: 'statement'
  saleId?: string
  accountId?: string
  /** A day or an instant at each end; null leaves it open. */
  period?: { from: string | null; to: string | null }
  to: string
  status: 'queued' | 'sending' | 'sent' | 'handed_off' | 'failed' | 'bounced'
  error?: string
}

/** A receipt that was offered on WhatsApp, which doesn't report if it was sent. */
export interface ReceiptShare extends Trace {
  id: string
  saleId: string
  channel: 'whatsapp'
  phone: string
  status: 'initiated'
}
