import { shiftDay } from '../../../shared/core/business-day.ts'
import {
  MAX_POOL_DAYS,
  POOL_BASES,
  POOL_ROUNDINGS,
  type PoolOptions,
} from '../../../shared/plugins/team/pool-options.ts'
import type { ServicePool } from '../../../shared/plugins/team/rows.ts'
import { formatNumber, t } from '../../i18n.ts'
import { field, switchRow } from '../../ui/fields.ts'
import { html, type Markup } from '../../ui/html.ts'
import { uiIcon } from '../../ui/icons.ts'
import { ghost, segmented } from '../../ui/kit.ts'
import { phoneFold } from '../../ui/states.ts'
import { selectOptions, shortPeriod } from './earnings.ts'

/** The form with the period and the options of a pool. */

export type PoolTerms = Omit<PoolOptions, 'retentions' | 'equalShare'> & { retention: number }

/** The last day that is proposed. A pool lasts a month, as wages do, also if that has fewer than 31 days. */
function lastPoolDay(from: string): string {
  const [latestNext, dayOfMonth] = [shiftDay(from, MAX_POOL_DAYS), from.slice(-2)]
  return shiftDay(dayOfMonth > '28' ? latestNext : `${latestNext.slice(0, -2)}${dayOfMonth}`, -1)
}

/**
 * Terms from the day after the last pool to yesterday, with the options of that pool. They cover no more days than a
 * pool may.
 */
export function defaultTerms(last: ServicePool | undefined, today: string): PoolTerms {
  const yesterday = shiftDay(today, -1)
  const from = last ? shiftDay(last.to, 1) : `${yesterday.slice(0, 8)}01`
  const [latestEnd = from] = [yesterday, lastPoolDay(from)].sort()
  const [, to = from] = [from, latestEnd].sort()
  const { basis = 'hours', rounding = 1000, includeUnsettled = false } = last?.options ?? {}
  // Weights that were set by hand apply again; days and hours don't, since they belong to the last period.
  const participants = (last?.options.participants ?? []).flatMap(({ days: _days, hours: _hours, ...weights }) =>
    Object.keys(weights).length > 1 ? [weights] : [],
  )
  return {
    from,
    to,
    preset: 'restaurant',
    basis,
    rounding,
    includeUnsettled,
    retention: last?.retentions.find(({ key }) => key === 'retention')?.percent ?? 0,
    participants,
  }
}

/** The same fields go into the command and the report. */
export const toPoolInput = ({ retention, preset, ...terms }: PoolTerms) => ({
  preset,
  ...terms,
  ...(preset === 'restaurant' && { retention }),
})

/** `keepsFormOpen` matters on phones only. `isUnfolded` shows the rarely changed options. */
export function termsForm(
  terms: PoolTerms,
  { keepsFormOpen, isUnfolded }: { keepsFormOpen: boolean; isUnfolded: boolean },
): Markup {
  const { from, to, preset, basis, rounding, retention, includeUnsettled } = terms
  const bases = segmented({
    label: t('plugin.team.pool.basis'),
    action: 'pool-basis',
    value: basis,
    options: POOL_BASES.map((id) => ({ id, label: t(`plugin.team.pool.basis.${id}`) })),
  })
  const retentionText = `${t('plugin.team.pool.retention.retention')} ${formatNumber(retention)} % · `
  const summary = `${preset === 'restaurant' ? retentionText : `${t('plugin.team.pool.preset.hotel')} · `}${t('plugin.team.pool.rounding')} ${formatNumber(rounding)}`
  const roundings = POOL_ROUNDINGS.map((id) => ({ id, name: formatNumber(id) }))
  const retentionField =
    preset === 'restaurant' &&
    field('retention', t('plugin.team.pool.retention'), retention, 'number', {
      min: 0,
      max: 10,
      step: 0.01,
      help: t('plugin.team.pool.retentionHelp'),
    })
  const moreFields = html`<div class="form-grid">${field('preset', t('plugin.team.pool.preset'), preset, 'select', { options: selectOptions(['restaurant', 'hotel'], (id) => t(`plugin.team.pool.preset.${id}`)) })}
    ${field('rounding', t('plugin.team.pool.rounding'), rounding, 'select', { options: roundings })}${retentionField}
    ${switchRow({ label: t('plugin.team.pool.includeUnsettled'), help: t('plugin.team.pool.includeUnsettledHelp'), name: 'includeUnsettled', checked: includeUnsettled })}</div>`
  return html`${phoneFold(html`${shortPeriod(terms)} · ${t(`plugin.team.pool.basis.${basis}`)}`, keepsFormOpen)}<div class="panel pool-terms"><div class="pool-period">${field('from', t('plugin.team.pool.from'), from, 'date')}${field('to', t('plugin.team.pool.to'), to, 'date')}${bases}${ghost(t('plugin.team.pool.preview'), 'pool-preview')}</div>
    <details class="fold" ${isUnfolded && html`open`}><summary>${summary}${uiIcon('expand')}</summary>${moreFields}</details></div>`
}

/** Values that were set by hand for members stay as they are in `terms`. */
export function readTerms(document: Document, terms: PoolTerms): PoolTerms {
  const value = (name: string) => document.querySelector<HTMLInputElement>(`.pool-terms [name="${name}"]`)?.value
  const unsettledBox = document.querySelector<HTMLInputElement>('.pool-terms [name="includeUnsettled"]')
  return {
    ...terms,
    from: value('from') ?? terms.from,
    to: value('to') ?? terms.to,
    preset: (value('preset') ?? terms.preset) as PoolTerms['preset'],
    rounding: Number(value('rounding') ?? terms.rounding) as PoolTerms['rounding'],
    retention: Number(value('retention') ?? terms.retention),
    includeUnsettled: unsettledBox?.checked ?? terms.includeUnsettled,
  }
}
