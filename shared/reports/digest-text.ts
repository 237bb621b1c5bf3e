/*
 * Turns a digest into lines of text joined by newlines. `digestText` is the entry and writes
 * either one shop or the totals of all shops followed by the text of each. For each shop,
 * `storeText` creates a writer and hands it, with the formatter, to the line functions, whose
 * order is the order of the text. Those for controls, open matters, approvals, stock and the week
 * return no lines when there is nothing to tell, and `storeText` needs that to decide on the
 * all-clear line.
 */
import { orderTypeLabel } from '../catalogue/order-type-label.ts'
import { shiftDay } from '../core/business-day.ts'
import { sum } from '../core/money.ts'
import type { PrepaidDay } from '../prepaid/summaries.ts'
import type { ConsolidatedDigest, Digest } from './digest.ts'
import type { ControlGroup, ReasonText, WeekRow } from './digest-controls.ts'
import type { DigestFormatter } from './digest-format.ts'
import type { OrderRow } from './digest-orders.ts'
import type { Person, ShiftPeople } from './people.ts'

/** The daily summary as one text. Messages show titles between asterisks in bold. */

/** Rows per section: a shop with hundreds of unpaid tabs still gets a readable text. */
export const DIGEST_LIMITS = Object.freeze({
  controls: 10,
  cashOuts: 12,
  openTickets: 10,
  accounts: 5,
  lowStock: 5,
  week: 5,
})

const SIGNATURE = '— Tobrena POS'
const bold = (text: string) => `*${text}*`

/**
 * Without a limit every row is written, and without `amount` the closing line gives only the
 * number of hidden rows.
 */
interface SectionOptions<Row> {
  limit?: number
  /** Adds up the rows beyond the limit. */
  amount?: (row: Row) => number | null
}

/**
 * Binds the helpers to one formatter, so that the line functions share the same titles, name
 * fallbacks and cut of long lists.
 */
function createWriter(fmt: DigestFormatter) {
  const { tr, money } = fmt

  /** Returns no lines, and no title either, if there are no rows. */
  function section<Row>(
    title: string,
    rows: readonly Row[] = [],
    write: (row: Row) => string = String,
    { limit = rows.length, amount }: SectionOptions<Row> = {},
  ): string[] {
    // Callers can therefore spread every section without testing for rows first.
    if (!rows.length) return []
    // The cut goes by position, so the order of `rows` decides what is hidden. With 14 rows and a
    // limit of 10, ten are written and one more line tells of the other 4.
    const hidden = rows.slice(limit)
    const moreLine = () =>
      amount
        ? tr('digest.more', { count: hidden.length, amount: money(sum(hidden, amount)) })
        : tr('digest.moreCount', { count: hidden.length })
    const lines = [...rows.slice(0, limit).map(write), ...(hidden.length ? [moreLine()] : [])]
    // The empty string sets the section apart from whatever stands before it, so callers needn't
    // add a blank line.
    return ['', bold(title), ...lines.map((line) => `- ${line}`)]
  }

  /** People who were deleted since have no name any more, and nobody knows them by their id. */
  const personName = ({ name, ownerKey, id }: Person) =>
    name || (id ? tr(ownerKey ? 'reports.ownerKey' : 'common.otherStaff') : '—')
  /** Names who did it, who approved it and, if that is another person, whose shift it was. */
  function peopleText({ staff: keeper, by, agreed }: ShiftPeople): string {
    // `by` is empty when the keeper of the shift did it personally, so the keeper is then the
    // doer.
    const doer = personName(by ?? keeper)
    // The approval is put around the doer's name first and the shift around that result, so one
    // text can name all three people.
    const name = agreed ? tr('digest.authorizedBy', { name: doer, by: personName(agreed) }) : doer
    return by ? tr('digest.inShift', { name, keeper: personName(keeper) }) : name
  }
  // The shop's own words come first, then the translation of the key. An empty `reason` counts as
  // none and falls through.
  const reasonLabel = ({ reason: text, reasonKey }: ReasonText) =>
    text || (reasonKey && tr(`reasons.seed.${reasonKey}`)) || tr('digest.noReason')
  return { section, personName, peopleText, reasonLabel }
}

