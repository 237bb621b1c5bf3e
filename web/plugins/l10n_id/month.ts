import { ppnTable } from '../../../shared/plugins/l10n_id/exports.ts'
import type { Gap, GapReport } from '../../../shared/plugins/l10n_id/gaps.ts'
import type { PpnRecap } from '../../../shared/plugins/l10n_id/ppn.ts'
import { signedMoney, tIf } from '../../i18n.ts'
import { type Content, html, joinFacts, type Markup } from '../../ui/html.ts'
import { uiIcon } from '../../ui/icons.ts'
import { ghost, listGroup, listRow, primary, statusLine, summaryRow } from '../../ui/kit.ts'
import type { ClosedMonth, Monthly, Verified } from './answers.ts'
import { count, dayName, moment, monthName, ppnName, taxClassName, taxPanel, x } from './words.ts'

/** The parts of the tax page that show one month, as the server answered it. */

type Money = (amount: number) => string

const amount = (text: string): Markup => html`<span class="amount">${text}</span>`

/** Which month is shown, and whether it is closed. */
export function monthButton(month: string, status?: string): Markup {
  const state = status && (status === 'closed' ? statusLine(x('status.closed')) : statusLine(x('status.open'), 'warn'))
  return html`<button type="button" class="tax-month" data-action="fiscal-month"><span><small>${x('month')}</small><b>${monthName(month)}</b></span>${state}${uiIcon('expand')}</button>`
}

export function recapPanel({ status, closedAt, recap, head }: Monthly, money: Money): Markup {
  const { month, documents, sales, refunds, voids, declared, classes, regularisation, previous } = recap
  const counts = {
    count: count(documents),
    sales: count(sales.count),
    refunds: count(refunds.count),
    voids: count(voids.count),
  }
  const rows = classes.map((row) =>
    listRow({
      title: taxClassName(row.taxClass),
      subtitle: x('recap.classHelp', { count: count(row.documents), base: money(row.base) }),
      trailing: amount(money(row.pbjt)),
    }),
  )
  const late = regularisation.documents !== 0 && {
    title: x('recap.regularisation'),
    subtitle: x('recap.regularisationHelp', {
      count: count(regularisation.documents),
      months: regularisation.months.map(monthName).join(', '),
    }),
    trailing: amount(money(regularisation.totals.pbjt)),
  }
  const frozen = status === 'closed' && {
    title: x('recap.frozen', { when: moment(closedAt) }),
    subtitle: x('recap.frozenHelp', { seq: count(head?.seq ?? 0) }),
    leading: uiIcon('lock'),
  }
  return html`<section class="panel tax-recap" aria-label="${x('recap')}">${monthButton(month, status)}
    <p class="tax-due"><span>${x('recap.pbjt')}</span><b class="amount">${money(declared.pbjt)}</b></p>
    ${summaryRow(x('recap.base'), money(declared.base))}${
      previous &&
      summaryRow(x('recap.previous', { month: monthName(previous.month) }), signedMoney(previous.change.pbjt, money))
    }
    <p class="muted">${x('recap.documentsHelp', counts)}</p>
    ${listGroup([...rows, late && listRow(late), frozen && listRow(frozen)])}</section>`
}

/** The rates of a month's VAT, and their sum: on the page and on paper. */
export function ppnFigures(recap: PpnRecap, money: Money): Content {
  if (!recap.rates.length) return html`<p class="muted">${x('ppn.none')}</p>`
  const line = ({ documents, dpp, dppNilaiLain }: PpnRecap['totals'] | ReturnType<typeof ppnTable>[number]) => ({
    count: count(documents),
    dpp: money(dpp),
    lain: money(dppNilaiLain),
  })
  const rates = ppnTable(recap).map((row) =>
    listRow({
      title: ppnName(row.rate),
      subtitle: x('ppn.rowHelp', line(row)),
      trailing: html`<b class="amount">${money(row.ppn)}</b>`,
    }),
  )
  const total = listRow({
    title: x('ppn.total'),
    subtitle: x('ppn.totalHelp', line(recap.totals)),
    trailing: html`<b class="amount">${money(recap.totals.ppn)}</b>`,
  })
  return listGroup([...rates, total])
}

function gapRow({ number, justified, code, message, at }: Gap): Markup {
  // In the reader's language where it is a refusal that people may meet.
  const why = (code && tIf(`error.${code}`)) || message
  return listRow({
    title: number,
    subtitle: justified ? joinFacts([code, why, moment(at)]) : x('gaps.unexplained'),
    trailing: justified ? statusLine(x('gaps.justified')) : statusLine(x('gaps.open'), 'error'),
    className: justified ? '' : 'is-open',
  })
}

const GAPS_IN_SIGHT = 50

/** What is to be explained stands first. */
export function gapsPanel({ gaps, justified, unexplained }: GapReport): Markup {
  const sorted = [...gaps.filter((gap) => !gap.justified), ...gaps.filter((gap) => gap.justified)]
  const more = sorted.length - GAPS_IN_SIGHT
  const rows = html`${listGroup(sorted.slice(0, GAPS_IN_SIGHT).map(gapRow))}${more > 0 && html`<p class="muted">+ ${count(more)}</p>`}`
  return taxPanel(
    'gaps',
    x('gaps'),
    gaps.length ? rows : html`<p class="muted">${x('gaps.none')}</p>`,
    x('gaps.help', { justified: count(justified), open: count(unexplained) }),
  )
}

export function verifyPanel(month: string, found: Verified | null, running: boolean): Markup {
  const answer = (verified: Verified) => {
    const { ok, from, to, chain } = verified
    return listRow({
      title: ok
        ? x('verify.ok', { from: dayName(from), to: dayName(to) })
        : x('verify.broken', { seq: chain?.break?.seq ?? '—' }),
      subtitle: x('verify.help', { checked: count(chain?.checked ?? 0) }),
      trailing: ok ? statusLine(x('verify.intact')) : statusLine(x('verify.alert'), 'error'),
    })
  }
  const label = found ? x('verify.again') : x('verify.run', { month: monthName(month) })
  const run = ghost(running ? x('loading') : label, 'fiscal-verify', { icon: 'approvals', disabled: running })
  return taxPanel(
    'verify',
    x('verify'),
    html`${found ? listGroup(answer(found)) : html`<p class="muted">${x('verify.runHelp')}</p>`}${run}`,
  )
}

export function closingPanel(
  month: string,
  { closed, running, periods }: { closed: boolean; running: boolean; periods: readonly ClosedMonth[] },
  money: Money,
): Markup {
  const before = periods.map((period) =>
    listRow({
      title: monthName(period.month),
      subtitle: x('periods.row', {
        when: moment(period.closedAt),
        documents: count(period.documents),
        pbjt: money(period.declared?.pbjt ?? 0),
      }),
    }),
  )
  const close =
    !closed &&
    !running &&
    html`${primary(x('closeMonth'), 'fiscal-close', '', { icon: 'lock' })}<p class="muted">${x('close.help', { month: monthName(month) })}</p>`
  return taxPanel(
    'closing',
    x('closing'),
    html`${close}${before.length > 0 && listGroup(before)}`,
    closed ? x('closing.done') : x(running ? 'closing.running' : 'closing.help'),
  )
}
