import { saleVisible } from '../access/visibility.ts'
import { createCustomerLookup } from '../customers/sale-customer.ts'
import { paymentProofsOf } from '../payments/proof-history.ts'
import { saleTime } from '../receipts/receipt-lists.ts'
import { effectivePayments } from '../receipts/records.ts'
import type { ReceiptRow } from '../receipts/rows.ts'
import type { State } from '../state/model.ts'
import { createAccountNameLookup } from '../value/describe-move.ts'

/** Searches the list of receipts. It runs through years of them at every key press. */

export interface SaleQuery {
  storeId: string
  role: string
  actorId: string
  text: string
}

type SoldReceipt = ReceiptRow & { createdBy?: string }

/** Caches the answers: visibility depends only on the shift and on who sold. */
function visibilityTest(state: State, { role, actorId }: SaleQuery): (sale: SoldReceipt) => boolean {
  const answers = new Map<string | null | undefined, Array<{ like: SoldReceipt; visible: boolean }>>()
  return (sale) => {
    const { shiftId, staffId, actor, createdBy } = sale
    const inShift = answers.get(shiftId) ?? []
    const answer = inShift.find(
      ({ like }) => like.staffId === staffId && like.actor === actor && like.createdBy === createdBy,
    )
    if (answer) return answer.visible
    const visible = saleVisible(state, { role, actorId }, sale)
    answers.set(shiftId, [...inShift, { like: sale, visible }])
    return visible
  }
}

function searchTextReader(state: State): (sale: ReceiptRow) => string {
  const customers = new Map(state.customers.map(({ id, name }) => [id, name]))
  const customerOf = createCustomerLookup(state)
  const hasProofChanges = Boolean(state.paymentProofs?.length)
  const proofText = (sale: ReceiptRow) => {
    if (!hasProofChanges && !sale.payments?.some((payment) => payment.proof)) return ''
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

/** Compares ISO times as strings, since parsing years of them is slow. */
function newestFirst(a: ReceiptRow, b: ReceiptRow): number {
  const [time, otherTime] = [saleTime(a), saleTime(b)]
  if (time === otherTime) return 0
  return time < otherTime ? 1 : -1
}

/** Returns the matching receipts of a shop that the member may see, newest first. */
export function findSales(state: State, query: SaleQuery): ReceiptRow[] {
  const isVisible = visibilityTest(state, query)
  const searched = query.text.trim().toLowerCase()
  const searchText = searched ? searchTextReader(state) : undefined
  const sales = state.sales
    .filter(
      (sale) =>
        (!sale.storeId || sale.storeId === query.storeId) &&
        isVisible(sale) &&
        (!searchText || searchText(sale).includes(searched)),
    )
    .reverse()
  // Sales of other tills may arrive late, but most lists are in order already.
  const isSorted = sales.every((sale, at) => at === 0 || newestFirst(sales[at - 1] as ReceiptRow, sale) <= 0)
  return isSorted ? sales : sales.sort(newestFirst)
}
