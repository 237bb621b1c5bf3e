import { saleVisible } from '../access/visibility.ts'
import { customersOf } from '../customers/sale-customer.ts'
import { paymentProofsOf } from '../payments/proof-history.ts'
import { saleTime } from '../receipts/receipt-lists.ts'
import { effectivePayments } from '../receipts/records.ts'
import type { ReceiptRow } from '../receipts/rows.ts'
import type { State } from '../state/model.ts'
import { createAccountNameLookup } from '../value/about-line.ts'

/** Which receipts the list keeps. It runs over years of them at every letter typed. */

export interface SaleQuery {
  storeId: string
  role: string
  actorId: string
  text: string
}

type Sold = ReceiptRow & { createdBy?: string }

/** Visibility depends on who sold and in which shift, and those are few. */
function visibleTo(state: State, { role, actorId }: SaleQuery): (sale: Sold) => boolean {
  const answers = new Map<string | null | undefined, Array<{ like: Sold; visible: boolean }>>()
  return (sale) => {
    const { shiftId, staffId, actor, createdBy } = sale
    const inShift = answers.get(shiftId) ?? []
    const known = inShift.find(
      ({ like }) => like.staffId === staffId && like.actor === actor && like.createdBy === createdBy,
    )
    if (known) return known.visible
    const visible = saleVisible(state, { role, actorId }, sale)
    answers.set(shiftId, [...inShift, { like: sale, visible }])
    return visible
  }
}

function textOf(state: State): (sale: ReceiptRow) => string {
  const customers = new Map(state.customers.map(({ id, name }) => [id, name]))
  const customerOf = customersOf(state)
  const hasRows = Boolean(state.paymentProofs?.length)
  const proofText = (sale: ReceiptRow) => {
    if (!hasRows && !sale.payments?.some((payment) => payment.proof)) return ''
    return paymentProofsOf(state, sale)
      .map(({ label, tags }) => [label ?? '', ...tags].join(' '))
      .join(' ')
  }
  const accountOf = createAccountNameLookup(state)
  const accountText = (sale: ReceiptRow) => {
    const payments = effectivePayments(state, sale)
    if (!payments.some((payment) => payment.accountId)) return ''
    return payments.map((payment) => accountOf(sale, payment)).join(' ')
  }
  return (sale: ReceiptRow & { number?: string; receiptNumber?: string }) => {
    const customerId = customerOf(sale)
    const customer = customerId ? (customers.get(customerId) ?? customerId) : '—'
    const number = `${sale.number ?? ''} ${sale.receiptNumber ?? ''}`
    return `${number} ${sale.id} ${customer} ${accountText(sale)} ${proofText(sale)}`.toLowerCase()
  }
}

/** Instants of one form are compared as texts: there are years of them. */
function newestFirst(a: ReceiptRow, b: ReceiptRow): number {
  const [time, otherTime] = [saleTime(a), saleTime(b)]
  if (time === otherTime) return 0
  return time < otherTime ? 1 : -1
}

/** The receipts of one shop that the member may see and that hold the text, newest first. */
export function findSales(state: State, query: SaleQuery): ReceiptRow[] {
  const visible = visibleTo(state, query)
  const wanted = query.text.trim().toLowerCase()
  const text = wanted ? textOf(state) : undefined
  const found = state.sales
    .filter(
      (sale) =>
        (!sale.storeId || sale.storeId === query.storeId) && visible(sale) && (!text || text(sale).includes(wanted)),
    )
    .reverse()
  // What another till sold yesterday may arrive after today's first sale; mostly they stand in their order.
  const inOrder = found.every((sale, at) => at === 0 || newestFirst(found[at - 1] as ReceiptRow, sale) <= 0)
  return inOrder ? found : found.sort(newestFirst)
}