/**
 * Follows what `createWriter` returns, so a helper added there reaches the line functions without
 * a second declaration.
 */
type Writer = ReturnType<typeof createWriter>

/**
 * Used only for days that aren't `empty`. Optional figures are spread as empty arrays, so an
 * absent one leaves no gap in the text.
 */
function salesLines(digest: Digest, fmt: DigestFormatter, { section }: Writer): string[] {
  const { tr, money, percent, shortDay } = fmt
  const { sales, compare, discounts, tips, orderTypes } = digest
  const { lastWeek, average } = compare
  // Deposits and prepaid value get translated labels, while other types show the name stored with
  // the payment.
  const paymentLabel = ({ type, name }: Digest['payments'][number]) => {
    if (type === 'deposit') return tr('digest.byDeposit')
    return type === 'prepaid' ? tr('digest.byPrepaid') : name
  }
  // Stays undefined when the digest has no order types. The test on `length` below treats that
  // like an empty list.
  const orderTypeTexts = orderTypes?.map((row) => {
    const label = orderTypeLabel(row, tr, tr('digest.noOrderType'))
    return `${label} ${row.tickets} · ${money(row.total)}`
  })
  // The earlier figure is the base of each comparison: 120 today against 100 last week reads as
  // +20 %, and a base of 0 as a dash.
  return [
    tr('digest.net', { amount: money(sales.net) }),
    tr('digest.receipts', { count: sales.receipts, average: money(sales.average) }),
    ...(sales.refundCount ? [tr('digest.refunds', { amount: money(sales.refunds), count: sales.refundCount })] : []),
    tr('digest.vsLastWeek', {
      date: shortDay(lastWeek.day),
      amount: money(lastWeek.net),
      delta: percent(sales.net, lastWeek.net),
    }),
    ...(average
      ? [
          tr('digest.vsAverage', {
            count: average.days,
            amount: money(average.net),
            delta: percent(sales.net, average.net),
          }),
        ]
      : []),
    ...(tips ? [tr('digest.tips', { amount: money(tips.total) })] : []),
    ...section(tr('digest.payments'), digest.payments, (row) =>
      tr('digest.paymentRow', { name: paymentLabel(row), amount: money(row.amount) }),
    ),
    ...(discounts.amount
      ? ['', tr('digest.discounts', { amount: money(discounts.amount), count: discounts.count })]
      : []),
    ...(orderTypeTexts?.length ? [tr('digest.orderTypes', { list: orderTypeTexts.join(' ; ') })] : []),
  ]
}

/**
 * Takes the place of `salesLines` on an empty day. The sections on controls and open matters still
 * follow it.
 */
function emptyDayLines({ lastShift }: Digest, { tr, time }: DigestFormatter, { personName }: Writer): string[] {
  const title = bold(tr('digest.noSales'))
  if (!lastShift) return [title, tr('digest.noShift')]
  const { staff, openedAt, closedAt } = lastShift
  // Both wordings share these values, and a closed shift adds its closing time.
  const params = { name: personName(staff), opened: time(openedAt) }
  return [
    title,
    closedAt ? tr('digest.lastShiftClosed', { ...params, closed: time(closedAt) }) : tr('digest.lastShiftOpen', params),
  ]
}

