/** Everything that a customer display gets: formatted texts, prices and pictures. */

/** Stored while displays are paired, so that a till publishes again after a restart. */
export const LINK_KEY = 'tobrena-display-link'

export interface DisplayLine {
  name: string
  detail: string
  quantity: number
  unitPrice: number
  total: number
}

export interface DisplayCharge {
  kind: string
  label: string
  amount: number
  included?: boolean
}

export interface SignText {
  id: string
  title: string
  text: string
}

interface DisplayHead {
  lang: string
  currency: string
  store: { name: string; logo?: string }
}

/** The sums of a basket or a bill. */
export interface DisplayOrder {
  lines: readonly DisplayLine[]
  subtotal: number
  discount: number
  charges: readonly DisplayCharge[]
  total: number
  /** The amount left to pay, if it isn't the total. */
  due?: number
}

export interface DisplayPayment {
  method: string
  amount: number
  /** A picture of the shop's own QRIS code. */
  qrisImage?: string
  /** The content of a QRIS code for this payment. */
  qrContent?: string
  split: boolean
}

export interface DisplaySnapshot extends DisplayHead, Partial<DisplayOrder> {
  phase: 'idle' | 'basket' | 'payment' | 'paid' | 'sign'
  customer?: string
  bill?: { version: number; copy: number; split: ReadonlyArray<{ n: number; amount: number }> }
  payment?: DisplayPayment
  paid?: number
  change?: number
  review?: { url: string; title: string }
  sign?: SignText
}

export interface Thanks {
  paid: number
  change: number
}
