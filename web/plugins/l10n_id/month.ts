/*
 * Turns one month's figures into panels: the amount due, the VAT, the gaps in the numbering, the
 * check of the records and the closing. The functions keep no state and request nothing; they get
 * the data and a money formatter and return markup. Their buttons carry only an action name, such
 * as 'fiscal-close', which the screen's action table connects to the code that does the work. What
 * is loading, closed or running is decided by the caller and passed in.
 */
import { ppnTable } from '../../../shared/plugins/l10n_id/exports.ts'
import type { Gap, GapReport } from '../../../shared/plugins/l10n_id/gaps.ts'
import type { PpnRecap } from '../../../shared/plugins/l10n_id/ppn.ts'
import { signedMoney, tIf } from '../../i18n.ts'
import { type Content, html, joinFacts, type Markup } from '../../ui/html.ts'
import { uiIcon } from '../../ui/icons.ts'
import { ghost, listGroup, listRow, primary, statusLine, summaryRow } from '../../ui/kit.ts'
import type { ClosedMonth, Monthly, Verification } from './answers.ts'
import { dayName, formatCount, formatMoment, monthName, ppnName, taxClassName, taxPanel, taxText } from './words.ts'

/** The parts of the tax page that show one month, with the server's figures. */

type Money = (amount: number) => string

const amountHtml = (text: string): Markup => html`<span class="amount">${text}</span>`

/** A button with the month, which opens the choice of another. */
export function monthButton(month: string, status?: string): Markup {
  // Without a status there is no mark at all, as when the figures failed to load and only the
  // choice of month is left. Anything but 'closed' is shown as open.
  const statusMark =
    status && (status === 'closed' ? statusLine(taxText('status.closed')) : statusLine(taxText('status.open'), 'warn'))
  return html`<button type="button" class="tax-month" data-action="fiscal-month"><span><small>${taxText('month')}</small><b>${monthName(month)}</b></span>${statusMark}${uiIcon('expand')}</button>`
}

export function recapPanel({ status, closedAt, recap, head }: Monthly, money: Money): Markup {
  const { month, documents, sales, refunds, voids, declared, classes, regularisation, previous } = recap
  const counts = {
    count: formatCount(documents),
    sales: formatCount(sales.count),
    refunds: formatCount(refunds.count),
    voids: formatCount(voids.count),
  }
  const rows = classes.map((row) =>
    listRow({
      title: taxClassName(row.taxClass),
      subtitle: taxText('recap.classHelp', { count: formatCount(row.documents), base: money(row.base) }),
      trailing: amountHtml(money(row.pbjt)),
    }),
  )
  // False without late documents, and the list below then has no such row. The months it names are
  // those that the late documents belong to.
  const lateRow = regularisation.documents !== 0 && {
    title: taxText('recap.regularisation'),
    subtitle: taxText('recap.regularisationHelp', {
      count: formatCount(regularisation.documents),
      months: regularisation.months.map(monthName).join(', '),
    }),
    trailing: amountHtml(money(regularisation.totals.pbjt)),
  }
  // Shown only for a closed month. If the answer has no `head`, the sequence number reads as 0.
  const closedRow = status === 'closed' && {
    title: taxText('recap.frozen', { when: formatMoment(closedAt) }),
    subtitle: taxText('recap.frozenHelp', { seq: formatCount(head?.seq ?? 0) }),
    leading: uiIcon('lock'),
  }
  // The large amount and the base come from `declared`, while the rows below show the amount of
  // each tax class. The comparison appears only if there is a previous month, and shows the change
  // with its sign, not that month's amount.
  return html`<section class="panel tax-recap" aria-label="${taxText('recap')}">${monthButton(month, status)}
    <p class="tax-due"><span>${taxText('recap.pbjt')}</span><b class="amount">${money(declared.pbjt)}</b></p>
    ${summaryRow(taxText('recap.base'), money(declared.base))}${
      previous &&
      summaryRow(
        taxText('recap.previous', { month: monthName(previous.month) }),
        signedMoney(previous.change.pbjt, money),
      )
    }
    <p class="muted">${taxText('recap.documentsHelp', counts)}</p>
    ${listGroup([...rows, lateRow && listRow(lateRow), closedRow && listRow(closedRow)])}</section>`
}

/** The rates of a month's VAT, and their sum: on the page and on paper. */
export function ppnFigures(recap: PpnRecap, money: Money): Content {
  if (!recap.rates.length) return html`<p class="muted">${taxText('ppn.none')}</p>`
  // Serves both the row of one rate and the totals, since both have these three fields. The rows
  // and the sum are therefore always formatted alike.
  const figures = ({ documents, dpp, dppNilaiLain }: PpnRecap['totals'] | ReturnType<typeof ppnTable>[number]) => ({
    count: formatCount(documents),
    dpp: money(dpp),
    lain: money(dppNilaiLain),
  })
  const rates = ppnTable(recap).map((row) =>
    listRow({
      title: ppnName(row.rate),
      subtitle: taxText('ppn.rowHelp', figures(row)),
      trailing: html`<b class="amount">${money(row.ppn)}</b>`,
    }),
  )
  const total = listRow({
    title: taxText('ppn.total'),
    subtitle: taxText('ppn.totalHelp', figures(recap.totals)),
    trailing: html`<b class="amount">${money(recap.totals.ppn)}</b>`,
  })
  return listGroup([...rates, total])
}