/** Money to explain: voids, comps, cash differences, open shifts, and cash outs without a note or a photo. */
function moneyLines(
  digest: Digest,
  fmt: DigestFormatter,
  { section, personName, peopleText, reasonLabel }: Writer,
): string[] {
  const { tr, money, signed, time } = fmt

  // A control group holds the reason and the people in one object, so the same row serves both
  // `reasonLabel` and `peopleText`.
  const controlRow = (row: ControlGroup) =>
    tr('digest.controlRow', {
      type: tr(`digest.type.${row.type}`),
      reason: reasonLabel(row),
      count: row.count,
      amount: money(row.amount),
      name: peopleText(row),
    })

  // Puts the total difference, the difference of each method and the reason on one line. The
  // remark that a reason is missing depends on the total alone: a shift with a total of 0 doesn't
  // get it, even if methods are listed.
  function zRow(row: Digest['zs'][number]): string {
    const { staff, closedAt, difference, methods, reason: differenceReason } = row
    return [
      tr('digest.zRow', { name: personName(staff), time: time(closedAt), amount: signed(difference) }),
      ...methods.map((method) => tr('digest.zMethod', { method: method.name, amount: signed(method.difference) })),
      ...(differenceReason
        ? [tr('digest.zReason', { reason: differenceReason })]
        : difference
          ? [tr('digest.zNoReason')]
          : []),
    ].join(' · ')
  }

  // Largest first, so that the limit hides the smallest amounts; equal amounts go by time.
  // `toSorted` returns a new array and leaves the digest's own order as it was.
  const cashOuts = digest.cashOuts.toSorted((a, b) => b.amount - a.amount || (a.at < b.at ? -1 : 1))
  // Cash differences and open shifts have no limit and are written in full. Controls and cash outs
  // are cut, with the hidden amounts added up.
  return [
    ...section(tr('digest.controls'), digest.controls, controlRow, {
      limit: DIGEST_LIMITS.controls,
      amount: (row) => row.amount,
    }),
    ...section(tr('digest.zs'), digest.zs, zRow),
    ...section(tr('digest.openShifts'), digest.openShifts, ({ staff, openedAt }) =>
      tr('digest.openShiftRow', { name: personName(staff), time: time(openedAt) }),
    ),
    ...section(
      tr('digest.cashOuts'),
      cashOuts,
      (row) => {
        // A cash out can lack the note, the photo or both, and the texts are joined with a comma.
        const missing = [
          ...(row.missingNote ? [tr('digest.missingNote')] : []),
          ...(row.missingPhoto ? [tr('digest.missingPhoto')] : []),
        ]
        return tr('digest.cashOutRow', {
          amount: money(row.amount),
          name: personName(row.staff),
          reason: reasonLabel(row),
          missing: missing.join(', '),
        })
      },
      { limit: DIGEST_LIMITS.cashOuts, amount: (row) => row.amount },
    ),
  ]
}

/** Orders to hand over, and deposits that were held for long. */
function ordersLines(
  { day, orders }: Digest,
  { tr, money, time, isToday }: DigestFormatter,
  { section }: Writer,
): string[] {
  // Without orders the three lists are undefined, and the default of `section` turns that into no
  // rows. The default wouldn't catch null.
  const { tomorrow, overdue, heldOver30 } = orders ?? {}
  const orderRow = ({ customerName: name, dueAt, total }: OrderRow) =>
    tr('digest.orderRow', { name, time: time(dueAt), amount: money(total) })
  // Shared by both order sections, so each is cut at the same length and adds up the totals of its
  // own hidden orders.
  const options = { limit: DIGEST_LIMITS.openTickets, amount: ({ total }: OrderRow) => total }
  // The first title depends on the time of reading. In a summary of the 5th that is read on the
  // 6th, orders due on the 6th are called today's. At other times, or when the formatter has no
  // time of reading, they are called tomorrow's.
  return [
    // The summary is mostly read the next morning.
    ...section(
      tr(isToday(shiftDay(day, 1)) ? 'digest.ordersToday' : 'digest.ordersTomorrow'),
      tomorrow,
      orderRow,
      options,
    ),
    ...section(tr('digest.ordersOverdue'), overdue, orderRow, options),
    ...section(
      tr('digest.depositsOld'),
      heldOver30,
      ({ customerName: name, held, ageDays: days }) => tr('digest.depositOldRow', { name, amount: money(held), days }),
      { limit: DIGEST_LIMITS.accounts, amount: ({ held }) => held },
    ),
  ]
}

