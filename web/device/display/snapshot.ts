/** All that a customer's screen ever knows of a sale: worded, priced, and with its pictures in it. */

/** A till's own note that it publishes to a display, so that it goes on after a restart. */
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

/** What a customer signs. */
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
  /** What is still to pay, where it isn't the total. */
  due?: number
}

export interface DisplayPayment {
  method: string
  amount: number
  /** The shop's own code. */
  qrisImage?: string
  /** A live one, as text. */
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
