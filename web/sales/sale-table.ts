/*
 * Renders receipts as a table, either a single one or a section with a heading and a total for
 * each day. `saleTable` chooses between them, groups the receipts and passes them to
 * `renderTable`, which takes each row from a cache or renders it through the columns. Refunds by
 * sale and totals by day are computed once per list and shared by the rows. Cells read the
 * client's state while they render, so the cache key in `cachedRow` has to cover what they show.
 */
import { groupBy } from '../../shared/core/groups.ts'
import { receiptCustomerName } from '../../shared/customers/sale-customer.ts'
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

type SaleTableClient = Pick<Client, 'state' | 'page' | 'money' | 'now' | 'can'>

/**
 * For rows under a day heading, which already gives the date.
 */
const TIME_FORMAT: Intl.DateTimeFormatOptions = { hour: '2-digit', minute: '2-digit' }
/** Heights in pixels; `above` covers the search, the buttons and the column headers. */
const DAY_SIZE = { height: 44, above: 180 }
/**
 * Stands in for a receipt without refunds. It is one shared object, and `refundInfo` hands out its
 * `lines`, so nobody may change them.
 */
const NO_REFUNDS: SaleRefunds = { total: 0, lines: [], voided: false }

/**
 * Used for both grouping and totals, so that a section and its total mean the same day.
 */
const saleDay = (sale: ReceiptRow): number => dayNumber(saleTime(sale))

function dayTitle(day: number, today: number): string {
  const noon = noonOfDay(day)
  // The year is shown only if it isn't the current one: in March 2026, a day of December 2025 has
  // it and a day of January 2026 doesn't.
  const year = noon.slice(0, 4) === noonOfDay(today).slice(0, 4) ? {} : ({ year: 'numeric' } as const)
  const text = formatDate(noon, { weekday: 'long', day: 'numeric', month: 'long', ...year })
  // Some languages write weekdays in lower case, such as “lundi” in French, but a heading starts
  // with a capital.
  return text.charAt(0).toLocaleUpperCase() + text.slice(1)
}

/**
 * The last rendering of a receipt, with what it was made from. It may be used again only if both
 * `key` and `payments` still match.
 */
interface CachedRow {
  key: string
  payments: readonly PaymentRow[]
  markup: Markup
}