function prepaidLines({ prepaid }: Digest, { tr, money, shortDay }: DigestFormatter, { section }: Writer): string[] {
  // An account that counts units shows their number instead of money. The test is for undefined,
  // so 0 units still read as units. The date is cut to its first ten characters because `shortDay`
  // appends a time of its own.
  const expiringRow = ({ account, remaining, units, expiresAt }: PrepaidDay['expiring'][number]) =>
    tr('digest.prepaidExpiringRow', {
      account,
      amount: units === undefined ? money(remaining) : tr('digest.prepaidUnits', { count: units }),
      date: shortDay(expiresAt.slice(0, 10)),
    })
  // Wrapping a single record in an array lets `section` write its title and row, or nothing when
  // the record is absent. Single records in other sections are wrapped the same way.
  return [
    ...section(tr('digest.prepaid'), prepaid ? [prepaid] : [], ({ sold, used }) =>
      tr('digest.prepaidRow', { sold: money(sold), used: money(used) }),
    ),
    ...section(tr('digest.prepaidExpiring'), prepaid?.expiring, expiringRow, {
      limit: DIGEST_LIMITS.accounts,
      amount: ({ remaining }) => remaining,
    }),
  ]
}

/** Unfinished business: tickets, tabs, orders, refused sales, and faults to fix elsewhere. */
function openLines(digest: Digest, fmt: DigestFormatter, writer: Writer): string[] {
  // The writer is kept whole as well, because `ordersLines` and `prepaidLines` need it further
  // down.
  const { section, personName } = writer
  const { tr, money, time, shortDay, monthName } = fmt
  const { refusedSales, refusedRefunds, incidents, integrations, fiscal } = digest
  // Webhooks and keys have different fields but share one section, so both become texts here.
  // `section` then writes them unchanged through its default `String`.
  const webhooks = (integrations?.webhooksDisabled ?? []).map(({ url }) => tr('digest.webhookDisabledRow', { url }))
  const keys = (integrations?.keysExpired ?? []).map(({ name, expiresAt }) =>
    tr('digest.keyExpiredRow', { name, date: shortDay(expiresAt.slice(0, 10)) }),
  )
  // Refused sales get a row each with their outcome, whereas refused refunds are one total. Refund
  // amounts are below zero and are negated for the reader, so -50 shows as 50. Incidents are
  // tested count by count, because an object with two zeros is still truthy and would produce a
  // row.
  return [
    ...section(
      tr('digest.openTickets'),
      digest.openTickets,
      ({ name, createdAt, lines }) =>
        tr('digest.openTicketRow', { name: name || tr('digest.unnamedTicket'), time: time(createdAt), count: lines }),
      { limit: DIGEST_LIMITS.openTickets, amount: (row) => row.amount },
    ),
    ...section(
      tr('digest.accounts'),
      digest.accounts,
      ({ name, balance, days }) => tr('digest.accountRow', { name, amount: money(balance), days }),
      { limit: DIGEST_LIMITS.accounts, amount: (row) => row.balance },
    ),
    ...section(
      tr('digest.overdue'),
      digest.overdue,
      ({ label: name, amount }) => tr('digest.overdueRow', { name, amount: money(amount) }),
      { limit: DIGEST_LIMITS.accounts, amount: (row) => row.amount },
    ),
    ...section(
      tr('digest.departures'),
      digest.departures,
      ({ label: name, balance }) => tr('digest.departureRow', { name, amount: money(balance) }),
      { limit: DIGEST_LIMITS.accounts, amount: (row) => row.balance },
    ),
    ...ordersLines(digest, fmt, writer),
    ...prepaidLines(digest, fmt, writer),
    ...section(
      tr('digest.rejected'),
      refusedSales,
      ({ staff, amount, cash, outcome }) =>
        tr('digest.rejectedRow', {
          name: personName(staff),
          amount: money(amount),
          cash: money(cash),
          outcome: tr(`digest.refused.${outcome}`),
        }),
      { limit: DIGEST_LIMITS.controls, amount: (row) => row.amount },
    ),
    ...section(tr('digest.refusedRefunds'), refusedRefunds ? [refusedRefunds] : [], ({ count, amount, cash }) =>
      tr('digest.refusedRefundsRow', { count, amount: money(-amount), cash: money(-cash) }),
    ),
    ...section(
      tr('digest.incidents'),
      incidents && (incidents.print || incidents.payment) ? [incidents] : [],
      ({ print, payment }) => tr('digest.incidentsRow', { print, payment }),
    ),
    ...section(tr('digest.integrations'), [...webhooks, ...keys]),
    ...section(tr('digest.fiscal'), fiscal ? [fiscal] : [], ({ month }) =>
      tr('digest.fiscalRow', { month: monthName(month) }),
    ),
  ]
}

