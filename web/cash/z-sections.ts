/*
 * Turns the figures of a shift's report into titled lists of rows, ready to print. Nearly all sums
 * come from the report as they are; a few are worked out here, such as shares of bills and the
 * drawer with refused cash. The rows of each section are built first, and a table at the end sets
 * their order and drops the sections without rows. All wording and formatting goes through ZWords,
 * so the same code serves any language.
 */
import { orderTypeLabel } from '../../shared/catalogue/order-type-label.ts'
import { sum } from '../../shared/core/money.ts'
import { MINUS } from '../../shared/core/words.ts'
import { approvalRowText } from '../../shared/reports/approvals.ts'
import type { ShiftReport } from '../../shared/reports/shift.ts'
import { UNCLASSIFIED } from '../../shared/reports/tax-classes.ts'
import type { PaymentRow } from '../../shared/sale/rows.ts'
import type { pendingRefusals } from '../device/refused/refused-money.ts'
import { signedMoney, type TextKey, type translator } from '../i18n.ts'
import type { OpenMoney } from '../payments/open-money.ts'

/** Sections of the report of a shift, the same on paper, on screen and in messages. */

/** Sales that the server refused and nobody settled yet: their money is in the drawer, and on no receipt. */
export interface RefusedMoney extends RefusedSum {
  /** Refunds that the server refused, below zero: their money is gone. */
  refunds?: RefusedSum
  /** Refused cash movements and payment corrections. `cash` is what they would have changed in the drawer. */
  moves?: RefusedSum
  /** Payments of the refused sales other than cash. */
  atBank?: readonly OpenMoney[]
  /**
   * Listed in a section of its own, and added to no sum here.
   */
  open?: readonly OpenMoney[]
}
/**
 * `count` decides whether a section appears, while `cash` is the part that changes what the drawer
 * holds.
 */
type RefusedSum = ReturnType<typeof pendingRefusals>

/**
 * The caller's translator and formatters. The rows hold finished text, so whoever renders them
 * needs no more than the labels and values.
 */
export interface ZWords {
  tr: ReturnType<typeof translator>
  money(amount: number): string
  /** Formats a number in the language of the paper. */
  number(value: number): string
  /** With the date, in the shop's own time. */
  date(instant: string): string
  staffName(id: string | null): string
  storeName(id: string): string
  methodName(row: Pick<PaymentRow, 'methodId' | 'name'>): string
  /**
   * May give an empty text, for which the callers below put a dash, a general label or nothing.
   */
  reasonName(id: string | null, text: string): string
}

/**
 * These end up as class names in the markup, so the styles of a page depend on their spelling. The
 * printer's text and the message ignore them.
 */
type ZLook = 'z-diff' | 'z-even' | 'z-rejected'

export interface ZRow {
  label: string
  value: string
  /**
   * Bold in the message and the markup, without effect in the printer's text.
   */
  strong?: boolean
  look?: ZLook
}

export interface ZSection {
  title: string
  rows: ZRow[]
}

const NO_VALUE = '—'
const SHORT_ID_LENGTH = 6
const SEPARATOR = ' · '

/**
 * Takes plain counts as well as formatted amounts. A count is turned into text as it is, without
 * `words.number`.
 */
const row = (label: string, value: string | number, options: Omit<ZRow, 'label' | 'value'> = {}): ZRow => ({
  label,
  value: String(value),
  ...options,
})
const strong = { strong: true } as const
/**
 * Zero counts as even, and a surplus is marked just like a shortage.
 */
const differenceStyle = (difference: number): Pick<ZRow, 'strong' | 'look'> => ({
  ...strong,
  look: difference ? 'z-diff' : 'z-even',
})

/**
 * No instant, as with a shift that has no closing time, gives a dash without a time zone.
 */
export const zTime = (words: Pick<ZWords, 'date'>, at: string | null) => (at ? `${words.date(at)} WITA` : NO_VALUE)