/**
 * The refusal's own message is used if its code is missing or has no translation. A gap that isn't
 * justified shows neither, only the fixed text that it is unexplained.
 */
function gapRow({ number, justified, code, message, at }: Gap): Markup {
  // Translated if the refusal has a text.
  const reason = (code && tIf(`error.${code}`)) || message
  return listRow({
    title: number,
    subtitle: justified ? joinFacts([code, reason, formatMoment(at)]) : taxText('gaps.unexplained'),
    trailing: justified ? statusLine(taxText('gaps.justified')) : statusLine(taxText('gaps.open'), 'error'),
    className: justified ? '' : 'is-open',
  })
}

const MAX_GAPS_SHOWN = 50

/** Lists gaps without an explanation first. */
export function gapsPanel({ gaps, justified, unexplained }: GapReport): Markup {
  // The order matters because the list is cut at 50. Of 60 gaps with 5 unexplained, it shows those
  // 5, then 45 justified ones, and "+ 10" below.
  const sorted = [...gaps.filter((gap) => !gap.justified), ...gaps.filter((gap) => gap.justified)]
  const hiddenCount = sorted.length - MAX_GAPS_SHOWN
  const rows = html`${listGroup(sorted.slice(0, MAX_GAPS_SHOWN).map(gapRow))}${hiddenCount > 0 && html`<p class="muted">+ ${formatCount(hiddenCount)}</p>`}`
  // The counts in the help text come from the report, not from the rows, so they also cover gaps
  // that the list leaves out.
  return taxPanel(
    'gaps',
    taxText('gaps'),
    gaps.length ? rows : html`<p class="muted">${taxText('gaps.none')}</p>`,
    taxText('gaps.help', { justified: formatCount(justified), open: formatCount(unexplained) }),
  )
}

export function verifyPanel(month: string, verification: Verification | null, isRunning: boolean): Markup {
  const resultRow = (verified: Verification) => {
    // `chain` may be missing: the count then reads 0, and a failed check shows a dash in place of
    // the number where the chain breaks.
    const { ok, from, to, chain } = verified
    return listRow({
      title: ok
        ? taxText('verify.ok', { from: dayName(from), to: dayName(to) })
        : taxText('verify.broken', { seq: chain?.break?.seq ?? '—' }),
      subtitle: taxText('verify.help', { checked: formatCount(chain?.checked ?? 0) }),
      trailing: ok ? statusLine(taxText('verify.intact')) : statusLine(taxText('verify.alert'), 'error'),
    })
  }
  // An earlier result changes the label to "again" and stays visible while a new check runs. The
  // button is disabled meanwhile, so that a second click can't start another.
  const label = verification ? taxText('verify.again') : taxText('verify.run', { month: monthName(month) })
  const runButton = ghost(isRunning ? taxText('loading') : label, 'fiscal-verify', {
    icon: 'approvals',
    disabled: isRunning,
  })
  return taxPanel(
    'verify',
    taxText('verify'),
    html`${verification ? listGroup(resultRow(verification)) : html`<p class="muted">${taxText('verify.runHelp')}</p>`}${runButton}`,
  )
}

export function closingPanel(
  month: string,
  { closed, running, periods }: { closed: boolean; running: boolean; periods: readonly ClosedMonth[] },
  money: Money,
): Markup {
  // A period without declared figures is listed with an amount of 0.
  const closedMonths = periods.map((period) =>
    listRow({
      title: monthName(period.month),
      subtitle: taxText('periods.row', {
        when: formatMoment(period.closedAt),
        documents: formatCount(period.documents),
        pbjt: money(period.declared?.pbjt ?? 0),
      }),
    }),
  )
  // Months are closed in order, so one before the first closed month stays open.
  const isPassedOver = periods.some((period) => period.month > month)
  // All three conditions must hold. With only 2026-02 closed, 2026-03 gets the button once it is
  // over, but 2026-01 doesn't, since a later month is already closed. The months compare correctly
  // as text because the year comes first.
  const closeButton =
    !closed &&
    !running &&
    !isPassedOver &&
    html`${primary(taxText('closeMonth'), 'fiscal-close', '', { icon: 'lock' })}<p class="muted">${taxText('close.help', { month: monthName(month) })}</p>`
  // A closed month gets the "done" text even if `running` is also set.
  return taxPanel(
    'closing',
    taxText('closing'),
    html`${closeButton}${closedMonths.length > 0 && listGroup(closedMonths)}`,
    closed ? taxText('closing.done') : taxText(running ? 'closing.running' : 'closing.help'),
  )
}