function approvalLines(digest: Digest, fmt: DigestFormatter, { section, personName }: Writer): string[] {
  const { tr, money } = fmt
  const { approvals, losses } = digest
  // The total comes first, then a line for each entry of `selfBy`. With a count of 0 the list is
  // empty, and the title disappears with it.
  const approvalTexts = approvals.count
    ? [
        tr('digest.approvalsRow', { count: approvals.count, offline: approvals.offline }),
        ...approvals.selfBy.map(({ staff, count }) =>
          tr('digest.approvalsSelfRow', { name: personName(staff), count }),
        ),
      ]
    : []
  // A corrected sale without a number is identified by the last six characters of its id. Either
  // side of a correction can hold several names, which are joined with a plus sign.
  return [
    ...section(tr('digest.approvals'), approvalTexts),
    ...section(
      tr('digest.corrections'),
      digest.corrections,
      (row) =>
        tr('digest.correctionRow', {
          number: row.number ?? row.saleId.slice(-6),
          from: row.from.join(' + '),
          to: row.to.join(' + '),
          amount: money(row.total),
          name: personName(row.staff),
          reason: row.reason || tr('digest.noReason'),
        }),
      { limit: DIGEST_LIMITS.controls, amount: (row) => row.total },
    ),
    ...section(tr('digest.losses'), losses ? [losses] : [], ({ count, cost, amount }) =>
      tr('digest.lossesRow', { count, cost: money(cost), amount: money(amount) }),
    ),
  ]
}

function stockLines(digest: Digest, { tr, time, number, money }: DigestFormatter, { section }: Writer): string[] {
  // The fallback object and the defaults together give four empty lists when the digest has no
  // `stockouts`.
  const { paused = [], soldOut = [], oversold = [], whilePaused = [] } = digest.stockouts ?? {}
  // Four kinds of stockout share one section. They keep this order and differ only in their
  // wording.
  const stockouts = [
    ...paused.map(({ name, at }) => tr('digest.stockoutPaused', { name, time: time(at) })),
    ...soldOut.map(({ name, sold, initial }) =>
      tr('digest.stockoutSoldOut', { name, sold: number(sold), initial: number(initial) }),
    ),
    ...oversold.map(({ name, at }) => tr('digest.stockoutOversold', { name, time: time(at) })),
    ...whilePaused.map(({ name, at }) => tr('digest.stockoutWhilePaused', { name, time: time(at) })),
  ]
  const { replenish } = digest
  // Both lines appear whenever `replenish` is present, even if its counts are 0.
  const restocking = replenish
    ? [
        tr('digest.replenishStockouts', {
          count: replenish.stockouts,
          units: number(replenish.missedUnits),
          amount: money(replenish.missedValue),
        }),
        tr('digest.replenishLate', { count: replenish.latePurchases }),
      ]
    : []
  // Applies to unsold key items and to low stock. Neither passes an `amount`, so with 12 rows five
  // are written and the last line just counts the other 7.
  const limit = DIGEST_LIMITS.lowStock
  return [
    ...section(tr('digest.stockouts'), stockouts),
    ...section(tr('digest.keyItemsUnsold'), digest.keyItemsUnsold, (row) => row.name, { limit }),
    ...section(tr('digest.replenish'), restocking),
    ...section(
      tr('digest.lowStock'),
      digest.lowStock,
      ({ name, quantity }) => tr('digest.lowStockRow', { name, quantity: number(quantity) }),
      { limit },
    ),
  ]
}