export function zReportSections(report: ShiftReport, rejected: RefusedMoney, words: ZWords): ZSection[] {
  const { tr, money, number, staffName, methodName, reasonName } = words
  // For amounts that are added or subtracted in a sum. Plain `money` is for totals and for rows
  // whose label already tells the direction.
  const signed = (amount: number) => signedMoney(amount, money)
  const time = (at: string | null) => zTime(words, at)
  const { control, drawer, approvals, ticketParts, tips, bills } = report

  // `tax` includes `pb1`, so the third row is what remains: with 12,000 of tax and 10,000 of PB1,
  // it shows 2,000. Without PB1 and service charge, a single row is enough.
  function taxRows(): ZRow[] {
    const { serviceCharge, pb1, tax } = report
    if (!serviceCharge && !pb1) return [row(tr('zreport.tax'), money(tax))]
    return [
      row(tr('charges.serviceCollected'), money(serviceCharge)),
      row(tr('charges.pb1Collected'), money(pb1)),
      row(tr('charges.otherTaxes'), money(tax - pb1)),
    ]
  }

  // Refunds come in as a positive figure and are negated for display. These rows are there even
  // when all are zero, so this section is never dropped.
  function salesRows(): ZRow[] {
    const { receipts, salesTotal, refundCount, refunds, voidCount, voids, netSales, discounts } = report
    return [
      // Other reports count only the receipts with goods.
      row(tr(report.prepaid?.sold.count ? 'zreport.receiptsAndValue' : 'zreport.receipts'), receipts),
      row(tr('zreport.sales'), money(salesTotal)),
      row(tr('zreport.refunds', { count: refundCount }), signed(-refunds)),
      row(tr('zreport.netSales'), money(netSales), strong),
      row(tr('zreport.discounts'), money(discounts)),
      ...taxRows(),
      // No part of the sums above: the sales that were voided aren't in them either.
      ...(voidCount ? [row(tr('zreport.voids', { count: voidCount }), money(voids))] : []),
    ]
  }

  // Missing in some reports, which then have no such section. The label ends with the number of
  // tickets, and a commission gets a row of its own below its type.
  const orderTypes = (report.orderTypes ?? []).flatMap((type) => [
    row(`${orderTypeLabel(type, tr, tr('reports.noOrderType'))}${SEPARATOR}${type.tickets}`, money(type.total)),
    ...(type.commission ? [row(`· ${tr('zreport.orderTypeCommission')}`, money(type.commission))] : []),
  ])

  // The key is put together from the class, which the compiler can't check, hence the cast. A new
  // class needs a text under `tax.class.` too.
  const taxClasses = (report.taxClasses ?? []).flatMap(({ taxClass, base, service, tax }) => [
    row(
      taxClass === UNCLASSIFIED ? tr('zreport.classUnclassified') : tr(`tax.class.${taxClass}` as TextKey),
      money(base),
      strong,
    ),
    row(`· ${tr('zreport.classService')}`, money(service)),
    row(`· ${tr('zreport.classTax')}`, money(tax)),
  ])
  // Included taxes are marked, since they don't come on top of the price. These rows show up only
  // together with the tax classes, as the table at the end decides.
  const taxes = (report.taxes ?? []).map(({ name, rate, included, amount }) =>
    row(`${name} ${number(rate)}%${included ? ` (${tr('whatsapp.taxIncluded')})` : ''}`, money(amount)),
  )

  // Spread into several lists below, so a method without a surcharge adds no row.
  const feeRows = (name: string, surcharge: number) =>
    surcharge ? [row(tr('zreport.fee', { name }), money(surcharge))] : []

  function paymentRows(): ZRow[] {
    // A row with a dash, so that the section stays and a reader sees that nothing was paid.
    if (!report.payments.length) return [row(tr('zreport.noPayments'), NO_VALUE)]
    const rows = report.payments.flatMap((method) => {
      const name = methodName(method)
      const confirmed = method.provider ? `${name}${SEPARATOR}${tr('zreport.providerConfirmed')}` : name
      // An account payment keeps its own label even if a provider is set: the money is still owed,
      // so it isn't shown as confirmed.
      const label = method.type === 'account' ? tr('zreport.onAccount', { name }) : confirmed
      return [row(label, money(method.net)), ...feeRows(name, method.surcharge)]
    })
    const { surcharges } = report
    return [...rows, ...(surcharges ? [row(tr('dashboard.surcharges'), money(surcharges), strong)] : [])]
  }

  /** Lists what the payments were for, if not only for the sales, so that the report adds up. */
  function paidForRows(): ZRow[] {
    const { netSales, prepaid } = report
    // A report without prepaid figures is treated as one where no value was sold or refunded.
    const { sold, refunded } = prepaid ?? { sold: { count: 0, amount: 0 }, refunded: 0 }
    const total = sum(report.payments, ({ net }) => net)
    // What the other rows leave unexplained. With payments of 130,000, net sales of 15,000 and a
    // card of 100,000, 15,000 remain as shares. The result is below zero if bills of this shift
    // were partly paid before it.
    const shares = total - netSales - sold.amount + refunded
    // Payments that went to the sales alone need no explanation, so the section is left out.
    if (!sold.amount && !refunded && !shares) return []
    return [
      row(tr('zreport.netSales'), money(netSales)),
      ...(sold.amount ? [row(tr('zreport.valueSold', { count: sold.count }), signed(sold.amount))] : []),
      ...(refunded ? [row(tr('zreport.valueRefunded'), signed(-refunded))] : []),
      // Shares paid before their bill is written, less those of bills that were paid in an earlier shift.
      ...(shares ? [row(tr('zreport.sharesBetween'), signed(shares))] : []),
      row(tr('zreport.paidTotal'), money(total), strong),
    ]
  }

  /** Deposits and balances: money that the shop holds, and no sale yet. */
  const paidAheadRows = (() => {
    const { outsideRevenue, outsideMethods = [], engagements } = report
    const types = outsideRevenue?.types ?? {}
    // The sign is how the row counts for the shop: deposits taken and top-ups add money, deposits
    // given back take it away. A type that the report lacks gives no row.
    const counts = [
      ['zreport.depositsTaken', types.DEPOSIT, 1],
      ['zreport.topUps', types.PREPAID_ISSUE, 1],
      ['zreport.depositsBack', types.DEPOSIT_REFUND, -1],
    ] as const
    // Shown last and without a sign, apart from the money that moved.
    const keptDeposits = engagements?.kept
    return [
      ...counts.flatMap(([key, figures, sign]) =>
        figures ? [row(tr(key, { count: figures.count }), signed(sign * figures.amount))] : [],
      ),
      ...outsideMethods.flatMap((method) => [
        row(`· ${methodName(method)}`, signed(method.amount)),
        ...feeRows(methodName(method), method.surcharge),
      ]),
      ...(keptDeposits?.count
        ? [row(tr('zreport.depositsKept', { count: keptDeposits.count }), money(keptDeposits.amount))]
        : []),
    ]
  })()

  // Null tips give no section. The cash that is left comes from the report and isn't worked out
  // here, so the row for what was paid out can be missing without harm to it.
  const tipRows = tips
    ? [
        ...tips.byMethod.map((method) => row(methodName(method), money(method.amount))),
        row(tr('tip.total'), money(tips.total), strong),
        ...tips.byStaff.map((share) => row(`· ${staffName(share.staffId)}`, money(share.amount))),
        row(tr('tip.cash'), money(tips.cash)),
        ...(tips.paidOut ? [row(tr('tip.paidOut'), money(tips.paidOut))] : []),
        row(tr('tip.cashLeft'), money(tips.cashLeft), strong),
      ]
    : []

  const { settlementCount, settlementsBack: settlementRefunds } = report
  // Refunds alone are enough for the section. Its first row then shows a count of zero, so that
  // the refunds have something to stand against.
  const settlements =
    settlementCount || settlementRefunds
      ? [
          row(tr('zreport.settlements', { count: settlementCount }), money(report.settlementsTotal), strong),
          ...(settlementRefunds
            ? [row(tr('zreport.settlementsBack', settlementRefunds), signed(-settlementRefunds.amount))]
            : []),
          ...report.settlements.flatMap((method) => [
            row(methodName(method), money(method.amount)),
            ...feeRows(methodName(method), method.surcharge),
          ]),
        ]
      : []

  function partRows(): ZRow[] {
    const { count, amount, openCount, open, refundCount, refunds } = ticketParts
    // Tickets that were paid in parts before this shift can still have refunds in it, so either
    // count is enough.
    if (!count && !refundCount) return []
    return [
      row(tr('zreport.ticketParts', { count }), money(amount)),
      ...(openCount ? [row(tr('zreport.ticketPartsOpen', { count: openCount }), money(open), { look: 'z-diff' })] : []),
      ...(refundCount ? [row(tr('zreport.ticketPartRefunds', { count: refundCount }), signed(-refunds))] : []),
    ]
  }

  // `number` is the receipt's number here and hides the formatter of the same name. A receipt
  // without one is named by the last 6 characters of its sale's id.
  const corrections = report.corrections.map(({ number, saleId, from, to, reason, total }) => {
    // A sale can be paid in several ways, which are joined by a plus, as in `Cash+Card → Card`.
    const methods = (rows: typeof from) => rows.map(methodName).join('+')
    const change = `#${number ?? saleId.slice(-SHORT_ID_LENGTH)} ${methods(from)} → ${methods(to)}`
    return row(reason ? change + SEPARATOR + reason : change, money(total))
  })

  // Reprinted bills stand out: the number of copies is strong as soon as it isn't zero.
  const billRows = bills
    ? [
        row(tr('zreport.billsPrinted'), bills.count),
        row(tr('zreport.billCopies'), bills.copies, bills.copies ? strong : {}),
        ...bills.rows.map(({ ticketName, ticketId, version, copyIndex, actor, total }) => {
          const ticket = ticketName || ticketId.slice(-SHORT_ID_LENGTH)
          const copy = tr('zreport.billCopyRow', { ticket, version, n: copyIndex, name: staffName(actor) })
          // A bill without a known total gets an empty value, not a zero that would read as a free
          // meal.
          return row(`· ${copy}`, total === null ? '' : money(total))
        }),
      ]
    : []

  function controlRows(): ZRow[] {
    const { totals, byReason } = control
    // Each entry has its text, its count and its amount. Kinds that didn't occur are left out
    // below, so a shift without any gets no section unless there are reasons to list.
    const counts = [
      ['zreport.saleVoids', totals.saleVoids, totals.saleVoidAmount],
      ['zreport.lineVoids', totals.lineVoids, totals.lineVoidAmount],
      ['zreport.ticketVoids', totals.ticketVoids, totals.ticketVoidAmount],
      ['zreport.comps', totals.comps, totals.compAmount],
    ] as const
    return [
      ...counts.flatMap(([key, count, amount]) => (count ? [row(tr(key, { count }), money(amount))] : [])),
      ...byReason.map(({ type, reasonId, reason, count, amount }) => {
        // The dash stands in for a reason that is neither known by id nor typed.
        const params = { reason: reasonName(reasonId, reason) || NO_VALUE, count }
        return row(`· ${tr(type === 'comp' ? 'zreport.compReason' : 'zreport.voidReason', params)}`, money(amount))
      }),
    ]
  }

  /** From the opening float to what was counted: each line is part of the sum. */
  function cashRows(): ZRow[] {
    // Each of these is a term of the expected cash: 100,000 opening, +25,000 sales and −5,000 out
    // give 120,000. The expected cash itself is taken from the report, so a new kind of cash there
    // needs a row here, or the lines no longer add up.
    const { startingCash, cashPayments, rounding, cashSettlements, outsideRevenue, cashIn, cashOut } = report
    const { expectedCash, actualCash, difference, differenceReason } = report
    // For kinds of cash that many shops don't have. Opening cash, sales, cash in and cash out are
    // shown even at zero.
    const rowUnlessZero = (key: TextKey, amount: number) => (amount ? [row(tr(key), signed(amount))] : [])
    // The count is compared with null, because a counted drawer can be empty: zero is a result,
    // and null means that nobody has counted. The two rows on the count appear together.
    return [
      row(tr('zreport.startingCash'), money(startingCash)),
      row(tr('zreport.cashSales'), signed(cashPayments)),
      ...rowUnlessZero('zreport.rounding', rounding),
      ...rowUnlessZero('zreport.cashSettlements', cashSettlements),
      ...rowUnlessZero('value.title', outsideRevenue?.cash ?? 0),
      ...rowUnlessZero('tip.cash', tips?.cash ?? 0),
      row(tr('zreport.cashIn'), signed(cashIn)),
      row(tr('zreport.cashOut'), signed(-cashOut)),
      row(tr('zreport.expected'), money(expectedCash), strong),
      ...(actualCash === null
        ? []
        : [
            row(tr('zreport.counted'), money(actualCash), strong),
            row(tr('zreport.difference'), signed(difference ?? 0), differenceStyle(difference ?? 0)),
          ]),
      ...(differenceReason ? [row(tr('zreport.differenceReason'), differenceReason)] : []),
    ]
  }

  const noRefusals: RefusedSum = { count: 0, amount: 0, cash: 0 }
  // Both are optional in RefusedMoney. With zeros in their place, the sums below need no checks
  // for missing values.
  const { refunds = noRefusals, moves = noRefusals } = rejected
  const refusedRow = (label: string, value: string) => row(label, value, { look: 'z-rejected' })
  // The table is left out, along with its separator, if the payment has none.
  const paymentLabel = (payment: OpenMoney) => [methodName(payment), payment.table].filter(Boolean).join(SEPARATOR)
  // Payments at the bank are listed one by one, so that each can be found on a statement. Cash is
  // one sum, as it lies in the drawer with the rest.
  const refusedSaleRows = rejected.count
    ? [
        refusedRow(tr('zreport.rejectedSales', { count: rejected.count }), money(rejected.amount)),
        ...(rejected.atBank ?? []).map((payment) => row(`· ${paymentLabel(payment)}`, money(payment.amount))),
        ...(rejected.cash ? [row(tr('zreport.rejectedCash'), money(rejected.cash))] : []),
      ]
    : []
  // The figures are below zero already, so they are passed to `signed` without being negated,
  // unlike the refunds in the sales.
  const refusedRefundRows = refunds.count
    ? [
        refusedRow(tr('zreport.rejectedRefunds', { count: refunds.count }), signed(refunds.amount)),
        ...(refunds.cash ? [row(tr('zreport.missingCash'), signed(refunds.cash))] : []),
      ]
    : []
  // Shows the cash and not the amount, because a correction between two methods can have an amount
  // and still change less in the drawer.
  const refusedMoveRows = moves.count
    ? [refusedRow(tr('zreport.rejectedMoves', { count: moves.count }), signed(moves.cash))]
    : []
  // The three can cancel each other out, so each is tested, not their sum. The row then still
  // tells that refused cash was taken into account.
  if (rejected.cash || refunds.cash || moves.cash) {
    // Refunds are negative and lower the sum: 120,000 + 10,000 − 25,000 = 105,000.
    const inDrawer = money(report.expectedCash + rejected.cash + refunds.cash + moves.cash)
    // Searched in the reverse of the order in which the table shows them, so the total closes the
    // last of these sections that has rows. It is pushed into that list itself, which must happen
    // before the table drops empty lists.
    const lastRows = [refusedMoveRows, refusedRefundRows, refusedSaleRows].find((rows) => rows.length)
    lastRows?.push(row(tr('zreport.drawerWithRejected'), inDrawer, strong))
  }

  const openRows = (rejected.open ?? []).map((payment) => refusedRow(paymentLabel(payment), money(payment.amount)))

  // Two notes of 50,000 give the label `Rp 50.000 × 2` and the value 100,000.
  const denominationRows = report.denominations.map(({ value, count, amount }) =>
    row(`${money(value)} × ${count}`, money(amount)),
  )
  // The total is the count that was recorded for the shift, not a sum of the rows above it.
  const countedCashRows = denominationRows.length
    ? [...denominationRows, row(tr('zreport.counted'), money(report.actualCash ?? 0), strong)]
    : []

  // For methods whose slips were counted at closing: what the sales say, what the slips say, and
  // the difference, marked like that of the drawer.
  const slipRows = report.methodCounts.flatMap((method) => {
    const name = methodName(method)
    return [
      row(tr('zreport.slipExpected', { name }), money(method.expected)),
      row(tr('zreport.slipCounted', { name }), money(method.actual)),
      row(tr('zreport.slipDifference', { name }), signed(method.difference), differenceStyle(method.difference)),
    ]
  })

  const movementRows = report.cashMovements.map((movement) => {
    const { type, amount, reasonId, reason, supplierName, note, photos } = movement
    // The parts that exist, joined, as in `Ice · <b>` for a reason and a note. Users typed some of
    // them, and escaping is left to the markup.
    const details = [reasonName(reasonId, reason), supplierName, note].filter(Boolean).join(SEPARATOR)
    // A movement without any details is still named by its direction.
    const text = details || tr(type === 'in' ? 'zreport.cashIn' : 'zreport.cashOut')
    const photo = photos ? `${SEPARATOR}${tr('zreport.withPhoto')}` : ''
    return row(`${type === 'in' ? '+' : MINUS} ${text}${photo}`, money(amount))
  })

  // Cash that refused sales had put into the drawer, or taken out, before their guests got it back. The sums above
  // include it.
  const { cameBack = 0 } = report
  if (cameBack) {
    // The sign goes into the label, like that of the movements above, so the value is shown
    // without it: −15,000 becomes a minus in front and Rp 15.000 behind.
    const label = `${cameBack > 0 ? '+' : MINUS} ${tr('zreport.cameBack')}`
    // Added to the same list, so the section appears even in a shift without movements of its own.
    movementRows.push(row(label, money(Math.abs(cameBack))))
  }

  // Sums of cash taken out, by reason. Those without a name for the reason fall under a general
  // label.
  const categoryRows = report.cashOuts.byCategory.map(({ reasonId, reason, count, amount }) => {
    const category = reasonName(reasonId, reason) || tr('zreport.uncategorized')
    return row(tr('zreport.cashOutCategory', { category, count }), money(amount))
  })

  // Openings without a sale are strong and shown even at zero, since the origin is missing from
  // the report when there were none. Each of them is then listed with its time, person and reason.
  const openingRows = drawer.count
    ? [
        row(tr('zreport.drawerOpenings'), drawer.count),
        row(tr('zreport.drawerNoSale'), drawer.byOrigin.no_sale ?? 0, strong),
        ...drawer.noSale.map(({ at, actor, reason }) =>
          row(`· ${time(at)} ${staffName(actor)}${reason ? SEPARATOR + reason : ''}`, ''),
        ),
      ]
    : []

  const { count, offline, self } = approvals.totals
  // Offline approvals and those that people gave themselves are parts of the count, so they have
  // rows only if there are any.
  const approvalRows = count
    ? [
        row(tr('zreport.approvalsCount'), count),
        ...(offline ? [row(tr('zreport.approvalsOffline'), offline)] : []),
        ...(self ? [row(tr('zreport.approvalsSelf'), self, strong)] : []),
        ...approvals.rows.toReversed().map((approval) => {
          // The list is reversed as a copy, which leaves the report's own order as it was for
          // others who read it.
          const { at, requesterId, approverId } = approval
          const names = { time: time(at), requester: staffName(requesterId), approver: staffName(approverId) }
          return row(`· ${approvalRowText(tr, money, approval, names)}`, '')
        }),
      ]
    : []

  // The order on paper, on screen and in the message. Tax rows are added only if there are tax
  // classes, because without them the sales section already has the taxes.
  const sections: ReadonlyArray<readonly [title: TextKey, rows: ZRow[]]> = [
    ['zreport.salesSection', salesRows()],
    ['zreport.orderTypesSection', orderTypes],
    ['zreport.taxClassSection', taxClasses.length ? [...taxClasses, ...taxes] : []],
    ['zreport.paymentsSection', paymentRows()],
    ['zreport.paidForSection', paidForRows()],
    ['tip.label', tipRows],
    ['zreport.settlementsSection', settlements],
    ['value.title', paidAheadRows],
    ['zreport.ticketPartsSection', partRows()],
    ['zreport.correctionsSection', corrections],
    ['zreport.billsSection', billRows],
    ['zreport.controlSection', controlRows()],
    ['zreport.cashSection', cashRows()],
    ['zreport.rejectedSection', refusedSaleRows],
    ['zreport.refundsSection', refusedRefundRows],
    ['zreport.movesSection', refusedMoveRows],
    ['zreport.openMoneySection', openRows],
    ['zreport.denominationsSection', countedCashRows],
    ['zreport.methodCountsSection', slipRows],
    ['zreport.movementsSection', movementRows],
    ['zreport.cashOutSection', categoryRows],
    ['zreport.drawerSection', openingRows],
    ['zreport.approvalsSection', approvalRows],
  ]
  // A title without rows never appears. Sales, payments and cash always have some, so even an
  // empty shift gets these three.
  return sections.flatMap(([title, rows]) => (rows.length ? [{ title: tr(title), rows }] : []))
}
