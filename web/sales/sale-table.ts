import { groupBy } from '../../shared/core/groups.ts'
import { rowById } from '../../shared/core/row-index.ts'
import { saleCustomerOf } from '../../shared/customers/sale-customer.ts'
import { receiptName } from '../../shared/documents/source.ts'
import {
  dayNumber,
  listedTotal,
  noonOfDay,
  paymentKind,
  type RefundInfo,
  refundsBySale,
  type SaleRefunds,
  saleTime,
} from '../../shared/receipts/receipt-lists.ts'
import { effectivePayments } from '../../shared/receipts/records.ts'
import type { ReceiptRow } from '../../shared/receipts/rows.ts'
import type { PaymentRow } from '../../shared/sale/rows.ts'
import { createAccountNameLookup } from '../../shared/value/describe-move.ts'
import type { Client } from '../client/client.ts'
import { formatDate, getLanguage, t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { payIcon } from '../ui/icons.ts'
import { primary } from '../ui/kit.ts'
import { live, longList } from '../ui/live.ts'
import { createMemo } from '../ui/memo.ts'
import { methodName } from '../ui/method-name.ts'
import { empty, tag } from '../ui/states.ts'
import { type ListColumn, rowButton, rowCells, table } from '../ui/tables.ts'

type SaleTableClient = Pick<Client, 'state' | 'money' | 'now' | 'can'>

const TIME: Intl.DateTimeFormatOptions = { hour: '2-digit', minute: '2-digit' }
/** Over the first receipt stand the search, what one can do, and the names of the columns. */
const DAY = { height: 44, above: 180 }
const NONE: SaleRefunds = { total: 0, lines: [], voided: false }

const dayOf = (sale: ReceiptRow): number => dayNumber(saleTime(sale))

function dayTitle(day: number, today: number): string {
  const noon = noonOfDay(day)
  const year = noon.slice(0, 4) === noonOfDay(today).slice(0, 4) ? {} : ({ year: 'numeric' } as const)
  const text = formatDate(noon, { weekday: 'long', day: 'numeric', month: 'long', ...year })
  return text.charAt(0).toLocaleUpperCase() + text.slice(1)
}

interface DrawnRow {
  key: string
  payments: readonly PaymentRow[]
  markup: Markup
}

export function createSaleTable(client: SaleTableClient) {
  const drawn = new WeakMap<ReceiptRow, DrawnRow>()
  const [known, summed] = [createMemo<ReadonlyMap<string, SaleRefunds>>(), createMemo<ReadonlyMap<number, number>>()]

  /** Read once for each state of the receipts, however often a screen asks. */
  function refunds(): ReadonlyMap<string, SaleRefunds> {
    const { sales } = client.state
    return known([sales, sales.length], () => refundsBySale(sales))
  }

  const refundInfo = ({ id }: Pick<ReceiptRow, 'id'>): RefundInfo => {
    const { total, lines } = refunds().get(id) ?? NONE
    return { total, lines }
  }

  function flag(sale: ReceiptRow): Markup | false {
    if (sale.type === 'REFUND') return tag(t(sale.void === true ? 'sales.void' : 'sales.refund'), 'red')
    const { total, voided } = refunds().get(sale.id) ?? NONE
    if (voided) return tag(t('sales.voided'), 'red')
    return total > 0 && tag(t('sales.refunded'), 'orange')
  }

  function customerOf(sale: ReceiptRow): string {
    const { customerId } = saleCustomerOf(client.state, sale)
    return rowById(client.state.customers, customerId)?.name ?? customerId ?? ''
  }

  function numberCell(sale: ReceiptRow): Markup {
    const kind = paymentKind(client.state.paymentMethods, sale, effectivePayments(client.state, sale))
    return html`<span class="sale-number">${payIcon(kind === 'refund' ? 'refunds' : kind, 'sale-kind')}<span>#${receiptName(client.state, sale)}</span>${flag(sale)}</span>`
  }

  const columnsOf = (grouped: boolean): readonly ListColumn<ReceiptRow>[] => [
    { label: t('sales.receipt'), card: 'title', cell: numberCell },
    { label: t('common.date'), cell: (sale) => formatDate(saleTime(sale), grouped ? TIME : undefined) },
    {
      label: t('common.customer'),
      cell: (sale) => customerOf(sale) || html`<span class="walk-in">${t('common.walkIn')}</span>`,
    },
    {
      label: t('sales.payment'),
      cell(sale) {
        const accountOf = createAccountNameLookup(client.state)
        const names = effectivePayments(client.state, sale).map((row) =>
          [methodName(client.state, row) || '—', accountOf(sale, row)].filter(Boolean).join(' · '),
        )
        return [...new Set(names)].join(' + ')
      },
    },
    {
      label: t('common.total'),
      card: 'amount',
      cell: (sale) => html`<b>${client.money(listedTotal(sale))}</b>`,
    },
    { label: '', card: 'action', cell: ({ id }) => rowButton(t('sales.receipt'), 'receipt', { id }) },
  ]

  function drawRow(columns: readonly ListColumn<ReceiptRow>[], sale: ReceiptRow): Markup {
    const { type, id } = sale
    const reversed = type === 'REFUND' || refunds().get(id)?.voided === true
    return html`<tr class="${reversed && 'refund-row'}">${rowCells(columns, sale)}</tr>`
  }

  /** All that the rows say beside what stands in the receipt itself. */
  function lookOf(grouped: boolean): string {
    const methods = client.state.paymentMethods.map(({ id, name, type }) => [id, name, type])
    return JSON.stringify([getLanguage(), client.money(0), grouped, methods])
  }

  /** A receipt never changes: its row is drawn again only when something around it has. */
  function row(sale: ReceiptRow, columns: readonly ListColumn<ReceiptRow>[], look: string): Markup {
    const { state } = client
    const payments = effectivePayments(state, sale)
    const customer = customerOf(sale)
    const { total, voided } = refunds().get(sale.id) ?? NONE
    const accountOf = createAccountNameLookup(state)
    const accounts = payments.map((payment) => accountOf(sale, payment)).join()
    const key = `${look}${customer}|${total}|${voided}|${accounts}`
    const known = drawn.get(sale)
    if (known?.key === key && known.payments === payments) return known.markup
    const markup = drawRow(columns, sale)
    drawn.set(sale, { key, payments, markup })
    return markup
  }

  function rows(sales: readonly ReceiptRow[], grouped: boolean): Markup {
    const columns = columnsOf(grouped)
    const look = lookOf(grouped)
    return table(columns, sales, (sale) => row(sale, columns, look))
  }

  /** The totals of each day in the whole list: a day that the page cuts short still shows all it took. */
  const dayTotals = (all: readonly ReceiptRow[]): ReadonlyMap<number, number> =>
    summed([all], () => {
      const totals = new Map<number, number>()
      for (const sale of all) {
        const day = dayOf(sale)
        totals.set(day, (totals.get(day) ?? 0) + listedTotal(sale))
      }
      return totals
    })

  function nothing(): Markup {
    if (client.state.sales.length) return empty(t('list.noResults'), '', { icon: 'sales' })
    const action = client.can('sale.complete') && primary(t('tickets.newSale'), 'next-sale', '', { icon: 'plus' })
    return empty(t('sales.empty'), t('sales.emptyHint'), { icon: 'sales', action })
  }

  /** The shown rows in one table; or, given the whole list they are the head of, one table a day with its total. */
  function saleTable(shown: readonly ReceiptRow[], all?: readonly ReceiptRow[]): Markup {
    if (!all) return rows(shown, false)
    if (!shown.length) return nothing()
    const totals = dayTotals(all)
    const today = dayNumber(client.now())
    const drawDay = ([day, sales]: [number, ReceiptRow[]]) =>
      live(
        'section',
        { class: 'sale-day' },
        html`<h2 class="day-heading"><span>${dayTitle(day, today)}</span><span class="amount">${client.money(totals.get(day) ?? 0)}</span></h2>`,
        rows(sales, true),
      )
    return longList('div', { class: 'sale-days' }, [...groupBy(shown, dayOf)], drawDay, DAY)
  }

  return { saleTable, refundInfo }
}