function weekLines({ week }: Digest, fmt: DigestFormatter, { section, personName }: Writer): string[] {
  const { tr, money, shortDay } = fmt
  function details(row: WeekRow): string {
    // Each entry ties a count to its amount. `as const` keeps the keys as literal types, which
    // `tr` requires.
    const parts = [
      ['digest.weekVoids', row.voids, row.voidAmount],
      ['digest.weekComps', row.comps, row.compAmount],
      ['digest.weekDifferences', row.differences, row.differenceAmount],
    ] as const
    // A kind with a count of 0 becomes an empty array, which `flatMap` drops: someone with 2 voids
    // and nothing else gets a single part without a separator.
    return parts.flatMap(([key, count, amount]) => (count ? tr(key, { count, amount: money(amount) }) : [])).join(' · ')
  }
  // Hidden people are added up by the same total that `weekRows` sorts by.
  return section(
    tr('digest.week', { from: shortDay(week.from), to: shortDay(week.to) }),
    week.rows,
    (row) => tr('digest.weekRow', { name: personName(row.staff), details: details(row) }),
    { limit: DIGEST_LIMITS.week, amount: (row) => row.voidAmount + row.compAmount + row.differenceAmount },
  )
}

function storeText(digest: Digest, fmt: DigestFormatter): string {
  const { tr, day } = fmt
  const writer = createWriter(fmt)
  const { dayStartsAt: time } = digest
  // The order of this array is the order of the sections in the text.
  const controls = [moneyLines, openLines, approvalLines, stockLines, weekLines].flatMap((write) =>
    write(digest, fmt, writer),
  )
  // Titles and lines of plugins are written as they come, without translation or a limit, after
  // the built-in sections.
  const plugins = (digest.sections ?? []).flatMap(({ title, lines }) => writer.section(title, lines))
  // Collected before the text is put together, because the all-clear line depends on all of them.
  // A single section is enough to suppress it, even one from a plugin or the week's rows; sales
  // figures don't count.
  const signals = [...controls, ...plugins]
  // The start of the day is mentioned only if it isn't midnight, as with 04:00, where the business
  // day differs from the calendar day.
  return [
    bold(tr('digest.title', { store: digest.storeName })),
    day(digest.day),
    ...(time === '00:00' ? [] : [tr('digest.dayStarts', { time })]),
    '',
    ...(digest.empty ? emptyDayLines(digest, fmt, writer) : salesLines(digest, fmt, writer)),
    ...(signals.length ? signals : ['', tr('digest.allClear')]),
    '',
    SIGNATURE,
  ].join('\n')
}

export function digestText(digest: Digest | ConsolidatedDigest, fmt: DigestFormatter): string {
  // Only the digest of all shops has this key, so the test also narrows the type for the code
  // below.
  if (!('consolidated' in digest)) return storeText(digest, fmt)
  const { tr, money, day } = fmt
  const { sales, tips, stores } = digest
  // The totals come first, then the complete text of each shop with its own title and signature.
  // One `fmt` serves them all, so every amount and time uses the same currency and time zone. Tips
  // are written here even when they are 0.
  return [
    bold(tr('digest.consolidated')),
    day(digest.day),
    tr('digest.net', { amount: money(sales.net) }),
    tr('digest.receipts', { count: sales.receipts, average: money(sales.average) }),
    tr('digest.tips', { amount: money(tips.total) }),
    ...stores.flatMap((store) => ['', storeText(store, fmt)]),
  ].join('\n')
}