export function createSaleTable(client: SaleTableClient) {
  // Held weakly by the receipt object, so a row is dropped together with its receipt, and a
  // receipt that is replaced by a new object is rendered anew.
  const rowCache = new WeakMap<ReceiptRow, CachedRow>()
  const refundsMemo = createMemo<ReadonlyMap<string, SaleRefunds>>()
  const totalsMemo = createMemo<ReadonlyMap<number, number>>()

  /** Cached until the receipts change. */
  function refunds(): ReadonlyMap<string, SaleRefunds> {
    const { sales } = client.state
    // The length is compared too, so that rows added to the same array are noticed.
    return refundsMemo([sales, sales.length], () => refundsBySale(sales))
  }

  const refundInfo = ({ id }: Pick<ReceiptRow, 'id'>): RefundInfo => {
    const { total, lines } = refunds().get(id) ?? NO_REFUNDS
    return { total, lines }
  }

  // Returns false for a sale without refunds. `voided` is checked before the total, so a voided
  // sale is never marked as merely refunded.
  function statusTag(sale: ReceiptRow): Markup | false {
    if (sale.type === 'REFUND') return tag(t(sale.void === true ? 'sales.void' : 'sales.refund'), 'red')
    const { total, voided } = refunds().get(sale.id) ?? NO_REFUNDS
    if (voided) return tag(t('sales.voided'), 'red')
    return total > 0 && tag(t('sales.refunded'), 'orange')
  }

  function numberCell(sale: ReceiptRow): Markup {
    // Takes the payments in effect, which may differ from those on the receipt after a correction.
    const kind = paymentKind(client.state.paymentMethods, sale, effectivePayments(client.state, sale))
    return html`<span class="sale-number">${payIcon(kind === 'refund' ? 'refunds' : kind, 'sale-kind')}<span>#${receiptName(client.state, sale)}</span>${statusTag(sale)}</span>`
  }

  // Whatever a cell shows besides its receipt must also be in the key of `cachedRow`, or the table
  // will go on showing the old text.
  const saleColumns = (isByDay: boolean): readonly ListColumn<ReceiptRow>[] => [
    { label: t('sales.receipt'), card: 'title', cell: numberCell },
    { label: t('common.date'), cell: (sale) => formatDate(saleTime(sale), isByDay ? TIME_FORMAT : undefined) },
    {
      label: t('common.customer'),
      cell: (sale) =>
        receiptCustomerName(client.state, sale) || html`<span class="walk-in">${t('common.walkIn')}</span>`,
    },
    {
      label: t('sales.payment'),
      // Names each way of paying once: two cash payments give “Cash”, and cash with a charge to a
      // firm's account gives “Cash + Tab · Firm”.
      cell(sale) {
        const findAccountName = createAccountNameLookup(client.state)
        const names = effectivePayments(client.state, sale).map((row) =>
          [methodName(client.state, row) || '—', findAccountName(sale, row)].filter(Boolean).join(' · '),
        )
        return [...new Set(names)].join(' + ')
      },
    },
    {
      label: t('common.total'),
      card: 'amount',
      // The same amount that `dayTotals` adds up, so the rows of a complete day sum to its
      // heading.
      cell: (sale) => html`<b>${client.money(listedTotal(sale))}</b>`,
    },
    { label: '', card: 'action', cell: ({ id }) => rowButton(t('sales.receipt'), 'receipt', { id }) },
  ]

  function renderRow(columns: readonly ListColumn<ReceiptRow>[], sale: ReceiptRow): Markup {
    const { type, id } = sale
    // A sale that is only partly refunded keeps its normal look, and just gets a tag.
    const isReversed = type === 'REFUND' || refunds().get(id)?.voided === true
    return html`<tr class="${isReversed && 'refund-row'}">${rowCells(columns, sale)}</tr>`
  }

  /** Cache key of everything that all rows depend on besides their receipts. */
  function createSharedKey(isByDay: boolean): string {
    // Only these fields are compared, so a cell that shows another field of a method needs it
    // added here.
    const methods = client.state.paymentMethods.map(({ id, name, type }) => [id, name, type])
    // The text for a zero amount stands for the money format: if the format changes, so does this
    // text. `isByDay` is here because it decides whether a row shows the date or only the time.
    return JSON.stringify([getLanguage(), client.money(0), isByDay, methods])
  }

  /** Receipts never change, so a row is rendered again only if something else that it shows has changed. */
  function cachedRow(sale: ReceiptRow, columns: readonly ListColumn<ReceiptRow>[], sharedKey: string): Markup {
    const { state } = client
    const payments = effectivePayments(state, sale)
    const customer = receiptCustomerName(state, sale)
    const { total, voided } = refunds().get(sale.id) ?? NO_REFUNDS
    const findAccountName = createAccountNameLookup(state)
    // An account's name can change while the receipt and its payments stay the same, so the names
    // are part of the key.
    const accounts = payments.map((payment) => findAccountName(sale, payment)).join()
    const key = `${sharedKey}${customer}|${total}|${voided}|${accounts}`
    const cached = rowCache.get(sale)
    // Payments are compared by identity, which is cheap, but a row is reused only if
    // `effectivePayments` returns the same array as before.
    if (cached?.key === key && cached.payments === payments) return cached.markup
    const markup = renderRow(columns, sale)
    // Replaces the older rendering, as each receipt has one entry. A receipt shown in both layouts
    // in turn is rendered at each change.
    rowCache.set(sale, { key, payments, markup })
    return markup
  }

  function renderTable(sales: readonly ReceiptRow[], isByDay: boolean): Markup {
    const columns = saleColumns(isByDay)
    // Made once for the table, because it goes through all payment methods and is the same for
    // each row.
    const sharedKey = createSharedKey(isByDay)
    return table(columns, sales, (sale) => cachedRow(sale, columns, sharedKey))
  }

  /** Totals by day over the whole list, also for a day that is only partly visible. */
  const dayTotals = (allSales: readonly ReceiptRow[]): ReadonlyMap<number, number> =>
    totalsMemo([allSales], () => {
      const totals = new Map<number, number>()
      // If a day has three receipts of 25,000 and only two are visible so far, its heading still
      // says 75,000.
      for (const sale of allSales) {
        const day = saleDay(sale)
        totals.set(day, (totals.get(day) ?? 0) + listedTotal(sale))
      }
      return totals
    })

  function emptyNotice(): Markup {
    // A search without results says nothing about the shop's sales, so it gets neither the hint
    // nor the button for a new sale.
    if (client.page.search) return empty(t('list.noResults'), '', { icon: 'sales' })
    const action = client.can('sale.complete') && primary(t('tickets.newSale'), 'next-sale', '', { icon: 'plus' })
    return empty(t('sales.empty'), t('sales.emptyHint'), { icon: 'sales', action })
  }

  /**
   * Renders the sales as one table. With `allSales`, the list that they are the first of, it renders a table with its
   * total for each day.
   */
  function saleTable(visibleSales: readonly ReceiptRow[], allSales?: readonly ReceiptRow[]): Markup {
    // This form shows an empty list as a table without rows. The notice belongs to the list by
    // day.
    if (!allSales) return renderTable(visibleSales, false)
    if (!visibleSales.length) return emptyNotice()
    const totals = dayTotals(allSales)
    const today = dayNumber(client.now())
    const renderDay = ([day, sales]: [number, ReceiptRow[]]) =>
      live(
        'section',
        { class: 'sale-day' },
        html`<h2 class="day-heading"><span>${dayTitle(day, today)}</span><span class="amount">${client.money(totals.get(day) ?? 0)}</span></h2>`,
        renderTable(sales, true),
      )
    // Each item of the long list is a whole day with its table, not a single receipt.
    return longList('div', {}, [...groupBy(visibleSales, saleDay)], renderDay, DAY_SIZE)
  }

  return { saleTable, refundInfo }
}
