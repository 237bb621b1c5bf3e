import type { Trace } from '../state/command.ts'
/** Which paper exists, who made it and when. None of these rows moves money or is ever edited. */

/** One original per receipt, then its copies. */
export interface ReceiptDocument extends Trace {
  id: string
  saleId: string
  kind: 'original' | 'copy'
  /** The number printed on a copy. */
  copyIndex?: number
  presentationHash: string | null
  renderVersion: number
}

/** How the shop looked on paper when an original was issued. */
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

/** The looks that originals were issued with, each kept once. */
export type ReceiptPresentations = Record<string, Presentation>

/** A bill handed to the guests before they paid. */
export interface BillRow extends Trace {
  id: string
  ticketId: string
  storeId: string | null
  /** The ticket as it was printed. */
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

/** A receipt handed to WhatsApp. Nobody learns whether it was sent. */
export interface ReceiptShare extends Trace {
  id: string
  saleId: string
  channel: 'whatsapp'
  phone: string
  status: 'initiated'
}
